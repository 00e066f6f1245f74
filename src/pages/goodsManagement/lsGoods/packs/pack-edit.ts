import {
  $http,
  by200,
  bySuccess,
  contentOf,
  isDone,
  type Parameters,
  type ResponseEnvelope,
  reading,
  tellFailure,
} from '@/common/http'
import { sameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { type Enumerated, keyOf } from '@/common/voucher'
import { lacking } from '@/forms/form-row'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { isOvertaken, saidBy } from '@/forms/said'
import { ask, open } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toast, toastFailure } from '@/platform/overlay'
import type { FormTab, RecordReply, Refusal, Since } from '@/records/record-edit'
import { sameFigure } from '@/rules/amounts'
import type { Follows, PriceField, Prices } from '@/rules/goods-prices'
import { SelectGoods } from '@/select-model'
import { BarcodeEdit } from '../barcode-edit'
import { type GoodsRecord, isBought, isScaled, isWeightUnit, LONGEST } from '../goods-record'
import AlertBigError from './AlertBigError.vue'
import AlertBigMsg from './AlertBigMsg.vue'
import { deliveredFollows, levelFollows, levelPrices, packageFollows, packagePrices, pricesOf } from './pack-prices'
import { levelTabs, packageTabs } from './pack-rows'
import { type BigPackGoods, editorOf, fetchPacks, type PackKind, readPack } from './packs'

/** The form of a goods that holds units of a small one. */
export abstract class PackEdit extends BarcodeEdit<BigPackGoods> {
  protected readonly path = 'goods/goods'
  override readonly keptAt: string
  readonly smallId: string
  /** The small goods, whose units these are. */
  small: GoodsRecord = {}

  constructor(
    screen: Pick<Screen, 'query' | 'onLeave'>,
    readonly kind: PackKind,
  ) {
    super(screen)
    this.smallId = screen.query.smallId ?? ''
    this.keptAt = editorOf(kind, this.smallId)
  }

  override get own(): Record<string, unknown> {
    return { codeList: this.codeList }
  }

  protected recordAt(id: string): string {
    return `${this.path}/${encodeURIComponent(id)}/update`
  }

  /** The small goods comes with the settings; a stored package is one of its list. */
  protected override async load(): Promise<ResponseEnvelope<RecordReply<BigPackGoods>>> {
    const { smallId, isNew, kind } = this
    if (!smallId) return { message: '未查询到商品' }
    const [reply, packs] = await Promise.all([
      bySuccess($http.get<RecordReply<GoodsRecord>>(this.recordAt(smallId))),
      isNew ? { rows: [] } : fetchPacks(kind, smallId),
    ])
    const { formData: small, settings } = reply.content ?? {}
    if (!isDone(reply) || !small) return { ...reply, content: undefined }
    if ('failure' in packs) return { message: packs.failure }
    this.small = { ...small, goodsType: keyOf(small.goodsType), sellWay: keyOf(small.sellWay) }
    const formData = isNew ? ({} as BigPackGoods) : packs.rows.find(({ id }) => sameId(id, this.selectId))
    return formData ? { status: 2000, content: { formData, settings } } : { status: 404, message: '未查询到商品' }
  }

  protected take({ formData, settings }: RecordReply<BigPackGoods>): void {
    this.settings = parseSettings(settings)
    const { name } = this.small
    const begun = this.isNew ? { name, ladderPriceContent: {}, ...this.fresh() } : formData
    const hasSale = begun?.hasSale ?? this.settings.bigGoodsSale
    this.form = flattenEnums({ ...begun, hasSale }) as unknown as BigPackGoods
    this.codeList = formData?.bigCodes?.map(({ code }) => code) ?? ['']
  }
  /** What a new one begins with besides the small goods' name. */
  protected fresh(): Partial<BigPackGoods> {
    return {}
  }

  /** Whether the user gives the number, and how long it may be. */
  abstract get numbering(): { typed: boolean; most: number }
  protected get numberMode(): string {
    return String(this.settings.goodsNo?.auto ?? '')
  }

  // ---- prices ----

  /** Warns of a price above the retail price; it stays. */
  changevipPrice(field: PriceField, label: string): void {
    if (toNumber(this.priceOf('price')) >= toNumber(this.priceOf(field))) return
    this.warn(`检测到大包装的${label}大于零售价,建议小于零售价！`)
  }
  protected abstract warn(text: string): void

  // ---- saving ----

  protected override refusal(): Refusal | undefined {
    const { name, ratio } = this.form
    if (!name) return ['请输入大包装名称', 'name']
    return this.refusedPack() ?? (toNumber(ratio) > 0 ? undefined : [`请输入${this.ratioLabel}`, 'ratio'])
  }
  protected refusedPack(): Refusal | undefined {
    return undefined
  }
  abstract readonly ratioLabel: string

