import { storage } from '@/platform/storage'

export interface MenuItem {
  title: string
  icon: string
  url: string
  /** The permission that users need to see the item. If it is empty, everybody sees the item. */
  permission: string
  disabled: boolean
  /** Whether the user has added the item to their frequently used features. Despite its name, the field hides nothing. */
  hideMenu: boolean
}

interface MenuGroup {
  title: string
  disabled: boolean
  menuList: MenuItem[]
}

/** Creates a menu item. By default, the folder "delivery/sortingTask" needs the permission "delivery:sortingTask:read". */
function createMenuItem(
  title: string,
  folder: string,
  icon: string,
  permission = `${folder.replace('/', ':')}:read`,
): MenuItem {
  return { title, icon, url: `/pages/${folder}/index`, permission, disabled: false, hideMenu: false }
}

const createMenuGroup = (title: string, menuList: MenuItem[]): MenuGroup => ({ title, disabled: false, menuList })

/**
 * All features of the app. A user's frequently used features are saved as positions in this list. So add new features at the end of a
 * group, and new groups at the end of the list.
 */
export const lsMenuList: readonly MenuGroup[] = [
  createMenuGroup('基础信息管理', [
    createMenuItem('类别管理', 'goodsManagement/category', 'iconleibie'),
    createMenuItem('商品档案', 'goodsManagement/lsGoods', 'iconshangpin'),
    createMenuItem('商品调价', 'goodsManagement/priceAdjustment', 'iconfeiyong'),
    createMenuItem('商品详情', 'goodsManagement/goodsDetail', 'iconpandianmingxi'),
    createMenuItem('集合档案', 'goodsManagement/goodsGroup', 'iconfeiyong'),
    createMenuItem('价签打印', 'other/tabEntry', 'iconzhangdan', 'goodsManagement:tabEntry:read'),
    createMenuItem('POP打印', 'other/popEntry', 'iconxingzhuangjiehe', 'goodsManagement:popEntry:read'),
    {
      ...createMenuItem('生鲜传秤', 'other/popEntry', 'iconxingzhuangjiehe', 'goodsManagement:popEntry:read'),
      disabled: true,
    },
    createMenuItem('商品扣率变更', 'goodsManagement/deductionRateChange', 'iconfeiyong'),
    createMenuItem('库位查询', 'goodsManagement/warehouseLocation', 'iconkuweiguanli'),
    createMenuItem('新品申请', 'goodsManagement/newGoodApplication', 'iconkuweiguanli'),
  ]),
  createMenuGroup('采购管理', [
    createMenuItem('订货采集', 'pagesStock/stockBookingSumOrder', 'iconpihaoguanli'),
    createMenuItem('采购订货', 'pagesStock/stockBookingOrder', 'icondinghuodan'),
    createMenuItem('永续订货', 'pagesStock/continueBookingOrder', 'icondinghuodan1'),
    createMenuItem('采购入库', 'pagesStock/stockInOrder', 'iconxinruku'),
    createMenuItem('退货采集', 'pagesStock/stockOutSumOrder', 'iconyingfuzhangdan'),
    createMenuItem('采购退货', 'pagesStock/stockOutOrder', 'iconxinchuku'),
    createMenuItem('高退低进', 'pagesStock/highReturnLowAdvanceOrder', 'iconxinchuku'),
  ]),
  createMenuGroup('营销管理', [createMenuItem('折扣申请单', 'marketing/goodsCode', 'iconzhekouquan')]),
  createMenuGroup('库存管理', [
    createMenuItem('库存查询', 'stockManagament/stockSearch', 'iconkucun1'),
    createMenuItem('库存加工', 'stockManagament/processOrders', 'iconkucunchushihua'),
    createMenuItem('库存初始', 'stockManagament/initializationOrders', 'iconkucunchushihua'),
    createMenuItem('库存调拨', 'stockManagament/transfersOrders', 'iconkucuntiaobo2'),
    createMenuItem('报损出库', 'stockManagament/breakageOut', 'iconbaosun1'),
    createMenuItem('报溢入库', 'stockManagament/overflows', 'iconbaoyi'),
    createMenuItem('领用出库', 'stockManagament/receiveOut', 'iconlingyongchuku'),
    createMenuItem('其他出库', 'stockManagament/otherOut', 'iconqitachuku'),
    createMenuItem('其他入库', 'stockManagament/otherIn', 'iconqitaruku'),
    createMenuItem('快速盘点', 'stockManagament/fastCheck', 'iconkuaisupandian'),
    createMenuItem('盘点录入', 'stockManagament/inventoryOrder', 'iconpandianluru'),
    createMenuItem('库位库存', 'stockManagament/warehouseLocation', 'iconcangkumianji'),
    createMenuItem('提货核销', 'stockManagament/deliveryVerification', 'icontihuohexiao'),
  ]),
  createMenuGroup('批发管理', [
    createMenuItem('客户档案', 'wholeaseManagement/clientele', 'iconkehu2'),
    createMenuItem('批发订单', 'wholeaseManagement/orderForm', 'iconfangxingpifadan'),
    createMenuItem('批发销售', 'wholeaseManagement/salesOrder', 'iconxiaoshoudan-'),
    createMenuItem('批发退货', 'wholeaseManagement/salesReturnOrder', 'icontuihuodanhao'),
  ]),
  createMenuGroup('门店业务管理', [
    createMenuItem('要货管理', 'pagesDistribut/LSrequireGood', 'iconyaohuojianhuo'),
    createMenuItem('要货验收', 'pagesDistribut/requireAccept', 'iconcangchuguanli-yanshouguanli-caigouyanshou'),
    createMenuItem('退货管理', 'pagesDistribut/backRequireGood', 'iconyaohuoshenqing'),
    createMenuItem('供配入库', 'pagesDistribut/requireSupplier', 'iconruku'),
    createMenuItem('供配退货', 'pagesDistribut/refundSupplier', 'iconchuku'),
  ]),
  createMenuGroup('配送中心业务管理', [
    createMenuItem('直配管理', 'delivery/directTransfer', 'icontabletbeifen'),
    createMenuItem('直退管理', 'delivery/directBack', 'icontuihuodingdan'),
    createMenuItem(
      '配送管理',
      'pagesDistribut/distributionOrders',
      'iconcebianlan-peisongtongzhidanicons',
      'delivery:distributionOrders:read',
    ),
    createMenuItem(
      '配退管理',
      'pagesDistribut/backDistributionOrders',
      'icona-SLH_tuihuituihuijilupiliangtuihui',
      'delivery:backDistributionOrders:read',
    ),
    createMenuItem('供配订货', 'delivery/purchaseSupplier', 'icontuihuo'),
    createMenuItem('要货申请处理', 'delivery/requireGoodsHandle', 'iconyaohuoshenqing1'),
    createMenuItem('退货申请处理', 'delivery/backRequireGoodsHandle', 'icontuihuoshenqingchuli'),
    createMenuItem('分拣任务', 'delivery/sortingTask', 'iconpeisongdan'),
    createMenuItem('采购任务', 'delivery/procurementTasks', 'iconcaigourenwu'),
    createMenuItem('采购任务验收', 'delivery/procurementTasksAccept', 'iconcaigourenwu'),
  ]),
  createMenuGroup('配送调拨管理', [
    createMenuItem('调拨申请', 'storeAllocation/transfersApplyManage', 'iconlingyongchuku'),
    createMenuItem('调拨验收', 'storeAllocation/transfersCheckManage', 'iconyaohuojianhuo'),
    createMenuItem('申请处理', 'storeAllocation/transfersHandle', 'iconkucuntiaobo2'),
    createMenuItem('调拨配送', 'storeAllocation/transfersDeliveryManage', 'iconcebianlan-peisongtongzhidanicons'),
  ]),
  createMenuGroup('会员相关', [createMenuItem('核券助手', 'member/voucherAssistant', 'iconhequanjilu')]),
  createMenuGroup('微信会员商城', [
    createMenuItem('订单管理', 'memberMall/mallOrders', 'iconshangchengdingdanxiaotubiao'),
  ]),
  createMenuGroup('批发商城', [
    createMenuItem('订单管理', 'wholesaleMall/mallOrders', 'iconshangchengdingdanxiaotubiao'),
  ]),
]

