import { expect, test } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import type { DocumentRow } from '@/common/voucher'
import DocumentCard from '@/documents/list/DocumentCard.vue'
import { createDocumentList, type ListDefinition } from '@/documents/list/document-list'
import { openScreen, useStandInServer } from '@/testing/desk'
import memberOrders from './memberMall/mallOrders'
import customers from './wholeaseManagement/clientele'
import settlements from './wholeaseManagement/clienteleSettle'
import orders from './wholeaseManagement/orderForm'
import sales from './wholeaseManagement/salesOrder'
import mallOrders from './wholesaleMall/mallOrders'

useStandInServer()

const option = (key: string, text = '') => ({ key, text })
const creation = { operatorName: '林晓燕', operatorTime: '2026-12-02 09:30:00' }
const approval = { checkName: '王强', checkTime: '2026-12-03 10:00:00' }
const mallOrder = {
  ...{ no: 'HY1', merchantName: '人民路店', userName: '周敏', userPhone: '138', payAmount: 12.5, amount: 99 },
  ...{ payTime: '2026-12-01 09:30:05', payTypes: '微信支付', orderType: 'SELF', refundState: 'PART' },
  // the server sends some of these as options, others only as keys
  ...{ orderState: option('WAIT_PAID'), payState: option('YIFUKUAN') },
}
const mallOrderCustomer = { customerName: '春风饭店', customerNo: 'K1', customerAreaName: '城东' }
const payment = '支付金额：12.50 支付时间：2026-12-01 09:30:05 支付方式：微信支付 支付状态：已付款'
const delivery = '配送方式：门店自提 退货标识：部分退货'
const wholesale = {
  ...{ no: 'PX1', merchantName: '人民路店', warehouseName: '门店仓', customerName: '春风饭店', ...creation },
  ...{ count: 5, giftCount: 1, amount: 40.5, orderTime: '2026-12-01', state: option('NOAUDIT') },
}
const customer = {
  ...{
    no: 'K1',
    name: '春风饭店',
    typeName: '餐饮',
    employeeName: '周建国',
    linker: '',
    phone: '138',
    planName: '批发价',
  },
  ...{ allAmount: 7, amount: 9, balanceMode: option('CASH', '现结'), createAt: '2026-12-01' },
  ...{ state: option('DJ_ACCOUNTS'), useId: 1 },
}
const settlement = {
  ...{ no: 'JS1', customerName: '春风饭店', orderAmount: 1, payAmount: 2, giftAmount: 3, unpaidMoney: 4 },
  ...{ payName: '现金', ...creation },
}

const settlementText =
  'JS1 客户：春风饭店 单据金额合计：1.00 结算金额合计：2.00 优惠金额合计：3.00 未付金额合计：4.00 支付方式：现金 ' +
  '制单：林晓燕(2026-12-02 09:30:00)'

test.each<[string, ListDefinition, object, string]>([
  [
    'memberMall/mallOrders',
    memberOrders,
    mallOrder,
    `待备货 HY1 下单机构：人民路店 收货人：周敏 （138） ${payment} ${delivery} 查看 开始备货 取消订单`,
  ],
  [
    'wholesaleMall/mallOrders',
    mallOrders,
    { ...mallOrder, ...mallOrderCustomer, orderState: 'CANCELLED', billNo: 'PFX1', billTime: '2026-12-02' },
    '已取消 HY1 下单机构：人民路店 收货人：周敏 （138） 客户信息：春风饭店 （K1） 客户类别：城东 ' +
      `销售单号：PFX1 销售时间：2026-12-02 ${payment} ${delivery} 查看`,
  ],
  [
    'wholeaseManagement/clientele',
    customers,
    customer,
    '冻结账款 (K1)春风饭店 客户类别：餐饮 业务员：周建国 联系人：-（138） 账户余额：7.00 价格方案：批发价 ' +
      '结算方式：现结 创建时间：2026-12-01 查看 编辑 删除',
  ],
  [
    'wholeaseManagement/clienteleSettle',
    settlements,
    { ...settlement, state: option('NORMAL') },
    `未审核 ${settlementText} 查看 编辑 删除`,
  ],
  [
    'wholeaseManagement/clienteleSettle',
    settlements,
    { ...settlement, ...approval, state: option('CHECKED') },
    `已审核 ${settlementText} 审核：王强(2026-12-03 10:00:00) 查看`,
  ],
  [
    'wholeaseManagement/orderForm',
    orders,
    wholesale,
    '未审核 PX1 订货仓库：门店仓 客户：春风饭店 数量金额：6.000 / 40.50 订货日期：2026-12-01 结算状态：未结清 ' +
      '2026-12-02 09:30:00 查看 编辑 删除',
  ],
  [
    'wholeaseManagement/salesOrder',
    sales,
    { ...wholesale, ...approval, hasSale: true, state: option('AUDIT') },
    '已审核 PX1 销售仓库：门店仓 客户：春风饭店 数量金额：6.000 / 40.50 销售日期：2026-12-01 结算状态：已结清 ' +
      '2026-12-02 09:30:00 / 2026-12-03 10:00:00 查看',
  ],
])('the list %s shows all data of a row', async (folder, list, values, text) => {
  const page = createDocumentList(list, openScreen(`/pages/${folder}/index`))
  const row = { id: '1', ...values } as DocumentRow
  const getShownText = async () => {
    const html = await renderToString(createSSRApp(DocumentCard, { page, row }))
    return html
      .replace(/<[^>]*>/g, ' ')
      .replace(/\s+/g, ' ')
      .replace(/： /g, '：')
      .trim()
  }
  // the list first loads the texts of the states
  await expect.poll(getShownText).toBe(text)
})
