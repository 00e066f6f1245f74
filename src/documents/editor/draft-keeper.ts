import type { CostEntry, GoodsLine, VoucherHeader } from '@/common/voucher'
import { removePasswords } from '@/forms/form-row'
import { BaseDraftKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { DocumentEditMixin } from './document-edit'
import { DOCUMENT_CHANGED } from './server-copy'

/** What a draft contains of a document besides the lines. */
interface DraftHeader {
  form: VoucherHeader
  costList?: CostEntry[]
  supPriceSetting?: unknown
  /** The checksums of the server's version on which the draft is based. */
  base: string
  /** Missing in drafts of earlier releases. As the user may have chosen the date of a new document then, it stays as it is. */
  datedOn?: string
}

/** Stores the unsaved changes in a document's editor as a draft, and restores them. */
export class DraftKeeper extends BaseDraftKeeper<DocumentEditMixin, DraftHeader> {
  constructor(page: DocumentEditMixin, screen: Screen) {
    super(page, screen, page.draftAddress ?? screen.path)
  }

  protected get enteredValues() {
    const { form, settingForm, serverCopy, datedOn } = this.page
    return [form, settingForm.costList, settingForm.supPriceSetting, serverCopy.checksums, datedOn]
  }
  protected override get lines() {
    return this.page.tableData
  }
  /** The name of the draft in the list. Drafts of new documents are told apart by their title, supplier, customer or store. */
  protected get draftName() {
    const { title, supplierName, customerName, merchantName } = this.page.form
    const whose = title || supplierName || customerName || merchantName
    return this.page.draftName || (whose && `新单据 ${whose}`)
  }

  protected getContent(): DraftHeader {
    const { form, headerRows, settingForm, serverCopy, datedOn } = this.page
    const { costList, supPriceSetting } = settingForm
    return { form: removePasswords(form, headerRows), costList, supPriceSetting, base: serverCopy.checksums, datedOn }
  }

  protected showReadOnlyDraft({ form }: DraftHeader, lines: GoodsLine[]): Promise<void> {
    return this.page.showReadOnlyDraft(form, lines)
  }

  protected findConflict({ base }: DraftHeader): string | undefined {
    const { selectId, serverCopy } = this.page
    return selectId && base && !serverCopy.hasSameChecksums(base) ? DOCUMENT_CHANGED : undefined
  }

  protected restoreContent(
    { form, costList, supPriceSetting, datedOn, unconfirmed }: DraftHeader & { unconfirmed: boolean },
    lines: GoodsLine[],
  ) {
    const { page } = this
    Object.assign(page.settingForm, costList && { costList }, supPriceSetting !== undefined && { supPriceSetting })
    if (!datedOn) page.datedOn = ''
    page.restoreDraft(form, lines, unconfirmed)
  }
}
