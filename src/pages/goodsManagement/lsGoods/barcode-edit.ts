import { $http, getContent, loadWithSpinner, showFailure } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import type { FormRow } from '@/forms/form-row'
import { ask } from '@/platform/dialogs'
import { ignoreStaleTaps, toast, toastFailure } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { RecordEdit, type ValidationError } from '@/records/record-edit'
import { checkValiData } from '@/rules/barcodes'
import { fillInPrices, getPriceKind, type PriceField, type PriceRules, type ProductPrices } from '@/rules/goods-prices'
import type { GoodsSettings } from './goods-record'

const MAX_BARCODES = 9

/**
 * Base class of the editors for products, packages (such as a box of 24 bottles) and grades (such as second-class apples). Handles the
 * barcodes and fills in missing prices.
 */
export abstract class BarcodeEdit<Form extends ProductPrices & { code?: string }> extends RecordEdit<Form> {
  settings: GoodsSettings = {}
  codeList: readonly string[] = ['']
  /** Message when the user wants to add a barcode, but the form already has the maximum. */
  protected readonly tooManyBarcodesMessage: string = '最多新增八个条码'

  setBarcode(index: number, code: string): void {
    this.codeList = this.codeList.map((other, i) => (i === index ? code : other))
    this.hasUnsavedChanges = true
  }
  addCode(): void {
    if (this.codeList.length >= MAX_BARCODES) {
      toast(this.tooManyBarcodesMessage)
      return
    }
    this.codeList = [...this.codeList, '']
    // Scroll to the new row and focus it, so that the user can scan the barcode at once.
    this.fieldToHighlight = getBarcodeFieldName(this.codeList.length - 1)
  }
  deleteCode(index: number): void {
    this.codeList = this.codeList.filter((_, i) => i !== index)
    this.hasUnsavedChanges = true
    ignoreStaleTaps()
  }
  async scanGoods(index: number): Promise<void> {
    const code = await scanCode('扫码失败')
    if (code) this.fillInBarcode(index, code)
  }
  /** Fills in a barcode that was scanned or generated. It is checked when the user first leaves its field. */
  protected fillInBarcode(index: number, code: string): void {
    this.setBarcode(index, code)
    this.prefilledFields.add(getBarcodeFieldName(index))
  }
  /** Lets the server generate a new barcode, which replaces the first one. Asks the user first if the old barcode was already saved. */
  async reSetCode(): Promise<void> {
    if (!(await this.askToReplaceStoredBarcode())) return

    const reply = await loadWithSpinner('加载中', () => $http.get<string>('goods/goods/autoGenCode'))
    const code = getContent(reply)
    if (code) this.fillInBarcode(0, String(code))
    else showFailure(reply, '操作失败')
  }

  /** Returns whether the first barcode can be replaced. If it was already saved, the user decides. */
  private async askToReplaceStoredBarcode(): Promise<boolean> {
    const [currentCode] = this.codeList
    const storedCodes = String(this.form.code ?? '').split(',')
    if (!currentCode || !storedCodes.includes(currentCode)) return true

    // A stored barcode is printed on the products. If it is replaced, the tills no longer recognise them.
    return ask(`是否生成新条码，替换原条码${currentCode}?`, { isDestructive: true })
  }

  checkValiData(code: string): boolean {
    return checkValiData(code, this.settings.goodsCodeValidRule)
  }
  /** Checks a barcode when the user leaves its field. */
  async codeValiData(index: number): Promise<void> {
    const code = this.codeList[index]
    if (code && this.settings.goodsCodeValid && !this.checkValiData(code)) toastFailure('条码校验位错误')
  }

