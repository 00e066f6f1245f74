import { emptyIfForbidden, loadContent, loadWithMask, type RequestData, successByStatus } from '@/common/http'
import { idToString } from '@/common/ids'
import type { PriceKind } from '@/common/session'
import type { DocumentRow, GoodsLine, VoucherHeader, VoucherLoadReply } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { type CardRow, organisationRow, supplier, times } from '@/lists/card-rows'
import type { SearchValues } from '@/lists/search-form'
import { open } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { getLoadedAmount, hasQuantity } from '@/rules/amounts'
import { SelectDocuments } from '@/select-model'
import { documentNumberField, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'
import type { DocumentChange, DocumentEditMixin } from './document-edit'
import { getUnlinkQuestion, type HeaderRow } from './header-rows'

/** A source document, as the header of the document made from it names it. */
export type SourceRef = Pick<DocumentRow, 'id' | 'no'>

/** Returns the source documents in a header field's JSON text. Returns an empty list if the text isn't valid. */
export function parseSources(text: unknown): SourceRef[] {
  const refs = parseJson<SourceRef[]>(text)
  return Array.isArray(refs) ? refs.filter(ref => ref?.id) : []
}

/** Returns a list with the single source document that a header names by id and number, or an empty list. */
export const createSourceList = (id: string | undefined, no?: string | null): SourceRef[] =>
  id ? [{ id, no: no ?? '' }] : []

/** Returns the documents' numbers, as the header row shows them. */
export const formatSourceNumbers = (refs: readonly SourceRef[]): string => refs.map(({ no }) => no).join('\n')

export const stringifySources = (rows: readonly SourceRef[]): string =>
  JSON.stringify(rows.map(({ id, no }) => ({ id, no })))

/**
 * Whether any lines were found that can replace those of a document. If not, a message names the supplier or the source document that has
 * no products (`whose`).
 */
export function checkLinesFound(lines: readonly GoodsLine[], whose: string): boolean {
  if (lines.length === 0) toastFailure(`未查询到商品：${whose}`)
  return lines.length > 0
}

/**
 * Creates the header row for a document's source documents: those from which it is made.
 *
 * When the user chooses documents, their header fields and lines are loaded. The new document changes only if all of that has worked. If it
 * has lines with a quantity, the user is asked before they are replaced. Choosing the same documents again changes nothing. Deselecting all
 * of them keeps the lines, after a question.
 */
export function sourceDocumentsRow({
  label,
  getSources,
  chooseSources,
  loadFromSources,
  ...row
}: {
  label: string
  field: keyof VoucherHeader
  /** Returns the source documents that the header names. */
  getSources: (header: VoucherHeader) => readonly SourceRef[]
  value?: HeaderRow['value']
  must?: boolean
  isEnabled?: HeaderRow['isEnabled']
  chooseSources: (page: DocumentEditMixin) => Promise<readonly DocumentRow[] | undefined>
  loadFromSources: (
    chosen: readonly [DocumentRow, ...DocumentRow[]],
    page: DocumentEditMixin,
  ) => Promise<DocumentChange | undefined>
}): HeaderRow {
  return {
    label,
    value: ({ form }) => formatSourceNumbers(getSources(form)),
    ...row,
    async loadSourceLines(page) {
      // Loading their lines also needs fields such as the organisation, which the header has from these documents.
      const [first, ...others] = getSources(page.form).map(one => ({ ...page.form, ...one }) as DocumentRow)
      if (!first) return []
      const change = await loadWithMask('加载中', () => loadFromSources([first, ...others], page))
      // Without lines there are no agreed prices, so an empty response counts as a failure.
      return change?.lines?.length ? change.lines : undefined
    },
    async openPicker(page) {
      const picked = await chooseSources(page)
      if (picked?.length === 0) {
        const before = getSources(page.form).map(({ no }) => no)
        // The picker drops documents that colleagues have used meanwhile, so the user may not have deselected them. Ask, because
        // the same products could be processed twice.
        return before.length > 0
          ? { ask: getUnlinkQuestion(label, before), danger: true, header: page.withoutSources() }
          : undefined
      }
      const [first, ...others] = picked ?? []
      const ids = (refs: readonly SourceRef[]) => refs.map(({ id }) => idToString(id)).sort()
      const same = first && String(ids([first, ...others])) === String(ids(getSources(page.form)))
      if (same && page.tableData.length > 0) return undefined
      const change = first && (await loadWithMask('加载中', () => loadFromSources([first, ...others], page)))
      if (!change) return undefined
      const { tableData } = page
      if (tableData.length > 0 && !checkLinesFound(change.lines ?? tableData, formatSourceNumbers([first, ...others])))
        return undefined
      const { id, no, state } = page.form
      return {
        ask: getReplaceQuestion(page, label),
        danger: true,
        ...change,
        // If the user has deleted the lines and chooses the same sources again, it's still the same document.
        ...(same && { header: { ...change.header, id, no, state } }),
      }
    },
  }
}

/**
 * Returns the source documents that colleagues have used since the user chose them, each with its current status. Saving the new
 * document could process the same products twice. Returns undefined if loading fails; the user has seen a message then.
 */
export async function findUsedSources(
  refs: readonly SourceRef[],
  voucherType: string,
  getUsage: (source: Partial<DocumentRow>, ref: SourceRef) => string | false | undefined,
): Promise<string[] | undefined> {
  // If the user may not read a source document, or it was deleted, treat it as unused.
  const load = ({ id }: SourceRef) =>
    loadContent<{ voucher?: DocumentRow }>(`voucher/vouchers/${id}/update`, { id, voucherType }, emptyIfForbidden, {})
  const found = await loadWithMask('加载中', () => Promise.all(refs.map(load)))
  if (!found || found.includes(undefined)) return undefined
  return refs.flatMap((ref, at) => {
    const fate = getUsage(found[at]?.voucher ?? {}, ref)
    return fate ? [`【${ref.no}】${fate}`] : []
  })
}

interface SourcePickerOptions {
  voucherType: string
  priceKind: PriceKind | null
  /** The prefix of the labels 机构 and 仓库, such as 订货. */
  word: string
  /** The prefix of the search parameter for the organisation: "org" for `orgId`. */
  organisation: 'org' | 'merchant'
  /** What the picker shows of each document, in addition to supplier, organisation, warehouse and times. */
  rows: readonly CardRow[]
  none: string
  values?: SearchValues
  many?: boolean
  chosen?: readonly DocumentRow[]
  alike?: readonly (keyof DocumentRow)[]
  notAlike?: string
}

/**
 * Returns the search fields for organisation and warehouse, filled from the header. If the header names an organisation, the user can't
 * change it in the search. With `fixesWarehouse`, the same applies to the warehouse.
 */
export function createWarehouseSearch(
  header: VoucherHeader,
  word: string,
  organisation: SourcePickerOptions['organisation'],
  fixesWarehouse = false,
) {
  const { merchantId = '', merchantName = '', warehouseId = '', warehouseName = '' } = header
  const isEnabled = () => !merchantId
  return {
    fields: [
      organisationField(`${word}机构`, { name: organisation, isEnabled }),
      warehouseField(`${word}仓库`, { isEnabled: () => !fixesWarehouse || !warehouseId }, `${organisation}Id`),
    ],
    values: {
      [`${organisation}Id`]: merchantId,
      [`${organisation}Name`]: merchantName,
      warehouseId,
      warehouseName,
    },
  }
}

/** Lets the user choose from approved documents. The search starts with the header's organisation and warehouse. */
export function pickSources(header: VoucherHeader, { word, organisation, rows, values, ...kind }: SourcePickerOptions) {
  const places = createWarehouseSearch(header, word, organisation)
  return open(SelectDocuments, {
    ...kind,
    query: { state: 'AUDIT' },
    fields: [documentNumberField(), supplierField({ errorState: 'DJ_BUSINESS' }), ...places.fields],
    values: { ...places.values, ...values },
    rows: [supplier, organisationRow(`${word}机构`), ...rows, times],
  })
}

/** Loads a source document with its lines, and calculates missing amounts. Returns undefined after telling the user about a failure. */
export async function readSource(id: string, query: RequestData, successRule = successByStatus) {
  const content = await loadContent<VoucherLoadReply>(`voucher/vouchers/${id}/update`, query, successRule)
  const { voucher, details } = content ?? {}
  if (voucher && details) {
    return { header: flattenEnums(voucher), lines: details.map(line => ({ ...line, amount: getLoadedAmount(line) })) }
  }
  if (content) toastFailure('查询失败')
  return undefined
}

/** Returns the question before lines with a quantity are replaced by those of another document. */
export const getReplaceQuestion = ({ tableData }: DocumentEditMixin, name: string): string | false =>
  tableData.some(hasQuantity) && `切换${name}会清空单据明细，是否确认切换？`
