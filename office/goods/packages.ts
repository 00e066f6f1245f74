/** Big packages and price levels: products that contain a fixed number of units of a small product. */

import { type Goods, getCatalogue } from '../company/catalogue.ts'
import { getCurrentGoods } from '../company/goods.ts'
import { warehouses } from '../company/master.ts'
import {
  checkUnused,
  findExistingGoods,
  getGoodsNumber,
  getRecord,
  parseBarcodes,
  saveRecord,
  toReplyRecord,
} from '../company/records.ts'
import { getStockCount } from '../company/stock.ts'
import type { Desk, Routes, ServerPart } from '../desk/desk.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { goodsSettings } from './goods.ts'

const MAX_PACKAGES = 5

/** The names of the most common document types. Messages about other types contain no name. */
const documentNames: Record<string, string> = {
  ...{ SL_STORE_IN: '采购入库单', SL_STORE_OUT: '采购退货单', SL_PURCHASE_ORDER: '采购订货单' },
  ...{ SL_REQUIRE_APPLY: '门店要货单', SL_DELIVERY: '配送单', SL_TRANSFER: '调拨单', SL_CHECK_LR: '盘点录入单' },
}

/** Returns "0" for a package and "1" for a price level. The app doesn't send a 0. */
const getBigType = (bigType: unknown): string => (Number(bigType) === 1 ? '1' : '0')
const findPackages = (small: Goods, kind: string) =>
  getCurrentGoods().filter(one => one.smallGoodsId === small.id && one.bigType === kind)

const getTotalStock = (one: Goods): number => warehouses.reduce((sum, { id }) => sum + getStockCount(one, id), 0)

const row = (one: Goods): Row => ({
  ...{ hasSale: true, defPack: false, ladderPriceContent: '{}' },
  ...toReplyRecord(getRecord(one)),
  ...{ ratio: one.ratio, smallGoodsId: one.smallGoodsId, bigType: Number(one.bigType) },
})

/** Returns the reason why a product can't become a package of another one, if there is one. */
function findObstacle(one: Goods, small: Goods, { documents }: Desk): { msg: string; mapList: Row[] } | undefined {
  const because = (msg: string, mapList: Row[] = []) => ({ msg, mapList })
  if (one.id === small.id) return because('不能绑定商品自身')
  if (one.smallGoodsId) return because(`商品【${one.name}】已经是大包装商品`)
  if (getCurrentGoods().some(({ smallGoodsId }) => smallGoodsId === one.id))
    return because(`商品【${one.name}】存在大包装，不能绑定`)
  const open = documents.findUnapprovedWith(one.id)
  if (open.length === 0) return undefined
  return because(
    '商品存在未审核的单据，不能绑定',
    open.map(({ type, voucher }) => ({
      ...{ voucherNo: voucher.no, msg: '单据未审核，请先审核或删除' },
      ...(documentNames[type] && { voucherType: { key: type, text: documentNames[type] } }),
    })),
  )
}

/** Returns the fields that a package takes over from its small product. */
function getInheritedFields(small: Goods): Row {
  const { categoryId, brandId, brandName, supplierId, goodsType, state, hasManageStock, sellWay, ...rest } =
    getRecord(small)
  const { inputTax, outputTax, qualityPeriod, expireDay, hasFresh, img, groupList } = rest
  return {
    ...{ categoryId, brandId, brandName, supplierId, goodsType, state, hasManageStock, sellWay },
    ...{ inputTax, outputTax, qualityPeriod, expireDay, hasFresh, img, groupList },
  }
}

/** Validates a package or price level, and returns a function that saves it. */
function validatePackage(record: Row, desk: Desk): () => Row {
  const small = findExistingGoods(record.smallGoodsId)
  const kind = getBigType(record.bigType)
  const before = record.id ? findExistingGoods(record.id) : undefined
  const ratio = Number(record.ratio) || 0
  if (small.smallGoodsId) throw new RequestError(`商品【${small.name}】本身是大包装商品`)
  if (!record.name || !record.unit) throw new RequestError(record.name ? '请输入单位' : '请输入名称')
  if (kind === '0' ? ratio <= 1 : ratio <= 0)
    throw new RequestError(kind === '0' ? '包含数量必须大于1' : '比例必须大于0')
  if (before?.smallGoodsId !== small.id) {
    const found = before && findObstacle(before, small, desk)
    if (found) throw new RequestError(found.msg)
    if (findPackages(small, kind).length >= MAX_PACKAGES) throw new RequestError(`大包装商品最多${MAX_PACKAGES}个`)
  }
  const codes = parseBarcodes(record.code)
  for (const code of codes) checkUnused(code, '条码', before?.id)
  const goodsType = kind === '0' ? small.goodsType.key : record.goodsType
  const no = getGoodsNumber({ ...record, goodsType }, goodsSettings(desk).goodsNo, before)
  return () => {
    const { ladderPriceContent = {}, bigCodes: _, isBind: __, ...sent } = record
    const own = { id: before?.id ?? getCatalogue().newId(), no, code: codes.join(), goodsType }
    saveRecord(
      { ...sent, ...getInheritedFields(small), ...own, ladderPriceContent: JSON.stringify(ladderPriceContent) },
      { ...before, ratio, bigType: kind, smallGoodsId: small.id },
    )
    return {}
  }
}

const routes: Routes = {
  'GET goods/goods/getGoodsPacks': ({ call: { params } }) =>
    findPackages(findExistingGoods(params.goodsId), getBigType(params.bigType)).map(row),

  /** Saves a package at once, and a price level in a server task. */
  'POST goods/goods/saveBigGoods': ({ call, desk }) => {
    const record = call.body as Row
    const store = validatePackage(record, desk)
    const ordered = desk.takePreparedTask('save')
    if (ordered || getBigType(record.bigType) === '1')
      return desk.startTask(ordered ?? { on: 'save', polls: 1, code: 2, msg: '保存成功' }, store)
    store()
    return null
  },

  'GET goods/goods/bindGoodsValid': ({ call: { params }, desk }) => {
    const one = findExistingGoods(params.goodsId)
    const found = findObstacle(one, findExistingGoods(params.smallGoodsId), desk)
    if (found) return { code: -1, hasStock: false, ...found }
    const hasStock = getTotalStock(one) > 0
    return { code: hasStock ? -1 : 0, hasStock, msg: hasStock ? '商品存在库存' : '', mapList: [] }
  },
  'GET goods/goods/getGoodsHasStockCount': ({ call: { params } }) => getTotalStock(findExistingGoods(params.goodsId)),

  'POST goods/goods/unBindPackGoods': ({ call: { params }, desk }) => {
    const one = findExistingGoods(params.goodsId)
    const [open] = desk.documents.findUnapprovedWith(one.id)
    if (open) throw new RequestError(`商品【${one.name}】已被单据【${open.voucher.no}】使用，不能解绑`)
    saveRecord(getRecord(one), { ...one, ratio: 1, bigType: '0', smallGoodsId: '' })
    return new SuccessReply('解绑成功')
  },
  'POST goods/setDefPack': ({ call: { params } }) => {
    const chosen = findExistingGoods(params.id)
    for (const one of findPackages(findExistingGoods(chosen.smallGoodsId), chosen.bigType))
      saveRecord({ ...getRecord(one), defPack: one.id === chosen.id }, one)
    return new SuccessReply('设置成功')
  },
}

export const packages: ServerPart = { routes }
