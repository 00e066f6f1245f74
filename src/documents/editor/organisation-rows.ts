import type { RequestData } from '@/common/http'
import { isSameId } from '@/common/ids'
import type { FieldPrefix, GoodsLine, VoucherHeader, WarehouseFields } from '@/common/voucher'
import { toWarehouseFields } from '@/documents/goods/warehouses'
import { openDialog } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { getBatchFieldName } from '@/rules/batches'
import {
  getLocationFieldName,
  getLocationKindSuffix,
  removeLocationAndBatch,
  usesDynamicLocations,
} from '@/rules/locations'
import {
  DISTRIBUTION_CENTRE,
  enabledRecordsOnly,
  type OrganisationRow,
  SelectMerchant,
  SelectWarehouse,
  STORE,
  type WarehouseRow,
} from '@/select-model'
import type { DocumentChange, DocumentEditMixin } from './document-edit'
import { createEmptyFields, employeeFields, type HeaderRow } from './header-rows'

type Page = DocumentEditMixin
type Field = keyof VoucherHeader
type IdField = Extract<Field, `${string}Id`>

const ASK_ORGANISATION = '切换组织机构会清空单据明细，是否确认切换？'
const ASK_WAREHOUSE = '切换仓库会清空单据明细以及所选择的单据，是否确认切换？'

export const warehouseFields: readonly (keyof WarehouseFields)[] = [
  'warehouseId',
  'warehouseName',
  'locationManage',
  'hasBatch',
  'warehouseBatchOutWay',
]

/**
 * Adds the numbers of organisations and warehouses to `header`: for each field such as `merchantName`, the field `merchantNo`, if the
 * document has it. Only the `chosen` record has a number. The other fields become empty.
 */
function addRecordNumbers(
  page: Page,
  header: Partial<VoucherHeader>,
  chosen?: { nameField: Field; number: string | undefined },
): Partial<VoucherHeader> {
  const completeHeader: Record<string, unknown> = { ...header }
  for (const field of Object.keys(header)) {
    const numberField = field.replace(/Name$/, 'No')
    const hasNumberField = field.endsWith('Name') && numberField in page.form
    if (!hasNumberField) continue

    const number = field === chosen?.nameField ? chosen.number : undefined
    completeHeader[numberField] = number || ''
  }
  return completeHeader
}

/** The result of `findChoiceError` if the user has already seen why the row can't be chosen. */
export const ALREADY_REPORTED = ''

interface ChoiceOptions<Row> {
  /** Returns why the user can't choose this row of the picker, or undefined if they can. */
  findChoiceError?: (row: Row, page: Page) => string | undefined | Promise<string | undefined>
}

/** Returns whether the user can choose this row of a picker. If not, shows them the reason. */
async function ensureCanBeChosen<Row>(row: Row, page: Page, { findChoiceError }: ChoiceOptions<Row>): Promise<boolean> {
  const error = await findChoiceError?.(row, page)
  if (error === undefined) return true

  if (error !== ALREADY_REPORTED) toast(error, 3000)
  return false
}

interface OrganisationOptions extends ChoiceOptions<OrganisationRow> {
  /** The organisation's role in the document. By default, the organisation is the one that the document belongs to. */
  role?: OrganisationRole
  /** The header fields that depend on the organisation, such as its warehouse. */
  fieldsToClear?: readonly Field[]
  /**
   * When another organisation deletes the lines and empties `fieldsToClear`.
   * - "always": In all cases. This is the default.
   * - "ifLines": The document has lines.
   * - "never": Nothing in the document depends on the organisation.
   */
  whenToClear?: 'always' | 'ifLines' | 'never'
  question?: string
  /**
   * When the user is asked before another organisation replaces the chosen one.
   * - "always": In all cases. This is the default.
   * - "ifLines": The document has lines.
   * - "ifAnythingWouldBeLost": The document has lines, or any of `fieldsToClear` is filled in.
   */
  whenToAsk?: 'always' | 'ifLines' | 'ifAnythingWouldBeLost'
}

/** Creates the header row for one of the document's organisations, such as the store that receives a delivery. */
export function createOrganisationRow(label: string, options: OrganisationOptions = {}): HeaderRow {
  const { role = documentOwner } = options
  const { idField, nameField, dependsOn, getPickerProps } = role
  return {
    label,
    field: nameField,
    idField,
    must: true,
    dependsOn,
    async openPicker(page) {
      const organisation = await openDialog(SelectMerchant, { ...enabledRecordsOnly, ...getPickerProps(page.form) })
      if (!organisation) return undefined
      const canBeChosen = await ensureCanBeChosen(organisation, page, options)
      return canBeChosen ? createChangeForOrganisation(page, organisation, role, options) : undefined
    },
  }
}

