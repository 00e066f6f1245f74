import {
  loadContentIfAllowed,
  loadContentOrShowError,
  loadWithSpinner,
  type RequestData,
  standardSuccessRule,
} from '@/common/http'
import { idToString } from '@/common/ids'
import type { PriceKind } from '@/common/session'
import type { DocumentRow, GoodsLine, VoucherHeader, VoucherLoadReply } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { createOrganisationCardRow, creationAndApprovalRow, type DocumentCardRow, supplierRow } from '@/lists/card-rows'
import type { SearchValues } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { getAmountOfLoadedLine, hasPaidOrFreeItems } from '@/rules/amounts'
import { activeSuppliersOnly, SelectDocuments } from '@/select-model'
import {
  createDocumentNumberField,
  createOrganisationField,
  createSupplierField,
  createWarehouseField,
} from '@/select-model/search-fields'
import type { DocumentChange, DocumentEditMixin } from './document-edit'
import { getUnlinkSourceDocumentsQuestion, type HeaderRow } from './header-rows'

/** A source document: one from which a new document is created. The header of the new document contains these two fields. */
export type SourceRef = Pick<DocumentRow, 'id' | 'no'>

/** Returns the source documents from a header field, which contains them as JSON. Returns an empty list if the JSON isn't valid. */
export function parseSourceDocuments(text: unknown): SourceRef[] {
  const refs = parseJson<SourceRef[]>(text)
  return Array.isArray(refs) ? refs.filter(ref => ref?.id) : []
}

/** Returns a list with one source document, for headers that have room for only one. The list is empty if there is no id. */
export const createSourceDocumentList = (id: string | undefined, no?: string | null): SourceRef[] =>
  id ? [{ id, no: no ?? '' }] : []

export const formatSourceNumbers = (refs: readonly SourceRef[]): string => refs.map(({ no }) => no).join('\n')

export const stringifySourceDocuments = (rows: readonly SourceRef[]): string =>
  JSON.stringify(rows.map(({ id, no }) => ({ id, no })))

/**
 * Returns whether there are any lines. If there are none, a message says that `origin`, the supplier or source document, has no products.
 * The caller must then leave the document's lines unchanged.
 */
export function ensureLinesFound(lines: readonly GoodsLine[], origin: string): boolean {
  if (lines.length === 0) toastFailure(`未查询到商品：${origin}`)
  return lines.length > 0
}

interface SourceDocumentsRowOptions {
  label: string
  field: keyof VoucherHeader
  /** Returns the source documents that the user has already chosen. */
  getSources: (header: VoucherHeader) => readonly SourceRef[]
  getValue?: HeaderRow['getValue']
  must?: boolean
  isEnabled?: HeaderRow['isEnabled']
  chooseSourceDocuments: (page: DocumentEditMixin) => Promise<readonly DocumentRow[] | undefined>
  /** Returns the change to apply, or undefined if loading fails. A question in the change replaces the usual one. */
  loadContentFromSourceDocuments: (
    chosen: NonEmptyList<DocumentRow>,
    page: DocumentEditMixin,
  ) => Promise<DocumentChange | undefined>
}

/** Creates the header row for choosing the source documents, whose header fields and lines replace those of the new document. */
export function createSourceDocumentsRow(options: SourceDocumentsRowOptions): HeaderRow {
  const { label, field, getSources, must, isEnabled } = options
  return {
    label,
    field,
    must,
    isEnabled,
    getSources,
    getValue: options.getValue ?? (({ form }) => formatSourceNumbers(getSources(form))),
    loadSourceLines: page => loadLinesOfCurrentSources(page, options),
    openPicker: page => chooseSourcesAndLoadContent(page, options),
  }
}

/** Loads the lines of the source documents that the user has already chosen. Returns undefined if that fails. */
async function loadLinesOfCurrentSources(
  page: DocumentEditMixin,
  { getSources, loadContentFromSourceDocuments }: SourceDocumentsRowOptions,
): Promise<readonly GoodsLine[] | undefined> {
  // the loader expects rows like those that the user chooses in the picker
  const sources = getSources(page.form).map(source => createDocumentRow(page.form, source))
  if (!isNotEmpty(sources)) return []

  const change = await loadWithSpinner('加载中', () => loadContentFromSourceDocuments(sources, page))
  // Treat an empty response as a failure: without these lines, the prices agreed in the source documents are unknown.
  return change?.lines?.length ? change.lines : undefined
}

/**
 * Returns a source document with all fields that a request for its lines needs, such as the organisation. The new document's header
 * contains these fields, because they were copied from the source documents.
 */
const createDocumentRow = (header: VoucherHeader, source: SourceRef) => ({ ...header, ...source }) as DocumentRow

