import type { Numeric } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { definePicker } from '@/select-model/picker'

/** A container in which products are bought. `weight` is the weight of the empty container in kilograms. */
export interface Container {
  id?: string
  name: string
  no?: string
  weight?: Numeric
}

interface GoodsSupplierRow {
  supplierId: string
  supplierName?: string
  supplierType?: unknown
  supplierLinker?: string
  supplierPhone?: string
}

const supplierTypes: Record<string, string> = {
  NORMAL: '购销商',
  JOINT_VENTURE: '联营商',
  CONSIGNMENT: '代销商',
  LEASE: '租赁',
}

export const SelectGoodsSupplier = definePicker(
  ({ goodsId, warehouseId, orgId }: { goodsId?: string; warehouseId?: string; orgId?: string }) => ({
    title: '供应商',
    url: 'goods/goodsSuppliers/selectGoodsSuppliers',
    isUnpaged: true,
    createQuery: () => ({ goodsId, warehouseId, orgRange: 1, type: 'SL_PURCHASE_TASK', orgId }),
    getRowContent: ({ supplierName, supplierType, supplierLinker, supplierPhone }: GoodsSupplierRow) => ({
      title: supplierName ?? '',
      details: [
        `供应商类型：${supplierTypes[getEnumKey(supplierType)] ?? ''}`,
        `联系人电话：${supplierLinker || '--'} (${supplierPhone || '--'})`,
      ],
    }),
  }),
)
