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

/** The rates that a supplier leaves the house of what his goods sell for. They are final once the document is saved. */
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
  /** It wasn't saved for some: what is to be for some after all still needs them. */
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
          // the lines are the former one's goods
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

  /** Rates are looked up alike, whomever they are for. */
  protected override whose() {
    return ['']
  }
  override readonly pickerType = this.voucherType
  override pickerScope() {
    return { orgId: this.form.merchantId }
  }
  /** Where organisations are chosen, codes find the lines that there are. */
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
