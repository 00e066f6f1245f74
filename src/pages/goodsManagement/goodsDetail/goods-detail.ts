import { Behaviour } from '@/common/behaviour'
import { $http, bySuccess, isDone, type PagedContent, reading, settled, tellFailure } from '@/common/http'
import { PagedList, type PageReply } from '@/lists/paged-list'
import { SearchForm } from '@/lists/search-form'
import { open } from '@/platform/dialogs'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { bestMatch } from '@/rules/best-match'
import { type GoodsRow, SelectGoods } from '@/select-model'
import { organisationField, supplierField, warehouseField } from '@/select-model/search-fields'
import { type Row, type View, views } from './views'

const WAIT = '加载中...'

interface Detail {
  goods?: Row
  extendList?: Row[]
}

/** All that is known of one goods: its record, and its views across the organisations. */
export class GoodsDetail extends Behaviour {
  goods: Row | undefined
  /** The rows of each view. They are the goods' own, so that a late answer never lands at the next one. */
  lists: readonly PagedList<Row>[] = []
  tab = 0
  /** The place of the row that shows its details, the same in every view; -1 for none. */
  unfolded = -1
  readonly form = new SearchForm(this.fields(), { preset: null })
  private asked = 0

  private fields() {
    const shown = (filter: View['filters'][number]) => () => views[this.tab]!.filters.includes(filter)
    return [
      organisationField('机构', { placeholder: '请选择机构门店' }),
      { ...supplierField({ types: '' }), folded: false, shown: shown('supplierId') },
      { ...warehouseField('仓库', { folded: false }), shown: shown('warehouseId') },
    ]
  }

  get view(): View {
    return views[this.tab]!
  }
  get list(): PagedList<Row> | undefined {
    return this.lists[this.tab]
  }

  /** Looks a code up and shows its goods; false when no answer came, so that the code is worth another try. */
  async find(code: string): Promise<boolean> {
    const mine = ++this.asked
    const query = { word: code, keyword: code }
    const request = () => bySuccess($http.get<PagedContent<GoodsRow>>('goods/goods/selectGoods', query))
    const reply = await reading(WAIT, request)
    // the next scan has overtaken this one
    if (mine !== this.asked) return true
    if (!isDone(reply)) {
      tellFailure(reply, '请求失败')
      return reply !== undefined
    }
    const rows = reply?.content?.content ?? []
    const row = rows[Math.max(0, bestMatch(rows, code))]
    if (!row) {
      this.goods = undefined
      this.lists = []
      toastFailure(`暂无此商品：${code}`)
      return true
    }
    const shown = await this.show(row.id)
    if (shown) toastSuccess(reply?.message, 1000)
    return shown !== undefined
  }

  async choose(): Promise<void> {
    const row = await open(SelectGoods, {})
    if (row) await this.show(row.id)
  }

  /** What is shown stays until the next goods has come; nothing is answered when its reply was lost. */
  private async show(goodsId: string): Promise<boolean | undefined> {
    const mine = ++this.asked
    const reply = await reading(WAIT, () => $http.get<Detail>(views[0]!.path, { goodsId }))
    if (mine !== this.asked) return false
    if (!reply) return undefined
    const { goods, extendList } = reply.content ?? {}
    if (!isDone(reply) || !goods) {
      tellFailure(reply, '请求失败')
      return false
    }
    this.goods = goods
    this.openAlone(extendList ?? [])
    this.lists = views.map(view => this.listOf(view, goodsId))
    const first = this.lists[0]!
    first.rows = extendList ?? []
    first.status = 'nomore'
    // the organisations came without regard to the search
    if (this.tab !== 0 || this.form.values.orgId) void this.list?.reload()
    return true
  }

  private listOf({ path, filters }: View, goodsId: string): PagedList<Row> {
    const fetchAll = async (): Promise<PageReply<Row>> => {
      const query = Object.fromEntries(filters.map(filter => [filter, this.form.values[filter]]))
      const reply = await settled($http.get<Row[] | Detail>(path, { goodsId, ...query }))
      if (!isDone(reply)) return { failure: reply?.message || '请求失败' }
      const content = reply?.content
      const rows = (Array.isArray(content) ? content : content?.extendList) ?? []
      this.openAlone(rows)
      return { rows, last: true }
    }
    return new PagedList(fetchAll, 0, WAIT)
  }

  /** Each look at a view asks for it anew, by the search as it stands. */
  selectTab(tab: number): void {
    this.tab = tab
    void this.list?.reload()
  }

  /** There is nothing to choose from. */
  private openAlone(rows: readonly Row[]): void {
    if (rows.length === 1) this.unfolded = 0
  }

  unfold(index: number): void {
    this.unfolded = this.unfolded === index ? -1 : index
  }
}
