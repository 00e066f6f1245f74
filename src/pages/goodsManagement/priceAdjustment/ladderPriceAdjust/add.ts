import { idToString, isSameId } from '@/common/ids'
import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import { type GoodsLine, getEnumKey, type LineOperation } from '@/common/voucher'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { openDialog } from '@/platform/dialogs'
import { SelectCustomer } from '@/select-model'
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
import SortIndex from './SortIndex.vue'

const ladderFields: readonly AdjustableField[] = [
  ...getLevelFields('ladderPrice', 3),
  ...getLevelFields('ladderPoint', 3),
  ...getLevelFields('ladderCount', 3),
]
const addOldValues = <Line extends GoodsLine>(line: Line): Line => ({
  ...line,
  ...Object.fromEntries(ladderFields.map(field => [getOldField(field), line[field]])),
})

/** The line popup for a collection. It shows no purchase prices, because only products have them. */
class CollectionPopup extends PricePopup {
  override getChoiceFields() {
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
  override get isScannerHidden() {
    return true
  }
  override get pickerButtonText() {
    return '选择集合'
  }
  protected override readonly noLinesMessage = '请录入商品集合'

  private get productCollectionType() {
    return getProductCollectionType(this.form.ladderGroupType)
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
        idField: 'ladderGroupType',
        must: true,
        openPicker: async () => {
          const type = await openDialog(SelectCustomer, {
            title: '集合类型',
            valueList: collectionTypes,
            chosen: this.form.ladderGroupTypeText,
          })
          const header = { ladderGroupType: type?.value, ladderGroupTypeText: type?.text }
          return type && { question: '切换选择方式将会清空选择的阶梯集合，是否确认切换?', header, lines: [] }
        },
      },
    ]
  }
  protected override initFormTable(): void {
    super.initFormTable()
    const { form } = this
    if (!this.selectId) form.ladderGroupType = 'LADDER'
    form.ladderGroupTypeText = this.productCollectionType.text
  }

  // ---- collections ----

  get popupFields(): readonly PriceFieldDefinition[] {
    const { thresholdLabel, benefit } = this.productCollectionType
    return this.availableTiers.flatMap(tier => [
      defineTierThresholdField(`现${thresholdLabel}${tier}（`, `ladderCount${tier}`),
      ...(benefit === 'price' ? [defineComparedValueField(`现阶梯价${tier}（`, `ladderPrice${tier}`)] : []),
      ...(benefit === 'discount' ? [definePercentageField(`现折扣率${tier}（`, `ladderPrice${tier}`)] : []),
      ...(benefit === 'own' ? [] : [definePercentageField(`现扣点率${tier}（`, `ladderPoint${tier}`)]),
    ])
  }
  protected get pricesInLineList() {
    return []
  }
  /** Puts the focus on the first price, not on the quantity before it, because users open a collection to change its prices. */
  override get initiallyFocusedField() {
    return this.productCollectionType.benefit === 'own' ? undefined : ('ladderPrice1' as const)
  }
  override getProductDetails({ no = '' }: GoodsLine) {
    return [this.productCollectionType.text, `（${no}）`]
  }
  override getExtraColumnTexts(line: GoodsLine) {
    const { thresholdLabel, listLabel = thresholdLabel, benefit } = this.productCollectionType
    const createComparisonRow = (caption: string, field: AdjustableField, unit = '') =>
      [
        caption,
        `${formatTwoToFourDecimals(line[getOldField(field)])}${unit}`,
        `${formatTwoToFourDecimals(line[field])}${unit}`,
      ] as const
    return this.availableTiers.flatMap(tier => [
      createComparisonRow(`${listLabel}${tier}`, `ladderCount${tier}`),
      ...(benefit === 'price' ? [createComparisonRow(`阶梯价${tier}`, `ladderPrice${tier}`)] : []),
      ...(benefit === 'discount' ? [createComparisonRow(`折扣率${tier}：`, `ladderPrice${tier}`, '%')] : []),
      ...(benefit === 'own' ? [] : [createComparisonRow(`扣点率${tier}：`, `ladderPoint${tier}`, '%')]),
    ])
  }
  override get rowHeight() {
    return super.rowHeight + (this.productCollectionType.benefit === 'own' ? 100 : 0)
  }

  override control(operation: LineOperation) {
    return new CollectionPopup(this, operation)
  }
  protected override getDeleteQuestion() {
    return '是否确定要删除当前商品集合?'
  }

  /** Lets the user tick product collections for the document. The user must confirm before the line of an unticked one is deleted. */
  override async selectGoods(): Promise<void> {
    if (!this.canEditLines()) return
    const orgId = this.chosenOrganisations[0]?.merchantId
    const rows = await openDialog(SelectCollections, {
      type: this.productCollectionType.value,
      orgId,
      chosen: this.tableData,
    })
    if (!rows || !this.canEditLines()) return
    const getIds = (groups: readonly GoodsLine[]) => new Set(groups.map(({ id }) => idToString(id)))
    const [existingIds, tickedIds] = [getIds(this.tableData), getIds(rows)]
    const newGroups = rows.filter(({ id }) => !existingIds.has(idToString(id)))
    const toDetail = (line: GoodsLine) => ({ ...addOldValues(line), goodsType: getEnumKey(line.goodsType) })
    const newLines = newGroups.map((group: LadderGroup) => ({
      ...addOldValues(group),
      details: group.details?.map(toDetail),
    }))
    if (newLines.length > 0) await this.apply({ lines: [...this.tableData, ...newLines] })
    const lines = this.tableData.filter(({ id }) => tickedIds.has(idToString(id)))
    if (lines.length < this.tableData.length)
      await this.apply({ question: this.getDeleteQuestion(), danger: true, lines })
  }

  override transformProducts(change: (goods: readonly GoodsLine[]) => readonly GoodsLine[]): readonly GoodsLine[] {
    return this.tableData.map((group: LadderGroup) => ({ ...group, details: change(group.details ?? []) }))
  }

  /**
   * Returns the button that opens the products of a collection, if each product has its own prices. In a read-only document, users can
   * still view the products, for example before an approval.
   */
  override getLineButton(line: LadderGroup) {
    if (this.productCollectionType.benefit !== 'own') return undefined
    const index = this.tableData.indexOf(line)
    const edited = this.readonly
      ? undefined
      : (details: readonly GoodsLine[]) => this.editGood(index, { ...this.tableData[index], details } as LadderGroup)
    const openProducts = () => openDialog(SortIndex, { group: line, levels: this.availableTiers, edited })
    return { text: edited ? '编辑' : '查看', run: openProducts }
  }

  /** Opens the collection that contains a product whose code the user has looked up. The product itself never becomes a line. */
  protected override async canAddProductAgain({ goodsItemId, name = '' }: GoodsLine): Promise<boolean> {
    const containsProduct = ({ details = [] }: LadderGroup) =>
      details.some(goods => isSameId(goods.goodsItemId, goodsItemId))
    const index = this.tableData.findIndex(containsProduct)
    const item = this.tableData[index]
    if (item) await this.operateGoods({ item, type: 'edit', index })
    else this.codeQueue.reportFailure('未查询到商品', name)
    return false
  }
}
