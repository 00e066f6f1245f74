import { loadContentOrShowError, loadWithSpinner, type RequestData, treatContentAsSuccess } from '@/common/http'
import {
  type GoodsLine,
  getEnumKey,
  type LineOperation,
  type LocationWarehouse,
  type VoucherHeader,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  ALREADY_REPORTED,
  centreRole,
  createOrganisationRow,
  createStoreRoleInDocument,
  createWarehouseRow,
} from '@/documents/editor/organisation-rows'
import { createAmountField, createPriceField, createQuantityField, type LineField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { renameStockFieldsForLine } from '@/documents/goods/warehouses'
import { exceedsStock, formatStock, getLineAmount, isSameNumber } from '@/rules/amounts'

type Fields = readonly (keyof VoucherHeader)[]

const MAX_LINES = 500

/**
 * Whether a line is free of charge although it has a price. Only products of the type "CODE" (编码商品) can be. For all others, an amount of 0
 * next to a price means that the amount hasn't been calculated yet.
 */
const isLineFreeOfCharge = ({ goodsType, amount }: GoodsLine) =>
  getEnumKey(goodsType) === 'CODE' && isSameNumber(amount, 0)

/** The differences between direct deliveries and direct returns. */
interface MovementKind {
  /** "直配" (direct delivery) or "直退" (direct return). */
  actionName: string
  /**
   * The header fields for the two warehouses. Only the sender's fields contain `warehouseBatchOutWay`, which says whether the user or the
   * server chooses the batches.
   */
  centreWarehouseFields: Fields
  storeWarehouseFields: Fields
  /** The line field with the sender's stock, which is counted in base units, such as bottles instead of boxes. */
  stockField: 'stockCount' | 'merchantStockCount'
  /** What messages call the sender: "配送中心" (distribution centre) or "门店" (store). */
  senderName: string
  /** The setting that allows lines to exceed the sender's stock. */
  negativeStockSetting: string
  priceLabel: string
  /** The settings that allow users to type the price and the amount of a line. */
  typedPriceSetting: string
  typedAmountSetting: string
}

/**
 * The base class of the editors for direct deliveries and direct returns. "Direct" means that a distribution centre sends products to a
 * store, or takes them back, without a request from the store. The centre must have a delivery scheme for the store: the rules for
 * supplying it.
 */
export abstract class DirectEdit extends DocumentEditMixin {
  abstract readonly movementKind: MovementKind

  override readonly numericFields = ['price', 'amount'] as const
  override readonly hasKeypadSearch = true
  override readonly searchForm: RequestData = {
    hasManagement: true,
    hasDelivery: true,
    hasManageStock: true,
    returnDelivery: true,
    returnStock: true,
  }

  // ---- header ----

  /** Creates the header rows for the distribution centre and its warehouse, and for the store and its warehouse. */
  protected createOrganisationAndWarehouseRows() {
    const { actionName, centreWarehouseFields, storeWarehouseFields } = this.movementKind
    const storeFields: Fields = ['merchantId', 'merchantName']
    return {
      centre: createOrganisationRow('配送中心', {
        role: centreRole,
        fieldsToClear: [...centreWarehouseFields, ...storeFields, ...storeWarehouseFields],
        question: '切换配送中心会清空单据明细，是否确认切换？',
        whenToAsk: 'ifAnythingWouldBeLost',
      }),
      centreWarehouse: createWarehouseRow('配送仓库', { ownerIdField: 'centreId', fields: centreWarehouseFields }),
      store: createOrganisationRow(`${actionName}门店`, {
        role: createStoreRoleInDocument(`${actionName}门店`),
        fieldsToClear: storeWarehouseFields,
        findChoiceError: ({ id }) => this.findMissingDeliverySchemeError(id),
      }),
      storeWarehouse: createWarehouseRow(`${actionName}仓库`, { fields: storeWarehouseFields }),
    }
  }

  /** Returns an error if the centre has no delivery scheme for the store. */
  private async findMissingDeliverySchemeError(merchantId: string): Promise<string | undefined> {
    const content = await loadWithSpinner('加载中', () => this.loadDeliveryScheme(merchantId))
    // the request has failed, and the user has already seen why
    if (!content) return ALREADY_REPORTED
    return content.scheme ? undefined : '该门店未设置配送方案'
  }
  private loadDeliveryScheme(merchantId: string): Promise<{ scheme?: unknown } | undefined> {
    const path = 'delivery/deliverySchemes/getMerchantCanRequire'
    const query = { voucherType: this.voucherType, merchantId, centreId: this.form.centreId }
    return loadContentOrShowError(path, query, { successRule: treatContentAsSuccess, defaultContent: {} })
  }

  get headerChecks(): readonly Check[] {
    const { actionName } = this.movementKind
    return [
      requireField('centreId', '请选择配送中心'),
      requireField('centreWarehouseId', '请选择配送仓库'),
      requireField('merchantId', `请选择${actionName}门店`),
      requireField('warehouseId', `请选择${actionName}仓库`),
    ]
  }
  get saveChecks(): readonly Check[] {
    return [
      ...this.headerChecks,
      { isValid: () => this.tableData.length <= MAX_LINES, message: `商品不能超过${MAX_LINES}条` },
    ]
  }

  // ---- products ----

  private get organisationQuery(): RequestData {
    const { centreWarehouseId, warehouseId, centreId, merchantId } = this.form
    return { centreWarehouseId, warehouseId, centreId, orgId: merchantId, merchantId }
  }
  protected override getProductLookupQuery(code: string) {
    return { code, type: this.voucherType, ...this.organisationQuery }
  }
  override getProductPickerFilters() {
    return this.organisationQuery
  }

  override getProductPickerProps() {
    return { goodsType: 'distribut' }
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return renameStockFieldsForLine(item)
  }

  /** Returns the centre's and the store's warehouse, because each line can have a storage location in both. */
  protected override getLocationWarehouses(): LocationWarehouse[] {
    const { centreWarehouseId, centreLocationManage, warehouseId, locationManage } = this.form
    return [
      // the line fields are called `centreLocationId` and so on
      {
        label: '配送库位',
        fieldPrefix: 'centre',
        warehouseId: centreWarehouseId,
        locationManage: centreLocationManage,
      },
      { label: '门店库位', fieldPrefix: '', warehouseId, locationManage },
    ]
  }

  protected override readonly getLineAmount = (line: GoodsLine) => (isLineFreeOfCharge(line) ? 0 : getLineAmount(line))

  /** Whether a line exceeds the sender's stock. False if the settings allow that, or if the stock is unknown. */
  private exceedsStock(line: GoodsLine): boolean {
    const { stockField, negativeStockSetting } = this.movementKind
    return !this.settingForm[negativeStockSetting] && exceedsStock(line.count, line.ratio, line[stockField])
  }
  protected override findSaveError(line: GoodsLine) {
    const error = super.findSaveError(line)
    if (error || !this.exceedsStock(line)) return error
    const { actionName, senderName } = this.movementKind
    return `请检查商品${line.name},${actionName}数量不能大于${senderName}库存数量`
  }

  control(operation: LineOperation) {
    return new DirectLinePopup(this, operation)
  }
}

class DirectLinePopup extends PricedPopup<DirectEdit> {
  readonly title = `设定${this.page.movementKind.actionName}数量`
  override readonly hasProductionDate = true
  override readonly hasCalculatePriceButton = false

  override setInitialValues() {
    this.setInitialPrice(this.goodMsg.deliveryPrice)
    if (isLineFreeOfCharge(this.operation.item)) this.goodMsg.amount = 0
  }

  getNumberFields() {
    const { movementKind, settingForm } = this.page
    const canTypePrice = Boolean(settingForm[movementKind.typedPriceSetting])
    const canTypeAmount = Boolean(settingForm[movementKind.typedAmountSetting])
    return [
      createQuantityField(`${movementKind.actionName}数量`),
      createPriceField(movementKind.priceLabel, 'price', { isEditable: canTypePrice }),
      createAmountField('金额小计', 'amount', { isEditable: canTypeAmount }),
    ]
  }

  override getLineTexts() {
    const { ratio, merchantStockCount, stockCount } = this.goodMsg
    return [
      { label: '门店库存', text: formatStock(merchantStockCount, ratio) },
      { label: '配送中心库存', text: formatStock(stockCount, ratio) },
      ...super.getLineTexts(),
    ]
  }

  /**
   * Whether the production date is read-only. If the user has to choose a batch, the date comes from this batch. The user can only enter a
   * date if the chosen batch has none.
   */
  override get hasFixedProductionDate() {
    if (!this.page.batches?.canUserChooseBatch(this.goodMsg)) return false

    const { batchNo, centreBatchNo, productTime } = this.goodMsg
    const hasBatch = Boolean(batchNo || centreBatchNo)
    return !hasBatch || Boolean(productTime)
  }

  private readonly isCodeProduct = this.goodMsg.goodsType === 'CODE'
  /** For a product of the type "CODE", a typed amount doesn't change the price. */
  protected override recalculateFields(changed: LineField) {
    if (this.isCodeProduct && changed === 'amount') this.unmarkFieldAsTyped(changed)
    else super.recalculateFields(changed)
  }
  /** Runs whenever the user ends the input in a field. */
  protected override resetEmptyFocusedField() {
    super.resetEmptyFocusedField()
    if (this.isCodeProduct && this.focusKey === 'amount') this.resetChangedAmountToZero()
  }
  /** Sets a changed amount to 0, because users can make the line free of charge, but not give it another amount. */
  private resetChangedAmountToZero(): void {
    const hasChanged = !isSameNumber(this.goodMsg.amount, this.lineBeforeInput.amount)
    if (!hasChanged) return

    this.goodMsg.amount = 0
    // 0 counts as empty, so Enter would otherwise fill in the old amount again
    this.valueIfLeftEmpty = 0
  }
}
