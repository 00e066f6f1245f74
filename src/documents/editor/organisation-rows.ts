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
import { type OrganisationRow, SelectMerchant, SelectWarehouse, type WarehouseRow } from '@/select-model'
import type { DocumentEditMixin } from './document-edit'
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
 * Adds the number field that belongs to each name field in `header`, if the document has one: `merchantNo` for `merchantName`. The field
 * for the chosen record gets the `chosenNumber`. All others are emptied, because their numbers belong to earlier choices.
 */
function addRecordNumbersToHeader(
  page: Page,
  header: Partial<VoucherHeader>,
  chosenNameField: Field,
  chosenNumber?: string,
): Partial<VoucherHeader> {
  const numbers: Record<string, string> = {}
  for (const field of Object.keys(header)) {
    const numberField = field.replace(/Name$/, 'No')
    const isNameField = field !== numberField
    const hasNumberField = isNameField && numberField in page.form
    if (!hasNumberField) continue

    const number = field === chosenNameField ? chosenNumber : undefined
    numbers[numberField] = number || ''
  }
  return { ...header, ...numbers }
}

interface ChoiceOptions<Row> {
  /** Returns why a row can't be chosen, or undefined if it can. Returns an empty string if the user has already seen a message. */
  findChoiceError?: (row: Row, page: Page) => string | undefined | Promise<string | undefined>
}

/** Returns the row that the user has chosen. If it can't be chosen, the user sees the reason, and the result is undefined. */
async function acceptRowOrShowError<Row>(
  row: Row | undefined,
  page: Page,
  { findChoiceError }: ChoiceOptions<Row>,
): Promise<Row | undefined> {
  if (!row) return undefined
  const error = await findChoiceError?.(row, page)
  const canChoose = error === undefined
  if (canChoose) return row

  const hasSeenMessage = error === ''
  if (!hasSeenMessage) toast(error, 3000)
  return undefined
}

interface OrganisationOptions extends ChoiceOptions<OrganisationRow> {
  /** The organisation's role in the document. By default, the organisation is the one that the document belongs to. */
  role?: OrganisationRole
  /** The header fields that depend on the organisation. Choosing another organisation empties them. */
  dependentFields?: readonly Field[]
  question?: string
  /** Whether nothing depends on the organisation. Choosing another one then keeps the lines and all other fields, without a question. */
  isIndependent?: boolean
  /**
   * When the user is asked before another organisation replaces the chosen one.
   * - "always": In all cases. This is the default.
   * - "ifLines": The document has lines.
   * - "ifLinesOrDependentValues": The document has lines, or any of the dependent fields is filled in.
   */
  asksQuestion?: 'always' | 'ifLines' | 'ifLinesOrDependentValues'
  /** Whether the dependent fields stay as long as the document has no lines. */
  keepsFieldsWithoutLines?: boolean
}

/**
 * Creates the row for one of the document's organisations. By default, choosing another one deletes the lines, but the user is asked first.
 */
export function createOrganisationRow(
  label: string,
  {
    role = documentOwner,
    dependentFields = [...warehouseFields, ...employeeFields],
    question = ASK_ORGANISATION,
    isIndependent = false,
    asksQuestion = 'always',
    keepsFieldsWithoutLines = false,
    ...choice
  }: OrganisationOptions = {},
): HeaderRow {
  const { idField, nameField, requiredField, getPickerProps } = role
  return {
    label,
    field: nameField,
    idField,
    must: true,
    dependsOn: requiredField,
    async openPicker(page) {
      const picked = await openDialog(SelectMerchant, { errorState: 'DISABLED', ...getPickerProps(page.form) })
      const row = await acceptRowOrShowError(picked, page, choice)
      if (!row) return undefined

      const organisation = { [idField]: row.id, [nameField]: row.name }
      const isFirstChoice = !page.form[idField]
      const hasLines = page.tableData.length > 0
      const keepsDependentFields = isIndependent || (keepsFieldsWithoutLines && !hasLines)
      if (isFirstChoice || keepsDependentFields) {
        return { header: addRecordNumbersToHeader(page, organisation, nameField, row.no) }
      }

      const hasDependentValues = dependentFields.some(field => page.form[field])
      const needsQuestion = {
        always: true,
        ifLines: hasLines,
        ifLinesOrDependentValues: hasLines || hasDependentValues,
      }[asksQuestion]

      const header = { ...createEmptyFields(...dependentFields), ...organisation }
      return {
        question: needsQuestion && question,
        lines: [],
        header: addRecordNumbersToHeader(page, header, nameField, row.no),
      }
    },
  }
}

