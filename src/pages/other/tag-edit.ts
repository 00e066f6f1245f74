import type { Numeric } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { handler, handlerFields, oneOf, remark, text } from '@/documents/editor/header-rows'
import { organisation } from '@/documents/editor/place-rows'
import { LinePopup } from '@/documents/goods/line-popup'
import type { Option } from '@/select-model'
import { priceTypes } from './price-types'

const papers: readonly Option[] = ['A4', 'A5', '其他'].map(text => ({ text }))

const title = text('单据标题', 'title', { must: true })
const place = organisation('组织机构', { clears: handlerFields })
const printed = [
  oneOf('价格类型', priceTypes, { text: 'priceText', value: 'priceType' }),
  oneOf('纸张类型', papers, { text: 'paperSize' }),
  remark,
]

declare module '@/common/voucher' {
  interface VoucherHeader {
    priceType?: string
    priceText?: string
    paperSize?: string
  }
  interface GoodsLine {
    brandName?: string
    barCount?: Numeric
    retailPrice?: Numeric
    specialPrice?: Numeric
    limitCount?: Numeric
    vipLimitCount?: Numeric
  }
}

/** Base class of the line popups in price tag documents. */
export abstract class TagPopup extends LinePopup {
  readonly title = '设定打印数量'
  override readonly emptyIsNone = false
}

/** Base class of the editors for price tag documents, which list the products that need tags or posters. */
export abstract class TagDocument extends DocumentEditMixin {
  readonly headerRows = this.placeFirst ? [title, place, handler(), ...printed] : [title, handler(), place, ...printed]
  protected get placeFirst(): boolean {
    return true
  }
  readonly nextChecks: readonly Check[] = [
    ['title', '请填写单据标题'],
    ['merchantId', '请选择组织机构'],
    ['purchaseId', '请选择经手人'],
  ]
  readonly saveChecks = []
  override readonly buttons = ['保存', '审核'] as const

  /** Everyone who can edit the document can approve it, because there is no separate permission for approving. */
  override may(action: string): boolean {
    return action === this.approves || super.may(action)
  }

  override readonly leavesToHeader = true

  protected override initFormTable(): void {
    const { form } = this
    form.priceText = priceTypes.find(({ value }) => value === String(form.priceType))?.text ?? form.priceText
  }

  /** The lines need no location, because a tag doesn't show one. */
  override readonly hasLocations = false
  protected override lookup(code: string) {
    return { code, orgId: this.form.merchantId, 'page.pn': 1, 'page.size': 10 }
  }

  /** The first part of the text for a missing value, as in "无条码" (no barcode). */
  protected readonly lacks: string = '无'
  override lineIds({ no = '', code, goodsSpec, unit = '', brandName }: GoodsLine) {
    const { lacks } = this
    return [`（${no}）`, code || `${lacks}条码`, `${goodsSpec || `${lacks}规格`}/${unit}/${brandName || '-'}`]
  }
  override lineUnit(_line: GoodsLine) {
    return ''
  }
}
