import type { Component } from 'vue'
import type { EditorClass } from '@/documents/editor/screen'
import type { ListDefinition } from '@/documents/list/document-list'
import type { Route } from '@/platform/navigation'

/** The titles of a feature's list ("index") and editor ("add"). A title is undefined if the feature has no such screen. */
type FeatureTitles = readonly [index: string | undefined, add?: string]

const featureTitles: Record<string, FeatureTitles> = {
  'pagesMemberCard/memberCard': ['会员卡管理', ''],
  'pagesMemberCard/memberCardIndex': [''],
  'delivery/directTransfer': ['直配管理', '直配单添加'],
  'delivery/purchaseSupplier': ['供配订货管理', '供配订货添加'],
  'delivery/requireGoodsHandle': ['要货申请处理管理', '要货申请处理添加'],
  'delivery/backRequireGoodsHandle': ['退货申请处理管理'],
  'delivery/directBack': ['直退管理', '直退添加'],
  'delivery/sortingTask': ['分拣任务', '分拣任务添加'],
  'delivery/procurementTasks': ['采购任务', '采购任务添加'],
  'delivery/procurementTasksAccept': ['采购验收', '采购验收添加'],
  'pagesStock/stockInOrder': ['入库单管理', '入库单添加'],
  'pagesStock/stockOutOrder': ['退货单管理', '退货单添加'],
  'pagesStock/stockBookingOrder': ['采购订货单管理', '采购订货单添加'],
  'pagesStock/stockBookingSumOrder': ['订货采集单管理', '订货采集单添加'],
  'pagesStock/continueBookingOrder': ['永续订货单管理', '永续订货单添加'],
  'pagesStock/stockOutSumOrder': ['退货采集管理', '退货采集添加'],
  'pagesStock/highReturnLowAdvanceOrder': ['高退低进管理', '高退低进添加'],
  'marketing/goodsCode': ['折扣申请单管理', '折扣申请单添加'],
  'marketing/marketingList': ['活动管理'],
  'marketing/marketingList/PZJTJ': [undefined, '直接特价添加'],
  'marketing/marketingList/PZJZK': [undefined, '直接折扣添加'],
  'marketing/marketingList/PMJ': [undefined, '满减添加'],
  'marketing/marketingList/PMZ': [undefined, '满折添加'],
  'pagesDistribut/requireSupplier': ['供配入库单', '供配入库单添加'],
  'pagesDistribut/refundSupplier': ['供配退货单', '供配退货单添加'],
  'pagesDistribut/LSrequireGood': ['总部要货单管理', '总部要货单添加'],
  'pagesDistribut/requireAccept': ['要货验收管理', '要货验收单操作'],
  'pagesDistribut/backRequireGood': ['门店退货单管理', '门店退货单添加'],
  'pagesDistribut/distributionOrders': ['配送单管理', '配送单添加'],
  'pagesDistribut/backDistributionOrders': ['配退单管理', '配退单添加'],
  'storeAllocation/transfersApplyManage': ['调拨申请管理', '调拨申请添加'],
  'storeAllocation/transfersHandle': ['调拨申请处理管理', '调拨申请处理添加'],
  'storeAllocation/transfersDeliveryManage': ['调拨配送管理', '调拨配送添加'],
  'storeAllocation/transfersCheckManage': ['调拨验收管理', '调拨验收添加'],
  'goodsManagement/category': ['类别管理', '类别添加'],
  'goodsManagement/lsGoods': ['商品档案管理', '商品添加'],
  'goodsManagement/goodsGroup': ['集合档案管理', '集合档案添加'],
  'goodsManagement/lsGoods/bigGoods': ['大包装管理'],
  'goodsManagement/lsGoods/priceLevel': ['价格分级管理'],
  'goodsManagement/priceAdjustment': ['调价单'],
  'goodsManagement/priceAdjustment/changePrice': ['综合价调整单列表', '综合价调整单添加'],
  'goodsManagement/priceAdjustment/retailPriceAdjust': ['零售价调整列表', '零售价调整单添加'],
  'goodsManagement/priceAdjustment/wxPrice': ['商城价调整列表', '商城价调整单添加'],
  'goodsManagement/priceAdjustment/vipPriceAdjust': ['会员价调整列表', '会员价调整单添加'],
  'goodsManagement/priceAdjustment/wholesalePriceAdjust': ['批发价调整列表', '批发价调整单添加'],
  'goodsManagement/priceAdjustment/deliveryPriceAdjust': ['配送价调整列表', '配送价调整单添加'],
  'goodsManagement/priceAdjustment/purchasePriceAdjust': ['进货价调整列表', '进货价调整单添加'],
  'goodsManagement/priceAdjustment/stairsPriceAdjust': ['阶梯价调整列表', '阶梯价调整单添加'],
  'goodsManagement/priceAdjustment/ladderPriceAdjust': ['商品集合价调整列表', '商品集合价调整单添加'],
  'goodsManagement/priceAdjustment/points': ['积分兑换调整列表', '积分兑换调整单添加'],
  'goodsManagement/goodsDetail': ['商品详情'],
  'goodsManagement/deductionRateChange': ['商品扣率变更单', '商品扣率变更单添加'],
  'goodsManagement/warehouseLocation': ['商品库位查询'],
  'goodsManagement/newGoodApplication': ['新品申请', '新品申请添加'],
  'goodsManagement/businessScope': ['经营范围'],
  'other/tabEntry': ['价签助手管理', '价签助手添加'],
  'other/popEntry': ['POP助手管理', 'POP助手添加'],
  'stockManagament/stockSearch': ['库存查询'],
  'stockManagament/processOrders': ['库存加工单', '库存加工单添加'],
  'stockManagament/initializationOrders': ['库存初始单', '库存初始单添加'],
  'stockManagament/stockAdjust': ['库存调整单', '库存调整单添加'],
  'stockManagament/transfersOrders': ['库存调拨单', '库存调拨单添加'],
  'stockManagament/breakageOut': ['报损出库单', '报损出库添加'],
  'stockManagament/overflows': ['报溢入库单', '报溢入库添加'],
  'stockManagament/receiveOut': ['领用出库单', '领用出库添加'],
  'stockManagament/otherOut': ['其他出库单', '其他出库添加'],
  'stockManagament/otherIn': ['其他入库单', '其他入库添加'],
  'stockManagament/fastCheck': ['快速盘点单', '快速盘点添加'],
  'stockManagament/inventoryOrder': ['盘点录入单', '盘点录入单添加'],
  'stockManagament/warehouseLocation': ['库位库存查询'],
  'stockManagament/deliveryVerification': ['提货核销', '提货核销添加'],
  'wholeaseManagement/clientele': ['大客户管理', '大客户添加'],
  'wholeaseManagement/salesOrder': ['单店批发销售单', '批发销售单添加'],
  'wholeaseManagement/salesReturnOrder': ['单店批发退货单', '批发退货单添加'],
  'wholeaseManagement/orderForm': ['批发订货单', '批发订货单添加'],
  'wholeaseManagement/clienteleSettle': ['大客户结算', '大客户结算添加'],
  'wholeaseManagement/blueLink': ['蓝牙调试'],
  'member/voucherAssistant': ['核券助手'],
  'memberMall/mallOrders': ['订单管理', '商城订单处理'],
  'wholesaleMall/mallOrders': ['批发订单管理', '商城订单处理'],
  'wholesaleMall/mallOrders/salesOrder': [undefined, '生成销售单'],
}

