import { formatTwoToFourDecimals } from '@/common/number-format'
import { DocumentListMixin } from '@/documents/list/document-list'
import { createAmountTotal, type ListKind } from '@/documents/list/list-kind'
import { requestPage } from '@/lists/paged-list'
import { createScanButton } from '@/lists/search-form'
import { ALL_SUPPLIER_TYPES } from '@/select-model'
import { categoryField, createSupplierField, createWarehouseField } from '@/select-model/search-fields'
import StockCard from './StockCard.vue'

const kind = {
  title: '库存',
  screenTitle: '库存查询',
  priceKind: 'COST_PRICE',
  initialDatePreset: null,
  fetchPage: (page, size, { supplierId, categoryId, warehouseId, keyword }) =>
    requestPage('stock/stocks', {
      'page.pn': page,
      'page.size': size,
      supplierId,
      categoryId,
      warehouseId,
      keyword,
    }),
  createPermission: null,
  fields: [
    createSupplierField({ types: ALL_SUPPLIER_TYPES, isHiddenWhenCollapsed: false }),
    { ...createWarehouseField('仓库'), isEnabled: undefined },
    categoryField,
    {
      textKey: 'keyword',
      placeholder: '请输入商品信息',
      icon: 'iconshangpin',
      isWide: true,
      buttons: [createScanButton({ ignoreOtherFields: true })],
    },
  ],
  states: [],
  buttons: [],
  rows: [],
  cardComponent: StockCard,
  countLabel: null,
  totals: [
    { label: '库存数量', key: 'count', format: count => formatTwoToFourDecimals(count) },
    createAmountTotal('库存金额(含税)'),
    createAmountTotal('库存金额(不含税)', 'noTaxAmount'),
  ],
} satisfies ListKind

/** The list of products with their stock and its value. */
export default class extends DocumentListMixin {
  static readonly kind: ListKind = kind
  override readonly showsTotalsFirst = true
}