/** Returns the change for a chosen organisation. Depending on `whenToClear`, it also deletes the lines and empties `fieldsToClear`. */
function createChangeForOrganisation(
  page: Page,
  organisation: OrganisationRow,
  { idField, nameField }: OrganisationRole,
  options: OrganisationOptions,
): DocumentChange {
  const chosenFields = { [idField]: organisation.id, [nameField]: organisation.name }
  const chosenNumber = { nameField, number: organisation.no }

  const replacesOther = Boolean(page.form[idField])
  const clearsDocument = replacesOther && shouldClearDocument(page, options.whenToClear)
  if (!clearsDocument) return { header: addRecordNumbers(page, chosenFields, chosenNumber) }

  const { fieldsToClear = [...warehouseFields, ...employeeFields], question = ASK_ORGANISATION } = options
  const newFields = { ...createEmptyFields(...fieldsToClear), ...chosenFields }
  const shouldAsk = shouldAskBeforeReplacement(page, options.whenToAsk, fieldsToClear)
  return { question: shouldAsk && question, lines: [], header: addRecordNumbers(page, newFields, chosenNumber) }
}

const shouldClearDocument = ({ tableData }: Page, rule: OrganisationOptions['whenToClear'] = 'always'): boolean =>
  rule === 'always' || (rule === 'ifLines' && tableData.length > 0)

/** Whether the user is asked before another organisation replaces the chosen one, which deletes the lines and empties `fieldsToClear`. */
function shouldAskBeforeReplacement(
  page: Page,
  rule: OrganisationOptions['whenToAsk'],
  fieldsToClear: readonly Field[],
): boolean {
  if (!rule || rule === 'always') return true
  const hasLines = page.tableData.length > 0
  if (rule === 'ifLines') return hasLines

  // the rule is "ifAnythingWouldBeLost"
  return hasLines || fieldsToClear.some(field => page.form[field])
}

/** An organisation's role in a document, such as distribution centre or store, and the header fields for it. */
export interface OrganisationRole {
  idField: Field
  nameField: Field
  /** The header field that the user must fill in before they can choose this organisation. */
  dependsOn?: Field
  getPickerProps: (header: VoucherHeader) => RequestData
}

const documentOwner: OrganisationRole = {
  idField: 'merchantId',
  nameField: 'merchantName',
  getPickerProps: () => ({ superiorOrg: 2 }),
}
/** The distribution centre of a delivery or return. The stores and warehouses to choose from depend on it. */
export const centreRole: OrganisationRole = {
  idField: 'centreId',
  nameField: 'centreName',
  getPickerProps: () => ({ title: '配送中心', orgType: DISTRIBUTION_CENTRE, includeCentre: true }),
}
/** Returns the role of a store that the chosen distribution centre supplies. */
export const createStoreRoleInDocument = (title: string): OrganisationRole => ({
  idField: 'merchantId',
  nameField: 'merchantName',
  dependsOn: 'centreId',
  getPickerProps: ({ centreId }) => ({ title, orgType: STORE, centreId }),
})

export const chooseWarehouse = (merchantId: string | undefined, filters?: RequestData) =>
  openDialog(SelectWarehouse, { merchantId, ...enabledRecordsOnly, searchForm: { orgId: merchantId, ...filters } })

/** The header fields for a distribution centre's warehouse, in the order of `warehouseFields`. */
export const centreWarehouseFields: readonly Field[] = [
  'centreWarehouseId',
  'centreWarehouseName',
  'centreLocationManage',
  'centreHasBatch',
  'centreWarehouseBatchOutWay',
]

/** The options of a warehouse row. Documents with several warehouses set `ownerIdField` and `fields` for each of them. */
export interface WarehouseOptions extends ChoiceOptions<WarehouseRow> {
  /** The header field with the id of the organisation that the warehouse belongs to. */
  ownerIdField?: IdField
  /**
   * The header fields for the warehouse, in the order of `warehouseFields`. The last ones can be left out: a receiving warehouse, for
   * example, needs no `warehouseBatchOutWay`. After the fields for the warehouse, the list can contain others, which are emptied when the
   * user chooses a warehouse.
   */
  fields?: readonly Field[]
  /**
   * When choosing a warehouse deletes the lines. The user is asked first.
   * - "always": In all cases. This is the default.
   * - "ifWarehouseReplaced": The warehouse replaces a different one.
   * - "ifDynamicOrSourced": Products have no fixed location in the new warehouse, or there are source documents.
   * - "ifNotSourced": There are no source documents.
   * - "ifDynamicAndNotSourced": Products have no fixed location in the new warehouse, and there are no source documents.
   * - "never": The lines only lose their locations and batches in the old warehouse.
   */
  whenToDeleteLines?:
    | 'always'
    | 'ifWarehouseReplaced'
    | 'ifDynamicOrSourced'
    | 'ifNotSourced'
    | 'ifDynamicAndNotSourced'
    | 'never'
  question?: string
  pickerFilters?: RequestData
  /** Whether the row shows a mark after the name: （固） for fixed locations, （动） for moving ones. */
  shouldShowLocationKind?: boolean
  /**
   * Whether choosing another warehouse clears the stock quantities (`stockCount`) in the lines, because they belong to the old warehouse.
   */
  shouldResetStock?: boolean
}

