import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import {
  attachmentsRow,
  calculateOrderExpiryDate,
  createDateHeaderRow,
  createEmployeeRow,
  createPriceSettingRow,
  createSupplierRow,
  employeeFields,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import {
  centreRole,
  createOrganisationRow,
  createStoreRoleInDocument,
  createWarehouseRow,
  type OrganisationRole,
  warehouseFields,
} from '@/documents/editor/organisation-rows'
import { orderChecks, purchaseFilters } from '@/documents/editor/purchase-edit'
import { PurchaseLinePopup } from '@/documents/editor/purchase-line'
import { SupplierDocumentEdit } from '@/documents/editor/supplier-edit'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import {
  calculateAmount,
  calculateEditedAmount,
  DELIVERY_AMOUNT_FIELDS,
  formatIfKnown,
  formatStock,
  isMissing,
  roundPrice,
  roundToCents,
} from '@/rules/amounts'
import { getBasisPrice, getInitialPrice, getPriceBasisText, getPurchasePriceBasis } from '@/rules/price-basis'
import { ALL_SUPPLIER_TYPES } from '@/select-model'

declare module '@/common/voucher' {
  interface GoodsLine {
    /** The kind of price that the line's price was taken from, such as the last purchase price: a number from `priceBasisNumbers`. */
    priceType?: number
  }
}

/** The role of the organisation that the centre orders for: a store, or another organisation that the centre supplies. */
const orderingOrganisation: OrganisationRole = {
  ...createStoreRoleInDocument('订货机构'),
  getPickerProps: ({ centreId }) => ({ superiorOrg: 2, centreId }),
}

/**
 * Returns the amount that the distribution centre charges the store for the line: quantity × delivery price. Returns an empty object if the
 * product has no delivery price.
 */
function getCentreCharge(line: GoodsLine, loadedLine: GoodsLine = {}): Partial<GoodsLine> {
  if (isMissing(line.deliveryPrice)) return {}
  return { deliveryAmount: roundToCents(calculateEditedAmount(line, loadedLine, DELIVERY_AMOUNT_FIELDS)) }
}

/**
 * The server's number for each price basis: the last purchase price, the average cost of the stock, and the price agreed with the supplier.
 */
const priceBasisNumbers: Record<string, number> = { NEW_PURCHASE_PRICE: 1, STOCK_COST: 2, GOODS_FUTURE_PRICE: 0 }

/** Returns the line with the price for another price basis, or unchanged if the product has no such price. */
function replaceLinePrice(line: GoodsLine, priceBasis: string): GoodsLine {
  const basisPrice = toNumber(getBasisPrice(line, priceBasis, 'eachBaseUnit'))
  if (!basisPrice) return line

  // cents would be too coarse for prices below 1 yuan
  const price = roundPrice(basisPrice, basisPrice < 1 ? 4 : 2)
  const newLine: GoodsLine = { ...line, price, priceType: priceBasisNumbers[priceBasis] }
  const hasQuantity = toNumber(line.count) !== 0
  if (!hasQuantity) return newLine
  return { ...newLine, amount: calculateAmount(line.count, price), ...getCentreCharge(line) }
}

const usualPriceBasisRow = createPriceSettingRow('订货单价')
/** The header row for the price basis: which price the order uses, such as the last purchase price. */
const priceBasisRow: HeaderRow = {
  ...usualPriceBasisRow,
  /** Lets the user choose the price basis. The lines get the new prices, too. If the user declines the `question`, nothing changes. */
  async openPicker(page) {
    const choice = await usualPriceBasisRow.openPicker?.(page)
    const priceBasis = choice?.settings?.supPriceSetting
    if (!priceBasis) return undefined

    const question = `切换后是否改变已选择商品的订货单价为${getPriceBasisText(priceBasis)}?`
    const lines = page.tableData.map(line => replaceLinePrice(line, priceBasis))
    // an empty list of lines would count as an edit of the document
    return lines.length > 0 ? { ...choice, question, lines } : { ...choice, question }
  },
}

/**
 * The editor for orders that a distribution centre places with a supplier, who then delivers directly to the store or other organisation
 * that needs the products.
 */
export default class SupplierOrder extends SupplierDocumentEdit {
  override readonly titleList = ['商品信息/数量', '单价', '金额小计'] as const
  override readonly linesButtonLabel = '下一步： 录入单据明细'
  override readonly quantityWord = '订货'
  override readonly expiryField = 'validityTime'
  readonly missingFieldsMessage = '请选择供应商和订货仓库后操作'
  override readonly numericFields = ['count', 'amount', 'deliveryAmount'] as const
  override readonly sourceFields = ['orderId', 'orderNo', 'orderName'] as const
  override readonly searchForm = { ...purchaseFilters, type: 'SUPPLIER_DELIVERY' }

  readonly headerRows = [
    createOrganisationRow('配送中心', { role: centreRole, whenToClear: 'never' }),
    createOrganisationRow('订货机构', {
      role: orderingOrganisation,
      fieldsToClear: [...warehouseFields, ...employeeFields, 'supplierId', 'supplierName', 'supplierNo'],
    }),
    createWarehouseRow('订货仓库', {
      fields: ['warehouseId', 'warehouseName'],
      whenToDeleteLines: 'never',
      shouldShowLocationKind: false,
      shouldResetStock: true,
    }),
    createSupplierRow({
      priceSettingField: 'purchasePrice',
      paymentRule: 'never',
      hasExpiryDate: true,
      types: ALL_SUPPLIER_TYPES,
    }),
    createEmployeeRow(),
    priceBasisRow,
    createDateHeaderRow('订货日期'),
    createDateHeaderRow('有效日期', 'validityTime'),
    remarkRow,
    attachmentsRow,
  ]

  readonly headerChecks = orderChecks.next
  readonly saveChecks = orderChecks.save

  protected override initFormTable() {
    if (!this.selectId) this.form.validityTime = calculateOrderExpiryDate()
  }

  /** After a failed approval, the order has to be saved again before the next attempt. */
  override updateEditorState(event: EditorEvent) {
    super.updateEditorState(event === 'auditFailed' ? 'savedWithErrors' : event)
  }

  protected override getProductLookupFilters() {
    return { ...super.getProductLookupFilters(), 'page.size': 8 }
  }
  override getProductPickerProps() {
    return { stockValue: 'stockCount' }
  }
  /** Allows all products without asking the user, even those that aren't in the supplier's range. */
  protected override async checkGoods() {
    return true
  }
  protected override get supplierProductFilters() {
    return this.searchForm
  }
  protected override createLineForFetchedProduct(goods: GoodsLine) {
    return { ...super.createLineForFetchedProduct(goods), ...this.getInitialPrices(goods) }
  }

  getInitialPrices(goods: GoodsLine) {
    const price = getInitialPrice(goods, getPurchasePriceBasis(this.settingForm), { stockCostSource: 'eachBaseUnit' })
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  override readonly hasLocations = false
  override readonly totalLabels = ['数量合计', '金额合计'] as const

  control(operation: LineOperation) {
    return new SupplierOrderPopup(this, operation)
  }
}

class SupplierOrderPopup extends PurchaseLinePopup<SupplierOrder> {
  readonly title = '设定订货商品'
  override readonly canClearToZero = false

  getNumberFields() {
    return [
      createQuantityField('订货数量'),
      createPriceField('订货单价', 'price', { isEditable: Boolean(this.page.settingForm.purchaseOrderUpdatePrice) }),
      createAmountField('金额小计', 'amount', { isEditable: true }),
    ]
  }
  override getLineTexts() {
    const { stockCount, ratio } = this.goodMsg
    return [
      { label: '库存数量', text: formatStock(stockCount, ratio) },
      { label: '库存数量(小单位)', text: formatIfKnown(stockCount, formatTwoToFourDecimals) },
    ]
  }

  /** Also updates the amount that the centre will charge, and converts the price to a number: typed and calculated prices are strings. */
  override correctInconsistentValues() {
    super.correctInconsistentValues()
    const line = this.goodMsg
    line.price = toNumber(line.price)
    Object.assign(line, getCentreCharge(line, this.originalLine))
  }
}