/** An organisation's role in a document, such as distribution centre or store, and the header fields for it. */
export interface OrganisationRole {
  idField: Field
  nameField: Field
  /** The header field that the user must fill in before they can choose this organisation. */
  requiredField?: Field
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
  getPickerProps: () => ({ title: '配送中心', orgType: '2', includeCentre: true }),
}
/** Returns the role of a store that the chosen distribution centre supplies. */
export const createStoreRoleInDocument = (title: string): OrganisationRole => ({
  idField: 'merchantId',
  nameField: 'merchantName',
  requiredField: 'centreId',
  getPickerProps: ({ centreId }) => ({ title, orgType: '1', centreId }),
})

export const chooseWarehouse = (merchantId: string | undefined, filters?: RequestData) =>
  openDialog(SelectWarehouse, { merchantId, errorState: 'DISABLED', searchForm: { orgId: merchantId, ...filters } })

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
   * - "ifReplaced": The warehouse replaces a different one.
   * - "ifDynamicOrSourced": Products have no fixed location in the new warehouse, or there are source documents.
   * - "ifNotSourced": There are no source documents.
   * - "ifDynamicAndNotSourced": Products have no fixed location in the new warehouse, and there are no source documents.
   * - "never": The lines only lose their locations and batches in the old warehouse.
   */
  clearsLines?: 'always' | 'ifReplaced' | 'ifDynamicOrSourced' | 'ifNotSourced' | 'ifDynamicAndNotSourced' | 'never'
  question?: string
  pickerFilters?: RequestData
  /** Whether the row shows a mark after the name: （固） for fixed locations, （动） for moving ones. */
  shouldShowLocationKind?: boolean
  /**
   * Whether choosing another warehouse clears the stock quantities (`stockCount`) in the lines, because they belong to the old warehouse.
   */
  shouldResetStock?: boolean
}

/**
 * Creates the row for one of the document's warehouses. If the lines stay when the user chooses another warehouse, they lose their
 * locations and batches in the old one.
 */
export function createWarehouseRow(
  label: string,
  {
    ownerIdField = 'merchantId',
    fields = warehouseFields,
    clearsLines = 'always',
    question = ASK_WAREHOUSE,
    pickerFilters,
    shouldShowLocationKind = true,
    shouldResetStock,
    ...choice
  }: WarehouseOptions = {},
): HeaderRow {
  const [id, name, locationManage] = fields as [IdField, Field, Field]
  return {
    label,
    field: name,
    must: true,
    getSuffix: ({ form }) => (shouldShowLocationKind ? getLocationKindSuffix(form[locationManage]) : ''),
    dependsOn: ownerIdField,
    async openPicker(page) {
      const picked = await chooseWarehouse(page.form[ownerIdField], pickerFilters)
      const row = await acceptRowOrShowError(picked, page, choice)
      if (!row) {
        // Empty the row after a rejected choice. The two warehouses of a transfer must differ, so the user can only swap them if one row is
        // empty for a moment.
        const canEmptyRow = picked && page.tableData.length === 0
        if (!canEmptyRow) return undefined
        return { header: addRecordNumbersToHeader(page, createEmptyFields(...fields), name) }
      }

      const header = addRecordNumbersToHeader(page, createChosenWarehouseFields(fields, row), name, row.no)
      const oldWarehouseId = page.form[id]
      if (shouldClearLines(page, clearsLines, oldWarehouseId, row)) return { question, lines: [], header }

      const lines = removeLocationsInOldWarehouse(page, oldWarehouseId, row.id)
      const areLinesUnchanged = lines === page.tableData
      if (areLinesUnchanged) return { header }

      const lostValues = describeLostLocationsAndBatches(page, lines)
      return {
        question: lostValues && `切换仓库会清除已选择的${lostValues}，是否确认切换？`,
        losesData: true,
        header,
        lines: shouldResetStock ? lines.map(line => ({ ...line, stockCount: undefined })) : lines,
      }
    },
  }
}

