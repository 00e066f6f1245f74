import { isDeepStrictEqual } from 'node:util'
import { beforeEach, expect, test, vi } from 'vitest'
import { type GoodsLine, NEW_LINE, SAVE } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { LinePopup, LineText } from '@/documents/goods/line-popup'
import { getListKind, type ListDefinition } from '@/documents/list/document-list'
import type { FormRow } from '@/forms/form-row'
import { type SearchField, SearchForm } from '@/lists/search-form'
import type { RecordEdit } from '@/records/record-edit'
import { type Choice, chooseDuring } from '@/testing/choices'
import {
  findEditorFolders,
  openEditor,
  openLinePopup,
  openScreen,
  typeIntoField,
  useStandInServer,
} from '@/testing/desk'
import { CategoryEdit } from './goodsManagement/category/category-edit'
import { ProductCollectionEdit } from './goodsManagement/goodsGroup/group-edit'
import { GoodsEdit } from './goodsManagement/lsGoods/goods-edit'
import { ApplicationEdit } from './goodsManagement/newGoodApplication/application-edit'
import { SupplierEdit } from './goodsManagement/newGoodApplication/supplier-edit'
import { CustomerEdit } from './wholeaseManagement/clientele/customer-edit'

useStandInServer()
// new documents contain the time of their creation, which must not differ
beforeEach(() => void vi.setSystemTime(new Date()))

// These tests fill in a form and replace each choice. Choosing A and then B must have the same result as choosing only B. They can't notice
// that a value should have been emptied if it would be the same with B, such as a supplier that doesn't depend on the organisation.

/** Something with rows that the user fills in, such as the header of a document. */
interface Form<Row> {
  /** The current rows. A choice can add or remove some. */
  readonly rows: readonly Row[]
  getName(row: Row): string
  getValue(row: Row): unknown
  /** Whether a value in this row can change other fields, so that the test replaces it. By default, all can. */
  canChangeOtherFields?(row: Row): boolean
  /** Chooses or types a value. Returns false if the user can't do that now. */
  fill(row: Row, choice: Choice): Promise<boolean>
  /** Fills in what isn't in a row, such as the lines of a document. */
  fillRest?(): Promise<void>
  /** Returns what the app sends, and what the user sees. */
  getResult(): Promise<{ sent: unknown; seen?: unknown }>
}

/** The fields that keep a value of A on purpose, by the name of the row in which B replaces A. */
type KeptFields = Record<string, string[]>

/** Replaces the choice in each row of a form. Returns how many rows allow that. */
async function expectNoLeftovers<Row>(formName: string, open: () => Promise<Form<Row>>, keptFields: KeptFields = {}) {
  const form = await open()
  const initialValues = getValues(form)
  const rows = form.rows.filter(row => form.canChangeOtherFields?.(row) ?? true)
  let replacedCount = 0
  for (const name of rows.map(form.getName)) {
    const leftovers = await findLeftovers(open, initialValues, name)
    if (!leftovers) continue

    replacedCount++
    const fields = new Set(leftovers.map(({ field }) => field))
    const message = [`${formName}, ${name}`, ...leftovers.map(({ text }) => text)].join('\n')
    expect.soft(fields, message).toEqual(new Set(keptFields[name]))
  }
  return replacedCount
}

/** Fills in a form with A in the row `name`, and then replaces A by B. Returns what stays from A, or undefined if A can't be replaced. */
async function findLeftovers<Row>(open: () => Promise<Form<Row>>, initialValues: Map<string, unknown>, name: string) {
  const replaced = await open()
  await fillRows(replaced, initialValues, name, 'A')
  const resultOfA = await replaced.getResult()

  const row = replaced.rows.find(row => replaced.getName(row) === name)
  const isReplaced = row && (await replaced.fill(row, 'B'))
  if (!isReplaced) return undefined

  const idsWithoutName = findIdsWithoutName(resultOfA.sent, (await replaced.getResult()).sent)
  if (idsWithoutName.length > 0) return idsWithoutName

  // fill in what the choice has emptied
  await fillRows(replaced, initialValues, name, 'B')

  const direct = await open()
  await fillRows(direct, initialValues, name, 'B')
  // once more, because a choice can also empty rows above it
  await fillRows(direct, initialValues, name, 'B')

  const [result, expected] = [await replaced.getResult(), await direct.getResult()]
  const differences = findDifferences(result.sent, expected.sent)
  return differences.length > 0 ? differences : findDifferences(result.seen, expected.seen)
}

