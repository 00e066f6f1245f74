import { keyOf } from '@/common/voucher'
import {
  audited,
  deleteButton,
  editButton,
  inReview,
  type ListKind,
  noAudit,
  viewButton,
} from '@/documents/list/list-kind'
import { offerSync } from '@/documents/sync/offer-sync'
import { field } from '@/lists/card-rows'
import { documentNo, optionField, organisationField } from '@/select-model/search-fields'
import { modes } from './adjusted'

/** Creates the list definition for one kind of price adjustment. */
export const priceList = (title: string, type: string, more: Partial<ListKind> = {}): ListKind => ({
  title,
  voucherType: `SL_GOODS_ADJUST_${type}`,
  priceKind: null,
  fields: [
    documentNo('keyword'),
    organisationField('调价机构'),
    optionField('生效状态', modes, { placeholder: '请选择生效方式', name: 'effectiveMode' }),
  ],
  states: [noAudit, audited, inReview],
  head: row => (Number(row.orgRange) === 1 ? String(row.merchantNames ?? '') : '全部机构'),
  rows: [
    field('单据编号', 'no'),
    {
      label: '生效方式',
      text: ({ effectiveMode, effectStatus }) => {
        const mode = modes.find(({ value }) => value === keyOf(effectiveMode))
        return `${mode?.text ?? ''}（${Number(effectStatus ?? 1) === 0 ? '未生效' : '已生效'}）`
      },
    },
    field('生效日期', 'effectiveTime'),
  ],
  totals: [],
  ...more,
})

/** Adds a button that sends the prices of an approved document to the stores' electronic shelf labels and scales. */
export const withSync: Partial<ListKind> = {
  buttons: [
    viewButton,
    editButton,
    {
      text: '同步',
      code: 'sync',
      shown: row => keyOf(row.state) === 'AUDIT',
      run: (_, row) => offerSync(row.id, 'choose'),
    },
    deleteButton,
  ],
}