/** Returns the chosen warehouse's values for the header `fields`, which are in the order of `warehouseFields`. */
function createChosenWarehouseFields(fields: readonly Field[], row: WarehouseRow): Partial<VoucherHeader> {
  const warehouse = toWarehouseFields(row)
  // additional fields at the end of the list have no counterpart in `warehouseFields`, and become undefined
  return Object.fromEntries(fields.map((field, at) => [field, warehouse[warehouseFields[at] as keyof WarehouseFields]]))
}

/** Whether choosing the new warehouse deletes the lines. See `clearsLines` in `WarehouseOptions` for the rules. */
function shouldClearLines(
  page: Page,
  rule: NonNullable<WarehouseOptions['clearsLines']>,
  oldWarehouseId: string | undefined,
  newWarehouse: WarehouseRow,
): boolean {
  const isReplaced = Boolean(oldWarehouseId) && !isSameId(oldWarehouseId, newWarehouse.id)
  const isDynamic = usesDynamicLocations(newWarehouse.locationManage)
  const isSourced = page.sourceFields.some(field => page.form[field])
  const resultOfRule = {
    always: true,
    ifReplaced: isReplaced,
    ifDynamicOrSourced: isDynamic || isSourced,
    ifNotSourced: !isSourced,
    ifDynamicAndNotSourced: isDynamic && !isSourced,
    never: false,
  }
  return resultOfRule[rule]
}

/**
 * Returns the document's lines without their locations and batches in the old warehouse. The lines stay unchanged if the new warehouse is
 * the same one.
 */
export function removeLocationsInOldWarehouse(
  page: Page,
  oldWarehouseId: string | undefined,
  newWarehouseId: string,
): readonly GoodsLine[] {
  if (isSameId(oldWarehouseId, newWarehouseId) || page.tableData.length === 0) return page.tableData

  const prefixes = findLineFieldPrefixes(page, oldWarehouseId)
  if (prefixes.length === 0) return page.tableData

  return page.tableData.map(line => {
    const changedLine = prefixes.reduce(removeLocationAndBatch, line)
    return page.batches?.restorePriceAfterBatchRemoval(changedLine, line) ?? changedLine
  })
}

/** Returns the prefixes of the line fields for a warehouse: "out" if a line's location in this warehouse is the `outLocationId`. */
function findLineFieldPrefixes(page: Page, warehouseId: string | undefined): FieldPrefix[] {
  const prefixes = new Set<FieldPrefix>()
  for (const warehouse of page.getWarehousesRequiringLocation()) {
    if (isSameId(warehouse.warehouseId, warehouseId)) prefixes.add(warehouse.fieldPrefix)
  }

  // the lines can have batches in the document's warehouse even if it requires no location
  const documentWarehouse = page.getWarehouse()
  if (isSameId(documentWarehouse.warehouseId, warehouseId)) prefixes.add(documentWarehouse.fieldPrefix ?? '')
  return [...prefixes]
}

/**
 * Returns which values would be lost if `newLines` replaced the document's current lines: 库位 (locations), 批次 (batches) or both. The text
 * is used in a warning, because the user would have to choose these values again line by line. Ignores values that the lines don't show.
 *
 * `newLines` must contain the same lines in the same order.
 */
export function describeLostLocationsAndBatches(page: Page, newLines: readonly GoodsLine[]): string {
  const hasLostValue = (getFields: (page: Page, line: GoodsLine) => (keyof GoodsLine)[]) =>
    page.tableData.some((line, at) => getFields(page, line).some(field => line[field] && !newLines[at]?.[field]))

  const lostValues: string[] = []
  if (hasLostValue(getLocationFields)) lostValues.push('库位')
  if (hasLostValue(getBatchFields)) lostValues.push('批次')
  return lostValues.join('和')
}

/** Returns the names of the fields with the locations that the user must choose for a line. */
const getLocationFields = (page: Page, line: GoodsLine) =>
  page.getWarehousesRequiringLocation(line).map(({ fieldPrefix }) => getLocationFieldName(fieldPrefix, 'locationId'))

/** Returns the name of the field with a line's batch, or an empty list if the line shows no batch. */
const getBatchFields = (page: Page, line: GoodsLine) =>
  page.batches?.isBatchShown(line) ? [getBatchFieldName(page.getWarehouse(line).fieldPrefix, 'batchNo')] : []
