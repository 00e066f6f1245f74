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
  purchaseSupplierOptions,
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
   * Other header fields that a choice in this row changes. They are needed to notice when a colleague has changed one of them. If `field`
   * is a name, its id can be left out, because both change together.
   */
  otherChangedFields?: readonly Field[]
  /** If this row names source documents, such as orders, loads their lines. Returns undefined if that fails. */
  loadSourceLines?: (page: Page) => Promise<readonly GoodsLine[] | undefined>
}
/** Options that a feature can set for its row, in addition to the label and the field. */
type HeaderRowOptions = Pick<HeaderRow, 'must' | 'getValue' | 'getSuffix' | 'hint' | 'isShown' | 'isEnabled'>

/** Returns an object in which each of these fields is an empty string. */
export const createEmptyFields = (...fields: Field[]): Partial<VoucherHeader> =>
  Object.fromEntries(fields.map(field => [field, '']))

export const employeeFields: readonly Field[] = ['purchaseId', 'purchaseName']

/**
 * Creates the row for the employee in charge of the document (经手人). The user chooses from the buyers or, with the type "DELIVERY", from
 * the delivery staff. `hasCentre` adds employees of the distribution centre. `ownStaffOnly` leaves out those of other organisations.
 */
export function createEmployeeRow({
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

/** Creates a row for choosing one of a few options. Its text is stored in the header field `text`, its value in the field `value`. */
export const createOptionRow = (
  label: string,
  valueList: readonly Option[],
  { text, value, ...options }: Omit<HeaderRowOptions, 'getValue'> & { text: Field; value?: Field },
): HeaderRow => ({
  label,
  field: text,
  otherChangedFields: value && [value],
  async openPicker({ form }) {
    const option = await open(SelectCustomer, { title: label, valueList, chosen: form[text] })
    return option && { header: { [text]: option.text, ...(value && { [value]: option.value }) } }
  },
  ...options,
})

/** The row for the way in which batches of outgoing products are chosen. Shown if the settings let each document decide that. */
export const batchMethodRow: HeaderRow = {
  label: '出库方式',
  field: 'batchOut',
  otherChangedFields: ['outBatchOut', 'centreBatchOut'],
  getValue: page => page.batches?.methodName,
  isShown: page => page.settingForm.settingBatchOut === 'XZ',
  async openPicker(page) {
    const option = await open(SelectCustomer, {
      title: '出库方式',
      valueList: batchMethods,
      chosen: page.batches?.methodName,
    })
    return option && page.batches?.prepareMethodChange(String(option.value), page.tableData)
  },
}

/** Returns the last day on which a new order is valid: `days` from today, or a week from today if `days` is 0 or missing. */
export const getLastValidDay = (days?: unknown): string => new DateHelper().add(toNumber(days) || 7, 'days').format()

export interface SupplierTerms {
  /** Which of the supplier's settings decides the price of new lines: the one for receipts, for returns or for orders. */
  priceField?: 'storeInPrice' | 'storeOutPrice' | 'purchasePrice'
  /**
   * How to set the payment date for suppliers who are paid on a fixed day of the month:
   * - "thisMonthToo": this month if that day is still to come, otherwise next month
   * - "nextMonth": always next month
   * - "never": not at all, and for no other supplier either
   */
  paymentRule?: 'thisMonthToo' | 'nextMonth' | 'never'
  /** Whether the document expires after the supplier's delivery period. Without such a period, it expires after a week. */
  hasExpiryDate?: boolean
}

/** Returns what changes in the document when this supplier is chosen: the supplier fields, price setting, payment date and expiry date. */
export function getChangesForSupplier(
  row: Omit<SupplierRow, 'state'>,
  { priceField = 'storeInPrice', paymentRule = 'thisMonthToo', hasExpiryDate }: SupplierTerms = {},
): DocumentChange {
  const thisMonthToo = paymentRule === 'thisMonthToo'
  const due = paymentRule !== 'never' && {
    paymentTime: getPaymentDate(getEnumKey(row.balanceMode), row.settlePeriod, { canBeThisMonth: thisMonthToo }),
  }
  const last = hasExpiryDate && { validityTime: getLastValidDay(row.deliveryPeriod) }
  return {
    header: { supplierId: row.id, supplierName: row.name, supplierNo: row.no, ...due, ...last },
    settings: { supPriceSetting: getEnumKey(row[priceField]) },
  }
}

/**
 * Returns the question to ask before a document is disconnected from its source documents and keeps its lines. The user can't easily undo
 * that: choosing the source documents again replaces the lines, and with them everything that was entered since.
 */
export const getUnlinkQuestion = (label: string, numbers: readonly unknown[]): string =>
  `将解除与${label}【${numbers.join('、')}】的关联，商品明细会保留，是否继续?`

/**
 * Creates the row for the document's supplier. By default, choosing another supplier deletes the lines, after a question.
 *
 * If `shouldKeepLines` returns true, the lines stay, but the document is disconnected from its source documents, such as orders to the old
 * supplier. With `shouldKeepSources`, it stays connected.
 */
export function createSupplierRow({
  question = '切换供应商会清空单据明细，是否确认切换?',
  shouldKeepLines = () => false,
  shouldKeepSources = false,
  types = purchaseSupplierOptions.types,
  errorState = purchaseSupplierOptions.errorState,
  ...terms
}: SupplierTerms & {
  question?: string
  /** The types of supplier that the picker offers. An empty string stands for all types. */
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
      const taken = getChangesForSupplier(row, terms)
      if (!shouldKeepLines()) return { ...taken, question: page.tableData.length > 0 && question, lines: [] }
      if (shouldKeepSources) return taken
      const { label = '', getValue: value } = page.headerRows.find(row => row.loadSourceLines) ?? {}
      const source = value?.(page)
      return {
        ...taken,
        question: Boolean(source) && page.tableData.length > 0 && getUnlinkQuestion(label, String(source).split('\n')),
        danger: true,
        header: { ...page.createEmptySourceFields(), ...taken.header },
      }
    },
  }
}

/** Creates the row for the price that new lines start with, such as the last purchase price. Shown once a supplier is chosen. */
export function createPriceSettingRow(label: string, title = '采购单价'): HeaderRow {
  return {
    label,
    field: 'supplierName',
    getValue: page => getPriceBasisText(getPriceBasis(page.settingForm)),
    isShown: page => Boolean(page.form.supplierId),
    async openPicker({ settingForm }) {
      const chosen = getPriceBasisText(getPriceBasis(settingForm))
      // Prices that are based on the stock's cost would reveal that cost to users who may not see it.
      const valueList = priceBases.filter(({ key }) => key !== 'STOCK_COST' || !isPriceHidden('COST_PRICE'))
      const option = await open(SelectCustomer, { title, valueList, chosen })
      return option && { settings: { supPriceSetting: option.key } }
    },
  }
}

/** The row for additional expenses, such as freight, which are spread over the lines. The settings define the kinds of expenses. */
export const costsRow: HeaderRow = {
  label: '相关费用',
  field: 'costDetails',
  otherChangedFields: ['costShareWay'],
  hasNum: true,
  getValue: ({ settingForm: { costList = [] } }) => sum(costList, cost => toNumber(cost.amount)),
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

/** Creates a row for a value that the user can't change here, for example because it depends on other rows. */
export const createReadOnlyRow = (label: string, field: Field, options?: HeaderRowOptions): HeaderRow => ({
  label,
  field,
  hint: '',
  isEnabled: () => false,
  ...options,
})
export const createTextHeaderRow = (label: string, field: Field, options?: HeaderRowOptions): HeaderRow => ({
  label,
  field,
  type: 'ipt',
  ...options,
})
export const createDateHeaderRow = (
  label: string,
  field: Field = 'orderTime',
  options?: HeaderRowOptions,
): HeaderRow => ({
  label,
  field,
  type: 'time',
  ...options,
})
export const remarkRow: HeaderRow = createTextHeaderRow('备注', 'remark')
export const attachmentsRow: HeaderRow = { label: '附件', field: 'attachs', type: 'file' }

/**
 * Returns the rows with their pickers disabled as soon as the document has a number. Only a missing employee in charge can still be chosen.
 * Rows in which the user types stay editable.
 */
export const disablePickersOnceNumbered = (rows: readonly HeaderRow[]): readonly HeaderRow[] =>
  rows.map(row => {
    const { field, openPicker, isEnabled = () => true } = row
    const canStillChoose = ({ form, isEmployeeMissing }: Page) =>
      !form.no || (isEmployeeMissing && field === 'purchaseName')
    return openPicker ? { ...row, isEnabled: page => canStillChoose(page) && isEnabled(page) } : row
  })
