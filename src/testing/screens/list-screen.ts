import { vi } from 'vitest'
import type { PriceKind } from '@/common/session'
import type { DocumentRow } from '@/common/voucher'
import type { DocumentListMixin } from '@/documents/list/document-list'
import type { RowButton } from '@/documents/list/list-kind'
import { creationAndApprovalRow, type DocumentCardRow, type StatusLabel } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import type { StandInServer } from '@/testing/desk'
import { exampleValues } from './example-values'
import { addHiddenPrices, describeTotals, findDifferences, isNotZero, type ScreenTable } from './screen-table'

/** The fields that decide which texts and buttons a card has. The states of the list itself are added to those in `state`. */
const enumFields: Readonly<Record<string, readonly string[]>> = {
  state: ['NOAUDIT', 'AUDIT', 'REVIEW', 'ZUOFEI', 'REJECT', 'FINISH', 'DISABLED'],
  checkState: ['NO', 'SUCCESS', 'FAIL'],
  confirmState: ['NO', 'RECHECK', 'FINISH'],
  deliveryState: ['NO', 'DELIVERY', 'EXPIRE'],
  handleState: ['NO', 'PICKING', 'FINISH', 'STORE_OUT', 'STORE_IN'],
  balanceMode: ['CASH'],
  orderState: ['WAIT_PAID', 'START_STOCKING', 'TIMEOUT', 'CANCELLED'],
  orderType: ['SELF'],
  payState: ['YIFUKUAN', 'WEIFUKUAN'],
  refundState: ['NO', 'PART', 'ALL'],
  paymentState: ['NORMAL', 'SETTLED_PARTIAL', 'SETTLED'],
  paymentSettleState: ['NORMAL', 'PAY_PARTIAL', 'SETTLED', 'PAYOFF'],
  settleState: ['NO', 'PAY_PARTIAL', 'PAYOFF'],
  statementState: ['NO', 'SETTLED_PARTIAL', 'SETTLED'],
  effectiveMode: ['IMMEDIATELY', 'DELAYED'],
  orgRange: ['1', '2'],
  goodsType: ['NORMAL', 'WEIGH', 'NUMBER', 'COMBINATION', 'SPLIT', 'MIXED', 'CODE'],
  supplierType: ['NORMAL'],
  type: ['LADDER', 'SINGLE_LADDER', 'COUNT_LADDER', 'AMOUNT_LADDER'],
  vipType: ['A', 'V', 'N', 'K'],
}

const sourceDocuments = JSON.stringify([{ no: '{first source}' }])
const approvedRow: DocumentRow = {
  ...exampleValues,
  ...Object.fromEntries(Object.keys(enumFields).map(field => [field, { key: '', text: `{${field}}` }])),
  ...{ id: '1', no: '{no}', state: { key: 'AUDIT', text: '' }, useState: 0 },
  ...{ applyVouchers: sourceDocuments, purchaseTaskVouchers: sourceDocuments },
}
/** Documents that differ from the others in something else than an enum field. */
const otherRows = {
  'with two sources': { purchaseTaskVouchers: JSON.stringify([{ no: '{first source}' }, { no: '{second source}' }]) },
  used: { useState: 1 },
  'not expired': { validityTime: '2999-12-31' },
  'not in effect': { effectStatus: 0 },
  settled: { hasSale: true },
  'waiting for the store': { orderState: 'WAIT_PAID', payState: 'YIFUKUAN' },
  'used by others': { useId: 2 },
  'shared by all stores': { hasChain: 1 },
  'for all organisations': { hasAllMerchant: true },
  'with a summary': { summaryVoucherId: '8' },
  'with a pick list': { hasPickVoucher: true },
  'with a delivery': { deliveryVouchers: '{no}' },
}

export async function describeList(table: ScreenTable, page: DocumentListMixin, server: StandInServer): Promise<void> {
  await waitForServer(page)
  const { fields } = page.form
  table.add('search', ...fields.map(field => describeSearchField(field, fields)))
  table.add('query', ...(await getSearchParameters(page, server)))

  page.list.rows = [approvedRow]
  table.add('totals', ...describeTotals(page.totals))
  describeCards(table, page)
}

/** Waits for the first rows, and for the options of the search fields. Some cards show the texts of these options. */
async function waitForServer({ list, kind }: DocumentListMixin): Promise<void> {
  const optionLists = Object.values(kind.optionLists ?? {})
  const isLoaded = () => list.status !== 'loading' && optionLists.every(options => options.length > 0)
  await vi.waitUntil(isLoaded, { interval: 1, timeout: 10_000 })
}

/** Returns the placeholder of a search field, and the fields that the user has to fill in first. */
function describeSearchField({ placeholder, isEnabled }: SearchField, fields: readonly SearchField[]): string {
  if (!isEnabled || isEnabled({})) return placeholder
  const fieldsToFillFirst = fields.filter(({ idKey }) => idKey && isEnabled({ [idKey]: '?' }))
  return `${placeholder} (after ${fieldsToFillFirst.map(field => field.placeholder)})`
}

