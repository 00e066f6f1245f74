import { DateHelper } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { type GoodsLine, getEnumKey, type VoucherHeader } from '@/common/voucher'
import type { FormRow } from '@/forms/form-row'
import { openDialog } from '@/platform/dialogs'
import { sum } from '@/rules/amounts'
import { batchMethods } from '@/rules/batches'
import { getPaymentDate } from '@/rules/pay-date'
import { getPriceBasisText, getPurchasePriceBasis, priceBases } from '@/rules/price-basis'
import {
  chooseOption,
  enabledRecordsOnly,
  type Option,
  purchaseSupplierOptions,
  SelectPurchase,
  SelectSupplier,
  type SupplierRow,
} from '@/select-model'
import type { DocumentChange, DocumentEditMixin } from './document-edit'
import SelectExpense from './SelectExpense.vue'
import type { SourceRef } from './source-documents'

type Page = DocumentEditMixin
type Field = keyof VoucherHeader

export interface HeaderRow extends FormRow<Page, DocumentChange> {
  field: Field
  /**
   * The other header fields that a choice in this row sets. They are also compared with the server's version, to notice changes by
   * colleagues. For a field such as `supplierName`, `supplierId` can be left out, because both always change together.
   */
  otherChangedFields?: readonly Field[]
  /** Returns the source documents, such as orders, that the user has chosen in this row. */
  getSources?: (header: VoucherHeader) => readonly SourceRef[]
  /** Loads the lines of these source documents, for the prices that were agreed there. Returns undefined if that fails. */
  loadSourceLines?: (page: Page) => Promise<readonly GoodsLine[] | undefined>
}
/** The options for a header row, besides its label and field. */
type HeaderRowOptions = Pick<HeaderRow, 'must' | 'getValue' | 'getSuffix' | 'placeholder' | 'isShown' | 'isEnabled'>

export const createEmptyFields = (...fields: Field[]): Partial<VoucherHeader> =>
  Object.fromEntries(fields.map(field => [field, '']))

/** The header fields for the employee in charge (经手人). Despite their names, they don't only contain buyers. */
export const employeeFields: readonly Field[] = ['purchaseId', 'purchaseName']

interface EmployeeRowOptions {
  label?: string
  /** The kind of employees to choose from: delivery staff, or by default buyers. */
  type?: 'DELIVERY'
  /** Whether the user can also choose employees of the distribution centre. */
  hasCentre?: boolean
  /** Whether the user can't choose employees of other organisations. */
  ownStaffOnly?: boolean
}

/** Creates the row for the employee in charge of the document (经手人). */
export function createEmployeeRow(options: EmployeeRowOptions = {}): HeaderRow {
  const { label = '经手人', type, hasCentre, ownStaffOnly } = options
  return {
    label,
    field: 'purchaseName',
    must: true,
    async openPicker({ form }) {
      const merchantId = ownStaffOnly ? form.merchantId : undefined
      const employee = await openDialog(SelectPurchase, { type, hasCentre, merchantId, ...enabledRecordsOnly })
      if (!employee) return undefined
      return { header: { purchaseId: employee.id, purchaseName: employee.name } }
    },
  }
}

interface OptionRowOptions extends Omit<HeaderRowOptions, 'getValue'> {
  /** The header field for the text of the chosen option. */
  textField: Field
  /** The header field for the value of the chosen option. */
  valueField?: Field
}

/** Creates a row for choosing one of a few options. Stores the option's text and, if there is a `valueField`, its value. */
export const createOptionRow = (
  label: string,
  valueList: readonly Option[],
  { textField, valueField, ...options }: OptionRowOptions,
): HeaderRow => ({
  label,
  field: textField,
  otherChangedFields: valueField && [valueField],
  async openPicker({ form }) {
    const option = await chooseOption({ title: label, valueList, chosen: form[textField] })
    if (!option) return undefined

    const valueFields = valueField && { [valueField]: option.value }
    return { header: { [textField]: option.text, ...valueFields } }
  },
  ...options,
})

