import type { ListKind } from '@/documents/list/list-kind'
import { createTextCardRow } from '@/lists/card-rows'
import {
  createLocationCardRows,
  createWarehouseSearchFields,
  locationListOptions,
  locationSearchField,
  productSearchField,
} from './location-list'

const getLocationTypeSuffix = (locationType: unknown) => ['', '固定', '动态'][Number(locationType)] ?? ''

/** The list of locations. Each row shows which product is stored there, and how much of it. */
export default {
  ...locationListOptions,
  screenTitle: '库位库存查询',
  fields: [...createWarehouseSearchFields('', getLocationTypeSuffix), productSearchField, locationSearchField],
  rows: [
    ...createLocationCardRows('所属分区'),
    createTextCardRow('商品编号', 'goodsNo'),
    createTextCardRow('商品条码', 'goodsCode'),
    { ...createTextCardRow('商品名称', 'goodsName'), showsWholeText: true },
    { ...createTextCardRow('库存数量', 'count'), isBold: true },
  ],
} satisfies ListKind
