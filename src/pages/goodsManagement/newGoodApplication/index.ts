import { shallowReactive } from 'vue'
import { formatExactPrice, formatTwoToFourDecimals } from '@/common/number-format'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import { editButton, type ListKind } from '@/documents/list/list-kind'
import { requestPage } from '@/lists/paged-list'
import type { Option } from '@/select-model'
import { createOptionField, createOrganisationField } from '@/select-model/search-fields'
import { APPLICATIONS_PATH, applicationStates } from './applications'
import { openFormForRequestedProduct, rejectOrder } from './handle-application'

const goodsTypes = shallowReactive<Option[]>([])
const stateOptions = shallowReactive<Option[]>([])

const isInState =
  (...keys: string[]) =>
  (row: DocumentRow) =>
    keys.includes(getEnumKey(row.checkState))
const getEnumText = (enumValue: unknown) => (enumValue as Option | undefined)?.text ?? ''

/** The list of product applications, in which stores ask for new products to be added to the master data. */
export default {
  title: '新品申请',
  screenTitle: '新品申请',
  priceKind: null,
  defUrl: APPLICATIONS_PATH,
  fetchPage: (page, size, { startTime, endTime, ...query }) =>
    requestPage(APPLICATIONS_PATH, {
      'page.pn': page,
      'page.size': size,
      'search.create_at_gte': startTime,
      'search.create_at_lte': endTime,
      ...query,
    }),
  fields: [
    { textKey: 'keyword', placeholder: '请输入新品信息/名称' },
    createOrganisationField('申请机构'),
    createOptionField('商品类型', goodsTypes, { keyPrefix: 'goodsType' }),
    createOptionField('处理状态', stateOptions),
  ],
  optionUrl: `${APPLICATIONS_PATH}/optionData`,
  optionLists: { goodsTypes, checkStates: stateOptions },
  states: applicationStates,
  hasStateField: false,
  stateKey: 'checkState',
  getCardTitle: row => String(row.name ?? ''),
  rows: [
    { label: '条码', text: row => row.code || '暂无条码' },
    { label: '单位', text: row => `${row.unit || '-'}　规格：${row.goodsSpec || '-'}` },
    { label: '商品类型', text: row => getEnumText(row.goodsType) },
    {
      label: '类别',
      showsWholeText: true,
      text: row =>
        `${row.categoryName ?? ''}　${formatExactPrice(row.purchasePrice, 'PURCHASE_PRICE')}/${formatTwoToFourDecimals(row.price)}`,
    },
    { label: '驳回原因', text: row => row.rejectReason, showsWholeText: true, isShown: isInState('FAIL') },
    { label: '制单', text: row => `${row.operatorName ?? ''} / ${row.createAt ?? ''}` },
    {
      label: '处理',
      text: row => `${row.checkName ?? ''} / ${row.checkTime ?? ''}`,
      isShown: isInState('SUCCESS', 'FAIL'),
    },
  ],
  footerRow: null,
  countLabel: '新品数量',
  showsServerCount: true,
  totals: [],
  draftEditors: { goodsAdd: 'newGoodApplication:deal' },
  buttons: [
    { text: '查看', permission: 'show', isShown: isInState('SUCCESS'), run: (page, row) => page.showMsg(row.id) },
    { ...editButton, isShown: isInState('NO', 'FAIL') },
    { text: '处理', permission: 'deal', isNextStep: true, isShown: isInState('NO'), run: openFormForRequestedProduct },
    { text: '驳回', permission: 'reject', isDestructive: true, isShown: isInState('NO'), run: rejectOrder },
    {
      text: '删除',
      permission: 'delete',
      isDestructive: true,
      isShown: isInState('NO', 'FAIL'),
      run: (page, row) => page.handleDelete(row),
    },
  ],
} satisfies ListKind
