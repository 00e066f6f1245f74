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

/** Base class of the editors for products, packages and price levels. It handles their barcodes, and fills in missing prices. */
export abstract class BarcodeEdit<Form extends Prices & { code?: string }> extends RecordEdit<Form> {
  settings: GoodsSettings = {}
  codeList: readonly string[] = ['']
  /** Message when the form can't take another barcode. */
  protected readonly tooManyMessage: string = '最多新增八个条码'

  setCode(at: number, code: string): void {
    this.codeList = this.codeList.map((other, place) => (place === at ? code : other))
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
  deleteCode(at: number): void {
    this.codeList = this.codeList.filter((_, place) => place !== at)
    this.unsaved = true
    ignoreStaleTaps()
  }
  async scanGoods(at: number): Promise<void> {
    const code = await scanCode('扫码失败')
    if (code) this.fillInCode(at, code)
  }
  /** Fills in a barcode that the user hasn't typed. It is checked when they first leave its field. */
  protected fillInCode(at: number, code: string): void {
    this.setCode(at, code)
    this.given.add(getBarcodeField(at))
  }
  async reSetCode(): Promise<void> {
    const [held] = this.codeList
    const stored = String(this.form.code ?? '').split(',')
    // The stored barcode is printed on the products. After a change, the tills would no longer recognise it.
    const isLost = held && stored.includes(held)
    if (isLost && !(await ask(`是否生成新条码，替换原条码${held}?`, { danger: true }))) return
    const reply = await loadWithMask('加载中', () => $http.get<string>('goods/goods/autoGenCode'))
    const code = getContent(reply)
    if (code) this.fillInCode(0, String(code))
    else showFailure(reply, '操作失败')
  }

  checkValiData(code: string): boolean {
    return checkValiData(code, this.settings.goodsCodeValidRule)
  }
  /** Checks a barcode when the user leaves its field. */
  async codeValiData(at: number): Promise<void> {
    const code = this.codeList[at]
    if (code && this.settings.goodsCodeValid && !this.checkValiData(code)) toastFailure('条码校验位错误')
  }

  /** The barcodes that aren't empty, each with its index in the form. */
  protected get filledCodes(): { code: string; at: number }[] {
    return this.codeList.map((code, at) => ({ code, at })).filter(({ code }) => code !== '')
  }
  /** Whether this barcode can't be changed. It isn't validated then. */
  isCodeLocked(_at: number): boolean {
    return false
  }
  /** The invalid barcodes. With the setting `barcodeRuleValidationFailed` they prevent a save; otherwise the user can save anyway. */
  private get invalidCodes(): { code: string; at: number }[] {
    const isWrong = ({ code, at }: { code: string; at: number }) => !this.isCodeLocked(at) && !this.checkValiData(code)
    return this.settings.goodsCodeValid ? this.filledCodes.filter(isWrong) : []
  }
  private get invalidPositions(): string {
    return this.invalidCodes.map(({ at }) => at + 1).join()
  }
  /**
   * Whether the error message lists the positions of all invalid barcodes. Otherwise, it contains only the first invalid barcode, or none
   * if that is the first barcode in the form.
   */
  protected readonly listsPositions: boolean = false
  protected getCodeError(): ValidationError | undefined {
    const [wrong] = this.settings.barcodeRuleValidationFailed ? this.invalidCodes : []
    if (!wrong) return undefined
    const name = wrong.at === this.filledCodes[0]?.at ? '' : wrong.code
    return [`条码${this.listsPositions ? this.invalidPositions : name}校验失败`, getBarcodeField(wrong.at)]
  }
  protected async confirmInvalidCodes(): Promise<boolean> {
    const { invalidPositions } = this
    return !invalidPositions || ask(`条码${invalidPositions}校验失败,是否确认保存`, { title: '条码校验失败' })
  }

  // ---- prices ----

  /** Whether the prices are read-only. Missing prices are then not filled in. */
  abstract get isChangePrice(): boolean
  /** The rules for prices that the user hasn't entered. */
  protected abstract get priceRules(): PriceRules
  protected completePrices(form: Form): Form {
    const { priceRules } = this
    // If the user may not see the purchase price, don't copy it to a price that they can see. A later rule may fill in the retail price.
    const revealsPurchasePrice = ([field, as, added]: PriceRules[number]) =>
      as === 'purchasePrice' && !added && !isPriceHidden(getPriceKind(field))
    return fillInPrices(
      form,
      isPriceHidden('PURCHASE_PRICE') ? priceRules.filter(one => !revealsPurchasePrice(one)) : priceRules,
    )
  }
  /** The record as it will be saved, with the missing prices filled in. `form` doesn't contain these calculated prices. */
  get recordToSave(): Form {
    return this.isChangePrice ? this.form : this.completePrices({ ...this.form })
  }
  /** Returns the price to show: the one that will be saved or, while the user is typing in its field, the typed text. */
  getPrice(field: PriceField): Numeric {
    return (this.typing === field ? this.form : this.recordToSave)[field]
  }
}

type Row = FormRow<BarcodeEdit<Prices>>

export const getBarcodeField = (at: number): string => `code${at + 1}`

export const barcode = (at: number): Row => ({
  label: at > 0 ? `条码${at + 1}` : '条码',
  field: getBarcodeField(at),
  type: 'ipt',
  isCode: true,
  hint: '请输入条码',
  value: page => page.codeList[at],
  setValue: (page, code) => page.setCode(at, String(code)),
  onLeave: page => page.codeValiData(at),
  buttons: [
    { icon: 'iconsaoma', label: '扫描条码', run: page => page.scanGoods(at) },
    at > 0
      ? { icon: 'iconshanchu', label: '删除条码', danger: true, run: page => page.deleteCode(at) }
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
