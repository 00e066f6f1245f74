import {
  $http,
  getContent,
  isSuccess,
  judgeBySuccessField,
  loadWithSpinner,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
  treatStatus200AsSuccess,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import type { EnumValue } from '@/common/voucher'
import { convertFieldsToTexts, hasColleagueChange } from '@/forms/colleague-changes'
import { pickFieldsMissingInForm } from '@/forms/form-row'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { ask, openDialog } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toast, toastFailure } from '@/platform/overlay'
import type { ColleagueChanges, FormTab, RecordReply, ValidationError } from '@/records/record-edit'
import { isSameNumber } from '@/rules/amounts'
import type { PriceField, PriceRules, ProductPrices } from '@/rules/goods-prices'
import { SelectGoods } from '@/select-model'
import { BarcodeEdit } from '../barcode-edit'
import {
  convertTypesToKeys,
  FIXED_NUMBER_LENGTH,
  type GoodsRecord,
  hasPurchaseAndDeliveryPrices,
  isWeighedOrCountedType,
  isWeightUnit,
  MAX_NUMBER_LENGTH,
  numberingModes,
} from '../goods-record'
import AlertBigError from './AlertBigError.vue'
import AlertBigMsg from './AlertBigMsg.vue'
import {
  calculatedPriceFields,
  copiedPriceFields,
  deliveredPackagePriceRules,
  gradePriceRules,
  multiplyPrices,
  packagePriceRules,
} from './pack-prices'
import { createGradeTabs, createPackageTabs } from './pack-rows'
import {
  type BigPackGoods,
  fetchPackagesOrGrades,
  getPackEditorAddress,
  type PackKind,
  parsePackageOrGrade,
} from './packs'

const NOT_FOUND = '未查询到商品'
/** The response for a deleted package or grade. Because of `success: false`, the user can still view a draft of it. */
const deletedRecordReply = { success: false, message: NOT_FOUND }

/** Base class of the editors for packages, such as a box of 24 bottles, and for grades, such as second-class apples. */
export abstract class PackEdit extends BarcodeEdit<BigPackGoods> {
  protected readonly recordsPath = 'goods/goods'
  override readonly draftAddress: string
  readonly baseProductId: string
  /** The base product, whose units the package contains. */
  baseProduct: GoodsRecord = {}

  constructor(
    screen: Pick<Screen, 'query' | 'onLeave'>,
    readonly kind: PackKind,
  ) {
    super(screen)
    this.baseProductId = screen.query.smallId ?? ''
    this.draftAddress = getPackEditorAddress(kind, this.baseProductId)
  }

  override get valuesOutsideForm(): Record<string, unknown> {
    return { codeList: this.codeList }
  }

  protected getProductRequestPath(id: string): string {
    return `${this.recordsPath}/${encodeURIComponent(id)}/update`
  }

  /** Loads the base product with the settings, and the package or grade to edit, unless it is new. */
  protected override async fetchRecord(): Promise<ResponseEnvelope<RecordReply<BigPackGoods>>> {
    const { baseProductId, isNew, kind } = this
    if (!baseProductId) return { message: NOT_FOUND }

    const [baseProductReply, listReply] = await Promise.all([
      judgeBySuccessField($http.get<RecordReply<GoodsRecord>>(this.getProductRequestPath(baseProductId))),
      isNew ? { rows: [] } : fetchPackagesOrGrades(kind, baseProductId),
    ])
    const { formData: baseProduct, settings } = baseProductReply.content ?? {}
    // leave out the content, which is the base product, not the record to edit
    if (!isSuccess(baseProductReply) || !baseProduct) return { ...baseProductReply, content: undefined }
    if ('errorMessage' in listReply) return { message: listReply.errorMessage }

    this.baseProduct = convertTypesToKeys(baseProduct)
    if (isNew) return { success: true, content: { settings } }

    // the server only sends all packages or grades of the base product together
    const record = listReply.rows.find(({ id }) => isSameId(id, this.selectId))
    return record ? { success: true, content: { formData: record, settings } } : deletedRecordReply
  }

