import { toRaw } from 'vue'
import {
  countFormat,
  formatWithPriceDecimals,
  HIDDEN_PRICE,
  money,
  type Numeric,
  toNumber,
} from '@/common/number-format'
import { ReactiveObject } from '@/common/reactive-object'
import { isPriceHidden, type PriceKind } from '@/common/session'
import { type GoodsLine, getEnumKey, type LineOperation, NEW_LINE, type VoucherSettings } from '@/common/voucher'
import { ignoreStaleTaps, toast } from '@/platform/overlay'
import { waitForTypingPause } from '@/platform/own-keys'
import { parseJson } from '@/platform/storage'
import { isEntered, isMissing } from '@/rules/amounts'
import type { Batches } from './batches'

export type LineField = keyof GoodsLine

/** The fields for a line's quantity in the product's base unit: 2 boxes of 24 bottles are 48 bottles. */
const allBaseUnitFields = ['adjustCount', 'totalCount'] as const
type BaseUnitField = (typeof allBaseUnitFields)[number]

/** A text with a label. Shown below the values of a line, or as one of the document's totals. */
export interface LabelledText {
  label: string
  text: string
  /** Shown between label and text instead of a colon. */
  icon?: string
  colour?: string
}

/** A number field of the line popup, such as the quantity or the price. */
export interface NumberField {
  key: LineField
  label: string
  format: (value: unknown) => string
  /** A small text beside the value, such as the margin beside a price. */
  note?: string
  isFirstInRow?: boolean
  isEditable?: boolean
  /** Whether the field is a quantity, which can become 0 when the user clears it. */
  isQuantity?: boolean
  isWholeNumber?: boolean
  /** The kind of price, which decides who may see the field. "line": the same kind as the line's own price. Null: everybody may see it. */
  priceKind?: PriceKind | 'line' | null
}

type NumberFieldOptions = Partial<Omit<NumberField, 'key' | 'label'>>

export const createQuantityField = (
  label: string,
  key: LineField = 'count',
  options?: NumberFieldOptions,
): NumberField => ({
  key,
  label,
  isEditable: true,
  format: countFormat,
  isQuantity: true,
  ...options,
})

export const createPriceField = (
  label = '单价',
  key: LineField = 'price',
  options?: NumberFieldOptions,
): NumberField => ({
  key,
  label,
  isEditable: true,
  // only users who may see the line's price see this field
  priceKind: 'line',
  format: formatWithPriceDecimals,
  ...options,
})

export const createAmountField = (
  label = '金额小计',
  key: LineField = 'amount',
  options?: NumberFieldOptions,
): NumberField => ({
  key,
  label,
  isEditable: false,
  // only users who may see the line's price see this field
  priceKind: 'line',
  format: value => money(value),
  ...options,
})

/**
 * A text value of a line, such as the supplier, the batch or a remark. Editable texts are shown above the number fields, others below the
 * product's name.
 */
export interface LineText {
  label: string
  text: string
  placeholder?: string
  must?: boolean
  openPicker?: () => Promise<void>
  /** Puts the text into the line while the user types it. */
  setText?: (text: string) => void
  /** Whether an editable text is shown below the number fields instead, because users rarely fill it in. */
  isBelowNumbers?: boolean
}

/** What the popup needs from the screen whose lines it edits. */
export interface LineOwner {
  settingForm: VoucherSettings
  /** The batches that lines are taken from, if the document has any. */
  readonly batches?: Batches
  /** The prices agreed in the source documents, such as the orders for a receipt. */
  readonly agreedPrices?: { findPrices(goods: GoodsLine): Partial<GoodsLine> | undefined }
  readonly readonly?: boolean
  /**
   * Puts a line that the user has confirmed into the document. Returns false if the line isn't accepted, for example because it is invalid
   * or the user cancels: the popup then stays open with the typed values.
   */
  confirmEdit(line: GoodsLine, index: number): Promise<boolean>
  /** Returns the kind of a line's price, which decides who may see the price. Null means everybody. */
  priceKind(line: GoodsLine): PriceKind | null
}