/**
 * Fills in all search fields, and returns the parameters of the request. If a parameter has the value of the field `keyword`, this is
 * "title={keyword}", or just "keyword" for the same name.
 */
async function getSearchParameters(page: DocumentListMixin, server: StandInServer): Promise<string[]> {
  const { fields, values } = page.form
  const keys = fields.flatMap(({ textKey, idKey = textKey }) => [textKey, idKey])
  for (const key of keys) values[key] = `{${key}}`
  page.form.startSearch()
  await page.search()

  const requests = await server.getRequests('')
  const isForPage = ({ query }: (typeof requests)[number]) => Object.keys(query).some(name => name.startsWith('page'))
  const { query = {} } = requests.filter(isForPage).at(-1) ?? {}
  const parameters = Object.entries(query).filter(([name]) => !name.startsWith('page'))
  return parameters.map(([name, value]) => (value === `{${name}}` ? name : `${name}=${value}`))
}

function describeCards(table: ScreenTable, page: DocumentListMixin): void {
  const card = describeCard(page, approvedRow)
  table.add('card', ...card)
  const emptyCard = describeCard(page, { id: '1', no: '{no}' })
  table.add('card without values', ...findDifferences(emptyCard, card).filter(isNotZero))

  const listStates = (page.kind.states ?? []).map(({ value }) => value)
  const states = new Set([...enumFields.state!, ...listStates])
  const allEnumFields = { ...enumFields, state: [...states] }
  for (const [field, keys] of Object.entries(allEnumFields)) describeEnum(table, page, field, keys)

  for (const [label, changes] of Object.entries(otherRows)) {
    table.addDifferences(label, describeCard(page, changeApprovedRow(changes)), card)
  }
  describeUnapprovedCard(table, page)
  addHiddenPrices(table, 'card', () => describeCard(page, approvedRow))
}

/** Adds how the card depends on an enum field. Keys with the same effect share a line. */
function describeEnum(table: ScreenTable, page: DocumentListMixin, field: string, keys: readonly string[]): void {
  const card = describeCard(page, approvedRow)
  const keysByEffect = new Map<string, string[]>()
  for (const key of keys) {
    const row = changeApprovedRow({ [field]: { key, text: `{${field}}` } })
    const effect = findDifferences(describeCard(page, row), card).join(' | ')
    keysByEffect.set(effect, [...(keysByEffect.get(effect) ?? []), key])
  }
  for (const [effect, sameKeys] of keysByEffect) table.add(`${field} ${sameKeys.join(', ')}`, effect)
}

/** Returns a row that inherits all other fields, because copying them for each change would take most of the test's time. */
const changeApprovedRow = (changes: Partial<DocumentRow>): DocumentRow =>
  Object.assign(Object.create(approvedRow), changes)

/** Only approved documents are processed further, so unapproved ones should show no progress, even if the server sends it. */
function describeUnapprovedCard(table: ScreenTable, page: DocumentListMixin): void {
  const state = { key: 'NOAUDIT', text: '' }
  const progress = { deliveryState: { key: 'NO', text: '?' }, confirmState: { key: 'NO', text: '?' } }
  const texts = describeCard(page, changeApprovedRow({ state, ...progress }))
  table.addChanges('progress before the approval', texts, describeCard(page, changeApprovedRow({ state })))
}

/** Returns the texts on a document's card, and its buttons. */
function describeCard(page: DocumentListMixin, row: DocumentRow): string[] {
  const { getCardTitle, rows, priceKind, cardComponent, footerRow = creationAndApprovalRow } = page.kind
  const hasFooter = footerRow && !cardComponent
  const allRows = hasFooter ? [...rows, footerRow] : rows
  const shownRows = allRows.filter(({ isShown }) => isShown?.(row) ?? true)

  // badges with a text from the server say nothing about the list
  const badges = page.getStateBadges(row).filter(({ text }) => !text.startsWith('{'))
  const texts = [
    getCardTitle?.(row) ?? '',
    ...badges.map(describeStatus),
    ...shownRows.map(cardRow => describeCardRow(cardRow, row, priceKind)),
    ...page.getRowButtons(row).map(button => describeButton(button, row)),
  ]
  return texts.filter(Boolean)
}

function describeCardRow(cardRow: DocumentCardRow, row: DocumentRow, priceKind: PriceKind | null): string {
  const { label, text, getStatusLabels } = cardRow
  const statusLabels = getStatusLabels?.(row) ?? []
  return `${label}：${text?.(row, priceKind) ?? ''}${statusLabels.map(describeStatus).join('')}`
}

const describeStatus = (status?: StatusLabel): string => (status ? `[${status.text} ${status.tone}]` : '')

function describeButton({ text, isNextStep }: RowButton, row: DocumentRow): string {
  const isHighlighted = typeof isNextStep === 'function' ? isNextStep(row) : isNextStep
  return `(${text}${isHighlighted ? '!' : ''})`
}