  protected fillForm({ formData, settings }: RecordReply<BigPackGoods>): void {
    this.settings = parseSettings(settings)
    const { name } = this.baseProduct
    const values = this.isNew ? { name, ladderPriceContent: {}, ...this.getInitialValues() } : formData
    const hasSale = values?.hasSale ?? this.settings.bigGoodsSale
    this.form = flattenEnums({ ...values, hasSale }) as unknown as BigPackGoods
    this.codeList = formData?.bigCodes?.map(({ code }) => code) ?? ['']
  }
  /** Returns the initial values of a new package or grade, apart from its name. */
  protected getInitialValues(): Partial<BigPackGoods> {
    return {}
  }

  /** Whether the user can type the product number (`no`), and its maximum length. */
  abstract get productNumberFieldRules(): { isEditable: boolean; maxLength: number }
  protected get productNumberSetting(): string {
    return String(this.settings.goodsNo?.auto ?? '')
  }

  // ---- prices ----

  /** Warns the user if a price is above the retail price. The price stays as it is. */
  changevipPrice(field: PriceField, label: string): void {
    if (toNumber(this.getShownPrice('price')) >= toNumber(this.getShownPrice(field))) return
    this.showPriceWarning(`检测到大包装的${label}大于零售价,建议小于零售价！`)
  }
  protected abstract showPriceWarning(text: string): void

  // ---- saving ----

  protected override findFormError(): ValidationError | undefined {
    const { name, ratio } = this.form
    if (!name) return { message: '请输入大包装名称', field: 'name' }
    const unitOrBarcodeError = this.findUnitOrBarcodeError()
    if (unitOrBarcodeError) return unitOrBarcodeError
    if (toNumber(ratio) <= 0) return { message: `请输入${this.ratioLabel}`, field: 'ratio' }
    return undefined
  }
  protected findUnitOrBarcodeError(): ValidationError | undefined {
    return undefined
  }
  abstract readonly ratioLabel: string

  /** Asks the user to confirm if the base product has the same name, or if an existing product becomes this package. */
  protected override async ensureReadyToSave(): Promise<boolean> {
    const { name, isBind: isExistingProduct } = this.form
    if (name === this.baseProduct.name) {
      const isNameConfirmed = await ask('大包装商品名称和小包装名称一致，确认要提交吗？')
      if (!isNameConfirmed) return false
    }
    return isExistingProduct ? this.askToChangeExistingProduct() : true
  }
  /** Tells the user which properties of the existing product will change, and asks whether to continue. */
  private async askToChangeExistingProduct(): Promise<boolean> {
    const stock = await this.fetchStockForConfirmation()
    const isConfirmed = await openDialog(AlertBigMsg, { bigCount: stock })
    return isConfirmed === true
  }
  /**
   * Returns the stock that the confirmation before a save should mention. For packages this is 0, because `ensureCanBecomePackage` has
   * already told the user about the stock.
   */
  protected async fetchStockForConfirmation(): Promise<number> {
    return 0
  }

  protected override createRequestBody(): RequestData {
    const barcodes = JSON.stringify(this.codeList)
    return {
      ...this.recordToSave,
      // the server calls the base product "small", and its packages and grades "big"
      smallGoodsId: this.baseProductId,
      bigType: this.kind.bigType,
      // the server expects the barcodes in both fields
      code: barcodes,
      bigCodes: barcodes,
    }
  }
  protected override sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    return $http.postJSON('goods/goods/saveBigGoods', body)
  }
}

/** The server's response when asked whether an existing product can become a package. */
interface BindCheckReply {
  code?: number
  hasStock?: boolean
  msg?: string
  mapList?: { voucherNo?: string; voucherType?: EnumValue; msg?: string }[]
}

/** An existing product that is to become a package, with its barcodes as a list. */
type BoundProduct = BigPackGoods & { codeList: readonly string[] }

