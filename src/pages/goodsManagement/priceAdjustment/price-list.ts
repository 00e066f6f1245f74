import { getEnumKey } from '@/common/voucher'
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
import { textRow } from '@/lists/card-rows'
import { documentNumberField, optionField, organisationField } from '@/select-model/search-fields'
import { effectiveModes } from './adjusted'

/** Creates the options for the list of one kind of price adjustment. `overrides` are its differences from the other kinds. */
export const createPriceList = (title: string, type: string, overrides: Partial<ListKind> = {}): ListKind => ({
  title,
  voucherType: `SL_GOODS_ADJUST_${type}`,
  priceKind: null,
  fields: [
    documentNumberField('keyword'),
    organisationField('调价机构'),
    optionField('生效状态', effectiveModes, { placeholder: '请选择生效方式', name: 'effectiveMode' }),
  ],
  states: [noAudit, audited, inReview],
  getCardTitle: row => (Number(row.orgRange) === 1 ? String(row.merchantNames ?? '') : '全部机构'),
  rows: [
    textRow('单据编号', 'no'),
    {
      label: '生效方式',
      text: ({ effectiveMode, effectStatus }) => {
        const mode = effectiveModes.find(({ value }) => value === getEnumKey(effectiveMode))
        return `${mode?.text ?? ''}（${Number(effectStatus ?? 1) === 0 ? '未生效' : '已生效'}）`
      },
    },
    textRow('生效日期', 'effectiveTime'),
  ],
  totals: [],
  ...overrides,
})

/** Adds a button (同步) to each approved document in a list, which sends its prices to the stores' electronic shelf labels and scales. */
export const withSyncButton: Partial<ListKind> = {
  buttons: [
    viewButton,
    editButton,
    {
      text: '同步',
      code: 'sync',
      isShown: row => getEnumKey(row.state) === 'AUDIT',
      run: (_, row) => offerSync(row.id, 'choose'),
    },
    deleteButton,
  ],
}
