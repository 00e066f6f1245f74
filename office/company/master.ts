/** Organisations, warehouses, employees, suppliers and brands. Users can only add suppliers; everything else stays the same. */

import { type Enumerated, getCatalogue, type Supplier } from './catalogue.ts'

const createOption = (key: string, text: string): Enumerated => ({ key, text })

const NORMAL = createOption('NORMAL', '正常')
const DISABLED = createOption('DISABLED', '已停用')

export const padWithZeros = (value: number, length: number) => String(value).padStart(length, '0')

export interface Organisation {
  id: string
  merchantId: string
  no: string
  name: string
  state: Enumerated
  branchType: Enumerated
  groupName: string
  /** "1" for a store, "2" for a distribution centre, empty for the head office. */
  orgType: string
  centreId: string
}

export const streets = [
  '人民路',
  '解放路',
  '中山路',
  '建设路',
  '和平街',
  '新华街',
  '长江道',
  '文化宫',
  '东风里',
  '滨河',
  '南湖',
  '北园',
  '西城',
  '学府',
  '花园',
  '朝阳',
  '幸福里',
  '光明',
  '胜利',
  '青年',
  '民主',
  '公园',
  '车站',
  '体育场',
  '金桥',
]

function createOrganisation(
  id: string,
  no: string,
  name: string,
  branchType: Enumerated,
  otherFields: Partial<Organisation> = {},
) {
  return {
    id,
    merchantId: id,
    no,
    name,
    state: NORMAL,
    branchType,
    groupName: '云杉里集团',
    orgType: '',
    centreId: '',
    ...otherFields,
  }
}

const headOffice = createOrganisation('100', '0000', '云杉里总部', createOption('HEAD', '总部'))
const centres = [
  createOrganisation('101', '9001', '城北配送中心', createOption('CENTRE', '配送中心'), { orgType: '2' }),
  createOrganisation('102', '9002', '城南配送中心', createOption('CENTRE', '配送中心'), { orgType: '2' }),
]
/** Exactly 50 stores, which fill one page of a picker. The last one is closed. */
export const stores = Array.from({ length: 50 }, (_, i) =>
  createOrganisation(
    String(111 + i),
    padWithZeros(i + 1, 4),
    `${streets[i % streets.length]}${i < streets.length ? '店' : '二店'}`,
    i % 5 === 4 ? createOption('JOIN', '加盟店') : createOption('DIRECT', '直营店'),
    {
      groupName: i % 2 ? '城南片区' : '城北片区',
      orgType: '1',
      centreId: i % 2 ? '102' : '101',
      state: i === 49 ? DISABLED : NORMAL,
    },
  ),
)
export const organisations: readonly Organisation[] = [
  ...stores.slice(0, 3),
  headOffice,
  ...centres,
  ...stores.slice(3),
]
export const headOfficeId = headOffice.id

/** Groups of stores that sell the same products. */
export const storeGroups = ['直营店', '加盟店'].map((name, i) => ({
  id: String(i + 1),
  no: `FZ0${i + 1}`,
  name,
  branchCount: organisations.length - i * 3,
  goodsCount: 120 + i,
}))

export interface Warehouse {
  id: string
  no: string
  name: string
  orgId: string
  orgName: string
  state: Enumerated
  /** 0: no storage locations, 1: a fixed location for each product, 2: changing locations. */
  locationManage: 0 | 1 | 2
  hasBatch: boolean
  batchOutWay: Enumerated
  hasTake: boolean
}

const FIRST_IN = createOption('XJXC', '先进先出')
const FREE_BATCH = createOption('BO', '按指定批次自由选择')

const warehouseKinds = [
  { name: '门店仓', locationManage: 0, hasBatch: false, batchOutWay: FIRST_IN, hasTake: true },
  { name: '货架仓', locationManage: 1, hasBatch: false, batchOutWay: FIRST_IN, hasTake: false },
  { name: '冷藏仓', locationManage: 0, hasBatch: true, batchOutWay: FREE_BATCH, hasTake: false },
  { name: '周转仓', locationManage: 2, hasBatch: true, batchOutWay: FREE_BATCH, hasTake: true },
] as const

export const warehouses: readonly Warehouse[] = organisations.flatMap(org => [
  ...warehouseKinds.map((kind, i) => ({
    ...kind,
    id: `${org.id}${i + 1}`,
    no: `${org.no}-${i + 1}`,
    name: org.orgType === '1' ? kind.name : kind.name.replace('门店', '中心'),
    orgId: org.id,
    orgName: org.name,
    state: NORMAL,
  })),
  {
    ...warehouseKinds[0],
    id: `${org.id}9`,
    no: `${org.no}-9`,
    name: '旧仓',
    orgId: org.id,
    orgName: org.name,
    state: DISABLED,
  },
])

const surnames = [
  '陈',
  '林',
  '周',
  '吴',
  '郑',
  '徐',
  '孙',
  '马',
  '朱',
  '胡',
  '郭',
  '何',
  '高',
  '罗',
  '梁',
  '宋',
  '谢',
  '唐',
]
const givenNames = ['晓燕', '志强', '海波', '丽萍', '建国', '雨桐', '俊峰', '秀兰', '子涵', '文静', '大伟']

