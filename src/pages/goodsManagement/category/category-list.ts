import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { deleteButton, editButton, type ListKind } from '@/documents/list/list-kind'
import { appendNameInBrackets } from '@/lists/card-rows'
import type { Screen } from '@/platform/navigation'
import type { NamedRow } from '@/select-model'
import CategoryCard from './CategoryCard.vue'
import { ROOT_NAME } from './category-record'

const kind: ListKind = {
  title: '类别管理',
  screenTitle: '类别管理',
  priceKind: null,
  defUrl: 'goods/goodsCategorys',
  initialDatePreset: null,
  fields: [{ textKey: 'keyword', placeholder: '请输入类别信息', icon: 'iconleibie' }],
  states: [],
  getCardTitle: ({ name, no }) => appendNameInBrackets(name, no),
  rows: [{ label: '上级类别', text: row => row.parentNames || '--' }],
  cardComponent: CategoryCard,
  footerRow: null,
  countLabel: '类别条数',
  totals: [],
  createButtonText: '新建类别',
  deleteQuestion: '是否确认删除该类别？',
  buttons: [
    { ...editButton, isShown: undefined },
    { ...deleteButton, isShown: undefined },
  ],
}

const rootLevel: NamedRow = { id: '', name: ROOT_NAME }

/** The list of categories. It shows one level of the category tree at a time. */
export class CategoryList extends DocumentListMixin {
  /** The categories from the root of the tree down to the one whose subcategories are listed. */
  private levelList: readonly NamedRow[] = [rootLevel]

  constructor(screen: Screen) {
    super(screen, kind)
  }

  /** The levels that the user can go back to. During a search this is only the root, because the results can be from different levels. */
  get breadcrumbs(): readonly NamedRow[] {
    return this.form.appliedSearch.values.keyword ? [rootLevel] : this.levelList
  }

  protected override get filters() {
    return { timeType: '', 'search.parent_id_eq': this.levelList[this.levelList.length - 1]?.id }
  }

  /** Lists the subcategories of a category. Clears the search first, because subcategories needn't match its keyword. */
  async openSubcategories({ id, name }: DocumentRow): Promise<void> {
    this.form.restoreInitialValues()
    await this.openCategoryLevel([...this.levelList, { id, name: String(name) }])
  }

  async returnToCategoryLevel(levelIndex: number): Promise<void> {
    await this.openCategoryLevel(this.levelList.slice(0, levelIndex + 1))
  }

  private async openCategoryLevel(categoryPath: readonly NamedRow[]): Promise<void> {
    this.levelList = categoryPath
    await this.list.reload()
  }
}
