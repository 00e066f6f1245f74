import { standardSuccessRule } from '@/common/http'
import { type GoodsLine, getEnumKey, type LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/checks'
import type { DocumentChange } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { formatNumberedList } from '@/forms/form-row'
import { openDialog } from '@/platform/dialogs'
import { type AdjustableField, getLevelFields } from '../adjustable-fields'
import {
  lowRetailPriceCheck,
  missingPurchasePriceCheck,
  missingRetailPriceCheck,
  PriceAdjustment,
  type PriceInLineList,
} from '../price-edit'
import { type PriceFieldDefinition, placeInNewRow } from '../price-popup'
import { canTypePurchasePrices, definePurchasePriceField, PurchasePopup } from '../purchase-popup'
import { type PriceGroup, priceGroups, SelectPriceGroups } from './price-groups'

/** The switches in the header that say which kinds of prices the document changes. */
const priceGroupFields = priceGroups.map(({ value }) => value)

const hasPurchasePrice = ({ goodsType, sellWay }: GoodsLine) =>
  getEnumKey(goodsType) !== 'COMBINATION' && !['JOINT_VENTURE', 'LEASE'].includes(getEnumKey(sellWay))

/** The editor for documents that change several kinds of prices. The user chooses the kinds. All other prices stay as they are. */
export default class ChangePrice extends PriceAdjustment {
  override readonly cappedRates: readonly AdjustableField[] = [
    ...(['pointVal', 'specialPointVal', 'vipPointVal', 'vipPointVal2', 'vipPointVal3'] as const),
    ...[...getLevelFields('wholesalePointVal', 3), ...getLevelFields('ladderPoint', 3)],
  ]
  private readonly editablePrices: readonly AdjustableField[] = [
    ...(['purchasePrice', 'price', 'wxPrice', 'lowestPrice'] as const),
    ...(['vipPrice', 'vipPrice2', 'vipPrice3', 'vipPoint', 'vipPoint2', 'vipPoint3'] as const),
    ...[...getLevelFields('ladderCount', 3), ...getLevelFields('ladderPrice', 3)],
    ...[...getLevelFields('wholesalePrice', 3), ...getLevelFields('deliveryPrice', 3)],
  ]
  readonly editableLineFields = [...this.editablePrices, ...this.cappedRates, 'supplierId'] as const
  readonly fieldsWithOldValue: readonly AdjustableField[] = [
    ...this.editablePrices,
    ...this.cappedRates,
    ...(['vipPrice4', 'vipPointVal4', 'wholesalePrice4', 'wholesalePointVal4', 'deliveryPrice4'] as const),
    ...(['ladderPrice4', 'ladderPrice5', 'ladderPoint4', 'ladderPoint5'] as const),
  ]
  protected override readonly lookupSuccessRule = standardSuccessRule
  readonly popupTitle = '设定价格'

  private get chosenGroups(): readonly PriceGroup[] {
    return priceGroups.filter(({ value }) => this.form[value] === true)
  }
  /** The fields of the popup. Each kind of price starts a new row, so that every price is next to its deduction rate. */
  get popupFields(): readonly PriceFieldDefinition[] {
    const priceKind = this.form.havePurchasePrice ? null : 'PURCHASE_PRICE'
    const fields = [definePurchasePriceField({ hasPurchasePrice, priceKind })]
    for (const { popupFields } of this.chosenGroups) {
      const [firstField, ...otherFields] = popupFields
      if (firstField) fields.push(placeInNewRow(firstField), ...otherFields)
    }
    return fields
  }
  protected get pricesInLineList() {
    return this.chosenGroups.flatMap(group => group.pricesInLineList)
  }
  /** Puts the focus on the first price in the list of lines. Skips the purchase price if the settings don't let users type it. */
  override get initiallyFocusedField() {
    const canTypePrice = ({ field }: PriceInLineList) =>
      field !== 'purchasePrice' || canTypePurchasePrices(this.settingForm)
    return this.pricesInLineList.find(canTypePrice)?.field
  }
  protected override get mistakeChecks() {
    const allChecks = [missingPurchasePriceCheck, missingRetailPriceCheck, lowRetailPriceCheck]
    return allChecks.filter(check => this.chosenGroups.some(({ mistakeChecks }) => mistakeChecks?.includes(check)))
  }
  protected override readonly questionSeparator = '\n'
  protected override readonly updatesDevicesOnApproval = true

  protected override getExtraHeaderRows(): HeaderRow[] {
    return [
      {
        label: '调价范围',
        // the row sets one switch for each kind of price; `field` is only its id
        field: 'havePurchasePrice',
        otherChangedFields: priceGroupFields,
        must: true,
        // the row itself stays empty, because the chosen kinds of prices are listed below it
        getValue: () => '',
        getNotes: () => formatNumberedList(this.chosenGroups),
        openPicker: () => this.pickPriceGroups(),
      },
    ]
  }
  /** Lets the user choose the kinds of prices, and returns all switches in the header (`priceGroupFields`). */
  private async pickPriceGroups(): Promise<DocumentChange | undefined> {
    const chosenGroups = await openDialog(SelectPriceGroups, { chosen: this.chosenGroups })
    if (!chosenGroups) return undefined
    const isChosen = (field: string) => chosenGroups.some(({ value }) => value === field)
    return { header: Object.fromEntries(priceGroupFields.map(field => [field, isChosen(field)])) }
  }
  private readonly priceGroupCheck: Check = {
    isValid: () => this.chosenGroups.length > 0,
    message: '请选择调价范围',
    field: 'havePurchasePrice',
  }
  override readonly headerChecks = [this.organisationCheck, this.priceGroupCheck, ...this.effectiveDateChecks]

  /** Deselects all kinds of prices in a new document, because the server may have preselected some. */
  protected override initFormTable() {
    super.initFormTable()
    if (!this.selectId) Object.assign(this.form, Object.fromEntries(priceGroupFields.map(field => [field, false])))
  }

  override control(operation: LineOperation) {
    return new PurchasePopup(this, operation)
  }
  override getExtraColumnTexts(line: GoodsLine) {
    const prices = super.getExtraColumnTexts(line)
    return this.form.havePurchasePrice ? [{ left: line.supplierName || '--' }, ...prices] : prices
  }
}
