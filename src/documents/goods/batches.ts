import { loadWithSpinner } from '@/common/http'
import { formatTwoToFourDecimals, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, LineWarehouse, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { openDialog } from '@/platform/dialogs'
import { calculateAmount, formatIfKnown, hasPaidOrFreeItems, isMissing } from '@/rules/amounts'
import {
  type BatchMethodField,
  batchFields,
  batchMethods,
  exceedsStockOfBatch,
  getBatchCost,
  getBatchFieldName,
  getBatchSelectionMethod,
  isPriceFromBatch,
  PRICE_NOT_FROM_BATCH,
  removeBatch,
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
const linesBeforeBatchRemoval = new WeakMap<GoodsLine, GoodsLine>()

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
   * Returns the header fields for a batch selection method that the server hasn't sent. The method is inferred from the saved one, which
   * applied when the document was saved:
   * - The warehouse's method is the saved one if the document follows its warehouse.
   * - The chosen method is `USER_PICKS_BATCHES` if users have picked the batches although the warehouse has another method.
   */
  inferMissingBatchSelectionFields(): Partial<VoucherHeader> {
    const { form } = this.owner
    const savedMethod = form[this.savedMethodField]
    const warehouseMethod = form[this.warehouseMethodField]
    const chosenMethod = form[this.chosenMethodField]

    if (!warehouseMethod) {
      const followsWarehouse = (chosenMethod || this.configuredBatchSelectionMethod) === FOLLOW_WAREHOUSE
      return followsWarehouse ? { [this.warehouseMethodField]: savedMethod } : {}
    }

    const differsFromWarehouse = savedMethod === USER_PICKS_BATCHES && warehouseMethod !== USER_PICKS_BATCHES
    if (!chosenMethod && differsFromWarehouse) return this.getBatchSelectionFields(USER_PICKS_BATCHES)
    return {}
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
   * Returns the header fields for a new batch selection method, and the new `lines` if the method changes any of them. Returns undefined if
   * the warehouse's method can't be loaded.
   */
  async prepareBatchSelectionMethodChange(choice: string, lines: readonly GoodsLine[]) {
    const isMethodKnown = await this.loadMissingBatchSelectionMethod(choice)
    if (!isMethodKnown) return undefined

    const header = this.getBatchSelectionFields(choice)
    const newLines = lines.map(line => this.removeOrRestoreBatch(line, choice))
    const hasChangedLines = newLines.some((line, index) => line !== lines[index])
    return hasChangedLines ? { header, lines: newLines } : { header }
  }
  /**
   * Returns the line as it must be with a new batch selection method: with its earlier batch if the user can choose batches, otherwise
   * without a batch.
   */
  private removeOrRestoreBatch(line: GoodsLine, batchSelectionMethod: string): GoodsLine {
    if (this.canUserChooseBatch(line, batchSelectionMethod)) return linesBeforeBatchRemoval.get(line) ?? line
    if (!this.getBatchValue(line, 'batchNo')) return line

    // The server now chooses the batches. Remove the user's batch: the server would still use it, but the user can no longer see it.
    const lineWithoutBatch = removeBatch(line, this.owner.getWarehouse(line).fieldPrefix)
    const newLine = this.restorePriceAfterBatchRemoval(lineWithoutBatch, line)
    linesBeforeBatchRemoval.set(newLine, line)
    return newLine
  }
  /**
   * Returns `newLine`. If it no longer has the batch whose cost was the price of `oldLine`, it gets back the price from before that batch
   * was chosen.
   */
  restorePriceAfterBatchRemoval(newLine: GoodsLine, oldLine: GoodsLine): GoodsLine {
    const hasLostBatchPrice = !this.getBatchValue(newLine, 'batchNo') && this.hasBatchPrice(oldLine)
    if (!hasLostBatchPrice) return newLine

    // lines that were loaded from the server don't contain the price before the batch, so they get the price of a new line
    const { ownPrice: priceBeforeBatch } = oldLine
    const price = priceBeforeBatch ?? this.owner.calculateInitialPrice?.(newLine)

    // without another price, keep the batch's cost
    if (toNumber(price) === 0 || price === newLine.price) return newLine
    return { ...newLine, price, amount: calculateAmount(newLine.count, price) }
  }

  /** Whether the line has a batch, and its price is the cost of that batch. */
  private hasBatchPrice(line: GoodsLine): boolean {
    if (this.options.shouldKeepPrice || !this.getBatchValue(line, 'batchNo')) return false
    const { ownPrice: priceBeforeBatch } = line
    if (priceBeforeBatch === PRICE_NOT_FROM_BATCH) return false

    const hasBatchReplacedPrice = priceBeforeBatch !== undefined
    if (hasBatchReplacedPrice && toNumber(line.price) > 0) return true

    // Loaded lines don't tell where their price comes from. A price of 0 may mean that the user gives the product away. In both cases,
    // compare the price with the batch's cost.
    return isPriceFromBatch(line, this.owner.getWarehouse(line).fieldPrefix)
  }
  /** Returns the cost of the line's batch if it is the line's price, otherwise undefined. */
  findBatchPrice(line: GoodsLine): Numeric {
    return this.hasBatchPrice(line) ? getBatchCost(line, this.owner.getWarehouse(line).fieldPrefix) : undefined
  }

  /**
   * Loads the batch selection method set for the warehouse if it is needed and missing. Returns false if that fails or the user cancels.
   */
  async loadMissingBatchSelectionMethod(choice = this.configuredBatchSelectionMethod): Promise<boolean> {
    if (choice !== FOLLOW_WAREHOUSE) return true
    const { warehouseBatchOutWay: batchSelectionMethod, ...warehouse } = this.owner.getWarehouse()
    const isMethodMissing = warehouse.hasBatch && isMissing(batchSelectionMethod)
    if (!isMethodMissing) return true

    const { form } = this.owner
    const { merchantId = form.merchantId } = warehouse
    const loaded = await loadWithSpinner('加载中', () => loadWarehouse({ ...warehouse, merchantId }))
    if (!loaded) return false
    form[this.warehouseMethodField] = loaded.warehouseBatchOutWay
    return true
  }
  getBatchSelectionForSave(): Partial<VoucherHeader> {
    if (!this.isBatchRequired || !this.owner.settingForm.settingBatchOut) return {}
    return { ...this.getBatchSelectionFields(), [this.savedMethodField]: this.getApplicableBatchSelectionMethod() }
  }

  // ---- on a line ----

  protected getBatchValue(line: GoodsLine, field: (typeof batchFields)[number]): unknown {
    return line[getBatchFieldName(this.owner.getWarehouse(line).fieldPrefix, field)]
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
    return this.isBatchRequired && this.canUserChooseBatch(line) && !this.getBatchValue(line, 'batchNo')
  }

  /** Returns the validation error that keeps the document from being saved with this line, if there is one. */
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

  /**
   * Returns the validation error that keeps the user from confirming a line in its popup, if there is one. A line without a quantity needs
   * no batch, because the product may be out of stock.
   */
  findBatchErrorInPopup(line: GoodsLine): string | undefined {
    if (!this.isBatchRequired || !this.canUserChooseBatch(line) || !hasPaidOrFreeItems(line)) return undefined
    if (this.isMissingBatch(line)) return '请选择批次号'
    return this.exceedsBatchStock(line) ? this.options.stockLimit?.popupError : undefined
  }

  /**
   * Returns the popup's fields for the batch. When the user chooses a batch, its cost becomes the line's price, and `onPriceChange` is
   * called. If the batch has no cost, the line gets back the price from before any batch was chosen.
   */
  getLineTexts(line: GoodsLine, onPriceChange: () => void): LineText[] {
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

  /**
   * Lets the user choose a batch, whose cost becomes the line's price. If the batch has no cost, the line gets back the price from before
   * any batch was chosen.
   */
  private async chooseBatchAndUpdatePrice(line: GoodsLine, onPriceChange: () => void): Promise<void> {
    const { fieldPrefix } = this.owner.getWarehouse(line)
    const lineWithoutBatch = this.restorePriceAfterBatchRemoval(removeBatch(line, fieldPrefix), line)
    const priceWithoutBatch = lineWithoutBatch.price

    const isBatchChosen = await this.chooseBatch(line)
    if (!isBatchChosen || this.options.shouldKeepPrice) return

    const cost = getBatchCost(line, fieldPrefix)
    if (cost) {
      line.price = cost
      onPriceChange()
    } else if (line.price !== priceWithoutBatch) {
      line.price = priceWithoutBatch
      onPriceChange()
    }

    // a missing price must be undefined, because null is `PRICE_NOT_FROM_BATCH`
    const priceBeforeBatch = priceWithoutBatch ?? undefined
    // set `ownPrice` last, because `onPriceChange` sets it as if the user had typed the price
    line.ownPrice = cost ? priceBeforeBatch : PRICE_NOT_FROM_BATCH
  }

  /** Lets the user choose a batch, and puts it into the line. Returns false if they cancel. */
  private async chooseBatch(line: GoodsLine): Promise<boolean> {
    const { merchantId = this.owner.form.merchantId, warehouseId, fieldPrefix } = this.owner.getWarehouse(line)
    // the server expects the line's `goodsItemId` here, although it calls the parameter `goodsId`
    const row = await openDialog(SelectBatch, { goodsId: line.goodsItemId, merchantId, warehouseId })
    if (!row) return false

    const batch = {
      batchId: row.id,
      batchNo: row.batchNo,
      batchStockCount: row.count,
      batchStockCost: row.price,
      batchVoucherId: row.voucherId,
      batchVoucherNo: row.voucherNo,
      batchVoucherType: row.voucherType,
    }
    for (const field of batchFields) Object.assign(line, { [getBatchFieldName(fieldPrefix, field)]: batch[field] })
    line.productTime = row.productTime
    return true
  }
}
