/** The first documents of every type. With these examples, each screen has something to show. */

import type { Goods } from '../company/catalogue.ts'
import { getHugeSupplierGoods, initialGoods } from '../company/goods.ts'
import { headOfficeId, hugeSupplierId, organisations } from '../company/master.ts'
import { createDocumentLine, getBatches, getInitialStock } from '../company/stock.ts'
import type { Row } from '../protocol/http.ts'
import { addDays, formatDay, formatTime } from '../protocol/time.ts'
import type { DocumentAccess, DocumentType, StoredDocument } from './document-type.ts'

/**
 * The examples: first older ones, then more than one page from today, in every state. Documents with 20, 21 and 300 lines are edge cases
 * for the screens.
 */
const examplePlan: { state: string; lines: number; daysAgo: number; ofHeadOffice?: boolean }[] = [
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

const plainGoodsByWarehouse = new Map<string, readonly Goods[]>()

/**
 * Returns products about which the app asks no questions: active, no packages, without outstanding orders, and with enough stock in the
 * warehouse.
 */
function getPlainGoods(warehouseId: string): readonly Goods[] {
  let found = plainGoodsByWarehouse.get(warehouseId)
  if (!found) {
    const plain = initialGoods.filter(one => one.state.key === 'NORMAL' && !one.smallGoodsId && !one.noArrival)
    found = plain.filter(one => getInitialStock(one, warehouseId) > 20)
    plainGoodsByWarehouse.set(warehouseId, found)
  }
  return found
}

/**
 * Returns the line fields for the batch from which the products are taken. `fieldPrefix` is empty for the document's own warehouse. For
 * others, it is part of the field names, as in `outBatchNo`.
 */
function getBatchFields(goods: Goods, warehouseId: string, now: Date, fieldPrefix: string): Row {
  const batch = getBatches(goods, warehouseId, now)[0]
  if (!batch) return {}
  const { id, batchNo, count, price, voucherId, voucherNo, voucherType, productTime } = batch
  const fields = {
    ...{ Id: id, No: batchNo, StockCount: count, StockCost: price },
    ...{ VoucherId: voucherId, VoucherNo: voucherNo, VoucherType: voucherType },
  }
  const name = fieldPrefix ? `${fieldPrefix}Batch` : 'batch'
  return { ...Object.fromEntries(Object.entries(fields).map(([key, value]) => [name + key, value])), productTime }
}

type Example = Pick<StoredDocument, 'voucher' | 'details' | 'logs'>

export function* createExamples(type: Partial<DocumentType>, documents: DocumentAccess): Generator<Example> {
  const {
    settings,
    getInitialHeader,
    getExampleHeader,
    createExampleLines,
    getExampleLineFields,
    getApprovalFields,
    sourceWarehouseField,
  } = type
  const now = documents.now()
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate())
  const sinceMidnight = now.getTime() - midnight.getTime()
  for (const [n, { state, lines, daysAgo, ofHeadOffice }] of examplePlan.entries()) {
    const time = daysAgo
      ? addDays(now, -daysAgo)
      : new Date(midnight.getTime() + (sinceMidnight * n) / (examplePlan.length + 1))
    const merchantId = ofHeadOffice ? headOfficeId : organisations[n % 3]!.id
    const warehouseId = `${merchantId}${(n % 4) + 1}`
    const voucher: Row = {
      merchantId,
      warehouseId,
      purchaseId: String(3001 + (n % 8)),
      orderTime: formatDay(time),
      remark: n % 4 ? '' : '请尽快处理',
      attachs: [],
      ...getInitialHeader?.(time),
      ...getExampleHeader?.(n, time, merchantId, documents),
      state,
      operatorName: '林晓燕',
      operatorTime: formatTime(time),
      ...(state === 'AUDIT' ? { checkName: '王建国', checkTime: formatTime(time) } : {}),
    }
    if (state === 'AUDIT') Object.assign(voucher, getApprovalFields?.(voucher))
    const sourceWarehouseId = sourceWarehouseField ? String(voucher[sourceWarehouseField]) : warehouseId
    const fieldPrefix = sourceWarehouseField?.replace('WarehouseId', '') ?? ''
    const isLong = lines > 100
    if (isLong && voucher.supplierId) voucher.supplierId = hugeSupplierId
    const availableGoods = (isLong ? getHugeSupplierGoods() : getPlainGoods(sourceWarehouseId)).filter(
      one => !voucher.supplierId || one.supplierIds.includes(String(voucher.supplierId)),
    )
    const details = Array.from({ length: lines }, (_, i) => {
      const goods = availableGoods[(n * 5 + i) % availableGoods.length]!
      const line = createDocumentLine({ goodsItemId: goods.goodsItemId, count: ((n + i) % 9) + 1 }, voucher)
      if (settings?.settingBatchOut) Object.assign(line, getBatchFields(goods, sourceWarehouseId, now, fieldPrefix))
      return { ...line, ...getExampleLineFields?.(line, i, voucher) }
    })
    const logs: StoredDocument['logs'] = []
    const decision = { operatorName: '林晓燕', updateAt: formatTime(time) }
    if (state === 'REVIEW') logs.push({ ...decision, auditResult: 1, refuseReason: '' })
    if (state === 'REJECT') logs.push({ ...decision, auditResult: 2, refuseReason: '数量有误，请核对' })
    yield { voucher, details: createExampleLines?.(documents, voucher, lines) ?? details, logs }
  }
}