/** A menu item that the user has added to the frequently used features. */
interface FrequentMenuEntry {
  /** The index of the item's group in the menu. */
  parentId: number
  /** The index of the item in its group. */
  menuIndex: number
  /** A copy of the item from the time when the user added it. */
  item: MenuItem
}

/** The key under which the phone stores the frequently used features. Despite its name, the list hides nothing. */
const FREQUENT_ENTRIES_KEY = 'lsHideList'

export function getFrequentMenuEntries(): FrequentMenuEntry[] {
  const stored = storage.getJson<FrequentMenuEntry[]>(FREQUENT_ENTRIES_KEY)
  return Array.isArray(stored) ? stored.filter(entry => entry?.item) : []
}

/** Adds a menu item to the frequently used features, or removes it from them. `menuIndex` is its position in its group. */
export function confirmMenu(groupIndex: number, menuIndex: number, item: MenuItem, shouldAdd: boolean): void {
  const entries = getFrequentMenuEntries()
  if (shouldAdd) {
    // despite its name, `hideMenu` means that the item is frequently used
    const frequentItem = { ...item, hideMenu: true }
    entries.push({ parentId: groupIndex, menuIndex, item: frequentItem })
  } else {
    const entryIndex = entries.findIndex(entry => entry.parentId === groupIndex && entry.menuIndex === menuIndex)
    const isListed = entryIndex >= 0
    if (isListed) entries.splice(entryIndex, 1)
  }
  storage.setJson(FREQUENT_ENTRIES_KEY, entries)
}
