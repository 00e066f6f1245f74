import { subtract } from '@/common/calculate'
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

  /** New units that the server may or may not have saved, because its response was lost. The user may add them again. */
  private unconfirmedUnits: readonly PurchaseUnit[] = []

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
    // the response is empty if the product has no units yet
    const noUnits: readonly PurchaseUnit[] = []
    const units = await loadWithSpinner('加载中', () =>
      loadContentOrShowError(path, {}, { successRule: treatContentAsSuccess, defaultContent: noUnits }),
    )
    const hasFailed = !Array.isArray(units)
    if (hasFailed) return undefined

    this.savedUnits = units
    return units
  }

  /** Adds a unit. Returns whether the server has saved it. */
  async addUnit(unit: PurchaseUnit): Promise<boolean> {
    // the save replaces the whole list, so include the units that colleagues have added in the meantime
    const currentUnits = await this.loadUnits()
    if (!currentUnits) return false

    const reply = await this.sendUnits([...this.getUnitsToKeep(currentUnits, unit), unit])
    if (isSuccess(reply)) {
      toastSuccess('保存成功')
      this.markAsConfirmed(unit)
      return true
    }

    showWhyChangeFailed(reply, '保存失败')
    const mayBeSaved = !isFailure(reply)
    if (mayBeSaved) this.unconfirmedUnits = [...this.unconfirmedUnits, unit]
    return false
  }
  private markAsConfirmed({ purchaseUnit }: PurchaseUnit): void {
    this.unconfirmedUnits = this.unconfirmedUnits.filter(unit => unit.purchaseUnit !== purchaseUnit)
  }
  private sendUnits(unitList: readonly PurchaseUnit[]) {
    const body = { goodsId: this.goods.goodsId, unitList }
    return sendWithSpinner('加载中', () => $http.postJSON(`${PATH}/create`, body))
  }
  /** Returns the saved units that stay in the list when `newUnit` is added. */
  private getUnitsToKeep(savedUnits: readonly PurchaseUnit[], newUnit: PurchaseUnit): PurchaseUnit[] {
    // `selectableUnits` always contains the product's own unit, so it needn't be saved
    return savedUnits.filter(saved => !this.isProductsOwnUnit(saved) && !this.isFromEarlierAttempt(saved, newUnit))
  }
  /** Whether a saved unit comes from an earlier attempt to add `newUnit`, whose response was lost. */
  private isFromEarlierAttempt(saved: PurchaseUnit, newUnit: PurchaseUnit): boolean {
    const hasSameName = saved.purchaseUnit === newUnit.purchaseUnit
    return hasSameName && this.unconfirmedUnits.some(unit => isSameUnit(unit, saved))
  }
}

const TARE_TOO_HIGH = '皮重不能大于等于毛重'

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

  /** Runs after the user has typed the gross weight or the tare. Checks and formats both, and calculates the net weight. */
  completeWeights(): void {
    this.resetWrongTare()
    this.grossWeight = formatTwoToFourDecimals(this.grossWeight)
    this.tareWeight = formatTwoToFourDecimals(this.tareWeight)
    this.calculateNetWeight()
  }
  private resetWrongTare(): void {
    // without a gross weight, the tare isn't wrong: the user has typed it first
    const hasGrossWeight = toNumber(this.grossWeight) > 0
    if (!hasGrossWeight || !this.isTareTooHigh) return
    toast(TARE_TOO_HIGH)
    this.tareWeight = '0'
  }
  /** Calculates the net weight, which is stored in `purchaseRatio`. It is unknown as long as the gross weight is missing. */
  private calculateNetWeight(): void {
    if (this.isTareTooHigh) return
    this.purchaseRatio = formatTwoToFourDecimals(subtract(this.grossWeight, this.tareWeight))
  }

  private findValidationError(): string | undefined {
    if (!this.purchaseUnit.trim()) return '请输入包装单位'
    return this.isTareTooHigh ? TARE_TOO_HIGH : undefined
  }
  /** Validates and saves the unit. Returns whether the server has saved it. */
  async save(): Promise<boolean> {
    const error = this.findValidationError()
    if (error) {
      toast(error)
      return false
    }
    if (this.isSaving) return false

    this.isSaving = true
    try {
      return await this.units.addUnit({
        purchaseUnit: this.purchaseUnit.trim(),
        purchaseRatio: toNumber(this.purchaseRatio),
        grossWeight: toNumber(this.grossWeight),
        tareWeight: toNumber(this.tareWeight),
      })
    } finally {
      this.isSaving = false
    }
  }
}
