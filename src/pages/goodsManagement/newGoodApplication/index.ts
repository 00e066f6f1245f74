import { shallowReactive } from 'vue'
import { formatExact, formatExactPrice } from '@/common/number-format'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import { editButton, type ListKind } from '@/documents/list/list-kind'
import { requestPage } from '@/lists/paged-list'
import type { Option } from '@/select-model'
import { optionField, organisationField } from '@/select-model/search-fields'
import { APPLICATIONS, checkStates } from './applications'
import { handle, rejectOrder } from './decide'

const goodsTypes = shallowReactive<Option[]>([])
const states = shallowReactive<Option[]>([])

const hasState =
  (...keys: string[]) =>
  (row: DocumentRow) =>
    keys.includes(getEnumKey(row.checkState))
const getText = (value: unknown) => (value as Option | undefined)?.text ?? ''

/** The list of applications, in which stores ask for new products to be added to the master data. */
export default {
  title: '新品申请',
  heading: '新品申请',
  priceKind: null,
  defUrl: APPLICATIONS,
  fetchPage: (page, size, { startTime, endTime, ...query }) =>
    requestPage(APPLICATIONS, {
      'page.pn': page,
      'page.size': size,
      'search.create_at_gte': startTime,
      'search.create_at_lte': endTime,
      ...query,
    }),
  fields: [
    { key: 'keyword', placeholder: '请输入新品信息/名称' },
    organisationField('申请机构'),
    optionField('商品类型', goodsTypes, { name: 'goodsType' }),
    optionField('处理状态', states),
  ],
  optionUrl: `${APPLICATIONS}/optionData`,
  options: { goodsTypes, checkStates: states },
  states: checkStates,
  stateHint: null,
  stateKey: 'checkState',
  getCardTitle: row => String(row.name ?? ''),
  rows: [
    { label: '条码', text: row => row.code || '暂无条码' },
    { label: '单位', text: row => `${row.unit || '-'}　规格：${row.goodsSpec || '-'}` },
    { label: '商品类型', text: row => getText(row.goodsType) },
    {
      label: '类别',
      whole: true,
      text: row =>
        `${row.categoryName ?? ''}　${formatExactPrice(row.purchasePrice, 'PURCHASE_PRICE')}/${formatExact(row.price)}`,
    },
    { label: '驳回原因', text: row => row.rejectReason, whole: true, isShown: hasState('FAIL') },
    { label: '制单', text: row => `${row.operatorName ?? ''} / ${row.createAt ?? ''}` },
    {
      label: '处理',
      text: row => `${row.checkName ?? ''} / ${row.checkTime ?? ''}`,
      isShown: hasState('SUCCESS', 'FAIL'),
    },
  ],
  footerRow: null,
  countLabel: '新品数量',
  showsServerCount: true,
  totals: [],
  editors: { goodsAdd: 'newGoodApplication:deal' },
  buttons: [
    { text: '查看', code: 'show', isShown: hasState('SUCCESS'), run: (page, row) => page.showMsg(row.id) },
    { ...editButton, isShown: hasState('NO', 'FAIL') },
    { text: '处理', code: 'deal', isNextStep: true, isShown: hasState('NO'), run: handle },
    { text: '驳回', code: 'reject', danger: true, isShown: hasState('NO'), run: rejectOrder },
    {
      text: '删除',
      code: 'delete',
      danger: true,
      isShown: hasState('NO', 'FAIL'),
      run: (page, row) => page.handleDelete(row),
    },
  ],
} satisfies ListKind
