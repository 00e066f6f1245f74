import { reading } from '@/common/http'
import { money } from '@/common/number-format'
import type { DocumentRow, GoodsLine, VoucherHeader } from '@/common/voucher'
import type { Change } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { askAnew, pickSources, read, readWarehouse } from '@/documents/editor/source-documents'
import { countAndAmount } from '@/lists/card-rows'
import { parseJson } from '@/platform/storage'
import { sourceSupplier } from '../source-supplier'

type Order = Pick<DocumentRow, 'id' | 'no'>

/** The purchase orders that a receipt was made from. */
export function ordersOf({ orderInfos = '', orderId, orderNo }: VoucherHeader): Order[] {
  const orders = parseJson<Order[]>(orderInfos)
  if (Array.isArray(orders) && orders.length > 0) return orders
  return orderId ? [{ id: orderId, no: orderNo ?? '' }] : []
}

/** An ordered line before anything of it has arrived. Its price may rise above the ordered one only so far. */
const expected = (line: GoodsLine): GoodsLine => ({
  ...line,
  purchaseCount: line.count,
  count: 0,
  amount: 0,
  oldPrice: line.price,
  salePrice2: line.salePrice,
})

async function takeOrders(orders: readonly DocumentRow[]): Promise<Change | undefined> {
  const { merchantId, merchantName, warehouseId, supplierId } = orders[0]!
  const orderIds = orders.map(order => order.id).join(',')
  const query = { supplierId, orgId: merchantId, warehouseId, orderIds }
  const [supplier, warehouse, lines] = await Promise.all([
    sourceSupplier(orders[0]!),
    readWarehouse(orders[0]!),
    read<GoodsLine[]>('voucher/purchaseVouchers/getPurchaseDetailByIds', query),
  ])
  if (!warehouse || !lines) return undefined
  const orderInfos = JSON.stringify(orders.map(({ id, no }) => ({ id, no })))
  return {
    header: { merchantId, merchantName, ...warehouse, ...supplier.header, orderInfos, orderId: '', orderNo: '' },
    settings: supplier.settings,
    lines: lines.map(expected),
  }
}

/** The orders that a receipt is made from: they bring organisation, warehouse, supplier and goods. */
export const orders: HeaderRow = {
  label: '订货单',
  field: 'orderInfos',
  value: ({ form }) =>
    ordersOf(form)
      .map(order => order.no)
      .join('\n'),
  async pick(page) {
    const { merchantId, merchantName, warehouseId, warehouseName, supplierId = '', supplierName = '' } = page.form
    const common = { merchantId, merchantName, warehouseId, warehouseName, supplierId, supplierName }
    const chosen = await pickSources(page.form, {
      voucherType: 'SL_PURCHASE_ORDER',
      priceKind: 'PURCHASE_PRICE',
      word: '订货',
      organisation: 'merchant',
      rows: [countAndAmount('数量金额', money)],
      values: { supplierId, supplierName },
      many: true,
      chosen: ordersOf(page.form).map(order => ({ ...common, ...order })),
      none: '请选择订货单据',
      alike: ['merchantId', 'warehouseId', 'supplierId'],
      notAlike: '请选择相同机构，仓库，供应商的单据',
    })
    if (!chosen) return undefined
    const change = await reading('加载中', () => takeOrders(chosen))
    return change && { ...change, ask: askAnew(page, '订货单') }
  },
}