/** Returns the values of `newLine` that differ from those of `oldLine`. */
const getChangedValues = (oldLine: GoodsLine, newLine: GoodsLine): Partial<GoodsLine> =>
  Object.fromEntries(Object.entries(newLine).filter(([field, value]) => value !== oldLine[field as LineField]))

/**
 * The popup in which the user enters the numbers of a line, such as quantity and price, on the app's own keypad. It edits a copy of the
 * line. On Enter, the copy is validated and put into the document. `PricedPopup` adds the calculation of amounts.
 */
export abstract class LinePopup<Page extends LineOwner = LineOwner> extends ReactiveObject {
  /** The title, for example "设定入库数量" (set the received quantity). */
  abstract readonly title: string
  /** Whether the line is read-only. The popup then has a button to close it, but none to confirm. */
  get isReadOnly(): boolean {
    return this.page.readonly ?? false
  }
  /** Returns the number fields. Called again after every key: settings and the line's own values decide which fields the user can edit. */
  protected abstract getNumberFields(): NumberField[]
  /** Whether a quantity becomes 0 if the user clears it and then taps another editable field. If false, the old quantity is restored. */
  readonly canClearToZero: boolean = true
  /** The field that has the focus when the popup opens, such as the new price in a price adjustment. By default, the first editable one. */
  protected readonly initialField: LineField | undefined = undefined
  /** The field for the quantity in base units, if this popup calculates it. */
  readonly baseUnitField: BaseUnitField | undefined = undefined
  /** Whether the popup shows the production date of products with a shelf life. */
  readonly hasProductionDate: boolean = false
  /** Whether the production date comes from the chosen batch, so that the user can't change it. */
  get hasFixedProductionDate(): boolean {
    return false
  }
  /** Whether the popup has a button that calculates the price from a typed amount. */
  readonly hasCalculatePriceButton: boolean = false

  goodMsg: GoodsLine
  focusKey: LineField | '' = ''
  /** Whether the next key replaces the value of the focused field. */
  private willNextKeyReplaceValue = false
  /** The value that the focused field gets back if the user leaves it empty. */
  protected valueIfLeftEmpty: unknown = ''
  /** The line as it was before the user typed into the focused field. After every key, the other fields are recalculated from this line. */
  protected lineBeforeInput: GoodsLine = {}
  /** The fields that the last key has changed: the focused field, and those that were recalculated. */
  private fieldsChangedByKey: readonly LineField[] = []
  /** The values that the user has typed in this popup, by field. */
  protected typedValues: Readonly<GoodsLine> = {}
  /** The values that the user had typed before the focused field got the focus. */
  protected earlierTypedValues: Readonly<GoodsLine> = {}
  /**
   * Whether the user must tap a field, because they have typed while no field had the focus, and the text was lost. Until then, Enter is
   * ignored: it would submit the old value.
   */
  mustTapField = false

  constructor(
    protected readonly page: Page,
    readonly operation: LineOperation,
  ) {
    super()
    const line = parseJson<GoodsLine>(JSON.stringify(operation.item)) ?? {}
    this.goodMsg = { ...line, count: line.count || 0 }
    if (line.goodsType) this.goodMsg.goodsType = getEnumKey(line.goodsType)
  }

  /** Sets the initial values of a new line, or missing values of an existing one. Called once, when the popup opens. */
  setInitialValues(): void {}

  /** Sets the price of a new line, or the missing price of a saved one: the agreed price or, if there is none, `initialPrice`. */
  protected setInitialPrice(initialPrice: Numeric): void {
    const { goodMsg: line } = this
    const agreedPrice = this.page.agreedPrices?.findPrices(line)?.price
    const price = agreedPrice ?? initialPrice

    if (this.isAddingLine) {
      line.price = price || 0
      return
    }
    // don't set a missing price to 0, because it can still be calculated from the amount
    if (isMissing(line.price) && toNumber(price) !== 0) line.price = price
  }

