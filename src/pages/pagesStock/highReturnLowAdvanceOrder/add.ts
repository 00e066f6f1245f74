import { countFormat, formatWithPriceDecimals, money, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  batchSelectionMethodRow,
  createDateHeaderRow,
  createEmployeeRow,
  createPriceSettingRow,
  createSupplierRow,
  createTextHeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { offerToUpdateDefaultPrices } from '@/documents/editor/price-question'
import { PurchaseEdit, purchaseFilters } from '@/documents/editor/purchase-edit'
import { Batches } from '@/documents/goods/batches'
import { compareWithOrderedQuantity, getReceivedAmount, getReturnAmount, sum } from '@/rules/amounts'
import { HighReturnLowAdvancePopup } from './controlGood'

/** The editor for products that are returned to a supplier at one price and received again at another. */
export default class HighReturnLowAdvanceOrder extends PurchaseEdit {
  override readonly hasKeypadSearch = true
  override readonly titleList = ['商品/数量', '单价/金额小计(退货)', '单价/金额小计(入库)'] as const
  override readonly quantityWord = '退货'
  override readonly batches = new Batches(this, {
    stockLimit: {
      popupError: '退货数量不能大于批次库存数量',
      saveError: '退货量不能大于批次库存量',
      isOnlyForPerishable: true,
    },
  })
  readonly supplierLockSetting = 'storeinLockSupplierGoods'
  override readonly shouldAskAboutOpenOrders = false
  override readonly isLookupLimitedToSupplier = true
  readonly documentTypeNumber = 3
  readonly missingFieldsMessage = '请选择供应商和入库仓库后操作'
  override readonly searchForm = { ...purchaseFilters, bigType: '0' }

  readonly headerRows = [
    createTextHeaderRow('单据摘要', 'title', { must: true }),
    createSupplierRow(),
    createOrganisationRow('组织机构'),
    createWarehouseRow('目标仓库'),
    { ...batchSelectionMethodRow, dependsOn: 'merchantId' },
    createPriceSettingRow('采购单价'),
    createDateHeaderRow('单据日期'),
    createEmployeeRow(),
    remarkRow,
    attachmentsRow,
  ]

  readonly saveChecks: readonly Check[] = [
    requireField('supplierId', '请选择供应商'),
    requireField('warehouseId', '请选择仓库'),
  ]
  readonly headerChecks: readonly Check[] = [
    requireField('title', '请输入单据摘要'),
    ...this.saveChecks,
    requireField('purchaseId', '请选择经手人'),
  ]

  /** The filters for fetching all products of the supplier. Unlike `searchForm`, they don't limit the kind of package (`bigType`). */
  protected override get supplierProductFilters() {
    return { ...purchaseFilters, showType: 1, source: this.documentTypeNumber }
  }
  /** Ignores prices of 0 in the catalogue, which mean that nobody has entered one. The line popup replaces missing prices when it opens. */
  override getInitialPrices({ outPrice, inPrice }: GoodsLine) {
    return { outPrice: toNumber(outPrice) || undefined, inPrice: toNumber(inPrice) || undefined }
  }

  override getColumnTexts(line: GoodsLine) {
    return {
      left: countFormat(line.count),
      middle: formatWithPriceDecimals(line.outPrice),
      right: formatWithPriceDecimals(line.inPrice),
    }
  }
  override getExtraColumnTexts(line: GoodsLine) {
    return [{ middle: money(getReturnAmount(line)), right: money(getReceivedAmount(line)) }]
  }

  override getLineColourClass(line: GoodsLine) {
    return this.form.orderId ? compareWithOrderedQuantity(line) : ''
  }

  override get totals() {
    const totalQuantity = super.totals.slice(0, 1)
    return [
      ...totalQuantity,
      { label: '退货金额', text: money(sum(this.tableData, getReturnAmount)) },
      { label: '入库金额', text: money(sum(this.tableData, getReceivedAmount)) },
    ]
  }

  protected override onServerTaskSuccess() {
    void offerToUpdateDefaultPrices(this)
  }

  control(operation: LineOperation) {
    return new HighReturnLowAdvancePopup(this, operation)
  }
}
