import type { ListKind } from '@/documents/list/list-kind'
import { textRow } from '@/lists/card-rows'
import {
  createLocationRows,
  createWarehouseFields,
  locationListOptions,
  locationSearchField,
  productSearchField,
} from './places'

const getLocationMark = (locationManage: unknown) => ['', '固定', '动态'][Number(locationManage)] ?? ''

/** The list of locations. Each row shows which product is stored there, and how much of it. */
export default {
  ...locationListOptions,
  heading: '库位库存查询',
  fields: [...createWarehouseFields('', getLocationMark), productSearchField, locationSearchField],
  rows: [
    ...createLocationRows('所属分区'),
    textRow('商品编号', 'goodsNo'),
    textRow('商品条码', 'goodsCode'),
    { ...textRow('商品名称', 'goodsName'), whole: true },
    { ...textRow('库存数量', 'count'), strong: true },
  ],
} satisfies ListKind