const getValues = <Row>(form: Form<Row>) => new Map(form.rows.map(row => [form.getName(row), form.getValue(row)]))

/** Makes a choice in the row `target`, and in all others that are empty or still have their initial value. */
async function fillRows<Row>(form: Form<Row>, initialValues = getValues(form), target = '', choice: Choice = 'other') {
  let { rows } = form
  for (let index = 0; index < rows.length; index++) {
    const row = rows[index]!
    const name = form.getName(row)
    const value = form.getValue(row)
    const isTarget = name === target
    const isUnchanged = isMissingOrZero(value) || isDeepStrictEqual(value, initialValues.get(name))
    if (!isTarget && !isUnchanged) continue

    const isFilled = await form.fill(row, isTarget ? choice : 'other')
    if (isFilled) rows = form.rows
  }
  await form.fillRest?.()
}

interface Difference {
  field: string
  text: string
}
const createDifference = (path: string, text: string): Difference => ({
  field: path.split('.').at(-1)!,
  text: `${path} ${text}`,
})

/** Returns the ids, such as `warehouseId`, that are still there although their names have been emptied. The user doesn't see them. */
function findIdsWithoutName(before: unknown, after: unknown): Difference[] {
  const [valuesBefore, valuesAfter] = [new Map(flatten(before)), new Map(flatten(after))]
  const hasLostName = (path: string) => {
    const namePath = path.replace(/Id$/, 'Name')
    return namePath !== path && valuesBefore.has(namePath) && !valuesAfter.has(namePath)
  }
  return [...valuesAfter.keys()].filter(hasLostName).map(path => createDifference(path, 'has no name any more'))
}

/** Returns the fields with different values. Empty values and 0 count as equal. */
function findDifferences(result: unknown, expected: unknown): Difference[] {
  const [values, expectedValues] = [new Map(flatten(result)), new Map(flatten(expected))]
  const paths = new Set([...values.keys(), ...expectedValues.keys()])
  return [...paths]
    .filter(path => values.get(path) !== expectedValues.get(path))
    .map(path => createDifference(path, `is ${values.get(path)} instead of ${expectedValues.get(path)}`))
}
/** Returns the path and the text of each value in an object, such as "details.0.price" and "5". */
function flatten(value: unknown, path = ''): [path: string, text: string][] {
  if (isMissingOrZero(value)) return []
  if (typeof value === 'object') {
    return Object.entries(value!).flatMap(([key, part]) => flatten(part, path ? `${path}.${key}` : key))
  }
  const isNumber = !Number.isNaN(Number(value))
  return [[path, String(isNumber ? Number(value) : value)]]
}
const isMissingOrZero = (value: unknown) => !value || Number(value) === 0

// ---- documents and records ----

type Page = DocumentEditMixin | RecordEdit<object>
type PageRow = FormRow<Page>

const isDocument = (page: Page) => page instanceof DocumentEditMixin
const getPageRows = (page: Page) => (isDocument(page) ? page.headerRows : page.rows) as readonly PageRow[]
const getFieldValue = ({ form }: Page, field: string) => (form as Record<string, unknown>)[field]
const getRowValue = (page: Page, row: PageRow) => (row.getValue ? row.getValue(page) : getFieldValue(page, row.field))

