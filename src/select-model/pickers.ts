import { type RequestData, standardSuccessRule, treatContentAsSuccess } from '@/common/http'
import { isSameId } from '@/common/ids'
import { formatExactPrice, formatTwoToFourDecimals } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { containsIgnoringCase } from '@/rules/best-match'
import { definePicker, hasOneOfStates, splitStates } from './picker'
import type { BatchRow, EmployeeRow, LocationRow, NamedRow, OrganisationRow, SupplierRow, WarehouseRow } from './rows'
import { definePickerWithCheckboxes } from './tick-picker'

/** The values of `orgType`, which restricts a list of organisations to one type. */
export const STORE = '1'
export const DISTRIBUTION_CENTRE = '2'

interface CommonProps {
  title?: string
  merchantId?: string
  /** With "DISABLED", disabled records can't be chosen. Other states have no effect. */
  errorState?: string
}

/** Options for pickers in which disabled records can't be chosen. */
export const enabledRecordsOnly = { errorState: 'DISABLED' }

const formatPickerRowTitle = (index: number, no: string | undefined, name: string | undefined) =>
  `${index + 1}.（${no ?? ''}）${name ?? ''}`

/** Returns a function for `isDisabled`. With "DISABLED" in `errorState`, it returns true for disabled records. */
const createCheckForDisabledRecords = (errorState?: string) => (row: { state?: unknown }) =>
  splitStates(errorState).includes('DISABLED') && hasOneOfStates(row, 'DISABLED')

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
    orgType?: typeof STORE | typeof DISTRIBUTION_CENTRE
    /** The id of a distribution centre. Restricts the list to the stores that it serves. */
    centreId?: string
    searchable?: RequestData
  }) => ({
    title,
    placeholder: `请输入${title}编号/名称`,
    url,
    createQuery: keyword => ({ keyword, superiorOrg, centreId, orgType, merchantId, includeCentre, ...searchable }),
    isDisabled: createCheckForDisabledRecords(errorState),
    getRowContent: (row: OrganisationRow, index) => ({
      title: formatPickerRowTitle(index, row.no, row.name),
      details: [[row.branchType?.text, row.groupName].filter(Boolean).join('/')],
    }),
  }),
)

/** Lets the user choose several organisations, such as the stores to which new prices apply. */
export const SelectOrganisations = definePickerWithCheckboxes(
  ({
    url = 'organization/branchs/getOrganizations',
    formSupplierId,
    formWarehouseId,
    query,
    chosen,
    getKey = row => row.no || row.id,
    emptyMessage = '请选择调价机构',
  }: {
    url?: string
    formSupplierId?: string
    formWarehouseId?: string
    /** Further query parameters. */
    query?: RequestData
    chosen?: readonly OrganisationRow[]
    /** Returns the value by which earlier choices are recognised in the list. */
    getKey?: (row: OrganisationRow) => unknown
    /** The message if no organisation is ticked. */
    emptyMessage?: string
  }) => ({
    title: '选择组织机构',
    url,
    query: { supplierId: formSupplierId, warehouseId: formWarehouseId, superiorOrg: 2, ...query },
    fields: [{ textKey: 'keyword', placeholder: '请输入编号/名称' }],
    initialDateRange: null,
    allowsMultiple: true,
    getKey,
    chosen,
    getChoiceError: rows => (rows.length === 0 ? emptyMessage : undefined),
    totalLabel: '机构总数量：',
  }),
)