const otherScreenTitles: Record<string, string> = {
  '/pages/agreeIndex/agreeIndex': 'Dravik协议',
  '/pages/menu/menu': '首页',
  '/pages/explain/explain': '压屏页',
  '/pages/authorization/index': '授权码',
  '/pages/printTemplate/dataTable': '打印模板',
  '/pages/printTemplate/index': '添加打印模板',
  '/pages/goodsManagement/lsGoods/bigGoods/bigGoods': '添加大包装',
  '/pages/goodsManagement/newGoodApplication/goodsAdd': '商品添加',
  '/pages/member/voucherAssistant/show': '核券记录',
}

/** The titles of all screens except the sign-in, by their paths. The title bar of a screen may show a different title. */
export const screenTitles: ReadonlyMap<string, string> = collectScreenTitles()

function collectScreenTitles(): Map<string, string> {
  const titles = new Map(Object.entries(otherScreenTitles))
  for (const [folder, [listTitle, editorTitle]] of Object.entries(featureTitles)) {
    if (listTitle !== undefined) titles.set(`/pages/${folder}/index`, listTitle)
    if (editorTitle !== undefined) titles.set(`/pages/${folder}/add`, editorTitle)
  }
  return titles
}

type LazyModule<T> = () => Promise<{ default: T }>
type LazyModules<T> = Record<string, LazyModule<T> | undefined>

/** The screens that have their own Vue component. */
const customScreens: LazyModules<Component> = import.meta.glob<{ default: Component }>([
  './pages/**/{index,add,agreeIndex,menu,explain,dataTable,bigGoods,goodsAdd,show}.vue',
  '!./pages/index/index.vue',
])
/**
 * The lists and editors that have no component of their own. Each module exports the settings of a list or the class of an editor, and
 * shared components show them.
 */
const listModules: LazyModules<ListDefinition> = import.meta.glob<{ default: ListDefinition }>('./pages/**/index.ts')
const editorModules: LazyModules<EditorClass> = import.meta.glob<{ default: EditorClass }>('./pages/**/add.ts')

async function loadListScreen(loadList: LazyModule<ListDefinition>): Promise<Component> {
  const [list, { createListScreen }] = await Promise.all([loadList(), import('@/documents/list/screen')])
  return createListScreen(list.default)
}

/** Loads the screen of an editor, which also needs the `ListKind` of its feature. */
async function loadEditorScreen(
  loadEditor: LazyModule<EditorClass>,
  loadList: LazyModule<ListDefinition>,
): Promise<Component> {
  const [editor, list, { createEditorScreen }, { getListKind }] = await Promise.all([
    loadEditor(),
    loadList(),
    import('@/documents/editor/screen'),
    import('@/documents/list/document-list'),
  ])
  return createEditorScreen(editor.default, getListKind(list.default))
}

/**
 * Loads the component of a screen. If the screen has none of its own, creates one that shows its list or editor: for
 * "/pages/delivery/directBack/add", the editor in `add.ts` and the list in `index.ts` of that folder.
 */
async function loadScreenComponent(path: string): Promise<Component> {
  const loadCustomScreen = customScreens[`.${path}.vue`]
  if (loadCustomScreen) return (await loadCustomScreen()).default

  const folder = `.${path.slice(0, path.lastIndexOf('/'))}`
  const loadList = listModules[`${folder}/index.ts`]
  if (!loadList) throw new Error(`No screen at ${path}`)

  const loadEditor = editorModules[`.${path}.ts`]
  return loadEditor ? loadEditorScreen(loadEditor, loadList) : loadListScreen(loadList)
}

export function findRoute(path: string): Route | undefined {
  const title = screenTitles.get(path)
  if (title === undefined) return undefined
  return { title, load: () => loadScreenComponent(path) }
}
