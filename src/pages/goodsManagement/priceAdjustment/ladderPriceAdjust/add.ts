import { idToString, isSameId } from '@/common/ids'
import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import { type GoodsLine, getEnumKey, type LineOperation } from '@/common/voucher'
import type { DocumentChange } from '@/documents/editor/document-edit'
import type { ColumnTexts } from '@/documents/editor/goods-entry'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { openDialog } from '@/platform/dialogs'
import { chooseOption } from '@/select-model'
import { type AdjustableField, getLevelFields, getOldField } from '../adjustable-fields'
import {
  collectionTypes,
  getProductCollectionType,
  getTierNumbers,
  type LadderGroup,
  SelectCollections,
  type TierNumber,
} from '../ladder-groups'
import { PriceAdjustment } from '../price-edit'
import {
  defineComparedValueField,
  definePercentageField,
  defineTierThresholdField,
  type PriceFieldDefinition,
  PricePopup,
} from '../price-popup'
import CollectionProducts from './SortIndex.vue'

const ladderFields: readonly AdjustableField[] = [
  ...getLevelFields('ladderPrice', 3),
  ...getLevelFields('ladderPoint', 3),
  ...getLevelFields('ladderCount', 3),
]
/** Copies the current values of a collection or product to its "old" fields, such as `ladderPrice1` to `oldLadderPrice1`. */
const addOldValues = <Line extends GoodsLine>(line: Line): Line => ({
  ...line,
  ...Object.fromEntries(ladderFields.map(field => [getOldField(field), line[field]])),
})
/** Turns a chosen collection into a line of the document. Its products become the line's `details`. */
const createCollectionLine = (collection: LadderGroup): LadderGroup => ({
  ...addOldValues(collection),
  details: collection.details?.map(product => ({
    ...addOldValues(product),
    goodsType: getEnumKey(product.goodsType),
  })),
})

/** The line popup for a collection. It shows no purchase prices, because only products have them. */
class CollectionPopup extends PricePopup {
  override getLineTexts() {
    return []
  }
}

/**
 * The editor for documents that change the prices of product collections. The products of a collection cost less if a customer buys more of
 * them. Each line of the document is a collection, not a product.
 */
export default class LadderPriceAdjust extends PriceAdjustment {
  readonly editableLineFields = ladderFields
  readonly fieldsWithOldValue = []
  readonly popupTitle = '设定集合价'
  override readonly titleList = ['商品集合', '原', '现'] as const
  override readonly lineWord = '集合'
  override readonly shouldReturnToHeader = true
  override get isScanFieldHidden() {
    return true
  }
  override get pickerButtonText() {
    return '选择集合'
  }
  protected override readonly noLinesMessage = '请录入商品集合'

  private get productCollectionType() {
    return getProductCollectionType(this.form.ladderGroupType)
  }
  /** Whether each product of a collection has its own prices. The collection itself then only has minimum quantities. */
  private get hasPricePerProduct(): boolean {
    return this.productCollectionType.benefit === 'pricePerProduct'
  }
  /** The quantity tiers that the settings allow. Without a setting, there are two. */
  private get availableTiers(): TierNumber[] {
    return getTierNumbers(toNumber(this.settingForm.goodsLadderLevel) || 2)
  }

  protected override getExtraHeaderRows(): HeaderRow[] {
    return [
      {
        label: '集合类型',
        field: 'ladderGroupTypeText',
        otherChangedFields: ['ladderGroupType'],
        // if the user chooses the same type again, the lines stay
        idField: 'ladderGroupType',
        must: true,
        openPicker: () => this.pickCollectionType(),
      },
    ]
  }
  /** Lets the user choose the type of the collections. Another type removes all lines. */
  private async pickCollectionType(): Promise<DocumentChange | undefined> {
    const chosen = this.form.ladderGroupTypeText
    const type = await chooseOption({ title: '集合类型', valueList: collectionTypes, chosen })
    if (!type) return undefined
    const header = { ladderGroupType: type.value, ladderGroupTypeText: type.text }
    return { question: '切换选择方式将会清空选择的阶梯集合，是否确认切换?', header, lines: [] }
  }
  protected override initFormTable(): void {
    super.initFormTable()
    const { form } = this
    if (!this.selectId) form.ladderGroupType = 'LADDER'
    form.ladderGroupTypeText = this.productCollectionType.text
  }

  // ---- collections ----

