import { type RequestData, successByContent, successByStatus } from '@/common/http'
import { isSameId } from '@/common/ids'
import { formatExact, formatExactPrice } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { containsIgnoringCase } from '@/rules/best-match'
import { definePicker, hasState, splitStates } from './picker'
import type { BatchRow, EmployeeRow, LocationRow, NamedRow, OrganisationRow, SupplierRow, WarehouseRow } from './rows'
import { defineTickPicker } from './tick-picker'

interface CommonProps {
  title?: string
  merchantId?: string
  /** With "DISABLED", disabled records can't be chosen. Other states have no effect. */
  errorState?: string
}

const formatNumberedName = (index: number, no: string | undefined, name: string | undefined) =>
  `${index + 1}.（${no ?? ''}）${name ?? ''}`

/** Returns a function for `isDisabled`. With "DISABLED" in `errorState`, it returns true for disabled records. */
const createDisabledCheck = (errorState?: string) => (row: { state?: unknown }) =>
  splitStates(errorState).includes('DISABLED') && hasState(row, 'DISABLED')

export const SelectMerchant = definePicker(
  ({
    title = '组织机构',
    url = 'organization/branchs/getOrganizations',
    errorState,
    searchable,
    superiorOrg,
    centreId,
    orgType,
    merchantId,
    includeCentre,
  }: CommonProps & {
    url?: string
    superiorOrg?: number
    includeCentre?: boolean
    /** "1" for stores, "2" for distribution centres. */
    orgType?: string
    /** The id of a distribution centre. Restricts the list to the stores that it serves. */
    centreId?: string
    searchable?: RequestData
  }) => ({
    title,
    hint: `请输入${title}编号/名称`,
    url,
    query: keyword => ({ keyword, superiorOrg, centreId, orgType, merchantId, includeCentre, ...searchable }),
    isDisabled: createDisabledCheck(errorState),
    text: (row: OrganisationRow, index) => ({
      head: formatNumberedName(index, row.no, row.name),
      notes: [[row.branchType?.text, row.groupName].filter(Boolean).join('/')],
    }),
  }),
)

/** Lets the user choose several organisations, such as the stores to which new prices apply. */
export const SelectOrganisations = defineTickPicker(
  ({
    url = 'organization/branchs/getOrganizations',
    formSupplierId,
    formWarehouseId,
    query,
    chosen,
    same = row => row.no || row.id,
    missing = '请选择调价机构',
  }: {
    url?: string
    formSupplierId?: string
    formWarehouseId?: string
    /** Further query parameters. */
    query?: RequestData
    chosen?: readonly OrganisationRow[]
    /** Returns the value by which earlier choices are recognised in the list. */
    same?: (row: OrganisationRow) => unknown
    /** The message if no organisation is ticked. */
    missing?: string
  }) => ({
    title: '选择组织机构',
    url,
    query: { supplierId: formSupplierId, warehouseId: formWarehouseId, superiorOrg: 2, ...query },
    fields: [{ key: 'keyword', placeholder: '请输入编号/名称' }],
    preset: null,
    allowsMultiple: true,
    getKey: same,
    chosen,
    check: rows => (rows.length === 0 ? missing : undefined),
    totalLabel: '机构总数量：',
  }),
)

const locationMarks: Record<string, string> = { 1: '（固）', 2: '（动）' }

export const SelectWarehouse = definePicker(
  ({
    title = '仓库',
    merchantId,
    errorState,
    searchForm = { orgId: merchantId },
    warehouseList,
  }: CommonProps & {
    /** The query parameters. By default, they ask for the warehouses of `merchantId`. */
    searchForm?: RequestData
    warehouseList?: readonly WarehouseRow[]
  }) => ({
    title,
    hint: '请输入仓库名称搜索',
    url: 'base/warehouses',
    query: keyword => ({ ...searchForm, keyword }),
    fixedRows: warehouseList,
    filter: (row: WarehouseRow, keyword) => Boolean(row.no) && containsIgnoringCase(row.name, keyword),
    isDisabled: createDisabledCheck(errorState),
    text: (row: WarehouseRow, index) => ({
      head: formatNumberedName(index, row.no, row.name) + (locationMarks[String(row.locationManage)] ?? ''),
    }),
  }),
)

interface StaffProps extends CommonProps {
  /** The type of employee: "BUYER", "DELIVERY" or "TREASURY". */
  type?: string
  hasCentre?: boolean
  queryForm?: RequestData
  purchaseList?: readonly EmployeeRow[]
}

const staffQuery = ({ merchantId, type = 'BUYER', hasCentre, queryForm }: StaffProps) => ({
  merchantId,
  type,
  includeCentre: hasCentre,
  ...queryForm,
})

export const SelectPurchase = definePicker((given: StaffProps) => ({
  title: given.title ?? '经手人',
  url: 'base/employees',
  query: () => staffQuery(given),
  fixedRows: given.purchaseList,
  isDisabled: createDisabledCheck(given.errorState),
  text: (row: EmployeeRow) => ({ head: `( ${row.no ?? ''} ) ${row.name ?? ''}` }),
}))

export const SelectSalesmans = definePicker((given: StaffProps) => ({
  title: '业务员',
  url: 'base/salesmans',
  query: () => staffQuery(given),
  fixedRows: given.purchaseList,
  isDisabled: createDisabledCheck(given.errorState),
  text: (row: EmployeeRow, index) => ({ head: formatNumberedName(index, row.no, row.name) }),
}))

