import { multiply } from '@/common/calculate'
import { loadContentOrShowError, treatContentAsSuccess } from '@/common/http'
import { countFormat, formatAmount, priceFormat, toNumber } from '@/common/number-format'
import { pickFields } from '@/common/values'
import {
  type DocumentAction,
  type DocumentRow,
  type GoodsLine,
  getEnumKey,
  type LineOperation,
  SAVE,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { type DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  attachmentsRow,
  createDateHeaderRow,
  createEmployeeRow,
  disablePickersAfterFirstSave,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import {
  createSourceDocumentsRow,
  loadTextsOfUsedSources,
  type SourceRef,
  stringifySourceDocuments,
} from '@/documents/editor/source-documents'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { askToContinueWithUnsavedChanges } from '@/forms/edit'
import { roundPrice } from '@/rules/amounts'
import { isWeighed } from '@/rules/weights'
import { getDefaultQuantityPerContainer } from '../container-popup'
import { AcceptedLinePopup, getPricePaidPerContainer } from './controlGood'
import { choosePurchaseTasks, parsePurchaseTasks } from './tasks'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The purchase tasks whose products are accepted, as the server sends them: a JSON list of their ids and document numbers. */
    purchaseTaskVouchers?: string
    /** The same tasks, in the format that the server expects when the document is saved. */
    taskVouchers?: readonly { taskVoucherId?: string; taskVoucherNo?: string }[]
  }
}

const hasAcceptedQuantity = ({ confirmUnitCount }: GoodsLine): boolean => toNumber(confirmUnitCount) > 0

/**
 * Returns how much one container holds. This is always 1 if a product isn't weighed and is bought by its own unit. In older tasks, the
 * `purchaseRatio` of such a product is something else: the number of base units, such as the bottles in a box.
 */
const getQuantityPerContainer = (line: GoodsLine) =>
  !isWeighed(line) && line.purchaseUnit === line.unit ? 1 : line.purchaseRatio

/** Returns the price of one container: what was paid or, if that is unknown, the expected price of what the container holds. */
function getContainerPrice(line: GoodsLine): number {
  const paidPrice = toNumber(getPricePaidPerContainer(line))
  if (paidPrice) return paidPrice

  const quantityPerContainer = toNumber(getQuantityPerContainer(line)) || getDefaultQuantityPerContainer(line)
  return multiply(line.price, quantityPerContainer)
}

/** Creates a line whose accepted values are prefilled with what the buyer has entered. The user only has to enter the accepted quantity. */
const createAcceptanceLine = (line: GoodsLine): GoodsLine => ({
  ...line,
  confirmGrossWeight: line.grossWeight,
  confirmTareWeight: line.tareWeight,
  confirmPurchaseRatio: getQuantityPerContainer(line),
  confirmUnitPrice: toNumber(roundPrice(getContainerPrice(line))),
})

/** Loads the products that were bought in the chosen tasks. */
function loadBoughtLines(tasks: readonly SourceRef[], orgId?: string): Promise<GoodsLine[] | undefined> {
  const path = 'voucher/purchaseTaskVouchers/getPurchaseTaskVoucherSummaryDetail'
  const query = { orgId, voucherIds: tasks.map(({ id }) => id).join(',') }
  return loadContentOrShowError<GoodsLine[]>(path, query, { successRule: treatContentAsSuccess })
}

const organisationAndWarehouseFields = [
  'merchantId',
  'merchantName',
  'warehouseId',
  'warehouseName',
  'locationManage',
] as const

const tasksRow = createSourceDocumentsRow({
  label: '采购任务单',
  field: 'purchaseTaskVouchers',
  getSources: ({ purchaseTaskVouchers }) => parsePurchaseTasks(purchaseTaskVouchers),
  isEnabled: page => !page.selectId,
  chooseSourceDocuments: ({ form }) => choosePurchaseTasks(form, parsePurchaseTasks(form.purchaseTaskVouchers)),
  /** Returns the products of the chosen tasks. They replace the document's lines, once the user has confirmed `question`. */
  async loadContentFromSourceDocuments(tasks, { tableData }): Promise<DocumentChange | undefined> {
    // all tasks have the same organisation and warehouse
    const [firstTask] = tasks
    const [lines, loadedWarehouse] = await Promise.all([
      loadBoughtLines(tasks, firstTask.merchantId),
      loadWarehouse(firstTask),
    ])
    const hasLoadingFailed = !Array.isArray(lines)
    if (hasLoadingFailed) return undefined

    const hasLinesToLose = tableData.some(hasAcceptedQuantity)
    return {
      question: hasLinesToLose && '切换采购任务单会清空单据明细，是否确认切换？',
      header: {
        ...pickFields(firstTask, organisationAndWarehouseFields),
        // The warehouse may have changed since the task was created. If it can't be loaded, the task's values stay.
        ...loadedWarehouse,
        purchaseTaskVouchers: stringifySourceDocuments(tasks),
      },
      lines: lines.map(createAcceptanceLine),
    }
  },
})

