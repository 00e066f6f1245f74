import { $http, contentOf, reading, tellFailure } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import { hidesPrice } from '@/common/session'
import type { FormRow } from '@/forms/form-row'
import { ask } from '@/platform/dialogs'
import { moved, toast, toastFailure } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { RecordEdit, type Refusal } from '@/records/record-edit'
import { checkValiData } from '@/rules/barcodes'
import { type Follows, kindOf, type PriceField, type Prices, withPrices } from '@/rules/goods-prices'
import type { GoodsSettings } from './goods-record'

const MOST_BARCODES = 9

/** A goods' record, which may have several barcodes, and prices that follow from others. */
export abstract class BarcodeEdit<Form extends Prices & { code?: string }> extends RecordEdit<Form> {
  settings: GoodsSettings = {}
  codeList: readonly string[] = ['']
  /** What is said when no more barcodes fit in. */
  protected readonly tooMany: string = '最多新增八个条码'

  setCode(at: number, code: string): void {
    this.codeList = this.codeList.map((other, place) => (place === at ? code : other))
    this.unsaved = true
  }
  addCode(): void {
    if (this.codeList.length >= MOST_BARCODES) {
      toast(this.tooMany)
      return
    }
    this.codeList = [...this.codeList, '']
    // its row may lie beneath the screen's edge, and is ready for a scanner
    this.pointed = barcodeField(this.codeList.length - 1)
  }
  deleteCode(at: number): void {
    this.codeList = this.codeList.filter((_, place) => place !== at)
    this.unsaved = true
    moved()
  }
  async scanGoods(at: number): Promise<void> {
    const code = await scanCode('扫码失败')
    if (code) this.giveCode(at, code)
  }
  /** Fills a barcode in that nobody has typed. */
  protected giveCode(at: number, code: string): void {
    this.setCode(at, code)
    this.given.add(barcodeField(at))
  }
  async reSetCode(): Promise<void> {
    const [held] = this.codeList
    const stored = String(this.form.code ?? '').split(',')
    // it is printed on the goods, and no till would know it any more
    const isLost = held && stored.includes(held)
    if (isLost && !(await ask(`是否生成新条码，替换原条码${held}?`, { danger: true }))) return
    const reply = await reading('加载中', () => $http.get<string>('goods/goods/autoGenCode'))
    const code = contentOf(reply)
    if (code) this.giveCode(0, String(code))
    else tellFailure(reply, '操作失败')
  }

  checkValiData(code: string): boolean {
    return checkValiData(code, this.settings.goodsCodeValidRule)
  }
  /** Tests a barcode once the user has typed it. */
  async codeValiData(at: number): Promise<void> {
    const code = this.codeList[at]
    if (code && this.settings.goodsCodeValid && !this.checkValiData(code)) toastFailure('条码校验位错误')
  }

  /** The barcodes that are filled, each with its place in the form. */
  protected get codes(): { code: string; at: number }[] {
    return this.codeList.map((code, at) => ({ code, at })).filter(({ code }) => code !== '')
  }
  /** Whether a barcode stays, whatever it is. */
  keepsCode(_at: number): boolean {
    return false
  }
  /** Those that don't pass. A setting says whether they keep the record from being saved; else the user is asked. */
  private get wrongCodes(): { code: string; at: number }[] {
    const isWrong = ({ code, at }: { code: string; at: number }) => !this.keepsCode(at) && !this.checkValiData(code)
    return this.settings.goodsCodeValid ? this.codes.filter(isWrong) : []
  }
  private get wrongPlaces(): string {
    return this.wrongCodes.map(({ at }) => at + 1).join()
  }
  /** Whether a refusal names all of them by their places; else the first by itself, unless it is the first in the form. */
  protected readonly namesPlaces: boolean = false
  protected refusedCode(): Refusal | undefined {
    const [wrong] = this.settings.barcodeRuleValidationFailed ? this.wrongCodes : []
    if (!wrong) return undefined
    const name = wrong.at === this.codes[0]?.at ? '' : wrong.code
    return [`条码${this.namesPlaces ? this.wrongPlaces : name}校验失败`, barcodeField(wrong.at)]
  }
  protected async agreesToCodes(): Promise<boolean> {
    const { wrongPlaces } = this
    return !wrongPlaces || ask(`条码${wrongPlaces}校验失败,是否确认保存`, { title: '条码校验失败' })
  }

  // ---- prices ----

  /** Whether the prices can't be typed: then none follows another. */
  abstract get isChangePrice(): boolean
  /** How prices follow others until somebody enters them. */
  protected abstract get follows(): Follows
  protected withPrices(form: Form): Form {
    const { follows } = this
    // a price that he sees, and that would be the purchase price itself, tells him that one: it follows the retail price
    const tells = ([field, as, added]: Follows[number]) =>
      as === 'purchasePrice' && !added && !hidesPrice(kindOf(field))
    return withPrices(form, hidesPrice('PURCHASE_PRICE') ? follows.filter(one => !tells(one)) : follows)
  }
  /** The record as it will be saved: the form holds no price that only follows from another. */
  get priced(): Form {
    return this.isChangePrice ? this.form : this.withPrices({ ...this.form })
  }
  /** A price shows as it will be saved, unless it is being typed. */
  priceOf(field: PriceField): Numeric {
    return (this.typing === field ? this.form : this.priced)[field]
  }
}

type Row = FormRow<BarcodeEdit<Prices>>

export const barcodeField = (at: number): string => `code${at + 1}`

export const barcode = (at: number): Row => ({
  label: at > 0 ? `条码${at + 1}` : '条码',
  field: barcodeField(at),
  type: 'ipt',
  isCode: true,
  hint: '请输入条码',
  value: page => page.codeList[at],
  write: (page, code) => page.setCode(at, String(code)),
  left: page => page.codeValiData(at),
  buttons: [
    { icon: 'iconsaoma', label: '扫描条码', run: page => page.scanGoods(at) },
    at > 0
      ? { icon: 'iconshanchu', label: '删除条码', danger: true, run: page => page.deleteCode(at) }
      : { icon: 'icontiaoma', label: '生成条码', run: page => page.reSetCode() },
  ],
})

export const moreCodes: Row = {
  label: '新增条码',
  field: 'codeList',
  hint: '',
  value: () => '',
  shown: page => !page.show,
  pick: async page => page.addCode(),
}
