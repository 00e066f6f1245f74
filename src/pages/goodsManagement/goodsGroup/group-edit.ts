import type { RequestData } from '@/common/http'
import { idToString, isSameId } from '@/common/ids'
import { cleanDecimal, type Numeric, toNumber } from '@/common/number-format'
import { shallowField } from '@/common/reactive-object'
import { type GoodsLine, NEW_LINE, type VoucherHeader, type VoucherSettings } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { ask, openDialog } from '@/platform/dialogs'
import { ignoreStaleTaps, toast } from '@/platform/overlay'
import { type FormTab, RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import { type Option, SelectGoods } from '@/select-model'
import { getLevelFields } from '../priceAdjustment/adjustable-fields'
import { getTierNumbers, type TierNumber } from '../priceAdjustment/ladder-groups'
import {
  defineNewValueField,
  type PriceFieldDefinition,
  PricePopup,
  type PricePopupOwner,
} from '../priceAdjustment/price-popup'
import { STORES_TAB, type StoreGroup } from '../store-groups'
import { createProductCollectionTabs, PRODUCTS_TAB } from './group-rows'
import { findTierErrors, type TierError, type TierField, type TierValues } from './levels'

/** A product collection in the server's format. Its quantity tiers define the prices for customers who buy more. */
interface CollectionForm extends VoucherHeader, TierValues {
  name?: string
  typeText?: string
  themeColor?: string
  minCount?: Numeric
  valueUnit?: number
  valueUnitText?: string
  groupList?: readonly StoreGroup[]
  details?: readonly GoodsLine[]
}

const allTiers = getTierNumbers(3)
/** The fields for a product's own prices and deduction rates in the quantity tiers. */
const productPriceFields = [...getLevelFields('ladderPrice', 3), ...getLevelFields('ladderPoint', 3)]

const emptyTierValues: TierValues = Object.fromEntries(
  allTiers.flatMap(tier => [`ladderCount${tier}`, `ladderPrice${tier}`, `ladderPoint${tier}`]).map(field => [field, 0]),
)

/** The popup for the prices of a single product in a collection. */
class ProductPricesPopup extends PricePopup {
  /** Sets the prices of a newly added product to 0. The product's `id` stays in the line, unlike in the base class. */
  override setInitialValues(): void {
    if (!this.isAddingLine) return
    for (const field of productPriceFields) this.goodMsg[field] = 0
  }

  override getLineTexts() {
    return []
  }

  protected override checkAndCorrectLineValues(): string | undefined {
    return (this.page as ProductCollectionEdit).findProductPriceError(this.goodMsg)
  }
}

/**
 * The form for a product collection. After the first save, only the name, the colour and the remark can be edited here. Prices can then
 * only be changed through documents.
 */
export class ProductCollectionEdit extends RecordEdit<CollectionForm> implements PricePopupOwner {
  protected readonly recordsPath = 'goods/goodsLadderGroups'
  tableData: readonly GoodsLine[] = shallowField([])
  options: { goodsType?: Option[]; groupList?: StoreGroup[] } = {}
  settingForm: VoucherSettings = {}
  chosenGroups: readonly string[] = []
  /** Fields whose validation errors are shown, because the user has left the field or tried to save. */
  private visitedFields: readonly string[] = []

  get tabs(): readonly FormTab<ProductCollectionEdit>[] {
    return createProductCollectionTabs(this)
  }
  override get valuesOutsideForm(): Record<string, unknown> {
    const { tableData, chosenGroups } = this
    return this.isNew ? { tableData, chosenGroups } : {}
  }
  /**
   * The values that count as changes when they differ from the loaded ones. For each line, these are the product's id, and its prices if
   * each product has its own. All other values of a line come from the product's master data.
   */
  protected override get valuesCheckedForChanges(): object {
    const priceFields = this.hasPricePerProduct ? productPriceFields : []
    const tableData = this.tableData.map(line => [line.goodsItemId, ...priceFields.map(field => line[field])])
    return { ...super.valuesCheckedForChanges, tableData }
  }
  get tiers(): TierNumber[] {
    return getTierNumbers(this.settingForm.goodsLadderLevel)
  }
  get enabledTiers(): TierNumber[] {
    return this.tiers.filter(tier => this.form[`hasLadder${tier}`])
  }
  /** Whether any quantity tier is switched on, including tiers that the server has switched on and the form doesn't show. */
  private get hasEnabledTier(): boolean {
    return allTiers.some(tier => this.form[`hasLadder${tier}`])
  }
  get hasPricePerProduct(): boolean {
    return this.form.type === 'SINGLE_LADDER'
  }

  protected fillForm({ formData, optionData, settings }: RecordReply<CollectionForm>): void {
    this.options = optionData ?? {}
    this.settingForm = parseSettings(settings)
    const { details, ...form } = { ...formData }
    this.form = flattenEnums(form) as CollectionForm
    this.form.valueUnitText = toNumber(this.form.valueUnit) === 1 ? '公斤' : '斤'
    this.tableData = details ?? []
  }

  // ---- quantity tiers ----

  setTierValue(field: TierField, text: string): void {
    const typed: TierValues = { [field]: cleanDecimal(text) }
    this.setFields(typed)
  }

  private get tierErrors(): TierError[] {
    return this.isNew ? findTierErrors(this.form, this.tiers, this.form.type) : []
  }

  /** Returns the validation error to show below a field. There is none until the user has left the field or tried to save. */
  findVisibleTierError(field: TierField): string | undefined {
    if (!this.visitedFields.includes(field)) return undefined
    return this.tierErrors.find(error => error.field === field)?.message
  }
  markFieldAsVisited(field: TierField): void {
    this.visitedFields = [...this.visitedFields, field]
  }
  private showAllTierErrors(): void {
    this.visitedFields = this.tierErrors.map(({ field }) => field)
  }

  // ---- choices ----

  /** Returns the fields that change with the chosen type. Another type removes the products and prices, if the user agrees. */
  async changeType({ key, text }: Option): Promise<Partial<CollectionForm> | undefined> {
    // a form without a type already looks like one for "LADDER"
    const currentType = this.form.type || 'LADDER'
    if (key === currentType) return { type: key, typeText: text }

    if (this.tableData.length > 0) {
      const isConfirmed = await ask('切换集合类型将清空集合档案明细,是否继续?', { isDestructive: true })
      if (!isConfirmed) return undefined
    }
    this.tableData = []
    // hide validation errors until the user enters the new prices
    this.visitedFields = []

    return { type: key, typeText: text, minCount: 0, ...emptyTierValues }
  }

  toggleStoreGroupSelection(id: string): void {
    const { chosenGroups } = this
    this.chosenGroups = chosenGroups.includes(id) ? chosenGroups.filter(other => other !== id) : [...chosenGroups, id]
    this.hasUnsavedChanges = true
  }

  // ---- products ----

  readonly popupTitle = '设定阶梯价格'
  readonly fieldsWithOldValue = []
  readonly cappedRates = ['ladderPoint1', 'ladderPoint2', 'ladderPoint3'] as const
  readonly showsMargin = false
  readonly priceKind = () => null
  get popupFields(): PriceFieldDefinition[] {
    return this.enabledTiers.flatMap((tier): PriceFieldDefinition[] => [
      defineNewValueField(`阶梯价${tier}`, `ladderPrice${tier}`),
      popup => ({
        ...defineNewValueField(`阶梯扣率${tier}`, `ladderPoint${tier}`)(popup),
        format: rate => `${rate || 0}%`,
      }),
    ])
  }
  /**
   * Returns the validation error for a product's own prices, if there is one. Each tier that is switched on needs a price, which must be
   * lower than the price of the previous tier.
   */
  findProductPriceError(line: GoodsLine): string | undefined {
    const getPrice = (tier: TierNumber) => toNumber(line[`ladderPrice${tier}`])
    const { enabledTiers } = this
    for (const [index, tier] of enabledTiers.entries()) {
      if (getPrice(tier) === 0) return `请输入商品的阶梯价格${tier}`

      const previousTier = enabledTiers[index - 1]
      const isTooHigh = previousTier && getPrice(tier) >= getPrice(previousTier)
      if (isTooHigh) return `商品的阶梯价${tier}要小于阶梯价${previousTier}`
    }
    return undefined
  }

  /** Lets the user add a product to the collection. If each product has its own prices, the user then enters them. */
  async toSelectGood(): Promise<void> {
    if (!this.hasEnabledTier) {
      toast('至少选择一条阶梯价格')
      return
    }

    const namesByProductNumber = Object.fromEntries(this.tableData.map(({ no, name }) => [no, name]))
    const product = await openDialog(SelectGoods, {
      merchantId: this.form.merchantId,
      // the picker marks these products, because they are already in the collection
      tableMap: namesByProductNumber,
      submitChoice: chosen => {
        const isInCollection = this.findIndexOfProduct(chosen) !== -1
        return !isInCollection || ask('当前商品已存在,您确定要添加吗?')
      },
    })
    if (!product) return
    if (this.hasPricePerProduct) await this.openControl(product, NEW_LINE)
    else this.addLine(product)
  }
  /** Returns the index of the product's line, or -1 if the product isn't in the collection. */
  private findIndexOfProduct({ goodsItemId }: GoodsLine): number {
    return this.tableData.findIndex(line => isSameId(line.goodsItemId, goodsItemId))
  }

  /** Opens the popup for the prices of a product. */
  async openControl(item: GoodsLine, index: number): Promise<void> {
    if (!this.hasPricePerProduct || !this.isNew || this.show) return
    await openDialog(ControlGood, {
      popup: new ProductPricesPopup(this, { item, type: index === NEW_LINE ? 'add' : 'edit', index }),
    })
  }

  /** Stores the line that the user has edited in the popup. Returns true to close the popup. */
  async confirmEdit(line: GoodsLine, index: number): Promise<boolean> {
    if (index === NEW_LINE) this.addOrReplaceProduct(line)
    else this.replaceLine(index, line)
    return true
  }
  /** Adds a product with its own prices. If the collection already contains the product, the new prices replace the old ones. */
  private addOrReplaceProduct(line: GoodsLine): void {
    const existingIndex = this.findIndexOfProduct(line)
    if (existingIndex === -1) this.addLine(line)
    else this.replaceLine(existingIndex, line)
  }
  private addLine(line: GoodsLine): void {
    this.tableData = [...this.tableData, line]
    this.hasUnsavedChanges = true
  }
  private replaceLine(index: number, line: GoodsLine): void {
    this.tableData = this.tableData.map((other, i) => (i === index ? line : other))
    this.hasUnsavedChanges = true
  }

  deleteOne(line: GoodsLine): void {
    this.tableData = this.tableData.filter(other => other !== line)
    this.hasUnsavedChanges = true
    ignoreStaleTaps()
  }

  // ---- saving ----

  protected override findFormError(): ValidationError | undefined {
    const { form, isNew } = this
    // until now, the form has only shown the errors of fields that the user has left
    this.showAllTierErrors()
    const [tierError] = this.tierErrors
    if (tierError) return tierError

    if (!form.no) return { message: '请输入集合编号', field: 'no' }
    if (!form.name) return { message: '请输入集合名称', field: 'name' }
    if (!form.type) return { message: '请选择集合类型', field: 'typeText' }
    if (!form.state) return { message: '请选择集合状态', field: 'stateText' }
    if (isNew && this.chosenGroups.length === 0) return { message: '请选择该商品适用的门店分组', field: STORES_TAB }
    if (isNew && !this.hasEnabledTier) return { message: '至少选择一条阶梯价格', field: 'hasLadder1' }
    return this.firstProductPriceError
  }

  /**
   * The validation error for the first product without valid prices, for example because a tier was switched on after the product was
   * added.
   */
  private get firstProductPriceError(): ValidationError | undefined {
    if (!this.isNew || !this.hasPricePerProduct) return undefined
    for (const line of this.tableData) {
      const error = this.findProductPriceError(line)
      if (error) return { message: `${line.name}：${error}`, field: PRODUCTS_TAB }
    }
    return undefined
  }

  protected override createRequestBody(): RequestData {
    const { form, tableData, chosenGroups } = this
    if (!this.isNew) return { ...form, details: tableData, groupList: form.groupList }
    const storeGroups = this.options.groupList ?? []
    const groupList = storeGroups.filter(({ id }) => chosenGroups.includes(idToString(id)))
    return { ...form, details: tableData, groupList }
  }
}
