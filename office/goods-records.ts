/** The goods as records that can be made, changed and deleted. */

import { current } from './catalogue.ts'
import type { Context, Routes } from './desk.ts'
import type { Documents } from './documents.ts'
import { allGoods, ean13, findCategory, findGoods, type Goods, goods, goodsTypes, searchGoods } from './goods.ts'
import { Refusal, type Row, Told } from './http.ts'
import { storeGroups } from './ladders.ts'
import { type Enumerated, findSupplier } from './master.ts'
import { adjustable } from './prices.ts'
import { paged } from './search.ts'

const options = (texts: Record<string, string>): Enumerated[] =>
  Object.entries(texts).map(([key, text]) => ({ key, text }))
const enumerated = (list: readonly Enumerated[], key: unknown) => list.find(one => one.key === key) ?? list[0]!

const types: Enumerated[] = [
  ...Object.values(goodsTypes),
  ...options({ COMBINATION: '组合商品', SPLIT: '拆分商品', MIXED: '混合商品', CODE: '编码商品' }),
]
const states = options({ NORMAL: '正常', NEW_PRODUCT: '新品', STOPBUY: '停购', STOPSALE: '停售', DISABLED: '淘汰' })
const sellWays = options({
  ...{ NORMAL: '购销', CONSIGNMENT: '代销', CONSIGNMENT_POINT: '扣率代销', JOINT_VENTURE: '联营', LEASE: '租赁' },
})

/** The settings of goods, as texts of JSON but for two; a test may order others for the document type "goods". */
const settings: Record<string, string> = {
  ...{ goodsNo: '{"auto":2,"len":8,"weight":true}', goodsCodeValid: 'true', goodsCodeValidRule: 'ean13,ean8' },
  ...{ barcodeRuleValidationFailed: 'false', goodsShowRate: 'profit', goodsValidPrice: 'true' },
  ...{ goodsPriceAddRate: '35', vipPriceAddRate: '28', wholesalePriceAddRate: '15', deliveryPriceAddRate: '5' },
  ...{ goodsInputTax: '13', goodsOutputTax: '13', goodsLadderLevel: '3', goodsCloudSearch: 'true' },
  ...{ goodsAttachRemark: 'true', goodsAttachRemarkName: '[{"name":"储存条件"},{"name":"过敏原"}]' },
  ...{ bigGoodsSale: 'true' },
}

const switches = ['hasDiscount', 'hasVipPrice', 'hasPoint', 'hasChangePrice', 'hasPromotion', 'hasGift']

/** All that is known of a goods: as it was saved last, or what it began with. Documents may have changed its prices since. */
export function recordOf(one: Goods, { prices }: Documents): Row {
  const supplier = findSupplier(one.supplierId)
  const first: Row = {
    ...adjustable(one),
    ...Object.fromEntries(switches.map(name => [name, true])),
    ...{ id: one.id, no: one.no, code: one.code, name: one.name, unit: one.unit, goodsSpec: one.goodsSpec },
    ...{ categoryId: one.categoryId, categoryName: one.categoryName, brandId: one.brandId, brandName: one.brandName },
    ...{ supplierId: one.supplierId, supplierName: supplier?.name ?? one.supplierName, img: one.img },
    ...{ hasFresh: one.hasFresh, hasManageStock: true, minStock: 10, maxStock: 500 },
    ...{ qualityPeriod: one.qualityPeriod, expireDay: 0, inputTax: one.inputTax, outputTax: one.outputTax },
    ...{ placeOrigin: '本地', boxedNum: one.boxedNum, taxCode: '1030201', taxName: '食品', taxRate: 13 },
    attachRemark: JSON.stringify([{ key: '储存条件', remark: '阴凉干燥处' }]),
    // the app knows nothing of these
    ...{ taxClass: `T${one.no}`, shelfFace: 3 },
  }
  return { ...(current().records.get(one.id) ?? first), ...prices.get(one.id) }
}

const withTexts = (record: Row): Row => ({
  ...record,
  goodsType: enumerated(types, record.goodsType),
  sellWay: enumerated(sellWays, record.sellWay),
  state: enumerated(states, record.state),
  status: { key: 'ENABLED', text: '启用' },
})

const editor = ({ desk }: Context, formData: Row, more: Row = {}): Row => ({
  formData,
  settings: { ...settings, ...desk.documents.settings.get('goods') },
  optionData: { goodsType: types, states, sellWays, groupList: storeGroups, ...more },
})

/** A goods that is still there. */
export function findRecord(id: unknown): Goods {
  const one = findGoods(id)
  if (!one || (current().goods.has(one.id) && !current().goods.get(one.id))) throw new Refusal('商品不存在或已被删除')
  return one
}

/** The barcodes of a record, which come as the text of a list. */
export function barcodesOf(code: unknown): string[] {
  try {
    const codes = JSON.parse(String(code || '[]'))
    return Array.isArray(codes) ? codes.map(String).filter(Boolean) : [String(code)]
  } catch {
    return String(code).split(',').filter(Boolean)
  }
}