/** Lets the user choose the source documents. Returns the change to apply, or undefined if the document stays as it is. */
async function chooseSourcesAndLoadContent(
  page: DocumentEditMixin,
  options: SourceDocumentsRowOptions,
): Promise<DocumentChange | undefined> {
  const chosen = await options.chooseSourceDocuments(page)
  const hasCancelled = !chosen
  if (hasCancelled) return undefined

  const currentSources = options.getSources(page.form)
  const hasDeselectedAll = !isNotEmpty(chosen)
  if (hasDeselectedAll) return createUnlinkChange(page, options.label, currentSources)

  const isSameChoice = joinSortedIds(chosen) === joinSortedIds(currentSources)
  if (!isSameChoice) return loadContentOfSources(page, chosen, options)

  const hasDeletedAllLines = page.tableData.length === 0
  return hasDeletedAllLines ? restoreDeletedLines(page, chosen, options) : undefined
}

/** Loads the lines of the current source documents again, after the user has deleted all lines of the document. */
async function restoreDeletedLines(
  page: DocumentEditMixin,
  sources: NonEmptyList<DocumentRow>,
  options: SourceDocumentsRowOptions,
): Promise<DocumentChange | undefined> {
  const change = await loadContentOfSources(page, sources, options)
  if (!change) return undefined

  // the loaded header can have an empty id, which would start a new document
  return { ...change, header: keepIdAndState(page.form, change.header) }
}

/** Loads the chosen source documents. Returns the change to apply, or undefined if loading fails or would only delete lines. */
async function loadContentOfSources(
  page: DocumentEditMixin,
  chosen: NonEmptyList<DocumentRow>,
  { label, loadContentFromSourceDocuments }: SourceDocumentsRowOptions,
): Promise<DocumentChange | undefined> {
  const content = await loadWithSpinner('加载中', () => loadContentFromSourceDocuments(chosen, page))
  if (!content) return undefined

  // source documents without products must not delete the document's lines
  const { lines } = content
  const replacesLines = lines && page.tableData.length > 0
  if (replacesLines && !ensureLinesFound(lines, formatSourceNumbers(chosen))) return undefined

  // some kinds of documents have a question of their own
  const { question = getReplaceLinesQuestion(page, label), losesData = true } = content
  return { ...content, question, losesData }
}

/** Returns the new header fields, but with the document's current id, number and state. */
const keepIdAndState = ({ id, no, state }: VoucherHeader, newFields: Partial<VoucherHeader> | undefined) => ({
  ...newFields,
  id,
  no,
  state,
})

type NonEmptyList<Item> = readonly [Item, ...Item[]]
const isNotEmpty = <Item>(list: readonly Item[]): list is NonEmptyList<Item> => list.length > 0

const joinSortedIds = (refs: readonly SourceRef[]): string => String(refs.map(({ id }) => idToString(id)).sort())

/** Returns the change that removes the links to all source documents, after a question. Returns undefined if there are none. */
function createUnlinkChange(
  page: DocumentEditMixin,
  label: string,
  sources: readonly SourceRef[],
): DocumentChange | undefined {
  if (sources.length === 0) return undefined
  const numbers = sources.map(({ no }) => no)
  return {
    // Ask, because the user may not have deselected them: the picker deselects documents that a colleague has used. If their lines stay
    // here, the products could be processed twice.
    question: getUnlinkSourceDocumentsQuestion(label, numbers),
    losesData: true,
    header: page.createEmptySourceDocumentFields(),
  }
}

/**
 * Returns the number and usage, such as 已验收 (accepted), of each source document that a colleague has used since the user chose it. Its
 * products could otherwise be processed twice. If loading fails, shows a message and returns undefined.
 */
export async function loadTextsOfUsedSources(
  refs: readonly SourceRef[],
  voucherType: string,
  getUsage: (source: Partial<DocumentRow>, ref: SourceRef) => string | undefined,
): Promise<string[] | undefined> {
  const headers = await loadWithSpinner('加载中', () =>
    Promise.all(refs.map(ref => loadHeaderIfReadable(ref, voucherType))),
  )
  // a document that the user can't read has an empty header, but undefined means that the request has failed
  const hasFailed = !headers || headers.includes(undefined)
  if (hasFailed) return undefined

  const usedDocuments: string[] = []
  refs.forEach((ref, index) => {
    const usage = getUsage(headers[index] ?? {}, ref)
    if (usage) usedDocuments.push(`【${ref.no}】${usage}`)
  })
  return usedDocuments
}

