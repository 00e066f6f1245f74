import { $http } from '@/common/http'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import { editButton, type ListKind } from '@/documents/list/list-kind'
import { requestPage } from '@/lists/paged-list'
import { createScanButton } from '@/lists/search-form'
import { ALL_SUPPLIER_TYPES, type Option } from '@/select-model'
import { categoryField, createOptionField, createSupplierField } from '@/select-model/search-fields'
import { goodsStates } from '../goods-states'
import GoodsCard from './GoodsCard.vue'

const goodsTypes: Option[] = [
  { text: '普通商品', key: 'NORMAL' },
  { text: '称重商品', key: 'WEIGH' },
  { text: '计数商品', key: 'NUMBER' },
  { text: '组合商品', key: 'COMBINATION' },
  { text: '拆分商品', key: 'SPLIT' },
]

const hasType = (row: DocumentRow, ...types: string[]) => types.includes(getEnumKey(row.goodsType))

export default {
  title: '商品档案',
  screenTitle: '商品档案管理',
  priceKind: null,
  initialDatePreset: null,
  async fetchPage(page, size, { supplierId, categoryId, goodsType, state, keyword, timeType }) {
    const query = { supplierId, categoryId, state, keyword, goodsType, timeType }
    const reply = await requestPage<DocumentRow>('goods/goods', { 'page.pn': page, 'page.size': size, ...query })
    if ('errorMessage' in reply) return reply

    // the server sends `goodsType` as an object with a key and a text
    const rows = reply.rows.map(row => ({
      ...row,
      goodsType: getEnumKey(row.goodsType),
      goodsTypeText: (row.goodsType as Option | undefined)?.text,
    }))
    return { ...reply, rows }
  },
  deleteRow: row => $http.postJSON('goods/goods/logicDelGoods', { goods: [row] }),
  fields: [
    createSupplierField({ types: ALL_SUPPLIER_TYPES, isHiddenWhenCollapsed: false }),
    categoryField,
    createOptionField('商品类型', goodsTypes, { keyPrefix: 'goodsType' }),
    createOptionField('商品状态', goodsStates),
    {
      textKey: 'keyword',
      placeholder: '请输入商品信息',
      icon: 'iconshangpin',
      isWide: true,
      buttons: [createScanButton({ ignoreOtherFields: true })],
    },
  ],
  states: [],
  rows: [],
  cardComponent: GoodsCard,
  countLabel: '商品条数',
  showsServerCount: true,
  totals: [],
  createButtonText: '新建商品',
  deleteQuestion: '是否删除该商品？',
  buttons: [
    { text: '详情', permission: 'detail', run: (page, row) => page.showMsg(row.id) },
    { ...editButton, isShown: undefined },
    { text: '删除', permission: 'delete', isDestructive: true, run: (page, row) => page.handleDelete(row) },
    {
      text: '包装管理',
      permission: 'bigPack',
      isShown: row => !hasType(row, 'COMBINATION', 'SPLIT', 'MIXED', 'CODE'),
      run: (page, row) => page.openScreen('bigGoods/index', row.id),
    },
    {
      text: '价格分级',
      permission: 'price',
      isShown: row => hasType(row, 'WEIGH', 'NUMBER'),
      run: (page, row) => page.openScreen('priceLevel/index', row.id),
    },
  ],
} satisfies ListKind
