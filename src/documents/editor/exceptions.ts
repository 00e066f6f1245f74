import { idKey } from '@/common/ids'
import type { ExceptionDetails, ExceptionRow, GoodsLine } from '@/common/voucher'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import { exceptionsIn, type InvalidGoods, withMasterData, withoutGoods } from '@/documents/goods/exception-goods'
import { ask, open } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { hasQuantity } from '@/rules/amounts'
import type { DocumentEditMixin } from './document-edit'

/** So many goods are named in a question. */
const SHOWN = 10

/** What a document does about goods that have changed since they were entered. */
export class Exceptions {
  /** The goods that the user has seen last: he is told once. */
  private seen = ''

  constructor(private readonly page: DocumentEditMixin) {}

  /** What of a reply the user is to hear of. */
  in(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
    return this.page.exceptionGoods === 'ignore' ? undefined : exceptionsIn(details)
  }

  async show(changeData: ExceptionDetails): Promise<void> {
    const { page, seen } = this
    this.seen = JSON.stringify(changeData)
    if (page.exceptionGoods === 'tell' && this.seen === seen) return
    // an approval can tell of them, too, and who only views the document for it changes nothing
    const authorityClean = page.exceptionGoods === 'mend' && !page.readonly
    const invalid = await open(DkCkOdGoods, {
      changeData,
      authorityClean,
      apply: rows => this.application(rows),
      mayClean: invalid => this.mayClean(invalid),
    })
    if (invalid) this.deleteError(invalid)
  }

  /** Gives every line of a goods its new master data. */
  private application(rows: readonly ExceptionRow[]): void {
    const { page } = this
    page.tableData = page.withGoods(lines => withMasterData(lines, rows))
    page.edited()
    toastSuccess('应用成功')
  }

  /** The document's lines without invalid goods, and what goes with these. */
  private without({ goods, groups }: InvalidGoods) {
    // a document of goods collections has the collections themselves as its lines
    const invalid = new Set(groups.map(idKey))
    const isGone = ({ id }: GoodsLine) => invalid.has(idKey(id))
    const gone = new Set(this.page.tableData.filter(isGone))
    const lines = this.page.withGoods(all => {
      const left = withoutGoods(all, goods)
      const stay = new Set(left)
      for (const line of all) if (!stay.has(line)) gone.add(line)
      return left
    })
    return { lines: lines.filter(line => !isGone(line)), gone: [...gone] }
  }

  /**
   * The sheet comes by itself, and its button lies where the document was saved a moment ago. What nobody has entered goes
   * without a question; where lines don't wait for a quantity, all of them were entered.
   */
  private async mayClean(invalid: InvalidGoods): Promise<boolean> {
    const { page } = this
    const isEntered = (line: GoodsLine) => !page.zeroTitle || !page.isZero(line) || hasQuantity(line)
    const entered = this.without(invalid).gone.filter(isEntered)
    const names = [...new Set(entered.map(({ name }) => name))]
    // the sheet beneath names them all
    const more = names.length > SHOWN ? `等${names.length}个商品` : ''
    const told = names.slice(0, SHOWN).join('、') + more
    return names.length === 0 || ask(`将删除已录入的明细：${told}，是否继续?`, { danger: true })
  }

  private deleteError(invalid: InvalidGoods): void {
    const { page } = this
    const { lines, gone } = this.without(invalid)
    page.hasEntry = false
    if (gone.length === 0) return
    page.tableData = lines
    page.edited()
    toastSuccess('清除成功')
  }
}