/** The editor for a package, which is either a new product or an existing one. */
export class PackageEdit extends PackEdit {
  readonly ratioLabel = '包含数量'
  protected override readonly tooManyBarcodesMessage = '最多新增8个条码'
  /** The existing product that becomes this package, as last loaded. Values in the form that differ from it are the user's changes. */
  bound: BoundProduct | undefined
  /** The value of `arePricesCalculated`. Drafts contain it under this name. */
  costsUnits = false
  /** Whether the missing prices of a new package are calculated from the base product's prices. */
  private get arePricesCalculated(): boolean {
    return this.costsUnits
  }
  private set arePricesCalculated(isCalculated) {
    this.costsUnits = isCalculated
  }

  get tabs(): readonly FormTab<PackageEdit>[] {
    return createPackageTabs(this)
  }
  override get valuesOutsideForm(): Record<string, unknown> {
    return { ...super.valuesOutsideForm, bound: this.bound, costsUnits: this.costsUnits }
  }

  get productNumberFieldRules() {
    const mode = this.productNumberSetting
    const isSetByUser =
      mode === numberingModes.byUserIfWeighedOrCounted
        ? isWeighedOrCountedType(this.baseProduct.goodsType)
        : mode !== numberingModes.byServer
    return { isEditable: this.isNew && isSetByUser, maxLength: 50 }
  }

  /** The new package size (规格), such as 12瓶/箱 (12 bottles per box). Without a quantity or unit, the field doesn't change. */
  private get newSpecification(): Partial<BigPackGoods> {
    const { ratio, unit } = this.form
    if (!ratio || !unit) return {}
    return { goodsSpec: `${toNumber(ratio)}${this.baseProduct.unit ?? ''}/${unit}` }
  }
  changeUnit(): void {
    const { unit } = this.form
    if (unit) this.setFields({ name: `${this.baseProduct.name}（${unit}）`, ...this.newSpecification })
  }
  changeNum(ratio: string): void {
    this.setFields({ ratio })
    this.setFields(this.newSpecification)
  }

  /** The prices of an existing product are read-only here. Only documents can change them, and `initBigPice` can recalculate them. */
  get isChangePrice(): boolean {
    return Boolean(this.form.id)
  }
  protected get rulesForMissingPrices(): PriceRules {
    return hasPurchaseAndDeliveryPrices(this.baseProduct) ? deliveredPackagePriceRules : packagePriceRules
  }
  private calculatePricesFromBaseProduct(ratio: Numeric): ProductPrices {
    return multiplyPrices(this.baseProduct, ratio, calculatedPriceFields)
  }
  protected override fillInMissingPrices(form: BigPackGoods): BigPackGoods {
    if (!this.arePricesCalculated) return super.fillInMissingPrices(form)
    const missingPrices = pickFieldsMissingInForm(form, this.calculatePricesFromBaseProduct(form.ratio))
    return super.fillInMissingPrices({ ...form, ...missingPrices })
  }
  /**
   * Recalculates the prices as the base product's prices × the number of units. For a new package, this only clears the prices: as long as
   * they are empty, they are calculated whenever they are shown or saved.
   */
  async initBigPice(): Promise<void> {
    const { id, ratio: unitCount } = this.form
    if (toNumber(unitCount) <= 0) return

    const isExistingProduct = Boolean(id)
    if (isExistingProduct) await this.askAndReplacePrices(this.calculatePricesFromBaseProduct(unitCount))
    else this.clearPricesToCalculate()
  }
  private clearPricesToCalculate(): void {
    this.arePricesCalculated = true
    // prices that the base product doesn't have can't be calculated, so they stay
    const fields = calculatedPriceFields.filter(field => toNumber(this.baseProduct[field]) !== 0)
    this.setFields(Object.fromEntries(fields.map(field => [field, ''])))
  }
  /** Replaces the prices of an existing product. Asks first, because the user can't type the old ones again: these prices are read-only. */
  private async askAndReplacePrices(prices: ProductPrices): Promise<void> {
    const { form } = this
    const fields = Object.keys(prices) as PriceField[]
    const isAnyPriceReplaced = fields.some(field => toNumber(form[field]) && !isSameNumber(form[field], prices[field]))
    if (isAnyPriceReplaced) {
      const isConfirmed = await ask('现有价格将按小包装的价格重新计算，是否继续?', { isDestructive: true })
      if (!isConfirmed) return
    }
    // the server has two fields for each delivery price
    this.setFields({
      ...prices,
      deliveryBigPrice1: prices.deliveryPrice1,
      deliveryBigPrice2: prices.deliveryPrice2,
      deliveryBigPrice3: prices.deliveryPrice3,
    })
  }
  protected showPriceWarning(text: string): void {
    toast(text, 3000)
  }