  protected get isAddingLine(): boolean {
    return this.operation.index === NEW_LINE
  }

  // ---- what the popup shows ----

  /** The number fields as this user may see them: a hidden price is masked and read-only. */
  get visibleFields(): NumberField[] {
    return this.getNumberFields().map(field => {
      if (!this.isFieldHidden(field)) return field
      return { ...field, isEditable: false, format: () => HIDDEN_PRICE }
    })
  }
  private isFieldHidden({ priceKind = null }: NumberField): boolean {
    return priceKind === 'line' ? this.isPriceHidden : isPriceHidden(priceKind)
  }
  /** Whether the line's price is hidden from the user. A hidden price is saved unchanged. */
  protected get isPriceHidden(): boolean {
    return isPriceHidden(this.page.priceKind(this.goodMsg))
  }
  /** Whether the user can change any of the number fields. */
  get hasEditableField(): boolean {
    return this.visibleFields.some(({ isEditable }) => isEditable)
  }
  protected isEditable(field: LineField): boolean {
    return this.visibleFields.some(({ key, isEditable }) => isEditable && key === field)
  }

  /** Returns the text fields of the popup. By default, these are only the fields for the batch, if the user can choose one. */
  getLineTexts(): LineText[] {
    return this.page.batches?.createBatchFields(this.goodMsg, () => this.recalculateFields('price')) ?? []
  }

  /** Whether the user must enter the production date. False while the line still needs a batch, because the batch may set the date. */
  get isProductionDateRequired(): boolean {
    const isDateTracked = this.hasProductionDate && Boolean(this.page.settingForm.voucherQualityPeriod)
    const hasShelfLife = toNumber(this.goodMsg.qualityPeriod) > 0
    return isDateTracked && hasShelfLife && !this.page.batches?.isMissingBatch(this.goodMsg)
  }

  // ---- the focused field ----

  private get focusedField(): NumberField | undefined {
    return this.getNumberFields().find(({ key }) => key === this.focusKey)
  }
  get isWholeNumberFieldFocused(): boolean {
    return Boolean(this.focusedField?.isWholeNumber)
  }
  /** Whether the value of the focused field is highlighted, because the next key replaces it. */
  get isFocusedValueHighlighted(): boolean {
    return this.willNextKeyReplaceValue && this.focusKey !== '' && isEntered(this.goodMsg[this.focusKey])
  }
  /** The text in the focused field. The next key is appended to it. Empty if the next key replaces the field's value. */
  get typedText(): string {
    if (this.willNextKeyReplaceValue || !this.focusKey) return ''
    return (this.goodMsg[this.focusKey] as string) || ''
  }

  /**
   * Focuses a field when the popup opens, because many users type the quantity without looking at the screen. No field gets the focus if
   * `initialField` is read-only for this product.
   */
  focusInitialField(): void {
    // This product already has a quantity, and the user may be scanning a second pallet: a new number would replace the old one unnoticed.
    if (this.operation.isRescan) return

    const { initialField } = this
    const editableFields = this.visibleFields.filter(field => field.isEditable)
    const field = initialField ? editableFields.find(({ key }) => key === initialField) : editableFields[0]
    if (field) this.bindFocus(field)
  }

  /**
   * Handles a tap on a number field. An editable field gets the focus or, if it already has the focus, its value is highlighted. After a
   * tap on a read-only field, no field has the focus.
   */
  bindFocus({ key, isEditable }: NumberField): void {
    if (!isEditable) {
      this.removeFocus()
    } else if (key !== this.focusKey) {
      this.commitFieldBeforeFocusChange()
      this.moveFocusTo(key)
    } else if (isEntered(this.goodMsg[key])) {
      // the highlighted value is replaced by the next key
      this.replaceValueOnNextKey()
    }
  }
  /** Without this, the next keys would change the field that had the focus before. */
  private removeFocus(): void {
    if (!this.focusKey) return
    this.resetEmptyFocusedField()
    this.moveFocusTo('')
  }
  private moveFocusTo(key: LineField | ''): void {
    const leftField = this.focusKey
    this.focusKey = key
    this.mustTapField = false
    this.startInputFromCurrentLine()
    this.onFocusMoved(leftField, key)
  }
  /** Called after the user has moved the focus from one field to another. The name is empty if no field had, or now has, the focus. */
  protected onFocusMoved(_leftField: LineField | '', _newField: LineField | ''): void {}

