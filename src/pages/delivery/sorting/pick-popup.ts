import { countFormat, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import {
  createQuantityField,
  type LineField,
  LinePopup,
  type LineText,
  type NumberField,
} from '@/documents/goods/line-popup'
import { openDialog } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { getQuantityLabel, isWeighed } from '@/rules/weights'
import type { PickList } from './pick-list'
import {
  calculateMissingWeights,
  calculatePickTotals,
  getStoreOrCustomerName,
  isWeighedInCrates,
  type PickLine,
} from './pick-row'
import SelectUnitList from './SelectUnitList.vue'

const TARE_TOO_HIGH = '皮重不能大于毛重，请重新填写'
const NO_NET_WEIGHT = '皮重不能大于等于毛重'

/** Creates a field that shows its value with all decimals. */
const createUnroundedField = (label: string, key: LineField, { isEditable = true } = {}): NumberField => ({
  key,
  label,
  format: value => String(toNumber(value)),
  isEditable,
})

/** Creates the fields for the weights of one crate. Its net weight is stored in `purchaseRatio`. */
const createCrateFields = (purchaseUnit: string | undefined): NumberField[] => [
  createUnroundedField(`每（${purchaseUnit}）毛重`, 'grossWeight'),
  createUnroundedField(`每（${purchaseUnit}）皮重`, 'tareWeight'),
  createUnroundedField(`每（${purchaseUnit}）净重`, 'purchaseRatio', { isEditable: false }),
]

/** The popup in which the user enters how much of a product they have picked for a store or customer. */
export class PickPopup extends LinePopup<PickList> {
  override readonly title = '拣货'
  override readonly canClearToZero = false

  /** The line in this popup: `goodMsg`, with the fields that only picked lines have. */
  private get line(): PickLine {
    return this.goodMsg
  }

  override setInitialValues(): void {
    this.recalculateTotals()
  }

  protected getNumberFields(): NumberField[] {
    const { purchaseUnit } = this.line
    // 重量 (weight) or 数量 (quantity)
    const quantityWord = isWeighed(this.line) ? getQuantityLabel(purchaseUnit) : '数量'
    const quantityField = createQuantityField(`分拣${quantityWord}`, 'unitCount', { note: purchaseUnit })
    return [quantityField, ...this.getContentFields()]
  }
  /** Returns the fields for the content of one crate or package. Empty if the product is picked without one. */
  private getContentFields(): NumberField[] {
    const { purchaseUnit, unit } = this.line
    if (isWeighedInCrates(this.line)) return createCrateFields(purchaseUnit)

    const isPickedInPackages = !isWeighed(this.line) && purchaseUnit !== unit
    return isPickedInPackages ? [createUnroundedField(`每(${purchaseUnit})含(${unit})的数量`, 'purchaseRatio')] : []
  }

  override getLineTexts(): LineText[] {
    const { purchaseUnit, adviceCount, unit } = this.line
    const fields: LineText[] = [
      { label: '门店', text: getStoreOrCustomerName(this.line) },
      { label: `要货${getQuantityLabel(purchaseUnit)}`, text: `${countFormat(adviceCount)}${unit ?? ''}` },
    ]
    if (isWeighed(this.line)) {
      fields.push({ label: '分拣单位', text: purchaseUnit ?? '', openPicker: () => this.chooseUnit() })
    }

    // until the user has chosen a batch, only show the field that opens the picker, and not the stock of the batch
    const isBatchChosen = Boolean(this.line.batchNo)
    const batchFields = super.getLineTexts().filter(({ openPicker }) => isBatchChosen || openPicker)
    return [...fields, ...batchFields]
  }

  /** Lets the user choose in which unit they pick, such as a crate. The weights and the total then change with the unit. */
  private async chooseUnit(): Promise<void> {
    const { unit, goodsItemId, hasWeigh } = this.line
    const chosen = await openDialog(SelectUnitList, { title: '单位', unit, goodsId: goodsItemId, hasWeigh })
    if (!chosen) return

    const { purchaseUnit, purchaseRatio, grossWeight, tareWeight } = chosen
    Object.assign(this.line, { purchaseUnit, purchaseRatio, grossWeight, tareWeight })
    Object.assign(this.line, calculateMissingWeights(this.line))
    this.recalculateTotals()
  }

  private recalculateTotals(): void {
    Object.assign(this.line, calculatePickTotals(this.line))
  }
  protected override recalculateFields(): void {
    this.recalculateTotals()
  }
  override correctInconsistentValues(): void {
    this.recalculateTotals()
  }

  private get isTareTooHigh(): boolean {
    const { tareWeight, grossWeight } = this.line
    return isWeighedInCrates(this.line) && toNumber(tareWeight) > toNumber(grossWeight)
  }
  /**
   * Whether the user has entered a number of crates, but no net weight. The total weight would be 0, so the stock wouldn't change although
   * the products leave the warehouse.
   */
  private get isMissingNetWeight(): boolean {
    const { unitCount, purchaseRatio } = this.line
    return isWeighedInCrates(this.line) && toNumber(unitCount) > 0 && !toNumber(purchaseRatio)
  }

  /** Once the user has left both gross weight and tare, reports a tare that is too high. */
  protected override onFocusMoved(leftField: string, newField: string): void {
    const isWeightField = (key: string) => key === 'grossWeight' || key === 'tareWeight'
    const hasLeftWeights = isWeightField(leftField) && !isWeightField(newField)
    const hasGrossWeight = toNumber(this.line.grossWeight) !== 0
    if (hasLeftWeights && hasGrossWeight && this.isTareTooHigh) toast(TARE_TOO_HIGH)
  }

  /** If Enter fails because the net weight is missing, the gross weight gets the focus. */
  override async changeValue(text: string): Promise<GoodsLine | undefined> {
    const line = await super.changeValue(text)
    if (text === 'enter' && this.isMissingNetWeight) this.focusGrossWeight()
    return line
  }
  private focusGrossWeight(): void {
    const grossWeightField = this.visibleFields.find(({ key }) => key === 'grossWeight')
    if (grossWeightField) this.bindFocus(grossWeightField)
  }

  protected override checkAndCorrectLineValues(): string | undefined {
    if (this.isTareTooHigh) return TARE_TOO_HIGH
    return this.isMissingNetWeight ? NO_NET_WEIGHT : undefined
  }
}
