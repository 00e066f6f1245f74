import { loadContent, loadWithMask, type RequestData, successByContent } from '@/common/http'
import { type GoodsLine, getEnumKey, type LineOperation, type LocationSide, type VoucherHeader } from '@/common/voucher'
import { type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { centre, createStoreRole, organisation, warehouse } from '@/documents/editor/place-rows'
import { amount, type LineField, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { assignLineStocks } from '@/documents/goods/warehouses'
import { exceedsStock, formatStock, getLineAmount, isSameNumber } from '@/rules/amounts'

type Fields = readonly (keyof VoucherHeader)[]

const MAX_LINES = 500

/**
 * Whether a line is worth 0 although it has a price. For other types than "CODE", an amount of 0 only means that it isn't calculated yet.
 */
const isFreeLine = ({ goodsType, amount }: GoodsLine) => getEnumKey(goodsType) === 'CODE' && isSameNumber(amount, 0)

/** The differences between direct deliveries and direct returns. */
interface Direction {
  /** "直配" or "直退" */
  word: string
  /** The header fields for the two warehouses. Only the warehouse that sends the products has `warehouseBatchOutWay`, its batch method. */
  centreWarehouse: Fields
  storeWarehouse: Fields
  /** The line field with the stock of the sending side, in small units. */
  stockField: 'stockCount' | 'merchantStockCount'
  /** The sending side in messages: "配送中心" (distribution centre) or "门店" (store). */
  senderName: string
  /** The setting that allows lines to exceed that stock. */
  negativeStockSetting: string
  priceLabel: string
  /** The prefix of the two settings that allow the user to type prices and amounts. */
  settingPrefix: string
}

/**
 * The base class of the editors for direct deliveries and returns between a distribution centre and a store. The centre must have a
 * delivery scheme for the store.
 */
export abstract class DirectEdit extends DocumentEditMixin {
  abstract readonly direction: Direction

  override readonly numericFields = ['price', 'amount'] as const
  override readonly keypadSearch = true
  override readonly searchForm: RequestData = {
    hasManagement: true,
    hasDelivery: true,
    hasManageStock: true,
    returnDelivery: true,
    returnStock: true,
  }

  // ---- header ----

  /** Returns the header rows for both sides: the centre with its warehouse, and the store with its own. */
  protected createSideRows() {
    const { word, centreWarehouse, storeWarehouse } = this.direction
    return {
      centre: organisation('配送中心', {
        role: centre,
        dependentFields: [...centreWarehouse, 'merchantId', 'merchantName', ...storeWarehouse],
        ask: '切换配送中心会清空单据明细，是否确认切换？',
        skipsQuestion: 'alone',
      }),
      centreWarehouse: warehouse('配送仓库', { owner: 'centreId', fields: centreWarehouse }),
      store: organisation(`${word}门店`, {
        role: createStoreRole(`${word}门店`),
        dependentFields: storeWarehouse,
        validateChoice: ({ id }) => this.findSchemeError(id),
      }),
      storeWarehouse: warehouse(`${word}仓库`, { fields: storeWarehouse }),
    }
  }

  private async findSchemeError(merchantId: string): Promise<string | undefined> {
    const query = { voucherType: this.voucherType, merchantId, centreId: this.form.centreId }
    const path = 'delivery/deliverySchemes/getMerchantCanRequire'
    const content = await loadWithMask('加载中', () =>
      loadContent<{ scheme?: unknown }>(path, query, successByContent, {}),
    )
    if (content?.scheme) return undefined
    return content ? '该门店未设置配送方案' : ''
  }

  get nextChecks(): readonly Check[] {
    const { word } = this.direction
    return [
      ['centreId', '请选择配送中心'],
      ['centreWarehouseId', '请选择配送仓库'],
      ['merchantId', `请选择${word}门店`],
      ['warehouseId', `请选择${word}仓库`],
    ]
  }
  get saveChecks(): readonly Check[] {
    return [...this.nextChecks, [() => this.tableData.length <= MAX_LINES, `商品不能超过${MAX_LINES}条`]]
  }

  // ---- goods ----

  private get organisationQuery(): RequestData {
    const { centreWarehouseId, warehouseId, centreId, merchantId } = this.form
    return { centreWarehouseId, warehouseId, centreId, orgId: merchantId, merchantId }
  }
  protected override getLookupQuery(code: string) {
    return { code, type: this.voucherType, ...this.organisationQuery }
  }
  override getPickerScope() {
    return this.organisationQuery
  }

  override getPickerProps() {
    return { goodsType: 'distribut' }
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return assignLineStocks(item)
  }

  protected override getAllLocationSides(): LocationSide[] {
    const { centreWarehouseId, centreLocationManage, warehouseId, locationManage } = this.form
    return [
      { label: '配送库位', title: 'centre', warehouseId: centreWarehouseId, locationManage: centreLocationManage },
      { label: '门店库位', title: '', warehouseId, locationManage },
    ]
  }

  protected override readonly getLineAmount = (line: GoodsLine) => (isFreeLine(line) ? 0 : getLineAmount(line))

  /** Whether a line exceeds the stock of the sending side. False if the settings allow that, or if the stock is unknown. */
  private exceedsStock(line: GoodsLine): boolean {
    const { stockField, negativeStockSetting } = this.direction
    return !this.settingForm[negativeStockSetting] && exceedsStock(line.count, line.ratio, line[stockField])
  }
  protected override findSaveError(line: GoodsLine) {
    const refusal = super.findSaveError(line)
    if (refusal || !this.exceedsStock(line)) return refusal
    const { word, senderName } = this.direction
    return `请检查商品${line.name},${word}数量不能大于${senderName}库存数量`
  }

  control(operation: LineOperation) {
    return new DirectLinePopup(this, operation)
  }
}

/** The popup of a line in a direct delivery or return. */
class DirectLinePopup extends PricedPopup<DirectEdit> {
  readonly title = `设定${this.page.direction.word}数量`
  override readonly hasProductionDate = true
  override readonly canCalculatePrice = false

  override start() {
    this.setInitialPrice(this.goodMsg.deliveryPrice)
    if (isFreeLine(this.operation.item)) this.goodMsg.amount = 0
  }

  getNumberFields() {
    const { word, priceLabel, settingPrefix } = this.page.direction
    const { [`${settingPrefix}UpdatePrice`]: canTypePrice, [`${settingPrefix}UpdateAmount`]: canTypeAmount } =
      this.page.settingForm
    return [
      quantity(`${word}数量`),
      price(priceLabel, 'price', { typed: Boolean(canTypePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(canTypeAmount) }),
    ]
  }

  override getChoiceFields() {
    const { ratio, merchantStockCount, stockCount } = this.goodMsg
    return [
      { label: '门店库存', text: formatStock(merchantStockCount, ratio) },
      { label: '配送中心库存', text: formatStock(stockCount, ratio) },
      ...super.getChoiceFields(),
    ]
  }

  /** The production date comes from the batch. The user can only enter it if the chosen batch has none, or if the line needs no batch. */
  override get hasFixedDate() {
    const { batchNo, centreBatchNo, productTime } = this.goodMsg
    const isChosen = Boolean(batchNo || centreBatchNo)
    return Boolean(this.page.batches?.isChosenByUser(this.goodMsg)) && (!isChosen || Boolean(productTime))
  }

  private readonly isCode = this.goodMsg.goodsType === 'CODE'
  protected override recompute(changed: LineField) {
    if (this.isCode && changed === 'amount') this.forgetTypedValue(changed)
    else super.recompute(changed)
  }
  /** An amount that the user types for a product of type "CODE" becomes 0. */
  protected override restoreIfEmpty() {
    super.restoreIfEmpty()
    if (!this.isCode || this.focusKey !== 'amount' || isSameNumber(this.goodMsg.amount, this.lineBeforeInput.amount))
      return
    this.goodMsg.amount = 0
    // otherwise a second Enter, after a validation error, would restore the old amount
    this.fallback = 0
  }
}
