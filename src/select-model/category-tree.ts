import type { RequestData, SuccessRule } from '@/common/http'
import { requestPage } from '@/lists/paged-list'
import type { CategoryNode } from './rows'

/** Loads the subcategories of the category `parentId`, or the top categories if the query has no `parentId`. */
export const fetchCategories = (query: RequestData, successRule?: SuccessRule) =>
  requestPage<CategoryNode>('goods/goodsCategorys/getCategoryTree', query, { successRule })

export type CategoryChoice = Omit<CategoryNode, 'children'>

/** Returns a chosen category without its subcategories, and without further fields that the server may have sent. */
export function omitSubcategories({
  parentIds,
  parentId,
  no,
  name,
  hasChildren,
  id,
  level,
}: CategoryNode): CategoryChoice {
  return { parentIds, parentId, no, name, hasChildren, id, level }
}
