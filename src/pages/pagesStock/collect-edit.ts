import {
  $http,
  catchNoResponseError,
  getContent,
  loadContentOrShowError,
  loadWithSpinner,
  type RequestData,
} from '@/common/http'
import { HIDDEN_PRICE, type Numeric, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import type { GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { createDateHeaderRow, createEmployeeRow, createTextHeaderRow, remarkRow } from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { createStockField } from '@/documents/goods/base-units'
import {
  createAmountField,
  createPriceField,
  createQuantityField,
  type LabelledText,
  type LineText,
} from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { openDialog } from '@/platform/dialogs'
import { isMissing, LINE_AMOUNT_FIELDS, sum } from '@/rules/amounts'
import { BY_CENTRE, BY_SUPPLIER, deliveryModes, findDeliveryMode, getDeliveryModeAndPrice } from '@/rules/delivery-mode'
import { getPurchasePrice } from '@/rules/price-basis'
import { chooseOption, SelectSupplier } from '@/select-model'

/**
 * Base class of the editors in which a store lists what it wants to order or return (采集单). Each line goes to a distribution centre or to a
 * supplier.
 */
export abstract class CollectEdit extends DocumentEditMixin {
  /** The beginning of the names of this document's settings, such as `purchaseCollectUpdatePrice`. */
  abstract readonly settingPrefix: 'purchaseCollect' | 'refundCollect'
  /** The types of suppliers that can be chosen for a line, separated by commas. If undefined, all types are allowed. */
  readonly supplierTypes: string | undefined = undefined

  override readonly linesButtonLabel = '下一步： 录入单据明细'

  getSetting(name: 'DeliveryModeSetting' | 'UpdatePrice' | 'UpdateAmount'): unknown {
    return this.settingForm[this.settingPrefix + name]
  }

  override getProductPickerProps() {
    return { stockValue: 'stockCount' }
  }

  control(operation: LineOperation) {
    return new CollectPopup(this, operation)
  }

  /** The document doesn't move any products yet, so its lines have no locations. */
  override readonly hasLocations = false

  override get noteRowsPerLine() {
    return 1
  }

  /** Returns the kind of price in a line: a supplier's or a distribution centre's. It decides who can see the price. */
  override priceKind(line?: GoodsLine) {
    const supplierPriceKind = super.priceKind(line)
    if (!line || !isForCentre(line)) return supplierPriceKind

    // if the user can change the delivery mode, the line may still have a supplier's price, which must stay hidden
    const mustHideSupplierPrice = !getPrescribedMode(line) && isPriceHidden(supplierPriceKind)
    return mustHideSupplierPrice ? supplierPriceKind : 'DELIVERY_PRICE'
  }

  override getLineNotes(line: GoodsLine): LabelledText[][] {
    const mode = getChosenMode(line)
    if (!mode) return []

    const centreNote = { icon: 'iconcangkumianji', colour: '#3f5cdb', text: line.centreName || '--' }
    const supplierNote = { icon: 'iconkehu2', colour: 'var(--background-deep)', text: line.supplierName || '--' }
    return [[{ label: mode.text, ...(isForCentre(line) ? centreNote : supplierNote) }]]
  }

  /** The total amount without the lines for a distribution centre, because these aren't paid through this document. */
  override get totalAmount() {
    return sum(this.tableData, line => (isForCentre(line) ? 0 : this.getLineAmount(line)))
  }

  /** Adds missing amounts. Lines without a quantity are also sent, with an amount of 0. */
  protected override getLinesToSend() {
    return this.tableData.map(line => ({ ...line, amount: line.amount || this.getLineAmount(line) }))
  }

  /** Adds the totals, and sends the document's own state instead of the usual "NOAUDIT". */
  protected override getExtraHeaderFields(): Partial<VoucherHeader> {
    return { platform: 'XCX', state: this.form.state, count: this.totalCount, amount: this.totalAmount }
  }
}

/** Returns the delivery mode that the product prescribes for all lines. Undefined if the user can choose the mode of each line. */
const getPrescribedMode = ({ deliveryMode }: GoodsLine) => findDeliveryMode(deliveryMode)
/** Returns the delivery mode of the line itself. Undefined if the user still has to choose one. */
const getChosenMode = ({ goodsDeliveryMode }: GoodsLine) => findDeliveryMode(goodsDeliveryMode)
/** Whether a line goes to a distribution centre, and not to a supplier. */
const isForCentre = (line: GoodsLine): boolean => getChosenMode(line)?.value === BY_CENTRE

/** Creates the header rows that the editors for orders and for returns have in common. */
export const createCommonHeaderRows = (whenToDeleteLines: 'ifWarehouseReplaced' | 'never') => [
  createTextHeaderRow('单据摘要', 'title', { must: true }),
  createOrganisationRow('采集机构'),
  createWarehouseRow('采集仓库', {
    whenToDeleteLines,
    shouldShowLocationKind: false,
    shouldResetStock: true,
  }),
  createEmployeeRow(),
  createDateHeaderRow('采集日期'),
  remarkRow,
]

const CENTRES_PATH = 'goods/goods/selectGoodsCentres'
type DistributionCentre = Pick<GoodsLine, 'centreId' | 'centreNo' | 'centreName' | 'deliveryPrice'>

/** The values of a line that belong to one delivery mode. */
interface ValuesOfMode {
  supplierAndPrice: GoodsLine
  /** The numbers that the user has typed while the line had this mode. */
  typedValues: Readonly<GoodsLine>
}

class CollectPopup extends PricedPopup<CollectEdit> {
  readonly title = '设定采集商品'
  override readonly shouldCalculateMissingCount = true

  /** Sets the delivery mode and the price of a new line. An existing line gets the mode that its product prescribes now, if any. */
  override setInitialValues() {
    this.startLoadingDistributionCentres()

    const line = this.goodMsg
    if (this.isAddingLine) {
      const defaultMode = this.page.getSetting('DeliveryModeSetting')
      Object.assign(line, getDeliveryModeAndPrice(line, defaultMode))
      return
    }

    const prescribedMode = getPrescribedMode(line)
    if (prescribedMode) this.changeDeliveryMode(prescribedMode.value)
  }

  getNumberFields() {
    const { quantityWord } = this.page
    const { priceOptions, amountOptions } = this.getPriceAndAmountOptions()
    return [
      createQuantityField(`${quantityWord}数量`),
      createPriceField(`${quantityWord}单价`, 'price', priceOptions),
      createAmountField('金额小计', 'amount', amountOptions),
      createStockField('库存数量', 'stockCount', this.goodMsg),
    ]
  }
  /** Returns which of price and amount the user can see and edit. This depends on the delivery mode. */
  private getPriceAndAmountOptions() {
    const { page, chosenDeliveryMode } = this
    const readOnly = { isEditable: false }
    const hidden = { isEditable: false, format: () => HIDDEN_PRICE }
    if (!chosenDeliveryMode) return { priceOptions: hidden, amountOptions: hidden }
    if (chosenDeliveryMode.value === BY_CENTRE) return { priceOptions: hidden, amountOptions: readOnly }
    return {
      priceOptions: { isEditable: Boolean(page.getSetting('UpdatePrice')) },
      amountOptions: { isEditable: Boolean(page.getSetting('UpdateAmount')) },
    }
  }

  override getLineTexts(): LineText[] {
    const { goodMsg: line, chosenDeliveryMode } = this
    const prescribedMode = getPrescribedMode(line)
    const choices: LineText[] = [
      // without a prescribed mode, both are possible
      { label: '供货模式', text: prescribedMode?.text ?? '配送+自采' },
      {
        label: '本次模式',
        text: chosenDeliveryMode?.text ?? '',
        openPicker: prescribedMode ? undefined : () => this.chooseDeliveryMode(),
      },
    ]

    if (chosenDeliveryMode?.value === BY_CENTRE) {
      choices.push({
        label: '供货机构',
        text: line.centreName ?? '',
        openPicker: () => this.chooseDistributionCentre(),
      })
    } else if (chosenDeliveryMode?.value === BY_SUPPLIER) {
      choices.push({ label: '供货机构', text: line.supplierName ?? '', openPicker: () => this.chooseSupplier() })
    }
    return choices
  }

  protected override checkAndCorrectLineValues(): string | undefined {
    if (!this.chosenDeliveryMode) return '请选择采集配送模式'
    const isMissingSupplier = this.chosenDeliveryMode.value === BY_SUPPLIER && !this.goodMsg.supplierName
    return isMissingSupplier ? '请选择供应商' : undefined
  }

  // ---- delivery mode ----

  private get chosenDeliveryMode() {
    return getChosenMode(this.goodMsg)
  }

  private async chooseDeliveryMode(): Promise<void> {
    const mode = await openItemPicker('采集配送模式', deliveryModes, ({ text }) => text, this.chosenDeliveryMode?.text)
    if (mode) this.changeDeliveryMode(mode.value)
  }

  /** What the line contained with each delivery mode that the user has replaced by the other one. */
  private readonly earlierValues = new Map<number, ValuesOfMode>()

  /** Changes the delivery mode, and with it the supplier and the price. */
  private changeDeliveryMode(newMode: number): void {
    // until the line has a delivery mode, it has a supplier's price
    const oldMode = this.chosenDeliveryMode?.value ?? BY_SUPPLIER
    if (newMode !== oldMode) this.replaceSupplierAndPrice(oldMode, newMode)
    this.goodMsg.goodsDeliveryMode = newMode
  }

  /** Replaces the values of the old mode by those of the new one. If the user returns to the old mode, its values are restored. */
  private replaceSupplierAndPrice(oldMode: number, newMode: number): void {
    const { goodMsg: line } = this
    this.earlierValues.set(oldMode, this.getSupplierPriceAndTypedValues())

    const { supplierAndPrice, typedValues } = this.earlierValues.get(newMode) ?? this.getInitialValuesOfMode(newMode)
    this.typedValues = typedValues
    Object.assign(line, supplierAndPrice, { amount: typedValues.amount ?? 0 })
    // calculates the amount from the new price, unless the user has typed the amount
    if (toNumber(line.count) > 0) this.recalculateFields('count')
  }
  private getSupplierPriceAndTypedValues(): ValuesOfMode {
    const { supplierId, supplierName, price, ownPrice } = this.goodMsg
    return { supplierAndPrice: { supplierId, supplierName, price, ownPrice }, typedValues: this.typedValues }
  }

  /** Returns the values that change when the line gets a delivery mode for the first time. */
  private getInitialValuesOfMode(mode: number): ValuesOfMode {
    const supplierAndPrice = mode === BY_CENTRE ? this.getInitialCentrePrice() : this.getEmptySupplier()
    // `ownPrice` is the fallback price of the old mode
    return { supplierAndPrice: { ...supplierAndPrice, ownPrice: undefined }, typedValues: {} }
  }
  private getInitialCentrePrice(): GoodsLine {
    const { deliveryPrice } = this.goodMsg
    return { price: toNumber(deliveryPrice) ? deliveryPrice : this.fallbackPrice }
  }
  /** Returns an empty supplier. Until the user chooses one, the old price stays, unless the user may not see all kinds of prices. */
  private getEmptySupplier(): GoodsLine {
    const noSupplier = { supplierId: '', supplierName: '' }
    const canSeeAllPrices = !isPriceHidden('DELIVERY_PRICE') && !isPriceHidden(this.page.priceKind())
    return canSeeAllPrices ? noSupplier : { ...noSupplier, price: 0 }
  }

  // ---- distribution centre or supplier ----

  /**
   * The price that the line gets if the chosen distribution centre or supplier offers none. While `price` is an offered price, `ownPrice`
   * contains this one. Once the user has typed a price, `ownPrice` is empty, and the typed price is the fallback.
   */
  private get fallbackPrice(): Numeric {
    const { ownPrice, price } = this.goodMsg
    return ownPrice ?? price
  }

  private get distributionCentreQuery(): RequestData {
    return { orgId: this.page.form.merchantId, goodsId: this.goodMsg.goodsItemId }
  }
  /** The response with the distribution centres that deliver the product to the organisation. Undefined if they couldn't be loaded. */
  private distributionCentres: Promise<readonly DistributionCentre[] | undefined> | undefined
  /** Starts to load the distribution centres when the popup opens, so that their picker can open without a delay. */
  private startLoadingDistributionCentres(): void {
    const request = $http.get<readonly DistributionCentre[]>(CENTRES_PATH, this.distributionCentreQuery)
    this.distributionCentres = catchNoResponseError(request).then(reply => getContent(reply, []))
  }
  /** Waits for the distribution centres. If their first request has failed, loads them again, and shows an error if that fails, too. */
  private async waitForDistributionCentres(): Promise<readonly DistributionCentre[] | undefined> {
    const centres = await this.distributionCentres
    if (centres) return centres
    return loadContentOrShowError(CENTRES_PATH, this.distributionCentreQuery, { defaultContent: [] })
  }

  private async chooseDistributionCentre(): Promise<void> {
    const centres = await loadWithSpinner('加载中', () => this.waitForDistributionCentres())
    if (!centres) return

    const getName = ({ centreName }: DistributionCentre) => centreName
    const centre = await openItemPicker('配送中心', centres, getName, this.goodMsg.centreName)
    if (!centre) return

    const { centreId, centreNo, centreName, deliveryPrice } = centre
    Object.assign(this.goodMsg, { centreId, centreNo, centreName })
    this.setOfferedPrice(deliveryPrice)
  }

  /** Lets the user choose one of the product's suppliers, and sets the price that this supplier offers. */
  private async chooseSupplier(): Promise<void> {
    const supplier = await this.openSupplierPicker()
    if (!supplier) return

    // the price before the first supplier can be that of a distribution centre, so it's no fallback for suppliers
    const isFirstSupplier = !this.goodMsg.supplierName
    if (isFirstSupplier) this.setPurchasePriceAsFallback()

    const { supplierId, supplierName, purchasePrice: offeredPrice } = supplier
    Object.assign(this.goodMsg, { supplierId, supplierName })
    this.setOfferedPrice(offeredPrice)
  }
  private openSupplierPicker() {
    const { merchantId: orgId, warehouseId } = this.page.form
    return openDialog(SelectSupplier, {
      // lists the suppliers of one product, with their prices
      type: 'tiaojia',
      types: this.page.supplierTypes,
      goodId: this.goodMsg.goodsItemId,
      orgId,
      warehouseId,
    })
  }
  /** Makes the purchase price the fallback, in case the supplier offers no price. A typed price stays. */
  private setPurchasePriceAsFallback(): void {
    const { price, amount } = this.typedValues
    const hasTypedPrice = !isMissing(price ?? amount)
    if (!hasTypedPrice) this.goodMsg.ownPrice = getPurchasePrice(this.goodMsg)
  }

  /** Sets the price that the chosen distribution centre or supplier offers, or the `fallbackPrice` if it offers none. */
  private setOfferedPrice(offeredPrice: Numeric): void {
    const { goodMsg: line } = this
    const fallbackPrice = this.fallbackPrice ?? 0
    const hasOffer = toNumber(offeredPrice) !== 0
    // setting the same price again would replace an amount that the user has typed for it
    const keepsFallbackPrice = !hasOffer && toNumber(line.price) === toNumber(fallbackPrice)
    if (keepsFallbackPrice) return

    line.price = hasOffer ? offeredPrice : fallbackPrice
    line.ownPrice = fallbackPrice
    if (isForCentre(line)) line.deliveryPrice = line.price
    this.recalculatePriceOrAmount(LINE_AMOUNT_FIELDS, 'price')
  }
}

/** Lets the user choose one of the items by its name. */
async function openItemPicker<T>(
  title: string,
  items: readonly T[],
  getName: (item: T) => string | undefined,
  chosenName: string | undefined,
) {
  const valueList = items.map((item, index) => ({ text: getName(item), value: String(index) }))
  const option = await chooseOption({ title, valueList, chosen: chosenName })
  return option ? items[Number(option.value)] : undefined
}
