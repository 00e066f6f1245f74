import { successByStatus } from '@/common/http'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { openDialog } from '@/platform/dialogs'
import { SelectSupplier } from '@/select-model'
import { type AdjustableField, getLevelFields } from '../priceAdjustment/adjustable-fields'
import { PriceAdjustment } from '../priceAdjustment/price-edit'
import { defineNewValueField, defineOldValueField, type PriceFieldDefinition } from '../priceAdjustment/price-popup'

const deductionRates: readonly (readonly [rate: AdjustableField, caption: string])[] = [
  ['pointVal', '零售扣点率'],
  ['specialPointVal', '活动扣扣率'],
  ['vipPointVal', '会员价扣率1'],
  ['vipPointVal2', '会员价扣率2'],
  ['vipPointVal3', '会员价扣率3'],
  ...getLevelFields('ladderPoint', 3).map((rate, index) => [rate, `阶梯扣率${index + 1}`] as const),
  ...getLevelFields('wholesalePointVal', 3).map((rate, index) => [rate, `批发价扣率${index + 1}`] as const),
]

/**
 * The editor for documents that change the deduction rates (扣点率) of a supplier's products. A deduction rate is the percentage of the sales
 * that the store keeps. Once the document has been saved, its rates are read-only.
 */
export default class DeductionRateChange extends PriceAdjustment {
  readonly editableLineFields = deductionRates.map(([rate]) => rate)
  readonly fieldsWithOldValue = [...this.editableLineFields, 'purchasePrice'] as const
  protected override readonly lookupSuccessRule = successByStatus
  readonly popupTitle = '设定商品扣率'
  readonly popupFields = deductionRates.flatMap(([rate, caption]): PriceFieldDefinition[] => [
    defineOldValueField(`原${caption}`, rate),
    popup => ({
      ...defineNewValueField(`现${caption}`, rate)(popup),
      format: shown => String(shown ?? ''),
      isEditable: !this.selectId,
    }),
  ])
  override readonly titleList = ['商品/条码', '原零售扣点率', '现零售扣点率'] as const
  protected readonly pricesInLineList = [['', 'pointVal']] as const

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
        isEnabled: ({ form }) => !form.no,
        async openPicker({ form, tableData }) {
          const supplier = await openDialog(SelectSupplier, { types: '' })
          if (!supplier) return undefined
          const header = { supplierId: supplier.id, supplierName: supplier.name }
          if (!form.supplierId) return { header }
          // Remove the existing lines, because they contain products of the previous supplier.
          return { header, question: tableData.length > 0 && '切换供应商会清空单据明细，是否确认切换?', lines: [] }
        },
      },
    ]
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
