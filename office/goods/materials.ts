/** The merchant's picture library. Pictures belong to groups. */

import { getCategoryPath, getChildCategories, initialGoods } from '../company/goods.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import { getFileSize } from '../desk/files.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import type { Row } from '../protocol/http.ts'
import { paginate } from '../protocol/search.ts'

const groups = getChildCategories('').map(group => ({ ...group, hasChildren: false }))

const pictures = initialGoods
  .filter(one => one.img && !one.smallGoodsId)
  .map((one, i) => ({
    ...{ path: one.img, name: `${one.name}${one.goodsSpec}`, size: 20_480 + i * 3_000 },
    groupId: getCategoryPath(one.categoryId)[0]?.id,
  }))

/** Pictures that users have added. */
const addedPictures = defineDeskState((): Row[] => [])

const routes: Routes = {
  'GET system/sourceMaterialGroup/optionsData': () => ({ parentIds: groups }),
  'GET system/sourceMaterials/fetchSourceMaterials': ({ call: { params } }) => {
    const { groupId, keyword = '' } = params
    const all: Row[] = [...addedPictures(), ...pictures]
    return paginate(
      all.filter(one => (!groupId || one.groupId === groupId) && String(one.name).includes(String(keyword))),
      params,
    )
  },
  'POST system/sourceMaterials/batchSaveSourceMaterial': ({ call }) => {
    const { groupId, paths = [] } = call.body as { groupId?: string; paths?: Row[] }
    addedPictures().unshift(...paths.map(({ name, path }) => ({ name, path, groupId, size: getFileSize(path) })))
    return null
  },
}

export const materials: ServerPart = { routes }
