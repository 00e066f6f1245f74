import { $calculate } from '@/common/calculate'
import {
  $http,
  isFailure,
  isSuccess,
  loadContentOrShowError,
  loadWithSpinner,
  sendWithSpinner,
  showWhyChangeFailed,
  treatContentAsSuccess,
} from '@/common/http'
import { formatTwoToFourDecimals, type Numeric, toNumber } from '@/common/number-format'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import { toast, toastSuccess } from '@/platform/overlay'
import { isWeighed } from '@/rules/weights'

/**
 * A unit in which a product can be picked, such as a box or a crate. Units from the server have more fields, which are sent back unchanged.
 */
export interface PurchaseUnit {
  purchaseUnit?: string
  /** How many of the product's own units one purchase unit contains. For a weighed product, this is the net weight. */
  purchaseRatio?: Numeric
  grossWeight?: Numeric
  tareWeight?: Numeric
}

/** The product that the units belong to. */
interface UnitGoods {
  goodsId?: string
  unit?: string
  hasWeigh?: Numeric
}

const numberFields = ['purchaseRatio', 'grossWeight', 'tareWeight'] as const
const isSameUnit = (one: PurchaseUnit, other: PurchaseUnit) =>
  one.purchaseUnit === other.purchaseUnit && numberFields.every(key => toNumber(one[key]) === toNumber(other[key]))

const PATH = 'delivery/deliveryPurchaseUnits'

/** The units in which a product can be picked. */
export class PurchaseUnits extends ReactiveObject {
  /** The units on the server. Undefined until they are loaded. Until then, no unit can be added, because a save replaces the whole list. */
  savedUnits: readonly PurchaseUnit[] | undefined = shallowField(undefined)

  /** New units that the server may or may not have saved, because its response was lost. */
  private possiblySavedUnits: readonly PurchaseUnit[] = []

  constructor(readonly goods: UnitGoods) {
    super()
  }

  private isProductsOwnUnit({ purchaseUnit, purchaseRatio }: PurchaseUnit): boolean {
    return purchaseUnit === this.goods.unit && toNumber(purchaseRatio) === 1
  }

  /** The units that the user can choose. `addUnit` doesn't save the product's own unit, so it is added here if it is missing. */
  get selectableUnits(): readonly PurchaseUnit[] {
    const { savedUnits = [], goods } = this
    if (savedUnits.some(unit => this.isProductsOwnUnit(unit))) return savedUnits

    const ownUnit: PurchaseUnit = { purchaseUnit: goods.unit, purchaseRatio: 1 }
    if (isWeighed(goods)) Object.assign(ownUnit, { grossWeight: 0, tareWeight: 0 })
    return [...savedUnits, ownUnit]
  }

  /** Loads the product's units, and returns them. Returns undefined if that fails. */
  async loadUnits(): Promise<readonly PurchaseUnit[] | undefined> {
    const path = `${PATH}/${encodeURIComponent(this.goods.goodsId ?? '')}/getGoodsUnits`
    const unitsIfResponseIsEmpty: readonly PurchaseUnit[] = []
    const units = await loadWithSpinner('加载中', () =>
      loadContentOrShowError(path, {}, { successRule: treatContentAsSuccess, defaultContent: unitsIfResponseIsEmpty }),
    )
    if (!Array.isArray(units)) return undefined
    this.savedUnits = units
    return units
  }

  /** Adds a unit. Returns whether the server has saved it. */
  async addUnit(unit: PurchaseUnit): Promise<boolean> {
    // the save replaces the whole list, to which a colleague may have added another unit in the meantime
    const currentUnits = await this.loadUnits()
    if (!currentUnits) return false

    const body = { goodsId: this.goods.goodsId, unitList: [...this.getUnitsToKeep(currentUnits, unit), unit] }
    const reply = await sendWithSpinner('加载中', () => $http.postJSON(`${PATH}/create`, body))
    if (isSuccess(reply)) {
      toastSuccess('保存成功')
      this.possiblySavedUnits = this.possiblySavedUnits.filter(({ purchaseUnit }) => purchaseUnit !== unit.purchaseUnit)
      return true
    }

    showWhyChangeFailed(reply, '保存失败')
    // without a clear response, the server may have saved the unit
    const mayBeSaved = !isFailure(reply)
    if (mayBeSaved) this.possiblySavedUnits = [...this.possiblySavedUnits, unit]
    return false
  }
  /**
   * Returns the units on the server that stay in the list when `newUnit` is added. Two kinds of units are left out:
   * - the product's own unit, because `selectableUnits` adds it even if it isn't saved
   * - a unit with the same name as `newUnit`, if the user has added it before without getting a response. `newUnit` replaces it.
   */
  private getUnitsToKeep(currentUnits: readonly PurchaseUnit[], newUnit: PurchaseUnit): PurchaseUnit[] {
    const isReplaced = (saved: PurchaseUnit) =>
      saved.purchaseUnit === newUnit.purchaseUnit && this.possiblySavedUnits.some(unit => isSameUnit(saved, unit))
    return currentUnits.filter(saved => !this.isProductsOwnUnit(saved) && !isReplaced(saved))
  }
}

export class NewUnitForm extends ReactiveObject {
  purchaseUnit = ''
  purchaseRatio = '0.00'
  grossWeight = '0.00'
  tareWeight = '0.00'
  private isSaving = false

  constructor(private readonly units: PurchaseUnits) {
    super()
  }

  private get isTareTooHigh(): boolean {
    return toNumber(this.tareWeight) > 0 && toNumber(this.tareWeight) >= toNumber(this.grossWeight)
  }

  /**
   * Calculates the net weight, which is stored in `purchaseRatio`, after the user has typed the gross weight or the tare. If the tare is
   * too high, the user sees an error, and the tare becomes 0.
   */
  resetWrongTareAndCalculateNetWeight(): void {
    // without a gross weight, the user has typed the tare first, and it isn't wrong
    const hasGrossWeight = toNumber(this.grossWeight) > 0
    if (hasGrossWeight && this.isTareTooHigh) {
      toast('皮重不能大于等于毛重')
      this.tareWeight = '0'
    }
    this.grossWeight = formatTwoToFourDecimals(this.grossWeight)
    this.tareWeight = formatTwoToFourDecimals(this.tareWeight)

    const netWeight = $calculate.jian(this.grossWeight, this.tareWeight)
    if (!this.isTareTooHigh) this.purchaseRatio = formatTwoToFourDecimals(netWeight)
  }

  /** Validates and saves the unit. Returns whether the server has saved it. */
  async save(): Promise<boolean> {
    const purchaseUnit = this.purchaseUnit.trim()
    if (!purchaseUnit) {
      toast('请输入包装单位')
      return false
    }
    if (this.isTareTooHigh) {
      toast('皮重不能大于等于毛重')
      return false
    }
    if (this.isSaving) return false

    this.isSaving = true
    const isSaved = await this.units.addUnit({
      purchaseUnit,
      purchaseRatio: toNumber(this.purchaseRatio),
      grossWeight: toNumber(this.grossWeight),
      tareWeight: toNumber(this.tareWeight),
    })
    this.isSaving = false
    return isSaved
  }
}
