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
 * Adds the number field that belongs to each name field in `header`, if the document has one: `merchantNo` for `merchantName`. `no` is the
 * number for the field `name`. All other number fields are emptied, because their numbers belong to earlier choices.
 */
function addRecordNumbersToHeader(
  page: Page,
  header: Partial<VoucherHeader>,
  name: Field,
  no?: string,
): Partial<VoucherHeader> {
  const numbers: Record<string, string> = {}
  for (const field of Object.keys(header)) {
    const numberField = field.replace(/Name$/, 'No')
    const isName = field !== numberField
    if (isName && numberField in page.form) numbers[numberField] = (field === name && no) || ''
  }
  return { ...header, ...numbers }
}

interface ChoiceOptions<Row> {
  /** Returns why a row can't be chosen, or undefined if it can. Returns an empty string if the user has already seen a message. */
  findChoiceError?: (row: Row, page: Page) => string | undefined | Promise<string | undefined>
}

/** Returns the row that the user has chosen. If it can't be chosen, the user sees the reason, and the result is undefined. */
async function validateChosenRow<Row>(
  row: Row | undefined,
  page: Page,
  { findChoiceError }: ChoiceOptions<Row>,
): Promise<Row | undefined> {
  if (!row) return undefined
  const error = await findChoiceError?.(row, page)
  if (error === undefined) return row
  if (error) toast(error, 3000)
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
   * Whether to skip the question. The question is always asked if the document has lines.
   * - `true`: The dependent fields are emptied without a question.
   * - "keeps": The dependent fields stay.
   * - "alone": The question is only skipped if the dependent fields are empty, too.
   */
  shouldSkipQuestion?: boolean | 'keeps' | 'alone'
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
    isIndependent,
    shouldSkipQuestion,
    ...choice
  }: OrganisationOptions = {},
): HeaderRow {
  const { id, name, requiredField, getPickerProps } = role
  return {
    label,
    field: name,
    idField: id,
    must: true,
    dependsOn: requiredField,
    async openPicker(page) {
      const picked = await openDialog(SelectMerchant, { errorState: 'DISABLED', ...getPickerProps(page.form) })
      const row = await validateChosenRow(picked, page, choice)
      if (!row) return undefined

      const organisation = { [id]: row.id, [name]: row.name }
      const mustAskAboutFields = shouldSkipQuestion === 'alone' && dependentFields.some(field => page.form[field])
      const canSkipQuestion = page.tableData.length === 0 && !mustAskAboutFields
      const keepsFields = isIndependent || (shouldSkipQuestion === 'keeps' && canSkipQuestion)
      const isFirstChoice = !page.form[id]
      if (isFirstChoice || keepsFields) return { header: addRecordNumbersToHeader(page, organisation, name, row.no) }

      const header = { ...createEmptyFields(...dependentFields), ...organisation }
      return {
        question: !(shouldSkipQuestion && canSkipQuestion) && question,
        lines: [],
        header: addRecordNumbersToHeader(page, header, name, row.no),
      }
    },
  }
}

/** An organisation's role in a document, such as distribution centre or store, and the header fields for it. */
export interface OrganisationRole {
  id: Field
  name: Field
  /** The header field that the user must fill in before they can choose this organisation. */
  requiredField?: Field
  getPickerProps: (header: VoucherHeader) => RequestData
}

