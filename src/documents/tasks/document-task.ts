import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { type BarButton, DocumentEditMixin, type MenuEntry } from '@/documents/editor/document-edit'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { ASK_TO_LEAVE } from '@/forms/edit'
import { ask } from '@/platform/dialogs'
import type { Card, Head, Task } from './task'

/**
 * A task whose rows are the lines of a document: they are put right one by one and saved together, so what no save has
 * taken yet is kept as in any editor. The header is the server's alone.
 */
export abstract class DocumentTask extends DocumentEditMixin implements Task<GoodsLine> {
  override hasEntry = false
  override readonly headerRows = []
  override readonly nextChecks = []
  override readonly saveChecks = []

  abstract readonly head: Head
  abstract readonly figureLines: number
  abstract card(line: GoodsLine): Card
  abstract find(code: string): boolean

  search = ''
  readonly hint: string = '请输入商品简码搜索'
  get rows(): readonly GoodsLine[] {
    return this.tableData
  }
  override get totals() {
    return [{ label: '数量合计', text: String(this.tableData.length) }]
  }
  /** Opens a line that was tapped, or that a scanned code has led to. */
  async operate(item: GoodsLine, isScanned = false): Promise<void> {
    const index = this.tableData.indexOf(item)
    // one that is no longer there would come back as a new line
    if (index < 0) return
    await this.operateGoods({ item, type: 'edit', index, again: isScanned && !this.waits(item) })
  }

  // ---- saving and leaving ----

  protected override async confirmSave(): Promise<boolean> {
    return ask('是否确认保存?')
  }
  /** Sends what no save has taken yet ahead of a further step, which has been agreed to. True when it lies saved as it is shown. */
  protected async saveRest(): Promise<boolean> {
    return (await this.lookFirst()) && (!this.unsaved || this.save(this.compose()))
  }
  /** Whatever is saved was there before. */
  protected override isNamed() {
    return true
  }
  override menu(): MenuEntry[] {
    return []
  }
  override bar(): BarButton[] {
    if (this.state === '3') return []
    return [{ text: '保存', main: true, off: !this.unsaved, run: () => this.saveOrder('NOAUDIT') }]
  }
  protected override leaveQuestion(): string | undefined {
    return this.unsaved ? ASK_TO_LEAVE : undefined
  }
  override goBack() {
    return this.toList()
  }

  // ---- unsaved work ----

  keepWork() {
    new DraftKeeper(this, this.screen)
  }
  override takeUp(_: VoucherHeader, lines: readonly GoodsLine[], unconfirmed: boolean) {
    super.takeUp(this.form, lines, unconfirmed)
    this.hasEntry = false
  }
  override showKept(form: VoucherHeader, lines: readonly GoodsLine[]) {
    return super.showKept({ ...form, ...this.form }, lines)
  }
}
