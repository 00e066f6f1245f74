import { formatTwoToFourDecimals } from '@/common/number-format'
import { type GoodsLine, getEnumKey, type LineOperation } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  batchSelectionMethodRow,
  createDateHeaderRow,
  createEmployeeRow,
  createSupplierRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import {
  centreRole,
  createOrganisationRow,
  createStoreRoleInDocument,
  createWarehouseRow,
} from '@/documents/editor/organisation-rows'
import { createSourceDocumentsRow } from '@/documents/editor/source-documents'
import { getSourceReceipts, loadReturnContentFromReceipt } from '@/documents/editor/supplier-sources'
import { createStockField } from '@/documents/goods/base-units'
import { Batches } from '@/documents/goods/batches'
import { createQuantityField } from '@/documents/goods/line-popup'
import { createTextCardRow } from '@/lists/card-rows'
import { DELIVERY_AMOUNT_FIELDS, formatIfKnown, getAmountOfLoadedLine, toBaseUnits } from '@/rules/amounts'
import { chooseSupplierDocument, SupplierDeliveryEdit, SupplierDeliveryPopup } from '../supplier-delivery-edit'

/** The row for the receipt whose products are returned. The receipt also fills in other header fields and the lines. */
const receiptRow = createSourceDocumentsRow({
  label: '入库单',
  field: 'storeInVoucherNo',
  must: true,
  getSources: getSourceReceipts,
  chooseSourceDocuments: ({ form }) =>
    chooseSupplierDocument(form, {
      voucherType: 'SL_SUPPLIER_DELIVERY_IN',
      storeParameter: 'orgId',
      chosen: getSourceReceipts(form),
      extraCardRows: [createTextCardRow('入库机构', 'merchantName')],
      needsTimes: true,
    }),
  loadContentFromSourceDocuments: ([receipt], { form }) =>
    loadReturnContentFromReceipt(
      receipt,
      'SL_SUPPLIER_DELIVERY_IN',
      { priceSettingField: 'storeOutPrice', paymentRule: form.paymentTime ? 'never' : 'thisMonthOrLater' },
      getFieldsForReturnLine,
    ),
})

/** Returns the fields to change in a line that is copied from the receipt. Its quantity and price usually stay. */
function getFieldsForReturnLine(line: GoodsLine): Partial<GoodsLine> {
  // the popup can't show free items, so they can't be returned
  const giftCount = 0

  // the user must enter the returned quantity of coded products (编码商品)
  const isCodedProduct = getEnumKey(line.goodsType) === 'CODE'
  if (isCodedProduct) return { giftCount, count: 0, totalCount: 0, amount: 0, deliveryAmount: 0 }

  return {
    giftCount,
    totalCount: toBaseUnits(line.count, line.ratio),
    // what the centre charges the store, while `amount` is what the supplier charges the centre
    deliveryAmount: getAmountOfLoadedLine(line, DELIVERY_AMOUNT_FIELDS),
  }
}

/** Editor for returns from a store to the supplier that has delivered the products. */
export default class RefundSupplier extends SupplierDeliveryEdit {
  override readonly headerTitle = '供配退货单列表'
  override readonly readOnlyLinesButtonLabel = '单据明细'
  override readonly titleList = ['商品信息/数量', '单价', '小计金额'] as const
  override readonly quantityWord = '退货'
  override readonly batches = new Batches(this, {
    stockLimit: { popupError: '退货数量不能大于批次库存!', saveError: '退货数量不能大于批次库存量' },
  })
  override readonly sourceFields = ['storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    receiptRow,
    createOrganisationRow('配送中心', { role: centreRole, whenToClear: 'never' }),
    createSupplierRow({
      priceSettingField: 'storeOutPrice',
      question: '切换供应商会清空单据明细，是否确认切换？',
      getEffectOnLines: () => (this.settingForm.storeoutLockSupplierGoods ? 'delete' : 'keep'),
    }),
    createOrganisationRow('退货机构', {
      role: createStoreRoleInDocument('退货机构'),
      question: '切换组织机构后会重新初始化单据，是否确认切换？',
    }),
    createWarehouseRow('退货仓库'),
    batchSelectionMethodRow,
    createDateHeaderRow('退货日期', 'orderTime', { must: true }),
    createDateHeaderRow('结算日期', 'paymentTime', { must: true }),
    createEmployeeRow(),
    remarkRow,
    attachmentsRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('centreId', '请选择配送中心'),
    requireField('supplierId', '请选择供应商'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
    requireField('paymentTime', '请选择结算日期'),
  ]
  readonly saveChecks: readonly Check[] = [
    requireField('supplierId', '请选择供应商'),
    requireField('centreId', '请选择配送中心'),
    requireField('merchantId', '请选择退货门店'),
    requireField('warehouseId', '请选择退货仓库'),
  ]

  get hasSourceDocument() {
    return getSourceReceipts(this.form).length > 0 || Boolean(this.form.orderId)
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return { ...item, sysStockCount: item.stockCount }
  }

  control(operation: LineOperation) {
    return new RefundSupplierLinePopup(this, operation)
  }
}

class RefundSupplierLinePopup extends SupplierDeliveryPopup {
  readonly title = '设定退货商品'
  override readonly canClearToZero = false

  getNumberFields() {
    return [
      // the stock, converted to the line's unit, such as boxes
      createStockField('库存数量', 'stockCount', this.goodMsg),
      // the same stock as the server sends it, in the smallest unit, such as bottles
      createQuantityField('库存数量(小单位)', 'stockCount', {
        isEditable: false,
        format: count => formatIfKnown(count, formatTwoToFourDecimals),
      }),
      createQuantityField('退货数量'),
      ...this.priceFields,
    ]
  }
}
