import { idKey } from '@/common/ids'
import type { ExceptionDetails, ExceptionRow } from '@/common/voucher'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import { exceptionsIn, withMasterData, withoutGoods } from '@/documents/goods/exception-goods'
import { open } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import type { DocumentEditMixin } from './document-edit'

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
    const invalid = await open(DkCkOdGoods, { changeData, authorityClean, apply: rows => this.application(rows) })
    if (invalid) this.deleteError(invalid)
  }

  /** Gives every line of a goods its new master data. */
  private application(rows: readonly ExceptionRow[]): void {
    this.page.changeGoods(lines => withMasterData(lines, rows))
    this.page.edited()
    toastSuccess('应用成功')
  }

  private deleteError({ goods, groups }: { goods: readonly string[]; groups: readonly string[] }): void {
    const { page } = this
    // a document of goods collections has the collections themselves as its lines
    const gone = new Set(groups.map(idKey))
    const lines = page.tableData.filter(line => !gone.has(idKey(line.id)))
    let cleared = lines.length < page.tableData.length
    if (cleared) page.tableData = lines
    page.changeGoods(lines => {
      const left = withoutGoods(lines, goods)
      cleared ||= left.length < lines.length
      return left
    })
    page.hasEntry = false
    if (!cleared) return
    page.edited()
    toastSuccess('清除成功')
  }
}
