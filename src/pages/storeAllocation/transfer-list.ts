import { type Enumerated, getEnumKey } from '@/common/voucher'
import { audited, noAudit, voided } from '@/documents/list/list-kind'
import { type CardRow, isApproved, nameWithPart, organisationRow, type Tone, textRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

export const states = [noAudit, audited, voided]

interface Side {
  word: string
  /** The query parameters for the store and its warehouse, without the ending "Id". */
  store: string
  warehouse: string
}
const receiver: Side = { word: '调入', store: 'merchant', warehouse: 'warehouse' }
const sender: Side = { word: '调出', store: 'outMerchant', warehouse: 'outWarehouse' }

/**
 * Creates the search fields for both stores. The second store can only be chosen after the first, from the stores that trade with it. It
 * stays if the user changes the first one.
 */
const createStoreFields = (first: Side, second: Side): SearchField[] => {
  const id = `${first.store}Id`
  const warehouse = ({ word, store, warehouse: name }: Side) =>
    warehouseField(`${word}仓库`, { title: `${word}仓库`, name }, `${store}Id`)
  return [
    documentNumberField(),
    organisationField(`${first.word}机构`, { name: first.store }),
    warehouse(first),
    organisationField(
      `${second.word}机构`,
      { name: second.store, folded: true, isEnabled: values => Boolean(values[id]) },
      values => ({ superiorOrg: 2, searchable: { orgId: values[id], hasTransfer: true } }),
    ),
    warehouse(second),
  ]
}

export const receiverFirstFields = createStoreFields(receiver, sender)
export const createSenderFirstFields = (warehouse = receiver.warehouse) =>
  createStoreFields(sender, { ...receiver, warehouse })

export const receivingStoreRow = organisationRow('调入机构')
export const sendingStoreRow: CardRow = {
  ...receivingStoreRow,
  label: '调出机构',
  text: row => nameWithPart(row.outMerchantName, row.outWarehouseName),
}

const hideIfEmpty = (row: CardRow, key: string): CardRow => ({ ...row, isShown: document => Boolean(document[key]) })

export const deliveryEditorPath = '/pages/storeAllocation/transfersDeliveryManage/add'
/** The editors for deliveries and for their reviews, each with the permission that is needed to continue a draft. */
export const deliveryEditors = {
  [`${deliveryEditorPath}?confirm=true`]: 'transfersDeliveryManage:check',
  [deliveryEditorPath]: 'transfersHandle:update',
}

/** Shows the numbers of the delivery and of its acceptance, if there are any. */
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

/** Creates the row that shows how far the other store has processed an approved document. The text comes from the server. */
export const createProgressRow = (key: 'deliveryState' | 'confirmState'): CardRow => ({
  label: '配送状态',
  isShown: row => isApproved(row) && Boolean(row[key]),
  words: ({ [key]: state }) => [{ text: (state as Enumerated).text, tone: tones[getEnumKey(state)] ?? 'faint' }],
})

/** Shows who has processed the document, and when. */
export const processedByRow = hideIfEmpty(
  { label: '处理', text: ({ confirmName, confirmTime }) => `${confirmName ?? ''}(${confirmTime})` },
  'confirmTime',
)
