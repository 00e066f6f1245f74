import { type DocumentRow, getEnumKey } from '@/common/voucher'
import {
  approvedState,
  deleteButton,
  editButton,
  inReviewState,
  type ListKind,
  unapprovedState,
  viewButton,
} from '@/documents/list/list-kind'
import { openPriceSync } from '@/documents/sync/offer-sync'
import { createTextCardRow } from '@/lists/card-rows'
import { createDocumentNumberField, createOptionField, createOrganisationField } from '@/select-model/search-fields'
import { CHOSEN_ORGANISATIONS, effectiveModes } from './adjustable-fields'

/** Returns when the prices take effect, and in brackets whether they already have. */
function formatEffectiveMode({ effectiveMode, effectStatus }: DocumentRow): string {
  const mode = effectiveModes.find(({ value }) => value === getEnumKey(effectiveMode))
  // without a status, the prices are in effect
  const isInEffect = Number(effectStatus ?? 1) !== 0
  return `${mode?.text ?? ''}（${isInEffect ? '已生效' : '未生效'}）`
}

/** Describes the screen that lists one kind of price adjustment. `overrides` contains what is different for this kind. */
export const createPriceAdjustmentList = (
  title: string,
  type: string,
  overrides: Partial<ListKind> = {},
): ListKind => ({
  title,
  voucherType: `SL_GOODS_ADJUST_${type}`,
  priceKind: null,
  fields: [
    createDocumentNumberField('keyword'),
    createOrganisationField('调价机构'),
    createOptionField('生效状态', effectiveModes, { placeholder: '请选择生效方式', keyPrefix: 'effectiveMode' }),
  ],
  states: [unapprovedState, approvedState, inReviewState],
  getCardTitle: row => (Number(row.orgRange) === CHOSEN_ORGANISATIONS ? String(row.merchantNames ?? '') : '全部机构'),
  rows: [
    createTextCardRow('单据编号', 'no'),
    { label: '生效方式', text: formatEffectiveMode },
    createTextCardRow('生效日期', 'effectiveTime'),
  ],
  totals: [],
  ...overrides,
})

/**
 * Adds a button (同步) to each approved document in a list. The button sends the document's prices to the stores' electronic shelf labels and
 * scales.
 */
export const syncButtonOptions: Partial<ListKind> = {
  buttons: [
    viewButton,
    editButton,
    {
      text: '同步',
      permission: 'sync',
      isShown: row => getEnumKey(row.state) === 'AUDIT',
      run: (_, row) => openPriceSync(row.id, 'chooseDevices'),
    },
    deleteButton,
  ],
}
