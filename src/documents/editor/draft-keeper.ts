import type { CostEntry, GoodsLine, VoucherHeader } from '@/common/voucher'
import { withoutSecrets } from '@/forms/form-row'
import { WorkKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { DocumentEditMixin } from './document-edit'

/** What is kept of a document besides its lines. */
interface Head {
  form: VoucherHeader
  costList?: CostEntry[]
  supPriceSetting?: unknown
  /** What the document on the server was like when the work began. */
  base: string
  /** The user has left while the server was still saving it. */
  saving: boolean
}

/** Keeps what is entered in a document's editor. */
export class DraftKeeper extends WorkKeeper<DocumentEditMixin, Head> {
  constructor(page: DocumentEditMixin, screen: Screen) {
    super(page, screen, page.keptAt ?? screen.path)
  }

  protected get entered() {
    const { form, settingForm, base } = this.page
    return [form, settingForm.costList, base]
  }
  protected override get lines() {
    return this.page.tableData
  }
  protected get name() {
    return this.page.known
  }

  protected work(): Head {
    const { form, headerRows, settingForm, base, task } = this.page
    const { costList, supPriceSetting } = settingForm
    return { form: withoutSecrets(form, headerRows), costList, supPriceSetting, base, saving: Boolean(task) }
  }

  protected override get fate() {
    return `单据${this.page.loading === 'failed' ? '无法打开' : this.page.mark[0]}`
  }
  protected showKept({ form }: Head, lines: GoodsLine[]): void {
    this.page.showKept(form, lines)
  }

  protected clash({ base, saving }: Head): string | undefined {
    const { selectId, base: now } = this.page
    if (!selectId || base === now) return undefined
    if (!base) return '单据可能已被他人修改'
    return saving ? '单据在上次保存后有变动' : '单据已被他人修改'
  }

  protected takeUp(
    { form, costList, supPriceSetting, unconfirmed }: Head & { unconfirmed: boolean },
    lines: GoodsLine[],
  ) {
    const { page } = this
    Object.assign(page.settingForm, costList && { costList }, supPriceSetting !== undefined && { supPriceSetting })
    page.takeUp(form, lines, unconfirmed)
  }
}