const createPageForm = (page: Page): Form<PageRow> => ({
  get rows() {
    return getPageRows(page)
  },
  getName: ({ label }) => label,
  getValue: row => getRowValue(page, row),
  canChangeOtherFields: ({ openPicker, options, setValue, onLeave }) =>
    [openPicker, options, setValue, onLeave].some(Boolean),
  async fill(row, choice) {
    // another source document would replace everything
    const isOtherSource = choice === 'other' && 'getSources' in row
    if (isOtherSource || !canEdit(page, row)) return false
    if (row.openPicker && !row.options) return chooseDuring(() => page.selectDkRow(row as never), row.label, choice)

    const value = getValueToEnter(row, choice)
    if (value === undefined) return false
    await chooseDuring(() => enterValue(page, row, value), row.label, choice)
    return true
  },
  async fillRest() {
    if (isDocument(page) && page.tableData.length === 0) await addLine(page)
  },
  async getResult() {
    const shownRows = getPageRows(page).filter(row => row.isShown?.(page) ?? true)
    const texts = shownRows.map(row => ({ [row.label]: [getRowValue(page, row), row.getSuffix?.(page)] }))
    return { sent: await getSaveRequest(page), seen: { texts, ...(isDocument(page) && describeLines(page)) } }
  },
})

function canEdit(page: Page, { isShown, isEnabled, dependsOn }: PageRow): boolean {
  const isDependencyMissing = dependsOn && !getFieldValue(page, dependsOn)
  return !isDependencyMissing && (isShown?.(page) ?? true) && (isEnabled?.(page) ?? true)
}
/** Returns the value to type, or the button to tap. Undefined for rows that the test leaves alone, such as dates. */
function getValueToEnter({ options, type }: PageRow, choice: Choice): unknown {
  if (options) return options.at(choice === 'A' ? 0 : -1)?.value
  if (type === 'num') return { A: '3', B: '5', other: '7' }[choice]
  return type === 'ipt' ? choice : undefined
}
async function enterValue(page: Page, row: PageRow, value: unknown): Promise<void> {
  if (!isDocument(page)) page.enterValue(row as never, value)
  else if (row.setValue) await row.setValue(page, value)
  else await page.apply({ header: { [row.field]: value } })
  await row.onLeave?.(page)
}

const describeLines = (page: DocumentEditMixin) => ({
  lines: page.tableData.map(line => [
    page.getColumnTexts(line),
    page.getExtraColumnTexts(line),
    page.getLineNotes(line),
  ]),
  totals: page.totals,
  productQuery: page.getProductPickerFilters(),
  priceOfNextLine: page.calculateInitialPrice(product),
})

/** Returns the content of the request that a save would send. The server doesn't receive it. */
async function getSaveRequest(page: Page): Promise<unknown> {
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({}))
  if (isDocument(page)) await page['sendSaveOrApprovalRequest'](SAVE, page['createSaveBody']())
  else await page['sendRecord'](page['createRequestBody']())
  const body = String(fetch.mock.lastCall?.[1]?.body)
  fetch.mockRestore()
  return body.startsWith('{') ? JSON.parse(body) : Object.fromEntries(new URLSearchParams(body))
}

async function openDocument(folder: string) {
  const page = await openEditor(folder)
  await page.init()
  return page
}