/** The editor in which a warehouse accepts the products that buyers have bought in purchase tasks. */
export default class PurchaseAcceptance extends DocumentEditMixin {
  override readonly sourceFields = ['purchaseTaskVouchers', 'orderId', 'orderNo'] as const

  readonly headerRows: readonly HeaderRow[] = [
    tasksRow,
    ...disablePickersAfterFirstSave([
      createOrganisationRow('采购机构'),
      createWarehouseRow('采购仓库', { whenToDeleteLines: 'ifDynamicOrSourced' }),
    ]),
    createDateHeaderRow('采购日期'),
    createEmployeeRow(),
    remarkRow,
    attachmentsRow,
  ]
  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择采购机构'),
    requireField('warehouseId', '请选择采购仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks = []

  protected override initFormTable() {
    // the server can send "[]", which would count as chosen tasks because the string isn't empty
    if (parsePurchaseTasks(this.form.purchaseTaskVouchers).length === 0) this.form.purchaseTaskVouchers = ''
  }

  /** Adds the chosen purchase tasks, which the server expects twice: as a list and as a JSON string. */
  protected override getExtraHeaderFields(): Partial<VoucherHeader> {
    // the server's name for this app
    const platform = 'XCX'
    const tasks = parsePurchaseTasks(this.form.purchaseTaskVouchers)
    if (tasks.length === 0) return { platform }

    const taskVouchers = tasks.map(({ id, no }) => ({ taskVoucherId: id, taskVoucherNo: no }))
    return { platform, taskVouchers, orderInfos: stringifySourceDocuments(tasks) }
  }

  /** Asks before an approval if some products were bought but not accepted: it closes the tasks, so they can't be accepted later. */
  protected override async confirmSaveOrApproval({ details }: VoucherSaveBody, action: DocumentAction) {
    if (action === SAVE) return true
    const linesNotAccepted = details.filter(line => toNumber(line.purchaseCount) > 0 && !hasAcceptedQuantity(line))
    return this.askToKeepZeroLines(linesNotAccepted, '验收')
  }

  protected override async askAboutPossibleDuplicate() {
    const isFirstSave = !this.selectId
    if (isFirstSave) {
      const canContinue = await this.askAboutAcceptedTasks()
      if (!canContinue) return false
    }
    return super.askAboutPossibleDuplicate()
  }
  /**
   * Returns whether to continue. Asks the user if a colleague has already accepted the same purchase tasks. Otherwise, they would only find
   * out at the approval, after counting everything.
   */
  private async askAboutAcceptedTasks(): Promise<boolean> {
    const tasks = parsePurchaseTasks(this.form.purchaseTaskVouchers)
    const getTextIfAccepted = ({ handleState }: Partial<DocumentRow>) =>
      getEnumKey(handleState) === 'STORE_IN' ? '已验收' : undefined
    const acceptedTaskTexts = await loadTextsOfUsedSources(tasks, 'SL_PURCHASE_TASK', getTextIfAccepted)

    const hasLoadingFailed = !acceptedTaskTexts
    if (this.isScreenClosed || hasLoadingFailed) return false
    if (acceptedTaskTexts.length === 0) return true
    return askToContinueWithUnsavedChanges(`采购任务单${acceptedTaskTexts.join('、')}`)
  }

  // ---- lines ----

  /** Only products from the purchase tasks can be accepted. */
  override get isLookupLimitedToLines() {
    return true
  }
  override canDeleteLine({ purchaseCount }: GoodsLine) {
    return toNumber(purchaseCount) <= 0 || !this.form.purchaseTaskVouchers
  }
  control(operation: LineOperation) {
    return new AcceptedLinePopup(this, operation)
  }

  override readonly showsProductionDate = true
  override getUnitText({ purchaseUnit = '' }: GoodsLine) {
    return purchaseUnit
  }
  /** Returns the quantity, price and amount that were accepted. */
  override getColumnTexts({ confirmUnitCount, confirmUnitPrice, confirmAmount }: GoodsLine) {
    const kind = this.priceKind()
    return {
      left: `验收:${countFormat(confirmUnitCount)}`,
      middle: priceFormat(confirmUnitPrice, kind),
      right: formatAmount(confirmAmount, kind),
    }
  }
  /** Returns the quantity, price and amount that the buyer has entered. */
  override getExtraColumnTexts({ count, purchaseUnit, price, amount }: GoodsLine) {
    const kind = this.priceKind()
    return [
      {
        left: `采购:${countFormat(count)} ${purchaseUnit || ''}`,
        middle: priceFormat(price, kind),
        right: formatAmount(amount, kind),
      },
    ]
  }
  override getLineColourClass(line: GoodsLine) {
    return hasAcceptedQuantity(line) ? '' : 'missing'
  }

  protected override readonly getLineQuantity = ({ confirmUnitCount }: GoodsLine) => toNumber(confirmUnitCount)
  protected override readonly getLineAmount = ({ confirmAmount }: GoodsLine) => toNumber(confirmAmount)
  override readonly totalLabels = ['验收数量', '验收金额'] as const
}
