/** The example documents with which every type starts, so that each screen has something to show. */

import type { Goods } from '../company/catalogue.ts'
import { goods, goodsOfHugeSupplier } from '../company/goods.ts'
import { headOfficeId, hugeSupplierId, organisations } from '../company/master.ts'
import { batches, firstStock, makeLine } from '../company/stock.ts'
import type { Row } from '../protocol/http.ts'
import { addDays, dayText, timeText } from '../protocol/time.ts'
import type { Books, DocumentType, Stored } from './document-type.ts'

/**
 * The examples: first older ones, then more than one page for today, in every state. Some have 20, 21 or 300 lines, which are edge cases
 * for the screens.
 */
const plan: { state: string; lines: number; daysAgo: number; ofHeadOffice?: boolean }[] = [
  ...Array.from({ length: 12 }, (_, i) => ({
    state: i % 3 ? 'AUDIT' : 'NOAUDIT',
    lines: (i % 4) + 1,
    daysAgo: i * 3 + 1,
  })),
  ...Array.from({ length: 16 }, (_, i) => ({ state: i % 2 ? 'AUDIT' : 'NOAUDIT', lines: (i % 5) + 1, daysAgo: 0 })),
  { state: 'NOAUDIT', lines: 300, daysAgo: 0 },
  { state: 'NOAUDIT', lines: 21, daysAgo: 0 },
  { state: 'NOAUDIT', lines: 20, daysAgo: 0 },
  { state: 'ZUOFEI', lines: 2, daysAgo: 0 },
  { state: 'REVIEW', lines: 2, daysAgo: 0, ofHeadOffice: true },
  { state: 'REJECT', lines: 2, daysAgo: 0, ofHeadOffice: true },
  { state: 'NOAUDIT', lines: 2, daysAgo: 0, ofHeadOffice: true },
  { state: 'AUDIT', lines: 3, daysAgo: 0 },
  { state: 'NOAUDIT', lines: 3, daysAgo: 0 },
]

const inStock = new Map<string, readonly Goods[]>()

/** Returns products about which the app asks no questions: active, without outstanding orders, and with enough stock in the warehouse. */
function plainGoods(warehouseId: string): readonly Goods[] {
  let found = inStock.get(warehouseId)
  if (!found) {
    const plain = goods.filter(one => one.state.key === 'NORMAL' && !one.smallGoodsId && !one.noArrival)
    found = plain.filter(one => firstStock(one, warehouseId) > 20)
    inStock.set(warehouseId, found)
  }
  return found
}

/**
 * Returns the line fields for the batch from which the products are taken. For other warehouses than the document's own, the names have a
 * prefix, as in "outBatchNo".
 */
function batchOf(one: Goods, warehouseId: string, now: Date, side: string): Row {
  const batch = batches(one, warehouseId, now)[0]
  if (!batch) return {}
  const { id, batchNo, count, price, voucherId, voucherNo, voucherType, productTime } = batch
  const fields = {
    ...{ Id: id, No: batchNo, StockCount: count, StockCost: price },
    ...{ VoucherId: voucherId, VoucherNo: voucherNo, VoucherType: voucherType },
  }
  const name = side ? `${side}Batch` : 'batch'
  return { ...Object.fromEntries(Object.entries(fields).map(([key, value]) => [name + key, value])), productTime }
}

type Example = Pick<Stored, 'voucher' | 'details' | 'logs'>

export function* examples(type: Partial<DocumentType>, books: Books): Generator<Example> {
  const { settings, header, example, lines: ownLines, exampleLine, audited, leaves } = type
  const now = books.now()
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate())
  const sinceMidnight = now.getTime() - midnight.getTime()
  for (const [n, { state, lines, daysAgo, ofHeadOffice }] of plan.entries()) {
    const time = daysAgo
      ? addDays(now, -daysAgo)
      : new Date(midnight.getTime() + (sinceMidnight * n) / (plan.length + 1))
    const merchantId = ofHeadOffice ? headOfficeId : organisations[n % 3]!.id
    const warehouseId = `${merchantId}${(n % 4) + 1}`
    const voucher: Row = {
      merchantId,
      warehouseId,
      purchaseId: String(3001 + (n % 8)),
      orderTime: dayText(time),
      remark: n % 4 ? '' : '请尽快处理',
      attachs: [],
      ...header?.(time),
      ...example?.(n, time, merchantId, books),
      state,
      operatorName: '林晓燕',
      operatorTime: timeText(time),
      ...(state === 'AUDIT' ? { checkName: '王建国', checkTime: timeText(time) } : {}),
    }
    if (state === 'AUDIT') Object.assign(voucher, audited?.(voucher))
    const leftFrom = leaves ? String(voucher[leaves]) : warehouseId
    const side = leaves?.replace('WarehouseId', '') ?? ''
    const isLong = lines > 100
    if (isLong && voucher.supplierId) voucher.supplierId = hugeSupplierId
    const offered = (isLong ? goodsOfHugeSupplier() : plainGoods(leftFrom)).filter(
      one => !voucher.supplierId || one.supplierIds.includes(String(voucher.supplierId)),
    )
    const details = Array.from({ length: lines }, (_, i) => {
      const one = offered[(n * 5 + i) % offered.length]!
      const line = makeLine({ goodsItemId: one.goodsItemId, count: ((n + i) % 9) + 1 }, voucher)
      if (settings?.settingBatchOut) Object.assign(line, batchOf(one, leftFrom, now, side))
      return { ...line, ...exampleLine?.(line, i, voucher) }
    })
    const logs: Stored['logs'] = []
    const decision = { operatorName: '林晓燕', updateAt: timeText(time) }
    if (state === 'REVIEW') logs.push({ ...decision, auditResult: 1, refuseReason: '' })
    if (state === 'REJECT') logs.push({ ...decision, auditResult: 2, refuseReason: '数量有误，请核对' })
    yield { voucher, details: ownLines?.(books, voucher, lines) ?? details, logs }
  }
}