const storeAndWarehouse = ['merchantId', 'merchantName', 'warehouseId', 'warehouseName']
const finishedProduct = ['goodsId', 'goodsItemId', 'goodsNo', 'goodsName']
const pricesOfLine = ['price', 'amount', 'referPrice', 'pointType']
const keptFieldsInHeaders: Record<string, KeptFields> = {
  // another centre changes nothing else
  'delivery/purchaseSupplier': { 配送中心: [...storeAndWarehouse, 'no'] },
  'pagesDistribut/refundSupplier': {
    配送中心: [...storeAndWarehouse, 'no', 'batchId', 'batchNo', 'locationId'],
    // the settings allow returns of other suppliers' products
    供应商: ['no'],
  },
  'pagesDistribut/requireSupplier': { 配送中心: [...storeAndWarehouse, 'no', 'locationId'] },
  // as for the other returns to suppliers
  'pagesStock/stockOutOrder': { 供应商: ['no'] },
  // the tiers stay, although no more can be added
  'marketing/marketingList/PMJ': { 是否累计: ['rules'] },
  // a line gets its supplier when it is entered with a purchase price
  'goodsManagement/priceAdjustment/changePrice': {
    调价范围: ['purchasePrice', 'supplierId', 'supplierNo', 'supplierName', 'supplierType'],
  },
  // the lines keep their suppliers
  'pagesStock/stockOutSumOrder': { 采集仓库: ['supplierId', 'supplierName'] },
  // the finished product stays, whatever organisation and warehouse it is for
  'stockManagament/processOrders': {
    组织机构: [...finishedProduct, 'locationId', 'locationName', 'locationNo'],
    成品仓库: finishedProduct,
  },
  // this editor only opens saved documents, whose receiving store can't be changed
  'storeAllocation/transfersHandle': {
    调入机构: ['outMerchantId', 'outMerchantName', 'outWarehouseId', 'outWarehouseName'],
  },
  // if the new customer has no price plan, the lines of an order stay as they are
  'wholeaseManagement/orderForm': { 大客户: ['pointType'] },
  // the lines keep the prices of the previous customer
  'wholeaseManagement/salesOrder': { 大客户: pricesOfLine },
  'wholeaseManagement/salesReturnOrder': { 大客户: pricesOfLine },
}

test('in the headers of all documents, nothing stays from a replaced choice', async () => {
  let replacedCount = 0
  for (const folder of await findEditorFolders(isDocument)) {
    const open = async () => createPageForm(await openDocument(folder))
    replacedCount += await expectNoLeftovers(folder, open, keptFieldsInHeaders[folder])
  }
  expect(replacedCount).toBeGreaterThan(250)
}, 60_000)

const fieldsOfSupplier = ['supplierId', 'supplierName', 'supplierType', 'supplierTypeText']
const pricesOfSupplier = ['purchasePrice', 'storeInPrice', 'storeOutPrice'].flatMap(field => [field, `${field}Text`])
const screen = openScreen('/pages/x/add')
// a new application each time, because the typed values are stored on the phone
let applicationId = 0
test.each<[name: string, create: () => RecordEdit<object>, kept?: KeptFields]>([
  // the forms keep the values of rows that a choice has hidden or disabled
  ['application', () => new ApplicationEdit(screen), { 选择方式: fieldsOfSupplier }],
  ['category', () => new CategoryEdit(screen)],
  ['customer', () => new CustomerEdit(screen), { 结算方式: ['settlePeriod', 'limitAmount'] }],
  ['product', () => new GoodsEdit(screen)],
  ['collection', () => new ProductCollectionEdit(screen)],
  [
    'supplier',
    () => new SupplierEdit({ id: String(applicationId++) }, () => {}),
    { 类型: ['deliveryPeriod', ...pricesOfSupplier] },
  ],
])(
  'in the form of a record, nothing stays from a replaced choice: %s',
  async (name, create, kept) => {
    const open = async () => {
      const page = create()
      await page.getData()
      return createPageForm(page)
    }
    expect(await expectNoLeftovers(name, open, kept)).toBeGreaterThan(3)
  },
  60_000,
)

// ---- line popups ----

