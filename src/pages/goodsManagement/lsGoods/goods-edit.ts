import {
  $http,
  catchNoResponseError,
  isSuccess,
  loadContentOrShowError,
  loadWithSpinner,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
} from '@/common/http'
import { idToString, isIdSet } from '@/common/ids'
import { money, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { pickFields } from '@/common/values'
import { getEnumKey } from '@/common/voucher'
import type { FormRow } from '@/forms/form-row'
import { parseSettings } from '@/forms/reply-fields'
import { ask, openDialog } from '@/platform/dialogs'
import { runWithSpinner, toastFailure, toastSuccess } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { parseJson } from '@/platform/storage'
import type { FormTab, RecordReply, ValidationError } from '@/records/record-edit'
import {
  calculateProfitRate,
  createPriceRules,
  getPriceLevelFields,
  normaliseMissingPrices,
  type PriceField,
  type PriceRules,
  priceFields,
} from '@/rules/goods-prices'
import { type Option, SelectBrand, SelectCategory, SelectSupplier, type SupplierRow } from '@/select-model'
import Materials from '@/select-model/Materials.vue'
import type { StoreGroup } from '../store-groups'
import { BarcodeEdit, getBarcodeFieldName } from './barcode-edit'
import {
  type AttachRemark,
  canHaveStock,
  convertTypesToKeys,
  type GoodsRecord,
  getProductNumberFieldRules,
  getTypesDeterminingDefault,
  getValuesForProductType,
  hasPurchaseAndDeliveryPrices,
  isMadeFromOtherProducts,
  isSoldByThirdParty,
  isWeightUnit,
  zeroDeliveryPrices,
} from './goods-record'
import { createGoodsTabs } from './goods-rows'
import { DelSupplier, type OtherSupplier } from './other-suppliers'

interface CloudGoods {
  barcode?: string
  goodsName?: string
  spec?: string
  image?: string
  minSalesUnit?: string
  price?: string | number
  brand?: string
}
const convertCloudEntryToFields = (entry: CloudGoods) => ({
  name: entry.goodsName,
  goodsSpec: entry.spec,
  img: entry.image,
  unit: entry.minSalesUnit,
  price: entry.price,
  brand: entry.brand,
})

/** Looks up a barcode in the cloud catalogue. If there is no entry, shows a message and returns undefined. */
async function findCloudEntryOrShowError(barcode: string): Promise<CloudGoods | undefined> {
  const reply = await loadWithSpinner('加载中', () =>
    $http.get<CloudGoods>('goods/goods/searchGoodsClouds', { keyword: barcode }),
  )
  if (!reply || !isSuccess(reply)) {
    showFailure(reply, '查询失败')
    return undefined
  }
  if (!reply.content?.barcode) {
    toastFailure(`未查询到该商品：${barcode}`)
    return undefined
  }
  return normaliseMissingPrices(reply.content, ['price'])
}

/**
 * The editor for a product. Most prices and deduction rates can only be entered for a new product. Later, documents such as price
 * adjustments change them.
 */
export class GoodsEdit extends BarcodeEdit<GoodsRecord> {
  protected readonly recordsPath: string = 'goods/goods'
  options: { goodsType?: Option[]; states?: Option[]; groupList?: StoreGroup[]; groupIds?: unknown[] } = {}
  /** The record as loaded from the server. */
  protected oldGoods: GoodsRecord = {}
  selGroup: readonly string[] = []

  get tabs(): readonly FormTab<GoodsEdit>[] {
    return createGoodsTabs(this)
  }

  override get valuesOutsideForm(): Record<string, unknown> {
    const { codeList, selGroup, cloudGoods, covered, enteredWith } = this
    // Only the form of a new product shows the groups of stores that will sell it.
    return { codeList, ...(this.isNew && { selGroup }), cloudGoods, covered, enteredWith }
  }
  protected override get valuesCheckedForChanges(): object {
    return { ...super.valuesCheckedForChanges, selGroup: this.selGroup }
  }

  // ---- loading ----

  /** Fills in the form from the server's response. */
  protected fillForm({ formData = {}, settings, optionData }: RecordReply<GoodsRecord>): void {
    this.settings = parseSettings(settings)
    this.options = (optionData ?? {}) as GoodsEdit['options']
    // unlike `form`, `oldGoods` won't contain the user's changes
    this.oldGoods = convertTypesToKeys(formData)
    this.form = this.convertRecordToForm(formData)
    this.forgetOverriddenAndEnteredValues()
    this.codeList = this.isNew ? [''] : String(formData.code ?? '').split(',')
    this.selGroup = this.getInitialStoreGroupIds()
  }
  private convertRecordToForm(formData: GoodsRecord): GoodsRecord {
    const form = normaliseMissingPrices(formData, priceFields)

    // The server sends each of these fields as an object. The form has one field for its key, and another one for its text.
    const textFieldsByKeyField = { goodsType: 'goodTypeName', sellWay: 'sellWayText', state: 'stateText' }
    for (const [field, textField] of Object.entries(textFieldsByKeyField)) {
      const option = formData[field] as Option | undefined
      form[textField] = option?.text ?? ''
      form[field] = getEnumKey(option)
    }
    // `status` isn't shown, so it needs no text. A save sends it back.
    form.status = getEnumKey(formData.status)

    if (this.isNew) Object.assign(form, this.getInitialValues(form))
    form.attachRemark = this.createAdditionalRemarks(formData.attachRemark)
    return form
  }
  /** Returns the groups of stores that sell the product: for a new product all of them, otherwise those that the server has sent. */
  private getInitialStoreGroupIds(): string[] {
    const { groupList = [], groupIds = [] } = this.options
    const allGroupIds = groupList.map(({ id }) => idToString(id))
    const sellingGroupIds = groupIds.map(idToString)
    return this.isNew ? allGroupIds : allGroupIds.filter(id => sellingGroupIds.includes(id))
  }
  /** Returns the values with which a new product starts, in addition to those in the server's response (`form`). */
  private getInitialValues(form: GoodsRecord): Partial<GoodsRecord> {
    const { goodsInputTax, goodsOutputTax } = this.settings
    const values: Partial<GoodsRecord> = { taxCode: '', taxName: '', taxRate: 0, hasManageStock: canHaveStock(form) }
    if (toNumber(goodsInputTax)) values.inputTax = goodsInputTax
    if (toNumber(goodsOutputTax)) values.outputTax = goodsOutputTax
    return values
  }
  /** Returns the additional remarks that the settings define, with the texts that the product already has (`storedJson`). */
  private createAdditionalRemarks(storedJson: unknown): AttachRemark[] {
    const definitions = this.settings.goodsAttachRemarkName
    if (!Array.isArray(definitions)) return []

    const parsed = parseJson<AttachRemark[]>(storedJson)
    const storedRemarks = Array.isArray(parsed) ? parsed : []
    return definitions.map(({ name }) => {
      const storedRemark = storedRemarks.find(({ key }) => key === name)
      return { key: name, remark: storedRemark?.remark || '' }
    })
  }

  // ---- what may be changed ----

  get isChangePrice(): boolean {
    return this.show || !this.isNew
  }
  /** Whether the switch for stock management is read-only. */
  get checkStock(): boolean {
    return this.arePricesReadOnly || this.isStockManagementLocked
  }
  /** Whether the product type or the supplier type determines whether the product has a stock. */
  protected get isStockManagementLocked(): boolean {
    return isSoldByThirdParty(this.form.sellWay) || isMadeFromOtherProducts(this.form.goodsType)
  }
  get isProductTypeLocked(): boolean {
    return !this.isNew && ['CODE', 'MIXED', 'SPLIT', 'COMBINATION'].includes(this.oldGoods.goodsType ?? '')
  }

  /** Types of products that can't be marked as fresh food. */
  readonly neverFreshTypes: readonly string[] = ['COMBINATION', 'MIXED', 'CODE']
  /** Whether the user can look up a new product in the shared cloud catalogue, to fill in the form. */
  get canSearchCloudCatalogue(): boolean {
    return this.isNew && Boolean(this.settings.goodsCloudSearch)
  }

  // ---- number and barcodes ----

  get productNumberFieldRules() {
    return getProductNumberFieldRules(this.settings, this.form.goodsType, this.oldGoods)
  }

  protected override readonly shouldListInvalidPositions: boolean = true
  /** The first barcode can't be changed if the server has marked the product as a chain's product (`hasChain`). */
  override isBarcodeLocked(index: number): boolean {
    return index === 0 && Number(this.form.hasChain) === 1
  }
  override async codeValiData(index: number): Promise<void> {
    if (this.settings.goodsCodeValid) await super.codeValiData(index)
    else await this.checkHasRecycle(this.codeList[index], '条码')
  }

  /** The server's running checks of the number and the barcodes. They don't block the screen; only a save waits for them. */
  protected runningChecks: Promise<unknown> = Promise.resolve()
  /** Waits for the running checks. Returns false if one has changed the number or a barcode, or if the user has cancelled the wait. */
  private async waitForRunningChecks(): Promise<boolean> {
    const barcodesBefore = this.codeList
    const numberBefore = this.form.no
    // undefined if the user cancels the wait
    const areChecksDone = await loadWithSpinner('加载中', () => this.runningChecks.then(() => true))
    if (!areChecksDone) return false

    // a check that removes or corrects a barcode creates a new list
    const areBarcodesUnchanged = this.codeList === barcodesBefore
    const isNumberUnchanged = this.form.no === numberBefore
    return areBarcodesUnchanged && isNumberUnchanged
  }

  /** Asks the server whether a number (编号) or barcode (条码) belongs to a deleted product. A save waits for the response. */
  async checkHasRecycle(code: string | undefined, kind: '编号' | '条码'): Promise<void> {
    if (!code) return
    const check = this.removeCodeIfInRecycleBin(code, kind)
    this.runningChecks = Promise.all([this.runningChecks, check])
    await check
  }
  /** Removes a number or barcode from the form if it belongs to a deleted product in the recycle bin, because it can't be used again. */
  protected async removeCodeIfInRecycleBin(code: string, kind: '编号' | '条码'): Promise<void> {
    const reply = await catchNoResponseError($http.get('goods/goods/getRestoreGoodsByNo', { key: code }))
    if (!reply || this.isScreenClosed) return
    if (!isSuccess(reply)) {
      showFailure(reply, '操作失败', 3000)
      return
    }

    const isInRecycleBin = Boolean(reply.content)
    if (!isInRecycleBin) return
    this.removeCodeFromForm(code, kind)
    this.showRecycleBinMessage(`当前${kind}在回收站中已存在`)
  }
  protected showRecycleBinMessage(message: string): void {
    toastFailure(message, 3000)
  }
  private removeCodeFromForm(code: string, kind: '编号' | '条码'): void {
    if (kind === '编号' && this.form.no === code) this.form.no = ''
    if (kind === '条码') this.codeList = this.codeList.map(other => (other === code ? '' : other))
  }

  // ---- the cloud catalogue ----

  /** The barcode to look up in the cloud catalogue. */
  searchCloundCode = ''
  /** The entry of the cloud catalogue that the form was filled in from. Empty if there is none. */
  private cloudGoods: CloudGoods = {}

  async scanCloundGoods(): Promise<void> {
    const code = await scanCode('扫码失败')
    if (!code) return
    this.searchCloundCode = code
    await this.cloudMethod()
  }
  /** Looks up the typed barcode in the cloud catalogue, and fills in the form from the entry that it finds. */
  async cloudMethod(): Promise<void> {
    const barcode = this.searchCloundCode.trim()
    if (!barcode) return

    const entry = await findCloudEntryOrShowError(barcode)
    if (!entry) return
    toastSuccess('查询成功')
    await this.selectCloud(entry)
  }
  /** Fills in the form from an entry of the cloud catalogue, and updates the pinyin of the name. */
  private async selectCloud(entry: CloudGoods): Promise<void> {
    this.fillInFieldsFromCloudEntry(entry)
    // Prefilled fields are checked when the user first leaves them. For the name, this would overwrite a short code that was typed since.
    this.prefilledFields.delete('name')
    await this.changePy()
  }
  private fillInFieldsFromCloudEntry(entry: CloudGoods): void {
    const hadPreviousEntry = Boolean(this.cloudGoods.barcode)
    this.cloudGoods = entry
    this.fillInBarcode(0, entry.barcode ?? '')

    for (const [field, value] of Object.entries(convertCloudEntryToFields(entry))) {
      // a missing value only clears its field if a previous entry may have filled it in
      if (!value && !hadPreviousEntry) continue
      this.setFields({ [field]: value ?? '' })
      this.markFieldAsEntered(field)
    }
  }
  /** Completes the entry of the cloud catalogue from which the new product was filled in, for example with its price. */
  private updateCloud(): void {
    const { cloudGoods: entry } = this
    const isFilledInFromEntry = Boolean(entry.barcode) && entry.barcode === this.codeList[0]
    if (!this.isNew || !isFilledInFromEntry) return

    const { price, unit, goodsSpec, img } = this.recordToSave
    const completedEntry = {
      ...entry,
      price: entry.price || price,
      minSalesUnit: entry.minSalesUnit || unit,
      spec: entry.spec || goodsSpec,
      // the server expects the picture's address in encoded form
      image: encodeURIComponent(entry.image || img || ''),
    }
    void catchNoResponseError($http.get('goods/goods/updateGoodsCloud', { goodsCloud: completedEntry }))
  }

  // ---- name, type, supplier ----

  /** Whether the name has changed and its pinyin isn't up to date yet. The next save then updates the pinyin first. */
  private isPinyinOutdated = false

  /** Sets the pinyin of the name, and its initials as the short code (`spell`). Users can search for both. */
  async changePy(): Promise<void> {
    const { name = '' } = this.form
    // if the import fails, the next save tries again
    this.isPinyinOutdated = true

    const { pinyin } = await import('pinyin-pro').catch(() => ({ pinyin: undefined }))
    const hasNameChanged = this.form.name !== name
    if (!pinyin || hasNameChanged) return

    const convertName = (pattern: 'pinyin' | 'first') =>
      pinyin(name, { pattern, toneType: 'none', nonZh: 'consecutive' }).replace(/\s/g, '')
    // set all three together, so that a merge with a colleague's changes keeps or replaces all of them
    this.setFields({ name, pinyin: convertName('pinyin'), spell: convertName('first') })
    this.isPinyinOutdated = false
  }

  async pickCategory(): Promise<Partial<GoodsRecord> | undefined> {
    const row = await openDialog(SelectCategory, {})
    return row && { categoryId: row.id, categoryName: row.name }
  }
  async pickBrand(): Promise<Partial<GoodsRecord> | undefined> {
    const row = await openDialog(SelectBrand, {})
    return row && { brandId: row.id, brandName: row.name }
  }
  async pickSupplier(): Promise<Partial<GoodsRecord> | undefined> {
    const row = await openDialog(SelectSupplier, { errorState: 'DJ_BUSINESS' })
    return row && this.changeSellWay(row)
  }

  /**
   * The fields that the current product type and supplier type have overridden, each with the value to restore when a type changes. A
   * missing value stands for the one in the server's record, which may change before the user continues a draft.
   */
  private covered: readonly (readonly [field: string, entered?: unknown])[] = []
  /**
   * For each field that the user has filled in: the product type at that time, for `hasManageStock` also the supplier type. Fields whose
   * default doesn't depend on these types are left out. If the user selects the same type again, the field keeps the user's value.
   */
  private enteredWith: Readonly<Record<string, string>> = {}

  private forgetOverriddenAndEnteredValues(): void {
    this.covered = []
    this.enteredWith = {}
  }
  /** The values that the `covered` fields get back when a type changes. */
  private get valuesToRestore(): GoodsRecord {
    return Object.fromEntries(this.covered.map(([field, entered]) => [field, entered ?? this.oldGoods[field]]))
  }
  /** The form as it would be if the current types hadn't overridden any values. */
  private get formWithoutOverrides(): GoodsRecord {
    return { ...this.form, ...this.valuesToRestore }
  }
  /** Remembers that the user has filled in this field, so that their value stays when they choose another type later. */
  private markFieldAsEntered(field: string): void {
    // the field's older value must not be restored anymore
    this.covered = this.covered.filter(([other]) => other !== field)

    const types = getTypesDeterminingDefault(field, this.formWithoutOverrides)
    if (types) this.enteredWith = { ...this.enteredWith, [field]: types }
  }
  override enterValue(row: FormRow<this>, value: unknown): void {
    super.enterValue(row, value)
    this.markFieldAsEntered(row.field)
  }

  /** Whether a typed product number is kept when the user chooses this product type. Otherwise, the loaded record's number is restored. */
  protected shouldKeepTypedProductNumber(goodsType: string | undefined): boolean {
    return getProductNumberFieldRules(this.settings, goodsType, this.oldGoods).isEditable
  }
  /**
   * Returns the fields that change with the chosen product type or supplier. For example, a product that a third party sells gets the
   * purchase price 0. With the next supplier, the original price returns.
   */
  goodsTypeChange(choice: Partial<GoodsRecord>): Partial<GoodsRecord> {
    const { goodsType: oldGoodsType, sellWay: oldSellWay } = this.formWithoutOverrides
    // first restore what the old types have overridden, and then override what the new types prescribe
    const restoredAndChosen = { ...this.valuesToRestore, ...choice }
    const newForm: GoodsRecord = { ...this.form, ...restoredAndChosen }

    const areTypesUnchanged = newForm.goodsType === oldGoodsType && newForm.sellWay === oldSellWay
    // a composed product keeps the supplier type "NORMAL", whatever type the chosen supplier has
    if (areTypesUnchanged) return { ...choice, sellWay: this.form.sellWay }

    const overrides = this.getOverrides(newForm)
    this.rememberValuesToRestore(newForm, Object.keys(overrides))
    return { ...restoredAndChosen, ...overrides }
  }
  /** Returns the prescribed values that differ from those in `form`. What the user has entered for the same product type stays. */
  private getOverrides(form: GoodsRecord): GoodsRecord {
    const prescribedValues = this.getPrescribedValues(form)
    const overriddenFields = Object.keys(prescribedValues).filter(
      field => prescribedValues[field] !== form[field] && !this.isEnteredValueKept(field, form),
    )
    return pickFields(prescribedValues, overriddenFields)
  }
  /** Returns the values that a product must have because of its types, such as no stock for a leased product. */
  private getPrescribedValues(form: GoodsRecord): GoodsRecord {
    const values = getValuesForProductType(form, this.oldGoods)
    // a number that the user has typed for another product type may not be allowed for this one
    if (!this.shouldKeepTypedProductNumber(form.goodsType)) values.no = this.oldGoods.no
    return values
  }
  /** Remembers the values that these fields have in `form`, to restore them when a type changes. */
  private rememberValuesToRestore(form: GoodsRecord, fields: readonly string[]): void {
    this.covered = fields.map(field => {
      const isServerValue = form[field] === this.oldGoods[field]
      return isServerValue ? [field] : [field, form[field]]
    })
  }
  /** Whether the user has filled in this field for the same product type as in `form`. The field then keeps the user's value. */
  private isEnteredValueKept(field: string, form: GoodsRecord): boolean {
    return field in this.enteredWith && this.enteredWith[field] === getTypesDeterminingDefault(field, form)
  }
  private changeSellWay({ id, name, type }: SupplierRow): Partial<GoodsRecord> {
    return this.goodsTypeChange({ supplierId: id, supplierName: name, sellWay: getEnumKey(type) })
  }

  // ---- prices ----

  /** Whether missing prices are calculated from the purchase price even if the markup in the settings is 0. */
  protected readonly shouldFillPricesWithoutMarkup: boolean = false
  protected get rulesForMissingPrices(): PriceRules {
    return createPriceRules(this.settings, this.shouldFillPricesWithoutMarkup)
  }
  /** Returns a copy of the form in which missing prices are filled in. */
  protected override fillInMissingPrices(form: GoodsRecord): GoodsRecord {
    // If a third party sells the product, its purchase price is 0. So calculate a missing retail price from the original purchase price.
    const { price: enteredOrCalculatedPrice } = super.fillInMissingPrices(this.formWithoutOverrides)
    const filledForm = super.fillInMissingPrices({ ...form, price: enteredOrCalculatedPrice })
    return hasPurchaseAndDeliveryPrices(form) ? filledForm : { ...filledForm, ...zeroDeliveryPrices }
  }
  /** Clears levels 2 and 3 of a price after level 1 has changed. Empty levels then get the price of level 1. */
  changeOtherPrice(first: PriceField): void {
    const [, ...otherLevels] = getPriceLevelFields(first)
    this.setFields(Object.fromEntries(otherLevels.map(field => [field, ''])))
  }
  /** Tells the user if a price is above the retail price. The price stays as it is. */
  async validateAmount(field: PriceField, label: string): Promise<void> {
    if (toNumber(this.getShownPrice('price')) < toNumber(this.getShownPrice(field))) {
      await ask(`检测到${label}大于零售价,建议小于零售价！`, { noCancel: true })
    }
  }
  /** Returns the profit in percent of the price, such as "(20.00%)", or of the purchase price, such as "[25.00%]". */
  getLiRun(field: PriceField): string {
    const { sellWay = '', purchasePrice } = this.form
    const hasFixedPurchasePrice = ['NORMAL', 'CONSIGNMENT'].includes(sellWay)
    // with the profit, users could calculate a hidden purchase price
    if (!hasFixedPurchasePrice || isPriceHidden('PURCHASE_PRICE')) return ''

    const isPercentOfPrice = this.settings.goodsShowRate === 'profit'
    const rate = money(calculateProfitRate(this.getShownPrice(field), purchasePrice, isPercentOfPrice))
    return isPercentOfPrice ? `(${rate}%)` : `[${rate}%]`
  }

  // ---- shelf life, picture, remarks, stores ----

  /** Tells the user if the reminder (`expireDay`, in days) is longer than the shelf life, and resets it to 0. */
  async changeQualityPeriod(): Promise<void> {
    if (toNumber(this.form.expireDay) <= toNumber(this.form.qualityPeriod)) return
    await ask('检测到提醒到期天数大于有效期，已自动清零', { noCancel: true })
    this.setFields({ expireDay: 0 })
  }

  get pictureUrl(): string {
    return this.form.img ?? ''
  }
  async chooseImg(): Promise<void> {
    if (this.readonly) return
    const material = await openDialog(Materials, {})
    if (material) this.setFields({ img: material.path })
  }
  deleteImg(): void {
    this.setFields({ img: '' })
  }

  setAdditionalRemark(key: string, remark: string): void {
    this.setFields({
      attachRemark: this.form.attachRemark?.map(other => (other.key === key ? { key, remark } : other)),
    })
  }
  toggleStoreGroupSelection(id: string): void {
    const { selGroup } = this
    this.selGroup = selGroup.includes(id) ? selGroup.filter(other => other !== id) : [...selGroup, id]
    this.hasUnsavedChanges = true
  }

  // ---- saving ----

  /** Whether a save validates the product number. The number of a stored product isn't validated again. */
  protected get shouldValidateProductNumber(): boolean {
    return this.isNew && this.productNumberFieldRules.isValidated
  }

  /** Whether a stored product still has the same unit and product type. */
  private get areUnitAndTypeUnchanged(): boolean {
    const { isNew, form, oldGoods } = this
    return !isNew && form.unit === oldGoods.unit && form.goodsType === oldGoods.goodsType
  }

  protected override findFormError(): ValidationError | undefined {
    const numberError = this.shouldValidateProductNumber ? this.findProductNumberError() : undefined
    if (numberError) return numberError

    if (!this.form.name) return { message: '商品名称不能为空', field: 'name' }
    return this.findUnitError() ?? this.findDuplicateBarcodeError() ?? this.findBarcodeError()
  }
  private findUnitError(): ValidationError | undefined {
    const { unit, goodsType = '' } = this.form
    if (!unit) return { message: '商品单位不能为空', field: 'unit' }
    // A stored product can keep its unit. For example, a box of apples may be stored as a weighed product with the unit "box".
    const needsWeightUnit = ['WEIGH', 'SPLIT'].includes(goodsType) && !this.areUnitAndTypeUnchanged
    if (needsWeightUnit && !isWeightUnit(unit)) {
      return {
        message: '称重商品的单位只能是（公斤、斤、KG、kg、千克，市斤、克、G、g、500克、500G、500g）',
        field: 'unit',
      }
    }
    return undefined
  }
  private findDuplicateBarcodeError(): ValidationError | undefined {
    const duplicate = this.filledBarcodes.find(({ code, index }) => this.codeList.indexOf(code) !== index)
    return duplicate && { message: '条码不能重复', field: getBarcodeFieldName(duplicate.index) }
  }
  private findProductNumberError(): ValidationError | undefined {
    const { no = '' } = this.form
    const { minLength, maxLength } = this.productNumberFieldRules
    if (no.includes('_')) return { message: '编号不允许存在下划线', field: 'no' }
    if (no.length < minLength || no.length > maxLength) {
      return { message: `请输入最小长度为${minLength},最大长度为${maxLength}的编号`, field: 'no' }
    }
    return undefined
  }

  protected override async ensureReadyToSave(): Promise<boolean> {
    if (!(await this.waitForRunningChecks())) return false
    if (!(await this.askToSaveInvalidBarcodes())) return false

    const error = this.findPriceOrSupplierError()
    if (error) {
      this.showError(error)
      return false
    }
    return this.askToReplaceRemovedSupplier()
  }
  private findPriceOrSupplierError(): ValidationError | undefined {
    const { purchasePrice, price, goodsType, supplierId } = this.recordToSave
    const isPriceChecked = !this.arePricesReadOnly && this.settings.goodsValidPrice
    const isBelowPurchasePrice = toNumber(price) < toNumber(purchasePrice)
    if (isPriceChecked && isBelowPurchasePrice) return { message: '零售价不能小于进货价', field: 'price' }

    const needsSupplier = goodsType !== 'COMBINATION'
    if (needsSupplier && !isIdSet(supplierId)) return { message: '请选择供应商', field: 'supplierName' }
    return undefined
  }

  /** Whether a change of the product type has removed the supplier of a stored product, but kept the supplier type. */
  private get needsNewSupplier(): boolean {
    const { isNew, form, oldGoods } = this
    const isSupplierRemoved = !isNew && isIdSet(oldGoods.supplierId) && !isIdSet(form.supplierId)
    return isSupplierRemoved && form.sellWay === oldGoods.sellWay
  }
  /** Asks which of the product's other suppliers replaces a removed one. Returns whether to continue the save. */
  private async askToReplaceRemovedSupplier(): Promise<boolean> {
    if (!this.needsNewSupplier) return true

    const address = 'goods/getGoodsMerchantOtherSuppliers'
    const otherSuppliers = await loadWithSpinner('加载中', () =>
      loadContentOrShowError<OtherSupplier[]>(address, { goodsId: this.form.id }, { defaultContent: [] }),
    )
    if (!otherSuppliers) return false
    // without other suppliers, the user can still save the product, which then has none
    if (otherSuppliers.length === 0) return ask('当前供应商为此商品最后供应商，您确定删除吗?')

    const newSupplier = await openDialog(DelSupplier, { supplier: otherSuppliers })
    if (!newSupplier) return false
    this.selectDefSupplier(newSupplier)
    return true
  }
  private selectDefSupplier({ id, supplierName, type }: OtherSupplier): void {
    // If the save fails and the user changes the product type back, the original supplier is restored. Make sure that its supplier type is
    // restored, too.
    this.covered = [['sellWay', this.form.sellWay], ...this.covered]
    this.setFields({ supplierId: id, supplierName, sellWay: getEnumKey(type) })
  }

  protected override async confirmSave(): Promise<void> {
    if (this.isPinyinOutdated) await runWithSpinner('加载中...', () => this.changePy())
    await super.confirmSave()
  }
  protected override createRequestBody(): RequestData {
    const barcodes = this.filledBarcodes.map(({ code }) => code)
    const allStoreGroups = this.options.groupList ?? []
    const chosenStoreGroups = allStoreGroups.filter(({ id }) => this.selGroup.includes(idToString(id)))
    return {
      ...this.recordToSave,
      code: JSON.stringify(barcodes),
      attachRemark: JSON.stringify(this.form.attachRemark ?? []),
      groupList: chosenStoreGroups,
    }
  }

  protected override async finishSuccessfulSave(reply: ResponseEnvelope): Promise<void> {
    // `content` is the saved product, or the id of the task in which the server is still saving it
    const { content } = reply
    const isTaskId = content && typeof content !== 'object'
    if (isTaskId) {
      await this.waitForSaveTask(content, this.isNew ? '添加商品成功' : '商品编辑成功')
      return
    }

    // the product is certainly saved now, so its values can also complete the cloud catalogue
    this.updateCloud()
    await super.finishSuccessfulSave(reply)
  }
}

/** Whether suppliers of the type `sellWay` can't supply products of this type. */
export function isProductTypeExcluded(goodsType = '', sellWay = ''): boolean {
  if (sellWay === 'NORMAL') return false
  if (isMadeFromOtherProducts(goodsType)) return true
  return goodsType === 'CODE' && !['CONSIGNMENT', 'CONSIGNMENT_POINT'].includes(sellWay)
}
