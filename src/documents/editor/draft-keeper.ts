import { watch } from 'vue'
import { DateHelper } from '@/common/date-helper'
import type { CostEntry, GoodsLine, VoucherHeader } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { currentOwner, dropDraft, listDraft } from '@/forms/drafts'
import { withoutSecrets } from '@/forms/form-row'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import type { Screen } from '@/platform/navigation'
import { toast } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'

/** What a draft holds besides its lines. */
interface Head {
  form: VoucherHeader
  costList?: CostEntry[]
  supPriceSetting?: unknown
  unconfirmed: boolean
  /** The keys of the lines, in their order. */
  order: number[]
  /** What the document on the server was like when the work began. */
  base: string
  /** The user has left while the server was still saving it. */
  saving: boolean
}

/** The change that is to be kept is drawn first. */
const DRAWN = 50

/** So many lines are written at once: a long document must not hold the user up. */
const SLICE = 250

let refused = false

/**
 * Keeps what the user has entered in an editor and not saved, from the first change until a save has succeeded or he has
 * agreed to drop it. Each line is a record of its own, and a changed line is a new object: one change writes one line.
 */
export class DraftKeeper {
  private id: string = crypto.randomUUID?.() ?? `${Date.now()}-${Math.random()}`
  private readonly owner = currentOwner()
  private readonly serials = new Map<GoodsLine, number>()
  private next = 0
  private base = ''
  private kept = false
  private due = false
  private work: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly page: DocumentEditMixin,
    private readonly screen: Screen,
  ) {
    let resumes = screen.query.draft
    const stops = [
      watch(
        () => page.loading,
        loading => {
          if (loading === 'done') this.base = fingerprint(page)
        },
      ),
      watch(
        // a task that is still running may change the document once more
        () => (page.task ? 'running' : page.loading),
        loading => {
          const gone = loading === 'failed' && page.refused && page.selectId !== ''
          if (!resumes || (loading !== 'done' && !gone)) return
          void this.resume(resumes)
          resumes = undefined
        },
      ),
      watch(
        () => page.unsaved,
        unsaved => {
          // a save that isn't followed by a load has made a document that is known to nobody here
          if (!unsaved) this.base = ''
        },
        { flush: 'sync' },
      ),
      watch([() => page.tableData, () => page.settingForm.costList, () => page.unconfirmed], () => this.keep()),
      watch([() => page.form, () => page.unsaved], () => this.keep(), { deep: true }),
    ]
    screen.onLeave.add(() => {
      for (const stop of stops) stop()
      // the list shows again at once
      if (this.kept && !page.unsaved) void dropDraft(this.id)
      this.keep()
    })
  }

  /** Brings the kept texts up to what is on the screen. Changes that come while others are written go together. */
  private keep(): void {
    if (this.due || (!this.kept && !this.page.unsaved)) return
    this.due = true
    this.work = this.work.then(async () => {
      await new Promise(resolve => setTimeout(resolve, DRAWN))
      this.due = false
      await (this.page.unsaved ? this.write() : this.drop()).catch(() => {
        // lines that may not have arrived go once more with the next change
        this.serials.clear()
        if (!refused) toast('本机存储不可用，未保存的内容无法保留', 3000)
        refused = true
      })
    })
  }

  private async drop(): Promise<void> {
    this.kept = false
    this.serials.clear()
    await dropDraft(this.id)
  }

  private async write(): Promise<void> {
    this.kept = true
    const { page, id, serials } = this
    const { tableData: lines, settingForm, unconfirmed, selectId } = page
    const form = withoutSecrets(page.form, page.headerRows)
    const fresh: [string, GoodsLine][] = []
    const order = lines.map(line => {
      const known = serials.get(line)
      if (known !== undefined) return known
      serials.set(line, this.next)
      fresh.push([`${id}/${this.next}`, line])
      return this.next++
    })
    const head = { form, costList: settingForm.costList, supPriceSetting: settingForm.supPriceSetting, unconfirmed }
    const text = JSON.stringify({ ...head, order, base: this.base, saving: Boolean(page.task) } satisfies Head)
    const at = new DateHelper().format('YYYY-MM-DD HH:mm')

    for (let from = 0; from < fresh.length; from += SLICE) {
      await keptTexts.write(fresh.slice(from, from + SLICE).map(([key, line]) => [key, JSON.stringify(line)]))
    }
    await keptTexts.write([[`${id}/`, text]], this.forget(lines))
    const { owner, screen } = this
    const path = page.keptAt ?? screen.path
    listDraft({ id, owner, path, documentId: selectId, no: form.no ?? '', at, lines: lines.length, unconfirmed })
  }

  /** The keys of lines that are no longer there. */
  private forget(lines: readonly GoodsLine[]): string[] {
    if (this.serials.size === lines.length) return []
    const there = new Set(lines)
    const gone = [...this.serials].filter(([line]) => !there.has(line))
    for (const [line] of gone) this.serials.delete(line)
    return gone.map(([, serial]) => `${this.id}/${serial}`)
  }

  /** Goes on with unsaved work, once the document as it is now has been loaded. */
  private async resume(id: string): Promise<void> {
    const { page } = this
    const stored = await keptTexts.read(`${id}/`).catch(() => new Map<string, string>())
    const head = parseJson<Head>(stored.get(`${id}/`))
    if (!head) {
      toast('未保存的内容已不在本机')
      return
    }
    const found = head.order.map(serial => parseJson<GoodsLine>(stored.get(`${id}/${serial}`)))
    const lines = found.filter(line => line !== undefined)
    const gone = page.loading === 'failed'
    if (gone || page.state === '3') {
      const fate = gone ? '无法打开' : page.mark[0]
      page.showKept(head.form, lines)
      await ask(`单据${fate}，未保存的内容仅供查看`, { noCancel: true })
      return
    }
    const changed = page.selectId !== '' && head.base !== '' && head.base !== this.base
    const cause = head.saving ? '单据在上次保存后有变动' : '单据已被他人修改'
    if (changed && !(await ask(`${cause}，是否以未保存的内容继续?`))) return
    this.id = id
    this.kept = true
    head.order.forEach((serial, at) => {
      if (found[at]) this.serials.set(found[at], serial)
      this.next = Math.max(this.next, serial + 1)
    })
    const { costList, supPriceSetting } = head
    Object.assign(page.settingForm, costList && { costList }, supPriceSetting !== undefined && { supPriceSetting })
    page.takeUp(head.form, lines, head.unconfirmed)
  }
}

/** What users change in a line, whatever the document is. The rest, such as the stock, changes by itself. */
const FIGURES = [
  ...(['id', 'goodsItemId', 'count', 'giftCount', 'barCount', 'limitCount', 'vipLimitCount'] as const),
  ...(['price', 'amount', 'outPrice', 'inPrice', 'specialPrice'] as const),
  ...(['confirmCount', 'confirmAmount', 'confirmUnitCount', 'unitCount', 'unitPrice'] as const),
]

/** Tells whether a document is as it was: its header, and a sum over what its lines say. */
function fingerprint({ selectId, form, headerRows, tableData, setsPrices }: DocumentEditMixin): string {
  if (!selectId) return ''
  let sum = 0
  for (const line of tableData) {
    const text = setsPrices ? JSON.stringify(line) : FIGURES.map(field => line[field]).join('|')
    for (let at = 0; at < text.length; at++) sum = (Math.imul(sum, 31) + text.charCodeAt(at)) | 0
  }
  return JSON.stringify([withoutSecrets(form, headerRows), tableData.length, sum])
}
