import { expect, test, vi } from 'vitest'
import type { RequestData } from '@/common/http'
import { getUserInfo } from '@/common/session'
import {
  type DocumentRow,
  type GoodsLine,
  type LineOperation,
  NEW_LINE,
  type VoucherHeader,
  type VoucherSaveBody,
  type VoucherSettings,
} from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { LinePopup } from '@/documents/goods/line-popup'
import { createDocumentList, type DocumentListMixin, type ListDefinition } from '@/documents/list/document-list'
import type { HeaderInfo, TaskView } from '@/documents/tasks/task'
import type { WorkState } from '@/documents/tasks/work-state'
import { creationAndApprovalRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { storage } from '@/platform/storage'
import { SelectDocuments } from '@/select-model'
import { editorFolders, openEditor, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import purchaseTasks from './delivery/procurementTasks'
import { PurchaseTask } from './delivery/procurementTasks/purchase-task'
import { RequisitionSorting } from './delivery/requireGoodsHandle/requisition-sorting'
import { PickList } from './delivery/sorting/pick-list'
import { PickPopup } from './delivery/sorting/pick-popup'
import { SortingTask } from './delivery/sorting/sorting-task'

const desk = useStandInServer()

// ---- the table ----

const INTRODUCTION = `What the screens for deliveries, store requests, transfers and purchase tasks show.

- {merchantName} is the text in this field of the document or line, and {count}.000 the formatted number. Other numbers are calculated.
- A "*" marks header rows that are required, and number fields that the user can edit.
- Lines such as "state AUDIT" only contain what differs from the card above them.`

const HOW_TO_UPDATE = `The texts on these screens have changed. If the new ones are right, update the table:
npx vitest run src/pages/distribution-screens.test.ts -u`

/** The lines of the table. */
const table: string[] = []
const add = (label: string, ...texts: unknown[]): void => {
  const shownTexts = texts.map(text => replaceNumbers(text).trim()).join(' | ')
  if (shownTexts) table.push(`  ${label}: ${shownTexts}`)
}

// ---- the data: each field has another value ----

const textFields = [
  ...['merchantName', 'merchantNo', 'merchantLinker', 'merchantPhone', 'warehouseName', 'warehouseNo', 'supplierName'],
  ...['centreName', 'centreWarehouseName', 'outMerchantName', 'outWarehouseName', 'customerName', 'customerNo'],
  ...['operatorName', 'operatorTime', 'checkName', 'checkTime', 'confirmName', 'confirmTime', 'purchaseName', 'linker'],
  ...['summaryVoucherNo', 'applyVoucherNo', 'deliverVoucherNo', 'checkOrderNo', 'storeInVoucherNo', 'schemeName'],
  ...['no', 'code', 'name', 'goodsSpec', 'unit', 'purchaseUnit', 'batchNo', 'centreBatchNo', 'outBatchNo', 'remark'],
  ...['locationName', 'centreLocationName', 'outLocationName', 'handleStateText', 'deliverer', 'applyTypeText'],
]
const numberFields = [
  ...['count', 'amount', 'price', 'applyCount', 'applyAmount', 'applyTotalCount', 'requireCount', 'adviceCount'],
  ...['confirmCount', 'confirmAmount', 'confirmPrice', 'confirmUnitCount', 'confirmUnitPrice', 'confirmPurchaseRatio'],
  ...['confirmGrossWeight', 'confirmTareWeight', 'confirmTotalGrossWeight', 'confirmTotalTareWeight', 'totalCount'],
  ...['confirmTotalCount', 'totalCheckCount', 'unitCount', 'unitPrice', 'purchaseRatio', 'grossWeight', 'tareWeight'],
  ...['totalGrossWeight', 'totalTareWeight', 'deliveryPrice', 'deliveryAmount', 'purchaseCount', 'purchasePrice'],
  ...['stockCount', 'merchantStockCount', 'outStockCount', 'centreCount', 'centreStockCount', 'markupRate'],
  ...['noPickingCount', 'boxedNum', 'oldPrice'],
  ...['freightAmountYuan', 'costPrice', 'costTotalAmount', 'payPrice', 'payTotalAmount', 'outStockCost', 'salePrice'],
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

const sources = JSON.stringify([{ id: '1', no: '{source no}' }])
const line: GoodsLine = { ...values, id: '5', goodsId: '1001', goodsItemId: '1041', ratio: 10, qualityPeriod: 30 }

// ---- lists ----

const states: Record<string, readonly string[]> = {
  state: ['NOAUDIT', 'AUDIT', 'REVIEW', 'ZUOFEI', 'REJECT', 'FINISH'],
  deliveryState: ['NO', 'DELIVERY', 'EXPIRE'],
  confirmState: ['NO', 'RECHECK', 'FINISH'],
  handleState: ['NO', 'PICKING', 'FINISH', 'STORE_OUT', 'STORE_IN'],
  statementState: ['NO', 'SETTLED_PARTIAL', 'SETTLED'],
  settleState: ['NO', 'PAY_PARTIAL', 'PAYOFF'],
  paymentState: ['NORMAL', 'SETTLED'],
  paymentSettleState: ['NORMAL', 'PAYOFF'],
}

/** Documents that differ from the others in something else than their state. */
const otherRows = [
  { purchaseTaskVouchers: JSON.stringify([{ no: '{first no}' }, { no: '{second no}' }]) },
  { useState: 1 },
  // only approved documents are processed further
  {
    state: { key: 'NOAUDIT', text: '' },
    deliveryState: { key: 'NO', text: '?' },
    confirmState: { key: 'NO', text: '?' },
  },
  { validityTime: '2999-12-31' },
  { summaryVoucherId: '8' },
  { hasPickVoucher: true },
  { deliveryVouchers: '{no}' },
]

/** Returns the texts on a document's card, and its buttons. */
function describeCard(page: DocumentListMixin, row: DocumentRow): string[] {
  const { rows, priceKind, footerRow = creationAndApprovalRow } = page.kind
  const shownRows = [...rows, ...(footerRow ? [footerRow] : [])].filter(({ isShown }) => isShown?.(row) ?? true)
  return [
    `[${page.getStateBadges(row).map(({ text, tone }) => `${text} ${tone}`)}]`,
    ...shownRows.map(({ label, text, getStatusLabels }) => {
      const labels = getStatusLabels?.(row).map(status => status && `${status.text} ${status.tone}`) ?? []
      return `${label}：${[replaceNumbers(text?.(row, priceKind)), ...labels].filter(Boolean).join(' ')}`
    }),
    ...page.getRowButtons(row).map(({ text, isNextStep }) => {
      const isHighlighted = typeof isNextStep === 'function' ? isNextStep(row) : isNextStep
      return `(${text}${isHighlighted ? '!' : ''})`
    }),
  ]
}

/** Returns the placeholder of a search field, and the fields that the user has to fill in first. */
function describeSearchField({ placeholder, isEnabled }: SearchField, fields: readonly SearchField[]): string {
  if (!isEnabled || isEnabled({})) return placeholder
  const fieldsToFillFirst = fields.filter(({ idKey }) => idKey && isEnabled({ [idKey]: '?' }))
  return `${placeholder} (after ${fieldsToFillFirst.map(field => field.placeholder)})`
}

async function describeList(folder: string, definition: ListDefinition): Promise<void> {
  const page = createDocumentList(definition, openScreen(`/pages/${folder}/index`))
  const { fields, values: searchValues } = page.form
  await vi.waitUntil(() => page.list.status !== 'loading')
  add('search', ...fields.map(field => describeSearchField(field, fields)))
  for (const key of fields.flatMap(({ idKey, textKey }) => [textKey, idKey ?? textKey])) searchValues[key] = '?'
  page.form.startSearch()
  await page.search()
  const { query } = (await desk.getRequests('voucher/vouchers')).at(-1)!
  const parameters = Object.entries(query).filter(([name]) => !/^page|^(start|end)Time$/.test(name))
  add('query', ...parameters.map(([name, value]) => `${name}=${value}`))

  const infos = { applyVouchers: sources, purchaseTaskVouchers: sources, orderTime: '2026-12-01 10:00:00', useState: 0 }
  const row: DocumentRow = {
    ...values,
    ...infos,
    validityTime: '2020-01-01',
    id: '1',
    no: '{no}',
    state: { key: 'AUDIT', text: '' },
  }
  page.list.rows = [row]
  add('totals', ...page.totals.map(({ label, text }) => `${label} ${text}`))
  const card = describeCard(page, row)
  add('card', ...card)
  add('card without values', ...describeCard(page, { id: '1', no: '2' }))
  const addChanges = (label: string, changedRow: DocumentRow) => {
    add(label, ...describeCard(page, changedRow).filter(text => !card.includes(text)))
  }
  for (const [field, keys] of Object.entries(states)) {
    for (const key of keys) addChanges(`${field} ${key}`, { ...row, [field]: { key, text: `{${field}}` } })
  }
  for (const fields of otherRows) addChanges(JSON.stringify(fields), { ...row, ...fields })
  for (const kind of priceKinds) {
    hidePrices(kind)
    addChanges(`without ${kind}`, row)
  }
  hidePrices()
}

// ---- editors ----

/** Settings that decide which numbers of a line the user can change. */
const lineSettings = [
  ...['directRefund', 'directDelivery', 'purchaseOrder', 'deliveryOrder'].flatMap(name => [
    { [`${name}UpdatePrice`]: true },
    { [`${name}UpdateAmount`]: true },
  ]),
  { branchTransferAcceptUpdateConfirmCount: false },
]
/** Quantities that differ from the ordered, accepted or available ones, or are equal to them. */
const otherQuantities = [
  { count: 3, confirmCount: 3, purchaseCount: 3 },
  { count: 3, confirmCount: 2, purchaseCount: 3 },
  { count: 2, confirmCount: 3, purchaseCount: 3 },
  { count: 0, confirmCount: 0, confirmUnitCount: 0, purchaseCount: 3 },
  { count: 3, confirmCount: 3, outStockCount: 20 },
]
/** Products that are weighed, in crates or without. */
const weighedProducts = [
  { hasWeigh: 1, unit: 'kg', purchaseUnit: '筐' },
  { hasWeigh: 1, unit: 'kg', purchaseUnit: '斤' },
]

const describePopup = (popup: LinePopup): string[] => [
  ...popup.getLineTexts().map(({ label, text, openPicker }) => `${label}${openPicker ? '*' : ''} ${text}`),
  ...popup.visibleFields.map(({ key, label, format, isEditable, note }) =>
    [`${label}${isEditable ? '*' : ''}`, format(popup.goodMsg[key]), note].join(' '),
  ),
]

const describeHeader = (page: DocumentEditMixin): string[] =>
  page.headerRows
    .filter(({ isShown }) => isShown?.(page) ?? true)
    .map(({ label, field, must, getValue, getSuffix, isEnabled, openPicker }) => {
      const value = getValue ? getValue(page) : page.form[field]
      const isDisabled = openPicker && isEnabled?.(page) === false
      return `${label}${must ? '*' : ''} ${value ?? ''}${getSuffix?.(page) ?? ''}${isDisabled ? ' (disabled)' : ''}`
    })

const organisations = ['merchant', 'warehouse', 'centre', 'centreWarehouse', 'outMerchant', 'outWarehouse']
const filledHeader = {
  ...values,
  ...Object.fromEntries([...organisations, 'purchase', 'supplier'].map(name => [`${name}Id`, `{${name}Id}`])),
  ...{ applyVouchers: sources, purchaseTaskVouchers: sources, orderInfos: sources },
  ...{ orderTime: '2026-12-01', validTime: '2026-12-02', validityTime: '2026-12-03', paymentTime: '2026-12-04' },
  ...{ locationManage: 2, outLocationManage: 2, centreLocationManage: 2, hasBatch: true, centreHasBatch: true },
  ...{ orderId: '{orderId}', batchOut: 'BO', outBatchOut: 'BO', centreBatchOut: 'BO' },
} as VoucherHeader

/** Methods that only the editor itself calls. */
interface EditorInternals {
  /** Converts a product or line for the line popup. */
  controlGoodBefore(operation: LineOperation): GoodsLine
  getProductLookupQuery(code: string): RequestData
  createSaveBody(): VoucherSaveBody
}

/** Describes what the user sees when they choose the source documents, such as orders. */
async function describeSourceDocumentsPicker(page: DocumentEditMixin): Promise<void> {
  const row = page.headerRows.find(({ getSources }) => getSources)
  if (!row) return
  void row.openPicker?.(page)
  const { props, close } = await waitForDialog(SelectDocuments)
  const {
    rows,
    fields,
    chosen = [],
    ...otherProps
  } = props as unknown as InstanceType<typeof SelectDocuments>['$props']
  const otherFields = (fields ?? []).filter(({ isEnabled }) => isEnabled?.({ centreId: '?' }) ?? true)
  add('picker', ...otherFields.map(field => field.placeholder), JSON.stringify(otherProps))
  const document: DocumentRow = { ...values, id: '1', no: '{no}' }
  const describeChoice = ({ id, no, merchantId, warehouseId }: Partial<DocumentRow>) => ({
    id,
    no,
    merchantId,
    warehouseId,
  })
  add('chosen in picker', ...chosen.map(row => JSON.stringify(describeChoice(row))))
  add('card in picker', ...rows.map(({ label, text }) => `${label}：${text?.(document, otherProps.priceKind) ?? ''}`))
  close()
}

async function describeEditor(folder: string, query: Record<string, string> = {}): Promise<void> {
  const page = await openEditor(folder, query)
  const internals = page as unknown as EditorInternals
  await page.init()
  const dates = ['orderTime', 'validTime', 'validityTime', 'paymentTime'] as const
  add('new document', ...dates.filter(field => page.form[field]))
  const checks = [...page.headerChecks, ...page.saveChecks]
  const failedChecks = checks.filter(({ isValid }) => !isValid({}))
  add('missing', ...failedChecks.map(({ message, field }) => `${message} (${field})`))

  add('empty header', ...describeHeader(page).filter(text => text.includes('(disabled)')))
  Object.assign(page.form, filledHeader, { no: '' })
  const settings = { settingBatchOut: 'XZ' }
  page.settingForm = settings
  const header = describeHeader(page)
  add('header', ...header)
  add('draft', page.draftName)
  await describeSourceDocumentsPicker(page)
  page.selectId = '7'
  page.form.no = '{no}'
  add('saved header', ...describeHeader(page).filter(text => !header.includes(text)))

  const item = internals.controlGoodBefore({ item: line, type: 'edit', index: 0 })
  page.tableData = [item]
  add('lookup', JSON.stringify(internals.getProductLookupQuery('{code}')))
  add('product picker', JSON.stringify(page.getProductPickerProps()))
  add('columns', ...page.titleList)
  add(
    'line',
    ...Object.values(page.getColumnTexts(item)),
    page.getUnitText(item),
    ...page.getExtraColumnTexts(item).flatMap(row => Object.values(row)),
    ...page.getProductDetails(item),
    ...page
      .getLineNotes(item)
      .flat()
      .map(({ label, text }) => `${label} ${text}`),
    page.canDeleteLine(item) ? 'can be deleted' : '',
  )
  for (const quantities of otherQuantities) {
    add(`colour with ${JSON.stringify(quantities)}`, page.getLineColourClass({ ...item, ...quantities }))
  }
  page.form.orderId = ''
  add('colour without an order', page.getLineColourClass({ ...item, count: 2, confirmCount: 2, purchaseCount: 3 }))
  page.form.orderId = filledHeader.orderId
  const emptyLine = { goodsId: '1001', goodsItemId: '1041' }
  const extraTexts = page.getExtraColumnTexts(emptyLine).flatMap(row => Object.values(row))
  add(
    'line without values',
    ...Object.values(page.getColumnTexts(emptyLine)),
    page.getUnitText(emptyLine),
    ...extraTexts,
  )
  add('totals', ...page.totals.map(({ label, text }) => `${label} ${text}`))
  add('buttons', ...[...page.getHeaderButtons(), ...page.getFooterButtons()].map(({ text }) => text))

  describePopups(page, item, settings)
  // typed and calculated numbers are texts
  const typedNumbers = Object.fromEntries(numberFields.map(field => [field, String(values[field])]))
  const typedLine = { ...item, ...typedNumbers }
  page.tableData = [typedLine]
  page.form.state = 'REVIEW'
  const { voucher, details } = internals.createSaveBody()
  add('saved fields', describeChanges(page.form, voucher))
  add('saved line', describeChanges(typedLine, details[0]!))
}

/** Adds what the line popup shows, and how that depends on settings and on the product. */
function describePopups(page: PopupOwner, item: GoodsLine, settings: VoucherSettings): void {
  const popup = page.control({ item, type: 'edit', index: 0 })
  const texts = describePopup(popup)
  const addChanges = (label: string, changed: LinePopup) => {
    add(label, ...describePopup(changed).filter(text => !texts.includes(text)))
  }

  add('popup', popup.title, ...texts)
  for (const setting of lineSettings) {
    page.settingForm = { ...settings, ...setting }
    addChanges(`popup with ${JSON.stringify(setting)}`, popup)
  }
  page.settingForm = settings
  for (const kind of priceKinds) {
    hidePrices(kind)
    addChanges(`popup without ${kind}`, popup)
  }
  hidePrices()
  for (const product of weighedProducts) {
    const weighedItem = { ...item, ...product }
    addChanges(`popup for ${JSON.stringify(product)}`, page.control({ item: weighedItem, type: 'edit', index: 0 }))
  }
  const emptyItem = { goodsId: '1001', goodsItemId: '1041' }
  addChanges('popup without values', page.control({ item: emptyItem, type: 'edit', index: 0 }))
  const newItem = { ...item, count: 0, price: undefined, amount: 0 }
  const newPopup = page.control({ item: newItem, type: 'add', index: NEW_LINE })
  newPopup.setInitialValues()
  addChanges('popup of a new line', newPopup)
}
interface PopupOwner {
  settingForm: VoucherSettings
  control(operation: LineOperation): LinePopup
}

/** Returns the fields that are new or different in `after`. */
const describeChanges = (before: object, after: object): string => {
  const oldValues = new Map(Object.entries(before))
  const changes = Object.entries(after).filter(([field, value]) => oldValues.get(field) !== value)
  return changes.map(([field, value]) => `${field} ${JSON.stringify(value)}`).join(', ')
}

// ---- tasks ----

function describeTaskView<Row extends object>(view: TaskView<Row>): void {
  const { caption, name, infos } = view.header
  const describeInfo = ({ label, text, openPicker, isHiddenWhenCollapsed }: HeaderInfo) =>
    `${label}${openPicker ? '*' : ''} ${text}${isHiddenWhenCollapsed ? ' (collapsed)' : ''}`
  add('header', caption, name, ...infos.map(describeInfo))
  add('search', view.searchHint, ...(view.toolButtons ?? []).map(({ label }) => label))
  for (const row of view.rows) {
    const { name, note, values, tint } = view.describeRow(row)
    const texts = values.map(({ label, text, colour = '' }) => `${label} ${text} ${colour}`.trim())
    add(`row with ${view.textLinesPerRow} lines of text`, name, note, ...texts, tint)
  }
  add('totals', ...view.totals.map(({ label, text }) => `${label} ${text}`))
}

/** Describes the button that shows and changes the state of the work. */
function describeWorkStates({ form, workState }: { form: VoucherHeader; workState: WorkState }): void {
  const { handleState } = form
  for (const key of states.handleState!) {
    form.handleState = key
    const { label, canChangeTaskState, canWorkOnTask, isHighlighted } = workState
    add(`handleState ${key}`, label, JSON.stringify({ canChangeTaskState, canWorkOnTask, isHighlighted }))
  }
  form.handleState = handleState
}

const taskHeader = { ...filledHeader, state: 'AUDIT', handleState: { key: 'PICKING', text: '{handleState}' } }

/** Describes a sorting task, first with a row for each product, and then with a row for each store. */
async function describeSorting(Task: typeof SortingTask): Promise<void> {
  const rows = [{ ...line, details: [{}, ...weighedProducts].map(product => ({ ...line, ...product })) }]
  const voucher = { ...taskHeader, goodsDetails: rows, branchDetails: rows }
  for (const method of ['GOODS', 'BRANCH'] as const) {
    const settings = { settingBatchOut: method === 'GOODS' ? 'XZ' : 'BO' }
    const reply = { status: 2000, content: { voucher, settings } }
    await desk.sendCommand('on', { path: /update|getNormalDetails/.toString(), reply })
    const page = new Task(openScreen('/pages/delivery/sortingTask/add', { id: '1' }))
    page.summaryMethod = method
    await page.init()
    const requests = await desk.getRequests('voucher/')
    const { path, query, body } = requests.filter(request => /update|getNormalDetails/.test(request.path)).at(-1)!
    add('request', path, JSON.stringify({ ...query, ...body }))
    describeWorkStates(page)
    describeTaskView(page)
    const list = new PickList(page, page.rows[0]!)
    describeTaskView(list)
    for (const item of list.lines) add('popup', ...describePopup(new PickPopup(list, { item, type: 'edit', index: 0 })))
  }
}

async function describePurchaseTask(): Promise<void> {
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_PURCHASE_TASK', voucher: taskHeader })
  const page = new PurchaseTask(openScreen('/pages/delivery/procurementTasks/add', { id }), purchaseTasks)
  await page.init()
  Object.assign(page.form, filledHeader, { state: 'AUDIT' })
  page.tableData = [line, ...weighedProducts.map(product => ({ ...line, ...product }))]
  describeWorkStates(page)
  describeTaskView(page)
  describePopups(page, line, {})
}

test('the screens show the texts in distribution-screens.txt', async () => {
  const lists = import.meta.glob<ListDefinition>(
    ['./delivery/*/index.ts', './pagesDistribut/*/index.ts', './storeAllocation/*/index.ts'],
    { import: 'default' },
  )
  for (const [path, loadList] of Object.entries(lists)) {
    const folder = path.slice('./'.length, -'/index.ts'.length)
    table.push('', folder)
    await describeList(folder, await loadList())
    if (editorFolders.includes(folder)) await describeEditor(folder)
  }
  table.push('', 'the review of a transfer')
  await describeEditor('storeAllocation/transfersDeliveryManage', { confirm: 'true' })
  table.push('', 'a sorting task')
  await describeSorting(SortingTask)
  table.push('', 'sorting for a single request')
  await describeSorting(RequisitionSorting)
  table.push('', 'a purchase task')
  await describePurchaseTask()

  await expect([INTRODUCTION, ...table, ''].join('\n'), HOW_TO_UPDATE).toMatchFileSnapshot('distribution-screens.txt')
})
