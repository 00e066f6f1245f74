import type { CostEntry, GoodsLine, VoucherHeader } from '@/common/voucher'
import { withoutSecrets } from '@/forms/form-row'
import { WorkKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { DocumentEditMixin } from './document-edit'
import { areStored, clashText, isAlike } from './server-copy'

/** What is kept of a document besides its lines. */
interface Head {
  form: VoucherHeader
  costList?: CostEntry[]
  supPriceSetting?: unknown
  /** What the document on the server was like when the work began. */
  base: string
  /** The user has left before he knew what became of a save. */
  saving: boolean
}

/** Keeps what is entered in a document's editor. */
export class DraftKeeper extends WorkKeeper<DocumentEditMixin, Head> {
  constructor(page: DocumentEditMixin, screen: Screen) {
    super(page, screen, page.keptAt ?? screen.path)
  }

  protected get entered() {
    const { form, settingForm, serverCopy } = this.page
    return [form, settingForm.costList, serverCopy.base, serverCopy.saving]
  }
  protected override get lines() {
    return this.page.tableData
  }
  protected get name() {
    return this.page.known
  }

  protected work(): Head {
    const { form, headerRows, settingForm, serverCopy } = this.page
    const { base, saving } = serverCopy
    const { costList, supPriceSetting } = settingForm
    return { form: withoutSecrets(form, headerRows), costList, supPriceSetting, base, saving }
  }

  protected override get fate() {
    return `单据${this.page.loading === 'failed' ? '无法打开' : this.page.mark[0]}`
  }
  protected showKept({ form }: Head, lines: GoodsLine[]): void {
    this.page.showKept(form, lines)
  }

  protected clash({ form, costList, base, saving }: Head, lines: GoodsLine[]): string | undefined {
    const { selectId, serverCopy, form: told, settingForm, headerRows, tableData, setsPrices } = this.page
    if (!selectId || base === serverCopy.base) return undefined
    // what is spent lies with the settings until a save sends it
    const entered: VoucherHeader = { ...form, costDetails: costList }
    const stored: VoucherHeader = { ...told, costDetails: settingForm.costList }
    // his own save may have arrived after he had left; a row may show a part of its field only
    const fields = headerRows.map(({ field }) => field.split('.')[0] as keyof VoucherHeader)
    const isStored = saving && fields.every(field => isAlike(entered[field], stored[field]))
    if (isStored && areStored(lines, tableData, setsPrices)) return undefined
    return clashText({ base, saving })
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
