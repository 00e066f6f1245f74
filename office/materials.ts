/** The merchant's pictures, in groups. */

import type { Routes } from './desk.ts'
import { sizeOf } from './files.ts'
import { categoryPath, childCategories, goods } from './goods.ts'
import type { Row } from './http.ts'
import { paged } from './search.ts'

const groups = childCategories('').map(group => ({ ...group, hasChildren: false }))

const pictures = goods
  .filter(one => one.img && !one.smallGoodsId)
  .map((one, i) => ({
    ...{ path: one.img, name: `${one.name}${one.goodsSpec}`, size: 20_480 + i * 3_000 },
    groupId: categoryPath(one.categoryId)[0]?.id,
  }))

export const materialRoutes: Routes = {
  'GET system/sourceMaterialGroup/optionsData': () => ({ parentIds: groups }),
  'GET system/sourceMaterials/fetchSourceMaterials': ({ call: { params }, desk }) => {
    const { groupId, keyword = '' } = params
    const all: Row[] = [...desk.materials, ...pictures]
    return paged(
      all.filter(one => (!groupId || one.groupId === groupId) && String(one.name).includes(String(keyword))),
      params,
    )
  },
  'POST system/sourceMaterials/batchSaveSourceMaterial': ({ call, desk }) => {
    const { groupId, paths = [] } = call.body as { groupId?: string; paths?: Row[] }
    desk.materials.unshift(...paths.map(({ name, path }) => ({ name, path, groupId, size: sizeOf(path) })))
    return null
  },
}
