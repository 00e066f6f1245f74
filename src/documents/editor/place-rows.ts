import type { Parameters } from '@/common/http'
import { sameId } from '@/common/ids'
import type { GoodsLine, Place, VoucherHeader } from '@/common/voucher'
import { takeWarehouse } from '@/documents/goods/warehouses'
import { open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { batchField } from '@/rules/batches'
import { hasMovingLocations, locationField, locationMark, withoutPlace } from '@/rules/locations'
import { type OrganisationRow, SelectMerchant, SelectWarehouse, type WarehouseRow } from '@/select-model'
import type { DocumentEditMixin } from './document-edit'
import { emptied, type HeaderRow, handlerFields } from './header-rows'

type Page = DocumentEditMixin
type Field = keyof VoucherHeader
type IdField = Extract<Field, `${string}Id`>

const ASK_ORGANISATION = '切换组织机构会清空单据明细，是否确认切换？'
const ASK_WAREHOUSE = '切换仓库会清空单据明细以及所选择的单据，是否确认切换？'

export const warehouseFields: readonly (keyof Place)[] = [
  'warehouseId',
  'warehouseName',
  'locationManage',
  'hasBatch',
  'warehouseBatchOutWay',
]

const numberOf = (name: string) => name.replace(/Name$/, 'No')

/** What a choice changes. A number that the header keeps beside a name goes with that, and the chosen one's comes. */
function withNumbers(page: Page, header: Partial<VoucherHeader>, name: Field, no?: string): Partial<VoucherHeader> {
  const numbered = Object.keys(header).filter(field => field !== numberOf(field) && numberOf(field) in page.form)
  return { ...header, ...Object.fromEntries(numbered.map(field => [numberOf(field), (field === name && no) || ''])) }
}

interface Choice<Row> {
  /** Why a row can't be taken: nothing changes then. An empty text says no more, where the user has been told. */
  refuses?: (row: Row, page: Page) => string | undefined | Promise<string | undefined>
}

async function accepted<Row>(row: Row | undefined, page: Page, { refuses }: Choice<Row>): Promise<Row | undefined> {
  const refusal = row && (await refuses?.(row, page))
  if (refusal) toast(refusal, 3000)
  return refusal === undefined ? row : undefined
}

interface OrganisationTerms extends Choice<OrganisationRow> {
  /** Which of several organisations it is. */
  party?: Party
  /** What hangs on the organisation, besides the lines: it goes when another one is chosen. */
  clears?: readonly Field[]
  ask?: string
  /** Another one is taken like the first: nothing hangs on it. */
  free?: boolean
  /**
   * Nothing is asked where there are no lines to lose. "keeps" then leaves what hangs on it, too; "alone" asks as soon as
   * something that hangs on it has been chosen.
   */
  quiet?: boolean | 'keeps' | 'alone'
}

/** An organisation of the document. Another one clears the lines and `clears`, after a question. */
export function organisation(
  label: string,
  {
    party: { id, name, after, offered } = itself,
    clears = [...warehouseFields, ...handlerFields],
    ask = ASK_ORGANISATION,
    free,
    quiet,
    ...choice
  }: OrganisationTerms = {},
): HeaderRow {
  return {
    label,
    field: name,
    known: id,
    must: true,
    after,
    async pick(page) {
      const picked = await open(SelectMerchant, { errorState: 'DISABLED', ...offered(page.form) })
      const row = await accepted(picked, page, choice)
      if (!row) return undefined
      const taken = { [id]: row.id, [name]: row.name }
      const bare = page.tableData.length === 0 && (quiet !== 'alone' || !clears.some(field => page.form[field]))
      const keeps = free || (quiet === 'keeps' && bare)
      return page.form[id] && !keeps
        ? {
            ask: !(quiet && bare) && ask,
            lines: [],
            header: withNumbers(page, { ...emptied(...clears), ...taken }, name, row.no),
          }
        : { header: withNumbers(page, taken, name, row.no) }
    },
  }
}

/** One of the organisations that a document goes between. */
export interface Party {
  id: Field
  name: Field
  /** The field that has to be filled before. */
  after?: Field
  /** What its picker is asked for. */
  offered: (header: VoucherHeader) => Parameters
}

/** Whose document it is. */
const itself: Party = { id: 'merchantId', name: 'merchantName', offered: () => ({ superiorOrg: 2 }) }
/** The distribution centre; what hangs on it is the store's choice, and its own warehouse's. */
export const centre: Party = {
  id: 'centreId',
  name: 'centreName',
  offered: () => ({ title: '配送中心', orgType: '2', includeCentre: true }),
}
/** A store that the chosen centre serves. */
export const storeOf = (title: string): Party => ({
  id: 'merchantId',
  name: 'merchantName',
  after: 'centreId',
  offered: ({ centreId }) => ({ title, orgType: '1', centreId }),
})

export const pickWarehouse = (merchantId: string | undefined, offered?: Parameters) =>
  open(SelectWarehouse, { merchantId, errorState: 'DISABLED', searchForm: { orgId: merchantId, ...offered } })

/** The names under which a header keeps the warehouse of a centre. */
export const centreWarehouseFields: readonly Field[] = [
  'centreWarehouseId',
  'centreWarehouseName',
  'centreLocationManage',
  'centreHasBatch',
  'centreWarehouseBatchOutWay',
]

/** A document with more than one warehouse says whose each is, and where its header keeps what is known of it. */
export interface WarehouseTerms extends Choice<WarehouseRow> {
  /** The header's organisation whose warehouse it is. */
  owner?: IdField
  /**
   * The header's names for what `warehouseFields` list, in that order. What has no name isn't kept: the way out of
   * batches is that of the warehouse which the goods leave. Further fields are emptied.
   */
  fields?: readonly Field[]
  /**
   * When it clears the lines, after a question: where it replaces another one, or has moving locations. Lines that came
   * from other documents go with "moving", and stay with "unlessSourced" and "movingUnlessSourced".
   */
  clearsLines?: 'always' | 'unlessSourced' | 'another' | 'moving' | 'movingUnlessSourced' | 'never'
  ask?: string
  /** Narrows its owner's warehouses down. */
  offered?: Parameters
  /** Whether its name tells how it keeps its locations. */
  marked?: boolean
  /** The lines tell how much of their goods lies there: of another one that isn't known yet. */
  tellsStock?: boolean
}

/**
 * A warehouse of the document. Lines that stay lose the locations and batches of the one that they leave. Before there are
 * lines, a refused choice empties the row, so that two warehouses can be swapped.
 */
export function warehouse(
  label: string,
  {
    owner = 'merchantId',
    fields = warehouseFields,
    clearsLines = 'always',
    ask = ASK_WAREHOUSE,
    offered,
    marked = true,
    tellsStock,
    ...choice
  }: WarehouseTerms = {},
): HeaderRow {
  const [id, name, locationManage] = fields as [IdField, Field, Field]
  return {
    label,
    field: name,
    must: true,
    mark: ({ form }) => (marked ? locationMark(form[locationManage]) : ''),
    after: owner,
    async pick(page) {
      const picked = await pickWarehouse(page.form[owner], offered)
      const row = await accepted(picked, page, choice)
      if (!row) {
        return picked && page.tableData.length === 0
          ? { header: withNumbers(page, emptied(...fields), name) }
          : undefined
      }
      const taken = takeWarehouse(row)
      const place = Object.fromEntries(fields.map((field, at) => [field, taken[warehouseFields[at] as keyof Place]]))
      const header = withNumbers(page, place, name, row.no)
      const warehouseId = page.form[id]
      const moving = hasMovingLocations(row.locationManage)
      const sourced = page.sourceFields.some(field => page.form[field])
      const clears = {
        always: true,
        unlessSourced: !sourced,
        another: Boolean(warehouseId) && !sameId(warehouseId, row.id),
        moving: moving || sourced,
        movingUnlessSourced: moving && !sourced,
        never: false,
      }
      if (clears[clearsLines]) return { ask, lines: [], header }
      const lines = linesMoved(page, warehouseId, row.id)
      if (lines === page.tableData) return { header }
      const lost = lostPlaces(page, lines)
      return {
        ask: lost && `切换仓库会清除已选择的${lost}，是否确认切换？`,
        danger: true,
        header,
        lines: tellsStock ? lines.map(line => ({ ...line, stockCount: undefined })) : lines,
      }
    },
  }
}

/** The lines once one of the document's warehouses has made way for another: the same one again moves no goods. */
export function linesMoved(page: Page, from: string | undefined, to: string): readonly GoodsLine[] {
  if (sameId(from, to) || page.tableData.length === 0) return page.tableData
  const sides = page.locationSides().filter(side => sameId(side.warehouseId, from))
  const left = new Set(sides.map(({ title, saveTitle = title }) => saveTitle))
  if (sameId(page.placeOf().warehouseId, from)) left.add(page.placeOf().side ?? '')
  if (left.size === 0) return page.tableData
  return page.tableData.map(line => {
    const moved = [...left].reduce(withoutPlace, line)
    return page.batches?.repriced(moved, line) ?? moved
  })
}

/**
 * What the user has chosen for his lines, and would have to choose anew, one by one, if he has only touched the wrong warehouse.
 * What no card shows he hasn't chosen.
 */
export function lostPlaces(page: Page, lines: readonly GoodsLine[]): string {
  const loses = (fields: (line: GoodsLine) => (keyof GoodsLine)[]) =>
    page.tableData.some((line, at) => fields(line).some(field => line[field] && !lines[at]?.[field]))
  const location = loses(line =>
    page.locationSides(line).map(({ title, saveTitle = title }) => locationField(saveTitle, 'locationId')),
  )
  const batch = loses(line => (page.batches?.tells(line) ? [batchField(page.placeOf(line).side, 'batchNo')] : []))
  return [location && '库位', batch && '批次'].filter(Boolean).join('和')
}