const createPerson = (id: number, i: number) => ({
  id: String(id + i),
  no: padWithZeros(id + i, 5),
  name: `${surnames[i % surnames.length]}${givenNames[(i * 7 + id) % givenNames.length]}`,
})

/** Creates employees of one type. The last one has left the company. Every third delivery employee works for a distribution centre. */
const createEmployees = (type: string, id: number, count: number) =>
  Array.from({ length: count }, (_, i) => ({
    ...{ ...createPerson(id, i), type, state: i === count - 1 ? DISABLED : NORMAL },
    ofCentre: type === 'DELIVERY' && i % 3 === 1,
  }))

export const employees = [
  ...createEmployees('BUYER', 3001, 12),
  ...createEmployees('DELIVERY', 3101, 6),
  ...createEmployees('TREASURY', 3201, 4),
]
export const salesmen = createEmployees('SALESMAN', 3301, 8)

export const supplierTypes = [
  createOption('NORMAL', '购销商'),
  createOption('JOINT_VENTURE', '联营商'),
  createOption('CONSIGNMENT', '成本代销商'),
  createOption('CONSIGNMENT_POINT', '扣率代销商'),
  createOption('LEASE', '租赁'),
]
export const balanceModes = [
  createOption('CASH', '现结'),
  createOption('WEEK', '周结'),
  createOption('MONTH', '月结'),
  createOption('OTHER', '账期'),
  createOption('DATE', '指定日'),
]
export const settlePeriods = { CASH: 0, WEEK: 7, MONTH: 30, OTHER: 12, DATE: 5 } as Record<string, number>
const priceBases = ['', 'NEW_PURCHASE_PRICE', 'STOCK_COST', 'GOODS_FUTURE_PRICE']

const supplierTrades = ['食品', '粮油', '日化', '饮料', '百货', '果蔬', '冷链', '酒业', '乳品', '纸品', '调味品']
const supplierPlaces = ['云岭', '海蓝', '金穗', '百川', '青禾', '恒润']
export const supplierStates = [
  NORMAL,
  DISABLED,
  createOption('DJ_BUSINESS', '冻结业务'),
  createOption('DJ_ACCOUNTS', '冻结账款'),
]

/** The id of the huge supplier. It has 10,000 products, as many as the app ever loads in one request. */
export const hugeSupplierId = '2999'

/**
 * The first five suppliers are active and of the usual type, and each has a different settlement method. The others have all types and
 * states.
 */
export const suppliers: readonly Supplier[] = [
  ...Array.from({ length: 60 }, (_, i) => {
    const balanceMode = balanceModes[i % balanceModes.length]!
    return {
      id: String(2001 + i),
      no: `G${padWithZeros(i + 1, 4)}`,
      name: `${supplierPlaces[i % supplierPlaces.length]}${supplierTrades[i % supplierTrades.length]}有限公司`,
      type: i < 5 ? supplierTypes[0]! : supplierTypes[i % supplierTypes.length]!,
      state: i < 5 ? NORMAL : supplierStates[Math.max(0, (i % 6) - 2)]!,
      balanceMode,
      settlePeriod: settlePeriods[balanceMode.key]!,
      storeInPrice: priceBases[i % priceBases.length]!,
      storeOutPrice: priceBases[(i + 1) % priceBases.length]!,
      purchasePrice: priceBases[(i + 2) % priceBases.length]!,
      deliveryPeriod: i % 4 && i + 1,
      linker: createPerson(2001, i).name,
      phone: `0571-8800${padWithZeros(i, 4)}`,
    }
  }),
  {
    id: hugeSupplierId,
    no: 'G9999',
    name: '万品供应链（一万种商品）',
    type: supplierTypes[0]!,
    state: NORMAL,
    balanceMode: balanceModes[2]!,
    settlePeriod: 30,
    storeInPrice: '',
    storeOutPrice: '',
    purchasePrice: '',
    deliveryPeriod: 0,
    linker: '万经理',
    phone: '0571-88009999',
  },
]

export const brands = [
  '云杉优选',
  '谷小满',
  '山葵先生',
  '晨露',
  '老灶台',
  '白鹭',
  '橘子洲头',
  '松间',
  '小满仓',
  '海风',
  '蓝贝',
  '禾木',
].map((name, i) => ({ id: String(401 + i), name }))
export const departments = ['生鲜部', '食品部', '日配部', '洗化部', '百货部', '家电部', '烟酒部', '熟食部'].map(
  (name, i) => ({
    id: String(451 + i),
    name,
  }),
)

const createFinder = <T extends { id: string }>(rows: readonly T[]) => {
  const map = new Map(rows.map(row => [row.id, row]))
  return (id: unknown) => map.get(String(id))
}
export const findOrganisation = createFinder(organisations)
/** Whether a store can transfer products to another organisation. Only the first five stores can. */
export const canTransferTo = (store: Organisation, orgId: unknown) =>
  stores.slice(0, 5).includes(store) && store.id !== String(orgId)
export const findWarehouse = createFinder(warehouses)
const findSharedSupplier = createFinder(suppliers)
export const getAllSuppliers = (): readonly Supplier[] => getCatalogue().suppliers.applyChangesTo(suppliers)
export const findSupplier = (id: unknown): Supplier | undefined =>
  getCatalogue().suppliers.findEntry(id) ?? findSharedSupplier(id)
export const findEmployee = createFinder([...employees, ...salesmen])
