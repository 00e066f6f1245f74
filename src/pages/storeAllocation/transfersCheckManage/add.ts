import { add, divide, multiply } from '@/common/calculate'
import { countFormat, toNumber } from '@/common/number-format'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  SAVE,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import { AcceptanceEdit, AcceptancePopup, createSenderRow, getAcceptedCount } from '@/documents/editor/acceptance-edit'
import { costsRow, createEmployeeRow, createTextHeaderRow } from '@/documents/editor/header-rows'
import { submitActionAfterSavingChanges } from '@/documents/editor/step-after-approval'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { parseSettings } from '@/forms/reply-fields'
import { ask } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { compareWithOrderedQuantity, sum, toBaseUnits } from '@/rules/amounts'
import {
  calculateAmountForAcceptedCount,
  createStoreAndWarehouseRows,
  getAcceptedAmount,
  getTransferSearchParameters,
  transferHeaderChecks,
  transferProductFilters,
  transferSaveChecks,
} from '../transfer-edit'

/** The editor in which a store accepts a delivery from another store. */
export default class TransferAcceptance extends AcceptanceEdit {
  override readonly saveAndApproveLabels = ['验收保存', '验收审核'] as const
  override readonly numericFields = ['price', 'confirmCount', 'confirmAmount', 'totalCheckCount'] as const

  readonly headerRows = [
    createSenderRow('申请单', 'applyVoucherNo', { must: false }),
    ...createStoreAndWarehouseRows(createSenderRow, 'in'),
    { ...createEmployeeRow(), isShown: () => this.isEmployeeMissing },
    costsRow,
    createTextHeaderRow('送货信息', 'deliverer'),
  ]
  readonly headerChecks = transferHeaderChecks.filter(({ field }) => field !== 'schemeId')
  readonly saveChecks = transferSaveChecks.filter(({ field }) => field !== 'schemeId')

  /** Prepares the loaded document for the acceptance. */
  protected override initFormTable({ settings }: VoucherLoadReply) {
    // if the settings no longer have any kinds of expense, ignore those that were saved with the document
    if (settings && !parseSettings(settings).costList?.length) this.settingForm.costList = undefined
    this.fillInAcceptedQuantities()
  }
  /** Fills in the accepted quantities and amounts that the loaded lines don't contain yet. */
  private fillInAcceptedQuantities() {
    const isNewAcceptance = !this.hasAcceptedQuantities
    this.tableData = this.tableData.map(line => {
      // a new acceptance starts with the sent quantities, because usually everything has arrived
      const confirmCount = isNewAcceptance ? line.count : line.confirmCount
      return {
        ...line,
        confirmCount,
        // the same quantity in base units, such as bottles instead of boxes
        totalCheckCount: toNumber(line.totalCheckCount) || toBaseUnits(confirmCount, line.ratio),
        confirmAmount: getAcceptedAmount({ ...line, confirmCount }),
      }
    })
  }

  // ---- saving and completing the acceptance ----

  /**
   * Whether the user has saved the acceptance on this screen. If so, the approve button stays enabled even after further changes, because
   * an approval saves them, too.
   */
  private hasSavedHere = false
  protected override get canApprove() {
    return super.canApprove || this.hasSavedHere
  }

  protected override getExtraHeaderFields() {
    return { confirmCount: this.totalCount, confirmAmount: this.totalAmount }
  }
  protected override getLinesToSend() {
    const totalExpenses = sum(this.settingForm.costList ?? [], cost => toNumber(cost.amount))
    return distributeExpenses(this.tableData, totalExpenses)
  }

  /** Asks before an approval if some products haven't arrived. Without any accepted product, the document can't be saved. */
  protected override async confirmSaveOrApproval({ details }: VoucherSaveBody, action: DocumentAction) {
    const acceptedLines = details.filter(line => getAcceptedCount(line) > 0)
    const isAnyMissing = acceptedLines.length < details.length
    if (action === APPROVE && isAnyMissing) {
      const isConfirmed = await this.askToApproveWithMissingProducts()
      if (!isConfirmed) return false
    }

    if (acceptedLines.length > 0) return true
    // if only zeros were saved, the sent quantities would reappear when the document is opened again
    toast('当前单据申请数量为0')
    return false
  }
  /** Asks whether to approve although some products have an accepted quantity of 0. */
  private askToApproveWithMissingProducts(): Promise<boolean> {
    // despite the word 过滤 (filter), the lines of these products stay, because they are part of the sender's document
    return ask('当前存在验收数量为0的商品,是否确认过滤后审核')
  }
  protected override async mulitiAudit(body: VoucherSaveBody, action: DocumentAction) {
    const isConfirmed = action === SAVE || (await ask('单据审核后不可编辑，确定审核此单据吗?'))
    if (isConfirmed) await submitActionAfterSavingChanges(this, action, step => this.sendForm(step, body))
  }
  protected override finishSaveOrApproval(reply: SaveReply, action: DocumentAction) {
    this.hasSavedHere = true
    return super.finishSaveOrApproval(reply, action)
  }

