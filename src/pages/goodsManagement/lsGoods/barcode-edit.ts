import { $http, getContent, loadWithMask, showFailure } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import type { FormRow } from '@/forms/form-row'
import { ask } from '@/platform/dialogs'
import { ignoreStaleTaps, toast, toastFailure } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { RecordEdit, type ValidationError } from '@/records/record-edit'
import { checkValiData } from '@/rules/barcodes'
import { fillInPrices, getPriceKind, type PriceField, type PriceRules, type Prices } from '@/rules/goods-prices'
import type { GoodsSettings } from './goods-record'

const MAX_BARCODES = 9

/** Base class of the editors for products, packages and price levels. It handles the barcodes, and fills in missing prices. */
export abstract class BarcodeEdit<Form extends Prices & { code?: string }> extends RecordEdit<Form> {
  settings: GoodsSettings = {}
  codeList: readonly string[] = ['']
  /** Message when the user wants to add a barcode, but the form already has the maximum. */
  protected readonly tooManyMessage: string = '最多新增八个条码'

  setCode(index: number, code: string): void {
    this.codeList = this.codeList.map((other, i) => (i === index ? code : other))
    this.unsaved = true
  }
  addCode(): void {
    if (this.codeList.length >= MAX_BARCODES) {
      toast(this.tooManyMessage)
      return
    }
    this.codeList = [...this.codeList, '']
    // Scroll to the new row and focus it, so that the user can scan the barcode at once.
    this.pointed = getBarcodeField(this.codeList.length - 1)
  }
  deleteCode(index: number): void {
    this.codeList = this.codeList.filter((_, i) => i !== index)
    this.unsaved = true
    ignoreStaleTaps()
  }
  async scanGoods(index: number): Promise<void> {
    const code = await scanCode('扫码失败')
    if (code) this.fillInCode(index, code)
  }
  /** Fills in a barcode that was scanned or generated. It is checked when the user first leaves its field. */
  protected fillInCode(index: number, code: string): void {
    this.setCode(index, code)
    this.given.add(getBarcodeField(index))
  }
  async reSetCode(): Promise<void> {
    const [currentCode] = this.codeList
    const storedCodes = String(this.form.code ?? '').split(',')
    // A stored barcode is printed on the products. If it is replaced, the tills no longer recognise them.
    const isStored = currentCode && storedCodes.includes(currentCode)
    if (isStored && !(await ask(`是否生成新条码，替换原条码${currentCode}?`, { danger: true }))) return
    const reply = await loadWithMask('加载中', () => $http.get<string>('goods/goods/autoGenCode'))
    const code = getContent(reply)
    if (code) this.fillInCode(0, String(code))
    else showFailure(reply, '操作失败')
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
  protected get filledCodes(): { code: string; at: number }[] {
    return this.codeList.map((code, at) => ({ code, at })).filter(({ code }) => code !== '')
  }
  /** Whether the barcode with this index can't be changed. Such a barcode isn't validated. */
  isCodeLocked(_index: number): boolean {
    return false
  }
  /** The invalid barcodes. With the setting `barcodeRuleValidationFailed`, they prevent a save. Otherwise, the app asks whether to save. */
  private get invalidCodes(): { code: string; at: number }[] {
    const isWrong = ({ code, at }: { code: string; at: number }) => !this.isCodeLocked(at) && !this.checkValiData(code)
    return this.settings.goodsCodeValid ? this.filledCodes.filter(isWrong) : []
  }
  private get invalidPositions(): string {
    return this.invalidCodes.map(({ at }) => at + 1).join()
  }
  /**
   * Whether the message about invalid barcodes lists the positions of all of them. Otherwise, it contains the first invalid barcode, unless
   * this is also the first barcode in the form.
   */
  protected readonly listsPositions: boolean = false
  protected getCodeError(): ValidationError | undefined {
    const [wrong] = this.settings.barcodeRuleValidationFailed ? this.invalidCodes : []
    if (!wrong) return undefined
    const nameInMessage = wrong.at === this.filledCodes[0]?.at ? '' : wrong.code
    return [`条码${this.listsPositions ? this.invalidPositions : nameInMessage}校验失败`, getBarcodeField(wrong.at)]
  }
  protected async confirmInvalidCodes(): Promise<boolean> {
    const { invalidPositions } = this
    return !invalidPositions || ask(`条码${invalidPositions}校验失败,是否确认保存`, { title: '条码校验失败' })
  }

  // ---- prices ----

  /** Whether the prices are read-only, although the name suggests the opposite. Missing prices are then not filled in. */
  abstract get isChangePrice(): boolean
  /** The rules for filling in prices that the user hasn't entered. */
  protected abstract get priceRules(): PriceRules
  protected completePrices(form: Form): Form {
    const { priceRules } = this
    // If the user may not see the purchase price, don't copy it to a price that they see. A later rule may copy the retail price instead.
    const revealsPurchasePrice = ([field, source, percent]: PriceRules[number]) =>
      source === 'purchasePrice' && !percent && !isPriceHidden(getPriceKind(field))
    return fillInPrices(
      form,
      isPriceHidden('PURCHASE_PRICE') ? priceRules.filter(rule => !revealsPurchasePrice(rule)) : priceRules,
    )
  }
  /** The record to send in a save, with the missing prices filled in. `form` itself doesn't contain these calculated prices. */
  get recordToSave(): Form {
    return this.isChangePrice ? this.form : this.completePrices({ ...this.form })
  }
  /** Returns the price to show in a field. This is the price to save or, while the user is typing in the field, the typed text. */
  getPrice(field: PriceField): Numeric {
    return (this.typing === field ? this.form : this.recordToSave)[field]
  }
}

type Row = FormRow<BarcodeEdit<Prices>>

export const getBarcodeField = (index: number): string => `code${index + 1}`

export const barcode = (index: number): Row => ({
  label: index > 0 ? `条码${index + 1}` : '条码',
  field: getBarcodeField(index),
  type: 'ipt',
  isCode: true,
  hint: '请输入条码',
  value: page => page.codeList[index],
  setValue: (page, code) => page.setCode(index, String(code)),
  onLeave: page => page.codeValiData(index),
  buttons: [
    { icon: 'iconsaoma', label: '扫描条码', run: page => page.scanGoods(index) },
    index > 0
      ? { icon: 'iconshanchu', label: '删除条码', danger: true, run: page => page.deleteCode(index) }
      : { icon: 'icontiaoma', label: '生成条码', run: page => page.reSetCode() },
  ],
})

export const newBarcodeRow: Row = {
  label: '新增条码',
  field: 'codeList',
  hint: '',
  value: () => '',
  isShown: page => !page.show,
  openPicker: async page => page.addCode(),
}
