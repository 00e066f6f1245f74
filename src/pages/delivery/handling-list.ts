import { isId } from '@/common/ids'
import type { DocumentRow } from '@/common/voucher'
import { type ListKind, type ListState, viewButton } from '@/documents/list/list-kind'
import { type CardRow, countAndAmount, field, isAnswered, isApproved, place } from '@/lists/card-rows'
import { deliveryFields, openPlaces, optionField } from '@/select-model/search-fields'

const states: readonly ListState[] = [
  { value: 'NO', text: '未配货', tone: 'faint' },
  { value: 'DELIVERY', text: '已配货', tone: 'good' },
  { value: 'EXPIRE', text: '已过期', tone: 'danger' },
]

interface Requests {
  /** "要货" or "退货" */
  word: string
  voucherType: string
  /** The store's own editor, where its request can be looked at. */
  request: string
  /** The editor of what answers it. */
  answer: string
  rows?: readonly CardRow[]
  /** What else keeps a request from being answered here. */
  taken?: keyof DocumentRow
}

/** The approved requests of a centre's stores, each to be answered once. */
export const handlingList = ({ word, voucherType, request, answer, rows = [], taken }: Requests) =>
  ({
    title: `${word}申请处理`,
    voucherType,
    priceKind: 'DELIVERY_PRICE',
    permissions: 'requireGoodsHandle:',
    creates: null,
    filters: { timeType: 'check', type: 'DELIVERY', state: 'AUDIT' },
    fields: [
      // another centre leaves the store that was chosen after it
      ...deliveryFields(word, openPlaces)
        .filter(({ id }) => id !== 'centreWarehouseId')
        .map(field => ({
          ...field,
          folded: field.folded && field.id !== 'centreId',
          within: field.id === 'orgId' ? undefined : field.within,
        })),
      optionField('配送状态', states, { name: 'deliveryState' }),
    ],
    states,
    stateKey: 'deliveryState',
    stateHint: null,
    rows: [field('配送中心', 'centreName'), place(`${word}门店`), countAndAmount(), ...rows],
    buttons: [
      { ...viewButton, run: (page, { id }) => page.openBeside(request, id, { show: '1' }) },
      {
        text: '处理',
        code: 'handle',
        shown: row =>
          isApproved(row) && !isAnswered(row) && !isId(row.summaryVoucherId) && !(taken && isId(row[taken])),
        run: (page, row) => page.openBeside(answer, '', { data: JSON.stringify(row) }),
      },
    ],
    // whoever handles requests may see no other list
    editors: { [answer]: 'requireGoodsHandle:handle' },
  }) satisfies ListKind
