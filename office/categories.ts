/** The tree of goods categories, as records. */

import { current } from './catalogue.ts'
import type { Routes } from './desk.ts'
import { allCategories, allGoods, type Category, childCategories, findCategory } from './goods.ts'
import { Refusal, type Row, Told } from './http.ts'
import { paged } from './search.ts'

/** How long a category's number is, level by level. */
const lengths = { no1: 2, no2: 4, no3: 6, no4: 8 }

const find = (id: unknown): Category => {
  const category = findCategory(id)
  if (!category) throw new Refusal('类别不存在或已被删除')
  return category
}
const parentsOf = ({ parentId }: Category): Category[] => {
  const parent = findCategory(parentId)
  return parent ? [...parentsOf(parent), parent] : []
}

const flags = { hasDiscount: true, hasVipPrice: true, hasPoint: true, hasSale: true }
const recordOf = (category: Category): Row => ({
  ...{ ...flags, state: 'NORMAL' },
  ...category,
  parentId: category.parentId || 0,
  parentName: findCategory(category.parentId)?.name ?? '',
  parentNames: parentsOf(category)
    .map(({ name }) => name)
    .join('/'),
})
const withState = (record: Row): Row => ({
  ...record,
  state: { key: record.state, text: record.state === 'DISABLED' ? '禁用' : '启用' },
})
const editor = (formData: Row) => ({ categoryNo: JSON.stringify(lengths), formData, settings: {} })

function save(record: Row, before?: Category): Told {
  const parent = ['', '-1', '0'].includes(String(record.parentId ?? '')) ? undefined : find(record.parentId)
  const level = (parent?.level ?? 0) + 1
  const length = Object.values(lengths)[level - 1]
  const id = before?.id ?? current().newId()
  if (!record.no || !record.name) throw new Refusal(record.no ? '请输入类别名称' : '请输入类别编号')
  if (!before && length && String(record.no).length !== length) throw new Refusal(`类别编号必须为${length}位`)
  if (allCategories().some(one => one.id !== id && one.no === record.no)) throw new Refusal('类别编号已存在')
  if (parent && [...parentsOf(parent), parent].some(one => one.id === id)) throw new Refusal('上级类别不能是自己或下级')
  // a switch that is off doesn't come at all
  const off = Object.fromEntries(
    Object.keys(flags).map(flag => [flag, Boolean(record[flag]) && record[flag] !== 'false']),
  )
  current().categories.set(id, {
    ...({ ...record, ...off } as unknown as Category),
    ...{ id, no: before?.no ?? String(record.no), level, parentId: parent?.id ?? '', hasChildren: false },
    parentIds: parent ? [...parentsOf(parent), parent].map(one => one.id).join() : '',
  })
  return new Told('保存成功')
}

export const categoryRoutes: Routes = {
  'GET goods/goodsCategorys': ({ call: { params } }) => {
    const { keyword = '' } = params
    const parentId = String(params['search.parent_id_eq'] ?? '')
    const rows = allCategories().filter(
      one =>
        (parentId ? one.parentId === parentId : keyword || one.parentId === '') &&
        `${one.no} ${one.name}`.includes(String(keyword)),
    )
    return paged(
      rows.map(one => withState(recordOf(one))),
      params,
    )
  },
  'GET goods/goodsCategorys/create': () => editor({}),
  'GET goods/goodsCategorys/:id/update': (_, id) => editor(withState(recordOf(find(id)))),
  'POST goods/goodsCategorys/create': ({ call }) => save(call.params),
  'PUT goods/goodsCategorys/:id/update': ({ call }, id) => save(call.params, find(id)),
  'DELETE goods/goodsCategorys/:id': (_, id) => {
    const category = find(id)
    if (childCategories(category.id).length > 0) throw new Refusal('该类别存在下级类别，不能删除')
    if (allGoods().some(one => one.categoryId === category.id)) throw new Refusal('该类别下存在商品，不能删除')
    current().categories.set(category.id, undefined)
    return null
  },
}
