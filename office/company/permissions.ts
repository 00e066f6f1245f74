/** The app's feature folders, by area. Permission codes contain these names. */
const folders: Record<string, string> = {
  goodsManagement:
    'category lsGoods priceAdjustment goodsDetail goodsGroup deductionRateChange warehouseLocation newGoodApplication tabEntry popEntry businessScope ' +
    'changePrice retailPriceAdjust wxPrice vipPriceAdjust wholesalePriceAdjust deliveryPriceAdjust purchasePriceAdjust stairsPriceAdjust ladderPriceAdjust points',
  pagesStock:
    'stockBookingSumOrder stockBookingOrder continueBookingOrder stockInOrder stockOutSumOrder stockOutOrder highReturnLowAdvanceOrder',
  marketing: 'goodsCode marketingList',
  stockManagament:
    'stockSearch processOrders initializationOrders transfersOrders breakageOut overflows receiveOut otherOut otherIn fastCheck inventoryOrder warehouseLocation deliveryVerification stockAdjust',
  wholeaseManagement: 'clientele orderForm salesOrder salesReturnOrder clienteleSettle',
  pagesDistribut: 'LSrequireGood requireAccept backRequireGood requireSupplier refundSupplier',
  delivery:
    'directTransfer directBack distributionOrders backDistributionOrders purchaseSupplier requireGoodsHandle backRequireGoodsHandle sortingTask procurementTasks procurementTasksAccept',
  storeAllocation: 'transfersApplyManage transfersCheckManage transfersHandle transfersDeliveryManage',
  member: 'voucherAssistant',
  pagesMemberCard: 'memberCard',
  memberMall: 'mallOrders',
  wholesaleMall: 'mallOrders',
}

const actions = ['details', 'update', 'delete', 'create', 'audit', 'read']

/** The actions of features whose permission codes have a longer prefix, by this prefix. The first action allows viewing. */
const longPrefixes: Record<string, string> = {
  'mobile:stocks:stockAdjust': 'details update delete create audit read destroy',
  'mobile:members:memberCard': 'detail add recharge integral transfer loss backCard updatePws updateInfo payAmount',
  'mobile:wholesales:wholesaleSettlement': 'show edit destroy add audit',
}
const longCodes = Object.entries(longPrefixes).map(([prefix, names]) =>
  names.split(' ').map(name => `${prefix}:${name}`),
)

/** Permissions for actions that only some features have. */
const additionalCodes =
  'retailPriceAdjust:sync changePrice:sync lsGoods:detail lsGoods:price lsGoods:bigPack newGoodApplication:show newGoodApplication:deal newGoodApplication:reject requireAccept:check requireGoodsHandle:handle backRequireGoodsHandle:handle sortingTask:confirm procurementTasks:confirm transfersDeliveryManage:check voucherAssistant:check voucherAssistant:record vipShopOrder:create vipShopOrder:details vipShopOrder:confirm vipShopOrder:cancel vipShopOrder:return'

const features = Object.entries(folders).flatMap(([area, names]) => names.split(' ').map(name => ({ area, name })))

const menuCodes = features.map(({ area, name }) => `${area}:${name}:read`)

/** Permission codes that don't exist, because every user who may create these documents may also approve them. */
const nonexistentCodes = ['tabEntry:audit', 'popEntry:audit']
const featureCodes = features.flatMap(({ name }) => actions.map(action => `${name}:${action}`))

export const allPermissions: readonly string[] = [
  ...new Set([
    ...menuCodes,
    ...featureCodes.filter(code => !nonexistentCodes.includes(code)),
    ...longCodes.flat(),
    ...additionalCodes.split(' '),
  ]),
]

/** Permissions for viewing everything without changing anything. */
export const viewOnlyPermissions: readonly string[] = [
  ...menuCodes,
  ...features.flatMap(({ name }) => [`${name}:details`, `${name}:read`]),
  ...longCodes.map(([look]) => look!),
  ...['lsGoods:detail', 'newGoodApplication:show', 'vipShopOrder:details'],
]
