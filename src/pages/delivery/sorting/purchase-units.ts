import { Behaviour, shallow } from '@/common/behaviour'
import { $calculate } from '@/common/calculate'
import { $http, byContent, isDone, isRefused, read, reading, sending, tellUndone } from '@/common/http'
import { type Numeric, toNumber, whole } from '@/common/number-format'
import { toast, toastSuccess } from '@/platform/overlay'
import { isWeighed } from '@/rules/weights'

/** What a goods is also taken in: a box, a crate. The server's other fields ride along. */
export interface PurchaseUnit {
  purchaseUnit?: string
  /** How many of the goods' own unit it holds; of weighed goods, what its content weighs. */
  purchaseRatio?: Numeric
  grossWeight?: Numeric
  tareWeight?: Numeric
}

/** The goods whose units they are. */
interface UnitGoods {
  goodsId?: string
  unit?: string
  hasWeigh?: Numeric
}

const figures = ['purchaseRatio', 'grossWeight', 'tareWeight'] as const
const isSame = (one: PurchaseUnit, other: PurchaseUnit) =>
  one.purchaseUnit === other.purchaseUnit && figures.every(key => toNumber(one[key]) === toNumber(other[key]))

const PATH = 'delivery/deliveryPurchaseUnits'

/** The units in which one goods is taken. */
export class PurchaseUnits extends Behaviour {
  /** As the server has them; nothing until they have come: a list that isn't there can't be added to. */
  stored: readonly PurchaseUnit[] | undefined = shallow(undefined)

  /** Nobody knows whether they lie there: their answers were lost. */
  private lost: readonly PurchaseUnit[] = []

  constructor(readonly goods: UnitGoods) {
    super()
  }

  private isOwn({ purchaseUnit, purchaseRatio }: PurchaseUnit): boolean {
    return purchaseUnit === this.goods.unit && toNumber(purchaseRatio) === 1
  }

  /** With the goods' own unit, which is never stored. */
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

  /** Stores the goods' whole list with one more; true when it lies there. */
  async add(unit: PurchaseUnit): Promise<boolean> {
    // a colleague may have added another one meanwhile
    const stored = await this.load()
    if (!stored) return false
    // what an answer that was lost has added is put right, not added again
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

/** A unit that is being added. */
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

  /** One of the two weights has been typed. They are compared once both are there. */
  weighed(): void {
    if (this.tooHeavy && toNumber(this.grossWeight) > 0) {
      toast('皮重不能大于等于毛重')
      this.tareWeight = '0'
    }
    this.grossWeight = whole(this.grossWeight)
    this.tareWeight = whole(this.tareWeight)
    if (!this.tooHeavy) this.purchaseRatio = whole($calculate.jian(this.grossWeight, this.tareWeight))
  }

  /** True when it is stored. */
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
