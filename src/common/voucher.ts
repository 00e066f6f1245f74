import type { Numeric } from './number-format'

/** An enumerated value as the server sends it. */
export interface Enumerated {
  key: string
  text: string
}

/** The key of an enumerated value, which may already be the plain key. */
export function keyOf(value: unknown): string {
  if (value && typeof value === 'object') return String((value as Partial<Enumerated>).key ?? '')
  return value === undefined || value === null ? '' : String(value)
}

/**
 * "NOAUDIT" saved, "AUDIT" approved, "REVIEW" between two steps, "REJECT" can be recalled, "ZUOFEI" void. A wholesale
 * document is sent to be saved as "NORMAL".
 */
type VoucherState = 'NORMAL' | 'NOAUDIT' | 'AUDIT' | 'REVIEW' | 'REJECT' | 'ZUOFEI'

/** What the user does with a document; a save carries it as the header's state. */
export type Action = 'NOAUDIT' | 'AUDIT'

/** "1" editing, "2" saved and unchanged since, "3" read-only. */
export type EditorState = '1' | '2' | '3'

/** A warehouse's storage locations: 0 none, 1 fixed, 2 moving (every line names one). */
export type LocationManage = 0 | 1 | 2

export interface Attachment {
  name: string
  size: number
  path: string
  showSize?: string
  [field: string]: unknown
}

/** One kind of cost that a document spreads over its lines. */
export interface CostEntry {
  name: string
  amount: Numeric
  inputTax?: Numeric
  /** Counted into the goods' cost; the others are not shown. */
  hasCost?: boolean
  [field: string]: unknown
}

/** A warehouse as a document's header knows it, or a line that has a warehouse of its own. */
export interface Place {
  warehouseId?: string
  warehouseName?: string
  warehouseNo?: string
  locationManage?: Numeric
  hasBatch?: boolean
  /** The warehouse's own way of choosing outgoing batches. */
  warehouseBatchOutWay?: string
}

/** Stands before the names of what a document knows of one of its warehouses: "centre" gives `centreBatchNo`. */
export type Side = '' | 'in' | 'out' | 'centre'

/** Where a line's goods lie. */
export interface GoodsPlace extends Place {
  /** Whose warehouse it is; the document's organisation's, when not given. */
  merchantId?: string
  /** The side under which the line keeps its location and batch there. */
  side?: Side
}

/** How outgoing batches are chosen: the document's own choice. */
interface BatchChoice {
  batchOut?: string
  batchOutText?: string
  batchOutWay?: string
}

/** The same fields under the names of another side: `centreBatchNo`, `inLocationId`. */
type Sided<Side extends string, Fields> = {
  [Field in keyof Fields as `${Side}${Capitalize<Field & string>}`]: Fields[Field]
}

/** A document's header: what the editors read and write of it. The server's other fields ride along. */
export interface VoucherHeader
  extends Place,
    BatchChoice,
    Sided<'centre', Place & BatchChoice>,
    Sided<'out', Place & BatchChoice> {
  id?: string
  no?: string | null
  state?: VoucherState
  stateText?: string
  type?: string
  typeName?: string

  merchantId?: string
  merchantName?: string
  merchantNo?: string
  /** The distribution centre that a store deals with. */
  centreId?: string
  centreName?: string
  /** The store that sends goods to another one. */
  outMerchantId?: string
  outMerchantName?: string
  /** The two warehouses of a transfer within one organisation. */
  transferOutId?: string
  transferOutName?: string
  transferInId?: string
  transferInName?: string
  inLocationManage?: Numeric

  /** The goods that are made of the document's lines, and where they go. */
  goodsId?: string
  goodsItemId?: string
  goodsNo?: string
  goodsName?: string
  goodsCode?: string
  goodsSpec?: string
  unit?: string
  goodsCount?: Numeric
  locationId?: string
  locationName?: string
  locationNo?: string

  supplierId?: string
  supplierName?: string
  supplierNo?: string
  purchaseId?: string
  purchaseName?: string
  orderId?: string
  orderNo?: string
  orderName?: string
  /** The orders that a receipt was made from: a JSON list of their ids and numbers. */
  orderInfos?: string | readonly { id?: string; no?: string }[]
  /** The receipt whose goods are returned. */
  storeInVoucherId?: string
  storeInVoucherNo?: string
  /** The plan that a count belongs to: what is counted, and how. */
  checkVoucherId?: string
  checkVoucherNo?: string
  planType?: string
  planTypeText?: string
  planRange?: string
  planRangeText?: string
  /** The pre-counts that its lines came from: a JSON list of their ids and numbers. */
  preVoucherInfos?: string
  checkArea?: string
  /** The sale whose goods are handed out, and the code that its buyer shows for them. */
  takeCode?: string
  saleVoucherId?: string
  saleVoucherNo?: string
  saleVoucherType?: string
  saleTime?: string
  /** The requests that a delivery answers: a JSON list of their ids and numbers. */
  applyVouchers?: string | readonly { id?: string; no?: string }[]
  goodsManage?: unknown
  hasOpenLocation?: unknown
  /** The acceptance of a delivery: "NO", "RECHECK" or "FINISH". */
  confirmState?: string
  confirmCount?: Numeric
  deliverer?: string
  /** How urgent a store's request is, and the last day on which it counts. */
  applyType?: string
  applyTypeText?: string
  validTime?: string
  /** How far its centre has come with a request: "NO", "DELIVERY" or "EXPIRE". */
  deliveryState?: string
  deliveryStateText?: string
  /** Whatever names the deliveries, or returns, that answer a request. */
  deliveryVouchers?: unknown
  freightAmountYuan?: string
  /** The document's own day. */
  orderTime?: string
  /** When it was made, which the server says. */
  operatorTime?: string
  paymentTime?: string
  /** The last day on which an order can be received. */
  validityTime?: string
  /** How often a perpetual order has been received, and when and by which receipt it was last. */
  useCount?: Numeric
  lastStoreDate?: string
  storeVoucherNo?: string
  count?: Numeric
  amount?: Numeric
  subName?: string
  subReason?: string
  title?: string
  remark?: string
  attachs?: Attachment[]
  costDetails?: CostEntry[]
  costShareWay?: Numeric
  platform?: string
}