  // ---- making an existing product a package ----

  /** Lets the user choose an existing product that becomes this package, and fills in the form from it. */
  async bindGoods(): Promise<void> {
    if (this.readonly) return
    const product = await openDialog(SelectGoods, {
      searchForm: { goodsId: this.baseProductId },
      submitChoice: ({ id }) => this.ensureCanBecomePackage(id),
    })
    if (product) await this.confirmBind(product.id)
  }

  /** Asks the server whether an existing product can become a package. If the only obstacle is its stock, the user decides. */
  private async ensureCanBecomePackage(goodsId: string): Promise<boolean> {
    const query = { goodsId, smallGoodsId: this.baseProductId }
    const reply = await loadWithSpinner('加载中', () =>
      judgeBySuccessField($http.get<BindCheckReply>('goods/goods/bindGoodsValid', query)),
    )
    if (!isSuccess(reply)) {
      showFailure(reply, '操作失败', 3000)
      return false
    }

    const { code, hasStock, msg: reason, mapList: documentsInTheWay = [] } = reply?.content ?? {}
    const hasObstacle = Number(code) === -1
    if (!hasObstacle) return true
    if (hasStock) {
      return ask('绑定的商品在机构中存在库存，绑定后库存会按照大包装比例调整到小单位库存商，是否确认绑定?')
    }

    toastFailure(reason, 3000)
    if (documentsInTheWay.length > 0) await openDialog(AlertBigError, { mapList: documentsInTheWay })
    return false
  }

  /** Loads the complete record of an existing product, because the picker's rows only contain some of its fields. */
  private async loadProduct(id: string): Promise<BoundProduct | undefined> {
    const reply = await loadWithSpinner('加载中', () =>
      $http.get<RecordReply<BigPackGoods>>(this.getProductRequestPath(id)),
    )
    const record = getContent(reply)?.formData
    if (!record) {
      showFailure(reply, '加载失败')
      return undefined
    }

    const flatRecord = flattenEnums(record) as Record<string, unknown>
    const { bigCodes: barcodes = [], ...product } = parsePackageOrGrade(flatRecord)
    return { ...product, codeList: barcodes.map(({ code }) => code) }
  }

  /** Fills in the form from the existing product that becomes this package. */
  private async confirmBind(id: string): Promise<void> {
    const loadedProduct = await this.loadProduct(id)
    if (!loadedProduct) return

    const { codeList, ...product } = loadedProduct
    // an ordinary product has the ratio 1, or none
    const isAlreadyPackage = toNumber(product.ratio) > 1
    const newForm: BigPackGoods = {
      ...product,
      ratio: isAlreadyPackage ? product.ratio : this.form.ratio,
      hasSale: product.hasSale ?? this.form.hasSale,
      isBind: true,
    }

    this.bound = loadedProduct
    this.codeList = codeList
    // `setFields` alone would keep what the user has entered in other fields
    this.form = newForm
    this.setFields(newForm)
  }

  /** If an existing product becomes this package, looks for colleagues' changes to that product. */
  protected override async loadColleagueChanges(): Promise<ColleagueChanges | undefined> {
    const { bound: loadedProduct, valuesAsTexts: entered } = this
    if (!loadedProduct) return super.loadColleagueChanges()
    const currentProduct = await this.loadProduct(loadedProduct.id)
    if (!currentProduct) return undefined

    const loaded = convertFieldsToTexts(loadedProduct)
    const current = convertFieldsToTexts(currentProduct)
    const fields = Object.keys(currentProduct)
    const fieldsChangedByUser = fields.filter(field => entered[field] !== loaded[field])
    return {
      // a current value that was loaded before, or that the user has entered, too, isn't a colleague's change
      needsQuestion: hasColleagueChange(this.getEditableFields(fields), current, [loaded, entered]),
      merge: () => this.updateFromExistingProduct(currentProduct, fieldsChangedByUser),
    }
  }
  /** Fills in the form from the existing product again, except in fields that the user has changed. */
  private updateFromExistingProduct(product: BoundProduct, fieldsChangedByUser: readonly string[]): void {
    const newValues = Object.entries(product).filter(([field]) => !fieldsChangedByUser.includes(field))
    const { codeList, ...form } = Object.fromEntries(newValues) as Partial<BoundProduct>
    Object.assign(this.form, form)
    if (codeList) this.codeList = codeList
    this.bound = product
  }

