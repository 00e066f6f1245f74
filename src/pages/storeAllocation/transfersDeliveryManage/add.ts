import { add } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import { loadWithSpinner } from '@/common/http'
import { isSameId } from '@/common/ids'
import { countFormat, money, type Numeric, toNumber } from '@/common/number-format'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  type LineWarehouse,
  type LocationWarehouse,
  SAVE,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import { acceptanceLabels, getAcceptedCount } from '@/documents/editor/acceptance-edit'
import { AgreedPrices } from '@/documents/editor/agreement'
import type { Check } from '@/documents/editor/checks'
import {
  attachmentsRow,
  batchSelectionMethodRow,
  createEmployeeRow,
  createReadOnlyRow,
  createTextHeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import type { SourceRef } from '@/documents/editor/source-documents'
import {
  showAcceptanceOrReviewResult,
  submitAcceptanceOrReview,
  submitActionAfterSavingChanges,
} from '@/documents/editor/step-after-approval'
import type { EditorEvent, SaveReply } from '@/documents/editor/voucher-protocol'
import { Batches } from '@/documents/goods/batches'
import { createPriceField, createQuantityField, type NumberField } from '@/documents/goods/line-popup'
import { askToContinueWithUnsavedChanges } from '@/forms/edit'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toastFailure } from '@/platform/overlay'
import { calculateAmount, calculateUnitPrice, exceedsStock, formatStock, getExactPrice, sum } from '@/rules/amounts'
import {
  calculateAmountForAcceptedCount,
  createStoreAndWarehouseRows,
  getAcceptedAmount,
  TransferEdit,
  TransferLinePopup,
  transferHeaderChecks,
  transferSaveChecks,
} from '../transfer-edit'
import {
  createTransferApplicationRow,
  describeExistingDelivery,
  getChangesForTransferApplication,
  type LoadedTransferApplication,
  loadTransferApplication,
} from './applications'

/** Formats the sending store's stock of a product for the screen, in the unit of the line. */
const formatSenderStock = ({ outStockCount, ratio }: GoodsLine) => formatStock(outStockCount, ratio)

/** Returns the price for a quantity and an amount. It has four decimals, or more if quantity × price would differ from the amount. */
const calculateExactPrice = (count: Numeric, amount: Numeric): Numeric =>
  getExactPrice({ count, amount, price: calculateUnitPrice(amount, count) })

/** Returns the price in the transfer application. The line's own price may have changed since, for example to the cost of its batch. */
function getPriceInTransferApplication({ applyCount, applyAmount, price }: GoodsLine): Numeric {
  const isPriceUnchanged = calculateAmount(applyCount, price) === money(applyAmount)
  return isPriceUnchanged ? price : calculateExactPrice(applyCount, applyAmount)
}

/**
 * Makes a failed check scroll the header to the row for the transfer application, because stores, warehouses and scheme come from there.
 * Only the check for the employee stays the same, because the employee has a separate row.
 */
const showTransferApplicationOnFailure = (check: Check): Check =>
  check.field === 'purchaseId' ? check : { ...check, field: 'applyVoucherNo' }

/** The editor for deliveries, in which a store sends the products that another store has applied for. */
export default class TransferDelivery extends TransferEdit {
  /** Returns the editor for reviewing a delivery if the screen was opened with `confirm=true`. */
  static findReplacementClass({ query }: Screen) {
    return query.confirm === 'true' ? DeliveryReview : undefined
  }

  readonly headerRows = [
    createTransferApplicationRow(() => !this.isTransferApplicationFixed),
    ...createStoreAndWarehouseRows(createReadOnlyRow, 'out'),
    { ...createEmployeeRow(), isShown: () => this.isEmployeeMissing },
    batchSelectionMethodRow,
    createTextHeaderRow(' 送货信息', 'deliverer'),
    createTextHeaderRow(' 配送费', 'freightAmountYuan'),
    remarkRow,
    attachmentsRow,
  ]

  override readonly headerChecks = transferHeaderChecks.map(showTransferApplicationOnFailure)
  override readonly saveChecks = transferSaveChecks.map(showTransferApplicationOnFailure)

