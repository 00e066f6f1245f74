import type { Parameters } from '@/common/http'
import { toNumber } from '@/common/number-format'
import { type GoodsLine, keyOf, type Place, type VoucherHeader } from '@/common/voucher'
import type { FormRow } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { sum } from '@/rules/amounts'
import { batchList } from '@/rules/batches'
import { hasMovingLocations, locationMark, withoutPlace } from '@/rules/locations'
import { payDate } from '@/rules/pay-date'
import { priceBasis, priceBasisText, priceTypes } from '@/rules/price-basis'
import {
  buyFrom,
  type Option,
  SelectCustomer,
  SelectMerchant,
  SelectPurchase,
  SelectSupplier,
  SelectWarehouse,
  type SupplierRow,
  type WarehouseRow,
} from '@/select-model'
import type { Change, DocumentEditMixin } from './document-edit'
import SelectExpense from './SelectExpense.vue'

type Page = DocumentEditMixin
type Field = keyof VoucherHeader
type IdField = Extract<Field, `${string}Id`>

/** One row of a document's header. */
export interface HeaderRow extends FormRow<Page, Change> {
  field: Field
}
/** What a function may say of any row besides what the row is made of. */
type More = Pick<HeaderRow, 'must' | 'value' | 'mark' | 'hint' | 'shown' | 'enabled'>

export const ASK_ORGANISATION = '切换组织机构会清空单据明细，是否确认切换？'
export const ASK_WAREHOUSE = '切换仓库会清空单据明细以及所选择的单据，是否确认切换？'

/** An emptied value for each field. */
export const emptied = (...fields: Field[]): Partial<VoucherHeader> =>
  Object.fromEntries(fields.map(field => [field, '']))

export const warehouseFields: readonly (keyof Place)[] = [
  'warehouseId',
  'warehouseName',
  'locationManage',
  'hasBatch',
  'warehouseBatchOutWay',
]
export const handlerFields: readonly Field[] = ['purchaseId', 'purchaseName']

interface OrganisationTerms {
  /** Which of several organisations it is. */
  party?: Party
  /** What hangs on the organisation, besides the lines: it goes when another one is chosen. */
  clears?: readonly Field[]
  ask?: string
  /** Emptied by any choice, even of the same one. */
  always?: readonly Field[]
  /** Another one is taken like the first: nothing hangs on it. */
  free?: boolean
  /** Nothing is asked where there are no lines to lose. "keeps" then leaves what hangs on it, too. */
  quiet?: boolean | 'keeps'
}

