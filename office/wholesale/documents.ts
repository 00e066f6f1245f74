/** Orders, sales and returns of the customers. */

import { customers, findCustomer, planOf, sellsTo } from '../company/customers.ts'
import type { Part } from '../desk/desk.ts'
import type { DocumentType, Stored } from '../documents/document-type.ts'
import { money, pick, settled } from '../documents/example-fields.ts'
import { Refusal, type Row } from '../protocol/http.ts'

/** A store's customers, each with his salesman. */
const ofCustomer = (n: number, _: Date, merchantId: string) => {
  const inUse = customers().all.filter(({ state }) => state === 'NORMAL')
  const own = inUse.filter(one => sellsTo(one, merchantId))
  const one = pick(own.length > 0 ? own : inUse, n)
  return { customerId: one.id, customerNo: one.no, planName: planOf(one)?.name, salesmanId: one.employeeId }
}

/** Nothing is approved for a customer who was disabled meanwhile. */
const approve = ({ voucher }: Stored) => {
  const customer = findCustomer(voucher.customerId)
  if (customer?.state !== 'NORMAL') throw new Refusal(`客户【${customer?.name ?? ''}】不是正常状态，不能审核`)
}

/** A task calls an approved document by another name and state than a load does. */
const taskResult = (order: Row, details: readonly Row[]) => {
  const { key } = order.state as { key: string }
  return { wholesaleOrder: { ...order, state: key === 'AUDIT' ? 'CHECKED' : 'NORMAL' }, details }
}

const total = (lines: readonly Row[], field: string) => lines.reduce((sum, line) => sum + (Number(line[field]) || 0), 0)
/** Gifts are counted apart, but for the number of all that was ordered or sold. */
const figures = (lines: readonly Row[]) => {
  const [count, giftCount] = [total(lines, 'count'), total(lines, 'giftCount')]
  return { count, giftCount, totalCount: count + giftCount }
}

/** Every third line came with a gift. */
const exampleLine = (line: Row, n: number) => {
  const price = Number(line.wholesalePrice)
  const sold = { price, referPrice: price, discount: 100, amount: money(price * Number(line.count)) }
  return { ...sold, giftCount: n % 3 === 1 ? 1 : 0 }
}

const settings = { settingBatchOut: 'XZ' }

const types: Record<string, DocumentType> = {
  SL_WHOLESALE_PURCHASE: {
    prefix: 'PFD',
    header: () => ({ hasUsed: 2 }),
    example: ofCustomer,
    taken: {
      isOpen: ({ hasUsed }) => Number(hasUsed) !== 1,
      refusal: no => `批发订单【${no}】已使用`,
      approved: () => ({ hasUsed: 1 }),
    },
    exampleLine,
    figures,
    approve,
    taskResult,
  },
  SL_WHOLESALE_SALE: {
    prefix: 'PFX',
    settings,
    example: (n, now, merchantId) => ({ ...ofCustomer(n, now, merchantId), ...settled(n), hasSale: n % 2 === 0 }),
    madeFrom: 'purchaseVoucherIds',
    exampleLine,
    figures,
    approve,
    taskResult,
  },
  SL_WHOLESALE_REFUND: {
    prefix: 'PFT',
    settings,
    example: (n, now, merchantId) => ({ ...ofCustomer(n, now, merchantId), ...settled(n), hasSale: n % 2 === 0 }),
    exampleLine,
    figures,
    approve,
    taskResult,
  },
}

export const wholesale: Part = { types }