  // ---- the other store's transfer application ----

  /** The id of the transfer application, if the user opened this editor from the list of transfer applications. */
  override readonly initialSourceDocumentId = this.screen.query.applyVoucherId
  /** Whether the user can't choose another transfer application, because they opened this editor from the list of transfer applications. */
  protected get isTransferApplicationFixed(): boolean {
    return Boolean(this.initialSourceDocumentId) && isSameId(this.form.applyVoucherId, this.initialSourceDocumentId)
  }

  override readonly sourceFields = ['applyVoucherId', 'applyVoucherNo'] as const
  override get sourceDocumentIds() {
    const { applyVoucherId } = this.form
    return applyVoucherId ? [applyVoucherId] : []
  }
  /** Products from the transfer application keep the price that was agreed there. */
  override readonly agreedPrices = new AgreedPrices(
    line => toNumber(line.applyAmount) > 0 && { price: getPriceInTransferApplication(line) },
  )

  /** Until the delivery has a number, its draft is listed under the number of its transfer application. */
  override get draftName() {
    return super.draftName || this.form.applyVoucherNo
  }

  /**
   * Loads the delivery. If the user opened this editor from the list of transfer applications, an empty delivery is filled in, or replaced
   * by the one that the application already has.
   */
  override async init(event?: EditorEvent): Promise<boolean> {
    const isLoaded = await super.init(event)
    if (!isLoaded) return false

    const { initialSourceDocumentId: id } = this
    const hasContent = this.selectId || this.form.applyVoucherId || this.hasDraftToRestore
    if (!id || hasContent) return true

    const application = await this.loadApplication({ id, no: this.screen.query.applyVoucherNo ?? '' })
    // if loading has failed, the user can still choose a transfer application in the header
    return application ? this.fillInOrOpenDelivery(application) : true
  }
  /** Loads a transfer application. Returns undefined if that fails, or if the user closes the screen in the meantime. */
  private async loadApplication(applicationRef: SourceRef): Promise<LoadedTransferApplication | undefined> {
    const application = await loadWithSpinner('加载中', () => loadTransferApplication(applicationRef))
    return this.isScreenClosed ? undefined : application
  }
  /** Fills in the new delivery, or opens the one that the transfer application already has. Returns whether that has succeeded. */
  private async fillInOrOpenDelivery(application: LoadedTransferApplication): Promise<boolean> {
    const existingDeliveryMessage = describeExistingDelivery(application)
    if (!existingDeliveryMessage) return this.apply(getChangesForTransferApplication(application))

    toastFailure(existingDeliveryMessage, 3000)
    this.selectId = String(application.header.deliverVoucherId)
    return super.init('opened')
  }

  /** Before the first save, stops if the transfer application already has a delivery, unless the user agrees to update that one. */
  protected override async confirmSaveOrApproval({ voucher }: VoucherSaveBody) {
    const { applyVoucherId: id, applyVoucherNo } = this.form
    const isFirstSave = !this.selectId
    if (!isFirstSave || !id) return true

    const application = await this.loadApplication({ id, no: applyVoucherNo ?? '' })
    if (!application) return false
    const existingDeliveryMessage = describeExistingDelivery(application)
    if (!existingDeliveryMessage) return true

    const shouldUpdateDelivery = await this.askToUpdateIfOwnDelivery(existingDeliveryMessage)
    if (shouldUpdateDelivery) this.updateInsteadOfCreating(application.header, voucher)
    return shouldUpdateDelivery
  }
  /** Asks whether to update the existing delivery. If it can't be the user's own, only shows the message, and returns false. */
  private async askToUpdateIfOwnDelivery(existingDeliveryMessage: string): Promise<boolean> {
    // if the response to an earlier save was lost, the user may have created the delivery
    const mayBeOwnDelivery = this.isCreationUnconfirmed
    if (mayBeOwnDelivery) return askToContinueWithUnsavedChanges(existingDeliveryMessage)
    toastFailure(existingDeliveryMessage, 3000)
    return false
  }
  /** Gives the existing delivery's id and number to the editor, and to the `voucher` that is about to be sent. */
  private updateInsteadOfCreating(
    { deliverVoucherId: id, deliverVoucherNo: no }: VoucherHeader,
    voucher: VoucherHeader,
  ) {
    this.markAsCreated({ id, no })
    Object.assign(voucher, { id, no })
  }

