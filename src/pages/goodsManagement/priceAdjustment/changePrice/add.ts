import { successByStatus } from '@/common/http'
import { type GoodsLine, getEnumKey, type LineOperation, type VoucherHeader } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { numberedNames } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { type AdjustableField, getLevelFields } from '../adjusted'
import {
  type CardPrice,
  noPurchasePrice,
  noRetailPrice,
  PriceAdjustment,
  retailBelowPurchasePrice,
} from '../price-edit'
import { type PriceRow, startNewRow } from '../price-popup'
import { canTypePurchasePrices, PurchasePopup, purchase } from '../purchase-popup'
import { type PriceGroup, priceGroups, SelectPriceGroups } from './ranges'

const isPurchasable = ({ goodsType, sellWay }: GoodsLine) =>
  getEnumKey(goodsType) !== 'COMBINATION' && !['JOINT_VENTURE', 'LEASE'].includes(getEnumKey(sellWay))

/** Changes several kinds of prices in one document. The user chooses the kinds; all other prices stay as they are. */
export default class ChangePrice extends PriceAdjustment {
  override readonly cappedRates: readonly AdjustableField[] = [
    ...(['pointVal', 'specialPointVal', 'vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const),
    ...[...getLevelFields('wholesalePointVal', 3), ...getLevelFields('ladderPoint', 3)],
  ]
  private readonly prices: readonly AdjustableField[] = [
    ...(['purchasePrice', 'price', 'wxPrice', 'lowestPrice'] as const),
    ...(['vipPrice', 'vipPrice2', 'vipPrice3', 'vipPoint', 'vipPoint2', 'vipPoint3'] as const),
    ...[...getLevelFields('ladderCount', 3), ...getLevelFields('ladderPrice', 3)],
    ...[...getLevelFields('wholesalePrice', 3), ...getLevelFields('deliveryPrice', 3)],
  ]
  readonly lineFields = [...this.prices, ...this.cappedRates, 'supplierId'] as const
  readonly rememberedFields: readonly AdjustableField[] = [
    ...this.prices,
    ...this.cappedRates,
    ...(['vipPrice4', 'vipPointVal4', 'wholesalePrice4', 'wholesalePointVal4', 'deliveryPrice4'] as const),
    ...(['ladderPrice4', 'ladderPrice5', 'ladderPoint4', 'ladderPoint5'] as const),
  ]
  protected override readonly judgeLookup = successByStatus
  readonly popupTitle = '设定价格'

  private get range(): readonly PriceGroup[] {
    return priceGroups.filter(({ value }) => this.form[value as keyof VoucherHeader] === true)
  }
  /** The fields of the popup. Each kind of price starts a new row, so that every price is next to its deduction rate. */
  get popupRows(): readonly PriceRow[] {
    const kind = this.form.havePurchasePrice ? null : 'PURCHASE_PRICE'
    const fields = this.range.flatMap(({ popupRows: group }) =>
      group.map((row, at) => (at === 0 ? startNewRow(row) : row)),
    )
    return [purchase(isPurchasable, kind), ...fields]
  }
  protected get cardPrices() {
    return this.range.flatMap(({ cardPrices: prices }) => prices)
  }
  /** The first price in the list of lines, but not the purchase price if the settings don't let users type it. */
  override get initialField() {
    const isTypable = ([, price]: CardPrice) => price !== 'purchasePrice' || canTypePurchasePrices(this.settingForm)
    return this.cardPrices.find(isTypable)?.[1]
  }
  protected override get lineChecks() {
    const all = [noPurchasePrice, noRetailPrice, retailBelowPurchasePrice]
    return all.filter(check => this.range.some(({ lineChecks }) => lineChecks?.includes(check)))
  }
  protected override readonly questionSeparator = '\n'
  protected override readonly canUpdateDevices = true

  protected override getExtraHeaderRows(): HeaderRow[] {
    return [
      {
        label: '调价范围',
        field: 'havePurchasePrice',
        beside: priceGroups.map(({ value }) => value as keyof VoucherHeader),
        must: true,
        value: () => '',
        notes: () => numberedNames(this.range),
        openPicker: async () => {
          const chosen = await open(SelectPriceGroups, { chosen: this.range })
          const flags =
            chosen && priceGroups.map(range => [range.value, chosen.some(({ value }) => value === range.value)])
          return flags && { header: Object.fromEntries(flags) }
        },
      },
    ]
  }
  private readonly priceGroupCheck: Check = [() => this.range.length > 0, '请选择调价范围', 'havePurchasePrice']
  override readonly nextChecks = [this.organisationCheck, this.priceGroupCheck, ...this.times]

  /** In a new document, no kinds of prices are chosen yet, even if the server sends some as defaults. */
  protected override initFormTable() {
    super.initFormTable()
    if (!this.selectId) Object.assign(this.form, Object.fromEntries(priceGroups.map(({ value }) => [value, false])))
  }

  override control(operation: LineOperation) {
    return new PurchasePopup(this, operation)
  }
  override getExtraLineValues(line: GoodsLine) {
    const prices = super.getExtraLineValues(line)
    return this.form.havePurchasePrice ? [[line.supplierName || '--', '', ''] as const, ...prices] : prices
  }
}
