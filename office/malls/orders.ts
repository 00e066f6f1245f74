/** What customers order in the malls. */

import { customers } from '../company/customers.ts'
import { findGoodsItem } from '../company/goods.ts'
import { findOrganisation } from '../company/master.ts'
import type { Part, Routes } from '../desk/desk.ts'
import { money } from '../documents/example-fields.ts'
import { Refusal, type Row } from '../protocol/http.ts'
import { kept } from '../protocol/kept.ts'
import { Records } from '../protocol/records.ts'
import { timeText } from '../protocol/time.ts'

interface Order extends Row {
  id: string
  no: string
  details: readonly Row[]
}

const lineOf = (goodsItemId: string, count: number): Row => {
  const { id: _, ...one } = findGoodsItem(goodsItemId)!
  const price = Number(one.salePrice)
  const amount = money(price * count)
  return { ...one, count, giftCount: null, price, amount, spuName: one.name, spuNo: one.no, realAmount: amount }
}

/** The first is brought to the customer, the second fetched, the third has no customer. */
const examples = (now: Date): Order[] =>
  ['DIVERY', 'SELF', 'DIVERY'].map((orderType, n) => {
    const { id, name } = customers().all[n * 3]!
    return {
      ...{ id: String(8801 + n), no: `PS2026${String(n + 1).padStart(6, '0')}`, createAt: timeText(now) },
      ...{ merchantId: '111', merchantName: findOrganisation('111')!.name, orderType },
      ...(n === 2 ? { customerId: null } : { customerId: id, customerName: name }),
      details: [lineOf('1041', n + 2), lineOf('1042', 3)],
    }
  })
const orders = kept(now => new Records<Order>('订单', examples(now)))

const routes: Routes = {
  'GET wxmall/wxOrders/fetchOrderInfo': ({ call: { params } }) => {
    const { details, ...order } = orders().find(params.orderId)
    return { order, details }
  },
  'POST wsmall/wxOrders/saveWholesaleVoucher': ({ call: { params }, desk, user }) => {
    const { orderId, deliverName: sender, ...chosen } = params
    const order = orders().find(orderId)
    if (order.billNo) throw new Refusal(`订单已生成销售单【${order.billNo}】`)
    if (!chosen.warehouseId) throw new Refusal('请选择仓库')
    const { merchantId, customerId, details } = order
    const header = { ...chosen, merchantId, customerId, sender }
    const { voucher } = desk.documents.save('SL_WHOLESALE_SALE', header, [...details], user)
    orders().put({ ...order, billNo: voucher.no, billTime: timeText(desk.now()) })
    return { voucher: { id: voucher.id, no: voucher.no } }
  },
}

export const mallOrders: Part = { routes }