const product: GoodsLine = {
  ...{ id: '1001', goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', ratio: 12, sellWay: 'NORMAL' },
  ...{ price: 3, stockCost: 4, purchasePrice: 5, deliveryPrice: 6, wholesalePrice1: 8, wholesalePrice2: 9 },
}

const createPopupForm = (popup: LinePopup): Form<LineText> => ({
  get rows() {
    return popup.getLineTexts().filter(({ openPicker }) => openPicker)
  },
  getName: ({ label }) => label,
  getValue: ({ text }) => text,
  fill: (text, choice) => chooseDuring(() => popup.openPicker(text), text.label, choice),
  getResult: async () => ({ sent: popup.goodMsg, seen: popup.getLineTexts() }),
})

/** Opens the popup for a new line, and types a quantity. */
async function openPopupWithQuantity(page: DocumentEditMixin, item = product): Promise<LinePopup> {
  // organisations and suppliers have different products, so the line may have to disappear with them
  const { merchantId, supplierId } = page.form
  const productOfSupplier = { ...item, no: `${item.no} ${merchantId} ${supplierId}` }
  const line = page['controlGoodBefore']({ item: productOfSupplier, type: 'add', index: NEW_LINE })
  const popup = openLinePopup(page, line)
  const field = popup.visibleFields.find(({ isEditable }) => isEditable)
  if (field) await typeIntoField(popup, field.key, '2')
  return popup
}

async function addLine(page: DocumentEditMixin): Promise<void> {
  const popup = await openPopupWithQuantity(page)
  await fillRows(createPopupForm(popup))
  popup.correctInconsistentValues()
  // not with Enter, because its checks reject the prices in some features
  await chooseDuring(() => page.confirmEdit(popup.goodMsg, NEW_LINE), 'line', 'other')
}

/** Opens a new document and fills in its header. */
async function openDocumentWithHeader(folder: string) {
  const page = await openDocument(folder)
  await fillRows({ ...createPageForm(page), fillRest: undefined })
  return page
}

test('in the line popups of all documents, nothing stays from a replaced choice or from another line', async () => {
  let replacedCount = 0
  for (const folder of await findEditorFolders(isDocument)) {
    const open = async () => createPopupForm(await openPopupWithQuantity(await openDocumentWithHeader(folder)))
    // a line for a supplier keeps the centre, in case the user changes the delivery mode back
    const keptFields = { 本次模式: ['deliveryPrice', 'centreId', 'centreNo', 'centreName'] }
    replacedCount += await expectNoLeftovers(folder, open, keptFields)

    // a popup must not show anything from the line that was entered before
    const otherProduct = { ...product, id: '1002', goodsId: '1002', goodsItemId: '1042', no: 'G2' }
    const page = await openDocumentWithHeader(folder)
    const { goodMsg: expected } = await openPopupWithQuantity(page, otherProduct)
    await addLine(page)
    const { goodMsg: line } = await openPopupWithQuantity(page, otherProduct)
    expect.soft(findDifferences(line, expected), folder).toEqual([])
  }
  expect(replacedCount).toBeGreaterThan(20)
}, 60_000)

// ---- search panels ----

const lists = import.meta.glob<{ default: ListDefinition }>('./**/index.ts')

function createSearchPanel(fields: readonly SearchField[]): Form<SearchField> {
  const form = new SearchForm(fields)
  return {
    rows: fields.filter(({ openPicker }) => openPicker),
    getName: ({ placeholder }) => placeholder,
    getValue: ({ textKey }) => form.values[textKey],
    fill: (field, choice) => chooseDuring(() => form.chooseFieldValue(field), field.placeholder, choice),
    async getResult() {
      form.applySearchValues()
      return { sent: form.appliedSearch.values }
    },
  }
}

const store = ['orgId', 'orgName', 'warehouseId', 'warehouseName']
const sendingStore = ['outMerchantId', 'outMerchantName', 'outWarehouseId', 'outWarehouseName']
/** In these lists, the second organisation stays when the user chooses another first one, although its picker depends on it. */
const keptFieldsInSearches: Record<string, KeptFields> = {
  供配订货单: { 请选择配送中心: store },
  要货申请处理: { 请选择配送中心: store },
  退货申请处理: { 请选择配送中心: store },
  调拨申请单: { 请选择调入机构: sendingStore },
  调拨验收单: { 请选择调入机构: sendingStore },
  调拨申请处理单: { 请选择调出机构: storeAndWarehouse },
  调拨配送单: { 请选择调出机构: ['merchantId', 'merchantName', 'inWarehouseId', 'inWarehouseName'] },
}

test('in the search panels of all lists, nothing stays from a replaced choice', async () => {
  let replacedCount = 0
  for (const list of Object.values(lists)) {
    const { title, fields = [] } = getListKind((await list()).default)
    replacedCount += await expectNoLeftovers(title, async () => createSearchPanel(fields), keptFieldsInSearches[title])
  }
  expect(replacedCount).toBeGreaterThan(150)
}, 60_000)
