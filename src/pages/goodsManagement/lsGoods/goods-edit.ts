import {
  $http,
  byStatus,
  isDone,
  type Parameters,
  type ResponseEnvelope,
  read,
  reading,
  settled,
  tellFailure,
} from '@/common/http'
import { idKey, isId } from '@/common/ids'
import { money, toNumber } from '@/common/number-format'
import { hidesPrice } from '@/common/session'
import { keyOf } from '@/common/voucher'
import type { FormRow } from '@/forms/form-row'
import { parseSettings } from '@/forms/reply-fields'
import { ask, open } from '@/platform/dialogs'
import { masked, toastFailure, toastSuccess } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { parseJson } from '@/platform/storage'
import type { FormTab, RecordReply, Refusal } from '@/records/record-edit'
import { byRates, earned, type Follows, levelsOf, type PriceField, plainZeros, priceFields } from '@/rules/goods-prices'
import { type Option, SelectBrand, SelectCategory, SelectSupplier, type SupplierRow } from '@/select-model'
import Materials from '@/select-model/Materials.vue'
import type { StoreGroup } from '../store-groups'
import { BarcodeEdit, barcodeField } from './barcode-edit'
import {
  type AttachRemark,
  basisOf,
  followType,
  type GoodsRecord,
  isBought,
  isForeign,
  isMade,
  isWeightUnit,
  keepsStock,
  noDelivery,
  numbering,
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

  override get own(): Record<string, unknown> {
    const { codeList, selGroup, cloudGoods, covered, enteredWith } = this
    // The groups of stores that sell a stored product aren't edited in this form.
    return { codeList, ...(this.isNew && { selGroup }), cloudGoods, covered, enteredWith }
  }
  protected override get compared(): object {
    return { ...super.compared, selGroup: this.selGroup }
  }

  // ---- loading ----

  protected take({ formData = {}, settings, optionData }: RecordReply<GoodsRecord>): void {
    this.settings = parseSettings(settings)
    this.options = (optionData ?? {}) as GoodsEdit['options']
    const { goodsInputTax, goodsOutputTax, goodsAttachRemarkName } = this.settings
    const { groupList = [], groupIds = [] } = this.options
    const form = plainZeros(formData, priceFields)
    this.oldGoods = { ...formData, goodsType: keyOf(formData.goodsType), sellWay: keyOf(formData.sellWay) }
    for (const [field, text] of Object.entries({
      goodsType: 'goodTypeName',
      sellWay: 'sellWayText',
      state: 'stateText',
      status: '',
    })) {
      const value = formData[field]
      if (text) form[text] = (value as Option | undefined)?.text ?? ''
      form[field] = keyOf(value)
    }
    if (this.isNew) {
      Object.assign(form, { taxCode: '', taxName: '', taxRate: 0, hasManageStock: keepsStock(form) })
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
    const carried = groupIds.map(idKey)
    this.selGroup = groupList.map(({ id }) => idKey(id)).filter(id => this.isNew || carried.includes(id))
  }

  // ---- what may be changed ----

  get isChangePrice(): boolean {
    return this.show || !this.isNew
  }
  get checkStock(): boolean {
    return this.isChangePrice || this.checksStock
  }
  protected get checksStock(): boolean {
    return isForeign(this.form.sellWay) || isMade(this.form.goodsType)
  }
  /** Whether the type of the product can no longer be changed. */
  get keepsType(): boolean {
    return !this.isNew && ['CODE', 'MIXED', 'SPLIT', 'COMBINATION'].includes(this.oldGoods.goodsType ?? '')
  }

  /** Types of products that can't be marked as fresh food. */
  readonly staysDry: readonly string[] = ['COMBINATION', 'MIXED', 'CODE']
  /** Whether the user can look up a new product in the cloud catalogue, which fills in the form. */
  get searchesCloud(): boolean {
    return this.isNew && Boolean(this.settings.goodsCloudSearch)
  }

  // ---- number and barcodes ----

  get numbering() {
    return numbering(this.settings, this.form.goodsType, this.oldGoods)
  }

  protected override readonly namesPlaces: boolean = true
  /** The first barcode of a chain's product can't be changed. */
  override keepsCode(at: number): boolean {
    return at === 0 && Number(this.form.hasChain) === 1
  }
  override async codeValiData(at: number): Promise<void> {
    if (this.settings.goodsCodeValid) await super.codeValiData(at)
    else await this.checkHasRecycle(this.codeList[at], '条码')
  }

  /** The running checks of the number and the barcodes. They don't block the screen; only a save waits for them. */
  protected tests: Promise<unknown> = Promise.resolve()
  /** Waits for the running checks. Returns false if the number or a barcode has changed meanwhile, because a check removes invalid ones. */
  protected async stands(): Promise<boolean> {
    const { codeList, form } = this
    const { no } = form
    const tested = await reading('加载中', () => this.tests.then(() => true))
    return tested === true && this.codeList === codeList && this.form.no === no
  }

  /** Removes a number or barcode from the form if a deleted product in the recycle bin still has it, because it can't be reused. */
  async checkHasRecycle(key: string | undefined, kind: '编号' | '条码'): Promise<void> {
    if (!key) return
    const test = this.testRecycled(key, kind)
    this.tests = Promise.all([this.tests, test])
    await test
  }
  private async testRecycled(key: string, kind: '编号' | '条码'): Promise<void> {
    const reply = await settled($http.get('goods/goods/getRestoreGoodsByNo', { key }))
    if (!reply || this.left) return
    if (!isDone(reply)) tellFailure(reply, '操作失败', 3000)
    else if (reply.content) {
      this.refuseKey(key, kind)
      this.recycled(`当前${kind}在回收站中已存在`)
    }
  }
  protected recycled(message: string): void {
    toastFailure(message, 3000)
  }
  private refuseKey(key: string, kind: '编号' | '条码'): void {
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
    const reply = await reading('加载中', () => $http.get<CloudGoods>('goods/goods/searchGoodsClouds', { keyword }))
    if (!reply || !isDone(reply)) {
      tellFailure(reply, '查询失败')
      return
    }
    if (!reply.content?.barcode) {
      toastFailure(`未查询到该商品：${keyword}`)
      return
    }
    toastSuccess('查询成功')
    await this.selectCloud(plainZeros(reply.content, ['price']))
  }
  private async selectCloud(cloud: CloudGoods): Promise<void> {
    const another = Boolean(this.cloudGoods.barcode)
    this.cloudGoods = cloud
    this.giveCode(0, cloud.barcode ?? '')
    const { goodsName: name, spec: goodsSpec, image: img, minSalesUnit: unit, price, brand } = cloud
    // Fields that are empty in the cloud keep the user's values. After an earlier cloud product, clear them: they may belong to that one.
    const known = Object.entries({ name, goodsSpec, img, unit, price, brand }).filter(([, value]) => value || another)
    for (const [field, value] of known) {
      this.set({ [field]: value ?? '' })
      this.keep(field)
    }
    await this.changePy()
  }
  /** After a new product was created from a cloud product, sends the cloud catalogue the values that are missing there. */
  private updateCloud(): void {
    const { cloudGoods, form } = this
    if (!this.isNew || !cloudGoods.barcode || cloudGoods.barcode !== this.codeList[0]) return
    const goodsCloud = {
      ...cloudGoods,
      price: cloudGoods.price || this.priced.price,
      minSalesUnit: cloudGoods.minSalesUnit || form.unit,
      spec: cloudGoods.spec || form.goodsSpec,
      image: encodeURIComponent(cloudGoods.image || form.img || ''),
    }
    void settled($http.get('goods/goods/updateGoodsCloud', { goodsCloud }))
  }

  // ---- name, type, supplier ----

  /** Whether the name has changed and its pinyin isn't up to date yet. */
  private unspelt = false

  /** Sets the name's pinyin and its initials (the short code), which users can search for. */
  async changePy(): Promise<void> {
    const { name = '' } = this.form
    this.unspelt = true
    // Otherwise, leaving the unchanged name field would run this again and overwrite a short code that the user has typed.
    this.given.delete('name')
    const { pinyin } = await import('pinyin-pro').catch(() => ({ pinyin: undefined }))
    if (!pinyin || this.form.name !== name) return
    const sounds = (pattern: 'pinyin' | 'first') =>
      pinyin(name, { pattern, toneType: 'none', nonZh: 'consecutive' }).replace(/\s/g, '')
    this.set({ name, pinyin: sounds('pinyin'), spell: sounds('first') })
    this.unspelt = false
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

  private get beneath(): GoodsRecord {
    return Object.fromEntries(this.covered.map(([field, entered]) => [field, entered ?? this.oldGoods[field]]))
  }
  /** Marks a field as entered by the user, so that the current types don't override it. */
  private keep(field: string): void {
    this.covered = this.covered.filter(([other]) => other !== field)
    const basis = basisOf(field, { ...this.form, ...this.beneath })
    if (basis) this.enteredWith = { ...this.enteredWith, [field]: basis }
  }
  override enter(row: FormRow<this>, value: unknown): void {
    super.enter(row, value)
    this.keep(row.field)
  }

  /** Whether the typed number stays when the user changes to this type. Otherwise, the number of the loaded record returns. */
  protected keepsNumber(goodsType: string | undefined): boolean {
    return numbering(this.settings, goodsType, this.oldGoods).typed
  }
  /** Returns the changes for another product or supplier type: restores the overridden fields, then overrides those of the new types. */
  goodsTypeChange(changed: Partial<GoodsRecord>): Partial<GoodsRecord> {
    const { form, beneath, enteredWith, oldGoods } = this
    const before: GoodsRecord = { ...form, ...beneath }
    const next: GoodsRecord = { ...before, ...changed }
    const isAlike = next.goodsType === before.goodsType && next.sellWay === before.sellWay
    if (isAlike) return { ...changed, sellWay: form.sellWay }
    const decided = followType(next, oldGoods)
    if (!this.keepsNumber(next.goodsType)) decided.no = oldGoods.no
    const stays = (field: string) => field in enteredWith && enteredWith[field] === basisOf(field, next)
    const taken = Object.entries(decided).filter(([field, value]) => value !== next[field] && !stays(field))
    this.covered = taken.map(([field]) => (next[field] === oldGoods[field] ? [field] : [field, next[field]]))
    return { ...beneath, ...changed, ...Object.fromEntries(taken) }
  }
  private changeSellWay({ id, name, type }: SupplierRow): Partial<GoodsRecord> {
    return this.goodsTypeChange({ supplierId: id, supplierName: name, sellWay: keyOf(type) })
  }

  // ---- prices ----

  /** Whether missing prices are also calculated from the purchase price if their markup is 0. */
  protected readonly followsAlways: boolean = false
  protected get follows(): Follows {
    return byRates(this.settings, this.followsAlways)
  }
  /** If the supplier type has removed the purchase price, the retail price that was calculated from it stays. */
  protected override withPrices(form: GoodsRecord): GoodsRecord {
    const { price } = super.withPrices({ ...form, ...this.beneath })
    return { ...super.withPrices({ ...form, price }), ...(!isBought(form) && noDelivery) }
  }
  /** Clears the other levels of a price after its first level has changed, so that they follow the first one again. */
  changeOtherPrice(first: PriceField): void {
    const [, ...further] = levelsOf(first)
    this.set(Object.fromEntries(further.map(field => [field, ''])))
  }
  async validateAmount(field: PriceField, label: string): Promise<void> {
    if (toNumber(this.priceOf('price')) < toNumber(this.priceOf(field))) {
      await ask(`检测到${label}大于零售价,建议小于零售价！`, { noCancel: true })
    }
  }
  /** Returns the profit margin of a price. It is empty if the user may not see the purchase price, which the margin would reveal. */
  getLiRun(field: PriceField): string {
    const { sellWay = '', purchasePrice } = this.form
    if (!['NORMAL', 'CONSIGNMENT'].includes(sellWay) || hidesPrice('PURCHASE_PRICE')) return ''
    const ofPrice = this.settings.goodsShowRate === 'profit'
    const rate = money(earned(this.priceOf(field), purchasePrice, ofPrice))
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
  protected get testsNumber(): boolean {
    return this.isNew && this.numbering.tested
  }

  /** Whether the unit is unchanged and needn't be a weight. For example, a box of apples counts as a weighed product, too. */
  private get keepsUnit(): boolean {
    const { isNew, form, oldGoods } = this
    return !isNew && form.unit === oldGoods.unit && form.goodsType === oldGoods.goodsType
  }

  protected override refusal(): Refusal | undefined {
    const { no = '', name, unit, goodsType = '' } = this.form
    const { least, most } = this.numbering
    if (this.testsNumber) {
      if (no.includes('_')) return ['编号不允许存在下划线', 'no']
      if (no.length < least || no.length > most) return [`请输入最小长度为${least},最大长度为${most}的编号`, 'no']
    }
    if (!name) return ['商品名称不能为空', 'name']
    if (!unit) return ['商品单位不能为空', 'unit']
    if (['WEIGH', 'SPLIT'].includes(goodsType) && !isWeightUnit(unit) && !this.keepsUnit) {
      return ['称重商品的单位只能是（公斤、斤、KG、kg、千克，市斤、克、G、g、500克、500G、500g）', 'unit']
    }
    const twice = this.codes.find(({ code, at }) => this.codeList.indexOf(code) !== at)
    if (twice) return ['条码不能重复', barcodeField(twice.at)]
    return this.refusedCode()
  }
  private refusedPrice(): Refusal | undefined {
    const { purchasePrice, price, goodsType, supplierId } = this.priced
    const isLow = toNumber(purchasePrice) > toNumber(price)
    if (!this.isChangePrice && this.settings.goodsValidPrice && isLow) {
      return ['零售价不能小于进货价', 'price']
    }
    if (goodsType !== 'COMBINATION' && !isId(supplierId)) return ['请选择供应商', 'supplierName']
    return undefined
  }

  protected override async agrees(): Promise<boolean> {
    if (!(await this.stands()) || !(await this.agreesToCodes())) return false
    const refusal = this.refusedPrice()
    if (refusal) this.refuse(refusal)
    return !refusal && this.agreesToSupplier()
  }

  /** If a stored product has lost its supplier, asks for another one, or for confirmation if there is none. False if the user cancels. */
  private async agreesToSupplier(): Promise<boolean> {
    const { id: goodsId, supplierId, sellWay } = this.form
    const { oldGoods } = this
    const lost = !this.isNew && !isId(supplierId) && isId(oldGoods.supplierId)
    if (!lost || sellWay !== oldGoods.sellWay) return true
    const address = 'goods/getGoodsMerchantOtherSuppliers'
    const others = await reading('加载中', () => read<OtherSupplier[]>(address, { goodsId }, byStatus, []))
    if (!others) return false
    if (others.length === 0) return ask('当前供应商为此商品最后供应商，您确定删除吗?')
    const chosen = await open(DelSupplier, { supplier: others })
    if (chosen) this.selectDefSupplier(chosen)
    return chosen !== undefined
  }
  private selectDefSupplier({ id, supplierName, type }: OtherSupplier): void {
    // If the user changes the product type again, the original supplier returns, and its supplier type must return, too.
    this.covered = [['sellWay', this.form.sellWay], ...this.covered]
    this.set({ supplierId: id, supplierName, sellWay: keyOf(type) })
  }

  protected override async confirmSave(): Promise<void> {
    if (this.unspelt) await masked('加载中...', () => this.changePy())
    await super.confirmSave()
  }
  protected override body(): Parameters {
    const { form, options, selGroup } = this
    return {
      ...this.priced,
      code: JSON.stringify(this.codes.map(({ code }) => code)),
      attachRemark: JSON.stringify(form.attachRemark ?? []),
      groupList: (options.groupList ?? []).filter(({ id }) => selGroup.includes(idKey(id))),
    }
  }

  /** If the response contains a task id, the server is still saving the product in the background. */
  protected override async accepted(reply: ResponseEnvelope): Promise<void> {
    const { content } = reply
    if (content && typeof content !== 'object') {
      await this.follow(content, this.isNew ? '添加商品成功' : '商品编辑成功')
      return
    }
    this.updateCloud()
    await super.accepted(reply)
  }
}

/** Whether a product can't have the type `type` if its supplier has the type `sellWay`. */
export function refusesType(type = '', sellWay = ''): boolean {
  if (sellWay === 'NORMAL') return false
  return isMade(type) || (type === 'CODE' && !['CONSIGNMENT', 'CONSIGNMENT_POINT'].includes(sellWay))
}
