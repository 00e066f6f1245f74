import type { Numeric } from './number-format'

/** An enum value, as sent by the server. */
export interface EnumValue {
  key: string
  text: string
}

/** Returns the key of an enum value. Also accepts the key itself. */
export function getEnumKey(enumValueOrKey: unknown): string {
  const isEnumValue = typeof enumValueOrKey === 'object' && enumValueOrKey !== null
  const key = isEnumValue ? (enumValueOrKey as Partial<EnumValue>).key : enumValueOrKey
  return String(key ?? '')
}

/**
 * The state of a document: "NOAUDIT" saved, "AUDIT" approved, "REVIEW" waiting for the next of several approvals, "REJECT" rejected,
 * "ZUOFEI" void. The user can recall a rejected document and edit it again. Wholesale documents are saved with "NORMAL" instead of
 * "NOAUDIT".
 */
type VoucherState = 'NORMAL' | 'NOAUDIT' | 'AUDIT' | 'REVIEW' | 'REJECT' | 'ZUOFEI'

/** What the user does with a document: save or approve it. Sent to the server as the `state` of the header. */
export const SAVE = 'NOAUDIT'
export const APPROVE = 'AUDIT'
export type DocumentAction = typeof SAVE | typeof APPROVE

/** The `state` of an editor: the user is editing the document. */
export const EDITING = '1'
/** The `state` of an editor: the document is saved, and unchanged since. */
export const SAVED = '2'
/** The `state` of an editor: the document was opened only to view it, or it can't be edited now, for example because it is approved. */
export const READ_ONLY = '3'
export type EditorState = typeof EDITING | typeof SAVED | typeof READ_ONLY

/**
 * How a warehouse uses storage locations: 0 not at all, 1 with a fixed location for each product, 2 with changing locations. With 2, every
 * line of a document must name its location.
 */
export type LocationManage = 0 | 1 | 2

export interface Attachment {
  name: string
  size: number
  path: string
  showSize?: string
  [field: string]: unknown
}

/** An additional cost, such as freight, that is spread over the lines of a document. */
export interface CostEntry {
  name: string
  amount: Numeric
  inputTax?: Numeric
  /** Whether the cost is added to the products' cost price. If not, the app doesn't show the cost. */
  hasCost?: boolean
  [field: string]: unknown
}

/** The warehouse fields of a document's header, or of a line that has its own warehouse. */
export interface WarehouseFields {
  warehouseId?: string
  warehouseName?: string
  warehouseNo?: string
  locationManage?: Numeric
  hasBatch?: boolean
  /** How the warehouse chooses the batches of outgoing products. */
  warehouseBatchOutWay?: string
}

/**
 * The prefix of the fields that belong to one of a document's warehouses. For example, `centreBatchNo` is the batch in the distribution
 * centre's warehouse.
 */
export type FieldPrefix = '' | 'in' | 'out' | 'centre'

/** The warehouse in which the product of a line is stored. */
export interface LineWarehouse extends WarehouseFields {
  /** The organisation that owns the warehouse. By default, the document's organisation. */
  merchantId?: string
  /** The prefix of the line's location and batch fields for this warehouse. */
  fieldPrefix?: FieldPrefix
}

/** The header fields that say how the batches of outgoing products are chosen in this document (see `batchMethods`). */
interface BatchMethodFields {
  batchOut?: string
  batchOutText?: string
  batchOutWay?: string
}

/** `Fields` with a prefix before each name. For example, `batchNo` becomes `centreBatchNo`. */
type WithFieldPrefix<Prefix extends string, Fields> = {
  [Field in keyof Fields as `${Prefix}${Capitalize<Field & string>}`]: Fields[Field]
}

