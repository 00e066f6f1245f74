import { amountFormat, money } from '@/common/number-format'
import type { VoucherHeader } from '@/common/voucher'
import { pickSources, type SourceRef, sourceOf, sources, sourcesIn } from '@/documents/editor/source-documents'
import { fromOrders } from '@/documents/editor/supplier-sources'
import { acceptance } from '@/lists/card-rows'

/** Returns the purchase orders from which a receipt was created. */
export function ordersOf({ orderInfos, orderId, orderNo }: VoucherHeader): SourceRef[] {
  const orders = sourcesIn(orderInfos)
  return orders.length > 0 ? orders : sourceOf(orderId, orderNo)
}

/** The header row for the purchase orders. Choosing them sets organisation, warehouse, supplier and lines. */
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
        acceptance('danger'),
      ],
      values: { supplierId, supplierName },
      many: true,
      chosen: ordersOf(form).map(order => ({ ...common, ...order })),
      none: '请选择订货单据',
      alike: ['merchantId', 'warehouseId', 'supplierId'],
      notAlike: '请选择相同机构，仓库，供应商的单据',
    })
  },
  take: orders => fromOrders(orders, { pays: 'nextMonth' }, ({ price }) => ({ oldPrice: price })),
})
