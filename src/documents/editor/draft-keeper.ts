import type { CostEntry, GoodsLine, VoucherHeader } from '@/common/voucher'
import { withoutSecrets } from '@/forms/form-row'
import { WorkKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { DocumentEditMixin } from './document-edit'
import { CHANGED } from './server-copy'

/** What is kept of a document besides its lines. */
interface Head {
  form: VoucherHeader
  costList?: CostEntry[]
  supPriceSetting?: unknown
  /** What the document on the server was like when the work began. */
  base: string
  /** Earlier versions of the app haven't kept whether a new one's day was chosen: it stays. */
  datedOn?: string
}

/** Keeps what is entered in a document's editor. */
export class DraftKeeper extends WorkKeeper<DocumentEditMixin, Head> {
  constructor(page: DocumentEditMixin, screen: Screen) {
    super(page, screen, page.keptAt ?? screen.path)
  }

  protected get entered() {
    const { form, settingForm, serverCopy, datedOn } = this.page
    return [form, settingForm.costList, settingForm.supPriceSetting, serverCopy.base, datedOn]
  }
  protected override get lines() {
    return this.page.tableData
  }
  /** Several new documents are told apart by whom, or what, they are for. */
  protected get name() {
    const { title, supplierName, customerName, merchantName } = this.page.form
    const whose = title || supplierName || customerName || merchantName
    return this.page.known || (whose && `新单据 ${whose}`)
  }

  protected work(): Head {
    const { form, headerRows, settingForm, serverCopy, datedOn } = this.page
    const { costList, supPriceSetting } = settingForm
    return { form: withoutSecrets(form, headerRows), costList, supPriceSetting, base: serverCopy.base, datedOn }
  }

  protected showKept({ form }: Head, lines: GoodsLine[]): Promise<void> {
    return this.page.showKept(form, lines)
  }

  protected clash({ base }: Head): string | undefined {
    const { selectId, serverCopy } = this.page
    return selectId && base && !serverCopy.isLike(base) ? CHANGED : undefined
  }

  protected takeUp(
    { form, costList, supPriceSetting, datedOn, unconfirmed }: Head & { unconfirmed: boolean },
    lines: GoodsLine[],
  ) {
    const { page } = this
    Object.assign(page.settingForm, costList && { costList }, supPriceSetting !== undefined && { supPriceSetting })
    if (!datedOn) page.datedOn = ''
    page.takeUp(form, lines, unconfirmed)
  }
}
