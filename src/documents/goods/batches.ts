import { loadWithSpinner } from '@/common/http'
import { formatTwoToFourDecimals, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, LineWarehouse, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { openDialog } from '@/platform/dialogs'
import { calculateAmount, formatIfKnown, hasPaidOrFreeItems, isMissing } from '@/rules/amounts'
import {
  type BatchMethodField,
  type batchFields,
  batchMethods,
  exceedsStockOfBatch,
  getBatchCost,
  getBatchFieldName,
  getBatchSelectionMethod,
  getPriceSource,
  isPriceFromBatch,
  PRICE_NOT_FROM_BATCH,
  removeBatch,
  setBatch,
} from '@/rules/batches'
import { SelectBatch } from '@/select-model'
import type { LabelledText, LineText } from './line-popup'
import { loadWarehouse } from './warehouses'

/** What `Batches` needs from a document, or from another screen with products from a warehouse. */
interface BatchOwner {
  readonly form: VoucherHeader
  readonly settingForm: VoucherSettings
  /** Returns the warehouse that contains a line's batch, or the document's warehouse if there is no `line`. */
  getWarehouse(line?: GoodsLine): LineWarehouse
  /** Returns the price that a new line for the product would get. Missing in documents without prices. */
  calculateInitialPrice?(line: GoodsLine): Numeric
}

interface BatchOptions {
  /** The header field for the batch selection method that the user has chosen for this document. See `Batches` for the methods. */
  chosenMethodField?: BatchMethodField
  /** The header field for the batch selection method that applies to the document. It is sent when saving. */
  savedMethodField?: 'batchOutWay' | 'centreBatchOutWay'
  /** The header field for the batch selection method that is set for the warehouse. */
  warehouseMethodField?: 'warehouseBatchOutWay' | 'centreWarehouseBatchOutWay'
  /** The validation errors for a line that takes more than its batch contains. Without them, the quantity has no limit, as in returns. */
  stockLimit?: {
    popupError: string
    saveError: string
    /** Whether a save checks only products with a shelf life. The popup always checks all. */
    isOnlyForPerishable?: boolean
  }
  /** Whether a line keeps its price when the user chooses a batch. If not, the batch's cost becomes the price. */
  shouldKeepPrice?: boolean
}

/** The batch selection method with which the user chooses the batch of each line. */
const USER_PICKS_BATCHES = 'BO'
/** The batch selection method that stands for the one set for the warehouse. */
const FOLLOW_WAREHOUSE = 'CK'

/**
 * Maps lines without a batch to the original lines. If a change of the batch selection method has removed the batches, and the user changes
 * the method back, the original lines are restored.
 */
const originalsOfLinesWithoutBatch = new WeakMap<GoodsLine, GoodsLine>()

/**
 * Handles the batches of a document's lines. A batch is a part of a product's stock with its own cost and production date.
 *
 * The batch selection method decides who chooses the batch of a line:
 * - `USER_PICKS_BATCHES`: The user does.
 * - `FOLLOW_WAREHOUSE`: The method set for the warehouse applies.
 * - Any other method, such as "XJXC" (first in, first out): The server does.
 */
export class Batches {
  /** Whether a line must have a batch if the user can choose one. If false, the batch selection method isn't sent when saving. */
  protected readonly isBatchRequired: boolean = true

  private readonly chosenMethodField: BatchMethodField
  private readonly savedMethodField: NonNullable<BatchOptions['savedMethodField']>
  private readonly warehouseMethodField: NonNullable<BatchOptions['warehouseMethodField']>

  constructor(
    protected readonly owner: BatchOwner,
    private readonly options: BatchOptions = {},
  ) {
    this.chosenMethodField = options.chosenMethodField ?? 'batchOut'
    this.savedMethodField = options.savedMethodField ?? 'batchOutWay'
    this.warehouseMethodField = options.warehouseMethodField ?? 'warehouseBatchOutWay'
  }

  /** The batch selection method from the settings or, if these leave it open, from the document. */
  private get configuredBatchSelectionMethod(): string {
    return getBatchSelectionMethod(this.owner.settingForm.settingBatchOut, this.owner.form[this.chosenMethodField])
  }
  /** Returns the batch selection method that applies to a line: for `FOLLOW_WAREHOUSE`, the one set for its warehouse. */
  private getApplicableBatchSelectionMethod(line?: GoodsLine, choice = this.configuredBatchSelectionMethod): string {
    if (choice !== FOLLOW_WAREHOUSE) return choice
    return this.owner.getWarehouse(line).warehouseBatchOutWay ?? ''
  }

  /** Whether the user, rather than the server, chooses a line's batch. If there is no `line`, the document's warehouse decides. */
  canUserChooseBatch(line?: GoodsLine, choice?: string): boolean {
    if (!this.owner.getWarehouse(line).hasBatch) return false
    return this.getApplicableBatchSelectionMethod(line, choice) === USER_PICKS_BATCHES
  }

  /**
   * Returns header fields that the server hasn't sent: the method set for the warehouse, or the one chosen for the document. They are
   * inferred from the saved method, which is the one that applied when the document was saved.
   */
  inferMissingBatchSelectionFields(): Partial<VoucherHeader> {
    const hasWarehouseMethod = Boolean(this.owner.form[this.warehouseMethodField])
    return hasWarehouseMethod ? this.inferChosenMethodFields() : this.inferWarehouseMethodField()
  }
  /** If the document follows its warehouse, the saved method is the warehouse's. */
  private inferWarehouseMethodField(): Partial<VoucherHeader> {
    const { form } = this.owner
    const chosenMethod = form[this.chosenMethodField] || this.configuredBatchSelectionMethod
    if (chosenMethod !== FOLLOW_WAREHOUSE) return {}
    return { [this.warehouseMethodField]: form[this.savedMethodField] }
  }
  /** If users have picked the batches, but the warehouse has another method, `USER_PICKS_BATCHES` was chosen for the document. */
  private inferChosenMethodFields(): Partial<VoucherHeader> {
    const { form } = this.owner
    const chosenMethod = form[this.chosenMethodField]
    const savedMethod = form[this.savedMethodField]
    const warehouseMethod = form[this.warehouseMethodField]

    const isWarehouseOverruled = savedMethod === USER_PICKS_BATCHES && warehouseMethod !== USER_PICKS_BATCHES
    return !chosenMethod && isWarehouseOverruled ? this.getBatchSelectionFields(USER_PICKS_BATCHES) : {}
  }

  // ---- in the header ----

  get batchSelectionMethodName(): string | undefined {
    return batchMethods.find(({ value }) => value === this.configuredBatchSelectionMethod)?.text
  }
  /** Returns the header fields for a batch selection method: its key and its name. */
  getBatchSelectionFields(choice = this.configuredBatchSelectionMethod): Partial<VoucherHeader> {
    const { chosenMethodField } = this
    return {
      [chosenMethodField]: choice,
      [`${chosenMethodField}Text`]: batchMethods.find(({ value }) => value === choice)?.text ?? '',
    }
  }
  /**
   * Returns the header fields for a new batch selection method, and all lines if the method changes any of them. Returns undefined if the
   * request for the warehouse's method fails.
   */
  async createBatchSelectionMethodChange(newMethod: string, lines: readonly GoodsLine[]) {
    // `FOLLOW_WAREHOUSE` stands for the method set for the warehouse, which may not be loaded yet
    const isMethodReady = await this.loadMissingBatchSelectionMethod(newMethod)
    if (!isMethodReady) return undefined

    const header = this.getBatchSelectionFields(newMethod)
    const newLines = lines.map(line => this.removeOrRestoreBatch(line, newMethod))
    const hasChangedLines = newLines.some((line, index) => line !== lines[index])
    return hasChangedLines ? { header, lines: newLines } : { header }
  }
  /** Removes the line's batch if the server chooses the batches from now on. Restores it if the user can choose them again. */
  private removeOrRestoreBatch(line: GoodsLine, newMethod: string): GoodsLine {
    if (this.canUserChooseBatch(line, newMethod)) {
      // an earlier change of the method may have removed the batch
      return originalsOfLinesWithoutBatch.get(line) ?? line
    }
    if (!this.hasBatch(line)) return line

    // the server would still use the user's batch, but the user can no longer see it
    const lineWithoutBatch = removeBatch(line, this.owner.getWarehouse(line).fieldPrefix)
    const newLine = this.restorePriceAfterBatchRemoval(lineWithoutBatch, line)
    originalsOfLinesWithoutBatch.set(newLine, line)
    return newLine
  }
  /** If a line has lost its batch, and its price was the batch's cost, returns the line with its earlier price. */
  restorePriceAfterBatchRemoval(newLine: GoodsLine, oldLine: GoodsLine): GoodsLine {
    if (this.hasBatch(newLine)) return newLine
    const price = this.findPriceBeforeBatch(oldLine, newLine)
    if (price === undefined || price === newLine.price) return newLine
    return { ...newLine, price, amount: calculateAmount(newLine.count, price) }
  }
  /** If the line's price is the cost of its batch, returns the price from before the batch was chosen. Undefined if there was none. */
  private findPriceBeforeBatch(line: GoodsLine, lineWithoutBatch: GoodsLine): Numeric {
    if (!this.hasBatchPrice(line)) return undefined
    // lines from the server don't contain `ownPrice`, so they get the price of a new line
    const price = line.ownPrice ?? this.owner.calculateInitialPrice?.(lineWithoutBatch)
    return toNumber(price) === 0 ? undefined : price
  }

  /** Whether the line has a batch, and its price is the cost of that batch. */
  private hasBatchPrice(line: GoodsLine): boolean {
    if (!this.hasBatch(line) || this.options.shouldKeepPrice) return false

    const priceSource = getPriceSource(line)
    if (priceSource !== 'unknown') return priceSource === 'batch'
    return isPriceFromBatch(line, this.owner.getWarehouse(line).fieldPrefix)
  }
  /** Returns the cost of the line's batch if it is the line's price, otherwise undefined. */
  findBatchPrice(line: GoodsLine): Numeric {
    return this.hasBatchPrice(line) ? getBatchCost(line, this.owner.getWarehouse(line).fieldPrefix) : undefined
  }

  /**
   * Loads the method set for the warehouse into the document's header, if `method` requires it and it is missing. Returns false if the
   * request fails or is cancelled.
   */
  async loadMissingBatchSelectionMethod(method = this.configuredBatchSelectionMethod): Promise<boolean> {
    const mustLoad = method === FOLLOW_WAREHOUSE && this.isWarehouseMethodMissing
    if (!mustLoad) return true

    const { form } = this.owner
    const warehouse = await loadWithSpinner('加载中', () => this.loadDocumentWarehouse())
    if (!warehouse) return false
    form[this.warehouseMethodField] = warehouse.warehouseBatchOutWay
    return true
  }
  private loadDocumentWarehouse() {
    const { merchantId = this.owner.form.merchantId, ...warehouse } = this.owner.getWarehouse()
    // the missing method can be an empty text, which `loadWarehouse` would take for a known method
    return loadWarehouse({ ...warehouse, merchantId, warehouseBatchOutWay: undefined })
  }
  /** Whether the method set for the warehouse is unknown. False if the warehouse has no batches, and needs no method. */
  private get isWarehouseMethodMissing(): boolean {
    const { hasBatch, warehouseBatchOutWay } = this.owner.getWarehouse()
    return Boolean(hasBatch) && isMissing(warehouseBatchOutWay)
  }
  getBatchSelectionForSave(): Partial<VoucherHeader> {
    if (!this.isBatchRequired || !this.owner.settingForm.settingBatchOut) return {}
    return { ...this.getBatchSelectionFields(), [this.savedMethodField]: this.getApplicableBatchSelectionMethod() }
  }

  // ---- on a line ----

  protected getBatchValue(line: GoodsLine, field: (typeof batchFields)[number]): unknown {
    return line[getBatchFieldName(this.owner.getWarehouse(line).fieldPrefix, field)]
  }
  private hasBatch(line: GoodsLine): boolean {
    return Boolean(this.getBatchValue(line, 'batchNo'))
  }
  private exceedsBatchStock(line: GoodsLine): boolean {
    return exceedsStockOfBatch(line, this.owner.getWarehouse(line).fieldPrefix)
  }

  /** Whether the card of a line shows its batch. */
  isBatchShown(line?: GoodsLine): boolean {
    return this.canUserChooseBatch(line)
  }
  getBatchNotes(line: GoodsLine): LabelledText[] {
    return [
      { label: '批次', text: String(this.getBatchValue(line, 'batchNo') || '--') },
      { label: '库存', text: formatIfKnown(this.getBatchValue(line, 'batchStockCount'), formatTwoToFourDecimals) },
    ]
  }

  isMissingBatch(line: GoodsLine): boolean {
    return this.isBatchRequired && this.canUserChooseBatch(line) && !this.hasBatch(line)
  }

  /** If the line has no batch, or takes more than the batch contains, returns the message that is shown when the user saves. */
  findSaveError(line: GoodsLine): string | undefined {
    if (!this.isBatchRequired || !this.canUserChooseBatch(line)) return undefined
    if (this.isMissingBatch(line)) return `商品[${line.name}],未选择批次号`

    const { stockLimit } = this.options
    if (!stockLimit || !this.exceedsBatchStock(line)) return undefined
    const isPerishable = toNumber(line.qualityPeriod) > 0
    if (stockLimit.isOnlyForPerishable && !isPerishable) return undefined
    return `商品[${line.name}],${stockLimit.saveError}`
  }

  // ---- in a line's popup ----

  /** If the line has no batch, or takes more than the batch contains, returns the message that the popup shows. */
  findBatchErrorInPopup(line: GoodsLine): string | undefined {
    if (!this.isBatchRequired || !this.canUserChooseBatch(line)) return undefined
    // a line without a quantity needs no batch: the product may be out of stock
    if (!hasPaidOrFreeItems(line)) return undefined

    if (this.isMissingBatch(line)) return '请选择批次号'
    // without a `stockLimit`, as in returns, the quantity can exceed the batch's stock
    return this.exceedsBatchStock(line) ? this.options.stockLimit?.popupError : undefined
  }

  /** Returns the popup's fields for the batch: its stock, and its number, with which the user can choose another batch. */
  createBatchFields(line: GoodsLine, onPriceChange: () => void): LineText[] {
    if (!this.canUserChooseBatch(line)) return []
    return [
      { label: '批次库存', text: formatIfKnown(this.getBatchValue(line, 'batchStockCount'), formatTwoToFourDecimals) },
      {
        label: '批次号',
        text: String(this.getBatchValue(line, 'batchNo') ?? ''),
        placeholder: '点击选择批次',
        must: this.isBatchRequired,
        openPicker: () => this.chooseBatchAndUpdatePrice(line, onPriceChange),
      },
    ]
  }

  /** Lets the user choose a batch, whose cost becomes the line's price. If the batch has no cost, the line gets its earlier price back. */
  private async chooseBatchAndUpdatePrice(line: GoodsLine, onPriceChange: () => void): Promise<void> {
    const { fieldPrefix } = this.owner.getWarehouse(line)
    const earlierPrice = this.findPriceBeforeBatch(line, removeBatch(line, fieldPrefix)) ?? line.price
    const isBatchChosen = await this.chooseBatch(line)
    if (!isBatchChosen || this.options.shouldKeepPrice) return

    const batchCost = getBatchCost(line, fieldPrefix)
    const newPrice = batchCost ?? earlierPrice
    // a batch's cost replaces an amount that the user has typed, even if the price stays the same
    const mustRecalculate = batchCost !== undefined || newPrice !== line.price
    if (mustRecalculate) {
      line.price = newPrice
      onPriceChange()
    }

    // `onPriceChange` has marked the price as typed by the user, so set its real source last
    line.ownPrice = batchCost === undefined ? PRICE_NOT_FROM_BATCH : (earlierPrice ?? undefined)
  }

  /** Lets the user choose a batch, and puts it into the line. Returns false if they cancel. */
  private async chooseBatch(line: GoodsLine): Promise<boolean> {
    const { merchantId = this.owner.form.merchantId, warehouseId, fieldPrefix } = this.owner.getWarehouse(line)
    // the server expects the line's `goodsItemId` here, although it calls the parameter `goodsId`
    const row = await openDialog(SelectBatch, { goodsId: line.goodsItemId, merchantId, warehouseId })
    if (!row) return false

    setBatch(line, fieldPrefix, {
      batchId: row.id,
      batchNo: row.batchNo,
      batchStockCount: row.count,
      batchStockCost: row.price,
      batchVoucherId: row.voucherId,
      batchVoucherNo: row.voucherNo,
      batchVoucherType: row.voucherType,
    })
    line.productTime = row.productTime
    return true
  }
}
