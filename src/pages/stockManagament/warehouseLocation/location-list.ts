import type { RequestData } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import type { ListKind } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import { createScanButton, type SearchField } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import { getLocationKindSuffix } from '@/rules/locations'
import { SelectGoods, SelectWarehouse } from '@/select-model'
import { createOrganisationField } from '@/select-model/search-fields'

/** The options that both lists of locations share. Each row is a location with the product that is stored there. */
export const locationListOptions = {
  title: '库位',
  priceKind: null,
  initialDatePreset: null,
  createPermission: null,
  rowsBeforeSearch: [],
  maskText: '查询中...',
  states: [],
  buttons: [],
  totals: [],
  countLabel: null,
  footerRow: null,
  fetchPage: (page: number, size: number, { merchantId, warehouseId, keyword, goodsId, goodsName }: RequestData) =>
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

const locationTypeLabels = ['不管理', '固定库位', '动态库位']
export const createLocationCardRows = (areaLabel: string): DocumentCardRow[] => [
  createTextCardRow('库位名称', 'name'),
  createTextCardRow('所属机构', 'merchantName'),
  createTextCardRow('所属仓库', 'warehouseName'),
  { label: '库位管理', text: row => locationTypeLabels[Number(row.locationManage)] },
  createTextCardRow(areaLabel, 'areaName'),
]

/** Returns the search fields for an organisation and one of its warehouses. Only warehouses with location management can be chosen. */
export const createWarehouseSearchFields = (
  labelPrefix: string,
  getLocationSuffix = getLocationKindSuffix,
): [organisation: SearchField, warehouse: SearchField] => [
  createOrganisationField('机构', { keyPrefix: 'merchant', placeholder: `请选择${labelPrefix}机构` }),
  {
    textKey: 'warehouseName',
    idKey: 'warehouseId',
    placeholder: `请选择${labelPrefix}仓库`,
    icon: 'iconkucun1',
    dependsOn: 'merchantId',
    isEnabled: ({ merchantId }) => Boolean(merchantId),
    async openPicker({ merchantId: orgId }) {
      // 1 stands for fixed locations, 2 for dynamic ones
      const row = await openDialog(SelectWarehouse, { searchForm: { orgId, hasLocationManage: '1,2' } })
      return row && { id: row.id, text: row.name + getLocationSuffix(row.locationManage) }
    },
  },
]

/** The search field for a product. The user can type text or choose a product. Typing replaces a chosen product. */
export const productSearchField: SearchField = {
  textKey: 'goodsName',
  idKey: 'goodsId',
  placeholder: '请输入商品信息',
  icon: 'iconshangpin',
  isWide: true,
  buttons: [
    createScanButton(),
    {
      icon: 'iconleibie',
      label: '选择商品',
      async run(form, field) {
        const { warehouseId } = form.values
        const goodsUrl = 'base/warehouseStorageSpaces/queryStorageGoods'
        const row = await openDialog(SelectGoods, { searchForm: { warehouseId }, goodsUrl, hasUrl: true })
        if (!row) return false
        form.setFieldValue(field, row.no, row.goodsId)
        return form.startSearch()
      },
    },
  ],
}

export const locationSearchField: SearchField = {
  textKey: 'keyword',
  placeholder: '请输入库位信息',
  icon: 'iconkuweiguanli',
  isWide: true,
  buttons: [createScanButton()],
}
