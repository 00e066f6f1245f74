import { byStatus } from '@/common/http'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { open } from '@/platform/dialogs'
import { SelectSupplier } from '@/select-model'
import { type Adjusted, levels } from '../priceAdjustment/adjusted'
import { PriceAdjustment } from '../priceAdjustment/price-edit'
import { before, type PriceRow, value } from '../priceAdjustment/price-popup'

const rates: readonly (readonly [rate: Adjusted, caption: string])[] = [
  ['pointVal', '零售扣点率'],
  ['specialPointVal', '活动扣扣率'],
  ['vipPointVal', '会员价扣率1'],
  ['vipPointVal2', '会员价扣率2'],
  ['vipPointVal3', '会员价扣率3'],
  ...levels('ladderPoint', 3).map((rate, at) => [rate, `阶梯扣率${at + 1}`] as const),
  ...levels('wholesalePointVal', 3).map((rate, at) => [rate, `批发价扣率${at + 1}`] as const),
]

/**
 * Changes the deduction rates of a supplier's products: the share of the sales price that the store keeps. Once the document is saved, its
 * rates can't be changed any more.
 */
export default class DeductionRateChange extends PriceAdjustment {
  readonly lineFields = rates.map(([rate]) => rate)
  readonly kept = [...this.lineFields, 'purchasePrice'] as const
  protected override readonly judged = byStatus
  readonly popupTitle = '设定商品扣率'
  readonly popupRows = rates.flatMap(([rate, caption]): PriceRow[] => [
    before(`原${caption}`, rate),
    popup => ({
      ...value(`现${caption}`, rate)(popup),
      show: shown => String(shown ?? ''),
      typed: !this.selectId,
    }),
  ])
  override readonly titleList = ['商品/条码', '原零售扣点率', '现零售扣点率'] as const
  protected readonly cardRows = [['', 'pointVal']] as const

  protected override get rangeLabel() {
    return '变更机构'
  }
  protected override get rangeOpen() {
    return true
  }
  protected override get takesAll() {
    return true
  }
  /** Whether the last saved version has no chosen organisations. Only then can the user choose some, because saved ones are final. */
  private unnamed = true
  protected override get choiceOpen() {
    return super.choiceOpen && this.unnamed
  }
  protected override readonly listsChosen = true
  protected override get dateOpen() {
    return super.dateOpen && this.undated
  }

  protected override ownRows(): HeaderRow[] {
    return [
      {
        label: '供应商',
        field: 'supplierName',
        known: 'supplierId',
        must: true,
        enabled: ({ form }) => !form.no,
        async pick({ form, tableData }) {
          const supplier = await open(SelectSupplier, { types: '' })
          if (!supplier) return undefined
          const header = { supplierId: supplier.id, supplierName: supplier.name }
          // The existing lines are products of the previous supplier.
          if (!form.supplierId) return { header }
          return { header, ask: tableData.length > 0 && '切换供应商会清空单据明细，是否确认切换?', lines: [] }
        },
      },
    ]
  }

  protected override initFormTable(): void {
    const { updateGoods } = this.form
    super.initFormTable()
    this.form.updateGoods = updateGoods
    this.unnamed = this.chosen.length === 0
  }

  /** Returns the same value for all organisations, because a product's rates are looked up independently of them. */
  protected override whose() {
    return ['']
  }
  override readonly pickerType = this.voucherType
  override pickerScope() {
    return { orgId: this.form.merchantId }
  }
  /** If organisations are chosen, a scanned code is only searched in the existing lines. */
  override get inDocument(): boolean {
    return this.chosen.length > 0
  }
  override get hidesPicker(): boolean {
    return this.selectId !== ''
  }
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    return { ...item, updateMasterWay: 0 }
  }
}
