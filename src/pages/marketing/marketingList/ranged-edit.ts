import { loadContentOrShowError, loadWithSpinner, treatContentAsSuccess } from '@/common/http'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { ask, openDialog } from '@/platform/dialogs'
import { chooseOption, SelectBrand, SelectCategory, SelectDepartment, SelectSupplier } from '@/select-model'
import { type PromotionRange, type PromotionRules, promotionRanges } from './promotion'
import { PromotionEditMixin } from './promotion-edit'

/** The pickers for groups of products, such as brands. The chosen group becomes a line of the promotion. */
const groupPickers: Partial<Record<PromotionRange, () => Promise<GoodsLine | undefined>>> = {
  CATEGORY: () => openDialog(SelectCategory, {}),
  BRAND: () => openDialog(SelectBrand, {}),
  SUPPLIER: () => openDialog(SelectSupplier, { errorState: 'DJ_BUSINESS' }) as Promise<GoodsLine | undefined>,
  DEPARTMENT: () => openDialog(SelectDepartment, {}),
}

/** Base class of the editors for promotions that can apply to single products, to groups of products, or to the whole store. */
export abstract class RangedPromotion extends PromotionEditMixin {
  /** `name` is included so that the app notices if a colleague has replaced the group of products in a line. */
  readonly editableLineFields: readonly (keyof GoodsLine)[] = ['name']

  /** What the promotion applies to. */
  get range(): PromotionRange {
    return this.rules.range ?? 'GOODS'
  }
  get hasProductLines(): boolean {
    return this.range === 'GOODS'
  }
  /** The text for `range`, such as "类别" (category). Also used as the word for a line. */
  private get promotionRangeName(): string {
    return promotionRanges.find(({ value }) => value === this.range)?.text ?? ''
  }

  /** Whether to ask before the range is changed, even if there are no lines that would be deleted. */
  protected readonly shouldAlwaysConfirmRangeChange: boolean = false
  /** The rules that are reset when the range is changed, with their new values. */
  protected readonly rulesResetByRangeChange: PromotionRules = {}

  protected readonly rangeRow: HeaderRow = {
    label: '活动范围',
    field: 'rules.range',
    getValue: () => this.promotionRangeName,
    openPicker: async () => {
      const range = await chooseOption({
        title: '活动范围',
        valueList: promotionRanges,
        chosen: this.promotionRangeName,
      })
      if (!range || range.value === this.range) return undefined

      const needsQuestion = this.shouldAlwaysConfirmRangeChange || this.tableData.length > 0
      return {
        question: needsQuestion && '切换范围将清空表格数据，是否继续?',
        header: this.getHeaderWithRules({
          ...this.rulesResetByRangeChange,
          range: range.value as PromotionRange,
          rangeText: range.text,
        }),
        lines: [],
      }
    },
  }

  protected override get needsLines(): boolean {
    return this.range !== 'ALL'
  }

  // ---- lines ----

  override get isProductPickerHidden(): boolean {
    return !this.needsLines
  }
  override get pickerButtonText(): string {
    return groupPickers[this.range] ? `选择${this.promotionRangeName}` : ''
  }
  /** Lets the user choose a product or a group of products, depending on the range. Then opens the popup that adds it as a line. */
  override async selectGoods(): Promise<void> {
    const openGroupPicker = groupPickers[this.range]
    if (!openGroupPicker) return super.selectGoods()
    if (!this.ensureLinesEditable()) return

    const group = await openGroupPicker()
    if (!group?.id) return
    const canAdd = await this.confirmAddingFromPicker(group)
    if (canAdd) await this.toControl(this.createOperationForChosenProduct(group))
  }

  /** Whether the promotion already has this line. Groups of products are compared by number and name, brands only by name. */
  override isReport(item: GoodsLine): boolean {
    if (this.hasProductLines) return super.isReport(item)
    const linesWithSameName = this.tableData.filter(({ name }) => name === item.name)
    if (this.range === 'BRAND') return linesWithSameName.length > 0
    return linesWithSameName.some(({ no }) => no === item.no)
  }
  protected override get nounForDuplicateLine(): string {
    return this.promotionRangeName
  }

  override async getScanGoods(code: string): Promise<void> {
    if (this.hasProductLines) await super.getScanGoods(code)
    else this.codeQueue.reportFailure(`活动范围是${this.promotionRangeName}，不能录入商品`, code)
  }

  override async toControl(operation: LineOperation): Promise<void> {
    const mayBeInOtherPromotion = !this.readonly && this.hasProductLines
    if (mayBeInOtherPromotion) {
      const shouldAdd = await this.askToAddProduct(operation.item)
      if (!shouldAdd) return
    }
    await super.toControl(operation)
  }
  /** Returns whether to add a product. If another promotion already contains the product, the user decides. */
  private async askToAddProduct({ goodsItemId }: GoodsLine): Promise<boolean> {
    const query = { orderId: this.selectId, scheduleId: this.form.scheduleId, goodsIds: goodsItemId }
    const path = `${this.httpPrefix}/validGoodsRepeat`
    const result = await loadWithSpinner('加载中', () =>
      loadContentOrShowError<{ repeat?: boolean }>(path, query, { successRule: treatContentAsSuccess }),
    )
    if (result === undefined) return false
    const isInOtherPromotion = Boolean(result.repeat)
    return isInOtherPromotion ? ask('所选商品存在其他活动，是否继续添加?') : true
  }

  override getProductDetails(line: GoodsLine): string[] {
    return this.hasProductLines ? super.getProductDetails(line) : [line.no ?? '']
  }
}
