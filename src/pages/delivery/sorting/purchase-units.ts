import { Behaviour, shallow } from '@/common/behaviour'
import { $calculate } from '@/common/calculate'
import { $http, byContent, isDone, isRefused, read, reading, sending, tellUndone } from '@/common/http'
import { type Numeric, toNumber, whole } from '@/common/number-format'
import { toast, toastSuccess } from '@/platform/overlay'
import { isWeighed } from '@/rules/weights'

/**
 * A unit in which a product can be picked, such as a box or a crate. Units from the server have more fields, which are sent back unchanged.
 */
export interface PurchaseUnit {
  purchaseUnit?: string
  /** How many of the product's own units it contains. For weighed products, its net weight. */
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

const figures = ['purchaseRatio', 'grossWeight', 'tareWeight'] as const
const isSame = (one: PurchaseUnit, other: PurchaseUnit) =>
  one.purchaseUnit === other.purchaseUnit && figures.every(key => toNumber(one[key]) === toNumber(other[key]))

const PATH = 'delivery/deliveryPurchaseUnits'

/** The units in which a product can be picked. */
export class PurchaseUnits extends Behaviour {
  /** The units on the server. Undefined until they are loaded: a new unit can't be added before, because the whole list is saved. */
  stored: readonly PurchaseUnit[] | undefined = shallow(undefined)

  /** New units that may or may not have been saved, because the response was lost. */
  private lost: readonly PurchaseUnit[] = []

  constructor(readonly goods: UnitGoods) {
    super()
  }

  private isOwn({ purchaseUnit, purchaseRatio }: PurchaseUnit): boolean {
    return purchaseUnit === this.goods.unit && toNumber(purchaseRatio) === 1
  }

  /** The units that the user can choose: the saved ones and the product's own unit, which is never saved. */
  get offered(): readonly PurchaseUnit[] {
    const { stored = [], goods } = this
    if (stored.some(unit => this.isOwn(unit))) return stored
    const weights = isWeighed(goods) && { grossWeight: 0, tareWeight: 0 }
    return [...stored, { purchaseUnit: goods.unit, purchaseRatio: 1, ...weights }]
  }

  async load(): Promise<readonly PurchaseUnit[] | undefined> {
    const path = `${PATH}/${encodeURIComponent(this.goods.goodsId ?? '')}/getGoodsUnits`
    const units = await reading('加载中', () => read<readonly PurchaseUnit[]>(path, {}, byContent, []))
    if (!Array.isArray(units)) return undefined
    this.stored = units
    return units
  }

  /** Adds a unit, by saving the product's whole list of units. Returns whether the server has saved it. */
  async add(unit: PurchaseUnit): Promise<boolean> {
    // a colleague may have added another unit in the meantime
    const stored = await this.load()
    if (!stored) return false
    // if this unit was already saved but the response was lost, replace it instead of adding it twice
    const isAgain = (one: PurchaseUnit) => one.purchaseUnit === unit.purchaseUnit
    const added = (one: PurchaseUnit) => isAgain(one) && this.lost.some(other => isSame(one, other))
    const unitList = [...stored.filter(one => !this.isOwn(one) && !added(one)), unit]
    const { goodsId } = this.goods
    const reply = await sending('加载中', () => $http.postJSON(`${PATH}/create`, { goodsId, unitList }))
    if (isDone(reply)) toastSuccess('保存成功')
    else tellUndone(reply, '保存失败')
    if (isDone(reply)) this.lost = this.lost.filter(one => !isAgain(one))
    else if (!isRefused(reply)) this.lost = [...this.lost, unit]
    return isDone(reply)
  }
}

/** The form for a new unit. */
export class NewUnit extends Behaviour {
  purchaseUnit = ''
  purchaseRatio = '0.00'
  grossWeight = '0.00'
  tareWeight = '0.00'
  private busy = false

  constructor(private readonly units: PurchaseUnits) {
    super()
  }

  private get tooHeavy(): boolean {
    return toNumber(this.tareWeight) > 0 && toNumber(this.tareWeight) >= toNumber(this.grossWeight)
  }

  /** Called when the user has typed one of the two weights. Compares them as soon as both are known, and calculates the net weight. */
  weighed(): void {
    if (this.tooHeavy && toNumber(this.grossWeight) > 0) {
      toast('皮重不能大于等于毛重')
      this.tareWeight = '0'
    }
    this.grossWeight = whole(this.grossWeight)
    this.tareWeight = whole(this.tareWeight)
    if (!this.tooHeavy) this.purchaseRatio = whole($calculate.jian(this.grossWeight, this.tareWeight))
  }

  /** Returns whether the unit was saved. */
  async save(): Promise<boolean> {
    const purchaseUnit = this.purchaseUnit.trim()
    if (!purchaseUnit) toast('请输入包装单位')
    else if (this.tooHeavy) toast('皮重不能大于等于毛重')
    if (!purchaseUnit || this.tooHeavy || this.busy) return false
    this.busy = true
    const { purchaseRatio, grossWeight, tareWeight } = this
    const stored = await this.units.add({
      purchaseUnit,
      purchaseRatio: toNumber(purchaseRatio),
      grossWeight: toNumber(grossWeight),
      tareWeight: toNumber(tareWeight),
    })
    this.busy = false
    return stored
  }
}
