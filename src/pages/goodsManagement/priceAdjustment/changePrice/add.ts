import { byStatus } from '@/common/http'
import { type GoodsLine, keyOf, type LineOperation, type VoucherHeader } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { numberedNames } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { type Adjusted, levels } from '../adjusted'
import { belowCost, type CardPrice, freeOfCharge, freeOfCost, PriceAdjustment } from '../price-edit'
import { heading, type PriceRow } from '../price-popup'
import { PurchasePopup, purchase, typesCosts } from '../purchase-popup'
import { type Range, ranges, SelectOrange } from './ranges'

const buyable = ({ goodsType, sellWay }: GoodsLine) =>
  keyOf(goodsType) !== 'COMBINATION' && !['JOINT_VENTURE', 'LEASE'].includes(keyOf(sellWay))

/** Changes several kinds of prices in one document. The user chooses the kinds; all other prices stay as they are. */
export default class ChangePrice extends PriceAdjustment {
  override readonly capped: readonly Adjusted[] = [
    ...(['pointVal', 'specialPointVal', 'vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const),
    ...[...levels('wholesalePointVal', 3), ...levels('ladderPoint', 3)],
  ]
  private readonly prices: readonly Adjusted[] = [
    ...(['purchasePrice', 'price', 'wxPrice', 'lowestPrice'] as const),
    ...(['vipPrice', 'vipPrice2', 'vipPrice3', 'vipPoint', 'vipPoint2', 'vipPoint3'] as const),
    ...[...levels('ladderCount', 3), ...levels('ladderPrice', 3)],
    ...[...levels('wholesalePrice', 3), ...levels('deliveryPrice', 3)],
  ]
  readonly lineFields = [...this.prices, ...this.capped, 'supplierId'] as const
  readonly kept: readonly Adjusted[] = [
    ...this.prices,
    ...this.capped,
    ...(['vipPrice4', 'vipPointVal4', 'wholesalePrice4', 'wholesalePointVal4', 'deliveryPrice4'] as const),
    ...(['ladderPrice4', 'ladderPrice5', 'ladderPoint4', 'ladderPoint5'] as const),
  ]
  protected override readonly judged = byStatus
  readonly popupTitle = '设定价格'

  private get range(): readonly Range[] {
    return ranges.filter(({ value }) => this.form[value as keyof VoucherHeader] === true)
  }
  /** Starts a new row of the popup for each kind of price, so that its deduction rate is next to it. */
  get popupRows(): readonly PriceRow[] {
    const kind = this.form.havePurchasePrice ? null : 'PURCHASE_PRICE'
    const rows = this.range.flatMap(({ popup }) => popup.map((row, at) => (at === 0 ? heading(row) : row)))
    return [purchase(buyable, kind), ...rows]
  }
  protected get cardRows() {
    return this.range.flatMap(({ card }) => card)
  }
  /** The first price on the card, but not the purchase price if the settings don't let users type it. */
  override get leading() {
    const leads = ([, price]: CardPrice) => price !== 'purchasePrice' || typesCosts(this.settingForm)
    return this.cardRows.find(leads)?.[1]
  }
  protected override get doubts() {
    const all = [freeOfCost, freeOfCharge, belowCost]
    return all.filter(doubt => this.range.some(({ doubts }) => doubts?.includes(doubt)))
  }
  protected override readonly beforeQuestion = '\n'
  protected override readonly syncs = true

  protected override ownRows(): HeaderRow[] {
    return [
      {
        label: '调价范围',
        field: 'havePurchasePrice',
        beside: ranges.map(({ value }) => value as keyof VoucherHeader),
        must: true,
        value: () => '',
        notes: () => numberedNames(this.range),
        pick: async () => {
          const chosen = await open(SelectOrange, { chosen: this.range })
          const flags = chosen && ranges.map(range => [range.value, chosen.some(({ value }) => value === range.value)])
          return flags && { header: Object.fromEntries(flags) }
        },
      },
    ]
  }
  private readonly ranged: Check = [() => this.range.length > 0, '请选择调价范围', 'havePurchasePrice']
  override readonly nextChecks = [this.organisations, this.ranged, ...this.times]

  /** Starts a new document without any chosen kinds of prices, whatever defaults the server sends. */
  protected override initFormTable() {
    super.initFormTable()
    if (!this.selectId) Object.assign(this.form, Object.fromEntries(ranges.map(({ value }) => [value, false])))
  }

  override control(operation: LineOperation) {
    return new PurchasePopup(this, operation)
  }
  override moreFigures(line: GoodsLine) {
    const prices = super.moreFigures(line)
    return this.form.havePurchasePrice ? [[line.supplierName || '--', '', ''] as const, ...prices] : prices
  }
}
