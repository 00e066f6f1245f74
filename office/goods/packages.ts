/**
 * Packages (24 bottles in a box) and price levels (second-class apples). Both are products that belong to a base product and share its
 * stock.
 */

import { type Goods, getCatalogue } from '../company/catalogue.ts'
import { getCurrentGoods } from '../company/goods.ts'
import { warehouses } from '../company/master.ts'
import {
  chooseGoodsNumber,
  findExistingGoods,
  getGoodsRecord,
  parseBarcodes,
  requireUnusedCode,
  saveGoodsRecord,
  toReplyRecord,
} from '../company/records.ts'
import { getStockInBaseUnits } from '../company/stock.ts'
import type { Desk, Routes, ServerPart } from '../desk/desk.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { getGoodsSettings } from './goods.ts'

const MAX_PACKAGES = 5

/** The names of the most common document types, for messages. Other types have no name there. */
const documentNames: Record<string, string> = {
  ...{ SL_STORE_IN: '采购入库单', SL_STORE_OUT: '采购退货单', SL_PURCHASE_ORDER: '采购订货单' },
  ...{ SL_REQUIRE_APPLY: '门店要货单', SL_DELIVERY: '配送单', SL_TRANSFER: '调拨单', SL_CHECK_LR: '盘点录入单' },
}

/** Returns "0" for packages and "1" for price levels. The app doesn't send a 0, so a missing value means a package. */
const normaliseBigType = (bigType: unknown): string => (Number(bigType) === 1 ? '1' : '0')
const getPackages = (base: Goods, bigType: string) =>
  getCurrentGoods().filter(one => one.smallGoodsId === base.id && one.bigType === bigType)

const getTotalStock = (goods: Goods): number =>
  warehouses.reduce((sum, { id }) => sum + getStockInBaseUnits(goods, id), 0)

const createPackageRow = (goods: Goods): Row => ({
  ...{ hasSale: true, defPack: false, ladderPriceContent: '{}' },
  ...toReplyRecord(getGoodsRecord(goods)),
  ...{ ratio: goods.ratio, smallGoodsId: goods.smallGoodsId, bigType: Number(goods.bigType) },
})

/** Returns why a product can't become a package of `base`, or undefined if it can. */
function findObstacle(goods: Goods, base: Goods, { documents }: Desk): { msg: string; mapList: Row[] } | undefined {
  const createObstacle = (msg: string, mapList: Row[] = []) => ({ msg, mapList })
  if (goods.id === base.id) return createObstacle('不能绑定商品自身')
  if (goods.smallGoodsId) return createObstacle(`商品【${goods.name}】已经是大包装商品`)
  if (getCurrentGoods().some(({ smallGoodsId }) => smallGoodsId === goods.id))
    return createObstacle(`商品【${goods.name}】存在大包装，不能绑定`)
  const unapprovedDocuments = documents.findUnapprovedDocumentsWith(goods.id)
  if (unapprovedDocuments.length === 0) return undefined
  return createObstacle(
    '商品存在未审核的单据，不能绑定',
    unapprovedDocuments.map(({ type, voucher }) => ({
      ...{ voucherNo: voucher.no, msg: '单据未审核，请先审核或删除' },
      ...(documentNames[type] && { voucherType: { key: type, text: documentNames[type] } }),
    })),
  )
}

/** Returns the fields that a package or price level copies from its base product. */
function getInheritedFields(base: Goods): Row {
  const { categoryId, brandId, brandName, supplierId, goodsType, state, hasManageStock, sellWay, ...rest } =
    getGoodsRecord(base)
  const { inputTax, outputTax, qualityPeriod, expireDay, hasFresh, img, groupList } = rest
  return {
    ...{ categoryId, brandId, brandName, supplierId, goodsType, state, hasManageStock, sellWay },
    ...{ inputTax, outputTax, qualityPeriod, expireDay, hasFresh, img, groupList },
  }
}

