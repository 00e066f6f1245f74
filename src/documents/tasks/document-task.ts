import { type GoodsLine, READ_ONLY, SAVE, type VoucherHeader } from '@/common/voucher'
import { type BarButton, DocumentEditMixin, type MenuEntry } from '@/documents/editor/document-edit'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { LEAVE_QUESTION } from '@/forms/edit'
import { ask } from '@/platform/dialogs'
import type { RowDescription, Task, TaskHeader } from './task'

/**
 * A task whose rows are the lines of a document. The user edits the lines one by one and saves them together, so unsaved changes
 * are stored as a draft, as in any editor. The user can't edit the header, so it always comes from the server.
 */
export abstract class DocumentTask extends DocumentEditMixin implements Task<GoodsLine> {
  override hasEntry = false
  override readonly headerRows = []
  override readonly headerChecks = []
  override readonly saveChecks = []

  abstract readonly header: TaskHeader
  abstract readonly textLinesPerRow: number
  abstract describeRow(line: GoodsLine): RowDescription
  abstract handleCode(code: string): boolean

  search = ''
  readonly searchHint: string = '请输入商品简码搜索'
  get rows(): readonly GoodsLine[] {
    return this.tableData
  }
  override get totals() {
    return [{ label: '数量合计', text: String(this.tableData.length) }]
  }
  /** Opens a line that the user has tapped or scanned. */
  async openOrCompleteRow(item: GoodsLine, isScanned = false): Promise<void> {
    const index = this.tableData.indexOf(item)
    // a line that no longer exists would be added as a new one
    if (index < 0) return
    await this.operateGoods({ item, type: 'edit', index, isRescan: isScanned && !this.isMissingQuantity(item) })
  }

  // ---- saving and leaving ----

  protected override async confirmSaveOrApproval(): Promise<boolean> {
    return ask('是否确认保存?')
  }
  /** Saves unsaved changes before the task is reported as finished. Returns whether the server now has the same version as the screen. */
  protected async saveUnsavedChanges(): Promise<boolean> {
    const canContinue = await this.ensureNoUnseenChangesByColleagues()
    if (!canContinue) return false
    return this.hasUnsavedChanges ? this.saveDocument(this.createSaveBody()) : true
  }
  /** Usually, the document's id in the response confirms a save. A task's document already exists on the server, so no id is needed. */
  protected override isSaveConfirmedByServer() {
    return true
  }
  override getMenuEntries(): MenuEntry[] {
    return []
  }
  override getFooterButtons(): BarButton[] {
    if (this.state === READ_ONLY) return []
    return [{ text: '保存', isMain: true, isDisabled: !this.hasUnsavedChanges, run: () => this.saveOrder(SAVE) }]
  }
  protected override getLeaveQuestion(): string | undefined {
    return this.hasUnsavedChanges ? LEAVE_QUESTION : undefined
  }
  override goBack() {
    return this.toList()
  }

  // ---- drafts ----

  startSavingDrafts() {
    new DraftKeeper(this, this.screen)
  }
  override restoreDraft(_: VoucherHeader, lines: readonly GoodsLine[], unconfirmed: boolean) {
    super.restoreDraft(this.form, lines, unconfirmed)
    this.isHeaderShown = false
  }
  override showDraftAsReadOnly(draft: VoucherHeader, lines: readonly GoodsLine[], reason?: string) {
    return super.showDraftAsReadOnly({ ...draft, ...this.form }, lines, reason)
  }
}
