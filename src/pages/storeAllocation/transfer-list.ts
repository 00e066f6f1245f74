import { type Enumerated, getEnumKey } from '@/common/voucher'
import { audited, noAudit, voided } from '@/documents/list/list-kind'
import { type CardRow, isApproved, nameWithPart, organisationRow, type Tone, textRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export const states = [noAudit, audited, voided]

interface Side {
  /** The word before 机构 (organisation) and 仓库 (warehouse) in the labels. */
  labelPrefix: string
  /** The names of the query parameters for the store and its warehouse, without the "Id" at the end. */
  storeKey: string
  warehouseKey: string
}
const receiver: Side = { labelPrefix: '调入', storeKey: 'merchant', warehouseKey: 'warehouse' }
const sender: Side = { labelPrefix: '调出', storeKey: 'outMerchant', warehouseKey: 'outWarehouse' }

/**
 * Creates the search fields for both stores. The user chooses the first store, and then the second one from the stores that trade with the
 * first. If the user changes the first store later, the second one stays.
 */
const createStoreFields = (first: Side, second: Side): SearchField[] => {
  const firstStoreId = `${first.storeKey}Id`
  const createStoreWarehouseField = ({ labelPrefix, storeKey, warehouseKey }: Side) =>
    warehouseField(`${labelPrefix}仓库`, { title: `${labelPrefix}仓库`, name: warehouseKey }, `${storeKey}Id`)
  return [
    documentNumberField(),
    organisationField(`${first.labelPrefix}机构`, { name: first.storeKey }),
    createStoreWarehouseField(first),
    organisationField(
      `${second.labelPrefix}机构`,
      { name: second.storeKey, folded: true, isEnabled: values => Boolean(values[firstStoreId]) },
      values => ({ superiorOrg: 2, searchable: { orgId: values[firstStoreId], hasTransfer: true } }),
    ),
    createStoreWarehouseField(second),
  ]
}

export const receiverFirstFields = createStoreFields(receiver, sender)
export const createSenderFirstFields = (warehouseKey = receiver.warehouseKey) =>
  createStoreFields(sender, { ...receiver, warehouseKey })

export const receivingStoreRow = organisationRow('调入机构')
export const sendingStoreRow: CardRow = {
  ...receivingStoreRow,
  label: '调出机构',
  text: row => nameWithPart(row.outMerchantName, row.outWarehouseName),
}

const hideIfEmpty = (row: CardRow, key: string): CardRow => ({ ...row, isShown: document => Boolean(document[key]) })

export const deliveryEditorPath = '/pages/storeAllocation/transfersDeliveryManage/add'
/** The paths of the editors for deliveries and for their reviews, each with the permission that users need to continue a draft. */
export const deliveryEditors = {
  [`${deliveryEditorPath}?confirm=true`]: 'transfersDeliveryManage:check',
  [deliveryEditorPath]: 'transfersHandle:update',
}

/** The card rows for the numbers of the delivery and of its acceptance. A missing number has no row. */
export const followUpRows = [
  hideIfEmpty(textRow('配送单号', 'deliverVoucherNo'), 'deliverVoucherNo'),
  hideIfEmpty(textRow('验收单号', 'checkOrderNo'), 'checkOrderNo'),
]

const tones: Record<string, Tone> = {
  NO: 'warning',
  RECHECK: 'danger',
  EXPIRE: 'faint',
  DELIVERY: 'good',
  FINISH: 'good',
}

/** Creates the card row that shows how far the other store has processed an approved document. The server sends the text. */
export const createProgressRow = (key: 'deliveryState' | 'confirmState'): CardRow => ({
  label: '配送状态',
  isShown: row => isApproved(row) && Boolean(row[key]),
  words: ({ [key]: state }) => [{ text: (state as Enumerated).text, tone: tones[getEnumKey(state)] ?? 'faint' }],
})

/** The card row that shows who has processed the document, and when. */
export const processedByRow = hideIfEmpty(
  { label: '处理', text: ({ confirmName, confirmTime }) => `${confirmName ?? ''}(${confirmTime})` },
  'confirmTime',
)
