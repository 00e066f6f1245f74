import { byStatus, ifAllowed, type Parameters, read, reading } from '@/common/http'
import { idKey } from '@/common/ids'
import type { PriceKind } from '@/common/session'
import type { DocumentRow, GoodsLine, VoucherHeader, VoucherLoadReply } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { type CardRow, place, supplier, times } from '@/lists/card-rows'
import type { SearchValues } from '@/lists/search-form'
import { open } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { hasQuantity, toldAmount } from '@/rules/amounts'
import { SelectDocuments } from '@/select-model'
import { documentNo, organisationField, supplierField, warehouseField } from '@/select-model/search-fields'
import type { Change, DocumentEditMixin } from './document-edit'
import { askToUntie, type HeaderRow } from './header-rows'

/** A document that others were made from, as their header names it. */
export type SourceRef = Pick<DocumentRow, 'id' | 'no'>

/** The documents that a header's JSON text names; bad text names none. */
export function sourcesIn(text: unknown): SourceRef[] {
  const refs = parseJson<SourceRef[]>(text)
  return Array.isArray(refs) ? refs.filter(ref => ref?.id) : []
}

/** One document, which a header names by its id and its number. */
export const sourceOf = (id: string | undefined, no?: string | null): SourceRef[] => (id ? [{ id, no: no ?? '' }] : [])

/** Their numbers, as the header row shows them. */
export const sourceNumbers = (refs: readonly SourceRef[]): string => refs.map(({ no }) => no).join('\n')

export const sourcesText = (rows: readonly SourceRef[]): string =>
  JSON.stringify(rows.map(({ id, no }) => ({ id, no })))

/** Whether goods have come for which a document's lines make way; the user is told who, or what, has none. */
export function hasCome(lines: readonly GoodsLine[], whose: string): boolean {
  if (lines.length === 0) toastFailure(`未查询到商品：${whose}`)
  return lines.length > 0
}

/**
 * The header row of the documents that a new one is made from. `take` reads what they bring: header, lines and the
 * documents' names change together once everything has arrived, and nothing changes when something hasn't. Lines with a
 * quantity make way after a question, unless `take` says itself what is asked. Who looks at them again and chooses the same
 * ones changes nothing; who chooses none any more, where he may, is asked, and keeps the lines.
 */
export function sources({
  label,
  chosen,
  choose,
  take,
  ...row
}: {
  label: string
  field: keyof VoucherHeader
  /** Those that the header names by now. */
  chosen: (header: VoucherHeader) => readonly SourceRef[]
  value?: HeaderRow['value']
  must?: boolean
  enabled?: HeaderRow['enabled']
  choose: (page: DocumentEditMixin) => Promise<readonly DocumentRow[] | undefined>
  take: (chosen: readonly [DocumentRow, ...DocumentRow[]], page: DocumentEditMixin) => Promise<Change | undefined>
}): HeaderRow {
  return {
    label,
    value: ({ form }) => sourceNumbers(chosen(form)),
    ...row,
    async brought(page) {
      // the header has from them what else it takes to read them
      const [first, ...others] = chosen(page.form).map(one => ({ ...page.form, ...one }) as DocumentRow)
      if (!first) return []
      const change = await reading('加载中', () => take([first, ...others], page))
      // an empty answer says nothing of what was agreed on
      return change?.lines?.length ? change.lines : undefined
    },
    async pick(page) {
      const picked = await choose(page)
      if (picked?.length === 0) {
        const before = chosen(page.form).map(({ no }) => no)
        // they may only be missing from the list, for others have used them up: the same goods would go twice
        return before.length > 0
          ? { ask: askToUntie(label, before), danger: true, header: page.withoutSources() }
          : undefined
      }
      const [first, ...others] = picked ?? []
      const ids = (refs: readonly SourceRef[]) => refs.map(({ id }) => idKey(id)).sort()
      const same = first && String(ids([first, ...others])) === String(ids(chosen(page.form)))
      if (same && page.tableData.length > 0) return undefined
      const change = first && (await reading('加载中', () => take([first, ...others], page)))
      if (!change) return undefined
      const { tableData } = page
      if (tableData.length > 0 && !hasCome(change.lines ?? tableData, sourceNumbers([first, ...others])))
        return undefined
      const { id, no, state } = page.form
      return {
        ask: askAnew(page, label),
        danger: true,
        ...change,
        // who has deleted the lines and takes the same ones again goes on with the same document
        ...(same && { header: { ...change.header, id, no, state } }),
      }
    },
  }
}

