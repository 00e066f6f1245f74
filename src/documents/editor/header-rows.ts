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
  /**
   * Other header fields that a choice in this row changes. They are compared, too, to notice changes by colleagues. The id that belongs to
   * a name in `field` isn't needed here, because both change together.
   */
  beside?: readonly Field[]
  /** Loads the lines of the source documents that this row names. Returns undefined if that fails. */
  brought?: (page: Page) => Promise<readonly GoodsLine[] | undefined>
}
/** Further options that a feature can pass to `text`, `date` and similar functions for its row. */
type More = Pick<HeaderRow, 'must' | 'value' | 'mark' | 'hint' | 'shown' | 'enabled'>

/** Returns a record with an empty text for each field. */
export const emptied = (...fields: Field[]): Partial<VoucherHeader> =>
  Object.fromEntries(fields.map(field => [field, '']))

export const handlerFields: readonly Field[] = ['purchaseId', 'purchaseName']

/**
 * Creates the row for the employee who is responsible for the document: a buyer, or a member of the delivery staff. The options can add
 * employees of the distribution centre to the choice, or limit it to the document's organisation.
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

/** Creates a row for choosing one of a few options. `text` names the header field for the option's text, `value` the one for its value. */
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

/** The row for how batches of outgoing products are chosen. Shown only if the settings leave that to the document. */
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

/** Returns the last day on which an order from today is valid: after `period` days, or after a week. */
export const lastDay = (period?: unknown): string => new DateHelper().add(toNumber(period) || 7, 'days').format()

export interface SupplierTerms {
  /** Which of the supplier's price settings applies: the one for receipts, for returns or for orders. */
  basis?: 'storeInPrice' | 'storeOutPrice' | 'purchasePrice'
  /**
   * How the payment date is set for suppliers who are paid on a certain day of the month: this month if that day is still to come, or
   * always next month. "never" sets no payment date for any supplier.
   */
  pays?: 'thisMonthToo' | 'nextMonth' | 'never'
  /** Whether the document expires: after the supplier's delivery period, or after a week if there is none. */
  expires?: boolean
}

/** Returns what a chosen supplier changes in the document: the supplier fields, the price setting, payment date and expiry date. */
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

/**
 * Returns the question before a document loses its source documents but keeps the lines. Choosing the sources again would replace the
 * lines, and with them everything that was entered since.
 */
export const askToUntie = (label: string, numbers: readonly unknown[]): string =>
  `将解除与${label}【${numbers.join('、')}】的关联，商品明细会保留，是否继续?`

/**
 * Creates the row for the document's supplier. By default, choosing another one clears the lines, after a question. The options can keep
 * the lines: then the document only loses its source documents, or keeps these, too.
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
  /** The types of supplier that the picker offers. An empty text offers all types. */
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

/** Creates the row for the price that new lines start with, such as the last purchase price. Shown once a supplier is chosen. */
export function priceSetting(label: string, title = '采购单价'): HeaderRow {
  return {
    label,
    field: 'supplierName',
    value: page => priceBasisText(priceBasis(page.settingForm)),
    shown: page => Boolean(page.form.supplierId),
    async pick({ settingForm }) {
      const chosen = priceBasisText(priceBasis(settingForm))
      // Prices that are based on the stock's cost would reveal it to users who may not see it.
      const valueList = priceTypes.filter(({ key }) => key !== 'STOCK_COST' || !hidesPrice('COST_PRICE'))
      const option = await open(SelectCustomer, { title, valueList, chosen })
      return option && { settings: { supPriceSetting: option.key } }
    },
  }
}

/** The row for expenses that a document spreads over its lines. They are part of its settings, which define the kinds of expenses. */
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

/** Creates a read-only row, for a value that depends on other rows. */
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

/**
 * Disables the pickers of these rows once the document has a number, except the one for a missing handler. Rows into which the user
 * types stay editable.
 */
export const untilNumbered = (rows: readonly HeaderRow[]): readonly HeaderRow[] =>
  rows.map(row => {
    const { field, pick, enabled = () => true } = row
    const isOpen = ({ form, lacksHandler }: Page) => !form.no || (lacksHandler && field === 'purchaseName')
    return pick ? { ...row, enabled: page => isOpen(page) && enabled(page) } : row
  })
