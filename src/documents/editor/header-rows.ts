import { DateHelper } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { type GoodsLine, getEnumKey, type VoucherHeader } from '@/common/voucher'
import type { FormRow } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { sum } from '@/rules/amounts'
import { batchMethods } from '@/rules/batches'
import { getPaymentDate } from '@/rules/pay-date'
import { getPriceBasis, getPriceBasisText, priceBases } from '@/rules/price-basis'
import {
  type Option,
  purchaseSuppliers,
  SelectCustomer,
  SelectPurchase,
  SelectSupplier,
  type SupplierRow,
} from '@/select-model'
import type { DocumentChange, DocumentEditMixin } from './document-edit'
import SelectExpense from './SelectExpense.vue'

type Page = DocumentEditMixin
type Field = keyof VoucherHeader

/** One row of a document's header. */
export interface HeaderRow extends FormRow<Page, DocumentChange> {
  field: Field
  /**
   * Other header fields that a choice in this row changes. They are compared, too, to notice changes by colleagues. The id that belongs to
   * a name in `field` isn't needed here, because both change together.
   */
  beside?: readonly Field[]
  /** Loads the lines of the source documents that this row names. Returns undefined if that fails. */
  loadSourceLines?: (page: Page) => Promise<readonly GoodsLine[] | undefined>
}
/** Further options that a feature can pass to `text`, `date` and similar functions for its row. */
type HeaderRowOptions = Pick<HeaderRow, 'must' | 'value' | 'mark' | 'hint' | 'isShown' | 'isEnabled'>

/** Returns a record with an empty text for each field. */
export const createEmptyFields = (...fields: Field[]): Partial<VoucherHeader> =>
  Object.fromEntries(fields.map(field => [field, '']))

export const handlerFields: readonly Field[] = ['purchaseId', 'purchaseName']

/**
 * Creates the row for the employee who is responsible for the document: a buyer, or a member of the delivery staff. The options can add
 * employees of the distribution centre to the choice, or limit it to the document's organisation.
 */
export function handlerRow({
  label = '经手人',
  ownStaffOnly,
  ...staff
}: {
  label?: string
  type?: 'DELIVERY'
  hasCentre?: boolean
  ownStaffOnly?: boolean
} = {}): HeaderRow {
  return {
    label,
    field: 'purchaseName',
    must: true,
    async openPicker({ form }) {
      const merchantId = ownStaffOnly ? form.merchantId : undefined
      const row = await open(SelectPurchase, { ...staff, merchantId, errorState: 'DISABLED' })
      return row && { header: { purchaseId: row.id, purchaseName: row.name } }
    },
  }
}