const documentOwner: OrganisationRole = {
  id: 'merchantId',
  name: 'merchantName',
  getPickerProps: () => ({ superiorOrg: 2 }),
}
/** The distribution centre of a delivery or return. The stores and warehouses to choose from depend on it. */
export const centreRole: OrganisationRole = {
  id: 'centreId',
  name: 'centreName',
  getPickerProps: () => ({ title: '配送中心', orgType: '2', includeCentre: true }),
}
/** Returns the role of a store that the chosen distribution centre supplies. */
export const createStoreRoleInDocument = (title: string): OrganisationRole => ({
  id: 'merchantId',
  name: 'merchantName',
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
   * - "another": The warehouse replaces a different one.
   * - "moving": Products have no fixed location in the new warehouse, or there are source documents.
   * - "unlessSourced": There are no source documents.
   * - "movingUnlessSourced": Products have no fixed location in the new warehouse, and there are no source documents.
   */
  clearsLines?: 'always' | 'unlessSourced' | 'another' | 'moving' | 'movingUnlessSourced' | 'never'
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
      const row = await validateChosenRow(picked, page, choice)
      if (!row) {
        // Empty the row after a rejected choice. The two warehouses of a transfer must differ, so the user can only swap them if one row is
        // empty for a moment.
        const canEmptyRow = picked && page.tableData.length === 0
        if (!canEmptyRow) return undefined
        return { header: addRecordNumbersToHeader(page, createEmptyFields(...fields), name) }
      }

      const warehouse = toWarehouseFields(row)
      const chosenFields = Object.fromEntries(
        fields.map((field, at) => [field, warehouse[warehouseFields[at] as keyof WarehouseFields]]),
      )
      const header = addRecordNumbersToHeader(page, chosenFields, name, row.no)

      const oldWarehouseId = page.form[id]
      const isMoving = usesDynamicLocations(row.locationManage)
      const isSourced = page.sourceFields.some(field => page.form[field])
      const shouldClearLines = {
        always: true,
        unlessSourced: !isSourced,
        another: Boolean(oldWarehouseId) && !isSameId(oldWarehouseId, row.id),
        moving: isMoving || isSourced,
        movingUnlessSourced: isMoving && !isSourced,
        never: false,
      }
      if (shouldClearLines[clearsLines]) return { question, lines: [], header }

      const lines = removeLocationsInOldWarehouse(page, oldWarehouseId, row.id)
      if (lines === page.tableData) return { header }
      const lostValues = describeLostLocationsAndBatches(page, lines)
      return {
        question: lostValues && `切换仓库会清除已选择的${lostValues}，是否确认切换？`,
        danger: true,
        header,
        lines: shouldResetStock ? lines.map(line => ({ ...line, stockCount: undefined })) : lines,
      }
    },
  }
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

  // the prefixes of the line fields for the old warehouse, such as "out" for `outLocationId`
  const oldPrefixes = new Set<FieldPrefix>()
  for (const { warehouseId, title, saveTitle = title } of page.getWarehousesRequiringLocation()) {
    if (isSameId(warehouseId, oldWarehouseId)) oldPrefixes.add(saveTitle)
  }
  const { warehouseId, side } = page.getWarehouse()
  if (isSameId(warehouseId, oldWarehouseId)) oldPrefixes.add(side ?? '')
  if (oldPrefixes.size === 0) return page.tableData

  return page.tableData.map(line => {
    const moved = [...oldPrefixes].reduce(removeLocationAndBatch, line)
    return page.batches?.restorePriceAfterBatchRemoval(moved, line) ?? moved
  })
}

/**
 * Returns which values would be lost if `lines` replaced the document's current lines: 库位 (locations), 批次 (batches) or both. The text is
 * used in a warning, because the user would have to choose these values again line by line. Ignores values that the lines don't show.
 */
export function describeLostLocationsAndBatches(page: Page, lines: readonly GoodsLine[]): string {
  const losesValue = (getFields: (line: GoodsLine) => (keyof GoodsLine)[]) =>
    page.tableData.some((line, at) => getFields(line).some(field => line[field] && !lines[at]?.[field]))
  const getLocationFields = (line: GoodsLine) =>
    page
      .getWarehousesRequiringLocation(line)
      .map(({ title, saveTitle = title }) => getLocationFieldName(saveTitle, 'locationId'))
  const getBatchFields = (line: GoodsLine) =>
    page.batches?.isBatchShown(line) ? [getBatchFieldName(page.getWarehouse(line).side, 'batchNo')] : []

  const lostValues: string[] = []
  if (losesValue(getLocationFields)) lostValues.push('库位')
  if (losesValue(getBatchFields)) lostValues.push('批次')
  return lostValues.join('和')
}