  protected override async agrees(): Promise<boolean> {
    const { name, isBind } = this.form
    if (name === this.small.name && !(await ask('大包装商品名称和小包装名称一致，确认要提交吗？'))) return false
    return !isBind || (await open(AlertBigMsg, { bigCount: await this.stockCount() })) === true
  }
  /** What there is of a goods that was made one of these, where the user has yet to hear of it. */
  protected async stockCount(): Promise<number> {
    return 0
  }

  protected override body(): Parameters {
    const codes = JSON.stringify(this.codeList)
    return { ...this.priced, smallGoodsId: this.smallId, bigType: this.kind.bigType, code: codes, bigCodes: codes }
  }
  protected override send(body: Parameters): Promise<ResponseEnvelope> {
    return $http.postJSON('goods/goods/saveBigGoods', body)
  }
}

/** What the server says of a goods that is to become a package. */
interface BindReply {
  code?: number
  hasStock?: boolean
  msg?: string
  mapList?: { voucherNo?: string; voucherType?: Enumerated; msg?: string }[]
}

/** A goods that is to become a package, as its form holds it. */
type BoundGoods = BigPackGoods & { codeList: readonly string[] }

/** A big package: a goods of its own, or one that was there before. */
export class PackageEdit extends PackEdit {
  readonly ratioLabel = '包含数量'
  protected override readonly tooMany = '最多新增8个条码'

  get tabs(): readonly FormTab<PackageEdit>[] {
    return packageTabs(this)
  }

  get numbering() {
    const { numberMode: mode, isNew, small } = this
    return { typed: isNew && mode !== '0' && (mode !== '2' || isScaled(small.goodsType)), most: 50 }
  }

  /** What a package holds, said in both units: 12瓶/箱. */
  private get spec(): Partial<BigPackGoods> {
    const { ratio, unit } = this.form
    return ratio && unit ? { goodsSpec: `${toNumber(ratio)}${this.small.unit ?? ''}/${unit}` } : {}
  }
  changeUnit(): void {
    const { unit } = this.form
    if (unit) this.set({ name: `${this.small.name}（${unit}）`, ...this.spec })
  }
  changeNum(ratio: string): void {
    this.set({ ratio })
    this.set(this.spec)
  }

  /** The prices of a goods that is there already are changed by documents. */
  get isChangePrice(): boolean {
    return Boolean(this.form.id)
  }
  protected get follows(): Follows {
    return isBought(this.small) ? deliveredFollows : packageFollows
  }
  /** Whether a new package costs what its units do: each price then follows its number until somebody enters another. */
  costsUnits = false
  private unitPrices(ratio: Numeric): Prices {
    return pricesOf(this.small, ratio, packagePrices)
  }
  protected override withPrices(form: BigPackGoods): BigPackGoods {
    return super.withPrices(this.costsUnits ? { ...form, ...lacking(form, this.unitPrices(form.ratio)) } : form)
  }
  /** Takes the prices from the small goods'. */
  async initBigPice(): Promise<void> {
    const { form, isChangePrice } = this
    if (toNumber(form.ratio) <= 0) return
    const prices = this.unitPrices(form.ratio)
    const fields = Object.keys(prices) as PriceField[]
    if (!isChangePrice) {
      this.costsUnits = true
      this.set(Object.fromEntries(fields.map(field => [field, ''])))
      return
    }
    // nobody can type the former ones again
    const isLost = fields.some(field => toNumber(form[field]) && !sameFigure(form[field], prices[field]))
    if (isLost && !(await ask('现有价格将按小包装的价格重新计算，是否继续?', { danger: true }))) return
    const { deliveryPrice1, deliveryPrice2, deliveryPrice3 } = prices
    const delivery = { deliveryBigPrice1: deliveryPrice1, deliveryBigPrice2: deliveryPrice2 }
    this.set({ ...prices, ...delivery, deliveryBigPrice3: deliveryPrice3 })
  }
  /** A new package's delivery prices go out under both of their names as the user has left them. */
  protected override body(): Parameters {
    const body = super.body()
    if (this.isChangePrice) return body
    const twice = ['1', '2', '3'].filter(at => this.costsUnits || `deliveryBigPrice${at}` in body)
    return { ...body, ...Object.fromEntries(twice.map(at => [`deliveryBigPrice${at}`, body[`deliveryPrice${at}`]])) }
  }
  protected warn(text: string): void {
    toast(text, 3000)
  }

  // ---- a goods that was there before ----

  async bindGoods(): Promise<void> {
    if (this.readonly) return
    const row = await open(SelectGoods, { searchForm: { goodsId: this.smallId }, accept: ({ id }) => this.mayBind(id) })
    if (row) await this.confirmBind(row.id)
  }

