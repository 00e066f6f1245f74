import { whole } from '@/common/number-format'
import { keyOf, type LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, date, handler, remark, supplier } from '@/documents/editor/header-rows'
import { centre, organisation, storeOf, warehouse } from '@/documents/editor/place-rows'
import { sources } from '@/documents/editor/source-documents'
import { fromReceipt, receiptOf } from '@/documents/editor/supplier-sources'
import { Batches } from '@/documents/goods/batches'
import { quantity } from '@/documents/goods/line-popup'
import { inStock } from '@/documents/goods/small-units'
import { field } from '@/lists/card-rows'
import { DELIVERED, ifKnown, smallUnits, toldAmount } from '@/rules/amounts'
import { pickSupplied, SuppliedEdit, SuppliedLine } from '../supplied-edit'

/**
 * The row for the receipt whose products are returned. The receipt provides centre, store, warehouse, supplier and lines. Gifts are left
 * out, because the popup has no field for them. Products of the type "CODE" start without a quantity.
 */
const receipt = sources({
  label: '入库单',
  field: 'storeInVoucherNo',
  must: true,
  chosen: receiptOf,
  choose: ({ form }) =>
    pickSupplied(form, {
      voucherType: 'SL_SUPPLIER_DELIVERY_IN',
      store: 'orgId',
      chosen: receiptOf(form),
      rows: [field('入库机构', 'merchantName')],
      wholeDays: true,
    }),
  take: ([receipt], { form }) =>
    fromReceipt(
      receipt,
      'SL_SUPPLIER_DELIVERY_IN',
      { basis: 'storeOutPrice', pays: form.paymentTime ? 'never' : 'thisMonthToo' },
      line => ({
        giftCount: 0,
        totalCount: smallUnits(line.count, line.ratio),
        deliveryAmount: toldAmount(line, DELIVERED),
        ...(keyOf(line.goodsType) === 'CODE' && { count: 0, totalCount: 0, amount: 0, deliveryAmount: 0 }),
      }),
    ),
})

/** Editor for returns from a store to the supplier who has delivered the products. */
export default class RefundSupplier extends SuppliedEdit {
  override readonly headerTitle = '供配退货单列表'
  override readonly viewLabel = '单据明细'
  override readonly titleList = ['商品信息/数量', '单价', '小计金额'] as const
  override readonly zeroTitle = '退货'
  override readonly batches = new Batches(this, {
    limit: { popup: '退货数量不能大于批次库存!', save: '退货数量不能大于批次库存量' },
  })
  override readonly sourceFields = ['storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    receipt,
    organisation('配送中心', { party: centre, free: true }),
    supplier({
      basis: 'storeOutPrice',
      ask: '切换供应商会清空单据明细，是否确认切换？',
      keepsSource: true,
      keepsLines: () => !this.settingForm.storeoutLockSupplierGoods,
    }),
    organisation('退货机构', {
      party: storeOf('退货机构'),
      ask: '切换组织机构后会重新初始化单据，是否确认切换？',
    }),
    warehouse('退货仓库'),
    batchOut,
    date('退货日期', 'orderTime', { must: true }),
    date('结算日期', 'paymentTime', { must: true }),
    handler(),
    remark,
    attachments,
  ]

  readonly nextChecks: readonly Check[] = [
    ['centreId', '请选择配送中心'],
    ['supplierId', '请选择供应商'],
    ['warehouseId', '请选择仓库'],
    ['purchaseId', '请选择经手人'],
    ['paymentTime', '请选择结算日期'],
  ]
  readonly saveChecks: readonly Check[] = [
    ['supplierId', '请选择供应商'],
    ['centreId', '请选择配送中心'],
    ['merchantId', '请选择退货门店'],
    ['warehouseId', '请选择退货仓库'],
  ]

  get sourced() {
    return receiptOf(this.form).length > 0 || Boolean(this.form.orderId)
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return { ...item, sysStockCount: item.stockCount }
  }

  control(operation: LineOperation) {
    return new RefundSupplierLine(this, operation)
  }
}

class RefundSupplierLine extends SuppliedLine {
  readonly title = '设定退货商品'
  override readonly emptyIsNone = false

  fields() {
    return [
      inStock('库存数量', 'stockCount', this.goodMsg),
      quantity('库存数量(小单位)', 'stockCount', { typed: false, show: count => ifKnown(count, whole) }),
      quantity('退货数量'),
      ...this.prices,
    ]
  }
}