/** A document as the lists show it: the header's summary. */
export interface DocumentRow {
  id: string
  no: string
  state?: Enumerated
  type?: Enumerated | string
  title?: string
  merchantId?: string
  merchantName?: string
  warehouseId?: string
  warehouseName?: string
  supplierId?: string
  supplierName?: string
  centreId?: string
  centreName?: string
  transferOutName?: string
  transferInName?: string
  locationManage?: LocationManage
  hasBatch?: boolean
  batchOutWay?: Enumerated | string
  orderTime?: string
  count?: Numeric
  amount?: Numeric
  totalCount?: Numeric
  deliveryAmount?: Numeric
  operatorName?: string
  operatorTime?: string
  checkName?: string
  checkTime?: string
  [field: string]: unknown
}

/** The batch that a line lies in, or is taken from. */
interface Batch {
  batchId?: string
  batchNo?: string
  batchStockCount?: Numeric
  batchStockCost?: Numeric
  batchVoucherId?: string
  batchVoucherNo?: string
  batchVoucherType?: string
}

/** Where in its warehouse a line lies. */
interface Location {
  locationId?: string
  locationName?: string
  locationNo?: string
}

/** One line of a document. Lines are never changed in place: an edited line is a new record. */
export interface GoodsLine
  extends Place,
    Batch,
    Location,
    Sided<'centre' | 'out', Batch>,
    Sided<'in' | 'out' | 'centre', Location> {
  id?: string
  goodsId?: string
  goodsItemId?: string
  no?: string
  code?: string
  name?: string
  img?: string
  goodsSpec?: string
  spec?: string
  unit?: string
  ratio?: Numeric
  boxedNum?: Numeric
  goodsType?: string | Enumerated
  /** How its supplier is paid. */
  sellWay?: string | Enumerated

  count?: Numeric
  /** What a purchasing line held when its popup last opened. */
  oldCount?: Numeric
  giftCount?: Numeric
  /** The quantity in the small unit, under either name. */
  adjustCount?: Numeric
  totalCount?: Numeric
  price?: Numeric
  /** The price from before a batch or a supplier has brought his own; null once the user has typed one. */
  ownPrice?: Numeric
  /** Whose prices it has: an organisation's, empty where they are for all, or those of a customer who was chosen before. */
  pricedFor?: string
  amount?: Numeric
  /** What a mall has really charged for the line, and for one of it. */
  realAmount?: Numeric
  avgPrice?: Numeric
  /** Goods that go back at one price and come in again at another. */
  outPrice?: Numeric
  outAmount?: Numeric
  inPrice?: Numeric
  inAmount?: Numeric
  remark?: string

  stockCount?: Numeric
  sysStockCount?: Numeric
  stockCost?: Numeric
  cost?: Numeric
  purchasePrice?: Numeric
  newPurchasePrice?: Numeric
  activityPrice?: Numeric
  salePrice?: Numeric
  /** The retail price as it stood when the goods was priced, and the price that it started with. */
  salePrice2?: Numeric
  oldprice?: Numeric
  /**
   * The price that a receipt's may exceed only by so many percent: the catalogue's, whatever price the supplier's
   * basis has given the line. Of ordered goods the exact one: 3700 / 480, not 7.7083.
   */
  oldPrice?: Numeric
  /** Weighed goods. */
  hasFresh?: boolean
  /** What a source document ordered, or received. */
  purchaseCount?: Numeric
  saleCount?: Numeric
  /** What a store has asked for, and what it took in when it arrived. */
  applyCount?: Numeric
  requireCount?: Numeric
  confirmCount?: Numeric
  confirmAmount?: Numeric
  totalCheckCount?: Numeric
  /** The same goods counted in the unit in which they are bought, and what one of it costs. */
  unitCount?: Numeric
  confirmUnitCount?: Numeric
  unitPrice?: Numeric
  /** How many of the goods the centre can deliver, or takes back. */
  centreCount?: Numeric
  /** How many of the goods the store has. */
  merchantStockCount?: Numeric
  /** What the centre has of a goods that was looked up, in small units. */
  centreStockCount?: Numeric
  /** By how many hundredths the delivery price lies above the centre's own. */
  markupRate?: Numeric

  qualityPeriod?: Numeric
  productTime?: string
  supplierId?: string
  supplierName?: string
  supplierIds?: string
  hasSupplierGoods?: boolean
  noArrival?: Numeric | boolean

  /** How a store gets the goods: 1 from a distribution centre, 2 from a supplier, 3 either way. */
  deliveryMode?: Numeric
  /** Which of the two ways this line goes. */
  goodsDeliveryMode?: Numeric
  /** What a centre asks for the goods, and for the line. */
  deliveryPrice?: Numeric
  deliveryAmount?: Numeric
  centreId?: string
  centreNo?: string
  centreName?: string
}

