/** Endpoints for product records, which users can create, change and delete. */

import { type Goods, getCatalogue } from '../company/catalogue.ts'
import {
  appendCheckDigit,
  findCategory,
  getAllGoods,
  getCurrentGoods,
  hasBarcode,
  searchGoods,
} from '../company/goods.ts'
import { findSupplier, storeGroups } from '../company/master.ts'
import {
  chooseGoodsNumber,
  createGoodsNumber,
  enumerations,
  findExistingGoods,
  getGoodsRecord,
  optionsOnByDefault,
  parseBarcodes,
  requireUnusedCode,
  saveGoodsRecord,
  toReplyRecord,
} from '../company/records.ts'
import type { Desk, RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { paginate } from '../protocol/search.ts'
import { acceptApplication, getOpenApplication } from './applications.ts'

/**
 * The settings for product records. All values are JSON strings, except "goodsShowRate" and "goodsCodeValidRule". Tests can change them
 * under the type "goods".
 */
const defaultSettings = {
  ...{ goodsNo: '{"auto":2,"len":8,"weight":true}', goodsCodeValid: 'true', goodsCodeValidRule: 'ean13,ean8' },
  ...{ barcodeRuleValidationFailed: 'false', goodsShowRate: 'profit', goodsValidPrice: 'true' },
  ...{ goodsPriceAddRate: '35', vipPriceAddRate: '28', wholesalePriceAddRate: '15', deliveryPriceAddRate: '5' },
  ...{ goodsInputTax: '13', goodsOutputTax: '13', goodsLadderLevel: '3', goodsCloudSearch: 'true' },
  ...{ goodsAttachRemark: 'true', goodsAttachRemarkName: '[{"name":"储存条件"},{"name":"过敏原"}]' },
  bigGoodsSale: 'true',
}
export const getGoodsSettings = ({ documents }: Desk): typeof defaultSettings => ({
  ...defaultSettings,
  ...documents.settings.get('goods'),
})

const createEditorContent = ({ desk }: RequestContext, record: Row, groups: readonly Row[] = []): Row => ({
  formData: toReplyRecord(record),
  settings: getGoodsSettings(desk),
  optionData: {
    ...{ goodsType: enumerations.goodsType, states: enumerations.state, sellWays: enumerations.sellWay },
    ...{ groupList: storeGroups, groupIds: groups.map(({ id }) => id) },
  },
})

/** Saves a product: at once, or in a background task if a test has prepared one. */
function saveOrStartTask({ call, desk, user }: RequestContext, previousGoods?: Goods): string | null {
  const record = call.body as Row
  const saveGoods = () => {
    const { name, unit, categoryId, supplierId, goodsType, applyGoodsId } = record
    if (!name || !unit) throw new RequestError(name ? '商品单位不能为空' : '商品名称不能为空')
    if (!findCategory(categoryId)) throw new RequestError(categoryId ? '商品类别不存在或已被删除' : '请选择商品类别')
    const hasSupplierId = Number(supplierId) > 0
    const supplier = findSupplier(supplierId)
    if (!supplier && (hasSupplierId || (!previousGoods && goodsType !== 'COMBINATION')))
      throw new RequestError('请选择供应商')
    if (supplier?.state.key === 'DISABLED') throw new RequestError(`供应商【${supplier.name}】已停用`)
    if (applyGoodsId && !previousGoods) getOpenApplication(applyGoodsId)
    const codes = parseBarcodes(record.code)
    for (const code of codes) requireUnusedCode(code, '条码', previousGoods?.id)
    const no = chooseGoodsNumber(record, getGoodsSettings(desk).goodsNo, previousGoods)
    const checkedFields = {
      id: previousGoods?.id ?? getCatalogue().createId(),
      no,
      code: codes.join(),
      supplierId: hasSupplierId ? supplierId : '',
    }
    const { id } = saveGoodsRecord({ ...record, ...checkedFields }, previousGoods ?? {})
    if (applyGoodsId && !previousGoods) acceptApplication(desk, applyGoodsId, user, id)
    return {}
  }
  const preparedTask = desk.takePreparedTask('save')
  if (preparedTask) return desk.startTask(preparedTask, saveGoods)
  saveGoods()
  return null
}

/**
 * Deletes a product with its packages and price levels. If the product is itself a package or price level, throws while an unapproved
 * document contains it.
 */
function deleteGoods(goods: Goods, { documents }: Desk): void {
  const [unapprovedDocument] = goods.smallGoodsId ? documents.findUnapprovedDocumentsWith(goods.id) : []
  if (unapprovedDocument)
    throw new RequestError(`商品【${goods.name}】已被单据【${unapprovedDocument.voucher.no}】使用，不能删除`)
  for (const gone of [goods, ...getCurrentGoods().filter(({ smallGoodsId }) => smallGoodsId === goods.id)]) {
    getCatalogue().goods.deleteEntry(gone)
  }
}

/** Products in a catalogue that several merchants share. The app looks them up by barcode to fill in the form of a new product. */
const sharedProducts = [
  { barcode: '6923450657713', goodsName: '青柠气泡水', spec: '480ml', minSalesUnit: '瓶', price: 5.5, brand: '海风' },
  { barcode: '6923450657720', goodsName: '海盐苏打饼', spec: '', minSalesUnit: '', price: '', brand: '' },
].map(one => ({ image: '', ...one }))

const routes: Routes = {
  'GET goods/goods': ({ call: { params } }) => {
    const page = paginate(searchGoods(params, getAllGoods()), params)
    const row = (goods: Goods) => ({
      ...toReplyRecord(getGoodsRecord(goods)),
      smallId: Number(goods.smallGoodsId) || 0,
    })
    return { ...page, content: page.content.map(row) }
  },
  'GET goods/goods/create': context => {
    const { auto } = JSON.parse(getGoodsSettings(context.desk).goodsNo)
    return createEditorContent(context, { ...optionsOnByDefault, ...(auto === 1 && { no: createGoodsNumber() }) })
  },
  'GET goods/goods/:id/update': (context, id) => {
    const record = getGoodsRecord(findExistingGoods(id))
    return createEditorContent(context, record, record.groupList as Row[])
  },
  'POST goods/goods/create': context => saveOrStartTask(context),
  'PUT goods/goods/:id/update': (context, id) => saveOrStartTask(context, findExistingGoods(id)),
  'POST goods/goods/logicDelGoods': ({ call, desk }) => {
    const { goods = [] } = call.body as { goods?: Row[] }
    for (const { id } of goods) deleteGoods(findExistingGoods(id), desk)
    return new SuccessReply('删除成功')
  },

  'GET goods/goods/autoGenCode': () => appendCheckDigit(`2800000${getCatalogue().createId()}`),
  /** Returns the deleted product that still uses a number or barcode, if there is one. */
  'GET goods/goods/getRestoreGoodsByNo': ({ call: { params } }) => {
    const key = String(params.key)
    const one = getCatalogue().goods.deletedEntries.find(one => one.no === key || hasBarcode(one, key))
    return one ? { id: one.id, no: one.no, name: one.name } : null
  },
  /** Whether another product uses the barcode. */
  'GET goods/validGoodsCode': ({ call: { params } }) =>
    getAllGoods().some(one => one.id !== params.goodsId && hasBarcode(one, String(params.code))),

  'GET goods/goods/searchGoodsClouds': ({ call: { params } }) =>
    sharedProducts.find(({ barcode }) => barcode === params.keyword) ?? null,
  'GET goods/goods/updateGoodsCloud': () => null,
  'GET goods/getGoodsMerchantOtherSuppliers': ({ call: { params } }) => {
    const goods = findExistingGoods(params.goodsId)
    return goods.supplierIds
      .filter(id => id !== goods.supplierId)
      .flatMap(id => findSupplier(id) ?? [])
      .map(({ id, name: supplierName, type, linker, phone }) => ({ id, supplierName, type, linker, phone }))
  },
}

export const goodsRecords: ServerPart = { routes }