  // ---- lines ----

  override get canShowSearchButton() {
    return !this.readonly && this.form.state !== 'AUDIT'
  }
  override readonly searchForm = transferProductFilters
  protected override getProductLookupQuery(code: string) {
    return { code, type: this.voucherType, ...getTransferSearchParameters(this.form) }
  }

  protected override readonly getLineAmount = getAcceptedAmount
  override getColumnTexts(line: GoodsLine) {
    return super.getColumnTexts({ ...line, count: line.confirmCount })
  }
  override getLineColourClass({ confirmCount: count, purchaseCount }: GoodsLine) {
    return this.form.orderId ? compareWithOrderedQuantity({ count, purchaseCount }) : ''
  }

  control(operation: LineOperation) {
    return new AcceptedQuantityPopup(this, operation)
  }
}

/** Adds a share of the expenses to each line, in proportion to its accepted quantity. */
function distributeExpenses(lines: readonly GoodsLine[], expenses: number): GoodsLine[] {
  const totalCount = sum(lines, getAcceptedCount)
  const expensePerUnit = totalCount > 0 ? divide(expenses, totalCount) : 0

  return lines.map(line => {
    const acceptedCount = getAcceptedCount(line)
    const lineExpensePerUnit = acceptedCount > 0 ? expensePerUnit : 0
    const lineExpense = multiply(lineExpensePerUnit, acceptedCount)
    return {
      ...line,
      payPrice: lineExpensePerUnit,
      payTotalAmount: lineExpense,
      costPrice: add(lineExpensePerUnit, line.price),
      costTotalAmount: add(lineExpense, getAcceptedAmount(line)),
    }
  })
}

/** The line popup. The user enters the quantity that has arrived, and the amount is calculated. */
class AcceptedQuantityPopup extends AcceptancePopup<TransferAcceptance> {
  readonly title = '设定验收信息'

  override setInitialValues() {
    const line = this.goodMsg
    if (this.isAddingLine) Object.assign(line, { price: line.deliveryPrice || 0, confirmCount: 0 })
    line.applyTotalCount = toNumber(line.applyTotalCount) || toBaseUnits(line.applyCount, line.ratio)
  }

  getNumberFields() {
    const { branchTransferAcceptUpdateConfirmCount = true } = this.page.settingForm
    const { count, ratio, totalCount } = this.goodMsg
    // if `totalCount` is missing, its field 配送数量合计 shows the calculated quantity
    const sentBaseUnits = toNumber(totalCount) || toBaseUnits(count, ratio)
    const readOnly = { isEditable: false }
    return [
      createQuantityField('申请数量', 'applyCount', readOnly),
      createQuantityField('配送数量', 'count', readOnly),
      createQuantityField('验收数量', 'confirmCount', { isEditable: Boolean(branchTransferAcceptUpdateConfirmCount) }),
      // the fields called 合计 contain quantities in base units
      createQuantityField('要货数量合计', 'applyTotalCount', readOnly),
      createQuantityField('配送数量合计', 'totalCount', { ...readOnly, format: () => countFormat(sentBaseUnits) }),
      createQuantityField('验收数量合计', 'totalCheckCount', readOnly),
      createPriceField('配送单价', 'price', readOnly),
      createAmountField('配送金额小计'),
      createAmountField('验收金额小计', 'confirmAmount'),
    ]
  }

  protected override recalculateFields() {
    const { confirmCount, ratio } = this.goodMsg
    this.goodMsg.totalCheckCount = toBaseUnits(confirmCount, ratio)
    this.goodMsg.confirmAmount = calculateAmountForAcceptedCount(this.goodMsg, confirmCount)
  }
}
