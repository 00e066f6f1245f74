import { divide, multiply, roundHalfUp } from '@/common/calculate'
import { formatTwoToFourDecimals, money, type Numeric, toNumber } from '@/common/number-format'
import {
  createAmountField,
  createPriceField,
  createQuantityField,
  type LineField,
  type LineText,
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

const createFourDecimalField = (label: string, key: LineField, { isEditable = true } = {}): NumberField =>
  createQuantityField(label, key, { isEditable, format: formatTwoToFourDecimals })

const purchaseFields = {
  containerCount: 'unitCount',
  containerPrice: 'unitPrice',
  amount: 'amount',
  quantityPerContainer: 'purchaseRatio',
  grossWeight: 'grossWeight',
  tareWeight: 'tareWeight',
  totalQuantity: 'count',
  pricePerUnit: 'price',
  totalGrossWeight: 'totalGrossWeight',
  totalTareWeight: 'totalTareWeight',
} as const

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

  /** Fills in missing values. The weights depend on the purchase unit, and the price depends on the weights. */
  override setInitialValues(): void {
    if (this.isAddingLine) this.setRatioAndPriceOfAddedProduct()
    this.goodMsg.purchaseUnit ||= this.goodMsg.unit
    this.fillInMissingWeights()
    this.fillInMissingPrice()
  }
  /**
   * A product that the buyer adds is bought by its own unit, such as a box. How many bottles are in the box only matters when the warehouse
   * accepts the product.
   */
  private setRatioAndPriceOfAddedProduct(): void {
    const price = getPurchasePrice(this.goodMsg)
    Object.assign(this.goodMsg, { purchaseRatio: 1, unitPrice: price, price })
  }
  /** Fills in how much a purchase unit holds and weighs. For loose products, both are the same: 1 斤 holds and weighs 0.5 kg. */
  private fillInMissingWeights(): void {
    const line = this.goodMsg
    if (!toNumber(line.purchaseRatio)) line.purchaseRatio = this.initialQuantityPerContainer
    line.grossWeight = toNumber(line.grossWeight) || this.defaultQuantityPerContainer
    line.tareWeight ||= 0
    if (isMissing(line.totalGrossWeight)) this.calculateTotalWeights()
  }
  private fillInMissingPrice(): void {
    const { unitPrice, price, purchaseRatio } = this.goodMsg
    this.setExpectedPurchasePrice()
    if (toNumber(unitPrice) || !toNumber(price)) return
    this.setRoundedValue('containerPrice', multiply(price, purchaseRatio), this.decimals)
  }

  /** Removes the default weight and the price, because the user has to weigh the container first. A typed or paid amount stays. */
  private removeDefaultWeightAndPrice(): void {
    const { goodMsg: line } = this
    line.grossWeight = 0

    const hasTypedPrice = 'unitPrice' in this.typedValues
    const hasPaidAmount = toNumber(this.operation.item.amount) !== 0
    if (hasTypedPrice) {
      this.rememberTypedPricePerUnit()
    } else if (hasPaidAmount) {
      // only typed amounts are kept, here and after later changes
      this.markFieldAsTyped('amount')
    }

    const mustKeepAmount = 'amount' in this.typedValues
    if (mustKeepAmount) return
    line.unitPrice = 0
    line.amount = this.calculateAmountFromPrice()
  }
  /**
   * Remembers the typed price as the price of one product unit, such as 1 kg. Once the user has weighed the container, its price is
   * calculated from the price per unit.
   */
  private rememberTypedPricePerUnit(): void {
    this.expectedPurchasePrice = divide(this.goodMsg.unitPrice, this.defaultQuantityPerContainer)
    this.unmarkFieldAsTyped('unitPrice')
  }

  protected getNumberFields(): NumberField[] {
    return isWeighed(this.goodMsg) ? this.getWeighedProductFields() : this.getCountedProductFields()
  }
  /** Returns the fields for weighed products. The quantity per container (`purchaseRatio`) and the total one (`count`) are net weights. */
  private getWeighedProductFields(): NumberField[] {
    const { purchaseUnit = '' } = this.goodMsg
    // for example "每（筐）" (per crate)
    const each = `每（${purchaseUnit}）`
    return [
      createFourDecimalField('采购数', 'unitCount'),
      createFourDecimalField(`${each}毛重`, 'grossWeight'),
      createFourDecimalField(`${each}皮重`, 'tareWeight'),
      createFourDecimalField(`${each}净重`, 'purchaseRatio', { isEditable: false }),
      createPriceField(`${each}单价`, 'unitPrice'),
      createAmountField('采购金额', 'amount', { isEditable: true }),
      createFourDecimalField('毛重合计', 'totalGrossWeight', { isEditable: false }),
      createFourDecimalField('净重合计', 'count', { isEditable: false }),
    ]
  }
  private getCountedProductFields(): NumberField[] {
    const { purchaseUnit = '', unit = '' } = this.goodMsg
    const hasContainer = purchaseUnit !== unit
    return [
      createQuantityField(hasContainer ? `采购（${purchaseUnit}）数` : '采购数量', 'unitCount'),
      ...(hasContainer ? [createFourDecimalField(`包含（${unit}）数`, 'purchaseRatio')] : []),
      createPriceField('采购单价', 'unitPrice'),
      createQuantityField(`采购数量（${unit}）`, 'count', { isEditable: false }),
      createAmountField('采购金额', 'amount', { isEditable: true }),
    ]
  }

  override getLineTexts(): LineText[] {
    const { supplierName, purchaseUnit = '' } = this.goodMsg
    const fields: LineText[] = this.isAddingLine ? [] : [this.suggestedQuantity]
    fields.push({
      label: '供应商',
      text: supplierName ?? '',
      placeholder: '请选择供应商',
      openPicker: () => this.chooseSupplier(),
    })
    if (isWeighed(this.goodMsg)) {
      fields.push({ label: '采购容器', text: purchaseUnit, openPicker: () => this.chooseContainer() })
    }
    return [...fields, this.remarkText]
  }
  private get suggestedQuantity(): LineText {
    const { adviceCount, unit = '' } = this.goodMsg
    const { item: originalLine } = this.operation
    const label = `建议采购${getQuantityLabel(originalLine.purchaseUnit || originalLine.unit)}`
    return { label, text: `${money(adviceCount)}${unit}` }
  }
  private get remarkText(): LineText {
    const { remark = '' } = this.goodMsg
    return {
      label: '备注',
      text: remark,
      placeholder: '请输入备注',
      setText: text => {
        this.goodMsg.remark = text
      },
      isBelowNumbers: true,
    }
  }

  private async chooseSupplier(): Promise<void> {
    const { merchantId: orgId, warehouseId } = this.page.form
    const row = await openDialog(SelectGoodsSupplier, { goodsId: this.goodMsg.goodsItemId, warehouseId, orgId })
    if (row) Object.assign(this.goodMsg, { supplierId: row.supplierId, supplierName: row.supplierName })
  }

  /** Lets the user choose a container, such as a crate. It becomes the purchase unit, and its empty weight the tare. */
  private async chooseContainer(): Promise<void> {
    const container = await openDialog(SelectContainer, {})
    if (!container) return

    const tareWeight = this.convertKilogramsToProductUnit(container.weight)
    // the default weight is that of the old purchase unit, such as 0.5 kg for 1 斤
    if (this.hasDefaultWeight) this.removeDefaultWeightAndPrice()
    Object.assign(this.goodMsg, { purchaseUnit: container.name, tareWeight })

    this.calculateQuantityPerContainer()
    this.calculateTotals()
  }
  /** Whether the gross weight is still the default for a product without a container. */
  private get hasDefaultWeight(): boolean {
    const hasTypedWeight = 'grossWeight' in this.typedValues
    if (!this.isBoughtLoose || hasTypedWeight) return false
    return this.goodMsg.grossWeight === this.defaultQuantityPerContainer
  }
  /** Returns a weight in the product's own unit, or 0 if that isn't a unit of weight. */
  private convertKilogramsToProductUnit(kilograms: Numeric): number {
    const kilogramsPerUnit = getKilogramsPerUnit(this.goodMsg.unit)
    return kilogramsPerUnit ? roundHalfUp(divide(kilograms, kilogramsPerUnit), 4) : 0
  }
}
