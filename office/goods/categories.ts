/** Endpoints for product categories, which users can create, change and delete. */

import { type Category, getCatalogue } from '../company/catalogue.ts'
import {
  findCategory,
  getAllCategories,
  getCategoryPath,
  getChildCategories,
  getCurrentGoods,
} from '../company/goods.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { paginate } from '../protocol/search.ts'

/** The number of digits in the category numbers of each level. */
const numberLengths = [2, 4, 6, 8]
const categoryNo = JSON.stringify(Object.fromEntries(numberLengths.map((length, i) => [`no${i + 1}`, length])))

const flags = ['hasDiscount', 'hasVipPrice', 'hasPoint', 'hasSale']
const createSwitches = (value: (flag: string) => boolean) => Object.fromEntries(flags.map(flag => [flag, value(flag)]))

function getExistingCategory(id: unknown): Category {
  const category = findCategory(id)
  if (!category) throw new RequestError('类别不存在或已被删除')
  return category
}

const toReplyCategory = (category: Category): Row => {
  const parents = getCategoryPath(category.parentId)
  const { state = 'NORMAL', ...record }: Row = { ...createSwitches(() => true), ...category }
  return {
    ...record,
    ...{ parentId: category.parentId || 0, parentName: parents.at(-1)?.name ?? '', level: parents.length },
    parentNames: parents.map(({ name }) => name).join('/'),
    state: { key: state, text: state === 'DISABLED' ? '禁用' : '启用' },
  }
}

const createEditorContent = (formData: Row) => ({ categoryNo, formData, settings: {} })

function saveCategory(record: Row, previousCategory?: Category): SuccessReply {
  const { name, parentId } = record
  const isTop = [undefined, '', '0', '-1'].includes(parentId as string)
  const parents = isTop ? [] : getCategoryPath(getExistingCategory(parentId).id)
  const id = previousCategory?.id ?? getCatalogue().createId()
  const no = previousCategory?.no ?? String(record.no ?? '')
  const length = numberLengths[parents.length]
  if (!no || !name) throw new RequestError(no ? '请输入类别名称' : '请输入类别编号')
  if (!length) throw new RequestError(`类别最多${numberLengths.length}级`)
  if (!previousCategory && no.length !== length) throw new RequestError(`类别编号必须为${length}位`)
  if (getAllCategories().some(one => one.id !== id && one.no === no)) throw new RequestError(`类别编号【${no}】已存在`)
  if (parents.some(one => one.id === id)) throw new RequestError('上级类别不能是自己或自己的下级')
  const category = {
    ...record,
    // the app doesn't send switches that are off
    ...createSwitches(flag => String(record[flag]) === 'true'),
    ...{ id, no, name: String(name), parentId: isTop ? '' : String(parentId), hasChildren: false },
    ...{ level: parents.length, parentIds: parents.map(one => one.id).join() },
  }
  if (previousCategory) getCatalogue().categories.changeEntry(category)
  else getCatalogue().categories.addEntry(category)
  return new SuccessReply('保存成功')
}

const routes: Routes = {
  /** Returns the categories below a parent. Without a parent, returns the top level, or the search results from all levels. */
  'GET goods/goodsCategorys': ({ call: { params } }) => {
    const parentId = params['search.parent_id_eq'] ?? ''
    const keyword = String(params.keyword ?? '')
    const found = getAllCategories().filter(
      one => (one.parentId === parentId || (!parentId && keyword)) && `${one.no} ${one.name}`.includes(keyword),
    )
    return paginate(found.map(toReplyCategory), params)
  },
  'GET goods/goodsCategorys/create': () => createEditorContent({}),
  'GET goods/goodsCategorys/:id/update': (_, id) => createEditorContent(toReplyCategory(getExistingCategory(id))),
  'POST goods/goodsCategorys/create': ({ call }) => saveCategory(call.params),
  'PUT goods/goodsCategorys/:id/update': ({ call }, id) => saveCategory(call.params, getExistingCategory(id)),
  'DELETE goods/goodsCategorys/:id': (_, id) => {
    const category = getExistingCategory(id)
    if (getChildCategories(category.id).length > 0) throw new RequestError('该类别存在下级类别，不能删除')
    if (getCurrentGoods().some(one => one.categoryId === category.id))
      throw new RequestError('该类别下存在商品，不能删除')
    getCatalogue().categories.deleteEntry(category)
    return new SuccessReply('删除成功')
  },
}

export const categories: ServerPart = { routes }
