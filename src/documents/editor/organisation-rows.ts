import type { RequestData } from '@/common/http'
import { isSameId } from '@/common/ids'
import type { GoodsLine, VoucherHeader, WarehouseFields } from '@/common/voucher'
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

const replaceNameSuffixWithNo = (fieldName: string) => fieldName.replace(/Name$/, 'No')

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
  const numbered = Object.keys(header).filter(
    field => field !== replaceNameSuffixWithNo(field) && replaceNameSuffixWithNo(field) in page.form,
  )
  return {
    ...header,
    ...Object.fromEntries(numbered.map(field => [replaceNameSuffixWithNo(field), (field === name && no) || ''])),
  }
}

interface ChoiceOptions<Row> {
  /** Returns why a row can't be chosen, or undefined if it can. Returns an empty string if the user has already seen a message. */
  findChoiceError?: (row: Row, page: Page) => string | undefined | Promise<string | undefined>
}

async function validateChosenRow<Row>(
  row: Row | undefined,
  page: Page,
  { findChoiceError }: ChoiceOptions<Row>,
): Promise<Row | undefined> {
  const error = row && (await findChoiceError?.(row, page))
  if (error) toast(error, 3000)
  return error === undefined ? row : undefined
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
    role: { id, name, requiredField, getPickerProps } = documentOwner,
    dependentFields = [...warehouseFields, ...employeeFields],
    question = ASK_ORGANISATION,
    isIndependent,
    shouldSkipQuestion,
    ...choice
  }: OrganisationOptions = {},
): HeaderRow {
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
      const taken = { [id]: row.id, [name]: row.name }
      const canSkipQuestion =
        page.tableData.length === 0 &&
        (shouldSkipQuestion !== 'alone' || !dependentFields.some(field => page.form[field]))
      const keepsFields = isIndependent || (shouldSkipQuestion === 'keeps' && canSkipQuestion)
      return page.form[id] && !keepsFields
        ? {
            question: !(shouldSkipQuestion && canSkipQuestion) && question,
            lines: [],
            header: addRecordNumbersToHeader(
              page,
              { ...createEmptyFields(...dependentFields), ...taken },
              name,
              row.no,
            ),
          }
        : { header: addRecordNumbersToHeader(page, taken, name, row.no) }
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
        return picked && page.tableData.length === 0
          ? { header: addRecordNumbersToHeader(page, createEmptyFields(...fields), name) }
          : undefined
      }
      const taken = toWarehouseFields(row)
      const chosenFields = Object.fromEntries(
        fields.map((field, at) => [field, taken[warehouseFields[at] as keyof WarehouseFields]]),
      )
      const header = addRecordNumbersToHeader(page, chosenFields, name, row.no)
      const warehouseId = page.form[id]
      const moving = usesDynamicLocations(row.locationManage)
      const sourced = page.sourceFields.some(field => page.form[field])
      const clears = {
        always: true,
        unlessSourced: !sourced,
        another: Boolean(warehouseId) && !isSameId(warehouseId, row.id),
        moving: moving || sourced,
        movingUnlessSourced: moving && !sourced,
        never: false,
      }
      if (clears[clearsLines]) return { question, lines: [], header }
      const lines = removeLocationsInOldWarehouse(page, warehouseId, row.id)
      if (lines === page.tableData) return { header }
      const lost = describeLostLocationsAndBatches(page, lines)
      return {
        question: lost && `切换仓库会清除已选择的${lost}，是否确认切换？`,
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
  const sides = page.getWarehousesRequiringLocation().filter(side => isSameId(side.warehouseId, oldWarehouseId))
  const left = new Set(sides.map(({ title, saveTitle = title }) => saveTitle))
  if (isSameId(page.getWarehouse().warehouseId, oldWarehouseId)) left.add(page.getWarehouse().side ?? '')
  if (left.size === 0) return page.tableData
  return page.tableData.map(line => {
    const moved = [...left].reduce(removeLocationAndBatch, line)
    return page.batches?.restorePriceAfterBatchRemoval(moved, line) ?? moved
  })
}

/**
 * Returns which values would be lost if `lines` replaced the document's current lines: 库位 (locations), 批次 (batches) or both. The text is
 * used in a warning, because the user would have to choose these values again line by line. Ignores values that the lines don't show.
 */
export function describeLostLocationsAndBatches(page: Page, lines: readonly GoodsLine[]): string {
  const isAnyMissing = (fields: (line: GoodsLine) => (keyof GoodsLine)[]) =>
    page.tableData.some((line, at) => fields(line).some(field => line[field] && !lines[at]?.[field]))
  const location = isAnyMissing(line =>
    page
      .getWarehousesRequiringLocation(line)
      .map(({ title, saveTitle = title }) => getLocationFieldName(saveTitle, 'locationId')),
  )
  const batch = isAnyMissing(line =>
    page.batches?.isBatchShown(line) ? [getBatchFieldName(page.getWarehouse(line).side, 'batchNo')] : [],
  )
  return [location && '库位', batch && '批次'].filter(Boolean).join('和')
}
