import { vi } from 'vitest'
import type { RequestData } from '@/common/http'
import { getUserInfo } from '@/common/session'
import {
  type DocumentRow,
  type GoodsLine,
  type LineOperation,
  NEW_LINE,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { LinePopup } from '@/documents/goods/line-popup'
import { createDocumentList, type DocumentListMixin, type ListDefinition } from '@/documents/list/document-list'
import { creationAndApprovalRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { storage } from '@/platform/storage'
import { SelectDocuments } from '@/select-model'
import { openEditor, openScreen, type StandInServer, waitForDialog } from './desk'
import { renderLines } from './rendered-lines'

/** Explains the table of a test that compares all texts on the screens of some features. */
export const TABLE_NOTES = `- {merchantName} is the text in this field of the document or line, and {count}.000 the formatted number. Other numbers are calculated.
- A "*" marks header rows that are required, and numbers that the user can edit.
- Lines such as "state AUDIT" or "popup without COST_PRICE" only contain what differs from the complete card or popup above them. "no 附件"
  means that the row 附件 is missing.`

// ---- the data: each field has another value ----

const textFields = [
  ...[
    'merchantName',
    'warehouseName',
    'supplierName',
    'purchaseName',
    'transferOutName',
    'transferInName',
    'centreName',
  ],
  ...['createMerchantName', 'operatorName', 'operatorTime', 'checkName', 'checkTime', 'title', 'remark', 'checkArea'],
  ...['subName', 'typeName', 'orderNo', 'orderName', 'checkVoucherNo', 'saleVoucherNo', 'storeVoucherNo', 'takeCode'],
  ...[
    'storeInVoucherNo',
    'useCount',
    'lastStoreDate',
    'saleTime',
    'planTypeText',
    'planRangeText',
    'no',
    'code',
    'name',
  ],
  ...['goodsSpec', 'unit', 'categoryName', 'brandName', 'goodsNo', 'goodsCode', 'goodsName', 'areaName', 'batchNo'],
  ...['locationName', 'inLocationName', 'outLocationName'],
]
const numberFields = [
  ...['count', 'amount', 'price', 'outAmount', 'inAmount', 'outPrice', 'inPrice', 'stockCount', 'sysStockCount'],
  ...['saleCount', 'purchaseCount', 'giftCount', 'totalCount', 'adjustCount', 'goodsCount', 'detailCount', 'cost'],
  ...['stockCost', 'purchasePrice', 'newPurchasePrice', 'deliveryPrice', 'salePrice', 'salePrice2', 'amountYuan'],
  ...['noTaxAmount', 'batchStockCount', 'batchStockCost', 'oldPrice'],
]
const FIRST_NUMBER = 7001
const values: Record<string, string | number> = {
  ...Object.fromEntries(textFields.map(field => [field, `{${field}}`])),
  ...Object.fromEntries(numberFields.map((field, at) => [field, FIRST_NUMBER + at])),
}
/** Replaces the numbers from `values` by the names of their fields. */
const replaceNumbers = (text: unknown) =>
  String(text ?? '').replace(/\b7\d{3}\b/g, number => {
    const field = numberFields[Number(number) - FIRST_NUMBER]
    return field ? `{${field}}` : number
  })

const priceKinds = ['COST_PRICE', 'PURCHASE_PRICE', 'DELIVERY_PRICE']
const hidePrices = (...excludePrices: string[]) => storage.setJson('info', { ...getUserInfo(), excludePrices })

/** A line of the table. Without a text, there is no line. */
const createEntry = (label: string, ...texts: unknown[]): string[] => {
  const shownTexts = texts.map(text => replaceNumbers(text).trim()).join(' | ')
  return shownTexts ? [`  ${label}: ${shownTexts}`] : []
}

/** Returns the name of a row or button, without its value and without the "*" that marks editable values. */
const getName = (text: string) => text.split(/[：* ]/)[0]!
/** Returns the texts that differ from the `usual` ones, and the names of those that are missing. */
function findDifferences(usual: readonly string[], texts: readonly string[]): string[] {
  const names = new Set(texts.map(getName))
  const missingNames = usual.map(getName).filter(name => !names.has(name))
  return [...texts.filter(text => !usual.includes(text)), ...missingNames.map(name => `no ${name}`)]
}

// ---- lists ----

const states: Record<string, readonly string[]> = {
  state: ['NOAUDIT', 'AUDIT', 'REVIEW', 'ZUOFEI', 'REJECT', 'FINISH'],
  statementState: ['NO', 'SETTLED_PARTIAL', 'SETTLED'],
  settleState: ['NO', 'PAY_PARTIAL', 'PAYOFF'],
  paymentState: ['NORMAL', 'SETTLED'],
  paymentSettleState: ['NORMAL', 'PAYOFF'],
  storeState: ['NO', 'PART', 'FINISH'],
}
/** Documents that differ from the others in something else than their state. */
const otherRows: readonly Partial<DocumentRow>[] = [
  { locationManage: 0 },
  { locationManage: 1 },
  { locationManage: 2 },
  { useState: 1 },
  { useState: 0, validityTime: '2020-01-01' },
  { useState: 0, validityTime: '2999-12-31' },
]

/** Returns the texts on a document's card, and its buttons. */
async function describeCard(page: DocumentListMixin, row: DocumentRow): Promise<string[]> {
  const { rows, priceKind, cardComponent, footerRow = creationAndApprovalRow } = page.kind
  if (cardComponent) return (await renderLines(cardComponent, { row })).map(replaceNumbers)

  const shownRows = [...rows, ...(footerRow ? [footerRow] : [])].filter(({ isShown }) => isShown?.(row) ?? true)
  return [
    `state：${page.getStateBadges(row).map(({ text, tone }) => `${text} ${tone}`)}`,
    ...shownRows.map(({ label, text, getStatusLabels }) => {
      const labels = getStatusLabels?.(row).map(status => status && `${status.text} ${status.tone}`) ?? []
      return `${label}：${[replaceNumbers(text?.(row, priceKind)), ...labels].filter(Boolean).join(' ')}`
    }),
    ...page.getRowButtons(row).map(({ text }) => `(${text})`),
  ]
}

/** Returns the placeholder of a search field, and the fields that the user has to fill in first. */
function describeSearchField({ placeholder, isEnabled }: SearchField, fields: readonly SearchField[]): string {
  if (!isEnabled || isEnabled({})) return placeholder
  const fieldsToFillFirst = fields.filter(({ idKey }) => idKey && isEnabled({ [idKey]: '?' }))
  return `${placeholder} (after ${fieldsToFillFirst.map(field => field.placeholder)})`
}

/** Describes a list: its search, the request that the search sends, and the cards of documents with different values. */
export async function describeList(desk: StandInServer, folder: string, definition: ListDefinition): Promise<string[]> {
  const page = createDocumentList(definition, openScreen(`/pages/${folder}/index`))
  const { fields, values: searchValues } = page.form
  await vi.waitUntil(() => page.list.status !== 'loading')
  const table = createEntry('search', ...fields.map(field => describeSearchField(field, fields)))
  for (const key of fields.flatMap(({ idKey, textKey }) => [textKey, idKey ?? textKey])) searchValues[key] = `{${key}}`
  page.form.startSearch()
  await page.search()
  const { path, query } = (await desk.getRequests('')).filter(request => 'page.pn' in (request.query ?? {})).at(-1)!
  const parameters = Object.entries(query).filter(([name]) => !/^page|^(start|end)Time$/.test(name))
  table.push(...createEntry('request', path, ...parameters.map(([name, value]) => `${name}=${value}`)))

  const state = { key: 'AUDIT', text: '' }
  const row: DocumentRow = {
    ...values,
    id: '1',
    no: '{no}',
    orderTime: '2026-12-01 10:00:00',
    saleTime: '2026-12-02',
    state,
  }
  page.list.rows = [row]
  table.push(...createEntry('totals', ...page.totals.map(({ label, text }) => `${label} ${text}`)))
  const card = await describeCard(page, row)
  table.push(...createEntry('card', ...card))
  table.push(...createEntry('card without values', ...(await describeCard(page, { id: '1', no: '2' }))))

  const addChanges = async (label: string, changedRow: DocumentRow) => {
    const changedCard = await describeCard(page, changedRow)
    table.push(...createEntry(label, ...findDifferences(card, changedCard)))
  }
  for (const [field, keys] of Object.entries(states)) {
    for (const key of keys) await addChanges(`${field} ${key}`, { ...row, [field]: { key, text: `{${field}}` } })
  }
  for (const fields of otherRows) await addChanges(JSON.stringify(fields), { ...row, ...fields })
  for (const kind of priceKinds) {
    hidePrices(kind)
    await addChanges(`without ${kind}`, row)
  }
  hidePrices()
  return table
}

// ---- editors ----

/** The settings that decide which numbers of a line the user can change. */
const lineSettings = [
  ...['purchaseCollect', 'refundCollect', 'purchaseOrder', 'storeInOrder', 'storeOutOrder'].flatMap(name => [
    `${name}UpdatePrice`,
    `${name}UpdateAmount`,
  ]),
  ...['updatePrice', 'updateAmount', 'improveNormalEnable', 'improveWeighEnable'],
]
const allSettings = Object.fromEntries(lineSettings.map(setting => [setting, true]))

const sources = JSON.stringify([{ id: '1', no: '{source no}' }])
const organisations = [
  'merchant',
  'warehouse',
  'purchase',
  'supplier',
  'centre',
  'transferOut',
  'transferIn',
  'checkVoucher',
]
const filledHeader = {
  ...values,
  ...Object.fromEntries(organisations.map(name => [`${name}Id`, `{${name}Id}`])),
  ...{ orderInfos: sources, preVoucherInfos: sources, orderId: '{orderId}', storeInVoucherId: '{storeInVoucherId}' },
  ...{ orderTime: '2026-12-01', validityTime: '2026-12-03', paymentTime: '2026-12-04', goodsId: '{goodsId}' },
  ...{ locationManage: 2, outLocationManage: 2, inLocationManage: 2, hasBatch: true },
  ...{ batchOut: 'BO', outBatchOut: 'BO', type: 'MINUSSTORE', subReason: '人工盘点' },
} as VoucherHeader

const line: GoodsLine = {
  ...{ ...values, id: '5', goodsId: '1001', goodsItemId: '1041', ratio: 10, qualityPeriod: 30 },
  ...{ deliveryMode: 3, goodsDeliveryMode: 2, productTime: '2026-12-05' },
}
const emptyLine: GoodsLine = { goodsId: '1001', goodsItemId: '1041' }
/** What can be different in a line: quantities that differ from the ordered ones, and other delivery modes. */
const otherLines: readonly GoodsLine[] = [
  { purchaseCount: values.count },
  { count: 0 },
  { purchaseCount: 0, saleCount: 0 },
  { goodsDeliveryMode: 1 },
  { deliveryMode: 1, goodsDeliveryMode: 1 },
  { hasFresh: true },
]

/** Methods that only the editor itself calls. */
interface EditorInternals {
  controlGoodBefore(operation: LineOperation): GoodsLine
  getProductLookupQuery(code: string): RequestData
  createSaveBody(): VoucherSaveBody
}

const describeHeader = (page: DocumentEditMixin): string[] =>
  page.headerRows
    .filter(({ isShown }) => isShown?.(page) ?? true)
    .map(({ label, field, type = '', must, getValue, getSuffix, isEnabled, dependsOn }) => {
      const value = getValue ? getValue(page) : page.form[field]
      const notes = [type, dependsOn && `after ${dependsOn}`, isEnabled?.(page) === false && 'disabled'].filter(Boolean)
      const note = notes.length > 0 ? ` (${notes.join(', ')})` : ''
      return `${label}${must ? '*' : ''} ${value ?? ''}${getSuffix?.(page) ?? ''}${note}`
    })

/** Describes the pickers for source documents, such as orders. */
async function describeSourcePickers(page: DocumentEditMixin): Promise<string[]> {
  const table: string[] = []
  for (const { label, getSources, openPicker } of page.headerRows) {
    if (!getSources) continue
    void openPicker?.(page)
    const { props, close } = await waitForDialog(SelectDocuments)
    const { rows, fields = [], chosen = [], successRule: _, ...others } = props as unknown as PickerProps
    const card = rows.map(
      row => `${row.label}：${row.text?.({ ...values, id: '1', no: '{no}' }, others.priceKind) ?? ''}`,
    )
    table.push(
      ...createEntry(`picker for ${label}`, ...fields.map(({ placeholder }) => placeholder), JSON.stringify(others)),
      ...createEntry('chosen there', ...chosen.map(row => JSON.stringify(row))),
      ...createEntry('card there', ...card),
    )
    close()
  }
  return table
}
type PickerProps = InstanceType<typeof SelectDocuments>['$props']

const describeLine = (page: DocumentEditMixin, item: GoodsLine): string[] => [
  ...Object.values(page.getColumnTexts(item)),
  page.getUnitText(item),
  ...page.getExtraColumnTexts(item).flatMap(row => Object.values(row)),
  ...page.getProductDetails(item),
  ...page.getLineNotes(item).flatMap(notes => notes.map(({ label, text }) => `${label} ${text}`)),
  page.getLineColourClass(item),
  page.canDeleteLine(item) ? 'can be deleted' : 'cannot be deleted',
]

const describePopup = (popup: LinePopup): string[] => [
  ...popup.getLineTexts().map(({ label, text, openPicker }) => `${label}${openPicker ? '*' : ''} ${text}`),
  ...popup.visibleFields.map(({ key, label, format, isEditable, note }) =>
    [`${label}${isEditable ? '*' : ''}`, format(popup.goodMsg[key]), note].join(' ').trim(),
  ),
]

/** Returns the fields that are new or different in `after`. */
const describeChanges = (before: object, after: object): string => {
  const oldValues = new Map(Object.entries(before))
  const changes = Object.entries(after).filter(([field, value]) => oldValues.get(field) !== value)
  return changes.map(([field, value]) => `${field} ${JSON.stringify(value)}`).join(', ')
}

/** Describes an editor: its header, the messages about missing fields, a line with its popup, and what a save sends. */
export async function describeEditor(folder: string): Promise<string[]> {
  const page = await openEditor(folder)
  const internals = page as unknown as EditorInternals
  await page.init()
  const describeChecks = (checks: DocumentEditMixin['headerChecks']) =>
    checks.filter(({ isValid }) => !isValid({})).map(({ message, field }) => `${message} (${field})`)
  const table = [
    ...createEntry('missing before the lines', ...describeChecks(page.headerChecks)),
    ...createEntry('missing before a save', ...describeChecks(page.saveChecks)),
  ]

  Object.assign(page.form, filledHeader, { no: '' })
  page.settingForm = { ...allSettings, settingBatchOut: 'XZ', supPriceSetting: 'STOCK_COST' }
  const header = describeHeader(page)
  table.push(...createEntry('header', ...header), ...(await describeSourcePickers(page)))
  page.selectId = '7'
  page.form.no = '{no}'
  table.push(...createEntry('saved header', ...findDifferences(header, describeHeader(page))))

  const item = internals.controlGoodBefore({ item: line, type: 'edit', index: 0 })
  page.tableData = [item]
  const lineTexts = describeLine(page, item)
  table.push(
    ...createEntry('lookup', JSON.stringify(internals.getProductLookupQuery('{code}'))),
    ...createEntry('columns', ...page.titleList),
    ...createEntry('line', ...lineTexts),
    ...createEntry('line without values', ...describeLine(page, emptyLine)),
    ...otherLines.flatMap(fields => {
      const texts = describeLine(page, { ...item, ...fields }).filter(text => !lineTexts.includes(text))
      return createEntry(`line with ${replaceNumbers(JSON.stringify(fields))}`, ...texts)
    }),
    ...createEntry('totals', ...page.totals.map(({ label, text }) => `${label} ${text}`)),
    ...createEntry('buttons', ...[...page.getHeaderButtons(), ...page.getFooterButtons()].map(({ text }) => text)),
    ...describePopups(page, item),
  )

  // typed and calculated numbers are texts
  const typedNumbers = Object.fromEntries(numberFields.map(field => [field, String(values[field])]))
  const typedLine = { ...item, ...typedNumbers }
  page.tableData = [typedLine]
  const { voucher, details } = internals.createSaveBody()
  table.push(...createEntry('saved fields', describeChanges(page.form, voucher)))
  table.push(...createEntry('saved line', describeChanges(typedLine, details[0]!)))
  return table
}

/** Describes the line popup, and how it depends on settings, permissions and the product. */
function describePopups(
  page: DocumentEditMixin & { control(operation: LineOperation): LinePopup },
  item: GoodsLine,
): string[] {
  const { settingForm } = page
  const popup = page.control({ item, type: 'edit', index: 0 })
  const texts = describePopup(popup)
  const describeDifferences = (label: string, changed: LinePopup) =>
    createEntry(label, ...findDifferences(texts, describePopup(changed)))

  const table = createEntry('popup', popup.title, ...texts)
  for (const setting of lineSettings) {
    page.settingForm = { ...settingForm, [setting]: false }
    table.push(...describeDifferences(`popup without ${setting}`, popup))
  }
  page.settingForm = settingForm
  for (const kind of priceKinds) {
    hidePrices(kind)
    table.push(...describeDifferences(`popup without ${kind}`, popup))
  }
  hidePrices()

  const openPopup = (fields: GoodsLine, index = 0) => {
    const opened = page.control({ item: fields, type: index === NEW_LINE ? 'add' : 'edit', index })
    opened.setInitialValues()
    return opened
  }
  for (const fields of otherLines) {
    table.push(
      ...describeDifferences(`popup with ${replaceNumbers(JSON.stringify(fields))}`, openPopup({ ...item, ...fields })),
    )
  }
  table.push(...describeDifferences('popup without values', openPopup(emptyLine)))
  const newLine = { ...item, count: 0, price: undefined, amount: 0, outPrice: undefined, inPrice: undefined }
  return [...table, ...describeDifferences('popup of a new line', openPopup(newLine, NEW_LINE))]
}
