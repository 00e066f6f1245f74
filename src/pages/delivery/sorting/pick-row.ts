import { $calculate, fixed } from '@/common/calculate'
import { idKey } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { isMissing } from '@/rules/amounts'
import { isWeighed, kilogramsIn } from '@/rules/weights'

/** How the rows of a sorting task are made: one for each goods, or one for each store. */
export type SummaryMethod = 'GOODS' | 'BRANCH'

/** A store, or a customer, for whom goods are picked. */
interface Receiver {
  merchantId?: string
  merchantNo?: string
  merchantName?: string
  customerId?: string
  customerNo?: string
  customerName?: string
}

/** One goods for one store. */
export interface PickLine extends GoodsLine, Receiver {}

/** By what a line is known when it is loaded again: its goods and whom they are for, as a pick names them. */
export const keyOfLine = ({ goodsItemId, merchantId, customerId, warehouseId }: PickLine): string =>
  [goodsItemId, merchantId, customerId, warehouseId].map(idKey).join()

/** What a row says of its goods, and a line may leave out. */
const headFields = ['no', 'code', 'name', 'img', 'goodsSpec', 'boxedNum', 'unit', 'hasWeigh'] as const

/** A goods with the stores that want it, or a store with the goods that it wants. */
export interface PickRow extends Receiver, Pick<GoodsLine, 'goodsItemId' | (typeof headFields)[number]> {
  spell?: string
  merchantLinker?: string
  merchantPhone?: string
  /** What the stores asked for, what is to be picked, what has been, and what is left. */
  applyCount?: Numeric
  adviceCount?: Numeric
  count?: Numeric
  noPickingCount?: Numeric
  details?: readonly PickLine[]
}

/** By what a store is searched for. */
export const receiverFields = ['merchantNo', 'merchantName', 'customerNo', 'customerName'] as const

export const receiverName = ({ merchantName, customerName }: Receiver): string =>
  [merchantName, customerName].filter(Boolean).join(' ')
export const receiverNo = ({ merchantNo, customerNo }: Receiver): string =>
  [merchantNo, customerNo].filter(Boolean).join(' ')

/** A line as it is picked: what it lacks comes from its goods' row, and from what nobody has said otherwise. */
export function opened(line: PickLine, row: PickRow): PickLine {
  const full: PickLine = { ...line }
  const fill = <Field extends keyof PickLine>(field: Field, value: PickLine[Field]) => {
    if (isMissing(full[field])) full[field] = value
  }
  for (const field of headFields) fill(field, row[field])
  fill('purchaseUnit', full.unit)
  if (!isWeighed(full)) {
    // a server may say 0 where nothing has been picked yet
    if (!toNumber(full.purchaseRatio)) full.purchaseRatio = 1
  } else {
    fill('unitCount', 0)
    Object.assign(full, heldWeight(full))
    fill('grossWeight', 1)
    fill('tareWeight', 1)
  }
  return full
}

/** Whether what is picked is put on the scales piece by piece: boxes, or goods that are themselves counted. */
export const hasWeights = (line: PickLine): boolean =>
  isWeighed(line) && !(kilogramsIn(line.unit) && kilogramsIn(line.purchaseUnit))

/** What a box weighs, full and empty, where only the other is known, or neither: it holds what the server says. */
export function heldWeight(line: PickLine): Partial<PickLine> {
  const { purchaseRatio, grossWeight, tareWeight } = line
  if (!hasWeights(line) || !toNumber(purchaseRatio)) return {}
  if (!toNumber(grossWeight)) {
    return { grossWeight: $calculate.jia(purchaseRatio, tareWeight), tareWeight: toNumber(tareWeight) }
  }
  return toNumber(tareWeight) ? {} : { tareWeight: Math.max($calculate.jian(grossWeight, purchaseRatio), 0) }
}

/**
 * What follows from the figures of a pick. Between two units of weight the ratio says how many of the picked one make one of
 * the goods' own; otherwise, how many of the goods' own one picked holds.
 */
export function totalsOf(line: PickLine): Partial<PickLine> {
  const { unitCount, unit, purchaseUnit, purchaseRatio, grossWeight, tareWeight } = line
  const times = (one: unknown) => fixed($calculate.cheng(one, unitCount), 4)
  if (!isWeighed(line)) return { totalCount: times(purchaseRatio) }
  if (!hasWeights(line)) {
    const ratio = $calculate.chu(kilogramsIn(unit), kilogramsIn(purchaseUnit))
    return { purchaseRatio: ratio, totalCount: fixed($calculate.chu(unitCount, ratio), 4) }
  }
  const net = $calculate.jian(grossWeight, tareWeight)
  return {
    purchaseRatio: net,
    totalCount: times(net),
    totalGrossWeight: times(grossWeight),
    totalTareWeight: times(tareWeight),
  }
}
