import type { Numeric } from '@/common/number-format'
import type { EnumValue, GoodsLine, LocationManage } from '@/common/voucher'

/** The fields that the rows of most pickers have. A picker returns the whole row, with all other fields that the server sent. */
interface Row {
  id: string
  no: string
  name: string
  state?: EnumValue
}

export interface OrganisationRow extends Row {
  merchantId?: string
  branchType?: EnumValue
  groupName?: string
}

/**
 * Converts an organisation from a saved document to a row of the picker. Documents call its fields `merchantId`, `merchantNo` and
 * `merchantName`. If `merchantId` is set, `id` may identify something else.
 */
export function toOrganisationRow(
  row: Partial<OrganisationRow> & { merchantNo?: string; merchantName?: string },
): OrganisationRow {
  const id = row.merchantId || row.id || ''
  const no = row.no ?? row.merchantNo ?? ''
  const name = row.name ?? row.merchantName ?? ''
  return { ...row, id, merchantId: id, no, name }
}

export interface WarehouseRow extends Row {
  locationManage?: LocationManage
  hasBatch?: boolean
  /** How the batches of outgoing products are chosen. "BO" means freely by the user. */
  batchOutWay?: EnumValue | string
}

export type EmployeeRow = Row

export interface NamedRow {
  id: string
  name: string
}

export interface SupplierRow extends Row {
  type?: EnumValue
  settlePeriod?: Numeric
  balanceMode?: EnumValue | string
  /** The price basis for goods receipts from this supplier, such as the last purchase price (see `priceBases`). */
  storeInPrice?: EnumValue | string
  /** The price basis for returns to this supplier. */
  storeOutPrice?: EnumValue | string
  /** The price basis for orders from this supplier. In the list of one product's suppliers, this is the purchase price itself. */
  purchasePrice?: Numeric
  deliveryPeriod?: Numeric

  /** When the server lists the suppliers of one product, it sends these fields. `id` and `name` are missing then. */
  supplierId?: string
  supplierName?: string
  supplierNo?: string
  supplierType?: EnumValue | string
}

/** A product from the picker, with the fields that it needs to become a document's line. */
export interface GoodsRow extends GoodsLine {
  id: string
  no: string
  name: string
  state?: EnumValue
  enableSelect?: boolean
}

export interface CategoryNode extends NamedRow {
  no: string
  parentId: string
  /** The ids of all categories above this one, separated by commas. */
  parentIds: string
  /** 0 for a top category. */
  level?: number
  hasChildren: boolean
  children?: readonly CategoryNode[]
}

export interface BatchRow {
  id: string
  batchNo: string
  /** The remaining quantity of the batch. */
  count: Numeric
  /** The cost price of the batch. */
  price: Numeric
  voucherId: string
  voucherNo: string
  voucherType: string
  productTime?: string
  qualityPeriod?: Numeric
  supplierName?: string
}

export interface LocationRow extends Row {
  /** The quantity of the product at this location. */
  count?: Numeric
  goodsId?: string
}

export interface ClienteleRow extends Row {
  linker?: string
  phone?: string
  planName?: string
  planType?: EnumValue | string
  planAppoint?: string
  planDiscount?: Numeric
  planLadder?: Numeric
  pointType?: EnumValue | string
}

/** An entry of a short list, either a fixed choice or a record from the server. */
export interface Option {
  text?: string
  value?: string
  key?: string
  id?: string
  name?: string
}
