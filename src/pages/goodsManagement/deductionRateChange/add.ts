import { standardSuccessRule } from '@/common/http'
import { isSameId } from '@/common/ids'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { DocumentChange } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { openDialog } from '@/platform/dialogs'
import { ALL_SUPPLIER_TYPES, SelectSupplier } from '@/select-model'
import { type AdjustableField, getLevelFields } from '../priceAdjustment/adjustable-fields'
import { PriceAdjustment } from '../priceAdjustment/price-edit'
import { defineNewValueField, defineOldValueField, type PriceFieldDefinition } from '../priceAdjustment/price-popup'

const deductionRates: readonly { field: AdjustableField; caption: string }[] = [
  { field: 'pointVal', caption: '零售扣点率' },
  { field: 'specialPointVal', caption: '活动扣扣率' },
  { field: 'vipPointVal', caption: '会员价扣率1' },
  { field: 'vipPointVal2', caption: '会员价扣率2' },
  { field: 'vipPointVal3', caption: '会员价扣率3' },
  ...getLevelFields('ladderPoint', 3).map((field, index) => ({ field, caption: `阶梯扣率${index + 1}` })),
  ...getLevelFields('wholesalePointVal', 3).map((field, index) => ({ field, caption: `批发价扣率${index + 1}` })),
]

/**
 * The editor for documents that change the deduction rates (扣点率) of a supplier's products. A deduction rate is the percentage of the sales
 * that the store keeps. Once the document has been saved, its rates are read-only.
 */
export default class DeductionRateChange extends PriceAdjustment {
  readonly editableLineFields = deductionRates.map(({ field }) => field)
  readonly fieldsWithOldValue = [...this.editableLineFields, 'purchasePrice'] as const
  protected override readonly lookupSuccessRule = standardSuccessRule
  readonly popupTitle = '设定商品扣率'
  readonly popupFields = deductionRates.flatMap(({ field, caption }): PriceFieldDefinition[] => [
    defineOldValueField(`原${caption}`, field),
    popup => ({
      ...defineNewValueField(`现${caption}`, field)(popup),
      format: shown => String(shown ?? ''),
      isEditable: !this.selectId,
    }),
  ])
  override readonly titleList = ['商品/条码', '原零售扣点率', '现零售扣点率'] as const
  protected readonly pricesInLineList = [{ caption: '', field: 'pointVal' }] as const

  protected override get organisationLabel() {
    return '变更机构'
  }
  protected override get isOrganisationRangeEditable() {
    return true
  }
  protected override get canChooseAllOrganisations() {
    return true
  }
  /**
   * Whether the document is new, or was saved for all organisations. If it was saved for individual organisations, the user can't change
   * them.
   */
  private lacksSavedOrganisations = true
  protected override get canChooseOrganisations() {
    return super.canChooseOrganisations && this.lacksSavedOrganisations
  }
  protected override readonly alwaysListsOrganisations = true
  protected override get isEffectiveDateEditable() {
    return super.isEffectiveDateEditable && this.wasEffectiveDateUnusable
  }

  protected override getExtraHeaderRows(): HeaderRow[] {
    return [
      {
        label: '供应商',
        field: 'supplierName',
        idField: 'supplierId',
        must: true,
        // a document gets its number with the first save, and the supplier can't be changed after that
        isEnabled: ({ form }) => !form.no,
        openPicker: () => this.pickSupplier(),
      },
    ]
  }
  /** Lets the user choose the supplier. If there are lines, another supplier removes them, but the user has to agree first. */
  private async pickSupplier(): Promise<DocumentChange | undefined> {
    const { form, tableData } = this
    const supplier = await openDialog(SelectSupplier, { types: ALL_SUPPLIER_TYPES })
    if (!supplier) return undefined

    const header = { supplierId: supplier.id, supplierName: supplier.name }
    const replacesSupplier = Boolean(form.supplierId) && !isSameId(supplier.id, form.supplierId)
    if (!replacesSupplier) return { header }

    const hasLines = tableData.length > 0
    return { header, question: hasLines && '切换供应商会清空单据明细，是否确认切换?', lines: [] }
  }

  protected override initFormTable(): void {
    const { updateGoods } = this.form
    super.initFormTable()
    this.form.updateGoods = updateGoods
    this.lacksSavedOrganisations = this.chosenOrganisations.length === 0
  }

  /** Returns [''] whichever organisations are chosen, because the product lookup doesn't depend on them. */
  protected override getOrganisationIds() {
    return ['']
  }
  override readonly pickerDocumentType = this.voucherType
  override getProductPickerFilters() {
    return { orgId: this.form.merchantId }
  }
  /** Once organisations are chosen, scanned codes are only looked up in the existing lines. */
  override get isLookupLimitedToLines(): boolean {
    return this.chosenOrganisations.length > 0
  }
  override get isProductPickerHidden(): boolean {
    return this.selectId !== ''
  }
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    return { ...item, updateMasterWay: 0 }
  }
}
