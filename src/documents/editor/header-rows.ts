import { DateHelper } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'
import { hidesPrice } from '@/common/session'
import { type GoodsLine, keyOf, type VoucherHeader } from '@/common/voucher'
import type { FormRow } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { sum } from '@/rules/amounts'
import { batchList } from '@/rules/batches'
import { payDate } from '@/rules/pay-date'
import { priceBasis, priceBasisText, priceTypes } from '@/rules/price-basis'
import { buyFrom, type Option, SelectCustomer, SelectPurchase, SelectSupplier, type SupplierRow } from '@/select-model'
import type { Change, DocumentEditMixin } from './document-edit'
import SelectExpense from './SelectExpense.vue'

type Page = DocumentEditMixin
type Field = keyof VoucherHeader

/** One row of a document's header. */
export interface HeaderRow extends FormRow<Page, Change> {
  field: Field
  /** What its choice changes besides, but for the id of what it names. */
  beside?: readonly Field[]
  /** Reads the lines of the documents that it names once more. */
  brought?: (page: Page) => Promise<readonly GoodsLine[] | undefined>
}
/** What a function may say of any row besides what the row is made of. */
type More = Pick<HeaderRow, 'must' | 'value' | 'mark' | 'hint' | 'shown' | 'enabled'>

/** An emptied value for each field. */
export const emptied = (...fields: Field[]): Partial<VoucherHeader> =>
  Object.fromEntries(fields.map(field => [field, '']))

export const handlerFields: readonly Field[] = ['purchaseId', 'purchaseName']

/**
 * Who answers for the document: a buyer, or one of those who deliver; `hasCentre` offers the centre's people too, `own` only
 * those of the document's organisation.
 */
export function handler({
  label = '经手人',
  own,
  ...staff
}: {
  label?: string
  type?: 'DELIVERY'
  hasCentre?: boolean
  own?: boolean
} = {}): HeaderRow {
  return {
    label,
    field: 'purchaseName',
    must: true,
    async pick({ form }) {
      const merchantId = own ? form.merchantId : undefined
      const row = await open(SelectPurchase, { ...staff, merchantId, errorState: 'DISABLED' })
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
  beside: value && [value],
  async pick({ form }) {
    const option = await open(SelectCustomer, { title: label, valueList, chosen: form[text] })
    return option && { header: { [text]: option.text, ...(value && { [value]: option.value }) } }
  },
  ...more,
})

/** How outgoing batches are chosen, where the document may say so itself. */
export const batchOut: HeaderRow = {
  label: '出库方式',
  field: 'batchOut',
  beside: ['outBatchOut', 'centreBatchOut'],
  value: page => page.batches?.choiceText,
  shown: page => page.settingForm.settingBatchOut === 'XZ',
  async pick(page) {
    const option = await open(SelectCustomer, {
      title: '出库方式',
      valueList: batchList,
      chosen: page.batches?.choiceText,
    })
    return option && page.batches?.choose(String(option.value), page.tableData)
  },
}

/** The last day of an order that begins today. */
export const lastDay = (period?: unknown): string => new DateHelper().add(toNumber(period) || 7, 'days').format()

export interface SupplierTerms {
  /** Which of his price bases counts: the one for goods taken in, for goods returned, or for goods ordered. */
  basis?: 'storeInPrice' | 'storeOutPrice' | 'purchasePrice'
  /** When he is paid, if on a day of the month: this month while the day lies ahead, or always the next. */
  pays?: 'thisMonthToo' | 'nextMonth' | 'never'
  /** Whether the document runs out with his period of delivery, or after a week where he names none. */
  expires?: boolean
}

/** What a supplier brings with him: what the document's prices start from, and the days that follow from his terms. */
export function takeSupplier(
  row: Omit<SupplierRow, 'state'>,
  { basis = 'storeInPrice', pays = 'thisMonthToo', expires }: SupplierTerms = {},
): Change {
  const thisMonthToo = pays === 'thisMonthToo'
  const due = pays !== 'never' && { paymentTime: payDate(keyOf(row.balanceMode), row.settlePeriod, { thisMonthToo }) }
  const last = expires && { validityTime: lastDay(row.deliveryPeriod) }
  return {
    header: { supplierId: row.id, supplierName: row.name, supplierNo: row.no, ...due, ...last },
    settings: { supPriceSetting: keyOf(row[basis]) },
  }
}

/** What is asked before lines lose the documents that they came from: to take these anew would cost what was entered since. */
export const askToUntie = (label: string, numbers: readonly unknown[]): string =>
  `将解除与${label}【${numbers.join('、')}】的关联，商品明细会保留，是否继续?`

/**
 * The document's supplier, who brings his terms. Another one clears the lines after a question, unless `keepsLines` says
 * otherwise, and ends their tie to the documents that they came from, unless it `keepsSource`.
 */
export function supplier({
  ask = '切换供应商会清空单据明细，是否确认切换?',
  keepsLines = () => false,
  keepsSource = false,
  types = buyFrom.types,
  errorState = buyFrom.errorState,
  ...terms
}: SupplierTerms & {
  ask?: string
  /** The types that are offered; an empty text offers them all. */
  types?: string
  errorState?: string
  keepsLines?: () => boolean
  keepsSource?: boolean
} = {}): HeaderRow {
  return {
    label: '供应商',
    field: 'supplierName',
    known: 'supplierId',
    must: true,
    async pick(page) {
      const row = await open(SelectSupplier, { types, errorState })
      if (!row) return undefined
      const taken = takeSupplier(row, terms)
      if (!keepsLines()) return { ...taken, ask: page.tableData.length > 0 && ask, lines: [] }
      if (keepsSource) return taken
      const { label = '', value } = page.headerRows.find(row => row.brought) ?? {}
      const source = value?.(page)
      return {
        ...taken,
        ask: Boolean(source) && page.tableData.length > 0 && askToUntie(label, String(source).split('\n')),
        danger: true,
        header: { ...page.withoutSources(), ...taken.header },
      }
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
    async pick({ settingForm }) {
      const chosen = priceBasisText(priceBasis(settingForm))
      // prices that start from what the stock has cost would tell it
      const valueList = priceTypes.filter(({ key }) => key !== 'STOCK_COST' || !hidesPrice('COST_PRICE'))
      const option = await open(SelectCustomer, { title, valueList, chosen })
      return option && { settings: { supPriceSetting: option.key } }
    },
  }
}

/** The costs that a document spreads over its goods. They lie with its settings, which name their kinds. */
export const costs: HeaderRow = {
  label: '相关费用',
  field: 'costDetails',
  beside: ['costShareWay'],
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

/** Rows whose choices are final once the document has its number, but for a handler that it lacks. What is typed stays open. */
export const untilNumbered = (rows: readonly HeaderRow[]): readonly HeaderRow[] =>
  rows.map(row => {
    const { field, pick, enabled = () => true } = row
    const isOpen = ({ form, lacksHandler }: Page) => !form.no || (lacksHandler && field === 'purchaseName')
    return pick ? { ...row, enabled: page => isOpen(page) && enabled(page) } : row
  })