  /** Starts a new input. From now on, the other fields are recalculated from the current values. */
  private startInputFromCurrentLine(): void {
    this.lineBeforeInput = { ...this.goodMsg }
    this.fieldsChangedByKey = []
    this.earlierTypedValues = this.typedValues
    this.replaceValueOnNextKey()
  }
  /** Makes the next key replace the value of the focused field. If the user then leaves the field empty, the old value is restored. */
  private replaceValueOnNextKey(): void {
    if (this.focusKey) this.valueIfLeftEmpty = this.goodMsg[this.focusKey]
    this.willNextKeyReplaceValue = true
  }

  /** Ends the input in the focused field before another editable field gets the focus. A quantity that the user has cleared becomes 0. */
  protected commitFieldBeforeFocusChange(): void {
    if (this.canClearToZero && this.focusedField?.isQuantity) this.valueIfLeftEmpty = 0
    this.resetEmptyFocusedField()
  }
  /** Ends the input when the user goes on to something else, such as the remark. The next key then replaces the field's value. */
  commitFieldInput(): void {
    this.resetEmptyFocusedField()
    this.replaceValueOnNextKey()
  }
  /** Resets the focused field to `valueIfLeftEmpty` if the user has left it empty. */
  protected resetEmptyFocusedField(): void {
    const { focusKey } = this
    if (focusKey && !isEntered(this.goodMsg[focusKey])) this.resetFocusedField(focusKey)
  }

  // ---- what the user can do ----

  /**
   * Handles a key of the keypad. `text` is the new content of the focused field, or "enter". Returns the line if Enter has submitted it.
   */
  async changeValue(text: string): Promise<GoodsLine | undefined> {
    if (text === 'enter') return this.submitLineUnlessLocked()

    this.willNextKeyReplaceValue = false
    const { focusKey } = this
    if (!focusKey) {
      // the text is lost; if all fields are read-only, there is none to tap
      this.mustTapField = this.hasEditableField
      return undefined
    }

    if (text) this.writeFocusedField(focusKey, text)
    else this.clearFocusedField(focusKey)
    return undefined
  }

  /** Returns a function that restores the popup's current values, in case the next keys turn out to be part of a scanned code. */
  createUndoAction(): () => void {
    // `isLocked` stays as it is: if the line is being submitted by now, it must not be submitted twice
    const { isLocked: _, ...oldValues } = toRaw(this)
    // the fields of the line are changed in place, so it needs a copy of its own
    const oldLine = { ...toRaw(this.goodMsg) }
    return () => void Object.assign(this, oldValues, { goodMsg: oldLine })
  }

  /** Opens the picker of a text field, such as the batch. */
  async openPicker(field: LineText): Promise<void> {
    this.commitFieldInput()
    await field.openPicker?.()
    // the choice may have changed other fields, such as the price: without a new input, the next key would undo that
    this.startInputFromCurrentLine()
    this.leaveReadOnlyField()
  }
  /** Moves the focus if its field has become read-only. For example, some delivery modes have a fixed price. */
  private leaveReadOnlyField(): void {
    if (!this.focusKey || this.isEditable(this.focusKey)) return
    this.focusKey = ''
    this.focusInitialField()
  }

  /** Called when the user taps the button that calculates the price. Ends the input in the focused field. */
  calculatePriceFromAmount(): void {
    this.resetEmptyFocusedField()
    this.correctInconsistentValues()
    this.startInputFromCurrentLine()
  }

