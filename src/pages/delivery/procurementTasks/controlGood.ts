import { $calculate, roundHalfUp } from '@/common/calculate'
import { formatExact, money, toNumber } from '@/common/number-format'
import {
  amount,
  type LineField,
  type PopupChoice,
  type PopupField,
  price,
  quantity,
} from '@/documents/goods/line-popup'
import { open } from '@/platform/dialogs'
import { isMissing } from '@/rules/amounts'
import { getPurchasePrice } from '@/rules/price-basis'
import { getKilograms, getQuantityLabel, isWeighed } from '@/rules/weights'
import { ContainerPopup } from '../container-popup'
import { SelectGoodsSupplier } from './pickers'
import type { PurchaseTask } from './purchase-task'
import SelectContainer from './SelectContainer.vue'

const weight = (label: string, key: LineField, typed = true): PopupField =>
  quantity(label, key, { typed, show: formatExact })

const purchaseFields = {
  ...({ unitCount: 'unitCount', unitPrice: 'unitPrice', amount: 'amount', ratio: 'purchaseRatio' } as const),
  ...({ gross: 'grossWeight', tare: 'tareWeight', count: 'count', price: 'price' } as const),
  ...({ totalGross: 'totalGrossWeight', totalTare: 'totalTareWeight' } as const),
}

/** The popup in which a buyer enters how much of a product they have bought, from which supplier and in which container. */
export class PurchaseTaskPopup extends ContainerPopup<PurchaseTask> {
  override readonly title = '设定采购数量'
  override readonly hasProductionDate = true
  override get isDateRequired() {
    return false
  }
  override get fieldNames() {
    return purchaseFields
  }

  override start(): void {
    const line = this.goodMsg
    if (this.isNew) {
      // a product that the buyer adds is bought by its own unit, such as a box; only the acceptance calculates small units, such as bottles
      const price = getPurchasePrice(line)
      Object.assign(line, { purchaseRatio: 1, unitPrice: price, price })
    }
    line.purchaseUnit ||= line.unit
    if (!toNumber(line.purchaseRatio)) line.purchaseRatio = this.netContent
    line.grossWeight = toNumber(line.grossWeight) || this.defaultContent
    line.tareWeight ||= 0
    if (isMissing(line.totalGrossWeight)) this.calculateTotalWeights()
    this.initExpectedPrice()
    // calculate the price of a container from the expected price of one piece
    if (!toNumber(line.unitPrice) && toNumber(line.price)) {
      this.putCalculated('unitPrice', $calculate.cheng(line.price, line.purchaseRatio), this.decimals)
    }
  }

  /**
   * Called when the user chooses a container for a product that was bought loose. The container isn't weighed yet. Once it is, its price
   * will be calculated from its content and the price per own unit. But an amount stays if the user has typed it, or if it was loaded and
   * the user hasn't typed a new price.
   */
  private prepareContainer(): void {
    this.goodMsg.grossWeight = 0
    if ('unitPrice' in this.typedValues)
      this.expectedPrice = $calculate.chu(this.getRawValue('unitPrice'), this.defaultContent)
    else if (toNumber(this.operation.item.amount)) this.markAsTyped('amount')
    this.forgetTypedValue('unitPrice')
    if ('amount' in this.typedValues) return
    this.put('unitPrice', 0)
    this.put('amount', this.calculateAmount())
  }

  protected getNumberFields(): PopupField[] {
    const { purchaseUnit = '', unit = '' } = this.goodMsg
    if (isWeighed(this.goodMsg)) {
      const each = `每（${purchaseUnit}）`
      return [
        weight('采购数', 'unitCount'),
        weight(`${each}毛重`, 'grossWeight'),
        weight(`${each}皮重`, 'tareWeight'),
        weight(`${each}净重`, 'purchaseRatio', false),
        price(`${each}单价`, 'unitPrice'),
        amount('采购金额', 'amount', { typed: true }),
        weight('毛重合计', 'totalGrossWeight', false),
        weight('净重合计', 'count', false),
      ]
    }
    const isOwn = purchaseUnit === unit
    return [
      quantity(isOwn ? '采购数量' : `采购（${purchaseUnit}）数`, 'unitCount'),
      ...(isOwn ? [] : [weight(`包含（${unit}）数`, 'purchaseRatio')]),
      price('采购单价', 'unitPrice'),
      quantity(`采购数量（${unit}）`, 'count', { typed: false }),
      amount('采购金额', 'amount', { typed: true }),
    ]
  }

  override getChoiceFields(): PopupChoice[] {
    const { adviceCount, unit = '', supplierName, purchaseUnit = '', remark = '' } = this.goodMsg
    const { item } = this.operation
    const advice = {
      label: `建议采购${getQuantityLabel(item.purchaseUnit || item.unit)}`,
      text: `${money(adviceCount)}${unit}`,
    }
    const supplier = { label: '供应商', text: supplierName ?? '', placeholder: '请选择供应商' }
    const container = { label: '采购容器', text: purchaseUnit, openPicker: () => this.pickContainer() }
    const write = (text: string) => {
      this.goodMsg.remark = text
    }
    return [
      ...(this.isNew ? [] : [advice]),
      { ...supplier, openPicker: () => this.pickSupplier() },
      ...(isWeighed(this.goodMsg) ? [container] : []),
      { label: '备注', text: remark, placeholder: '请输入备注', write, last: true },
    ]
  }

  private async pickSupplier(): Promise<void> {
    const { merchantId: orgId, warehouseId } = this.page.form
    const row = await open(SelectGoodsSupplier, { goodsId: this.goodMsg.goodsItemId, warehouseId, orgId })
    if (row) Object.assign(this.goodMsg, { supplierId: row.supplierId, supplierName: row.supplierName })
  }

  /** Lets the user choose a container. Its empty weight becomes the tare, converted from kilograms to the product's own unit. */
  private async pickContainer(): Promise<void> {
    const container = await open(SelectContainer, {})
    if (!container) return
    const each = getKilograms(this.goodMsg.unit)
    const tareWeight = each ? roundHalfUp($calculate.chu(container.weight, each), 4) : 0
    // The default weight of a loose product doesn't apply to a container. A typed weight stays: as a string, it never equals the default.
    if (this.isLoose && this.goodMsg.grossWeight === this.defaultContent) this.prepareContainer()
    Object.assign(this.goodMsg, { purchaseUnit: container.name, tareWeight })
    this.calculateContent()
    this.calculateTotals()
  }
}
