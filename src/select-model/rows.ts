import type { Numeric } from '@/common/number-format'
import type { Enumerated, GoodsLine, LocationManage } from '@/common/voucher'

/** What every record of a picker carries. The row is handed back whole, with whatever else the server sent. */
interface Row {
  id: string
  no: string
  name: string
  state?: Enumerated
}

export interface OrganisationRow extends Row {
  merchantId?: string
  branchType?: Enumerated
  groupName?: string
}

/** A saved document names an organisation otherwise than the picker, and may have an `id` of its own for it. */
export function organisationIn(
  row: Partial<OrganisationRow> & { merchantNo?: string; merchantName?: string },
): OrganisationRow {
  const id = row.merchantId || row.id || ''
  return { ...row, id, merchantId: id, no: row.no ?? row.merchantNo ?? '', name: row.name ?? row.merchantName ?? '' }
}

export interface WarehouseRow extends Row {
  locationManage?: LocationManage
  hasBatch?: boolean
  /** "BO": outgoing batches are picked freely. */
  batchOutWay?: Enumerated | string
}

export type EmployeeRow = Row

export interface NamedRow {
  id: string
  name: string
}

export interface SupplierRow extends Row {
  type?: Enumerated
  settlePeriod?: Numeric
  balanceMode?: Enumerated | string
  /** What prices of goods taken in from this supplier, of goods returned to him, and of goods ordered start from. */
  storeInPrice?: Enumerated | string
  storeOutPrice?: Enumerated | string
  /** Where the suppliers of one goods are listed, his price for it. */
  purchasePrice?: Numeric
  deliveryPeriod?: Numeric

  /** A supplier of one goods comes with these names instead. */
  supplierId?: string
  supplierName?: string
  supplierNo?: string
  supplierType?: Enumerated | string
}

/** A goods as it becomes a document's line. */
export interface GoodsRow extends GoodsLine {
  id: string
  no: string
  name: string
  state?: Enumerated
  enableSelect?: boolean
}

export interface CategoryNode extends NamedRow {
  no: string
  parentId: string
  /** The ids of the categories above it. */
  parentIds: string
  /** 0 at the top. */
  level?: number
  hasChildren: boolean
  children?: readonly CategoryNode[]
}

export interface BatchRow {
  id: string
  batchNo: string
  /** What is left of the batch. */
  count: Numeric
  /** Its cost. */
  price: Numeric
  voucherId: string
  voucherNo: string
  voucherType: string
  productTime?: string
  qualityPeriod?: Numeric
  supplierName?: string
}

export interface LocationRow extends Row {
  /** How much of the goods lies there. */
  count?: Numeric
  goodsId?: string
}

export interface ClienteleRow extends Row {
  linker?: string
  phone?: string
  planName?: string
  planType?: Enumerated | string
  planAppoint?: string
  planDiscount?: Numeric
  planLadder?: Numeric
  pointType?: Enumerated | string
}

/** One choice of a fixed list, or a record of a short one. */
export interface Option {
  text?: string
  value?: string
  key?: string
  id?: string
  name?: string
}