/** Numbers and barcodes belong to one goods, also while it lies in the recycle bin. */
export function checkIdentity(no: unknown, codes: readonly string[], id?: string): void {
  const taken = (one: Goods) =>
    one.id !== id && (one.no === no || codes.some(code => one.code.split(',').includes(code)))
  const other = allGoods().find(taken)
  if (other) throw new Refusal(`${other.no === no ? '编号' : '条码'}已被商品【${other.name}】使用`)
  if (current().bin.some(taken)) throw new Refusal('编号或条码在回收站中已存在')
}

/** Stores a record, and what documents and look-ups know of the goods follows from it. */
export function storeRecord(record: Row, before: Partial<Goods> = {}): Goods {
  const { records, goods: changed } = current()
  const number = (field: string) => Number(record[field]) || 0
  const goodsType = enumerated(types, record.goodsType)
  const { name, unit, goodsSpec = '', categoryId, categoryName, brandId, brandName, img = '' } = record
  const one = {
    ...goods[0]!,
    ...before,
    ...{ id: record.id, goodsId: record.id, no: record.no, code: record.code },
    ...{ name, unit, goodsSpec, spec: goodsSpec, categoryId, categoryName, brandId, brandName, img },
    ...{ goodsType, sellWay: enumerated(sellWays, record.sellWay), state: enumerated(states, record.state) },
    ...{ hasFresh: Boolean(record.hasFresh), qualityPeriod: number('qualityPeriod') },
    supplierId: String(record.supplierId ?? ''),
    supplierName: record.supplierName,
    supplierIds: [...new Set([String(record.supplierId ?? ''), ...(before.supplierIds ?? [])])].filter(Boolean),
    ...{ price: number('purchasePrice'), purchasePrice: number('purchasePrice'), salePrice: number('price') },
    ...{ newPurchasePrice: number('purchasePrice'), stockCost: before.stockCost ?? number('purchasePrice') },
    ...{ vipPrice: number('vipPrice'), wxPrice: number('wxPrice') },
    ...{ wholesalePrice: number('wholesalePrice1'), deliveryPrice: number('deliveryPrice1') },
  } as Goods
  changed.set(one.id, one)
  records.set(one.id, record)
  return one
}

function save(context: Context, record: Row, before?: Goods): null {
  const codes = barcodesOf(record.code)
  if (!record.name) throw new Refusal('商品名称不能为空')
  if (!findCategory(record.categoryId)) throw new Refusal('请选择商品类别')
  if (record.supplierId && !findSupplier(record.supplierId)) throw new Refusal('供应商不存在')
  checkIdentity(record.no, codes, before?.id)
  const id = before?.id ?? current().newId()
  const no = record.no || String(200_000 + Number(id))
  storeRecord({ ...record, id, no, code: codes.join() }, before ?? { goodsItemId: context.desk.catalogue.newId() })
  return null
}

const clouds = [
  {
    ...{ barcode: '6923450657713', goodsName: '青柠气泡水', spec: '480ml', image: '', minSalesUnit: '瓶' },
    ...{ price: 5.5, brand: '海风' },
  },
]

export const goodsRecordRoutes: Routes = {
  'GET goods/goods': ({ call: { params }, desk }) => {
    const page = paged(searchGoods(params), params)
    return {
      ...page,
      content: page.content.map(one => ({
        ...withTexts(recordOf(one, desk.documents)),
        smallId: Number(one.smallGoodsId) || 0,
      })),
    }
  },
  'GET goods/goods/create': context =>
    editor(context, withTexts({ hasManageStock: true, ...Object.fromEntries(switches.map(name => [name, true])) })),
  'GET goods/goods/:id/update': (context, id) =>
    editor(context, withTexts(recordOf(findRecord(id), context.desk.documents)), { groupIds: [storeGroups[0]!.id] }),
  'POST goods/goods/create': context => save(context, context.call.body as Row),
  'PUT goods/goods/:id/update': (context, id) => save(context, context.call.body as Row, findRecord(id)),
  'POST goods/goods/logicDelGoods': ({ call }) => {
    const { goods: chosen = [] } = call.body as { goods?: Row[] }
    for (const { id } of chosen) {
      const one = findRecord(id)
      current().bin.push(one)
      current().goods.set(one.id, undefined)
    }
    return new Told('删除成功')
  },

  'GET goods/goods/autoGenCode': () => ean13(`2${String(Date.now()).slice(-11)}`),
  'GET goods/goods/getRestoreGoodsByNo': ({ call: { params } }) => {
    const key = String(params.key)
    const one = current().bin.find(({ no, code }) => no === key || code.split(',').includes(key))
    return one ? { id: one.id, no: one.no, name: one.name } : null
  },
  'GET goods/goods/searchGoodsClouds': ({ call: { params } }) =>
    clouds.find(({ barcode }) => barcode === params.keyword) ?? { barcode: '' },
  'GET goods/goods/updateGoodsCloud': () => null,
  'GET goods/getGoodsMerchantOtherSuppliers': ({ call: { params } }) => {
    const one = findRecord(params.goodsId)
    return one.supplierIds
      .filter(id => id !== one.supplierId)
      .flatMap(id => findSupplier(id) ?? [])
      .map(({ id, name: supplierName, type, linker, phone }) => ({ id, supplierName, type, linker, phone }))
  },
  'GET goods/validGoodsCode': ({ call: { params } }) =>
    allGoods().some(({ code }) => code.split(',').includes(String(params.code))),
}