/** Creates a row for choosing one of a few options. `text` names the header field for the option's text, `value` the one for its value. */
export const optionRow = (
  label: string,
  valueList: readonly Option[],
  { text, value, ...more }: Omit<HeaderRowOptions, 'value'> & { text: Field; value?: Field },
): HeaderRow => ({
  label,
  field: text,
  beside: value && [value],
  async openPicker({ form }) {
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
  value: page => page.batches?.methodName,
  isShown: page => page.settingForm.settingBatchOut === 'XZ',
  async openPicker(page) {
    const option = await open(SelectCustomer, {
      title: '出库方式',
      valueList: batchMethods,
      chosen: page.batches?.methodName,
    })
    return option && page.batches?.changeMethod(String(option.value), page.tableData)
  },
}

/** Returns the last day on which an order from today is valid: after `period` days, or after a week. */
export const getLastValidDay = (period?: unknown): string =>
  new DateHelper().add(toNumber(period) || 7, 'days').format()

export interface SupplierTerms {
  /** Which of the supplier's price settings applies: the one for receipts, for returns or for orders. */
  priceField?: 'storeInPrice' | 'storeOutPrice' | 'purchasePrice'
  /**
   * How the payment date is set for suppliers who are paid on a certain day of the month: this month if that day is still to come, or
   * always next month. "never" sets no payment date for any supplier.
   */
  paymentRule?: 'thisMonthToo' | 'nextMonth' | 'never'
  /** Whether the document expires: after the supplier's delivery period, or after a week if there is none. */
  hasExpiryDate?: boolean
}

/** Returns what a chosen supplier changes in the document: the supplier fields, the price setting, payment date and expiry date. */
export function createSupplierChange(
  row: Omit<SupplierRow, 'state'>,
  { priceField = 'storeInPrice', paymentRule = 'thisMonthToo', hasExpiryDate }: SupplierTerms = {},
): DocumentChange {
  const thisMonthToo = paymentRule === 'thisMonthToo'
  const due = paymentRule !== 'never' && {
    paymentTime: getPaymentDate(getEnumKey(row.balanceMode), row.settlePeriod, { thisMonthToo }),
  }
  const last = hasExpiryDate && { validityTime: getLastValidDay(row.deliveryPeriod) }
  return {
    header: { supplierId: row.id, supplierName: row.name, supplierNo: row.no, ...due, ...last },
    settings: { supPriceSetting: getEnumKey(row[priceField]) },
  }
}

/**
 * Returns the question before a document loses its source documents but keeps the lines. Choosing the sources again would replace the
 * lines, and with them everything that was entered since.
 */
export const getUnlinkQuestion = (label: string, numbers: readonly unknown[]): string =>
  `将解除与${label}【${numbers.join('、')}】的关联，商品明细会保留，是否继续?`

/**
 * Creates the row for the document's supplier. By default, choosing another one clears the lines, after a question. The options can keep
 * the lines: then the document only loses its source documents, or keeps these, too.
 */
export function supplier({
  ask = '切换供应商会清空单据明细，是否确认切换?',
  shouldKeepLines = () => false,
  shouldKeepSources = false,
  types = purchaseSuppliers.types,
  errorState = purchaseSuppliers.errorState,
  ...terms
}: SupplierTerms & {
  ask?: string
  /** The types of supplier that the picker offers. An empty text offers all types. */
  types?: string
  errorState?: string
  shouldKeepLines?: () => boolean
  shouldKeepSources?: boolean
} = {}): HeaderRow {
  return {
    label: '供应商',
    field: 'supplierName',
    idField: 'supplierId',
    must: true,
    async openPicker(page) {
      const row = await open(SelectSupplier, { types, errorState })
      if (!row) return undefined
      const taken = createSupplierChange(row, terms)
      if (!shouldKeepLines()) return { ...taken, ask: page.tableData.length > 0 && ask, lines: [] }
      if (shouldKeepSources) return taken
      const { label = '', value } = page.headerRows.find(row => row.loadSourceLines) ?? {}
      const source = value?.(page)
      return {
        ...taken,
        ask: Boolean(source) && page.tableData.length > 0 && getUnlinkQuestion(label, String(source).split('\n')),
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
    value: page => getPriceBasisText(getPriceBasis(page.settingForm)),
    isShown: page => Boolean(page.form.supplierId),
    async openPicker({ settingForm }) {
      const chosen = getPriceBasisText(getPriceBasis(settingForm))
      // Prices that are based on the stock's cost would reveal it to users who may not see it.
      const valueList = priceBases.filter(({ key }) => key !== 'STOCK_COST' || !isPriceHidden('COST_PRICE'))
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
  async openPicker(page) {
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
export const readOnlyRow = (label: string, field: Field, more?: HeaderRowOptions): HeaderRow => ({
  label,
  field,
  hint: '',
  isEnabled: () => false,
  ...more,
})
export const text = (label: string, field: Field, more?: HeaderRowOptions): HeaderRow => ({
  label,
  field,
  type: 'ipt',
  ...more,
})
export const date = (label: string, field: Field = 'orderTime', more?: HeaderRowOptions): HeaderRow => ({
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
export const disableOnceNumbered = (rows: readonly HeaderRow[]): readonly HeaderRow[] =>
  rows.map(row => {
    const { field, openPicker, isEnabled = () => true } = row
    const isOpen = ({ form, lacksHandler }: Page) => !form.no || (lacksHandler && field === 'purchaseName')
    return openPicker ? { ...row, isEnabled: page => isOpen(page) && isEnabled(page) } : row
  })
