import type { Parameters } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import type { ListKind } from '@/documents/list/list-kind'
import { type CardRow, field } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import { type SearchField, scanButton } from '@/lists/search-form'
import { open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { locationMark } from '@/rules/locations'
import { SelectGoods, SelectWarehouse } from '@/select-model'
import { organisationField } from '@/select-model/search-fields'

/** What the two lists of locations have in common. Each row is a location with the product that is stored there. */
export const placeList = {
  title: '库位',
  priceKind: null,
  preset: null,
  creates: null,
  waits: [],
  maskText: '查询中...',
  states: [],
  buttons: [],
  totals: [],
  counter: null,
  foot: null,
  fetchPage: (page: number, size: number, { merchantId, warehouseId, keyword, goodsId, goodsName }: Parameters) =>
    requestPage<DocumentRow>('base/warehouseStorageSpaces', {
      'page.pn': page,
      'page.size': size,
      goodsId,
      goodsName,
      'search.s.no_like,s.name_like': keyword,
      'search.s.merchant_id_eq': merchantId,
      'search.s.warehouse_id_eq': warehouseId,
    }),
} satisfies Partial<ListKind>

const kinds = ['不管理', '固定库位', '动态库位']
export const placeRows = (area: string): CardRow[] => [
  field('库位名称', 'name'),
  field('所属机构', 'merchantName'),
  field('所属仓库', 'warehouseName'),
  { label: '库位管理', text: row => kinds[Number(row.locationManage)] },
  field(area, 'areaName'),
]

/** Returns the search fields for an organisation and one of its warehouses. Only warehouses that manage locations are offered. */
export const placeFields = (word: string, mark = locationMark): SearchField[] => [
  organisationField('机构', { name: 'merchant', placeholder: `请选择${word}机构` }),
  {
    key: 'warehouseName',
    id: 'warehouseId',
    placeholder: `请选择${word}仓库`,
    icon: 'iconkucun1',
    within: 'merchantId',
    enabled: ({ merchantId }) => Boolean(merchantId),
    async pick({ merchantId: orgId }) {
      if (!orgId) return void toast(`请选择${word}机构`)
      const row = await open(SelectWarehouse, { searchForm: { orgId, hasLocationManage: '1,2' } })
      return row && [row.id, row.name + mark(row.locationManage)]
    },
  },
]

/** The search field for a product, which the user types or chooses. Typing after a choice replaces the chosen product. */
export const goodsText: SearchField = {
  key: 'goodsName',
  id: 'goodsId',
  placeholder: '请输入商品信息',
  icon: 'iconshangpin',
  wide: true,
  buttons: [
    scanButton(),
    {
      icon: 'iconleibie',
      label: '选择商品',
      async run(form, field) {
        const { warehouseId } = form.values
        const goodsUrl = 'base/warehouseStorageSpaces/queryStorageGoods'
        const row = await open(SelectGoods, { searchForm: { warehouseId }, goodsUrl, hasUrl: true })
        if (!row) return false
        form.set(field, row.no, row.goodsId)
        return form.start()
      },
    },
  ],
}

export const placeText: SearchField = {
  key: 'keyword',
  placeholder: '请输入库位信息',
  icon: 'iconkuweiguanli',
  wide: true,
  buttons: [scanButton()],
}