/** An organisation of the document. Another one clears the lines and `clears`, after a question. */
export function organisation(
  label: string,
  {
    party: { id, name, after, offered } = itself,
    clears = [...warehouseFields, ...handlerFields],
    ask = ASK_ORGANISATION,
    always = [],
    free,
    quiet,
  }: OrganisationTerms = {},
): HeaderRow {
  return {
    label,
    field: name,
    must: true,
    enabled: page => !after || Boolean(page.form[after]),
    async pick(page) {
      const row = await open(SelectMerchant, { ...offered(page.form), errorState: 'DISABLED' })
      if (!row) return undefined
      const taken = { [id]: row.id, [name]: row.name }
      const bare = page.tableData.length === 0
      const keeps = free || (quiet === 'keeps' && bare)
      const other = !keeps && page.form[id] && page.form[id] !== row.id
      return other
        ? {
            ask: !(quiet && bare) && ask,
            lines: [],
            header: { ...emptied(...clears), ...taken },
          }
        : { header: { ...emptied(...always), ...taken } }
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
  offered: () => ({ title: '配送中心', orgType: '2', searchable: { includeCentre: true } }),
}
/** A store that the chosen centre serves. */
export const storeOf = (title: string): Party => ({
  id: 'merchantId',
  name: 'merchantName',
  after: 'centreId',
  offered: ({ centreId }) => ({ title, orgType: '1', centreId }),
})

/** What a warehouse row brings into a header, or into a line that has a warehouse of its own. */
export const takeWarehouse = (row: WarehouseRow): Place => ({
  warehouseId: row.id,
  warehouseName: row.name,
  locationManage: row.locationManage,
  hasBatch: row.hasBatch,
  warehouseBatchOutWay: keyOf(row.batchOutWay),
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
export interface WarehouseTerms {
  /** The header's organisation whose warehouse it is. */
  owner?: IdField
  /**
   * The header's names for what `warehouseFields` list, in that order. What has no name isn't kept: the way out of
   * batches is that of the warehouse which the goods leave. Further fields are emptied.
   */
  fields?: readonly Field[]
  /**
   * When it clears the lines, after a question: where it replaces another one, or has moving locations. Lines that came
   * from other documents go with "moving", and stay with "movingUnlessSourced".
   */
  clearsLines?: 'always' | 'another' | 'moving' | 'movingUnlessSourced' | 'never'
  ask?: string
  /** Narrows its owner's warehouses down. */
  offered?: Parameters
  /** Whether its name tells how it keeps its locations. */
  marked?: boolean
}

/** A warehouse of the document. Lines that stay lose the locations and batches of the one that they leave. */
export function warehouse(
  label: string,
  {
    owner = 'merchantId',
    fields = warehouseFields,
    clearsLines = 'always',
    ask = ASK_WAREHOUSE,
    offered,
    marked = true,
  }: WarehouseTerms = {},
): HeaderRow {
  const [id, name, locationManage] = fields as [IdField, Field, Field]
  return {
    label,
    field: name,
    must: true,
    mark: ({ form }) => (marked ? locationMark(form[locationManage]) : ''),
    enabled: page => Boolean(page.form[owner]),
    async pick(page) {
      const row = await pickWarehouse(page.form[owner], offered)
      if (!row) return undefined
      const taken = takeWarehouse(row)
      const header = Object.fromEntries(fields.map((field, at) => [field, taken[warehouseFields[at] as keyof Place]]))
      const warehouseId = page.form[id]
      const moving = hasMovingLocations(row.locationManage)
      const sourced = page.sourceFields.some(field => page.form[field])
      const clears = {
        always: true,
        another: Boolean(warehouseId) && warehouseId !== row.id,
        moving: moving || sourced,
        movingUnlessSourced: moving && !sourced,
        never: false,
      }
      if (clears[clearsLines]) return { ask, lines: [], header }
      const lines = linesMoved(page, warehouseId, row.id)
      return { header, ...(lines !== page.tableData && { lines }) }
    },
  }
}

/** The lines once one of the document's warehouses has made way for another: the same one again moves no goods. */
export function linesMoved(page: Page, from: string | undefined, to: string): readonly GoodsLine[] {
  if (from === to || page.tableData.length === 0) return page.tableData
  const sides = page.locationSides().filter(side => side.warehouseId === from)
  const left = new Set(sides.map(({ title, saveTitle = title }) => saveTitle))
  if (page.placeOf().warehouseId === from) left.add(page.placeOf().side ?? '')
  return left.size > 0 ? page.tableData.map(line => [...left].reduce(withoutPlace, line)) : page.tableData
}

/** Who answers for the document: a buyer, or one of those who deliver; `hasCentre` offers the centre's people too. */
export function handler({
  label = '经手人',
  ...staff
}: {
  label?: string
  type?: 'DELIVERY'
  hasCentre?: boolean
} = {}): HeaderRow {
  return {
    label,
    field: 'purchaseName',
    must: true,
    async pick() {
      const row = await open(SelectPurchase, { ...staff, errorState: 'DISABLED' })
      return row && { header: { purchaseId: row.id, purchaseName: row.name } }
    },
  }
}

/** One of a few options: the header keeps its text, which is shown, and under a name of its own its value. */
export const oneOf = (
  label: string,
  valueList: readonly Option[],
  { text, value, ...more }: Omit<More, 'value'> & { text: Field; value?: Field },
): HeaderRow => ({
  label,
  field: text,
  async pick() {
    const option = await open(SelectCustomer, { title: label, valueList })
    return option && { header: { [text]: option.text, ...(value && { [value]: option.value }) } }
  },
  ...more,
})

/** How outgoing batches are chosen, where the document may say so itself. */
export const batchOut: HeaderRow = {
  label: '出库方式',
  field: 'batchOut',
  value: page => page.batches?.choiceText,
  shown: page => page.settingForm.settingBatchOut === 'XZ',
  async pick(page) {
    const option = await open(SelectCustomer, { title: '出库方式', valueList: batchList })
    return option && { header: page.batches?.chosen(String(option.value)) }
  },
}

export interface SupplierTerms {
  /** Which of his price bases counts: the one for goods taken in, for goods returned, or for goods ordered. */
  basis?: 'storeInPrice' | 'storeOutPrice' | 'purchasePrice'
  /** When he is paid, if on a day of the month: this month while the day lies ahead, or always the next. */
  pays?: 'thisMonthToo' | 'nextMonth' | 'never'
}

/** What a supplier brings with him: what the document's prices start from, and the day on which he is paid. */
export function takeSupplier(
  row: Omit<SupplierRow, 'state'>,
  { basis = 'storeInPrice', pays = 'thisMonthToo' }: SupplierTerms = {},
): Change {
  const thisMonthToo = pays === 'thisMonthToo'
  const due = pays !== 'never' && { paymentTime: payDate(keyOf(row.balanceMode), row.settlePeriod, { thisMonthToo }) }
  return {
    header: { supplierId: row.id, supplierName: row.name, supplierNo: row.no, ...due },
    settings: { supPriceSetting: keyOf(row[basis]) },
  }
}

/**
 * The document's supplier. Choosing one clears the lines after a question, unless `keepsLines` says otherwise. Another one
 * ends their tie to the documents that they came from, unless it `keepsSource`.
 */
export function supplier({
  ask = '切换供应商会清空单据明细，是否确认切换?',
  keepsLines = () => false,
  keepsSource = false,
  errorState = buyFrom.errorState,
  ...terms
}: SupplierTerms & {
  ask?: string
  errorState?: string
  keepsLines?: (row: SupplierRow) => boolean
  keepsSource?: boolean
} = {}): HeaderRow {
  return {
    label: '供应商',
    field: 'supplierName',
    must: true,
    async pick(page) {
      const row = await open(SelectSupplier, { types: buyFrom.types, errorState })
      if (!row) return undefined
      const { header, settings } = takeSupplier(row, terms)
      const freed = row.id !== page.form.supplierId && !keepsSource
      const taken = { header: { ...(freed && emptied(...page.sourceFields)), ...header }, settings }
      return keepsLines(row) ? taken : { ...taken, ask: page.tableData.length > 0 && ask, lines: [] }
    },
  }
}

/** What the document's prices start from; offered once a supplier is chosen. */
export function priceSetting(label: string, title = '采购单价'): HeaderRow {
  return {
    label,
    field: 'supplierName',
    value: page => priceBasisText(priceBasis(page.settingForm)),
    shown: page => Boolean(page.form.supplierId),
    async pick() {
      const option = await open(SelectCustomer, { title, valueList: [...priceTypes] })
      return option && { settings: { supPriceSetting: option.key } }
    },
  }
}

/** The costs that a document spreads over its goods. They lie with its settings, which name their kinds. */
export const costs: HeaderRow = {
  label: '相关费用',
  field: 'costDetails',
  hasNum: true,
  value: ({ settingForm: { costList = [] } }) => sum(costList, cost => toNumber(cost.amount)),
  async pick(page) {
    const { costList = [] } = page.settingForm
    const costWay = toNumber(page.form.costShareWay) === 1 ? 1 : 0
    const chosen = await open(SelectExpense, { costDetails: costList, costWay })
    if (!chosen) return undefined
    return {
      settings: { costList: chosen.costList.map(cost => ({ ...cost, amount: toNumber(cost.amount) })) },
      header: { costShareWay: chosen.costShareWay },
    }
  },
}

/** What follows from other rows, and is only shown. */
export const shownOnly = (label: string, field: Field, more?: More): HeaderRow => ({
  label,
  field,
  hint: '',
  enabled: () => false,
  ...more,
})
export const text = (label: string, field: Field, more?: More): HeaderRow => ({ label, field, type: 'ipt', ...more })
export const date = (label: string, field: Field = 'orderTime', more?: More): HeaderRow => ({
  label,
  field,
  type: 'time',
  ...more,
})
export const remark: HeaderRow = text('备注', 'remark')
export const attachments: HeaderRow = { label: '附件', field: 'attachs', type: 'file' }

/** Rows whose choices are final once the document has its number. What is typed stays open. */
export const untilNumbered = (rows: readonly HeaderRow[]): readonly HeaderRow[] =>
  rows.map(row => {
    const { pick, enabled = () => true } = row
    return pick ? { ...row, enabled: page => !page.form.no && enabled(page) } : row
  })