/** The row for choosing how the batches of outgoing products are selected. Shown if the settings leave this decision to the user. */
export const batchSelectionMethodRow: HeaderRow = {
  label: '出库方式',
  field: 'batchOut',
  otherChangedFields: ['outBatchOut', 'centreBatchOut'],
  getValue: page => page.batches?.batchSelectionMethodName,
  isShown: page => page.settingForm.settingBatchOut === 'XZ',
  async openPicker(page) {
    const option = await chooseOption({
      title: '出库方式',
      valueList: batchMethods,
      chosen: page.batches?.batchSelectionMethodName,
    })
    if (!option) return undefined
    return page.batches?.createBatchSelectionMethodChange(String(option.value), page.tableData)
  },
}

/** Returns the last day on which a new order is valid: `days` from today, or a week from today if `days` is 0 or missing. */
export const calculateOrderExpiryDate = (days?: unknown): string =>
  new DateHelper().add(toNumber(days) || 7, 'days').format()

export interface SupplierTerms {
  /** Which of the supplier's settings decides the price of new lines: the one for receipts, for returns or for orders. */
  priceSettingField?: 'storeInPrice' | 'storeOutPrice' | 'purchasePrice'
  /**
   * The payment date if the supplier is paid on a fixed day of the month:
   * - "thisMonthOrLater": the next such day, which can be in this month
   * - "nextMonth": that day of next month
   *
   * With "never", the payment date stays as it is, whoever the supplier is.
   */
  paymentRule?: 'thisMonthOrLater' | 'nextMonth' | 'never'
  /** Whether the document expires after the supplier's delivery period. Without such a period, it expires after a week. */
  hasExpiryDate?: boolean
}

/** Returns what changes in the document when the user chooses this supplier. */
export function getDocumentChangeForSupplier(
  row: Omit<SupplierRow, 'state'>,
  { priceSettingField = 'storeInPrice', paymentRule = 'thisMonthOrLater', hasExpiryDate }: SupplierTerms = {},
): DocumentChange {
  const header: Partial<VoucherHeader> = { supplierId: row.id, supplierName: row.name, supplierNo: row.no }
  if (paymentRule !== 'never') {
    const canBeThisMonth = paymentRule === 'thisMonthOrLater'
    header.paymentTime = getPaymentDate(getEnumKey(row.balanceMode), row.settlePeriod, { canBeThisMonth })
  }
  if (hasExpiryDate) header.validityTime = calculateOrderExpiryDate(row.deliveryPeriod)

  return { header, settings: { supPriceSetting: getEnumKey(row[priceSettingField]) } }
}

/**
 * Returns the question to ask before a document loses its links to the source documents. The lines stay, but the links are hard to restore:
 * choosing the source documents again replaces all lines, including everything that was entered since.
 */
export const getUnlinkSourceDocumentsQuestion = (label: string, numbers: readonly unknown[]): string =>
  `将解除与${label}【${numbers.join('、')}】的关联，商品明细会保留，是否继续?`

interface SupplierRowOptions extends SupplierTerms {
  question?: string
  /** The types of supplier that the picker offers. An empty string stands for all types. */
  types?: string
  /** The states of suppliers that can't be chosen. */
  errorState?: string
  /**
   * Returns what another supplier does to the lines.
   * - "delete": They are deleted, after a question. This is the default.
   * - "unlink": They stay, but lose their links to source documents, such as orders to the old supplier.
   * - "keep": They stay as they are.
   */
  getEffectOnLines?: () => 'delete' | 'unlink' | 'keep'
}

/** Creates the row for the document's supplier. */
export const createSupplierRow = (options: SupplierRowOptions = {}): HeaderRow => ({
  label: '供应商',
  field: 'supplierName',
  idField: 'supplierId',
  must: true,
  async openPicker(page) {
    const { types, errorState } = { ...purchaseSupplierOptions, ...options }
    const supplier = await openDialog(SelectSupplier, { types, errorState })
    if (!supplier) return undefined

    const change = getDocumentChangeForSupplier(supplier, options)
    return addEffectOnLines(page, change, options)
  },
})