const locationSuffixes: Record<string, string> = { 1: '（固）', 2: '（动）' }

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
    placeholder: '请输入仓库名称搜索',
    url: 'base/warehouses',
    createQuery: keyword => ({ ...searchForm, keyword }),
    fixedRows: warehouseList,
    matchesKeyword: (row: WarehouseRow, keyword) => Boolean(row.no) && containsIgnoringCase(row.name, keyword),
    isDisabled: createCheckForDisabledRecords(errorState),
    getRowContent: (row: WarehouseRow, index) => ({
      title: formatPickerRowTitle(index, row.no, row.name) + (locationSuffixes[String(row.locationManage)] ?? ''),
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

const createStaffQuery = ({ merchantId, type = 'BUYER', hasCentre, queryForm }: StaffProps) => ({
  merchantId,
  type,
  includeCentre: hasCentre,
  ...queryForm,
})

/** Lets the user choose the employee who handles a document, by default a buyer. */
export const SelectPurchase = definePicker((given: StaffProps) => ({
  title: given.title ?? '经手人',
  url: 'base/employees',
  createQuery: () => createStaffQuery(given),
  fixedRows: given.purchaseList,
  isDisabled: createCheckForDisabledRecords(given.errorState),
  getRowContent: (row: EmployeeRow) => ({ title: `( ${row.no ?? ''} ) ${row.name ?? ''}` }),
}))

export const SelectSalesmans = definePicker((given: StaffProps) => ({
  title: '业务员',
  url: 'base/salesmans',
  createQuery: () => createStaffQuery(given),
  fixedRows: given.purchaseList,
  isDisabled: createCheckForDisabledRecords(given.errorState),
  getRowContent: (row: EmployeeRow, index) => ({ title: formatPickerRowTitle(index, row.no, row.name) }),
}))

/** Lets the user choose the payment method of a wholesale customer. */
export const SelectPay = definePicker((_: object) => ({
  title: '支付方式',
  url: 'wholesale/settleOrders/queryPayList',
  isUnpaged: true,
  createQuery: () => ({}),
  getRowContent: (row: Pick<EmployeeRow, 'no' | 'name'>) => ({
    title: `${row.name ?? ''}${row.no ? `( ${row.no} )` : ''}`,
  }),
}))

export const SelectBrand = definePicker(({ merchantId }: { merchantId?: string }) => ({
  title: '品牌',
  url: 'goods/goodsBrands',
  createQuery: () => ({ orgId: merchantId }),
  getRowContent: (row: NamedRow) => ({ title: row.name }),
}))

export const SelectDepartment = definePicker((_: object) => ({
  title: '部门',
  placeholder: '请输入名称搜索',
  url: 'goods/goodsDepartments',
  createQuery: name => ({ name }),
  getRowContent: (row: NamedRow) => ({ title: row.name }),
}))

const supplierUrls = {
  all: 'base/suppliers/querySupplierList',
  dayDistribution: 'dayDistribution/storeInOrders/getChainSupplier',
  chainDayDistribution: 'chainDayDistribution/storeInOrders/getChainSupplier',
  /** The suppliers of one product, with their purchase prices. */
  tiaojia: 'goods/goodsSuppliers/selectGoodsSuppliers',
}

const supplierTypeTexts: Record<string, string> = {
  NORMAL: '购销商',
  JOINT_VENTURE: '联营商',
  CONSIGNMENT: '成本代销商',
  CONSIGNMENT_POINT: '扣率代销商',
  LEASE: '租赁',
}

/** The value of the option `types` of `SelectSupplier` that lists suppliers of all types. */
export const ALL_SUPPLIER_TYPES = ''
/** Options of `SelectSupplier` that prevent the choice of suppliers whose business is frozen. */
export const activeSuppliersOnly = { errorState: 'DJ_BUSINESS' }

/** Options of `SelectSupplier` for purchasing. They leave out joint-venture partners and tenants. */
export const purchaseSupplierOptions = { types: 'NORMAL,CONSIGNMENT,CONSIGNMENT_POINT', ...activeSuppliersOnly }

const getFrozenStates = (errorState?: string) =>
  splitStates(errorState).filter(state => state === 'DJ_BUSINESS' || state === 'DJ_ACCOUNTS')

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
    type?: keyof typeof supplierUrls
    /** The types of supplier to list, separated by commas. */
    types?: string
    /**
     * "DJ_BUSINESS" (business frozen), "DJ_ACCOUNTS" (payments frozen) or both, separated by a comma: suppliers in these states can't be
     * chosen. Disabled suppliers never can.
     */
    errorState?: string
    orgId?: string
    orgRange?: number | string
    goodId?: string
    warehouseId?: string
  }) => ({
    title: '供应商',
    placeholder: '请输入供应商编号/名称',
    url: supplierUrls[type],
    successRule: type === 'tiaojia' ? treatContentAsSuccess : standardSuccessRule,
    createQuery: keyword => ({ keyword, type: types, orgId, orgRange, goodsId: goodId, warehouseId }),
    isDisabled: (row: SupplierRow) => hasOneOfStates(row, 'DISABLED', ...getFrozenStates(errorState)),
    getRowContent: (row: SupplierRow, index) => ({
      title: formatPickerRowTitle(index, row.no ?? row.supplierNo, type === 'tiaojia' ? row.supplierName : row.name),
      details: [supplierTypeTexts[getEnumKey(row.type ?? row.supplierType)] ?? ''].filter(Boolean),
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
    placeholder: `请输入${title}信息`,
    url,
    isUnpaged: true,
    createQuery: () => ({ goodsId, merchantId, warehouseId, ...searchable }),
    matchesKeyword: (row: BatchRow, keyword) =>
      Boolean(row.batchNo) &&
      [row.batchNo, row.voucherNo, row.supplierName].some(text => containsIgnoringCase(text, keyword)),
    getRowContent: (row: BatchRow) => ({
      title: `批次号：${row.batchNo}`,
      details: [
        `单据编号：${row.voucherNo ?? ''}`,
        `供应商：${row.supplierName ?? ''}`,
        `剩余库存：${formatTwoToFourDecimals(row.count)}　价格：${formatExactPrice(row.price, 'COST_PRICE')}`,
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
    placeholder: '请输入库位名称搜索',
    url,
    createQuery: keyword => ({ keyword, warehouseId, goodsId, ...query }),
    isDisabled: createCheckForDisabledRecords(errorState),
    getRowContent: (row: LocationRow, index) => ({
      title: formatPickerRowTitle(index, row.no, row.name),
      details: [`数量：${formatTwoToFourDecimals(row.count)}`],
      hasGreenDot: Boolean(goodsId) && isSameId(row.goodsId, goodsId),
    }),
  }),
)
