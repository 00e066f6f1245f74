import { add, divide, multiply, roundLikeToFixed, subtract } from '@/common/calculate'
import { idToString } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { isMissing } from '@/rules/amounts'
import { getKilogramsPerUnit, isWeighed } from '@/rules/weights'

/** Whether each row of a sorting task is a product ("GOODS") or a store ("BRANCH"). */
export type SummaryMethod = 'GOODS' | 'BRANCH'

/** A store or customer for whom products are picked. */
interface Receiver {
  merchantId?: string
  merchantNo?: string
  merchantName?: string
  customerId?: string
  customerNo?: string
  customerName?: string
}

/** A product that is picked for one store or customer. */
export interface PickLine extends GoodsLine, Receiver {}

/**
 * Returns a key that identifies a line even after a reload. It consists of the ids that are sent to the server when the line is picked:
 * product, store, customer and warehouse.
 */
export const getLineKey = ({ goodsItemId, merchantId, customerId, warehouseId }: PickLine): string =>
  [goodsItemId, merchantId, customerId, warehouseId].map(idToString).join()

/** The product fields that can be missing in a line, because the row already contains them. */
const productFields = ['no', 'code', 'name', 'img', 'goodsSpec', 'boxedNum', 'unit', 'hasWeigh'] as const

/** A product with the stores that need it, or a store with the products that it needs. */
export interface PickRow extends Receiver, Pick<GoodsLine, 'goodsItemId' | (typeof productFields)[number]> {
  spell?: string
  merchantLinker?: string
  merchantPhone?: string
  /** The requested, the suggested, the picked and the remaining quantity. */
  applyCount?: Numeric
  adviceCount?: Numeric
  count?: Numeric
  noPickingCount?: Numeric
  details?: readonly PickLine[]
}

/** The fields that are searched for the number or name of a store or customer. */
export const receiverFields = ['merchantNo', 'merchantName', 'customerNo', 'customerName'] as const

export const getStoreOrCustomerName = ({ merchantName, customerName }: Receiver): string =>
  [merchantName, customerName].filter(Boolean).join(' ')
export const getStoreOrCustomerNumber = ({ merchantNo, customerNo }: Receiver): string =>
  [merchantNo, customerNo].filter(Boolean).join(' ')

function setIfMissing<Field extends keyof PickLine>(line: PickLine, field: Field, value: PickLine[Field]): void {
  if (isMissing(line[field])) line[field] = value
}

/** Stands for unknown weights. With the same gross weight and tare, the net weight is 0, so the popup requires the real ones. */
const PLACEHOLDER_WEIGHT = 1

/** Fills in the missing fields that picking needs: product fields are copied from the row, units and weights get default values. */
export function fillInMissingLineFields(line: PickLine, row: PickRow): PickLine {
  const completeLine: PickLine = { ...line }
  for (const field of productFields) setIfMissing(completeLine, field, row[field])
  setIfMissing(completeLine, 'purchaseUnit', completeLine.unit)

  if (isWeighed(completeLine)) {
    setIfMissing(completeLine, 'unitCount', 0)
    Object.assign(completeLine, calculateMissingWeights(completeLine))
    setIfMissing(completeLine, 'grossWeight', PLACEHOLDER_WEIGHT)
    setIfMissing(completeLine, 'tareWeight', PLACEHOLDER_WEIGHT)
  } else if (!toNumber(completeLine.purchaseRatio)) {
    // the server may send 0 until something has been picked
    completeLine.purchaseRatio = 1
  }
  return completeLine
}

/**
 * Whether a product is weighed in containers such as crates, so that it has a gross weight and a tare. False if both its own unit and the
 * unit in which it is picked are units of weight.
 */
export const isWeighedInCrates = (line: PickLine): boolean =>
  isWeighed(line) && !(getKilogramsPerUnit(line.unit) && getKilogramsPerUnit(line.purchaseUnit))

/** Calculates the missing gross weight or tare of a crate from its net weight, which the server sends as `purchaseRatio`. */
export function calculateMissingWeights(line: PickLine): Partial<PickLine> {
  const netWeight = toNumber(line.purchaseRatio)
  const grossWeight = toNumber(line.grossWeight)
  const tareWeight = toNumber(line.tareWeight)
  if (!isWeighedInCrates(line) || netWeight === 0) return {}

  // if both weights are missing, the tare becomes 0
  if (grossWeight === 0) return { grossWeight: add(netWeight, tareWeight), tareWeight }
  if (tareWeight === 0) return { tareWeight: Math.max(subtract(grossWeight, netWeight), 0) }
  return {}
}

/** Calculates the total quantity and weights of a picked line, and the `purchaseRatio` of a weighed product. */
export function calculatePickTotals(line: PickLine): Partial<PickLine> {
  if (isWeighedInCrates(line)) return calculateCrateTotals(line)
  if (isWeighed(line)) return calculateLooseWeight(line)
  // for example, 3 boxes of 12 bottles
  return { totalCount: multiplyByCount(line, line.purchaseRatio) }
}

const multiplyByCount = ({ unitCount }: PickLine, value: unknown) => roundLikeToFixed(multiply(value, unitCount), 4)

/** Calculates how much a crate holds (`purchaseRatio`), and the totals of all crates, such as 3 crates with 20 kg each. */
function calculateCrateTotals(line: PickLine): Partial<PickLine> {
  const { grossWeight, tareWeight } = line
  const netWeight = subtract(grossWeight, tareWeight)
  return {
    purchaseRatio: netWeight,
    totalCount: multiplyByCount(line, netWeight),
    totalGrossWeight: multiplyByCount(line, grossWeight),
    totalTareWeight: multiplyByCount(line, tareWeight),
  }
}

/** Converts the weight of a product without a crate to its own unit: 3 斤 are 1.5 kg. The ratio is 2, because 1 kg is 2 斤. */
function calculateLooseWeight({ unitCount, unit, purchaseUnit }: PickLine): Partial<PickLine> {
  const ratio = divide(getKilogramsPerUnit(unit), getKilogramsPerUnit(purchaseUnit))
  return { purchaseRatio: ratio, totalCount: roundLikeToFixed(divide(unitCount, ratio), 4) }
}