/** A document's header, with the fields that the editors use. An object from the server can have more fields, which are kept. */
export interface VoucherHeader
  extends WarehouseFields,
    BatchMethodFields,
    WithFieldPrefix<'centre', WarehouseFields & BatchMethodFields>,
    WithFieldPrefix<'out', WarehouseFields & BatchMethodFields> {
  id?: string
  no?: string | null
  state?: VoucherState
  stateText?: string
  type?: string
  typeName?: string

  merchantId?: string
  merchantName?: string
  merchantNo?: string
  /** The distribution centre that delivers to a store, or takes its returns. */
  centreId?: string
  centreName?: string
  /** The store that sends products to another store. */
  outMerchantId?: string
  outMerchantName?: string
  /** The source and the target warehouse of a transfer within one organisation. */
  transferOutId?: string
  transferOutName?: string
  transferInId?: string
  transferInName?: string
  inLocationManage?: Numeric

  /** In processing orders (库存加工): the product that is made from the materials in the lines, and the location where it is stored. */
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
  /** The orders from which a goods receipt was created, as a JSON list of their ids and numbers. */
  orderInfos?: string | readonly { id?: string; no?: string }[]
  /** In a return, the goods receipt whose products are sent back. */
  storeInVoucherId?: string
  storeInVoucherNo?: string
  /** The plan that a stock count belongs to. It defines what is counted, and how. */
  checkVoucherId?: string
  checkVoucherNo?: string
  planType?: string
  planTypeText?: string
  planRange?: string
  planRangeText?: string
  /** The preliminary counts that the lines were taken from, as a JSON list of their ids and numbers. */
  preVoucherInfos?: string
  checkArea?: string
  /** The pickup code that a customer shows, and the sale whose products the customer picks up. */
  takeCode?: string
  saleVoucherId?: string
  saleVoucherNo?: string
  saleVoucherType?: string
  saleTime?: string
  /** The store requests that a delivery was created for, as a JSON list of their ids and numbers. */
  applyVouchers?: string | readonly { id?: string; no?: string }[]
  goodsManage?: unknown
  hasOpenLocation?: unknown
  /** The store's acceptance of a delivery: "NO" (not yet), "RECHECK" (waiting for a second check) or "FINISH" (accepted). */
  confirmState?: string
  confirmCount?: Numeric
  deliverer?: string
  /** How urgent a store request is, and the last day on which it is valid. */
  applyType?: string
  applyTypeText?: string
  validTime?: string
  /** The distribution centre's response to a store request: "NO" (none yet), "DELIVERY" (delivered) or "EXPIRE" (expired). */
  deliveryState?: string
  deliveryStateText?: string
  /** The deliveries or returns that were created for a store request, if there are any. */
  deliveryVouchers?: unknown
  freightAmountYuan?: string
  /** The date of the document. */
  orderTime?: string
  /** The time at which the document was created. Set by the server. */
  operatorTime?: string
  paymentTime?: string
  /** The last day on which the products of an order can be received. */
  validityTime?: string
  /** How many goods receipts have been created from a recurring order, and the date and document number of the last one. */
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

/** A document in a list: a summary of its header. */
export interface DocumentRow {
  id: string
  no: string
  state?: EnumValue
  type?: EnumValue | string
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
  batchOutWay?: EnumValue | string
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

interface BatchFields {
  batchId?: string
  batchNo?: string
  batchStockCount?: Numeric
  batchStockCost?: Numeric
  batchVoucherId?: string
  batchVoucherNo?: string
  batchVoucherType?: string
}

interface LocationFields {
  locationId?: string
  locationName?: string
  locationNo?: string
}

/** One line of a document. Replace a line instead of changing its fields: the screen, the totals and the draft only notice new objects. */
export interface GoodsLine
  extends WarehouseFields,
    BatchFields,
    LocationFields,
    WithFieldPrefix<'centre' | 'out', BatchFields>,
    WithFieldPrefix<'in' | 'out' | 'centre', LocationFields> {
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
  /** The number of base units in one `unit`, such as 12 bottles in a box. The server sends stocks in base units. */
  ratio?: Numeric
  boxedNum?: Numeric
  goodsType?: string | EnumValue
  /** The kind of contract with the supplier: purchase ("NORMAL"), consignment, lease and others. */
  sellWay?: string | EnumValue

  count?: Numeric
  /** The quantity that the line had when its popup was last opened. */
  oldCount?: Numeric
  giftCount?: Numeric
  /** The quantity in base units (see `ratio`). Depending on the kind of document, this is either `adjustCount` or `totalCount`. */
  adjustCount?: Numeric
  totalCount?: Numeric
  price?: Numeric
  /**
   * The price that the line had before the price of a batch, supplier or distribution centre replaced it. Null once the user has typed a
   * price. Drafts contain this name.
   */
  ownPrice?: Numeric
  /**
   * The id of the organisation or customer for which the line's price is valid:
   * - In price adjustments, this is an organisation. An empty string stands for all organisations.
   * - In wholesale documents, this is the previous customer, if the line has kept that customer's price.
   */
  pricedFor?: string
  amount?: Numeric
  /** The amount that a customer of the online mall actually paid for the line, and the resulting price. */
  realAmount?: Numeric
  avgPrice?: Numeric
  /** Prices and amounts of a product that is returned at one price and received again at another. */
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
  /** The new retail price, which starts out as `salePrice`. */
  salePrice2?: Numeric
  /** The price that the line had when it was added. Don't confuse it with `oldPrice`, the price for comparisons. */
  oldprice?: Numeric
  /**
   * The price with which the line's price is compared:
   * - In purchase receipts, this is the catalogue price.
   * - For ordered products, this is the price of the order without rounding, such as 3700 / 480 instead of 7.7083.
   * - In price adjustments, promotions and discounts, this is the price before the change.
   *
   * In purchase receipts, the line's price may only exceed `oldPrice` by a certain percentage.
   */
  oldPrice?: Numeric
  /** Whether the product is sold by weight. */
  hasFresh?: boolean
  /** The quantity in the document from which the line was taken, such as an order or a receipt. */
  purchaseCount?: Numeric
  saleCount?: Numeric
  /** The quantities that a store requested, and the quantities and amount that it accepted on delivery. */
  applyCount?: Numeric
  requireCount?: Numeric
  confirmCount?: Numeric
  confirmAmount?: Numeric
  totalCheckCount?: Numeric
  /** The quantities in purchase units, such as boxes, and the price of one purchase unit. */
  unitCount?: Numeric
  confirmUnitCount?: Numeric
  unitPrice?: Numeric
  /** The largest quantity that a store can request from its distribution centre or return to it. */
  centreCount?: Numeric
  /** The store's stock of the product. */
  merchantStockCount?: Numeric
  /** The distribution centre's stock in base units, as the server sends it when the app looks up a product. */
  centreStockCount?: Numeric
  /** The distribution centre's markup in percent: how much the delivery price is above the centre's own price. */
  markupRate?: Numeric

  qualityPeriod?: Numeric
  productTime?: string
  supplierId?: string
  supplierName?: string
  supplierIds?: string
  hasSupplierGoods?: boolean
  noArrival?: Numeric | boolean

  /** How stores can get the product: 1 only from a distribution centre, 2 only from a supplier, 3 from either. */
  deliveryMode?: Numeric
  /** The delivery mode that was chosen for this line: 1 or 2. */
  goodsDeliveryMode?: Numeric
  /** The distribution centre's price for the product, and the amount of the line at that price. */
  deliveryPrice?: Numeric
  deliveryAmount?: Numeric
  centreId?: string
  centreNo?: string
  centreName?: string
}

/** The settings of a document type. Numbers, booleans and JSON have already been parsed. All other values are strings. */
export interface VoucherSettings {
  orderDelGoodsTip?: boolean
  voucherQualityPeriod?: boolean
  settingBatchOut?: string
  priceSetting?: string
  supPriceSetting?: string
  costList?: CostEntry[]
  [key: string]: unknown
}

/** The index of a product that isn't in the document yet. It will be added as a new line. */
export const NEW_LINE = -1

/** What the line popup is opened for: a line to edit, or a product to add as a new line (index `NEW_LINE`). */
export interface LineOperation {
  item: GoodsLine
  type: 'add' | 'edit'
  index: number
  /**
   * Whether a scanned or typed code has opened a line that already has a quantity. If so, no field of the popup has the focus at first, so
   * that users who type without looking at the screen don't replace the quantity.
   */
  isRescan?: boolean
}

/** The products of a document that were deleted, disabled or changed after the user had entered them, grouped by kind of problem. */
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
  /** The previous values of fields that have changed. */
  detailNo?: string
  detailName?: string
  detailCode?: string
  detailUnit?: string
  detailGoodsSpec?: string
}

/** How a user has decided in one step of a multi-step approval. */
export const APPROVED = 1
export const REJECTED = 2

export interface AuditLogEntry {
  operatorName?: string
  updateAt?: string
  /** `APPROVED`, possibly as a text. Any other value means that the document was rejected. */
  auditResult?: Numeric
  refuseReason?: string
}

/** The user's decision in one step of a multi-step approval. */
export interface AuditDecision {
  state: typeof APPROVED | typeof REJECTED
  refuseReason: string
}

/** The codes of a server task in `TaskProgress`. With any other code, the task has ended, but its result is unknown. */
export const TASK_RUNNING = 1
export const TASK_SUCCEEDED = 2
export const TASK_FAILED = -1

export interface TaskProgress {
  /** `TASK_RUNNING`, `TASK_SUCCEEDED`, `TASK_FAILED`, or another number. */
  code?: number
  msg?: string
  order?: Record<string, unknown>
  details?: GoodsLine[]
  isClose?: boolean
}

/** The response from which an editor loads its document. */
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

/** A warehouse in which a line can have a storage location, and the prefix of the line's fields for that location. */
export interface LocationWarehouse extends WarehouseFields {
  /** The label of the input field, also used in the message about a missing location. An empty label stands for "库位" (location). */
  label: string
  /** The prefix of the line's location fields: "in" for `inLocationId`, for example. */
  fieldPrefix: FieldPrefix
  /** The prefix of the fields in which the server suggests a location, if these are other fields. */
  suggestedFieldPrefix?: FieldPrefix
}