/** Names the header fields that `WarehouseOptions.fields` lists in the order of `warehouseFields`. */
const nameWarehouseFields = (fields: readonly Field[]) => {
  const [idField, nameField, locationManageField] = fields as [IdField, Field, Field]
  return { idField, nameField, locationManageField }
}

/** Creates the header row for one of the document's warehouses. */
export function createWarehouseRow(label: string, options: WarehouseOptions = {}): HeaderRow {
  const { ownerIdField = 'merchantId', fields = warehouseFields, shouldShowLocationKind = true } = options
  const { nameField, locationManageField } = nameWarehouseFields(fields)
  return {
    label,
    field: nameField,
    must: true,
    getSuffix: ({ form }) => (shouldShowLocationKind ? getLocationKindSuffix(form[locationManageField]) : ''),
    dependsOn: ownerIdField,
    openPicker: page => openWarehousePicker(page, { ...options, ownerIdField, fields }),
  }
}

/** The options of a warehouse row, with the default header fields filled in. */
type WarehouseRowOptions = WarehouseOptions & Required<Pick<WarehouseOptions, 'ownerIdField' | 'fields'>>

/** Lets the user choose one of the organisation's warehouses. Returns the change to apply, if there is one. */
async function openWarehousePicker(page: Page, options: WarehouseRowOptions): Promise<DocumentChange | undefined> {
  const warehouse = await chooseWarehouse(page.form[options.ownerIdField], options.pickerFilters)
  if (!warehouse) return undefined
  const canBeChosen = await ensureCanBeChosen(warehouse, page, options)
  return canBeChosen
    ? createChangeForWarehouse(page, warehouse, options)
    : createChangeAfterRejectedWarehouse(page, options.fields)
}

/** Returns the change for a chosen warehouse: its header fields, and either no lines or lines without locations in the old warehouse. */
function createChangeForWarehouse(
  page: Page,
  warehouse: WarehouseRow,
  { fields, whenToDeleteLines = 'always', question = ASK_WAREHOUSE, shouldResetStock = false }: WarehouseRowOptions,
): DocumentChange {
  const { idField, nameField } = nameWarehouseFields(fields)
  const newFields = createChosenWarehouseFields(fields, warehouse)
  const header = addRecordNumbers(page, newFields, { nameField, number: warehouse.no })

  const oldWarehouseId = page.form[idField]
  const deletesLines = shouldDeleteLines(page, whenToDeleteLines, oldWarehouseId, warehouse)
  if (deletesLines) return { question, lines: [], header }

  const outdatedPrefixes = findOutdatedFieldPrefixes(page, oldWarehouseId, warehouse.id)
  if (outdatedPrefixes.length === 0) return { header }
  return { header, ...createChangeToRemoveLocations(page, outdatedPrefixes, { shouldResetStock }) }
}

/**
 * Returns the change that empties the row after the user has chosen a warehouse that the other row of a transfer already has. They can then
 * choose this row's old warehouse there. Returns undefined if there are lines, because their products are in the row's warehouse.
 */
function createChangeAfterRejectedWarehouse(page: Page, fields: readonly Field[]): DocumentChange | undefined {
  const hasLines = page.tableData.length > 0
  return hasLines ? undefined : { header: addRecordNumbers(page, createEmptyFields(...fields)) }
}

/** Returns the change that removes the locations and batches in the old warehouse from the lines. Asks first if the lines have any. */
function createChangeToRemoveLocations(
  page: Page,
  outdatedPrefixes: readonly FieldPrefix[],
  { shouldResetStock }: { shouldResetStock: boolean },
): DocumentChange {
  const lines = page.tableData.map(line => removeLocationsFromLine(page, line, outdatedPrefixes))
  const lostValues = describeLostLocationsAndBatches(page, lines)
  return {
    question: lostValues && `切换仓库会清除已选择的${lostValues}，是否确认切换？`,
    losesData: true,
    // `stockCount` is the stock in the old warehouse
    lines: shouldResetStock ? lines.map(line => ({ ...line, stockCount: undefined })) : lines,
  }
}

/** Returns the chosen warehouse's values for the header `fields`, which are in the order of `warehouseFields`. */
function createChosenWarehouseFields(fields: readonly Field[], row: WarehouseRow): Partial<VoucherHeader> {
  const warehouse = toWarehouseFields(row)
  // additional fields at the end of the list have no counterpart in `warehouseFields`, and become undefined
  return Object.fromEntries(fields.map((field, at) => [field, warehouse[warehouseFields[at] as keyof WarehouseFields]]))
}

