import { getToday } from '@/common/date-helper'
import { money, type Numeric, toNumber } from '@/common/number-format'
import { type GoodsLine, type LineOperation, NEW_LINE, READ_ONLY } from '@/common/voucher'
import SelectTimes from '@/components/SelectTimes.vue'
import { type Check, requireField } from '@/documents/editor/checks'
import { type BarButton, DocumentEditMixin } from '@/documents/editor/document-edit'
import { createDateHeaderRow, createReadOnlyRow, type HeaderRow, remarkRow } from '@/documents/editor/header-rows'
import { createOrganisationRow } from '@/documents/editor/organisation-rows'
import { purchaseFilters } from '@/documents/editor/purchase-edit'
import { yesNoOptions } from '@/forms/form-row'
import { openDialog } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { type LabelRecord, printLabels } from '@/printing/label-template'
import { purchaseSupplierOptions } from '@/select-model'
import { DiscountCodePopup } from './controlGood'
import PrintTemplate from './PrintTemplate.vue'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The last day of the discount. */
    expireAt?: string
    /** The times of day between which the discount applies, such as ["18:00", "21:30"]. */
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
    sellWay?: string | EnumValue
    state?: string | EnumValue
    /** Set if the store's scales printed the scanned barcode. Such a barcode belongs to one piece, with its own weight and price. */
    customBar?: unknown
    /** The price of a weighed piece, as encoded in its barcode. The weight of the piece is in `count`. */
    total?: Numeric
    /** The percentage of the price that the customer still pays: 85 means 15 % off. */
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
  override readonly saveAndApproveLabels = ['保存', '审核'] as const
  override readonly quantityWord = '折扣码'
  override readonly canPrint = true
  override readonly shouldReturnToHeader = true
  override readonly expiryField = 'expireAt'
  override readonly searchForm = {}

  readonly headerRows = [
    createOrganisationRow('所属机构'),
    createDateHeaderRow('到期日期', 'expireAt', { getValue: () => this.discountEndDate }),
    {
      label: '时间段',
      field: 'foundTime',
      otherChangedFields: ['startTime', 'endTime'],
      getValue: ({ form }) => form.foundTime?.join(' ~ '),
      placeholder: '请输入时间段',
      async openPicker({ form }) {
        const [start, end] = form.foundTime ?? []
        const hours = await openDialog(SelectTimes, { title: '时间段', start, end })
        return hours && { header: { foundTime: [hours.start, hours.end] } }
      },
    },
    createReadOnlyRow('折扣范围', 'targetTypeText', { must: true }),
    createReadOnlyRow('折扣类型', 'discountTypeText', { must: true }),
    {
      label: '是否重复',
      field: 'hasRepeat',
      getValue: ({ form }) => Boolean(form.hasRepeat),
      options: yesNoOptions,
    },
    remarkRow,
  ] satisfies HeaderRow[]
  readonly saveChecks: readonly Check[] = [
    { isValid: () => this.discountEndDate !== '', message: '请选择到期日期', field: 'expireAt' },
  ]
  readonly headerChecks: readonly Check[] = [requireField('merchantId', '请选择所属机构'), ...this.saveChecks]

  /** The last day of the discount. Until the user chooses one, a new discount ends on the day on which it is saved. */
  private get discountEndDate(): string {
    return this.form.expireAt || (this.selectId ? '' : getToday())
  }

  /** Sets the date and hours of a new discount, and adds header fields that the server doesn't send. */
  protected override initFormTable(): void {
    const { form } = this
    if (form.targetType) form.targetTypeText = discountRangeTexts[form.targetType] ?? ''
    if (form.discountType) form.discountTypeText = discountTypeTexts[form.discountType] ?? ''

    const isNew = !this.selectId
    if (isNew) {
      // the discount ends on the day on which it is saved, unless the user chooses another date
      form.expireAt = ''
      form.foundTime = ['00:00', '23:59']
    } else {
      form.foundTime = [form.startTime, form.endTime].filter((time): time is string => Boolean(time))
    }
  }
  protected override getExtraHeaderFields() {
    return { platform: 'XCX', expireAt: this.discountEndDate }
  }

  // ---- products ----

  protected override getProductLookupQuery(code: string) {
    return { ...super.getProductLookupQuery(code), code, noState: 'DISABLED,STOPSALE', withWeightCode: 1 }
  }
  override getProductPickerFilters() {
    const { noState, ...otherFilters } = purchaseFilters
    return { ...super.getProductPickerFilters(), noState, bigType: '0', ...otherFilters }
  }
  override getProductPickerProps() {
    return { supplierType: purchaseSupplierOptions.types, errorSupplier: purchaseSupplierOptions.errorState }
  }
  /** Lines need no location, because the discount applies wherever the product is stored. */
  override readonly hasLocations = false
  control(operation: LineOperation) {
    return new DiscountCodePopup(this, operation)
  }
  protected override readonly getLineQuantity = ({ discountCount }: GoodsLine) => toNumber(discountCount)
  /** Returns `NEW_LINE` for a piece that was weighed on the store's scales, because each of these pieces has its own weight. */
  protected override findExistingLine(goods: GoodsLine): number {
    return goods.customBar ? NEW_LINE : super.findExistingLine(goods)
  }

  override getColumnTexts({ discountRate, discountCount }: GoodsLine) {
    return { middle: `${money(discountRate)}%`, right: String(toNumber(discountCount)) }
  }
  override getProductDetails({ no = '', goodsSpec = '', code, unit = '' }: GoodsLine) {
    return [no, goodsSpec, code || '无条码', unit].filter(Boolean)
  }
  override getUnitText(_line: GoodsLine) {
    return ''
  }
  override readonly totalLabels = [] as const

  // ---- printing the discount codes ----

  /** Adds a print button to read-only documents. It becomes the main button of an approved document without other actions. */
  override getFooterButtons(): BarButton[] {
    const actionButtons = this.getActionButtons()
    const canPrint = this.state === READ_ONLY && Boolean(this.form.no)
    if (!canPrint) return [this.backButton, ...actionButtons]

    const isApproved = this.isClosed(this.form)
    const isMain = isApproved && actionButtons.length === 0
    return [this.backButton, { text: '打印', isMain, run: () => this.toPrint() }, ...actionButtons]
  }

  /** Loads the document again after a server task has approved it, because the task's result doesn't contain the discount codes. */
  protected override async auditClose(...args: Parameters<DocumentEditMixin['auditClose']>): Promise<boolean> {
    const hasSucceeded = await super.auditClose(...args)
    if (!hasSucceeded || !this.isClosed(this.form)) return hasSucceeded
    return this.init('saved')
  }

  /** Lets the user choose a label template, and prints a label for each discount code. */
  async toPrint(): Promise<void> {
    const { expireAt } = this.form
    const labels: LabelRecord[] = []
    for (const line of this.tableData) {
      for (const { discountCode } of line.codeItems ?? []) {
        labels.push({ fields: { ...line, expireAt }, barcode: discountCode })
      }
    }
    if (labels.length === 0) {
      toast('暂无数据')
      return
    }

    const template = await openDialog(PrintTemplate, {})
    if (template) await printLabels(template, labels)
  }
}
