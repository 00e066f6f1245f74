import { amountFormat, money, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { pickSources, type SourceRef, sourceOf, sources, sourcesIn } from '@/documents/editor/source-documents'
import { fromOrders } from '@/documents/editor/supplier-sources'
import { amountOf, priceFor, sameFigure } from '@/rules/amounts'

/** The purchase orders that a receipt was made from. */
export function ordersOf({ orderInfos, orderId, orderNo }: VoucherHeader): SourceRef[] {
  const orders = sourcesIn(orderInfos)
  return orders.length > 0 ? orders : sourceOf(orderId, orderNo)
}

/**
 * The exact price in an order: 480 for 3700.00 are told as 7.7083 each, which would make 3699.98. Where amount / quantity isn't
 * the price, the amount is that of another quantity and says nothing.
 */
function orderedPrice({ count, price, amount }: GoodsLine): GoodsLine['price'] {
  const fits = toNumber(count) > 0 && sameFigure(priceFor(amount, count), price)
  return fits && amountOf(count, price) !== money(amount) ? priceFor(amount, count, 8) : price
}

/** The orders that a receipt is made from: they bring organisation, warehouse, supplier and goods. */
export const orders = sources({
  label: '订货单',
  field: 'orderInfos',
  chosen: ordersOf,
  choose({ form }) {
    const { merchantId, merchantName, warehouseId, warehouseName, supplierId = '', supplierName = '' } = form
    const common = { merchantId, merchantName, warehouseId, warehouseName, supplierId, supplierName }
    return pickSources(form, {
      voucherType: 'SL_PURCHASE_ORDER',
      priceKind: 'PURCHASE_PRICE',
      word: '订货',
      organisation: 'merchant',
      rows: [
        {
          label: '数量金额',
          text: ({ count, amount }, kind) => `${money(count)} / ${amountFormat(amount, kind)}`,
          strong: true,
        },
      ],
      values: { supplierId, supplierName },
      many: true,
      chosen: ordersOf(form).map(order => ({ ...common, ...order })),
      none: '请选择订货单据',
      alike: ['merchantId', 'warehouseId', 'supplierId'],
      notAlike: '请选择相同机构，仓库，供应商的单据',
    })
  },
  take: orders => fromOrders(orders, { pays: 'nextMonth' }, line => ({ oldPrice: orderedPrice(line) })),
})