/**
 * Those of a new document's sources that others have taken up since its user chose them, each with what has become of it: the same
 * goods would go twice. Nothing comes when it can't be known, which the user has been told.
 */
export async function usedUp(
  refs: readonly SourceRef[],
  voucherType: string,
  fateOf: (source: Partial<DocumentRow>, ref: SourceRef) => string | false | undefined,
): Promise<string[] | undefined> {
  // who may not read them, or whose source is gone, can go on all the same
  const load = ({ id }: SourceRef) =>
    read<{ voucher?: DocumentRow }>(`voucher/vouchers/${id}/update`, { id, voucherType }, ifAllowed, {})
  const found = await reading('加载中', () => Promise.all(refs.map(load)))
  if (!found || found.includes(undefined)) return undefined
  return refs.flatMap((ref, at) => {
    const fate = fateOf(found[at]?.voucher ?? {}, ref)
    return fate ? [`【${ref.no}】${fate}`] : []
  })
}

interface SourceKind {
  voucherType: string
  priceKind: PriceKind | null
  /** Stands before 机构 and 仓库: "订货". */
  word: string
  /** The name under which the list searches for the organisation: "org" stands for `orgId`. */
  organisation: 'org' | 'merchant'
  /** What the documents' cards say besides supplier, place and times. */
  rows: readonly CardRow[]
  none: string
  values?: SearchValues
  many?: boolean
  chosen?: readonly DocumentRow[]
  alike?: readonly (keyof DocumentRow)[]
  notAlike?: string
}

/** The search for documents of the header's organisation, which is fixed, and of its warehouse, which may be. */
export function placeSearch(
  header: VoucherHeader,
  word: string,
  organisation: SourceKind['organisation'],
  fixesWarehouse = false,
) {
  const { merchantId = '', merchantName = '', warehouseId = '', warehouseName = '' } = header
  const enabled = () => !merchantId
  return {
    fields: [
      organisationField(`${word}机构`, { name: organisation, enabled }),
      warehouseField(`${word}仓库`, { enabled: () => !fixesWarehouse || !warehouseId }, `${organisation}Id`),
    ],
    values: {
      [`${organisation}Id`]: merchantId,
      [`${organisation}Name`]: merchantName,
      warehouseId,
      warehouseName,
    },
  }
}

/** Lets the user choose approved documents, at first those of the header's organisation and warehouse. */
export function pickSources(header: VoucherHeader, { word, organisation, rows, values, ...kind }: SourceKind) {
  const places = placeSearch(header, word, organisation)
  return open(SelectDocuments, {
    ...kind,
    query: { state: 'AUDIT' },
    fields: [documentNo(), supplierField({ errorState: 'DJ_BUSINESS' }), ...places.fields],
    values: { ...places.values, ...values },
    rows: [supplier, place(`${word}机构`), ...rows, times],
  })
}

/** Such a document with its lines, and what each of them costs; nothing once the user has been told why. */
export async function readSource(id: string, query: Parameters, judged = byStatus) {
  const content = await read<VoucherLoadReply>(`voucher/vouchers/${id}/update`, query, judged)
  const { voucher, details } = content ?? {}
  if (voucher && details) {
    return { header: flattenEnums(voucher), lines: details.map(line => ({ ...line, amount: toldAmount(line) })) }
  }
  if (content) toastFailure('查询失败')
  return undefined
}

/** The question before lines with a quantity make way for those of another document. */
export const askAnew = ({ tableData }: DocumentEditMixin, name: string): string | false =>
  tableData.some(hasQuantity) && `切换${name}会清空单据明细，是否确认切换？`