  // ---- changing the line ----

  /** Puts the text that the user has typed into the focused field, and recalculates the other fields. */
  private writeFocusedField(focusKey: LineField, text: string): void {
    this.restoreLineBeforeInput()
    this.setValueAndRecalculate(focusKey, text)
    this.rememberChangedFields()
  }
  /** Shows the focused field empty, because the user has deleted its text. */
  private clearFocusedField(focusKey: LineField): void {
    // until the user types a new value, the other fields are calculated with the value that the field gets if it is left empty
    this.resetFocusedField(focusKey)
    Object.assign(this.goodMsg, { [focusKey]: '' })
    this.rememberChangedFields()
  }
  /** Gives the focused field a value after the user has emptied it: usually the old one, but a cleared quantity can become 0. */
  private resetFocusedField(focusKey: LineField): void {
    const value = this.getValueForEmptyField()
    this.restoreLineBeforeInput()

    // all fields have their old values again: recalculate the others only if this one gets another number
    const isOldNumber = (value || 0) === (this.goodMsg[focusKey] || 0)
    if (isOldNumber) Object.assign(this.goodMsg, { [focusKey]: value })
    else this.setValueAndRecalculate(focusKey, value)
    this.rememberChangedFields()
  }
  /** Returns `valueIfLeftEmpty`. If that is missing, a quantity becomes 0, but a price stays empty: nobody has entered one. */
  private getValueForEmptyField(): unknown {
    const { valueIfLeftEmpty } = this
    return !valueIfLeftEmpty && this.focusedField?.isQuantity ? 0 : valueIfLeftEmpty
  }

  /** Sets a field as if the user had typed the value, and recalculates the other fields. */
  private setValueAndRecalculate(field: LineField, value: unknown): void {
    Object.assign(this.goodMsg, { [field]: value })
    this.markFieldAsTyped(field)
    this.recalculateFields(field)
    // the calculation may have rounded the value, but the user should see what they typed
    Object.assign(this.goodMsg, { [field]: value })
  }

  /** Undoes what the previous keys have changed, so that the next calculation starts from the values before the input. */
  private restoreLineBeforeInput(): void {
    const { goodMsg: line } = this
    for (const field of this.fieldsChangedByKey) Object.assign(line, { [field]: this.lineBeforeInput[field] })
    // The user may have entered a production date or a remark since the last key. Add it to the copy, so that the next key doesn't undo it.
    this.lineBeforeInput = { ...line }
    this.typedValues = this.earlierTypedValues
  }
  /** Remembers what `restoreLineBeforeInput` has to restore. */
  private rememberChangedFields(): void {
    const { goodMsg: line, lineBeforeInput } = this
    this.fieldsChangedByKey = (Object.keys(line) as LineField[]).filter(field => line[field] !== lineBeforeInput[field])
  }

  protected markFieldAsTyped(field: LineField): void {
    this.typedValues = { ...this.typedValues, [field]: this.goodMsg[field] }
  }
  /** Forgets that the user has typed a value, because that field is now calculated from others. */
  protected unmarkFieldAsTyped(field: LineField): void {
    const { [field]: _, ...others } = this.typedValues
    this.typedValues = others
  }

  /** Calculates the fields that depend on a changed one. The changed field itself keeps showing what the user typed. */
  protected recalculateFields(_changed: LineField): void {}

  /**
   * Corrects values that don't match, such as price and amount, or that are too high. Called before the line is submitted, and when the
   * user taps the button that calculates the price.
   */
  correctInconsistentValues(): void {}

  // ---- submitting the line ----

  /** Whether the line is being submitted or has been submitted, so that Enter does nothing. */
  private isLocked = false