  // ---- saving ----

  protected override findUnitOrBarcodeError(): ValidationError | undefined {
    const isBaseProductWeighed = ['WEIGH', 'SPLIT'].includes(this.baseProduct.goodsType ?? '')
    if (isBaseProductWeighed && isWeightUnit(this.form.unit)) {
      return { message: '大包装商品单位不能为(公斤、斤、KG、千克，市斤、克、G)', field: 'unit' }
    }
    return this.findBarcodeError()
  }
  protected override async ensureReadyToSave(): Promise<boolean> {
    if (!(await this.askToSaveInvalidBarcodes())) return false
    return super.ensureReadyToSave()
  }
  protected override createRequestBody(): RequestData {
    const body = super.createRequestBody()
    const isExistingProduct = Boolean(this.form.id)
    return isExistingProduct ? body : { ...body, ...this.getSecondDeliveryPrices(body) }
  }
  /**
   * Returns the second fields that the server has for delivery prices, such as `deliveryBigPrice1` for `deliveryPrice1`. They are only sent
   * if the prices are calculated, or if the body already contains them: drafts of earlier app versions do, with outdated prices.
   */
  private getSecondDeliveryPrices(body: RequestData): RequestData {
    const prices: RequestData = {}
    for (const level of [1, 2, 3]) {
      const secondField = `deliveryBigPrice${level}`
      if (this.arePricesCalculated || secondField in body) prices[secondField] = body[`deliveryPrice${level}`]
    }
    return prices
  }
}

/** The editor for a grade of a weighed or counted product, such as second-class apples. */
export class GradeEdit extends PackEdit {
  readonly ratioLabel = '比例'

  get tabs(): readonly FormTab<GradeEdit>[] {
    return createGradeTabs(this)
  }

  get productNumberFieldRules() {
    return {
      isEditable: this.productNumberSetting !== numberingModes.byServer,
      maxLength: this.settings.goodsNo?.weight ? FIXED_NUMBER_LENGTH : MAX_NUMBER_LENGTH,
    }
  }

  /** A new grade starts with the base product's prices. */
  protected override getInitialValues(): Partial<BigPackGoods> {
    const { goodsType, unit } = this.baseProduct
    return { goodsType, unit, ratio: 1, hasSale: true, ...multiplyPrices(this.baseProduct, 1, copiedPriceFields) }
  }

  /** The prices of a grade can always be edited. */
  readonly isChangePrice = false
  protected readonly rulesForMissingPrices = gradePriceRules
  /** The record to save. For a stored grade, missing prices are only filled in if the user has changed the retail price. */
  override get recordToSave(): BigPackGoods {
    if (this.isNew) return super.recordToSave
    const hasNewRetailPrice = this.valuesAsTexts.price !== this.knownVersions[0]?.price
    return hasNewRetailPrice ? super.recordToSave : this.form
  }

  protected showPriceWarning(text: string): void {
    void ask(text, { noCancel: true })
  }

  protected override async fetchStockForConfirmation(): Promise<number> {
    const query = { goodsId: this.form.id }
    const reply = await loadWithSpinner('加载中', () =>
      treatStatus200AsSuccess($http.get('goods/goods/getGoodsHasStockCount', query)),
    )
    return toNumber(getContent(reply))
  }

  /** The server saves grades in a background task, unlike packages. If the response contains no task id, the save is already done. */
  protected override async finishSuccessfulSave(reply: ResponseEnvelope): Promise<void> {
    if (reply.content) await this.waitForSaveTask(reply.content)
    else await super.finishSuccessfulSave(reply)
  }
}