/** Lets the user choose the payment method of a wholesale customer. */
export const SelectPay = definePicker((_: object) => ({
  title: '支付方式',
  url: 'wholesale/settleOrders/queryPayList',
  isUnpaged: true,
  query: () => ({}),
  text: (row: Pick<EmployeeRow, 'no' | 'name'>) => ({ head: `${row.name ?? ''}${row.no ? `( ${row.no} )` : ''}` }),
}))

export const SelectBrand = definePicker(({ merchantId }: { merchantId?: string }) => ({
  title: '品牌',
  url: 'goods/goodsBrands',
  query: () => ({ orgId: merchantId }),
  text: (row: NamedRow) => ({ head: row.name }),
}))

export const SelectDepartment = definePicker((_: object) => ({
  title: '部门',
  hint: '请输入名称搜索',
  url: 'goods/goodsDepartments',
  query: name => ({ name }),
  text: (row: NamedRow) => ({ head: row.name }),
}))

const supplierLists = {
  all: 'base/suppliers/querySupplierList',
  dayDistribution: 'dayDistribution/storeInOrders/getChainSupplier',
  chainDayDistribution: 'chainDayDistribution/storeInOrders/getChainSupplier',
  /** The suppliers of one product, with their purchase prices. */
  tiaojia: 'goods/goodsSuppliers/selectGoodsSuppliers',
}

const supplierTypes: Record<string, string> = {
  NORMAL: '购销商',
  JOINT_VENTURE: '联营商',
  CONSIGNMENT: '成本代销商',
  CONSIGNMENT_POINT: '扣率代销商',
  LEASE: '租赁',
}

/** Options of `SelectSupplier` for purchasing. They leave out joint-venture partners and tenants. */
export const purchaseSuppliers = { types: 'NORMAL,CONSIGNMENT,CONSIGNMENT_POINT', errorState: 'DJ_BUSINESS' }

export const SelectSupplier = definePicker(
  ({
    type = 'all',
    types,
    errorState,
    orgId,
    orgRange,
    goodId,
    warehouseId,
  }: {
    type?: keyof typeof supplierLists
    /** The types of supplier to list, separated by commas. */
    types?: string
    /**
     * The states besides "DISABLED" in which a supplier can't be chosen, separated by commas: "DJ_BUSINESS" (business frozen) and
     * "DJ_ACCOUNTS" (payments frozen).
     */
    errorState?: string
    orgId?: string
    orgRange?: number | string
    goodId?: string
    warehouseId?: string
  }) => ({
    title: '供应商',
    hint: '请输入供应商编号/名称',
    url: supplierLists[type],
    judged: type === 'tiaojia' ? successByContent : successByStatus,
    query: keyword => ({ keyword, type: types, orgId, orgRange, goodsId: goodId, warehouseId }),
    isDisabled: (row: SupplierRow) =>
      hasState(
        row,
        'DISABLED',
        ...splitStates(errorState).filter(state => state === 'DJ_BUSINESS' || state === 'DJ_ACCOUNTS'),
      ),
    text: (row: SupplierRow, index) => ({
      head: formatNumberedName(index, row.no ?? row.supplierNo, type === 'tiaojia' ? row.supplierName : row.name),
      notes: [supplierTypes[getEnumKey(row.type ?? row.supplierType)] ?? ''].filter(Boolean),
    }),
  }),
)

export const SelectBatch = definePicker(
  ({
    title = '批次',
    url = 'stock/stockBatchs/getGoodsStockBatchs',
    goodsId,
    merchantId,
    warehouseId,
    searchable,
  }: {
    title?: string
    url?: string
    /** The line's `goodsItemId`. */
    goodsId?: string
    merchantId?: string
    warehouseId?: string
    searchable?: RequestData
  }) => ({
    title: '批次',
    hint: `请输入${title}信息`,
    url,
    isUnpaged: true,
    query: () => ({ goodsId, merchantId, warehouseId, ...searchable }),
    filter: (row: BatchRow, keyword) =>
      Boolean(row.batchNo) &&
      [row.batchNo, row.voucherNo, row.supplierName].some(text => containsIgnoringCase(text, keyword)),
    text: (row: BatchRow) => ({
      head: `批次号：${row.batchNo}`,
      notes: [
        `单据编号：${row.voucherNo ?? ''}`,
        `供应商：${row.supplierName ?? ''}`,
        `剩余库存：${formatExact(row.count)}　价格：${formatExactPrice(row.price, 'COST_PRICE')}`,
        `生产日期：${row.productTime || '--'}`,
        `保质期：${row.qualityPeriod ?? ''}天`,
      ],
    }),
  }),
)

export const SelectStockLocation = definePicker(
  ({
    title = '库位',
    url = 'base/warehouseStorageSpaces/getGoodsStorageSpaces',
    warehouseId,
    goodsId,
    query,
    errorState,
  }: CommonProps & { url?: string; warehouseId?: string; goodsId?: string; query?: RequestData }) => ({
    title,
    hint: '请输入库位名称搜索',
    url,
    query: keyword => ({ keyword, warehouseId, goodsId, ...query }),
    isDisabled: createDisabledCheck(errorState),
    text: (row: LocationRow, index) => ({
      head: formatNumberedName(index, row.no, row.name),
      notes: [`数量：${formatExact(row.count)}`],
      marked: Boolean(goodsId) && isSameId(row.goodsId, goodsId),
    }),
  }),
)
