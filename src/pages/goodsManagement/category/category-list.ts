import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { deleteButton, editButton, type ListKind } from '@/documents/list/list-kind'
import { within } from '@/lists/card-rows'
import type { Screen } from '@/platform/navigation'
import type { NamedRow } from '@/select-model'
import CategoryCard from './CategoryCard.vue'
import { WHOLE_TREE } from './category-record'

const kind: ListKind = {
  title: '类别管理',
  heading: '类别管理',
  priceKind: null,
  defUrl: 'goods/goodsCategorys',
  preset: null,
  fields: [{ key: 'keyword', placeholder: '请输入类别信息', icon: 'iconleibie' }],
  states: [],
  head: ({ name, no }) => within(name, no),
  rows: [{ label: '上级类别', text: row => row.parentNames || '--' }],
  card: CategoryCard,
  foot: null,
  counter: '类别条数',
  totals: [],
  create: '新建类别',
  asksDelete: '是否确认删除该类别？',
  buttons: [
    { ...editButton, shown: undefined },
    { ...deleteButton, shown: undefined },
  ],
}

const top: NamedRow = { id: '', name: WHOLE_TREE }

/** The tree of categories, one level at a time. */
export class CategoryList extends DocumentListMixin {
  /** The way down to the level that is listed. */
  private levelList: readonly NamedRow[] = [top]

  constructor(screen: Screen) {
    super(screen, kind)
  }

  /** The levels to go back to. What a search has found may lie anywhere: only the top is offered then. */
  get levels(): readonly NamedRow[] {
    return this.form.applied.values.keyword ? [top] : this.levelList
  }

  protected override get filters() {
    return { timeType: '', 'search.parent_id_eq': this.levelList[this.levelList.length - 1]?.id }
  }

  /** Lists the categories below one. The search that has found it ends there: they have other names. */
  async goDown({ id, name }: DocumentRow): Promise<void> {
    this.form.reset()
    await this.show([...this.levelList, { id, name: String(name) }])
  }

  async goUp(at: number): Promise<void> {
    await this.show(this.levelList.slice(0, at + 1))
  }

  private async show(levels: readonly NamedRow[]): Promise<void> {
    this.levelList = levels
    await this.list.reload()
  }
}