  private async mayBind(goodsId: string): Promise<boolean> {
    const query = { goodsId, smallGoodsId: this.smallId }
    const reply = await reading('加载中', () => bySuccess($http.get<BindReply>('goods/goods/bindGoodsValid', query)))
    if (!isDone(reply)) {
      tellFailure(reply, '操作失败', 3000)
      return false
    }
    const { code, hasStock, msg, mapList = [] } = reply?.content ?? {}
    if (Number(code) !== -1) return true
    if (hasStock) {
      return ask('绑定的商品在机构中存在库存，绑定后库存会按照大包装比例调整到小单位库存商，是否确认绑定?')
    }
    toastFailure(msg, 3000)
    if (mapList.length > 0) await open(AlertBigError, { mapList })
    return false
  }

  /** What the record of the bound goods said last: where the form says something else, that was entered here. */
  bound: BoundGoods | undefined
  override get own(): Record<string, unknown> {
    return { ...super.own, bound: this.bound, costsUnits: this.costsUnits }
  }

  /** Reads all that a goods' record says: the picker's rows know only what a document needs. */
  private async readGoods(id: string): Promise<BoundGoods | undefined> {
    const reply = await reading('加载中', () => $http.get<RecordReply<BigPackGoods>>(this.recordAt(id)))
    const record = contentOf(reply)?.formData
    if (!record) {
      tellFailure(reply, '加载失败')
      return undefined
    }
    const { bigCodes = [], ...goods } = readPack(flattenEnums(record) as Record<string, unknown>)
    return { ...goods, codeList: bigCodes.map(({ code }) => code) }
  }

  private async confirmBind(id: string): Promise<void> {
    const bound = await this.readGoods(id)
    if (!bound) return
    const { codeList, ...goods } = bound
    const { ratio, hasSale, ladderPriceContent } = this.form
    // nothing of the package that was begun goes over to the goods
    this.form = { hasSale, ladderPriceContent } as typeof this.form
    Object.assign(this, { bound, codeList })
    const known = { ratio: toNumber(goods.ratio) > 1 ? goods.ratio : ratio, hasSale: goods.hasSale ?? hasSale }
    this.set({ ...goods, ...known, isBind: true })
  }

  /** What others have changed of the bound goods stays, but where this user has changed the same. */
  protected override async look(): Promise<Since | undefined> {
    const { bound, said } = this
    if (!bound) return super.look()
    const now = await this.readGoods(bound.id)
    if (!now) return undefined
    const before = saidBy(bound)
    const take = () => {
      const others = Object.entries(now).filter(([field]) => said[field] === before[field])
      const { codeList = this.codeList, ...form } = Object.fromEntries(others) as Partial<BoundGoods>
      Object.assign(this.form, form)
      Object.assign(this, { bound: now, codeList })
    }
    return { asks: isOvertaken(this.filledIn(Object.keys(now)), saidBy(now), [before, said]), take }
  }

  // ---- saving ----

  protected override refusedPack(): Refusal | undefined {
    const { goodsType = '' } = this.small
    if (['WEIGH', 'SPLIT'].includes(goodsType) && isWeightUnit(this.form.unit)) {
      return ['大包装商品单位不能为(公斤、斤、KG、千克，市斤、克、G)', 'unit']
    }
    return this.refusedCode()
  }
  protected override async agrees(): Promise<boolean> {
    return (await this.agreesToCodes()) && super.agrees()
  }
}

/** A price level of goods that are weighed or counted. */
export class LevelEdit extends PackEdit {
  readonly ratioLabel = '比例'

  get tabs(): readonly FormTab<LevelEdit>[] {
    return levelTabs(this)
  }

  get numbering() {
    return { typed: this.numberMode !== '0', most: this.settings.goodsNo?.weight ? 5 : LONGEST }
  }

  /** Only a new level begins with the small goods' prices: a stored one has its own. */
  protected override fresh(): Partial<BigPackGoods> {
    const { goodsType, unit } = this.small
    return { goodsType, unit, ratio: 1, hasSale: true, ...pricesOf(this.small, 1, levelPrices) }
  }

  /** Its prices can always be typed. */
  readonly isChangePrice = false
  protected readonly follows = levelFollows
  /** What a stored one lacks follows only once it is sold at another price. */
  override get priced(): BigPackGoods {
    return this.isNew || this.said.price !== this.known[0]?.price ? super.priced : this.form
  }

  protected warn(text: string): void {
    void ask(text, { noCancel: true })
  }

  protected override async stockCount(): Promise<number> {
    const query = { goodsId: this.form.id }
    const reply = await reading('加载中', () => by200($http.get('goods/goods/getGoodsHasStockCount', query)))
    return toNumber(contentOf(reply))
  }

  /** A level is stored by a task of the server, a package at once. */
  protected override async accepted(reply: ResponseEnvelope): Promise<void> {
    if (reply.content) await this.follow(reply.content)
    else await super.accepted(reply)
  }
}
