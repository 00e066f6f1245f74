import { parseJson, storage } from '@/platform/storage'

export interface MenuItem {
  title: string
  icon: string
  url: string
  /** The permission that users need to see the item. If it is empty, everybody sees the item. */
  permission: string
  disabled: boolean
  /** Whether the user has added the item to the frequent features. */
  hideMenu: boolean
}

interface MenuGroup {
  title: string
  disabled: boolean
  menuList: MenuItem[]
}

function item(title: string, folder: string, icon: string, permission = `${folder.replace('/', ':')}:read`): MenuItem {
  return { title, icon, url: `/pages/${folder}/index`, permission, disabled: false, hideMenu: false }
}

const group = (title: string, menuList: MenuItem[]): MenuGroup => ({ title, disabled: false, menuList })

/**
 * All features of the app. Phones store the positions in this list for the features that a user has marked as frequent. So add new features
 * at the end of a group, and new groups at the end of the list.
 */
export const lsMenuList: readonly MenuGroup[] = [
  group('基础信息管理', [
    item('类别管理', 'goodsManagement/category', 'iconleibie'),
    item('商品档案', 'goodsManagement/lsGoods', 'iconshangpin'),
    item('商品调价', 'goodsManagement/priceAdjustment', 'iconfeiyong'),
    item('商品详情', 'goodsManagement/goodsDetail', 'iconpandianmingxi'),
    item('集合档案', 'goodsManagement/goodsGroup', 'iconfeiyong'),
    item('价签打印', 'other/tabEntry', 'iconzhangdan', 'goodsManagement:tabEntry:read'),
    item('POP打印', 'other/popEntry', 'iconxingzhuangjiehe', 'goodsManagement:popEntry:read'),
    {
      ...item('生鲜传秤', 'other/popEntry', 'iconxingzhuangjiehe', 'goodsManagement:popEntry:read'),
      disabled: true,
    },
    item('商品扣率变更', 'goodsManagement/deductionRateChange', 'iconfeiyong'),
    item('库位查询', 'goodsManagement/warehouseLocation', 'iconkuweiguanli'),
    item('新品申请', 'goodsManagement/newGoodApplication', 'iconkuweiguanli'),
  ]),
  group('采购管理', [
    item('订货采集', 'pagesStock/stockBookingSumOrder', 'iconpihaoguanli'),
    item('采购订货', 'pagesStock/stockBookingOrder', 'icondinghuodan'),
    item('永续订货', 'pagesStock/continueBookingOrder', 'icondinghuodan1'),
    item('采购入库', 'pagesStock/stockInOrder', 'iconxinruku'),
    item('退货采集', 'pagesStock/stockOutSumOrder', 'iconyingfuzhangdan'),
    item('采购退货', 'pagesStock/stockOutOrder', 'iconxinchuku'),
    item('高退低进', 'pagesStock/highReturnLowAdvanceOrder', 'iconxinchuku'),
  ]),
  group('营销管理', [item('折扣申请单', 'marketing/goodsCode', 'iconzhekouquan')]),
  group('库存管理', [
    item('库存查询', 'stockManagament/stockSearch', 'iconkucun1'),
    item('库存加工', 'stockManagament/processOrders', 'iconkucunchushihua'),
    item('库存初始', 'stockManagament/initializationOrders', 'iconkucunchushihua'),
    item('库存调拨', 'stockManagament/transfersOrders', 'iconkucuntiaobo2'),
    item('报损出库', 'stockManagament/breakageOut', 'iconbaosun1'),
    item('报溢入库', 'stockManagament/overflows', 'iconbaoyi'),
    item('领用出库', 'stockManagament/receiveOut', 'iconlingyongchuku'),
    item('其他出库', 'stockManagament/otherOut', 'iconqitachuku'),
    item('其他入库', 'stockManagament/otherIn', 'iconqitaruku'),
    item('快速盘点', 'stockManagament/fastCheck', 'iconkuaisupandian'),
    item('盘点录入', 'stockManagament/inventoryOrder', 'iconpandianluru'),
    item('库位库存', 'stockManagament/warehouseLocation', 'iconcangkumianji'),
    item('提货核销', 'stockManagament/deliveryVerification', 'icontihuohexiao'),
  ]),
  group('批发管理', [
    item('客户档案', 'wholeaseManagement/clientele', 'iconkehu2'),
    item('批发订单', 'wholeaseManagement/orderForm', 'iconfangxingpifadan'),
    item('批发销售', 'wholeaseManagement/salesOrder', 'iconxiaoshoudan-'),
    item('批发退货', 'wholeaseManagement/salesReturnOrder', 'icontuihuodanhao'),
  ]),
  group('门店业务管理', [
    item('要货管理', 'pagesDistribut/LSrequireGood', 'iconyaohuojianhuo'),
    item('要货验收', 'pagesDistribut/requireAccept', 'iconcangchuguanli-yanshouguanli-caigouyanshou'),
    item('退货管理', 'pagesDistribut/backRequireGood', 'iconyaohuoshenqing'),
    item('供配入库', 'pagesDistribut/requireSupplier', 'iconruku'),
    item('供配退货', 'pagesDistribut/refundSupplier', 'iconchuku'),
  ]),
  group('配送中心业务管理', [
    item('直配管理', 'delivery/directTransfer', 'icontabletbeifen'),
    item('直退管理', 'delivery/directBack', 'icontuihuodingdan'),
    item(
      '配送管理',
      'pagesDistribut/distributionOrders',
      'iconcebianlan-peisongtongzhidanicons',
      'delivery:distributionOrders:read',
    ),
    item(
      '配退管理',
      'pagesDistribut/backDistributionOrders',
      'icona-SLH_tuihuituihuijilupiliangtuihui',
      'delivery:backDistributionOrders:read',
    ),
    item('供配订货', 'delivery/purchaseSupplier', 'icontuihuo'),
    item('要货申请处理', 'delivery/requireGoodsHandle', 'iconyaohuoshenqing1'),
    item('退货申请处理', 'delivery/backRequireGoodsHandle', 'icontuihuoshenqingchuli'),
    item('分拣任务', 'delivery/sortingTask', 'iconpeisongdan'),
    item('采购任务', 'delivery/procurementTasks', 'iconcaigourenwu'),
    item('采购任务验收', 'delivery/procurementTasksAccept', 'iconcaigourenwu'),
  ]),
  group('配送调拨管理', [
    item('调拨申请', 'storeAllocation/transfersApplyManage', 'iconlingyongchuku'),
    item('调拨验收', 'storeAllocation/transfersCheckManage', 'iconyaohuojianhuo'),
    item('申请处理', 'storeAllocation/transfersHandle', 'iconkucuntiaobo2'),
    item('调拨配送', 'storeAllocation/transfersDeliveryManage', 'iconcebianlan-peisongtongzhidanicons'),
  ]),
  group('会员相关', [item('核券助手', 'member/voucherAssistant', 'iconhequanjilu')]),
  group('微信会员商城', [item('订单管理', 'memberMall/mallOrders', 'iconshangchengdingdanxiaotubiao')]),
  group('批发商城', [item('订单管理', 'wholesaleMall/mallOrders', 'iconshangchengdingdanxiaotubiao')]),
]

/** A frequent feature: the index of its group, the item's index in that group, and a copy of the item as it was when the user added it. */
interface FrequentMenuEntry {
  parentId: number
  menuIndex: number
  item: MenuItem
}

export function frequentMenu(): FrequentMenuEntry[] {
  const stored = parseJson<FrequentMenuEntry[]>(storage.get('lsHideList'))
  return Array.isArray(stored) ? stored.filter(entry => entry?.item) : []
}

/** Adds an item to the end of the frequent features, or removes it from them. */
export function confirmMenu(parentId: number, menuIndex: number, item: MenuItem, isFrequent: boolean): void {
  const list = frequentMenu()
  if (isFrequent) {
    list.push({ parentId, menuIndex, item: { ...item, hideMenu: true } })
  } else {
    const index = list.findIndex(entry => entry.parentId === parentId && entry.menuIndex === menuIndex)
    if (index >= 0) list.splice(index, 1)
  }
  storage.setJson('lsHideList', list)
}