/** Validates a package or price level, and returns a function that saves it. */
function validatePackage(record: Row, desk: Desk): () => Row {
  const base = findExistingGoods(record.smallGoodsId)
  const bigType = normaliseBigType(record.bigType)
  const previousPackage = record.id ? findExistingGoods(record.id) : undefined
  const ratio = Number(record.ratio) || 0
  if (base.smallGoodsId) throw new RequestError(`商品【${base.name}】本身是大包装商品`)
  if (!record.name || !record.unit) throw new RequestError(record.name ? '请输入单位' : '请输入名称')
  if (bigType === '0' ? ratio <= 1 : ratio <= 0)
    throw new RequestError(bigType === '0' ? '包含数量必须大于1' : '比例必须大于0')
  if (previousPackage?.smallGoodsId !== base.id) {
    const obstacle = previousPackage && findObstacle(previousPackage, base, desk)
    if (obstacle) throw new RequestError(obstacle.msg)
    if (getPackages(base, bigType).length >= MAX_PACKAGES) throw new RequestError(`大包装商品最多${MAX_PACKAGES}个`)
  }
  const codes = parseBarcodes(record.code)
  for (const code of codes) requireUnusedCode(code, '条码', previousPackage?.id)
  const goodsType = bigType === '0' ? base.goodsType.key : record.goodsType
  const no = chooseGoodsNumber({ ...record, goodsType }, getGoodsSettings(desk).goodsNo, previousPackage)
  return () => {
    const { ladderPriceContent = {}, bigCodes: _, isBind: __, ...sent } = record
    const checkedFields = { id: previousPackage?.id ?? getCatalogue().createId(), no, code: codes.join(), goodsType }
    saveGoodsRecord(
      {
        ...sent,
        ...getInheritedFields(base),
        ...checkedFields,
        ladderPriceContent: JSON.stringify(ladderPriceContent),
      },
      { ...previousPackage, ratio, bigType, smallGoodsId: base.id },
    )
    return {}
  }
}

const routes: Routes = {
  'GET goods/goods/getGoodsPacks': ({ call: { params } }) =>
    getPackages(findExistingGoods(params.goodsId), normaliseBigType(params.bigType)).map(createPackageRow),

  /** Saves a package at once, and a price level in a background task. */
  'POST goods/goods/saveBigGoods': ({ call, desk }) => {
    const record = call.body as Row
    const savePackage = validatePackage(record, desk)
    const preparedTask = desk.takePreparedTask('save')
    if (preparedTask || normaliseBigType(record.bigType) === '1')
      return desk.startTask(preparedTask ?? { on: 'save', polls: 1, code: 2, msg: '保存成功' }, savePackage)
    savePackage()
    return null
  },

  'GET goods/goods/bindGoodsValid': ({ call: { params }, desk }) => {
    const goods = findExistingGoods(params.goodsId)
    const obstacle = findObstacle(goods, findExistingGoods(params.smallGoodsId), desk)
    if (obstacle) return { code: -1, hasStock: false, ...obstacle }
    const hasStock = getTotalStock(goods) > 0
    return { code: hasStock ? -1 : 0, hasStock, msg: hasStock ? '商品存在库存' : '', mapList: [] }
  },
  'GET goods/goods/getGoodsHasStockCount': ({ call: { params } }) => getTotalStock(findExistingGoods(params.goodsId)),

  'POST goods/goods/unBindPackGoods': ({ call: { params }, desk }) => {
    const goods = findExistingGoods(params.goodsId)
    const [unapprovedDocument] = desk.documents.findUnapprovedDocumentsWith(goods.id)
    if (unapprovedDocument)
      throw new RequestError(`商品【${goods.name}】已被单据【${unapprovedDocument.voucher.no}】使用，不能解绑`)
    saveGoodsRecord(getGoodsRecord(goods), { ...goods, ratio: 1, bigType: '0', smallGoodsId: '' })
    return new SuccessReply('解绑成功')
  },
  'POST goods/setDefPack': ({ call: { params } }) => {
    const chosen = findExistingGoods(params.id)
    for (const one of getPackages(findExistingGoods(chosen.smallGoodsId), chosen.bigType))
      saveGoodsRecord({ ...getGoodsRecord(one), defPack: one.id === chosen.id }, one)
    return new SuccessReply('设置成功')
  },
}

export const packages: ServerPart = { routes }
