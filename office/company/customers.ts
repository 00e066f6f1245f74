/** Wholesale customers and their price plans. */

import { defineDeskState } from '../protocol/desk-state.ts'
import type { Row } from '../protocol/http.ts'
import { Records } from '../protocol/records.ts'
import { addDays, formatTime } from '../protocol/time.ts'
import { brands, organisations, padWithZeros, salesmen, settlePeriods, stores, streets } from './master.ts'

export interface PricePlan {
  id: string
  name: string
  /** "LADDER" if the price depends on the quantity, "BRAND" if it depends on the brand. Otherwise, one rule applies to all products. */
  type: string
  /** The kind of price from which the customer's price is calculated, such as "COST_PRICE". */
  appoint: string
  pointType: string
  calcValue?: number
  addPriceType?: 'ADD' | 'RATE'
  wipeType?: string
  ladder?: readonly Row[]
}

const createPricePlan = (
  id: string,
  name: string,
  appoint: string,
  otherFields: Partial<PricePlan> = {},
): PricePlan => ({
  ...{ id, name, type: 'NORMAL', appoint, pointType: 'NORMAL_POINT' },
  ...otherFields,
})

/** One price plan of every kind. */
export const pricePlans: readonly PricePlan[] = [
  createPricePlan('701', '批发价一', 'WHOLESALE_PRICE1', { pointType: 'WHOLESALE_PRICE1' }),
  createPricePlan('702', '按量阶梯', 'WHOLESALE_PRICE1', {
    type: 'LADDER',
    ladder: [
      { start: '1', end: '9', price: 'WHOLESALE_PRICE2', pointType: 'WHOLESALE_PRICE2' },
      { start: '10', end: '99', price: 'WHOLESALE_PRICE4', pointType: 'WHOLESALE_PRICE4' },
    ],
  }),
  createPricePlan('703', '品牌专享', 'SALE_PRICE', {
    type: 'BRAND',
    ladder: [
      { id: brands[0]!.id, type: 'MEMBER_PRICE4', pointType: 'MEMBER_PRICE4' },
      { id: brands[1]!.id, type: 'COST_PRICE', addPriceType: 'RATE', calcValue: 10, wipeType: 'JIAO_ROUND' },
    ],
  }),
  createPricePlan('704', '成本加一成', 'COST_PRICE', { addPriceType: 'RATE', calcValue: 10, wipeType: 'JIAO_ROUND' }),
  createPricePlan('705', '进价加五角', 'NEW_PURCHASE_PRICE', {
    addPriceType: 'ADD',
    calcValue: 0.5,
    wipeType: 'FEN_ROUND',
  }),
  createPricePlan('706', '最近售价', 'LATEST_PRICE'),
]

export const customerTypes = ['餐饮客户', '单位食堂', '零售小店'].map((name, i) => ({
  id: String(501 + i),
  no: `KL0${i + 1}`,
  name,
}))
export const customerAreas = ['城北', '城南', '外埠'].map((name, i) => ({ id: String(521 + i), name }))
export const customerStates = {
  ...{ NORMAL: '正常状态', DJ_BUSINESS: '冻结业务', DJ_ACCOUNTS: '冻结账款', DISABLED: '停用状态' },
}
export const settleTypes = {
  OTHER: '指定周期',
  CASH: '现结',
  WEEK: '周结',
  MONTH: '月结',
  DATE: '指定日期',
  YCK: '预存款',
}

export interface Customer extends Row {
  id: string
  no: string
  name: string
  state: string
  planId: string
  /** The percentage of the plan's price that the customer pays. */
  discount: number
  /** 2 if all organisations sell to the customer, 1 if only those in `organizationRelations` do. */
  orgRange: number
  organizationRelations: readonly Row[]
}

const customerStateKeys = Object.keys(customerStates)
const settleTypeKeys = Object.keys(settleTypes)

/**
 * Creates exactly 30 customers, which fill one page of the picker. Stores, price plans and settlement methods alternate. The first customer
 * has no contact, the eighth has no price plan, and the last one is disabled.
 */
const createExampleCustomers = (now: Date): Customer[] =>
  Array.from({ length: 30 }, (_, i) => {
    const store = stores[i % 3]!
    const balanceMode = settleTypeKeys[i % settleTypeKeys.length]!
    return {
      id: String(5001 + i),
      no: `K${padWithZeros(i + 1, 4)}`,
      name: `${streets[i % streets.length]}${['饭店', '食堂', '便民小店'][i % 3]}`,
      typeId: customerTypes[i % 3]!.id,
      areaId: customerAreas[i % 3]!.id,
      employeeId: salesmen[i % 7]!.id,
      linker: i === 0 ? '' : '周经理',
      phone: i === 0 ? '' : `1380000${padWithZeros(i, 4)}`,
      state: i === 29 ? 'DISABLED' : i > 25 ? customerStateKeys[i - 25]! : 'NORMAL',
      planId: i === 7 ? '' : pricePlans[Math.floor(i / 3) % pricePlans.length]!.id,
      discount: i % 2 ? 95 : 100,
      balanceMode,
      settlePeriod: settlePeriods[balanceMode] ?? 0,
      limitAmount: 30,
      payType: i % 2 ? 'MIX' : 'STORE',
      allAmount: i * 120.5,
      account: i % 2 ? `kehu${i}` : '',
      password: 'hidden',
      orgRange: i % 5 === 4 ? 2 : 1,
      // here, `id` belongs to the relation itself; in new relations from the app, it is the organisation's id
      organizationRelations:
        i % 5 === 4 ? [] : [{ id: `r${i}`, merchantId: store.id, merchantName: store.name, merchantNo: store.no }],
      createAt: formatTime(addDays(now, -i - 1)),
      useId: i === 1 ? 2 : 1,
      hasChain: i % 3 === 0 ? 1 : 2,
    }
  })

export const customers = defineDeskState(now => new Records<Customer>('客户', createExampleCustomers(now)))
export const findCustomer = (id: unknown): Customer | undefined =>
  customers().allRecords.find(one => one.id === String(id))
export const findPricePlan = ({ planId }: Customer): PricePlan | undefined => pricePlans.find(({ id }) => id === planId)

export const isCustomerOf = ({ orgRange, organizationRelations }: Customer, orgId: unknown): boolean =>
  orgRange === 2 || organizationRelations.some(one => String(one.merchantId ?? one.id) === String(orgId))

/** Adds the organisation's id, name and number to one of the `organizationRelations` that the app has sent. */
export const addOrganisationNames = (relation: Row): Row => {
  const org = organisations.find(({ id }) => id === String(relation.merchantId ?? relation.id))
  return { ...relation, merchantId: org?.id, merchantName: org?.name, merchantNo: org?.no }
}

const priceFields: Record<string, string> = {
  ...{ LATEST_PRICE: 'latestPrice', SALE_PRICE: 'salePrice', COST_PRICE: 'costPrice' },
  ...{ NEW_PURCHASE_PRICE: 'newPurchasePrice', WHOLESALE_PRICE1: 'wholesalePrice1' },
}

/**
 * Calculates the price of a product for a customer, regardless of the quantity. Without a price plan, the first wholesale price applies.
 */
export function calculateCustomerPrice(goods: Row, customer?: Customer): unknown {
  const { appoint = 'WHOLESALE_PRICE1' } = (customer && findPricePlan(customer)) ?? {}
  const price = Number(goods[priceFields[appoint]!]) * ((customer?.discount ?? 100) / 100)
  return Number(price.toFixed(4))
}
