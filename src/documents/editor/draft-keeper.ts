import type { CostEntry, GoodsLine, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { BaseDraftKeeper } from '@/forms/base-draft-keeper'
import { removePasswords } from '@/forms/form-row'
import type { Screen } from '@/platform/navigation'
import type { DocumentEditMixin } from './document-edit'
import { DOCUMENT_CHANGED } from './server-copy'

/** The content of a document's draft, except the lines. */
interface DraftHeader {
  form: VoucherHeader
  costList?: CostEntry[]
  /** The price that new lines start with. */
  supPriceSetting?: VoucherSettings['supPriceSetting']
  /** The checksums of the server's version on which the user's changes are based. */
  base: string
  /**
   * The day on which the document got its default date, or an empty string if the user has chosen the date. Drafts from earlier releases
   * lack this field. When they are restored, their date isn't updated, because the user may have chosen it.
   */
  datedOn?: string
}

/** Keeps the unsaved changes of a document as a draft on the phone, and restores them. */
export class DraftKeeper extends BaseDraftKeeper<DocumentEditMixin, DraftHeader> {
  constructor(editor: DocumentEditMixin, screen: Screen) {
    super(editor, screen, editor.draftAddress ?? screen.path)
  }

  protected get enteredValues() {
    const { form, settingForm, serverCopy, defaultDateSetOn } = this.editor
    return [form, settingForm.costList, settingForm.supPriceSetting, serverCopy.checksums, defaultDateSetOn]
  }
  protected override get lines() {
    return this.editor.tableData
  }
  /** The name of the draft in the list: usually the document's number or, in a new document, its title, supplier, customer or store. */
  protected get draftName() {
    const { title, supplierName, customerName, merchantName } = this.editor.form
    const subject = title || supplierName || customerName || merchantName
    return this.editor.draftName || (subject && `新单据 ${subject}`)
  }

  /** Returns what the draft contains besides the lines. */
  protected getDraftContent(): DraftHeader {
    const { form, headerRows, settingForm, serverCopy, defaultDateSetOn } = this.editor
    const { costList, supPriceSetting } = settingForm
    return {
      form: removePasswords(form, headerRows),
      costList,
      supPriceSetting,
      // the server's version on which the changes are based
      base: serverCopy.checksums,
      // empty if the user has chosen the date
      datedOn: defaultDateSetOn,
    }
  }

  protected showReadOnlyDraft({ form }: DraftHeader, lines: GoodsLine[]): Promise<void> {
    return this.editor.showDraftAsReadOnly(form, lines)
  }

  protected findConflict({ base: checksums }: DraftHeader): string | undefined {
    const { selectId, serverCopy } = this.editor
    const hasChanged = selectId && checksums && !serverCopy.hasSameChecksums(checksums)
    return hasChanged ? DOCUMENT_CHANGED : undefined
  }

  /** Puts the content of a draft into the editor. */
  protected restoreContent(draft: DraftHeader & { unconfirmed: boolean }, lines: GoodsLine[]) {
    const { editor } = this
    const { settingForm } = editor
    if (draft.costList) settingForm.costList = draft.costList
    if (draft.supPriceSetting !== undefined) settingForm.supPriceSetting = draft.supPriceSetting

    // `restoreDraft` updates a default date to today, but a date that the user has chosen must stay
    const hasChosenDate = !draft.datedOn
    if (hasChosenDate) editor.keepChosenDate()
    editor.restoreDraft(draft.form, lines, draft.unconfirmed)
  }
}
