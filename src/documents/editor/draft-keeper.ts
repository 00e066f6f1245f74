import type { CostEntry, GoodsLine, VoucherHeader } from '@/common/voucher'
import { withoutSecrets } from '@/forms/form-row'
import { WorkKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { DocumentEditMixin } from './document-edit'
import { CHANGED } from './server-copy'

/** What a draft contains of a document besides the lines. */
interface Head {
  form: VoucherHeader
  costList?: CostEntry[]
  supPriceSetting?: unknown
  /** The checksums of the server's version on which the draft is based. */
  base: string
  /** Missing in drafts of earlier releases. As the user may have chosen the date of a new document then, it stays as it is. */
  datedOn?: string
}

/** Stores the unsaved changes in a document's editor as a draft, and restores them. */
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
  /** The name of the draft in the list. Drafts of new documents are told apart by their title, supplier, customer or store. */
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
