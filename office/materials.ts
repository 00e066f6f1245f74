/** The merchant's pictures, in groups. */

import type { Desk, Routes } from './desk.ts'
import { goods } from './goods.ts'
import type { Row } from './http.ts'
import { paged } from './search.ts'

const groups = ['食品', '生鲜', '日化'].map((name, i) => ({
  ...{ id: String(i + 1), name, no: `0${i + 1}`, parentId: '', parentIds: '', level: 1, hasChildren: false },
}))

const begun = groups.flatMap(({ id, name }) =>
  goods
    .filter(
      one =>
        one.img &&
        String(one.img).includes(encodeURIComponent(name.slice(0, 1) === '生' ? '鲜' : name === '日化' ? '洁' : '食')),
    )
    .slice(0, 12)
    .map((one, i): Row => ({ groupId: id, name: `${one.name}.svg`, path: one.img, size: 20_480 * (i + 1) })),
)

const added = new WeakMap<Desk, Row[]>()

export const materialRoutes: Routes = {
  'GET system/sourceMaterialGroup/optionsData': () => ({ parentIds: groups }),
  'GET system/sourceMaterials/fetchSourceMaterials': ({ call: { params }, desk }) => {
    const { groupId, keyword = '' } = params
    const rows = [...(added.get(desk) ?? []), ...begun]
    return paged(
      rows.filter(row => (!groupId || row.groupId === groupId) && String(row.name).includes(String(keyword))),
      params,
    )
  },
  'POST system/sourceMaterials/batchSaveSourceMaterial': ({ call, desk }) => {
    const { groupId = '', paths = [] } = call.body as { groupId?: string; paths?: Row[] }
    added.set(desk, [...paths.map(one => ({ ...one, groupId, size: 102_400 })), ...(added.get(desk) ?? [])])
    return null
  },
}
