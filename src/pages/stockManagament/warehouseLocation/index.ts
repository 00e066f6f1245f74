import type { ListKind } from '@/documents/list/list-kind'
import { field } from '@/lists/card-rows'
import { goodsText, placeFields, placeList, placeRows, placeText } from './places'

const mark = (locationManage: unknown) => ['', '固定', '动态'][Number(locationManage)] ?? ''

/** The list of locations with the stock of the product in each. */
export default {
  ...placeList,
  heading: '库位库存查询',
  fields: [...placeFields('', mark), goodsText, placeText],
  rows: [
    ...placeRows('所属分区'),
    field('商品编号', 'goodsNo'),
    field('商品条码', 'goodsCode'),
    { ...field('商品名称', 'goodsName'), whole: true },
    { ...field('库存数量', 'count'), strong: true },
  ],
} satisfies ListKind
