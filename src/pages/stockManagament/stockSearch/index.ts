import { formatExact } from '@/common/number-format'
import { DocumentListMixin } from '@/documents/list/document-list'
import { amountTotal, type ListKind } from '@/documents/list/list-kind'
import { requestPage } from '@/lists/paged-list'
import { createScanButton } from '@/lists/search-form'
import { categoryField, supplierField, warehouseField } from '@/select-model/search-fields'
import StockCard from './StockCard.vue'

const kind = {
  title: '库存',
  heading: '库存查询',
  priceKind: 'COST_PRICE',
  preset: null,
  fetchPage: (page, size, { supplierId, categoryId, warehouseId, keyword }) =>
    requestPage('stock/stocks', {
      'page.pn': page,
      'page.size': size,
      supplierId,
      categoryId,
      warehouseId,
      keyword,
    }),
  creates: null,
  fields: [
    { ...supplierField({ types: '' }), folded: false },
    { ...warehouseField('仓库'), isEnabled: undefined },
    categoryField,
    {
      key: 'keyword',
      placeholder: '请输入商品信息',
      icon: 'iconshangpin',
      wide: true,
      buttons: [createScanButton(true)],
    },
  ],
  states: [],
  buttons: [],
  rows: [],
  cardComponent: StockCard,
  countLabel: null,
  totals: [
    { label: '库存数量', key: 'count', show: count => formatExact(count) },
    amountTotal('库存金额(含税)'),
    amountTotal('库存金额(不含税)', 'noTaxAmount'),
  ],
} satisfies ListKind

/** The list of products with their stock and its value. */
export default class extends DocumentListMixin {
  static readonly kind: ListKind = kind
  override readonly totalsFirst = true
}
