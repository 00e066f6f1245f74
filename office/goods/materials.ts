/** The merchant's picture library. Pictures belong to groups. */

import { categoryPath, childCategories, goods } from '../company/goods.ts'
import type { Part, Routes } from '../desk/desk.ts'
import { sizeOf } from '../desk/files.ts'
import type { Row } from '../protocol/http.ts'
import { kept } from '../protocol/kept.ts'
import { paged } from '../protocol/search.ts'

const groups = childCategories('').map(group => ({ ...group, hasChildren: false }))

const pictures = goods
  .filter(one => one.img && !one.smallGoodsId)
  .map((one, i) => ({
    ...{ path: one.img, name: `${one.name}${one.goodsSpec}`, size: 20_480 + i * 3_000 },
    groupId: categoryPath(one.categoryId)[0]?.id,
  }))

/** Pictures that users have added on this desk. */
const added = kept((): Row[] => [])

const routes: Routes = {
  'GET system/sourceMaterialGroup/optionsData': () => ({ parentIds: groups }),
  'GET system/sourceMaterials/fetchSourceMaterials': ({ call: { params } }) => {
    const { groupId, keyword = '' } = params
    const all: Row[] = [...added(), ...pictures]
    return paged(
      all.filter(one => (!groupId || one.groupId === groupId) && String(one.name).includes(String(keyword))),
      params,
    )
  },
  'POST system/sourceMaterials/batchSaveSourceMaterial': ({ call }) => {
    const { groupId, paths = [] } = call.body as { groupId?: string; paths?: Row[] }
    added().unshift(...paths.map(({ name, path }) => ({ name, path, groupId, size: sizeOf(path) })))
    return null
  },
}

export const materials: Part = { routes }