  // ---- products ----

  override readonly hasFixedLines = true
  override readonly batches = new Batches(this, {
    chosenMethodField: 'outBatchOut',
    stockLimit: { popupError: '调拨数量不能大于批次库存数量', saveError: '调拨数量不能大于批次库存量' },
  })

  /** Returns the sending store's warehouse, because the products are taken from there. */
  override getWarehouse(): LineWarehouse {
    const { outMerchantId, outWarehouseId, outLocationManage, hasBatch, warehouseBatchOutWay } = this.form
    return {
      // the line fields are called `outLocationId` and so on
      fieldPrefix: 'out',
      merchantId: outMerchantId,
      warehouseId: outWarehouseId,
      locationManage: outLocationManage,
      hasBatch,
      warehouseBatchOutWay,
    }
  }
  protected override getLocationWarehouses(): LocationWarehouse[] {
    return [{ label: '配送库位', ...this.getWarehouse(), fieldPrefix: 'out' }]
  }

  /** Lets the user delete any line. A product that is out of stock has no batch to choose, so its line would prevent the save. */
  override canDeleteLine() {
    return true
  }
  protected override validateLine(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? '申请数量不能为0!' : super.validateLine(line)
  }
  protected override findSaveError(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? `商品[${line.name}],调拨数量不能小于0` : super.findSaveError(line)
  }

  /** Highlights a line that exceeds the store's stock. The line can still be saved, because the recorded stock isn't always right. */
  override getLineColourClass({ count, ratio, outStockCount }: GoodsLine) {
    return this.form.state !== 'AUDIT' && exceedsStock(count, ratio, outStockCount) ? 'differs' : ''
  }
  protected getHighlightReason(line: GoodsLine): string {
    return `库存${formatSenderStock(line)}`
  }
  override getProductDetails(line: GoodsLine) {
    const ids = super.getProductDetails(line)
    return this.getLineColourClass(line) ? [this.getHighlightReason(line), ...ids] : ids
  }

  control(operation: LineOperation): TransferLinePopup {
    return new DeliveryLinePopup(this, operation)
  }
}

/** What the other store has applied for. */
const appliedFields = [
  createQuantityField('申请数量', 'applyCount', { isEditable: false }),
  createPriceField('申请金额', 'applyAmount', { isEditable: false }),
]

class DeliveryLinePopup extends TransferLinePopup<TransferDelivery> {
  readonly quantityLabelPrefix = '调拨'
  protected readonly canTypeAmount = true

  /** The numbers from the other store, which are shown above those that the user enters. */
  protected readonly fieldsFromOtherStore: readonly NumberField[] = appliedFields
  override getNumberFields() {
    return [...this.fieldsFromOtherStore, ...super.getNumberFields()]
  }
  override getLineTexts() {
    return [{ label: '库存数量', text: formatSenderStock(this.goodMsg) }, ...super.getLineTexts()]
  }
}

/**
 * The editor for reviewing a delivery after the other store has accepted quantities that differ from the sent ones. The sender corrects the
 * delivery, which is already approved, and completes it.
 */
class DeliveryReview extends TransferDelivery {
  override readonly draftAddress = `${this.screen.path}?confirm=true`
  override readonly approvalPermission = 'check'
  override readonly shouldReturnToHeader = true
  override readonly saveAndApproveLabels = ['保存', '复审'] as const
  override readonly hasKeypadSearch = false
  /** Products that have changed in the catalogue are only reported to the user, because the other store already has them. */
  override readonly changedProductsPolicy = 'showOnly'
  override get stateLabel() {
    return acceptanceLabels[this.form.confirmState ?? ''] ?? super.stateLabel
  }
  protected override isClosed({ confirmState }: TransferDelivery['form']) {
    return confirmState !== 'RECHECK'
  }
  protected override get isTransferApplicationFixed() {
    return true
  }
  protected override get canApprove() {
    return true
  }

