import { $http, byStatus, contentOf, type Parameters, read, reading, settled } from '@/common/http'
import { HIDDEN, type Numeric, toNumber } from '@/common/number-format'
import { hidesPrice } from '@/common/session'
import type { GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { date, handler, remark, text } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { amount, type Note, type PopupChoice, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { inStock } from '@/documents/goods/small-units'
import { open } from '@/platform/dialogs'
import { isMissing, sum } from '@/rules/amounts'
import { BY_CENTRE, BY_STORE, deliveryModes, modeOf, startDelivery } from '@/rules/delivery-mode'
import { boughtAt } from '@/rules/price-basis'
import { SelectCustomer, SelectSupplier } from '@/select-model'

/** Base class of the editors in which a store collects its orders or returns. Each line is for a distribution centre or a supplier. */
export abstract class CollectEdit extends DocumentEditMixin {
  /** The prefix of the names of this document's settings. */
  abstract readonly settingPrefix: 'purchaseCollect' | 'refundCollect'
  /** The types of suppliers that can be chosen for a line, separated by commas. If undefined, all can. */
  readonly supplierTypes: string | undefined = undefined

  override readonly nextLabel = '下一步： 录入单据明细'

  setting(name: 'DeliveryModeSetting' | 'UpdatePrice' | 'UpdateAmount'): unknown {
    return this.settingForm[this.settingPrefix + name]
  }

  override pickerOptions() {
    return { stockValue: 'stockCount' }
  }

  control(operation: LineOperation) {
    return new CollectLine(this, operation)
  }

  /** The document doesn't move any products yet, so its lines have no locations. */
  override readonly hasLocations = false

  override get noteLines() {
    return 1
  }

  /**
   * Returns the kind of a line's price. A distribution centre has delivery prices. But if the product can also come from a supplier, the
   * line may still have the supplier's price, which stays hidden from users who may not see it.
   */
  override priceKind(line?: GoodsLine) {
    const own = super.priceKind(line)
    if (modeOf(line?.goodsDeliveryMode)?.value !== BY_CENTRE) return own
    const isEither = line && !modeOf(line.deliveryMode)
    return isEither && hidesPrice(own) ? own : 'DELIVERY_PRICE'
  }

  override lineNotes(line: GoodsLine): Note[][] {
    const mode = modeOf(line.goodsDeliveryMode)
    if (!mode) return []
    const partner =
      mode.value === BY_CENTRE
        ? { icon: 'iconcangkumianji', colour: '#3f5cdb', text: line.centreName || '--' }
        : { icon: 'iconkehu2', colour: 'var(--background-deep)', text: line.supplierName || '--' }
    return [[{ label: mode.text, ...partner }]]
  }

  /** The total amount, without the lines that a distribution centre delivers: they aren't paid here. */
  override get totalAmount() {
    return sum(this.tableData, line => (modeOf(line.goodsDeliveryMode)?.value === BY_CENTRE ? 0 : this.worth(line)))
  }

  /** Adds missing amounts. Lines without a quantity are sent, too, with an amount of 0. */
  protected override sentLines() {
    return this.tableData.map(line => ({ ...line, amount: line.amount || this.worth(line) }))
  }

  /** Sends the document's own state instead of "NOAUDIT", and the totals. */
  protected override extras(): Partial<VoucherHeader> {
    return { platform: 'XCX', state: this.form.state, count: this.totalCount, amount: this.totalAmount }
  }
}

/** Returns the header rows of a collected order or return. */
export const collectedFor = (clearsLines: 'another' | 'never') => [
  text('单据摘要', 'title', { must: true }),
  organisation('采集机构'),
  warehouse('采集仓库', { clearsLines, marked: false, tellsStock: true }),
  handler(),
  date('采集日期'),
  remark,
]

const CENTRES = 'goods/goods/selectGoodsCentres'
type Centre = Pick<GoodsLine, 'centreId' | 'centreNo' | 'centreName' | 'deliveryPrice'>

class CollectLine extends PricedPopup<CollectEdit> {
  readonly title = '设定采集商品'
  override readonly countFromAmount = true

  /** The distribution centres that deliver the product to the organisation. Undefined if they couldn't be loaded. */
  private centres: Promise<readonly Centre[] | undefined> | undefined

  private get ofGoods(): Parameters {
    return { orgId: this.page.form.merchantId, goodsId: this.goodMsg.goodsItemId }
  }

  override start() {
    const line = this.goodMsg
    this.centres = settled($http.get<readonly Centre[]>(CENTRES, this.ofGoods)).then(reply => contentOf(reply, []))
    if (this.isNew) Object.assign(line, startDelivery(line, this.page.setting('DeliveryModeSetting')))
    const own = modeOf(line.deliveryMode)
    // the product's delivery mode may have changed since the line was saved
    if (own) this.turn(own.value)
  }

  private get mode() {
    return modeOf(this.goodMsg.goodsDeliveryMode)
  }

  fields() {
    const { page, mode } = this
    const word = page.zeroTitle
    const own = mode?.value === BY_STORE
    const none = { show: () => HIDDEN }
    return [
      quantity(`${word}数量`),
      price(`${word}单价`, 'price', { typed: own && Boolean(page.setting('UpdatePrice')), ...(!own && none) }),
      amount('金额小计', 'amount', { typed: own && Boolean(page.setting('UpdateAmount')), ...(!mode && none) }),
      inStock('库存数量', 'stockCount', this.goodMsg),
    ]
  }

  override choices(): PopupChoice[] {
    const { goodMsg: line, mode } = this
    const given = modeOf(line.deliveryMode)
    const choices: PopupChoice[] = [
      { label: '供货模式', text: given?.text ?? '配送+自采' },
      { label: '本次模式', text: mode?.text ?? '', pick: given ? undefined : () => this.pickMode() },
    ]
    if (mode?.value === BY_CENTRE) {
      choices.push({ label: '供货机构', text: line.centreName ?? '', pick: () => this.pickCentre() })
    } else if (mode) {
      choices.push({ label: '供货机构', text: line.supplierName ?? '', pick: () => this.pickSupplier() })
    }
    return choices
  }

  /** For each delivery mode that the user has left: its supplier and price, and the values that the user had typed. */
  private readonly ways = new Map<number, { known: GoodsLine; said: Readonly<GoodsLine> }>()

  private async pickMode(): Promise<void> {
    const mode = await choose('采集配送模式', deliveryModes, ({ text }) => text, this.mode?.text)
    if (mode) this.turn(mode.value)
  }

  /** Changes the delivery mode. If the line had this mode before, its supplier, price and typed values return. */
  private turn(way: number): void {
    const { goodMsg: line, said } = this
    // without a mode, a new line has the supplier's price (see `getInitialDelivery`)
    const before = this.mode?.value ?? BY_STORE
    line.goodsDeliveryMode = way
    if (way === before) return
    const { supplierId, supplierName, price, ownPrice } = line
    this.ways.set(before, { known: { supplierId, supplierName, price, ownPrice }, said })
    const left = this.ways.get(way) ?? { known: this.begun(way), said: {} }
    this.said = left.said
    Object.assign(line, { ownPrice: undefined, ...left.known, amount: left.said.amount ?? 0 })
    if (toNumber(line.count) > 0) this.recompute('count')
  }

  /**
   * Returns the initial supplier and price for a delivery mode. A distribution centre has its own price. A supplier must be chosen first
   * and then sets the price. Until then, the line keeps the old price, or gets 0 if one of the two kinds of prices is hidden from the user.
   */
  private begun(way: number): GoodsLine {
    const { deliveryPrice, ownPrice, price } = this.goodMsg
    if (way === BY_CENTRE) return { price: toNumber(deliveryPrice) ? deliveryPrice : (ownPrice ?? price) }
    const isHidden = hidesPrice('DELIVERY_PRICE') || hidesPrice(this.page.priceKind())
    return { supplierId: '', supplierName: '', ...(isHidden && { price: 0 }) }
  }

  private async pickCentre(): Promise<void> {
    const ask = () => read<readonly Centre[]>(CENTRES, this.ofGoods, byStatus, [])
    const centres = await reading('加载中', async () => (await this.centres) ?? ask())
    const centre =
      centres && (await choose('配送中心', centres, ({ centreName }) => centreName, this.goodMsg.centreName))
    if (!centre) return
    const { centreId, centreNo, centreName, deliveryPrice } = centre
    this.takePartner({ centreId, centreNo, centreName }, deliveryPrice)
  }

  private async pickSupplier(): Promise<void> {
    const { merchantId: orgId, warehouseId } = this.page.form
    const row = await open(SelectSupplier, {
      type: 'tiaojia',
      types: this.page.supplierTypes,
      goodId: this.goodMsg.goodsItemId,
      orgId,
      warehouseId,
    })
    if (!row) return
    const { goodMsg: line, said } = this
    const { supplierId, supplierName, purchasePrice } = row
    // before a supplier is chosen, the line may have the price of a distribution centre, or none
    if (!line.supplierName && isMissing(said.price ?? said.amount)) line.ownPrice = boughtAt(line)
    this.takePartner({ supplierId, supplierName }, purchasePrice)
  }

  /**
   * Sets the distribution centre or supplier with its price. If nobody has entered one, the line gets back the price from before the first
   * choice.
   */
  private takePartner(partner: Partial<GoodsLine>, asked: Numeric): void {
    const { goodMsg: line } = this
    const own = line.ownPrice ?? line.price ?? 0
    Object.assign(line, partner)
    if (!toNumber(asked) && toNumber(own) === toNumber(line.price)) return
    line.price = toNumber(asked) ? asked : own
    if (this.mode?.value === BY_CENTRE) line.deliveryPrice = line.price
    this.recompute('price')
    line.ownPrice = own
  }

  protected override ownRefusal(): string | undefined {
    if (!this.mode) return '请选择采集配送模式'
    return this.mode.value === BY_STORE && !this.goodMsg.supplierName ? '请选择供应商' : undefined
  }
}

/** Lets the user choose one of a few items by its name. */
async function choose<T>(
  title: string,
  things: readonly T[],
  name: (thing: T) => string | undefined,
  chosen: string | undefined,
) {
  const valueList = things.map((thing, at) => ({ text: name(thing), value: String(at) }))
  const option = await open(SelectCustomer, { title, valueList, chosen })
  return option && things[Number(option.value)]
}
