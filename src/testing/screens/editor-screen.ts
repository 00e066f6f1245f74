import {
  type DocumentRow,
  EDITING,
  type EditorState,
  type GoodsLine,
  type LineOperation,
  NEW_LINE,
  READ_ONLY,
  SAVED,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import type { Check } from '@/documents/editor/checks'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { SelectDocuments } from '@/select-model'
import { waitForDialog } from '@/testing/desk'
import { exampleValues } from './example-values'
import { describeLinePopup, emptyLine, exampleLine } from './line-popup'
import { addHiddenPrices, describeNewValues, describeTotals, isNotZero, type ScreenTable } from './screen-table'

/** Methods that only the editor itself calls. */
interface EditorInternals {
  /** Converts a product or line for the line popup. */
  controlGoodBefore(operation: LineOperation): GoodsLine
  createSaveBody(): VoucherSaveBody
}

const sourceDocuments = JSON.stringify([{ id: '1', no: '{source no}' }])
const organisations = ['merchant', 'warehouse', 'centre', 'centreWarehouse', 'outMerchant', 'outWarehouse']
const people = ['purchase', 'supplier', 'customer', 'salesman']
const priceGroups = ['Purchase', 'Sale', 'Vip', 'Ladder', 'Wholesale', 'Delivery', 'Wx', 'Lowest']

/** A header with a value in each field. The warehouses have locations and batches, which the user chooses. */
export const exampleHeader = {
  ...exampleValues,
  ...Object.fromEntries([...organisations, ...people].map(name => [`${name}Id`, `{${name}Id}`])),
  ...Object.fromEntries(priceGroups.map(name => [`have${name}Price`, true])),
  ...{ havePoint: true, hasAll: true, hasAllMerchant: true, foundTime: ['08:00', '20:00'] },
  ...{ applyVouchers: sourceDocuments, purchaseTaskVouchers: sourceDocuments, orderInfos: sourceDocuments },
  ...{ locationManage: 2, outLocationManage: 2, centreLocationManage: 2, hasBatch: true, centreHasBatch: true },
  ...{ orderId: '{orderId}', batchOut: 'BO', outBatchOut: 'BO', centreBatchOut: 'BO' },
} as VoucherHeader

/** Quantities that differ from the ordered, accepted or available ones, or are equal to them. */
const otherQuantities = [
  { count: 3, confirmCount: 3, purchaseCount: 3 },
  { count: 3, confirmCount: 2, purchaseCount: 3 },
  { count: 2, confirmCount: 3, purchaseCount: 3 },
  { count: 0, confirmCount: 0, confirmUnitCount: 0, purchaseCount: 3 },
  { count: 3, confirmCount: 3, outStockCount: 20 },
]

export async function describeEditor(table: ScreenTable, page: DocumentEditMixin): Promise<void> {
  await page.init()
  describeNewDocument(table, page)
  fillInHeader(page)
  await describeHeader(table, page)

  const internals = page as unknown as EditorInternals
  page.tableData = [exampleLine]
  const pickerProps = page.getProductPickerProps()
  if (Object.keys(pickerProps).length > 0) table.add('product picker', JSON.stringify(pickerProps))
  describeLines(table, page)
  describeButtons(table, page)
  describeLinePopup(table, page, exampleLine)
  describeNewLine(table, page, internals)
  describeSave(table, page, internals)
}

/** Adds the dates of a new document, and the messages while its header is empty. */
function describeNewDocument(table: ScreenTable, page: DocumentEditMixin): void {
  const { form, headerChecks, saveChecks } = page
  const dates = ['orderTime', 'validTime', 'validityTime', 'paymentTime'] as const
  table.add('dates of a new document', ...dates.filter(field => form[field]))

  const describeFailures = (checks: readonly Check[]) =>
    checks.filter(({ isValid }) => !isValid({})).map(({ message, field }) => `${message} (${field ?? ''})`)
  const headerFailures = describeFailures(headerChecks)
  table.add('required', ...headerFailures)
  table.addChanges('also required for a save', describeFailures(saveChecks), headerFailures)

  const disabledRows = page.headerRows.filter(row => isDisabled(page, row))
  table.add('disabled at first', ...disabledRows.map(({ label }) => label))
}

function fillInHeader(page: DocumentEditMixin): void {
  Object.assign(page.form, exampleHeader, { no: '' })
  page.settingForm = { settingBatchOut: 'XZ' }
}

async function describeHeader(table: ScreenTable, page: DocumentEditMixin): Promise<void> {
  const header = describeHeaderRows(page)
  table.add('header', ...header)
  table.add('name of a draft', page.draftName)
  await describeSourceDocumentsPicker(table, page)
  page.selectId = '7'
  page.form.no = '{no}'
  table.addChanges('saved header', describeHeaderRows(page), header)
}
const describeHeaderRows = (page: DocumentEditMixin): string[] =>
  page.headerRows.filter(({ isShown }) => isShown?.(page) ?? true).map(row => describeHeaderRow(page, row))

function describeHeaderRow(page: DocumentEditMixin, row: HeaderRow): string {
  const { label, field, must, getValue, getSuffix, options } = row
  const value = getValue ? getValue(page) : page.form[field]
  const chosenOption = options?.find(option => option.value === value)
  const text = `${chosenOption?.text ?? value ?? ''}${getSuffix?.(page) ?? ''}`
  return `${label}${must ? '*' : ''} ${text}${isDisabled(page, row) ? ' (disabled)' : ''}`
}
const isDisabled = (page: DocumentEditMixin, { openPicker, isEnabled }: HeaderRow): boolean =>
  openPicker !== undefined && isEnabled?.(page) === false

/** Describes what the user sees when they choose the source documents, such as orders. */
async function describeSourceDocumentsPicker(table: ScreenTable, page: DocumentEditMixin): Promise<void> {
  const row = page.headerRows.find(({ getSources }) => getSources)
  if (!row) return

  void row.openPicker?.(page)
  const dialog = await waitForDialog(SelectDocuments)
  const props = dialog.props as unknown as InstanceType<typeof SelectDocuments>['$props']
  const { rows, fields = [], chosen = [], ...otherProps } = props
  const enabledFields = fields.filter(({ isEnabled }) => isEnabled?.({ centreId: '?' }) ?? true)
  table.add('picker', ...enabledFields.map(field => field.placeholder), JSON.stringify(otherProps))
  const describeChosen = ({ id, no, merchantId, warehouseId }: Partial<DocumentRow>) =>
    JSON.stringify({ id, no, merchantId, warehouseId })
  table.add('chosen in picker', ...chosen.map(describeChosen))

  const document: DocumentRow = { ...exampleValues, id: '1', no: '{no}' }
  table.add(
    'card in picker',
    ...rows.map(({ label, text }) => `${label}：${text?.(document, otherProps.priceKind) ?? ''}`),
  )
  dialog.close()
}

function describeLines(table: ScreenTable, page: DocumentEditMixin): void {
  const texts = describeLine(page, exampleLine)
  table.add('columns', ...page.titleList)
  table.add('line', ...texts, page.canDeleteLine(exampleLine) ? 'can be deleted' : '')
  table.addChanges('line without values', describeLine(page, emptyLine).filter(isNotZero), texts)
  table.add('totals', ...describeTotals(page.totals))
  addHiddenPrices(table, 'lines', () => [...describeLine(page, exampleLine), ...describeTotals(page.totals)])

  for (const quantities of otherQuantities) {
    table.add(`colour with ${JSON.stringify(quantities)}`, page.getLineColourClass({ ...exampleLine, ...quantities }))
  }
  page.form.orderId = ''
  table.add('colour without an order', page.getLineColourClass({ ...exampleLine, ...otherQuantities[2] }))
  page.form.orderId = exampleHeader.orderId
}
const describeLine = (page: DocumentEditMixin, line: GoodsLine): string[] => [
  ...Object.values(page.getColumnTexts(line)),
  page.getUnitText(line),
  ...page.getExtraColumnTexts(line).map(row => Object.values(row).join(' ')),
  ...page.getProductDetails(line),
  ...describeTotals(page.getLineNotes(line).flat()),
]

/** Adds the buttons of a new document, and how they change with its state. */
function describeButtons(table: ScreenTable, page: DocumentEditMixin): void {
  const describeState = (state: EditorState, documentState: VoucherHeader['state']) => {
    Object.assign(page, { state })
    page.form.state = documentState
    return [...page.getHeaderButtons(), ...page.getFooterButtons()].map(
      ({ text, isDisabled }) => text + (isDisabled ? ' (disabled)' : ''),
    )
  }
  const buttons = describeState(EDITING, undefined)
  table.add('buttons', ...buttons)
  table.addChanges('buttons after a save', describeState(SAVED, 'NOAUDIT'), buttons)
  table.addChanges('buttons during the approval', describeState(READ_ONLY, 'REVIEW'), buttons)
  table.addChanges('buttons after the approval', describeState(READ_ONLY, 'AUDIT'), buttons)
  describeState(EDITING, undefined)
}

/** Adds the fields that the editor fills in when the user adds a product. */
function describeNewLine(table: ScreenTable, page: DocumentEditMixin, internals: EditorInternals): void {
  const describeProduct = (prices?: GoodsLine) => {
    const product = { ...exampleLine, count: undefined, amount: undefined, ...prices }
    const item = internals.controlGoodBefore({ item: product, type: 'add', index: NEW_LINE })
    const popup = page.control({ item, type: 'add', index: NEW_LINE })
    popup.setInitialValues()
    return describeNewValues(product, popup.goodMsg)
  }
  const newValues = describeProduct()
  table.add('new line', ...newValues)
  const otherValues = describeProduct({ stockCost: '0.0000', activityPrice: '0.00' })
  table.addChanges('new line without a cost or promotional price', otherValues, newValues)
}

/** Adds the fields that a save changes, for example because the server needs numbers instead of the typed texts. */
function describeSave(table: ScreenTable, page: DocumentEditMixin, internals: EditorInternals): void {
  const typedValues = Object.entries(exampleValues).map(([field, value]) => [field, String(value)])
  const typedLine: GoodsLine = { ...exampleLine, ...Object.fromEntries(typedValues) }
  page.tableData = [typedLine]
  page.form.state = 'REVIEW'
  const { voucher, details } = internals.createSaveBody()
  table.add('saved fields', ...describeNewValues(page.form, voucher))
  table.add('saved line', ...describeNewValues(typedLine, details[0] ?? {}))
}
