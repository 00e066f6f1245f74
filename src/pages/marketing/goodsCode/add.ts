import { today } from '@/common/date-helper'
import { money, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation, VoucherLoadReply } from '@/common/voucher'
import SelectTimes from '@/components/SelectTimes.vue'
import { type BarButton, type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { date, type HeaderRow, readOnlyRow, remark } from '@/documents/editor/header-rows'
import { organisation } from '@/documents/editor/place-rows'
import { yesNoOptions } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { printLabels } from '@/printing/label-template'
import { purchaseSuppliers } from '@/select-model'
import { DiscountCodePopup } from './controlGood'
import PrintTemplate from './PrintTemplate.vue'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The last day of the discount. */
    expireAt?: string
    /** The hours of the day in which the discount applies: start and end. */
    foundTime?: string[]
    startTime?: string
    endTime?: string
    targetType?: string
    targetTypeText?: string
    discountType?: string
    discountTypeText?: string
    hasRepeat?: boolean
  }
  interface GoodsLine {
    sellWay?: string | Enumerated
    state?: string | Enumerated
    /** Set if the product was found by a label from the scales. Such a label is for a single piece. */
    customBar?: unknown
    total?: Numeric
    /** The percentage of the price that the customer still pays. */
    discountRate?: Numeric
    /** The number of pieces that get a discount code. */
    discountCount?: Numeric
    codeItems?: { discountCode?: string }[]
  }
}

const discountRangeTexts: Record<string, string> = { GOODS: '商品', CATEGORY: '类别' }
const discountTypeTexts: Record<string, string> = { PRICE: '单价', DISCOUNT: '折扣' }

/**
 * Editor for temporary discounts, for example on products near their expiry date. Each piece gets its own discount code, printed on a
 * label.
 */
export default class GoodsCode extends DocumentEditMixin {
  override readonly titleList = ['商品', '折扣率', '折扣码数量'] as const
  override readonly buttonLabels = ['保存', '审核'] as const
  override readonly quantityWord = '折扣码'
  override readonly canPrint = true
  override readonly shouldReturnToHeader = true
  override readonly expiryField = 'expireAt'
  override readonly searchForm = {}

  readonly headerRows = [
    organisation('所属机构'),
    date('到期日期', 'expireAt', { value: () => this.lastDiscountDay }),
    {
      label: '时间段',
      field: 'foundTime',
      beside: ['startTime', 'endTime'],
      value: ({ form }) => form.foundTime?.join(' ~ '),
      hint: '请输入时间段',
      async openPicker({ form }) {
        const [start, end] = form.foundTime ?? []
        const hours = await open(SelectTimes, { title: '时间段', start, end })
        return hours && { header: { foundTime: [hours.start, hours.end] } }
      },
    },
    readOnlyRow('折扣范围', 'targetTypeText', { must: true }),
    readOnlyRow('折扣类型', 'discountTypeText', { must: true }),
    {
      label: '是否重复',
      field: 'hasRepeat',
      value: ({ form }) => Boolean(form.hasRepeat),
      options: yesNoOptions,
    },
    remark,
  ] satisfies HeaderRow[]
  readonly saveChecks: readonly Check[] = [[() => this.lastDiscountDay !== '', '请选择到期日期', 'expireAt']]
  readonly nextChecks: readonly Check[] = [['merchantId', '请选择所属机构'], ...this.saveChecks]

  /** The last day of the discount. Until the user chooses one, a new discount ends on the day on which it is saved. */
  private get lastDiscountDay(): string {
    return this.form.expireAt || (this.selectId ? '' : today())
  }

  protected override initFormTable(_content: VoucherLoadReply): void {
    const { form } = this
    if (form.targetType) form.targetTypeText = discountRangeTexts[form.targetType] ?? ''
    if (form.discountType) form.discountTypeText = discountTypeTexts[form.discountType] ?? ''
    if (this.selectId) form.foundTime = [form.startTime, form.endTime].flatMap(time => time || [])
    else Object.assign(form, { expireAt: '', foundTime: ['00:00', '23:59'] })
  }
  protected override getExtraFields() {
    return { platform: 'XCX', expireAt: this.lastDiscountDay }
  }

  // ---- products ----

  protected override getLookupQuery(code: string) {
    return { ...super.getLookupQuery(code), code, noState: 'DISABLED,STOPSALE', withWeightCode: 1 }
  }
  override getPickerScope() {
    return {
      ...super.getPickerScope(),
      noState: 'DISABLED,STOPSALE,STOPBUY',
      bigType: '0',
      returnStock: true,
      returnSupplier: true,
      hasManageStock: true,
    }
  }
  override getPickerProps() {
    return { supplierType: purchaseSuppliers.types, errorSupplier: purchaseSuppliers.errorState }
  }
  /** The discount doesn't depend on a product's location in the warehouse. */
  override readonly hasLocations = false
  control(operation: LineOperation) {
    return new DiscountCodePopup(this, operation)
  }
  protected override readonly getLineQuantity = ({ discountCount }: GoodsLine) => toNumber(discountCount)
  /** Adds a new line for each piece with a label from the scales, because each has its own weight. */
  protected override findExistingLine(goods: GoodsLine): number {
    return goods.customBar ? -1 : super.findExistingLine(goods)
  }

  override getLineValues({ discountRate, discountCount }: GoodsLine) {
    return ['', `${money(discountRate)}%`, String(toNumber(discountCount))] as const
  }
  override getProductIds({ no = '', goodsSpec = '', code, unit = '' }: GoodsLine) {
    return [no, goodsSpec, code || '无条码', unit].filter(Boolean)
  }
  override getUnitText(_line: GoodsLine) {
    return ''
  }
  override readonly totalLabels = [] as const

  // ---- codes ----

  override getBarButtons(): BarButton[] {
    const bar = super.getBarButtons()
    if (this.state !== '3') return bar
    const others = bar.slice(1)
    const print = { text: '打印', main: others.length === 0 && this.isClosed(this.form), run: () => this.toPrint() }
    return [this.backButton, ...(this.form.no ? [print] : []), ...others]
  }

  /** Loads the document again after the approval, because only a load returns the discount codes. */
  protected override async auditClose(...ended: Parameters<DocumentEditMixin['auditClose']>): Promise<boolean> {
    const carriedOn = await super.auditClose(...ended)
    return carriedOn && this.isClosed(this.form) ? this.init('saved') : carriedOn
  }

  /** Prints a label for each code, in a layout that the user chooses. */
  async toPrint(): Promise<void> {
    const { expireAt } = this.form
    const labels = this.tableData.flatMap(line =>
      (line.codeItems ?? []).map(({ discountCode }) => ({ fields: { ...line, expireAt }, symbol: discountCode })),
    )
    if (labels.length === 0) {
      toast('暂无数据')
      return
    }
    const template = await open(PrintTemplate, {})
    if (template) await printLabels(template, labels)
  }
}
