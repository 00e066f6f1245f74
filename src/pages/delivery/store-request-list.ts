import { isIdSet } from '@/common/ids'
import type { DocumentRow } from '@/common/voucher'
import { type ListKind, type ListState, viewButton } from '@/documents/list/list-kind'
import {
  createOrganisationCardRow,
  createQuantityAmountCardRow,
  createTextCardRow,
  type DocumentCardRow,
  hasDeliveryOrReturn,
  isApproved,
} from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import {
  createDeliveringCentreField,
  createDocumentNumberField,
  createOptionField,
  createStoreField,
  createWarehouseField,
  enabledOnlyOptions,
} from '@/select-model/search-fields'

const states: readonly ListState[] = [
  { value: 'NO', text: '未配货', tone: 'faint' },
  { value: 'DELIVERY', text: '已配货', tone: 'good' },
  { value: 'EXPIRE', text: '已过期', tone: 'danger' },
]

interface RequestKind {
  /** "要货" (request for a delivery) or "退货" (request for a return). */
  actionName: string
  voucherType: string
  /** The path of the editor in which the store created its request. The distribution centre can only view the request there. */
  requestEditorPath: string
  /** The path of the editor for the delivery or return that fulfils the request. */
  answerEditorPath: string
  rows?: readonly DocumentCardRow[]
  /** A field that is set once the request is being processed in another way, for example by a sorting task. */
  processingField?: keyof DocumentRow
}

/** Whether a store's request is already being processed: in a delivery, a return or a summary of requests, or as `processingField` says. */
function isBeingProcessed(row: DocumentRow, processingField?: keyof DocumentRow): boolean {
  if (hasDeliveryOrReturn(row) || isIdSet(row.summaryVoucherId)) return true
  return processingField ? isIdSet(row[processingField]) : false
}

/** Returns the search fields for requests: document number, distribution centre, store and the store's warehouse. */
function createRequestSearchFields(actionName: string): SearchField[] {
  const storeField = createStoreField(`${actionName}门店`, { enabledOnly: true })
  return [
    createDocumentNumberField(),
    createDeliveringCentreField(enabledOnlyOptions),
    // the store isn't cleared when the user chooses another centre
    { ...storeField, dependsOn: undefined },
    createWarehouseField(`${actionName}仓库`, { enabledOnly: true }),
  ]
}

/** Returns the buttons of a request: one shows it, the other opens a new delivery or return. Each request can be processed only once. */
const createRequestButtons = ({
  requestEditorPath,
  answerEditorPath,
  processingField,
}: RequestKind): ListKind['buttons'] => [
  // with `show`, the editor is read-only
  { ...viewButton, run: (page, { id }) => page.openScreen(requestEditorPath, id, { show: '1' }) },
  {
    text: '处理',
    permission: 'handle',
    isShown: row => isApproved(row) && !isBeingProcessed(row, processingField),
    // without an id, the editor creates a new document
    run: (page, row) => page.openScreen(answerEditorPath, '', { data: JSON.stringify(row) }),
  },
]

/** Creates the list in which a distribution centre processes the approved requests of stores. */
export function createStoreRequestList(requestKind: RequestKind) {
  const { actionName, voucherType, answerEditorPath, rows = [] } = requestKind
  return {
    title: `${actionName}申请处理`,
    voucherType,
    priceKind: 'DELIVERY_PRICE',
    permissionPrefix: 'requireGoodsHandle:',
    // only stores create requests
    createPermission: null,
    filters: { timeType: 'check', type: 'DELIVERY', state: 'AUDIT' },
    fields: [
      ...createRequestSearchFields(actionName),
      createOptionField('配送状态', states, { keyPrefix: 'deliveryState' }),
    ],
    states,
    stateKey: 'deliveryState',
    // the field 配送状态 above replaces the usual one for the state
    hasStateField: false,
    rows: [
      createTextCardRow('配送中心', 'centreName'),
      createOrganisationCardRow(`${actionName}门店`),
      createQuantityAmountCardRow(),
      ...rows,
    ],
    buttons: createRequestButtons(requestKind),
    // Offer the drafts of deliveries and returns here, too: users who process requests may not have access to their lists. The value is the
    // permission that users need to continue a draft.
    draftEditors: { [answerEditorPath]: 'requireGoodsHandle:handle' },
  } satisfies ListKind
}