/** Whether choosing the new warehouse deletes the lines. See `whenToDeleteLines` in `WarehouseOptions` for the rules. */
function shouldDeleteLines(
  page: Page,
  rule: NonNullable<WarehouseOptions['whenToDeleteLines']>,
  oldWarehouseId: string | undefined,
  newWarehouse: WarehouseRow,
): boolean {
  const replacesOther = Boolean(oldWarehouseId) && !isSameId(oldWarehouseId, newWarehouse.id)
  // whether the user must choose a location for each line, because products have no fixed one in the new warehouse
  const hasDynamicLocations = usesDynamicLocations(newWarehouse.locationManage)
  const hasSourceDocuments = page.sourceFields.some(field => page.form[field])
  const results = {
    always: true,
    ifWarehouseReplaced: replacesOther,
    ifDynamicOrSourced: hasDynamicLocations || hasSourceDocuments,
    ifNotSourced: !hasSourceDocuments,
    ifDynamicAndNotSourced: hasDynamicLocations && !hasSourceDocuments,
    never: false,
  }
  return results[rule]
}

/** Returns the document's lines without their locations and batches in the old warehouse. */
export function removeLocationsInOldWarehouse(
  page: Page,
  oldWarehouseId: string | undefined,
  newWarehouseId: string,
): readonly GoodsLine[] {
  const outdatedPrefixes = findOutdatedFieldPrefixes(page, oldWarehouseId, newWarehouseId)
  if (outdatedPrefixes.length === 0) return page.tableData
  return page.tableData.map(line => removeLocationsFromLine(page, line, outdatedPrefixes))
}

/**
 * Returns the prefixes of the line fields that a new warehouse makes outdated. The lines of a transfer have fields for two warehouses, such
 * as `outLocationId` and `inLocationId`, others have only `locationId`. The result is empty if the lines needn't change.
 */
function findOutdatedFieldPrefixes(
  page: Page,
  oldWarehouseId: string | undefined,
  newWarehouseId: string,
): FieldPrefix[] {
  const hasLines = page.tableData.length > 0
  const isReplaced = !isSameId(oldWarehouseId, newWarehouseId)
  return hasLines && isReplaced ? findLineFieldPrefixes(page, oldWarehouseId) : []
}

/** Removes the locations and batches in the fields with these prefixes. A price that came from a batch is replaced, too. */
function removeLocationsFromLine(page: Page, line: GoodsLine, prefixes: readonly FieldPrefix[]): GoodsLine {
  let changedLine = line
  for (const prefix of prefixes) changedLine = removeLocationAndBatch(changedLine, prefix)
  return page.batches?.restorePriceAfterBatchRemoval(changedLine, line) ?? changedLine
}

/** Returns the prefixes of the line fields for a warehouse: "out" if the `outLocationId` is a line's location in this warehouse. */
function findLineFieldPrefixes(page: Page, warehouseId: string | undefined): FieldPrefix[] {
  // the lines can have batches in the document's warehouse even if it requires no location
  const warehouses = [...page.getWarehousesRequiringLocation(), page.getWarehouse()]
  const matches = warehouses.filter(warehouse => isSameId(warehouse.warehouseId, warehouseId))
  const prefixes = matches.map(({ fieldPrefix = '' }) => fieldPrefix)
  return [...new Set(prefixes)]
}

/**
 * Returns the word for what the lines would lose if `newLines` replaced them: 库位 (locations), 批次 (batches) or both. Ignores values that
 * the lines don't show. `newLines` must contain the same lines in the same order.
 */
export function describeLostLocationsAndBatches(page: Page, newLines: readonly GoodsLine[]): string {
  let losesLocations = false
  let losesBatches = false
  page.tableData.forEach((line, index) => {
    const isLost = (field: keyof GoodsLine) => Boolean(line[field]) && !newLines[index]?.[field]
    losesLocations ||= getShownLocationFields(page, line).some(isLost)
    losesBatches ||= getShownBatchFields(page, line).some(isLost)
  })

  const lostValues: string[] = []
  if (losesLocations) lostValues.push('库位')
  if (losesBatches) lostValues.push('批次')
  return lostValues.join('和')
}

/** Returns the names of the fields with the locations that the user must choose for a line. */
const getShownLocationFields = (page: Page, line: GoodsLine) =>
  page.getWarehousesRequiringLocation(line).map(({ fieldPrefix }) => getLocationFieldName(fieldPrefix, 'locationId'))

/** Returns the name of the field with a line's batch, or an empty list if the line shows no batch. */
const getShownBatchFields = (page: Page, line: GoodsLine) =>
  page.batches?.isBatchShown(line) ? [getBatchFieldName(page.getWarehouse(line).fieldPrefix, 'batchNo')] : []
