import { type Enumerated, keyOf } from '@/common/voucher'
import { audited, noAudit, voided } from '@/documents/list/list-kind'
import { type CardRow, field, isApproved, place, type Tone, within } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

export const states = [noAudit, audited, voided]

interface Side {
  word: string
  /** The name under which the list searches for the store, and for its warehouse. */
  store: string
  warehouse: string
}
const receiver: Side = { word: '调入', store: 'merchant', warehouse: 'warehouse' }
const sender: Side = { word: '调出', store: 'outMerchant', warehouse: 'outWarehouse' }

/** The store is chosen first, then the other one among those with which it deals. That one stays when the first changes. */
const between = (first: Side, second: Side): SearchField[] => {
  const id = `${first.store}Id`
  const warehouse = ({ word, store, warehouse: name }: Side) =>
    warehouseField(`${word}仓库`, { title: `${word}仓库`, name }, `${store}Id`)
  return [
    documentNo(),
    organisationField(`${first.word}机构`, { name: first.store }),
    warehouse(first),
    organisationField(
      `${second.word}机构`,
      { name: second.store, folded: true, enabled: values => Boolean(values[id]) },
      values => ({ superiorOrg: 2, searchable: { orgId: values[id], hasTransfer: true } }),
    ),
    warehouse(second),
  ]
}

export const byReceiver = between(receiver, sender)
export const bySender = (warehouse = receiver.warehouse) => between(sender, { ...receiver, warehouse })

export const into = place('调入机构')
export const outOf: CardRow = {
  ...into,
  label: '调出机构',
  text: row => within(row.outMerchantName, row.outWarehouseName),
}

const ifThere = (row: CardRow, key: string): CardRow => ({ ...row, shown: document => Boolean(document[key]) })

export const delivery = '/pages/storeAllocation/transfersDeliveryManage/add'
/** A delivery is also opened from its application, and for its review. */
export const deliveryEditors = {
  [`${delivery}?confirm=true`]: 'transfersDeliveryManage:check',
  [delivery]: 'transfersHandle:update',
}

/** The delivery that an application has led to, and its acceptance. */
export const followers = [
  ifThere(field('配送单号', 'deliverVoucherNo'), 'deliverVoucherNo'),
  ifThere(field('验收单号', 'checkOrderNo'), 'checkOrderNo'),
]

const tones: Record<string, Tone> = {
  NO: 'warning',
  RECHECK: 'danger',
  EXPIRE: 'faint',
  DELIVERY: 'good',
  FINISH: 'good',
}

/** How far the other side has come with an approved one, in the server's words. */
export const progress = (key: 'deliveryState' | 'confirmState'): CardRow => ({
  label: '配送状态',
  shown: row => isApproved(row) && Boolean(row[key]),
  words: ({ [key]: state }) => [{ text: (state as Enumerated).text, tone: tones[keyOf(state)] ?? 'faint' }],
})

/** Who has dealt with it, and when. */
export const handled = ifThere(
  { label: '处理', text: ({ confirmName, confirmTime }) => `${confirmName ?? ''}(${confirmTime})` },
  'confirmTime',
)
