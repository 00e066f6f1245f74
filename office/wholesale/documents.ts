/** Orders, sales and returns of the customers. */

import { customers } from '../company/master.ts'
import type { Part } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { pick, settled } from '../documents/example-fields.ts'
import type { Row } from '../protocol/http.ts'

/** A store's customers, each with the store's salesman. */
const ofCustomer = (n: number, _: Date, merchantId: string) => {
  const own = customers.filter(({ orgId, state }) => orgId === merchantId && state.key === 'NORMAL')
  const { id, no, planName } = pick(own.length > 0 ? own : customers, n)
  return { customerId: id, customerNo: no, planName, salesmanId: '3301' }
}

/** A task calls an approved document by another name and state than a load does. */
const taskResult = (order: Row, details: readonly Row[]) => {
  const { key } = order.state as { key: string }
  return { wholesaleOrder: { ...order, state: key === 'AUDIT' ? 'CHECKED' : 'NORMAL' }, details }
}

const settings = { settingBatchOut: 'XZ' }

const types: Record<string, DocumentType> = {
  SL_WHOLESALE_PURCHASE: {
    prefix: 'PFD',
    header: () => ({ hasUsed: 2 }),
    example: ofCustomer,
    figures: lines => ({ totalCount: lines.reduce((sum, line) => sum + Number(line.count), 0) }),
    taken: {
      isOpen: ({ hasUsed }) => Number(hasUsed) !== 1,
      refusal: no => `批发订单【${no}】已使用`,
      approved: () => ({ hasUsed: 1 }),
    },
    taskResult,
  },
  SL_WHOLESALE_SALE: {
    prefix: 'PFX',
    settings,
    example: (n, now, merchantId) => ({ ...ofCustomer(n, now, merchantId), ...settled(n) }),
    madeFrom: 'purchaseVoucherIds',
    taskResult,
  },
  SL_WHOLESALE_REFUND: {
    prefix: 'PFT',
    settings,
    example: (n, now, merchantId) => ({ ...ofCustomer(n, now, merchantId), ...settled(n) }),
    taskResult,
  },
}

export const wholesale: Part = { types }
