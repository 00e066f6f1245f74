import {
  $http,
  catchNoResponse,
  isSuccess,
  loadContent,
  loadWithMask,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
  successByStatus,
} from '@/common/http'
import { idToString, isIdSet } from '@/common/ids'
import { money, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { getEnumKey } from '@/common/voucher'
import type { FormRow } from '@/forms/form-row'
import { parseSettings } from '@/forms/reply-fields'
import { ask, open } from '@/platform/dialogs'
import { runWithMask, toastFailure, toastSuccess } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { parseJson } from '@/platform/storage'
import type { FormTab, RecordReply, ValidationError } from '@/records/record-edit'
import {
  calculateProfit,
  createPriceRules,
  getPriceLevels,
  normaliseMissingPrices,
  type PriceField,
  type PriceRules,
  priceFields,
} from '@/rules/goods-prices'
import { type Option, SelectBrand, SelectCategory, SelectSupplier, type SupplierRow } from '@/select-model'
import Materials from '@/select-model/Materials.vue'
import type { StoreGroup } from '../store-groups'
import { BarcodeEdit, getBarcodeField } from './barcode-edit'
import {
  type AttachRemark,
  type GoodsRecord,
  getDecidingTypes,
  getFieldsForType,
  getNumbering,
  isMadeFromOthers,
  isPurchased,
  isSoldByThirdParty,
  isStockManaged,
  isWeightUnit,
  zeroDeliveryPrices,
} from './goods-record'
import { goodsTabs } from './goods-rows'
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

/** The editor for a product. Users can only enter prices and deduction rates for a new product; later, documents change them. */
export class GoodsEdit extends BarcodeEdit<GoodsRecord> {
  protected readonly path: string = 'goods/goods'
  options: { goodsType?: Option[]; states?: Option[]; groupList?: StoreGroup[]; groupIds?: unknown[] } = {}
  /** The record as loaded from the server. */
  protected oldGoods: GoodsRecord = {}
  selGroup: readonly string[] = []

  get tabs(): readonly FormTab<GoodsEdit>[] {
    return goodsTabs(this)
  }

  override get extraValues(): Record<string, unknown> {
    const { codeList, selGroup, cloudGoods, covered, enteredWith } = this
    // The groups of stores that sell a stored product aren't edited in this form.
    return { codeList, ...(this.isNew && { selGroup }), cloudGoods, covered, enteredWith }
  }
  protected override get comparedValues(): object {
    return { ...super.comparedValues, selGroup: this.selGroup }
  }

  // ---- loading ----

  protected fillForm({ formData = {}, settings, optionData }: RecordReply<GoodsRecord>): void {
    this.settings = parseSettings(settings)
    this.options = (optionData ?? {}) as GoodsEdit['options']
    const { goodsInputTax, goodsOutputTax, goodsAttachRemarkName } = this.settings
    const { groupList = [], groupIds = [] } = this.options
    const form = normaliseMissingPrices(formData, priceFields)
    this.oldGoods = { ...formData, goodsType: getEnumKey(formData.goodsType), sellWay: getEnumKey(formData.sellWay) }
    for (const [field, text] of Object.entries({
      goodsType: 'goodTypeName',
      sellWay: 'sellWayText',
      state: 'stateText',
      status: '',
    })) {
      const value = formData[field]
      if (text) form[text] = (value as Option | undefined)?.text ?? ''
      form[field] = getEnumKey(value)
    }
    if (this.isNew) {
      Object.assign(form, { taxCode: '', taxName: '', taxRate: 0, hasManageStock: isStockManaged(form) })
      if (toNumber(goodsInputTax)) form.inputTax = goodsInputTax
      if (toNumber(goodsOutputTax)) form.outputTax = goodsOutputTax
    }
    const stored = parseJson<AttachRemark[]>(formData.attachRemark)
    form.attachRemark = (Array.isArray(goodsAttachRemarkName) ? goodsAttachRemarkName : []).map(({ name }) => ({
      key: name,
      remark: (Array.isArray(stored) && stored.find(({ key }) => key === name)?.remark) || '',
    }))
    this.form = form
    this.covered = []
    this.enteredWith = {}
    this.codeList = this.isNew ? [''] : String(formData.code ?? '').split(',')
    const carried = groupIds.map(idToString)
    this.selGroup = groupList.map(({ id }) => idToString(id)).filter(id => this.isNew || carried.includes(id))
  }

  // ---- what may be changed ----

  get isChangePrice(): boolean {
    return this.show || !this.isNew
  }
  get checkStock(): boolean {
    return this.isChangePrice || this.isStockFixedByType
  }
  protected get isStockFixedByType(): boolean {
    return isSoldByThirdParty(this.form.sellWay) || isMadeFromOthers(this.form.goodsType)
  }
  /** Whether the type of the product can no longer be changed. */
  get isTypeLocked(): boolean {
    return !this.isNew && ['CODE', 'MIXED', 'SPLIT', 'COMBINATION'].includes(this.oldGoods.goodsType ?? '')
  }

  /** Types of products that can't be marked as fresh food. */
  readonly neverFreshTypes: readonly string[] = ['COMBINATION', 'MIXED', 'CODE']
  /** Whether the user can look up a new product in the cloud catalogue, which fills in the form. */
  get canSearchCloud(): boolean {
    return this.isNew && Boolean(this.settings.goodsCloudSearch)
  }

  // ---- number and barcodes ----

  get numbering() {
    return getNumbering(this.settings, this.form.goodsType, this.oldGoods)
  }

  protected override readonly listsPositions: boolean = true
  /** The first barcode of a chain's product can't be changed. */
  override isCodeLocked(at: number): boolean {
    return at === 0 && Number(this.form.hasChain) === 1
  }
  override async codeValiData(at: number): Promise<void> {
    if (this.settings.goodsCodeValid) await super.codeValiData(at)
    else await this.checkHasRecycle(this.codeList[at], '条码')
  }

  /** The running checks of the number and the barcodes. They don't block the screen; only a save waits for them. */
  protected runningChecks: Promise<unknown> = Promise.resolve()
  /** Waits for the running checks. Returns false if the number or a barcode has changed meanwhile, because a check removes invalid ones. */
  protected async passesChecks(): Promise<boolean> {
    const { codeList, form } = this
    const { no } = form
    const tested = await loadWithMask('加载中', () => this.runningChecks.then(() => true))
    return tested === true && this.codeList === codeList && this.form.no === no
  }

  /** Removes a number or barcode from the form if a deleted product in the recycle bin still has it, because it can't be reused. */
  async checkHasRecycle(key: string | undefined, kind: '编号' | '条码'): Promise<void> {
    if (!key) return
    const test = this.checkRecycleBin(key, kind)
    this.runningChecks = Promise.all([this.runningChecks, test])
    await test
  }
  private async checkRecycleBin(key: string, kind: '编号' | '条码'): Promise<void> {
    const reply = await catchNoResponse($http.get('goods/goods/getRestoreGoodsByNo', { key }))
    if (!reply || this.left) return
    if (!isSuccess(reply)) showFailure(reply, '操作失败', 3000)
    else if (reply.content) {
      this.removeKey(key, kind)
      this.showRecycledMessage(`当前${kind}在回收站中已存在`)
    }
  }
  protected showRecycledMessage(message: string): void {
    toastFailure(message, 3000)
  }
  private removeKey(key: string, kind: '编号' | '条码'): void {
    if (kind === '编号' && this.form.no === key) this.form.no = ''
    if (kind === '条码') this.codeList = this.codeList.map(code => (code === key ? '' : code))
  }

  // ---- the cloud catalogue ----

  searchCloundCode = ''
  private cloudGoods: CloudGoods = {}

  async scanCloundGoods(): Promise<void> {
    const code = await scanCode('扫码失败')
    if (!code) return
    this.searchCloundCode = code
    await this.cloudMethod()
  }
  async cloudMethod(): Promise<void> {
    const keyword = this.searchCloundCode.trim()
    if (!keyword) return
    const reply = await loadWithMask('加载中', () =>
      $http.get<CloudGoods>('goods/goods/searchGoodsClouds', { keyword }),
    )
    if (!reply || !isSuccess(reply)) {
      showFailure(reply, '查询失败')
      return
    }
    if (!reply.content?.barcode) {
      toastFailure(`未查询到该商品：${keyword}`)
      return
    }
    toastSuccess('查询成功')
    await this.selectCloud(normaliseMissingPrices(reply.content, ['price']))
  }
  private async selectCloud(cloud: CloudGoods): Promise<void> {
    const hadCloudProduct = Boolean(this.cloudGoods.barcode)
    this.cloudGoods = cloud
    this.fillInCode(0, cloud.barcode ?? '')
    const { goodsName: name, spec: goodsSpec, image: img, minSalesUnit: unit, price, brand } = cloud
    // Fields that are empty in the cloud keep the user's values. After an earlier cloud product, clear them: they may belong to that one.
    const known = Object.entries({ name, goodsSpec, img, unit, price, brand }).filter(
      ([, value]) => value || hadCloudProduct,
    )
    for (const [field, value] of known) {
      this.set({ [field]: value ?? '' })
      this.markAsEntered(field)
    }
    await this.changePy()
  }
  /** After a new product was created from a cloud product, sends the cloud catalogue the values that are missing there. */
  private updateCloud(): void {
    const { cloudGoods, form } = this
    if (!this.isNew || !cloudGoods.barcode || cloudGoods.barcode !== this.codeList[0]) return
    const goodsCloud = {
      ...cloudGoods,
      price: cloudGoods.price || this.recordToSave.price,
      minSalesUnit: cloudGoods.minSalesUnit || form.unit,
      spec: cloudGoods.spec || form.goodsSpec,
      image: encodeURIComponent(cloudGoods.image || form.img || ''),
    }
    void catchNoResponse($http.get('goods/goods/updateGoodsCloud', { goodsCloud }))
  }

  // ---- name, type, supplier ----

  /** Whether the name has changed and its pinyin isn't up to date yet. */
  private isPinyinOutdated = false

  /** Sets the name's pinyin and its initials (the short code), which users can search for. */
  async changePy(): Promise<void> {
    const { name = '' } = this.form
    this.isPinyinOutdated = true
    // Otherwise, leaving the unchanged name field would run this again and overwrite a short code that the user has typed.
    this.given.delete('name')
    const { pinyin } = await import('pinyin-pro').catch(() => ({ pinyin: undefined }))
    if (!pinyin || this.form.name !== name) return
    const getPinyin = (pattern: 'pinyin' | 'first') =>
      pinyin(name, { pattern, toneType: 'none', nonZh: 'consecutive' }).replace(/\s/g, '')
    this.set({ name, pinyin: getPinyin('pinyin'), spell: getPinyin('first') })
    this.isPinyinOutdated = false
  }

  async pickCategory(): Promise<Partial<GoodsRecord> | undefined> {
    const row = await open(SelectCategory, {})
    return row && { categoryId: row.id, categoryName: row.name }
  }
  async pickBrand(): Promise<Partial<GoodsRecord> | undefined> {
    const row = await open(SelectBrand, {})
    return row && { brandId: row.id, brandName: row.name }
  }
  async pickSupplier(): Promise<Partial<GoodsRecord> | undefined> {
    const row = await open(SelectSupplier, { errorState: 'DJ_BUSINESS' })
    return row && this.changeSellWay(row)
  }

  /**
   * The fields that the current product type and supplier type have overridden, each with the value that the user had entered. Without such
   * a value, the one of the loaded record counts. It isn't stored here, because the record may have changed when a draft is restored.
   */
  private covered: readonly (readonly [field: string, entered?: unknown])[] = []
  /** For entered fields that depend on the types: the types that the product had then. With the same types, the entered value stays. */
  private enteredWith: Readonly<Record<string, string>> = {}

  private get overriddenValues(): GoodsRecord {
    return Object.fromEntries(this.covered.map(([field, entered]) => [field, entered ?? this.oldGoods[field]]))
  }
  /** Marks a field as entered by the user, so that the current types don't override it. */
  private markAsEntered(field: string): void {
    this.covered = this.covered.filter(([other]) => other !== field)
    const basis = getDecidingTypes(field, { ...this.form, ...this.overriddenValues })
    if (basis) this.enteredWith = { ...this.enteredWith, [field]: basis }
  }
  override enter(row: FormRow<this>, value: unknown): void {
    super.enter(row, value)
    this.markAsEntered(row.field)
  }

  /** Whether the typed number stays when the user changes to this type. Otherwise, the number of the loaded record returns. */
  protected keepsTypedNumber(goodsType: string | undefined): boolean {
    return getNumbering(this.settings, goodsType, this.oldGoods).typed
  }
  /** Returns the changes for another product or supplier type: restores the overridden fields, then overrides those of the new types. */
  goodsTypeChange(changed: Partial<GoodsRecord>): Partial<GoodsRecord> {
    const { form, overriddenValues, enteredWith, oldGoods } = this
    const before: GoodsRecord = { ...form, ...overriddenValues }
    const next: GoodsRecord = { ...before, ...changed }
    const isAlike = next.goodsType === before.goodsType && next.sellWay === before.sellWay
    if (isAlike) return { ...changed, sellWay: form.sellWay }
    const typeFields = getFieldsForType(next, oldGoods)
    if (!this.keepsTypedNumber(next.goodsType)) typeFields.no = oldGoods.no
    const isKept = (field: string) => field in enteredWith && enteredWith[field] === getDecidingTypes(field, next)
    const overriddenFields = Object.entries(typeFields).filter(
      ([field, value]) => value !== next[field] && !isKept(field),
    )
    this.covered = overriddenFields.map(([field]) => (next[field] === oldGoods[field] ? [field] : [field, next[field]]))
    return { ...overriddenValues, ...changed, ...Object.fromEntries(overriddenFields) }
  }
  private changeSellWay({ id, name, type }: SupplierRow): Partial<GoodsRecord> {
    return this.goodsTypeChange({ supplierId: id, supplierName: name, sellWay: getEnumKey(type) })
  }

  // ---- prices ----

  /** Whether missing prices are also calculated from the purchase price if their markup is 0. */
  protected readonly fillsPricesWithoutMarkup: boolean = false
  protected get priceRules(): PriceRules {
    return createPriceRules(this.settings, this.fillsPricesWithoutMarkup)
  }
  /** If the supplier type has removed the purchase price, the retail price that was calculated from it stays. */
  protected override completePrices(form: GoodsRecord): GoodsRecord {
    const { price } = super.completePrices({ ...form, ...this.overriddenValues })
    return { ...super.completePrices({ ...form, price }), ...(!isPurchased(form) && zeroDeliveryPrices) }
  }
  /** Clears the other levels of a price after its first level has changed, so that they follow the first one again. */
  changeOtherPrice(first: PriceField): void {
    const [, ...further] = getPriceLevels(first)
    this.set(Object.fromEntries(further.map(field => [field, ''])))
  }
  async validateAmount(field: PriceField, label: string): Promise<void> {
    if (toNumber(this.getPrice('price')) < toNumber(this.getPrice(field))) {
      await ask(`检测到${label}大于零售价,建议小于零售价！`, { noCancel: true })
    }
  }
  /**
   * Returns the profit as a percentage of the price or of the purchase price, whichever the settings say. Empty if the user may not see the
   * purchase price, which the percentage would reveal.
   */
  getLiRun(field: PriceField): string {
    const { sellWay = '', purchasePrice } = this.form
    if (!['NORMAL', 'CONSIGNMENT'].includes(sellWay) || isPriceHidden('PURCHASE_PRICE')) return ''
    const ofPrice = this.settings.goodsShowRate === 'profit'
    const rate = money(calculateProfit(this.getPrice(field), purchasePrice, ofPrice))
    return ofPrice ? `(${rate}%)` : `[${rate}%]`
  }

  async changeQualityPeriod(): Promise<void> {
    if (toNumber(this.form.expireDay) <= toNumber(this.form.qualityPeriod)) return
    await ask('检测到提醒到期天数大于有效期，已自动清零', { noCancel: true })
    this.set({ expireDay: 0 })
  }

  // ---- picture, remarks, stores ----

  get picture(): string {
    return this.form.img ?? ''
  }
  async chooseImg(): Promise<void> {
    const material = this.readonly ? undefined : await open(Materials, {})
    if (material) this.set({ img: material.path })
  }
  deleteImg(): void {
    this.set({ img: '' })
  }

  setRemark(key: string, remark: string): void {
    this.set({ attachRemark: this.form.attachRemark?.map(one => (one.key === key ? { key, remark } : one)) })
  }
  tickGroup(id: string): void {
    const { selGroup } = this
    this.selGroup = selGroup.includes(id) ? selGroup.filter(other => other !== id) : [...selGroup, id]
    this.unsaved = true
  }

  // ---- saving ----

  /** Whether a save validates the number, because the user enters it for a new product. */
  protected get validatesNumber(): boolean {
    return this.isNew && this.numbering.tested
  }

  /** Whether the unit is unchanged and needn't be a weight. For example, a box of apples counts as a weighed product, too. */
  private get isUnitUnchanged(): boolean {
    const { isNew, form, oldGoods } = this
    return !isNew && form.unit === oldGoods.unit && form.goodsType === oldGoods.goodsType
  }

  protected override findError(): ValidationError | undefined {
    const { no = '', name, unit, goodsType = '' } = this.form
    const { least, most } = this.numbering
    if (this.validatesNumber) {
      if (no.includes('_')) return ['编号不允许存在下划线', 'no']
      if (no.length < least || no.length > most) return [`请输入最小长度为${least},最大长度为${most}的编号`, 'no']
    }
    if (!name) return ['商品名称不能为空', 'name']
    if (!unit) return ['商品单位不能为空', 'unit']
    if (['WEIGH', 'SPLIT'].includes(goodsType) && !isWeightUnit(unit) && !this.isUnitUnchanged) {
      return ['称重商品的单位只能是（公斤、斤、KG、kg、千克，市斤、克、G、g、500克、500G、500g）', 'unit']
    }
    const twice = this.filledCodes.find(({ code, at }) => this.codeList.indexOf(code) !== at)
    if (twice) return ['条码不能重复', getBarcodeField(twice.at)]
    return this.getCodeError()
  }
  private getPriceError(): ValidationError | undefined {
    const { purchasePrice, price, goodsType, supplierId } = this.recordToSave
    const isLow = toNumber(purchasePrice) > toNumber(price)
    if (!this.isChangePrice && this.settings.goodsValidPrice && isLow) {
      return ['零售价不能小于进货价', 'price']
    }
    if (goodsType !== 'COMBINATION' && !isIdSet(supplierId)) return ['请选择供应商', 'supplierName']
    return undefined
  }

  protected override async confirmBeforeSave(): Promise<boolean> {
    if (!(await this.passesChecks()) || !(await this.confirmInvalidCodes())) return false
    const refusal = this.getPriceError()
    if (refusal) this.showError(refusal)
    return !refusal && this.replaceLostSupplier()
  }

  /** If a stored product has lost its supplier, asks for another one, or for confirmation if there is none. False if the user cancels. */
  private async replaceLostSupplier(): Promise<boolean> {
    const { id: goodsId, supplierId, sellWay } = this.form
    const { oldGoods } = this
    const lost = !this.isNew && !isIdSet(supplierId) && isIdSet(oldGoods.supplierId)
    if (!lost || sellWay !== oldGoods.sellWay) return true
    const address = 'goods/getGoodsMerchantOtherSuppliers'
    const others = await loadWithMask('加载中', () =>
      loadContent<OtherSupplier[]>(address, { goodsId }, successByStatus, []),
    )
    if (!others) return false
    if (others.length === 0) return ask('当前供应商为此商品最后供应商，您确定删除吗?')
    const chosen = await open(DelSupplier, { supplier: others })
    if (chosen) this.selectDefSupplier(chosen)
    return chosen !== undefined
  }
  private selectDefSupplier({ id, supplierName, type }: OtherSupplier): void {
    // If the user changes the product type again, the original supplier returns, and its supplier type must return, too.
    this.covered = [['sellWay', this.form.sellWay], ...this.covered]
    this.set({ supplierId: id, supplierName, sellWay: getEnumKey(type) })
  }

  protected override async confirmSave(): Promise<void> {
    if (this.isPinyinOutdated) await runWithMask('加载中...', () => this.changePy())
    await super.confirmSave()
  }
  protected override body(): RequestData {
    const { form, options, selGroup } = this
    return {
      ...this.recordToSave,
      code: JSON.stringify(this.filledCodes.map(({ code }) => code)),
      attachRemark: JSON.stringify(form.attachRemark ?? []),
      groupList: (options.groupList ?? []).filter(({ id }) => selGroup.includes(idToString(id))),
    }
  }

  /** If the response contains a task id, the server is still saving the product in the background. */
  protected override async handleSaved(reply: ResponseEnvelope): Promise<void> {
    const { content } = reply
    if (content && typeof content !== 'object') {
      await this.waitForSaveTask(content, this.isNew ? '添加商品成功' : '商品编辑成功')
      return
    }
    this.updateCloud()
    await super.handleSaved(reply)
  }
}

/** Whether a product can't have the type `type` if its supplier has the type `sellWay`. */
export function isTypeExcluded(type = '', sellWay = ''): boolean {
  if (sellWay === 'NORMAL') return false
  return isMadeFromOthers(type) || (type === 'CODE' && !['CONSIGNMENT', 'CONSIGNMENT_POINT'].includes(sellWay))
}