/** Adds to a change of supplier what it does to the lines. */
function addEffectOnLines(page: Page, change: DocumentChange, options: SupplierRowOptions): DocumentChange {
  const { question = '切换供应商会清空单据明细，是否确认切换?', getEffectOnLines } = options
  switch (getEffectOnLines?.()) {
    case 'keep':
      return change
    case 'unlink':
      return addRemovalOfSourceLinks(page, change)
    default: {
      const hasLines = page.tableData.length > 0
      return { ...change, question: hasLines && question, lines: [] }
    }
  }
}

/** Lets a change of supplier also remove the links to source documents, such as orders to the old supplier. Asks first if there are any. */
function addRemovalOfSourceLinks(page: Page, change: DocumentChange): DocumentChange {
  const emptyLinks = page.createEmptySourceDocumentFields()
  const changeWithoutLinks = { ...change, header: { ...emptyLinks, ...change.header } }

  const { sourceDocumentsRow } = page
  const sources = sourceDocumentsRow?.getSources?.(page.form) ?? []
  const numbers = sources.map(({ no }) => no).filter(Boolean)
  const wouldLoseLinks = page.tableData.length > 0 && numbers.length > 0
  if (!wouldLoseLinks) return changeWithoutLinks

  const question = getUnlinkSourceDocumentsQuestion(sourceDocumentsRow?.label ?? '', numbers)
  return { ...changeWithoutLinks, question, losesData: true }
}

/** Returns the price bases to choose from. Prices that are based on the stock's cost would reveal it to users who may not see it. */
const getAllowedPriceBases = () => priceBases.filter(({ key }) => key !== 'STOCK_COST' || !isPriceHidden('COST_PRICE'))

/** Creates the row for the price that new lines start with, such as the last purchase price. Shown once a supplier is chosen. */
export function createPriceSettingRow(label: string, title = '采购单价'): HeaderRow {
  return {
    label,
    // only a placeholder, because each row needs a header field: the row shows the result of `getValue`
    field: 'supplierName',
    getValue: page => getPriceBasisText(getPurchasePriceBasis(page.settingForm)),
    isShown: page => Boolean(page.form.supplierId),
    async openPicker({ settingForm }) {
      const chosen = getPriceBasisText(getPurchasePriceBasis(settingForm))
      const option = await chooseOption({ title, valueList: getAllowedPriceBases(), chosen })
      if (!option) return undefined
      return { settings: { supPriceSetting: option.key } }
    },
  }
}

/** The row for additional expenses, such as freight, which are spread over the lines. The settings define the kinds of expenses. */
export const costsRow: HeaderRow = {
  label: '相关费用',
  field: 'costDetails',
  otherChangedFields: ['costShareWay'],
  hasNum: true,
  getValue: ({ settingForm }) => sum(settingForm.costList ?? [], cost => toNumber(cost.amount)),
  async openPicker(page) {
    const { costList = [] } = page.settingForm
    // 1 spreads the expenses by the quantities of the lines, and 0, the default, by their amounts
    const costWay = toNumber(page.form.costShareWay) === 1 ? 1 : 0
    const entered = await openDialog(SelectExpense, { costDetails: costList, costWay })
    if (!entered) return undefined

    const enteredCosts = entered.costList.map(cost => ({ ...cost, amount: toNumber(cost.amount) }))
    return { settings: { costList: enteredCosts }, header: { costShareWay: entered.costShareWay } }
  },
}

/** Creates a row for a value that the user can't change here, for example because it depends on other rows. */
export const createReadOnlyRow = (label: string, field: Field, options?: HeaderRowOptions): HeaderRow => ({
  label,
  field,
  placeholder: '',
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

/** Returns the same rows, but disables their pickers after the first save. The user can then only add a missing employee in charge. */
export const disablePickersAfterFirstSave = (rows: readonly HeaderRow[]): readonly HeaderRow[] =>
  rows.map(row => {
    if (!row.openPicker) return row

    const isEnabled = (page: Page) => {
      const isSaved = Boolean(page.form.no)
      const canAddEmployee = page.isEmployeeMissing && employeeFields.includes(row.field)
      if (isSaved && !canAddEmployee) return false
      return !row.isEnabled || row.isEnabled(page)
    }
    return { ...row, isEnabled }
  })
