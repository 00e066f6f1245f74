/** Orders from the two online malls: one for members, and one for wholesale customers. */

import type { Goods } from '../company/catalogue.ts'
import { customers } from '../company/customers.ts'
import { findGoodsByItemId, initialGoods, searchGoods } from '../company/goods.ts'
import { findOrganisation } from '../company/master.ts'
import { getGoodsRecord } from '../company/records.ts'
import type { User } from '../company/users.ts'
import type { Handler, RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import { roundToCents } from '../documents/example-fields.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { Records } from '../protocol/records.ts'
import { paginate } from '../protocol/search.ts'
import { addDays, formatTime } from '../protocol/time.ts'

const texts = {
  orderStates: {
    WAIT_PAID: '待备货',
    START_STOCKING: '备货中',
    FINISH_STOCKING: '备货完成',
    TIMEOUT: '已超时',
    CANCELLED: '已取消',
  },
  orderTypes: { DIVERY: '送货上门', SELF: '门店自提' },
  refundStates: { NO: '未退货', PART: '部分退货', ALL: '全部退货' },
  payStates: { YIFUKUAN: '已付款', WEIFUKUAN: '未付款' },
}
type OrderState = keyof typeof texts.orderStates

interface Order extends Row {
  id: string
  no: string
  merchantId: string
  orderState: OrderState
  orderType: keyof typeof texts.orderTypes
  payState: keyof typeof texts.payStates
  refundState: keyof typeof texts.refundStates
  details: readonly Row[]
}

/** Creates an order line. Different sizes of a product have the same short code (`spell`). */
const createOrderLine = (goods: Goods, count: number, n: number): Row => {
  const { id: _, ...known } = goods
  const price = Number(goods.salePrice)
  const amount = roundToCents(price * count)
  const charged = roundToCents(amount - (n % 2))
  return {
    ...{ ...known, id: `${n + 1}`, spell: getGoodsRecord(goods).spell, goodsUuid: `sku-${goods.goodsItemId}` },
    ...{ count, totalCount: count, giftCount: null, price, amount, spuName: goods.name, spuNo: goods.no },
    ...{ shouldAmount: amount, giftAmount: roundToCents(amount - charged), realAmount: charged },
    ...{ avgPrice: roundToCents(charged / count) },
  }
}

const createOrderHeader = (id: number, prefix: string, now: Date) => ({
  ...{ id: String(id), no: `${prefix}2026${String(id % 100).padStart(6, '0')}`, createAt: formatTime(now) },
  ...{ merchantId: '111', merchantName: findOrganisation('111')!.name },
  ...{ userName: ['周敏', '何家豪', '孙丽'][id % 3], userPhone: `1380000${String(id).padStart(4, '0')}` },
})

type ExampleStates = readonly [
  state: OrderState,
  pay: Order['payState'],
  type: Order['orderType'],
  refund: Order['refundState'],
  ...more: unknown[],
]
const getPaymentFields = (pay: Order['payState'], now: Date) =>
  pay === 'YIFUKUAN' ? { payTime: formatTime(now), payTypes: '微信支付' } : {}
const sumPaidAmounts = (details: readonly Row[]) =>
  roundToCents(details.reduce((sum, line) => sum + Number(line.realAmount), 0))

/** One order for each state and some others, from today except for the last one. The third order has more lines than fit on a screen. */
const memberOrders = defineDeskState(now => {
  const exampleStates: readonly ExampleStates[] = [
    ['WAIT_PAID', 'YIFUKUAN', 'SELF', 'NO'],
    ['START_STOCKING', 'YIFUKUAN', 'DIVERY', 'NO'],
    ['START_STOCKING', 'YIFUKUAN', 'SELF', 'PART'],
    ['TIMEOUT', 'WEIFUKUAN', 'SELF', 'NO'],
    ['WAIT_PAID', 'WEIFUKUAN', 'DIVERY', 'NO'],
    ['CANCELLED', 'YIFUKUAN', 'DIVERY', 'ALL'],
    ['FINISH_STOCKING', 'YIFUKUAN', 'SELF', 'NO'],
    ['WAIT_PAID', 'YIFUKUAN', 'SELF', 'NO'],
  ]
  return new Records<Order>(
    '订单',
    exampleStates.map(([orderState, payState, orderType, refundState], n) => {
      const made = n === exampleStates.length - 1 ? addDays(now, -1) : now
      const chosen = n === 2 ? initialGoods.slice(0, 30) : initialGoods.slice(n, n + 3)
      const details = chosen.map((one, i) => ({
        ...createOrderLine(one, i + 1, i),
        // the server may send null for a line that nobody has prepared yet
        hasStockUp: orderState === 'FINISH_STOCKING' || (n === 2 && i === 0) ? true : i === 1 ? null : false,
      }))
      return {
        ...{
          ...createOrderHeader(7701 + n, 'HY', made),
          ...getPaymentFields(payState, made),
          payAmount: sumPaidAmounts(details),
        },
        ...{ orderState, payState, orderType, refundState, details },
      }
    }),
  )
})

/** Six orders: a delivery, a pick-up, one without a customer, a cancelled one, one that has become a sale, and one with many lines. */
const wholesaleOrders = defineDeskState(now => {
  const exampleStates: readonly ExampleStates[] = [
    ['START_STOCKING', 'YIFUKUAN', 'DIVERY', 'NO'],
    ['START_STOCKING', 'YIFUKUAN', 'SELF', 'NO'],
    ['WAIT_PAID', 'WEIFUKUAN', 'DIVERY', 'NO'],
    ['CANCELLED', 'YIFUKUAN', 'SELF', 'ALL'],
    ['FINISH_STOCKING', 'YIFUKUAN', 'SELF', 'NO'],
    ['START_STOCKING', 'YIFUKUAN', 'DIVERY', 'NO'],
  ]
  return new Records<Order>(
    '订单',
    exampleStates.map(([orderState, payState, orderType, refundState], n) => {
      const { id, name, no } = customers().allRecords[n * 3] ?? customers().allRecords[0]!
      const chosen =
        n === 5
          ? initialGoods.slice(0, 30).map((one, i) => [one, i + 1] as const)
          : [['1041', n + 2] as const, ['1042', 3] as const]
      const details = chosen.map(([one, count], i) =>
        // the first product of the second order isn't ready yet
        ({
          ...createOrderLine(typeof one === 'string' ? findGoodsByItemId(one)! : one, count, i),
          hasStockUp: n !== 1 || i > 0,
        }),
      )
      return {
        ...{
          ...createOrderHeader(8801 + n, 'PS', now),
          ...getPaymentFields(payState, now),
          payAmount: sumPaidAmounts(details),
        },
        ...(n === 2 ? { customerId: null } : { customerId: id, customerName: name, customerNo: no }),
        ...{ customerAreaName: '城东片区', customerTypeName: '餐饮' },
        ...{ handleState: n === 0 ? 'PICKING' : 'NO' },
        ...(n === 4 && { billNo: 'PFX202600000099', billTime: formatTime(now) }),
        ...{ orderState, payState, orderType, refundState, details },
      }
    }),
  )
})

const getOrdersOfMall = (id: unknown) => (String(id).startsWith('88') ? wholesaleOrders() : memberOrders())

/** Returns one page of orders. Each mall has its own search parameter for the order number, so `number` contains its value. */
const getOrderPage = (orders: Records<Order>, { no: _, ...query }: Row, number: unknown) =>
  orders.getPage(
    { ...query, ...(number ? { no: number } : {}), ...(query.state ? { orderState: query.state } : {}) },
    ({ details: _, ...order }) => order,
  )

const requirePermission = (user: User, code: string) => {
  if (!user.permissions.includes(code)) throw new RequestError('没有操作权限')
}

/** Throws if an order can't be changed any more, because it was cancelled, returned or sold. */
const requireOpenOrder = ({ orderState, refundState, billNo }: Order) => {
  if (orderState === 'CANCELLED') throw new RequestError('订单已取消')
  if (refundState === 'ALL') throw new RequestError('订单已退货')
  if (billNo) throw new RequestError(`订单已生成销售单【${billNo}】`)
}

/** Creates a handler that changes an open order. The user needs the permission `code`. */
const createChangeHandler =
  (code: string, change: (order: Order, params: Row, context: RequestContext) => Partial<Order>): Handler =>
  (context, id) => {
    const { params } = context.call
    const order = getOrdersOfMall(id ?? params.orderId).getById(id ?? params.orderId)
    requirePermission(context.user, code)
    requireOpenOrder(order)
    getOrdersOfMall(order.id).replaceRecord({ ...order, ...change(order, params, context) } as Order)
    return null
  }
const requireStore = (order: Order, { orgId }: Row) => {
  if (orgId !== order.merchantId) throw new RequestError('下单机构错误')
}
const requireState = ({ orderState }: Order, ...states: OrderState[]) => {
  if (!states.includes(orderState)) throw new RequestError(`订单${texts.orderStates[orderState]}，不能操作`)
}

const memberRoutes: Routes = {
  'GET wxmall/wxOrders/queryOrders': ({ call: { params } }) => getOrderPage(memberOrders(), params, params.no),
  'POST wxmall/wxOrders/startStocking': createChangeHandler('vipShopOrder:create', (order, params) => {
    requireStore(order, params)
    requireState(order, 'WAIT_PAID')
    if (order.payState !== 'YIFUKUAN') throw new RequestError('订单未付款')
    return { orderState: 'START_STOCKING' }
  }),
  'POST wxmall/wxOrders/cancelStocking': createChangeHandler('vipShopOrder:cancel', (order, params) => {
    requireStore(order, params)
    requireState(order, 'START_STOCKING', 'TIMEOUT')
    const details = order.details.map(line => ({ ...line, hasStockUp: false }))
    return { orderState: order.orderState === 'TIMEOUT' ? 'CANCELLED' : 'WAIT_PAID', details }
  }),
  'POST wxmall/wxOrders/cancelOrder': createChangeHandler('vipShopOrder:return', (_, { reason }) => ({
    ...{ orderState: 'CANCELLED', refundState: 'ALL', reason },
  })),
  'POST wxmall/wxOrders/stockUpDetail': createChangeHandler('vipShopOrder:confirm', (order, { detailId, stockUp }) => {
    requireState(order, 'START_STOCKING')
    if (!order.details.some(({ id }) => id === detailId)) throw new RequestError('商品不在订单中')
    const hasStockUp = stockUp === 'true'
    return { details: order.details.map(line => (line.id === detailId ? { ...line, hasStockUp } : line)) }
  }),
}

const wholesaleRoutes: Routes = {
  'GET wsmall/wxOrders/queryOrders': ({ call: { params } }) => getOrderPage(wholesaleOrders(), params, params.orderNo),
  /** Saves the lines of an order. New lines get an id and the other fields that only the server can fill in. */
  'POST wsmall/wxOrders/:id/update': createChangeHandler(
    'mallOrders:update',
    (order, { order: sentOrder, details }) => {
      const lines = details as Row[]
      if ((sentOrder as Row | undefined)?.id !== order.id) throw new RequestError('订单错误')
      if (!Array.isArray(lines) || lines.length === 0) throw new RequestError('SPU不能为空!')
      if (new Set(lines.map(line => line.goodsUuid)).size < lines.length) throw new RequestError('商品重复')
      const knownIds = new Set(order.details.map(({ id }) => id))
      const newDetails = lines.map((line, n) => {
        if (knownIds.has(line.id)) return line
        const { name: spuName, no: spuNo, count: totalCount, realAmount: shouldAmount } = line
        return {
          ...line,
          ...{ spuName, spuNo, totalCount, shouldAmount, giftAmount: 0, id: `${n + 1}-${line.goodsUuid}` },
        }
      })
      return { details: newDetails, payAmount: sumPaidAmounts(newDetails) }
    },
  ),
  /**
   * Records that the customer has returned the whole order. Partial returns are rejected, because the request doesn't contain the returned
   * products.
   */
  'POST wsmall/wxOrders/refundGoodsOrder': createChangeHandler('mallOrders:update', (_, { reason, hasAllRefund }) => {
    if (hasAllRefund !== true) throw new RequestError('请选择退货商品')
    return { refundState: 'ALL', reason }
  }),
  'GET wsmall/wxGoods/selectSkuGoods': ({ call: { params } }) => {
    if (params.wxType !== 'WS' || !params.orgId) return paginate([], params)
    const page = paginate(searchGoods(params), params)
    const row = (goods: Goods) => ({ ...goods, goodsUuid: `sku-${goods.goodsItemId}`, price: goods.wholesalePrice })
    return { ...page, content: page.content.map(row) }
  },
  'POST wsmall/wxOrders/saveWholesaleVoucher': ({ call: { params }, desk, user }) => {
    const { orderId, deliverName: sender, ...chosen } = params
    const order = wholesaleOrders().getById(orderId)
    requireOpenOrder(order)
    if (!chosen.warehouseId) throw new RequestError('请选择仓库')
    const { merchantId, customerId } = order
    const header = { ...chosen, merchantId, customerId, sender }
    const details = order.details.map(line => ({ ...line, price: line.avgPrice, amount: line.realAmount }))
    const { voucher } = desk.documents.saveDocument('SL_WHOLESALE_SALE', header, details, user)
    wholesaleOrders().replaceRecord({ ...order, billNo: voucher.no, billTime: formatTime(desk.now()) })
    return { voucher: { id: voucher.id, no: voucher.no } }
  },
}

const routes: Routes = {
  'GET wxmall/wxOrders/optionData': () =>
    Object.fromEntries(
      Object.entries(texts).map(([list, words]) => [list, Object.entries(words).map(([key, text]) => ({ key, text }))]),
    ),
  'GET wxmall/wxOrders/fetchOrderInfo': ({ call: { params } }) => {
    const { details, ...order } = getOrdersOfMall(params.orderId).getById(params.orderId)
    const { orderState, orderType } = order
    const words = { orderStateText: texts.orderStates[orderState], orderTypeText: texts.orderTypes[orderType] }
    return { order: { ...order, ...words }, details }
  },
  'POST wxmall/wxOrders/stockCompleted': (context, ...parts) => {
    const { orderId } = context.call.params
    const code = getOrdersOfMall(orderId) === wholesaleOrders() ? 'mallOrders:update' : 'vipShopOrder:confirm'
    return createChangeHandler(code, (order, params) => {
      requireStore(order, params)
      requireState(order, 'START_STOCKING')
      if (order.details.some(({ hasStockUp }) => hasStockUp !== true && hasStockUp !== undefined))
        throw new RequestError('订单还有商品未备货')
      return { orderState: 'FINISH_STOCKING' }
    })(context, ...parts)
  },
}

export const mallOrders: ServerPart = { routes: { ...routes, ...memberRoutes, ...wholesaleRoutes } }