/** A document type's settings: numbers and yes/no as such, the rest as text. */
export interface VoucherSettings {
  orderDelGoodsTip?: boolean
  voucherQualityPeriod?: boolean
  settingBatchOut?: string
  priceSetting?: string
  supPriceSetting?: string
  costList?: CostEntry[]
  [key: string]: unknown
}

/** What opens the line popup: a line to edit, or a goods that becomes a new line (index -1). */
export interface LineOperation {
  item: GoodsLine
  type: 'add' | 'edit'
  index: number
  /** A code has led back to a line that has its quantity already. */
  again?: boolean
}

/** What is wrong with the goods of a document since they were entered, by kind. */
export type ExceptionDetails = Partial<Record<ExceptionKind, ExceptionRow[]>>
export type ExceptionKind =
  | 'dels'
  | 'logicDels'
  | 'ladderGoods'
  | 'bigRatios'
  | 'bindBig'
  | 'unBindBig'
  | 'bigChange'
  | 'disabledStates'
  | 'stopbuyStates'
  | 'mDels'
  | 'baseInfo'
  | 'ladderGroups'

export interface ExceptionRow {
  id: string
  no?: string
  name?: string
  code?: string
  unit?: string
  goodsSpec?: string
  /** What the field held before, where it changed. */
  detailNo?: string
  detailName?: string
  detailCode?: string
  detailUnit?: string
  detailGoodsSpec?: string
}

export interface AuditLogEntry {
  operatorName?: string
  updateAt?: string
  /** 1 passed, anything else not. */
  auditResult?: Numeric
  refuseReason?: string
}

/** 1 pass, 2 reject. */
export interface AuditDecision {
  state: 1 | 2
  refuseReason: string
}

export interface TaskProgress {
  /** 1 running, 2 done, -1 failed; anything else ended without a result. */
  code?: number
  msg?: string
  order?: Record<string, unknown>
  details?: GoodsLine[]
  isClose?: boolean
}

/** The reply that opens a document in its editor. */
export interface VoucherLoadReply {
  orderPrefix?: string
  voucher?: Record<string, unknown>
  details?: GoodsLine[]
  settings?: Record<string, unknown>
  optionData?: Record<string, unknown>
  exceptionDetails?: Record<string, unknown>
  isMultiAudit?: boolean
  isNextAudit?: boolean
  auditLogs?: AuditLogEntry[]
  asyncTaskId?: string
  taskId?: string
  [field: string]: unknown
}

export interface VoucherSaveBody {
  voucher: VoucherHeader
  details: GoodsLine[]
  voucherType: string
}

/** A storage-location side of a document's lines: where the dialog reads and writes a line's location. */
export interface LocationSide extends Place {
  /** Caption, also in the message that misses it; "库位" when empty. */
  label: string
  /** Prefix of the line's location fields: "in" stands for `inLocationId` and so on. */
  title: Side
  /** Prefix to write under, where it differs. */
  saveTitle?: Side
}