  // ---- lines ----

  /** The stock of a batch doesn't limit the quantity, because the products have already left the batch. */
  override readonly batches = new Batches(this, { chosenMethodField: 'outBatchOut' })

  /** Highlights the lines that the sender has to check: those whose accepted quantity differs from the sent one. */
  override getLineColourClass({ count, confirmCount }: GoodsLine) {
    return !this.readonly && toNumber(count) !== toNumber(confirmCount) ? 'differs' : ''
  }
  protected override getHighlightReason({ confirmCount }: GoodsLine) {
    return `验收${countFormat(confirmCount)}`
  }

  override canDeleteLine() {
    return false
  }
  /** Allows a sent quantity of 0 if the product hasn't arrived, because it may never have been sent. */
  protected override validateLine(line: GoodsLine) {
    return getAcceptedCount(line) > 0 ? super.validateLine(line) : undefined
  }
  /** A line with a quantity of 0 needs no location, because nothing was taken from the stock. */
  override getWarehousesRequiringLocation(line?: GoodsLine) {
    return line && this.hasZeroQuantity(line) ? [] : super.getWarehousesRequiringLocation(line)
  }
  /** Only checks the stock if more has arrived than was sent, because the sent quantity has already left the stock. */
  protected override findSaveError({ name, count, confirmCount, ratio, outStockCount }: GoodsLine) {
    const hasMoreArrived = toNumber(confirmCount) > toNumber(count)
    const isInvalid = hasMoreArrived && exceedsStock(confirmCount, ratio, outStockCount)
    return isInvalid ? `商品[${name}],验收数量不能大于库存数量` : undefined
  }

  override control(operation: LineOperation) {
    return new ReviewLinePopup(this, operation)
  }

  // ---- saving and completing the review ----

  protected override getLinesToSend() {
    return this.tableData.map(line => ({ ...line, confirmAmount: getAcceptedAmount(line) }))
  }
  /** Returns additional header fields to send with a save. */
  protected override getExtraHeaderFields() {
    const { state, orderTime } = this.form
    return {
      state,
      orderTime: new DateHelper(orderTime).format('YYYY-MM-DD 00:00:00'),
      // only documents between a distribution centre and its stores use this field
      applyVouchers: [],
      confirmAmount: sum(this.tableData, getAcceptedAmount),
    }
  }
  protected override async mulitiAudit(body: VoucherSaveBody, action: DocumentAction) {
    const isConfirmed = await ask(action === APPROVE ? '是否确认复审？' : '是否确认保存？')
    if (isConfirmed) await submitActionAfterSavingChanges(this, action, step => this.sendForm(step, body))
  }
  protected override sendSaveOrApprovalRequest(action: DocumentAction, body: VoucherSaveBody) {
    const addresses = { [SAVE]: `${this.selectId}/reAuditSave`, [APPROVE]: `${this.selectId}/reAudit` }
    return submitAcceptanceOrReview(this, addresses, action, body)
  }
  /** Only the response to the final approval must contain the delivery. The response to a save never does. */
  protected override isSaveConfirmedByServer({ content }: SaveReply, action: DocumentAction) {
    return action === SAVE || Boolean(content?.voucher)
  }
  protected override async finishSaveOrApproval(reply: SaveReply, action: DocumentAction) {
    showAcceptanceOrReviewResult(this, reply, action)
    return true
  }
}

class ReviewLinePopup extends DeliveryLinePopup {
  protected override readonly fieldsFromOtherStore = [
    ...appliedFields,
    createQuantityField('验收数量', 'confirmCount', { isEditable: false }),
  ]

  /** Also updates the costs of the other store, because they depend on the corrected price. */
  override correctInconsistentValues() {
    super.correctInconsistentValues()
    const line = this.goodMsg
    line.confirmAmount = calculateAmountForAcceptedCount(line, line.confirmCount)
    line.costPrice = add(line.payPrice, line.price)
    line.costTotalAmount = add(line.payTotalAmount, line.confirmAmount)
  }
}
