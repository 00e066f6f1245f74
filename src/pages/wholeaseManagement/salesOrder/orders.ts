import { byContent, read } from '@/common/http'
import { sameId } from '@/common/ids'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { type SourceRef, sources } from '@/documents/editor/source-documents'
import { readWarehouse } from '@/documents/goods/warehouses'
import { toastFailure } from '@/platform/overlay'
import { toldAmount } from '@/rules/amounts'
import { withoutPlace } from '@/rules/locations'
import type { NamedRow } from '@/select-model'
import { pickDocuments } from '../sources'
import { salesmanOf, WholesaleEdit } from '../wholesale-edit'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The order forms that a sale is made from, and what they are called. */
    purchaseVoucherIds?: readonly string[]
    purchaseVoucherNos?: readonly string[]
    /** The one that a stored sale names. */
    purchaseOrderId?: string
    purchaseOrderNo?: string
  }
}

type Named = NamedRow & { no?: string }

/** What the server makes of several order forms of one customer. */
interface Merged {
  content?: GoodsLine[]
  customer?: Named
  merchant?: Named
  warehouse?: Named
  plan?: Named
}

const chosen = ({ purchaseVoucherIds, purchaseVoucherNos }: VoucherHeader): SourceRef[] =>
  (purchaseVoucherIds ?? []).map((id, at) => ({ id, no: purchaseVoucherNos?.[at] ?? '' }))

/** The order forms that a sale is made from. Their prices hold, and where others are chosen, it is another sale. */
export const orders = sources({
  label: '订货单',
  field: 'purchaseVoucherIds',
  chosen,
  enabled: ({ form }) => !form.id || Boolean(form.purchaseOrderId || form.purchaseVoucherIds?.length),
  choose: ({ form }) => pickDocuments(form, 'SL_WHOLESALE_PURCHASE', { many: true, chosen: chosen(form) }),
  async take(picked, page) {
    const { warehouseId, merchantId, customerId } = page.form
    const orderIds = picked.map(({ id }) => id).join(',')
    const query = { orderIds, warehouseId, merchantId }
    const merged = await read<Merged>('voucher/wholesaleVouchers/getPurchaseDetailByIds', query, byContent)
    const { content: lines, customer, merchant, warehouse, plan } = merged ?? {}
    if (!lines || !customer || !merchant || !warehouse) {
      if (merged) toastFailure('查询失败')
      return undefined
    }
    const place = await readWarehouse({
      merchantId: merchant.id,
      warehouseId: warehouse.id,
      warehouseName: warehouse.name,
    })
    // another customer has a salesman of his own
    const other =
      !sameId(customer.id, customerId) && page instanceof WholesaleEdit && (await page.readPlan(customer.id))
    if (other === undefined) return undefined
    // what was ordered from another warehouse lies somewhere else in this one, and no line says which order it comes from
    const isHere = picked.every(order => sameId(order.warehouseId, warehouse.id))
    return (
      place && {
        header: {
          ...(other && salesmanOf(other)),
          id: '',
          no: '',
          state: 'NOAUDIT',
          purchaseOrderId: '',
          purchaseOrderNo: '',
          customerId: customer.id,
          customerName: customer.name,
          customerNo: customer.no,
          merchantId: merchant.id,
          merchantName: merchant.name,
          merchantNo: merchant.no,
          ...place,
          warehouseNo: warehouse.no,
          planId: plan?.id ?? '',
          planName: plan?.name ?? '',
          purchaseVoucherIds: picked.map(({ id }) => String(id)),
          purchaseVoucherNos: picked.map(({ no }) => no),
        },
        lines: lines.map(line => ({
          ...(isHere ? line : withoutPlace(line)),
          amount: toldAmount(line),
          purchaseCount: line.count,
        })),
      }
    )
  },
})
