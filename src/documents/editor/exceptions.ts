import { idKey } from '@/common/ids'
import type { ExceptionDetails, ExceptionRow, GoodsLine } from '@/common/voucher'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import { exceptionsIn, type InvalidGoods, withMasterData, withoutGoods } from '@/documents/goods/exception-goods'
import { ask, open } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { hasQuantity } from '@/rules/amounts'
import type { DocumentEditMixin } from './document-edit'

/** The maximum number of products that a question names. */
const SHOWN = 10

/** Handles products that were changed, disabled or deleted after they were added to the document. */
export class Exceptions {
  /** The products shown last, as JSON. If the user can't correct them, the same products aren't shown again. */
  private seen = ''

  constructor(private readonly page: DocumentEditMixin) {}

  /** Returns the changed products that a response reports, if this document shows them. */
  in(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
    return this.page.exceptionGoods === 'ignore' ? undefined : exceptionsIn(details)
  }

  async show(changeData: ExceptionDetails): Promise<void> {
    const { page, seen } = this
    this.seen = JSON.stringify(changeData)
    if (page.exceptionGoods === 'tell' && this.seen === seen) return
    // An approval reports such products, too. Users who open the document only to approve it can't correct the lines.
    const authorityClean = page.exceptionGoods === 'mend' && !page.readonly
    const invalid = await open(DkCkOdGoods, {
      changeData,
      authorityClean,
      apply: rows => this.application(rows),
      mayClean: invalid => this.mayClean(invalid),
    })
    if (invalid) this.deleteError(invalid)
  }

  /** Updates the lines with the current master data of their products. */
  private application(rows: readonly ExceptionRow[]): void {
    const { page } = this
    page.tableData = page.withGoods(lines => withMasterData(lines, rows))
    page.edited()
    toastSuccess('应用成功')
  }

  /** Returns the lines that remain without the invalid products, and those that are removed (`gone`). */
  private without({ goods, groups }: InvalidGoods) {
    // In documents about product collections, each line is a collection.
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
   * Asks before invalid lines are deleted. The sheet opens by itself, with its button where the save button was, so a tap on it may be an
   * accident. Lines without a quantity are deleted without a question, unless this kind of document never needs one.
   */
  private async mayClean(invalid: InvalidGoods): Promise<boolean> {
    const { page } = this
    const isEntered = (line: GoodsLine) => !page.zeroTitle || !page.isZero(line) || hasQuantity(line)
    const entered = this.without(invalid).gone.filter(isEntered)
    const names = [...new Set(entered.map(({ name }) => name))]
    // The sheet behind the question lists all of them.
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
