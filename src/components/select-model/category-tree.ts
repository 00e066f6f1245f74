import { $http, type Parameters, settled } from '@/common/http'
import { pageOf } from '@/mixins/paged-list'
import { masked } from '@/platform/overlay'
import { LOADING } from './picker'
import type { CategoryNode } from './rows'

/** The categories below `parentId`, or the top ones; nothing when they didn't come. */
export async function fetchCategories(query: Parameters): Promise<readonly CategoryNode[] | undefined> {
  const reply = pageOf<CategoryNode>(await settled($http.get('goods/goodsCategorys/getCategoryTree', query)))
  return 'rows' in reply ? reply.rows : undefined
}

export const loadCategories = (parentId?: string) => masked(LOADING, () => fetchCategories({ parentId }))

export type CategoryChoice = Omit<CategoryNode, 'children'>

export function choiceOf({ parentIds, parentId, no, name, hasChildren, id, level }: CategoryNode): CategoryChoice {
  return { parentIds, parentId, no, name, hasChildren, id, level }
}
