import { type EnumValue, getEnumKey } from '@/common/voucher'
import { approvedState, unapprovedState, voidState } from '@/documents/list/list-kind'
import {
  appendNameInBrackets,
  createOrganisationCardRow,
  createTextCardRow,
  type DocumentCardRow,
  isApproved,
  type Tone,
} from '@/lists/card-rows'
import type { SearchField, SearchValues } from '@/lists/search-form'
import {
  createDocumentNumberField,
  createOrganisationField,
  createWarehouseField,
  GENERAL_QUERY,
} from '@/select-model/search-fields'

export const transferStates = [unapprovedState, approvedState, voidState]

interface StoreSide {
  /** The word before 机构 (organisation) and 仓库 (warehouse) in the labels. */
  labelPrefix: string
  /** The names of the query parameters for the store and its warehouse, without the "Id" at the end. */
  storeKey: string
  warehouseKey: string
}
const receivingSide: StoreSide = { labelPrefix: '调入', storeKey: 'merchant', warehouseKey: 'warehouse' }
const sendingSide: StoreSide = { labelPrefix: '调出', storeKey: 'outMerchant', warehouseKey: 'outWarehouse' }

/** Creates the search fields for both stores and their warehouses. The user chooses the first store before the second one. */
const createStoreSearchFields = (first: StoreSide, second: StoreSide): SearchField[] => [
  createDocumentNumberField(),
  createOrganisationField(`${first.labelPrefix}机构`, { keyPrefix: first.storeKey }),
  createStoreWarehouseField(first),
  createPartnerStoreField(second, `${first.storeKey}Id`),
  createStoreWarehouseField(second),
]

/** Creates the search field for the partner store. It offers the stores that have transfers with the first store. */
function createPartnerStoreField({ labelPrefix, storeKey }: StoreSide, firstStoreIdKey: string): SearchField {
  const isFirstStoreChosen = (values: SearchValues) => Boolean(values[firstStoreIdKey])
  const getPartnerQuery = (values: SearchValues) => ({
    ...GENERAL_QUERY,
    searchable: { orgId: values[firstStoreIdKey], hasTransfer: true },
  })
  const options = { keyPrefix: storeKey, isHiddenWhenCollapsed: true, isEnabled: isFirstStoreChosen }
  return createOrganisationField(`${labelPrefix}机构`, options, getPartnerQuery)
}

/** Creates the search field for a store's warehouse. The user chooses the store first. */
function createStoreWarehouseField({ labelPrefix, storeKey, warehouseKey }: StoreSide): SearchField {
  const label = `${labelPrefix}仓库`
  const storeIdKey = `${storeKey}Id`
  return createWarehouseField(label, { title: label, keyPrefix: warehouseKey, organisationKey: storeIdKey })
}

export const incomingTransferSearchFields = createStoreSearchFields(receivingSide, sendingSide)
export const createOutgoingTransferSearchFields = (receivingWarehouseKey = receivingSide.warehouseKey) =>
  createStoreSearchFields(sendingSide, { ...receivingSide, warehouseKey: receivingWarehouseKey })

export const receivingStoreRow = createOrganisationCardRow('调入机构')
export const sendingStoreRow: DocumentCardRow = {
  ...receivingStoreRow,
  label: '调出机构',
  text: row => appendNameInBrackets(row.outMerchantName, row.outWarehouseName),
}

const hideRowIfEmpty = (row: DocumentCardRow, key: string): DocumentCardRow => ({
  ...row,
  isShown: document => Boolean(document[key]),
})

export const deliveryEditorPath = '/pages/storeAllocation/transfersDeliveryManage/add'
/** The paths of the editors for deliveries and for their reviews, each with the permission that users need to continue a draft. */
export const deliveryEditorPermissions = {
  [`${deliveryEditorPath}?confirm=true`]: 'transfersDeliveryManage:check',
  [deliveryEditorPath]: 'transfersHandle:update',
}

/** The card rows for the document numbers of the delivery and its acceptance. A row is hidden if its number is missing. */
export const followUpNumberRows = [
  hideRowIfEmpty(createTextCardRow('配送单号', 'deliverVoucherNo'), 'deliverVoucherNo'),
  hideRowIfEmpty(createTextCardRow('验收单号', 'checkOrderNo'), 'checkOrderNo'),
]

const progressTones: Record<string, Tone> = {
  NO: 'warning',
  RECHECK: 'danger',
  EXPIRE: 'faint',
  DELIVERY: 'good',
  FINISH: 'good',
}

/** Creates the card row that shows how far the other store has processed an approved document. The server sends the text. */
export const createProgressRow = (key: 'deliveryState' | 'confirmState'): DocumentCardRow => ({
  label: '配送状态',
  isShown: row => isApproved(row) && Boolean(row[key]),
  getStatusLabels: row => {
    const state = row[key] as EnumValue
    return [{ text: state.text, tone: progressTones[getEnumKey(state)] ?? 'faint' }]
  },
})

export const processedByRow = hideRowIfEmpty(
  { label: '处理', text: ({ confirmName, confirmTime }) => `${confirmName ?? ''}(${confirmTime})` },
  'confirmTime',
)