/** Loads a source document's header. It is empty if the user can't read the document, and undefined if there is no response. */
async function loadHeaderIfReadable({ id }: SourceRef, voucherType: string): Promise<Partial<DocumentRow> | undefined> {
  const address = `voucher/vouchers/${id}/update`
  const content = await loadContentIfAllowed<{ voucher: DocumentRow }>(address, { id, voucherType })
  if (!content) return undefined
  return content.voucher ?? {}
}

interface SourcePickerOptions {
  voucherType: string
  priceKind: PriceKind | null
  /** The word before 机构 (organisation) and 仓库 (warehouse) in the labels, such as 订货 (ordering). */
  labelPrefix: string
  /** The prefix of the search parameters for the organisation: "org" for `orgId` and `orgName`. */
  parameterPrefix: 'org' | 'merchant'
  /** Additional rows to show for each document in the picker, besides supplier, organisation, warehouse and times. */
  extraCardRows: readonly DocumentCardRow[]
  emptyMessage: string
  /** Initial values for other search fields than organisation and warehouse. */
  extraSearchValues?: SearchValues
  allowsMultiple?: boolean
  chosen?: readonly DocumentRow[]
  fieldsToMatch?: readonly (keyof DocumentRow)[]
  mismatchMessage?: string
}

/**
 * Returns the search fields for organisation and warehouse, with the values from the header. The user can't change an organisation that
 * comes from the header. With `isWarehouseFixed`, the same applies to the warehouse.
 */
export function createOrganisationSearchFields(
  header: VoucherHeader,
  options: Pick<SourcePickerOptions, 'labelPrefix' | 'parameterPrefix'> & { isWarehouseFixed?: boolean },
) {
  const { labelPrefix, parameterPrefix, isWarehouseFixed = false } = options
  const { merchantId, warehouseId } = header
  const isOrganisationGiven = Boolean(merchantId)
  const isWarehouseGiven = isWarehouseFixed && Boolean(warehouseId)

  const organisationField = createOrganisationField(`${labelPrefix}机构`, {
    keyPrefix: parameterPrefix,
    isEnabled: () => !isOrganisationGiven,
  })
  const warehouseField = createWarehouseField(`${labelPrefix}仓库`, {
    organisationKey: `${parameterPrefix}Id`,
    isEnabled: () => !isWarehouseGiven,
  })
  return { fields: [organisationField, warehouseField], values: getOrganisationSearchValues(header, parameterPrefix) }
}

/** Returns the header's organisation and warehouse as search values. With the prefix "org", the organisation's id becomes `orgId`. */
export function getOrganisationSearchValues(
  { merchantId = '', merchantName = '', warehouseId = '', warehouseName = '' }: VoucherHeader,
  parameterPrefix: SourcePickerOptions['parameterPrefix'],
): SearchValues {
  return {
    [`${parameterPrefix}Id`]: merchantId,
    [`${parameterPrefix}Name`]: merchantName,
    warehouseId,
    warehouseName,
  }
}

/** Lets the user choose from the approved documents. The search starts with the header's organisation and warehouse. */
export function openSourceDocumentPicker(
  header: VoucherHeader,
  { labelPrefix, parameterPrefix, extraCardRows, extraSearchValues, ...pickerProps }: SourcePickerOptions,
) {
  const search = createOrganisationSearchFields(header, { labelPrefix, parameterPrefix })
  return openDialog(SelectDocuments, {
    ...pickerProps,
    query: { state: 'AUDIT' },
    fields: [createDocumentNumberField(), createSupplierField(activeSuppliersOnly), ...search.fields],
    values: { ...search.values, ...extraSearchValues },
    rows: [supplierRow, createOrganisationCardRow(`${labelPrefix}机构`), ...extraCardRows, creationAndApprovalRow],
  })
}

/** Loads a source document with its lines, and calculates missing amounts. If loading fails, shows a message and returns undefined. */
export async function loadSourceDocument(id: string, query: RequestData, successRule = standardSuccessRule) {
  const content = await loadContentOrShowError<VoucherLoadReply>(`voucher/vouchers/${id}/update`, query, {
    successRule,
  })
  const { voucher, details } = content ?? {}
  if (!voucher || !details) {
    // if there is no content at all, the user has already seen a message
    if (content) toastFailure('查询失败')
    return undefined
  }

  const lines = details.map(line => ({ ...line, amount: getAmountOfLoadedLine(line) }))
  return { header: flattenEnums(voucher), lines }
}

/**
 * Returns the question to ask before the lines are replaced by those of another document, or false if no line has a quantity yet. `name` is
 * the word for what the user changes, such as 销售单 (sale) or 核销码 (pick-up code).
 */
export const getReplaceLinesQuestion = ({ tableData }: DocumentEditMixin, name: string): string | false =>
  tableData.some(hasPaidOrFreeItems) && `切换${name}会清空单据明细，是否确认切换？`