  /** The barcodes that aren't empty, each with its index in the form. */
  protected get filledBarcodes(): { code: string; index: number }[] {
    return this.codeList.map((code, index) => ({ code, index })).filter(({ code }) => code !== '')
  }
  /** Whether the barcode with this index can't be changed. Such a barcode isn't validated. */
  isBarcodeLocked(_index: number): boolean {
    return false
  }
  /** The invalid barcodes. The setting `barcodeRuleValidationFailed` says whether they prevent a save. */
  private get invalidBarcodes(): { code: string; index: number }[] {
    if (!this.settings.goodsCodeValid) return []
    return this.filledBarcodes.filter(({ code, index }) => !this.isBarcodeLocked(index) && !this.checkValiData(code))
  }
  /** The positions of the invalid barcodes in the form, such as "1,3". Empty if all barcodes are valid. */
  private get invalidBarcodePositions(): string {
    return this.invalidBarcodes.map(({ index }) => index + 1).join()
  }
  /** Whether the validation error lists the positions of all invalid barcodes. Otherwise, it is about the first invalid barcode only. */
  protected readonly shouldListInvalidPositions: boolean = false
  /** Returns a validation error for the first invalid barcode, if the settings forbid to save such barcodes. */
  protected findBarcodeError(): ValidationError | undefined {
    const areInvalidBarcodesForbidden = this.settings.barcodeRuleValidationFailed
    const [firstInvalid] = this.invalidBarcodes
    if (!areInvalidBarcodesForbidden || !firstInvalid) return undefined
    return {
      message: `条码${this.describeInvalidBarcodes(firstInvalid)}校验失败`,
      field: getBarcodeFieldName(firstInvalid.index),
    }
  }
  /** Says which barcodes are invalid: their positions, such as "1,3", or the code of the first one. Empty for the main barcode. */
  private describeInvalidBarcodes({ code, index }: { code: string; index: number }): string {
    if (this.shouldListInvalidPositions) return this.invalidBarcodePositions
    const isMainBarcode = index === this.filledBarcodes[0]?.index
    return isMainBarcode ? '' : code
  }
  /** Asks whether to save the invalid barcodes, if there are any. Returns whether to continue the save. */
  protected async askToSaveInvalidBarcodes(): Promise<boolean> {
    const { invalidBarcodePositions } = this
    if (!invalidBarcodePositions) return true
    return ask(`条码${invalidBarcodePositions}校验失败,是否确认保存`, { title: '条码校验失败' })
  }

  // ---- prices ----

  /** Whether the prices are read-only, although the name suggests the opposite. Missing prices are then not filled in. */
  abstract get isChangePrice(): boolean
  get arePricesReadOnly(): boolean {
    return this.isChangePrice
  }
  /** The rules for filling in prices that the user hasn't entered. */
  protected abstract get rulesForMissingPrices(): PriceRules
  /** Returns a copy of the form in which missing prices are filled in. A hidden purchase price isn't copied to visible fields. */
  protected fillInMissingPrices(form: Form): Form {
    const { rulesForMissingPrices: rules } = this
    if (!isPriceHidden('PURCHASE_PRICE')) return fillInPrices(form, rules)

    const safeRules = rules.filter(rule => !copiesPurchasePriceToVisibleField(rule))
    return fillInPrices(form, safeRules)
  }
  /** The record to save, with the missing prices filled in. `form` itself doesn't contain these calculated prices. */
  get recordToSave(): Form {
    return this.arePricesReadOnly ? this.form : this.fillInMissingPrices({ ...this.form })
  }
  /** Returns the price to show in a field: the typed text while the user is typing in the field, otherwise the price to save. */
  getShownPrice(field: PriceField): Numeric {
    const isTyping = this.fieldBeingTyped === field
    return isTyping ? this.form[field] : this.recordToSave[field]
  }
}

/** Whether the rule copies the purchase price, without a markup, to a price that the user may see. */
const copiesPurchasePriceToVisibleField = ({ field, sourceField, markupPercent }: PriceRules[number]): boolean =>
  sourceField === 'purchasePrice' && !markupPercent && !isPriceHidden(getPriceKind(field))

type Row = FormRow<BarcodeEdit<ProductPrices>>

export const getBarcodeFieldName = (index: number): string => `code${index + 1}`

/** Creates the row for a barcode, which is checked when the user leaves it. The server can generate the first one. */
export const createBarcodeRow = (index: number): Row => ({
  label: index === 0 ? '条码' : `条码${index + 1}`,
  field: getBarcodeFieldName(index),
  type: 'ipt',
  isCode: true,
  placeholder: '请输入条码',
  getValue: page => page.codeList[index],
  setValue: (page, code) => page.setBarcode(index, String(code)),
  onLeave: page => page.codeValiData(index),
  buttons: [
    { icon: 'iconsaoma', label: '扫描条码', run: page => page.scanGoods(index) },
    index === 0
      ? { icon: 'icontiaoma', label: '生成条码', run: page => page.reSetCode() }
      : { icon: 'iconshanchu', label: '删除条码', isDestructive: true, run: page => page.deleteCode(index) },
  ],
})

/** The row on which the user taps to add a barcode. */
export const addBarcodeButton: Row = {
  label: '新增条码',
  field: 'codeList',
  placeholder: '',
  getValue: () => '',
  isShown: page => !page.show,
  openPicker: async page => page.addCode(),
}