  get popupFields(): readonly PriceFieldDefinition[] {
    return this.availableTiers.flatMap(tier => this.createTierFields(tier))
  }
  /**
   * Returns the popup's fields for a tier. The old value replaces `{old}` in their labels. If each product has its own prices, the tier only
   * has a minimum quantity.
   */
  private createTierFields(tier: TierNumber): PriceFieldDefinition[] {
    const { thresholdLabel, benefit } = this.productCollectionType
    const thresholdField = defineTierThresholdField(`现${thresholdLabel}${tier}（{old}）`, `ladderCount${tier}`)
    if (this.hasPricePerProduct) return [thresholdField]

    // `ladderPrice1` contains the price or the discount of tier 1, depending on the type of the collection
    const priceOrDiscountField =
      benefit === 'price'
        ? defineComparedValueField(`现阶梯价${tier}（{old}）`, `ladderPrice${tier}`)
        : definePercentageField(`现折扣率${tier}（{old}）`, `ladderPrice${tier}`)
    return [
      thresholdField,
      priceOrDiscountField,
      definePercentageField(`现扣点率${tier}（{old}）`, `ladderPoint${tier}`),
    ]
  }
  protected get pricesInLineList() {
    return []
  }
  /** Puts the focus on the first price, not on the quantity before it, because users open a collection to change its prices. */
  override get initiallyFocusedField() {
    return this.hasPricePerProduct ? undefined : ('ladderPrice1' as const)
  }
  override getProductDetails({ no = '' }: GoodsLine) {
    return [this.productCollectionType.text, `（${no}）`]
  }
  override getExtraColumnTexts(line: GoodsLine) {
    return this.availableTiers.flatMap(tier => this.formatTierRows(line, tier))
  }
  /** Returns the rows for a tier in the list of lines. They show the same values as the popup, old and new. */
  private formatTierRows(line: GoodsLine, tier: TierNumber): ColumnTexts[] {
    const { thresholdLabel, listLabel, benefit } = this.productCollectionType
    const createRow = (caption: string, field: AdjustableField, unit = ''): ColumnTexts => {
      const oldValue = formatTwoToFourDecimals(line[getOldField(field)])
      const newValue = formatTwoToFourDecimals(line[field])
      return { left: caption, middle: `${oldValue}${unit}`, right: `${newValue}${unit}` }
    }

    const thresholdRow = createRow(`${listLabel ?? thresholdLabel}${tier}`, `ladderCount${tier}`)
    if (this.hasPricePerProduct) return [thresholdRow]

    const priceOrDiscountRow =
      benefit === 'price'
        ? createRow(`阶梯价${tier}`, `ladderPrice${tier}`)
        : createRow(`折扣率${tier}：`, `ladderPrice${tier}`, '%')
    return [thresholdRow, priceOrDiscountRow, createRow(`扣点率${tier}：`, `ladderPoint${tier}`, '%')]
  }
  override get rowHeight() {
    const buttonHeight = this.hasPricePerProduct ? 100 : 0
    return super.rowHeight + buttonHeight
  }

  override control(operation: LineOperation) {
    return new CollectionPopup(this, operation)
  }
  protected override getDeleteQuestion() {
    return '是否确定要删除当前商品集合?'
  }

  /** Lets the user tick the product collections that the document contains. */
  override async selectGoods(): Promise<void> {
    if (!this.ensureLinesEditable()) return
    const tickedCollections = await openDialog(SelectCollections, {
      type: this.productCollectionType.value,
      orgId: this.chosenOrganisations[0]?.merchantId,
      chosen: this.tableData,
    })
    // while the dialog was open, the document may have become read-only
    if (!tickedCollections || !this.ensureLinesEditable()) return
    await this.addMissingCollections(tickedCollections)
    await this.askToRemoveOtherCollections(tickedCollections)
  }
  private async addMissingCollections(tickedCollections: readonly LadderGroup[]): Promise<void> {
    const existingIds = getIds(this.tableData)
    const newCollections = tickedCollections.filter(({ id }) => !existingIds.has(idToString(id)))
    if (newCollections.length > 0) {
      await this.apply({ lines: [...this.tableData, ...newCollections.map(createCollectionLine)] })
    }
  }
  /** Removes the collections that the user has unticked, once they have confirmed. */
  private async askToRemoveOtherCollections(tickedCollections: readonly LadderGroup[]): Promise<void> {
    const tickedIds = getIds(tickedCollections)
    const remainingLines = this.tableData.filter(({ id }) => tickedIds.has(idToString(id)))
    if (remainingLines.length < this.tableData.length) {
      await this.apply({ question: this.getDeleteQuestion(), losesData: true, lines: remainingLines })
    }
  }

  override getProductLists(): readonly (readonly GoodsLine[])[] {
    return this.tableData.map(({ details }: LadderGroup) => details ?? [])
  }
  override transformProducts(change: (goods: readonly GoodsLine[]) => readonly GoodsLine[]): readonly GoodsLine[] {
    return this.tableData.map((group: LadderGroup) => ({ ...group, details: change(group.details ?? []) }))
  }

  /** Returns the button that opens the products of a collection, if each product has its own prices. */
  override getLineButton(line: LadderGroup) {
    if (!this.hasPricePerProduct) return undefined
    const collection = { group: line, levels: this.availableTiers }
    if (this.readonly) return { text: '查看', run: () => openDialog(CollectionProducts, collection) }

    const index = this.tableData.indexOf(line)
    const storeProducts = (details: readonly GoodsLine[]) => {
      const changedLine: LadderGroup = { ...this.tableData[index], details }
      this.editGood(index, changedLine)
    }
    return { text: '编辑', run: () => openDialog(CollectionProducts, { ...collection, storeProducts }) }
  }

  /** Opens the collection that contains the product of a looked-up code. The product itself never becomes a line. */
  protected override async openFoundProduct(found: GoodsLine | undefined, code: string): Promise<void> {
    if (!found) return this.codeQueue.reportFailure('未查询到商品', code)

    const containsProduct = ({ details: products = [] }: LadderGroup) =>
      products.some(({ goodsItemId }) => isSameId(goodsItemId, found.goodsItemId))
    const index = this.tableData.findIndex(containsProduct)
    const collection = this.tableData[index]
    if (collection) await this.operateGoods({ item: collection, type: 'edit', index })
    else this.codeQueue.reportFailure('未查询到商品', found.name ?? '')
  }
}

const getIds = (lines: readonly GoodsLine[]) => new Set(lines.map(({ id }) => idToString(id)))
