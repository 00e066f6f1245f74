import { $calculate, roundHalfUp } from '@/common/calculate'
import { formatTwoToFourDecimals, money, toNumber } from '@/common/number-format'
import {
  type ChoiceField,
  createAmountField,
  createPriceField,
  createQuantityField,
  type LineField,
  type NumberField,
} from '@/documents/goods/line-popup'
import { openDialog } from '@/platform/dialogs'
import { isMissing } from '@/rules/amounts'
import { getPurchasePrice } from '@/rules/price-basis'
import { getKilogramsPerUnit, getQuantityLabel, isWeighed } from '@/rules/weights'
import { ContainerPopup } from '../container-popup'
import { SelectGoodsSupplier } from './pickers'
import type { PurchaseTask } from './purchase-task'
import SelectContainer from './SelectContainer.vue'

const createWeightField = (label: string, key: LineField, isEditable = true): NumberField =>
  createQuantityField(label, key, { isEditable, format: formatTwoToFourDecimals })

const purchaseFields = {
  ...({ unitCount: 'unitCount', unitPrice: 'unitPrice', amount: 'amount', ratio: 'purchaseRatio' } as const),
  ...({ gross: 'grossWeight', tare: 'tareWeight', count: 'count', price: 'price' } as const),
  ...({ totalGross: 'totalGrossWeight', totalTare: 'totalTareWeight' } as const),
}

/** The popup in which a buyer enters how much of a product they have bought, from which supplier and in which container. */
export class PurchaseTaskPopup extends ContainerPopup<PurchaseTask> {
  override readonly title = '设定采购数量'
  override readonly hasProductionDate = true
  override get isProductionDateRequired() {
    return false
  }
  override get fieldNames() {
    return purchaseFields
  }

  override setInitialValues(): void {
    const line = this.goodMsg
    if (this.isAddingLine) {
      // a product that the buyer adds is bought by its own unit, such as a box, so the ratio is 1. How many bottles are in the box only
      // matters when the warehouse accepts the product
      const price = getPurchasePrice(line)
      Object.assign(line, { purchaseRatio: 1, unitPrice: price, price })
    }
    line.purchaseUnit ||= line.unit
    if (!toNumber(line.purchaseRatio)) line.purchaseRatio = this.quantityPerContainer
    line.grossWeight = toNumber(line.grossWeight) || this.defaultQuantityPerContainer
    line.tareWeight ||= 0
    if (isMissing(line.totalGrossWeight)) this.calculateTotalWeights()
    this.copyExpectedPriceFromLine()
    // calculate the price of a container from the expected price of one piece
    if (!toNumber(line.unitPrice) && toNumber(line.price)) {
      this.setRoundedValue('unitPrice', $calculate.cheng(line.price, line.purchaseRatio), this.decimals)
    }
  }

  /**
   * Resets weight and price when the user chooses a container for a product that was bought loose. The new price is calculated once the
   * container has been weighed. A typed amount stays. The line's previous amount also stays, unless the user has typed a new price.
   */
  private resetWeightAndPrice(): void {
    this.goodMsg.grossWeight = 0
    if ('unitPrice' in this.typedValues)
      this.expectedPurchasePrice = $calculate.chu(this.getRawValue('unitPrice'), this.defaultQuantityPerContainer)
    else if (toNumber(this.operation.item.amount)) this.markFieldAsTyped('amount')
    this.forgetTypedValue('unitPrice')
    if ('amount' in this.typedValues) return
    this.setFieldValue('unitPrice', 0)
    this.setFieldValue('amount', this.calculateAmount())
  }

  protected getNumberFields(): NumberField[] {
    const { purchaseUnit = '', unit = '' } = this.goodMsg
    if (isWeighed(this.goodMsg)) {
      const each = `每（${purchaseUnit}）`
      return [
        createWeightField('采购数', 'unitCount'),
        createWeightField(`${each}毛重`, 'grossWeight'),
        createWeightField(`${each}皮重`, 'tareWeight'),
        createWeightField(`${each}净重`, 'purchaseRatio', false),
        createPriceField(`${each}单价`, 'unitPrice'),
        createAmountField('采购金额', 'amount', { isEditable: true }),
        createWeightField('毛重合计', 'totalGrossWeight', false),
        createWeightField('净重合计', 'count', false),
      ]
    }
    const isOwn = purchaseUnit === unit
    return [
      createQuantityField(isOwn ? '采购数量' : `采购（${purchaseUnit}）数`, 'unitCount'),
      ...(isOwn ? [] : [createWeightField(`包含（${unit}）数`, 'purchaseRatio')]),
      createPriceField('采购单价', 'unitPrice'),
      createQuantityField(`采购数量（${unit}）`, 'count', { isEditable: false }),
      createAmountField('采购金额', 'amount', { isEditable: true }),
    ]
  }

  override getChoiceFields(): ChoiceField[] {
    const { adviceCount, unit = '', supplierName, purchaseUnit = '', remark = '' } = this.goodMsg
    const { item } = this.operation
    const advice = {
      label: `建议采购${getQuantityLabel(item.purchaseUnit || item.unit)}`,
      text: `${money(adviceCount)}${unit}`,
    }
    const supplier = { label: '供应商', text: supplierName ?? '', placeholder: '请选择供应商' }
    const container = { label: '采购容器', text: purchaseUnit, openPicker: () => this.chooseContainer() }
    const setRemark = (text: string) => {
      this.goodMsg.remark = text
    }
    return [
      ...(this.isAddingLine ? [] : [advice]),
      { ...supplier, openPicker: () => this.chooseSupplier() },
      ...(isWeighed(this.goodMsg) ? [container] : []),
      { label: '备注', text: remark, placeholder: '请输入备注', setText: setRemark, isBelowNumbers: true },
    ]
  }

  private async chooseSupplier(): Promise<void> {
    const { merchantId: orgId, warehouseId } = this.page.form
    const row = await openDialog(SelectGoodsSupplier, { goodsId: this.goodMsg.goodsItemId, warehouseId, orgId })
    if (row) Object.assign(this.goodMsg, { supplierId: row.supplierId, supplierName: row.supplierName })
  }

  /** Lets the user choose a container. The tare is its empty weight, converted from kilograms to the product's own unit. */
  private async chooseContainer(): Promise<void> {
    const container = await openDialog(SelectContainer, {})
    if (!container) return
    const each = getKilogramsPerUnit(this.goodMsg.unit)
    const tareWeight = each ? roundHalfUp($calculate.chu(container.weight, each), 4) : 0
    // the default weight is only meant for loose products, so reset it. A weight that the user has typed is kept: it is a string, so it
    // never equals the default, which is a number
    if (this.isBoughtLoose && this.goodMsg.grossWeight === this.defaultQuantityPerContainer) this.resetWeightAndPrice()
    Object.assign(this.goodMsg, { purchaseUnit: container.name, tareWeight })
    this.calculateQuantityPerContainer()
    this.calculateTotals()
  }
}