  /** Submits the line once, even if Enter is pressed twice. Returns undefined if the popup has to stay open. */
  private async submitLineUnlessLocked(): Promise<GoodsLine | undefined> {
    if (this.isLocked) return undefined
    this.isLocked = true
    let submittedLine: GoodsLine | undefined
    try {
      // if the last keys belong to a scanned code, they are removed from the line first
      await waitForTypingPause()
      // while the user must still tap a field, the quantity that they have typed is missing from the line
      if (!this.mustTapField) submittedLine = await this.submitLineOrShowError()
    } finally {
      // if the line wasn't accepted, the user can correct it and try again
      this.isLocked = submittedLine !== undefined
    }
    return submittedLine
  }

  /** Validates the line and submits it to the document. Returns the submitted line, or undefined if the popup has to stay open. */
  private async submitLineOrShowError(): Promise<GoodsLine | undefined> {
    // uses the raw object, so that Vue doesn't redraw the popup: it is about to close, and redrawing would delay the submission
    const { typedLine, correctedLine, error, replacements } = toRaw(this).correctAndValidateLine()
    if (error) {
      toast(error)
    } else {
      const isAccepted = await this.page.confirmEdit(correctedLine, this.operation.index)
      if (isAccepted) return correctedLine
    }

    this.restoreTypedLine(typedLine, replacements)
    return undefined
  }

  /** Corrects and validates the line. Also returns the line as the user typed it, in case it isn't accepted. */
  private correctAndValidateLine() {
    this.resetEmptyFocusedField()
    const typedLine = { ...this.goodMsg }

    this.correctInconsistentValues()
    this.removeOutdatedBaseUnitQuantities()
    const { error, replacements } = this.validateAndReplaceWrongValues()
    // copy the line last, because the validation may have changed it, too
    const correctedLine = { ...this.goodMsg }
    return { typedLine, correctedLine, error, replacements }
  }

  /**
   * Called when the line wasn't accepted. Shows the values that the user typed instead of the corrected ones. Only the `replacements` of
   * wrong values stay, such as the old price instead of one that was too high.
   */
  private restoreTypedLine(typedLine: GoodsLine, replacements: Partial<GoodsLine>): void {
    this.goodMsg = { ...typedLine, ...replacements }
    this.willNextKeyReplaceValue = true

    const hasReplacements = Object.keys(replacements).length > 0
    if (!hasReplacements) return
    // otherwise, the next key would undo the replacements
    this.startInputFromCurrentLine()
    // ignore the second half of a double tap on Enter, which would submit the replacements before the user has seen them
    ignoreStaleTaps()
  }

  /**
   * If the line's quantity has changed, removes its quantities in base units, such as 48 bottles for 2 boxes. Only the `baseUnitField`
   * stays, because this popup recalculates it.
   */
  private removeOutdatedBaseUnitQuantities(): void {
    const { goodMsg: line } = this
    const { item: originalLine } = this.operation
    const isUnchanged = (field: LineField) => toNumber(line[field]) === toNumber(originalLine[field])
    if (isUnchanged('count') && isUnchanged('giftCount')) return

    for (const field of allBaseUnitFields) {
      if (field !== this.baseUnitField) line[field] = undefined
    }
  }

  /** Returns the first validation error, if there is one, and the values with which wrong ones were replaced. */
  private validateAndReplaceWrongValues(): { error: string | undefined; replacements: Partial<GoodsLine> } {
    const lineBefore = { ...this.goodMsg }
    // this check can replace wrong values in `goodMsg`
    const popupError = this.checkAndCorrectLineValues()
    const error = popupError ?? this.page.batches?.findBatchErrorInPopup(this.goodMsg) ?? this.findDateError()
    return { error, replacements: getChangedValues(lineBefore, this.goodMsg) }
  }
  private findDateError(): string | undefined {
    const isDateMissing = this.isProductionDateRequired && !this.goodMsg.productTime
    return isDateMissing ? '请选择生产日期' : undefined
  }
  /**
   * Checks the rules that only apply to this kind of popup, and may replace wrong values. Returns the validation error, if there is one.
   */
  protected checkAndCorrectLineValues(): string | undefined {
    return undefined
  }
}
