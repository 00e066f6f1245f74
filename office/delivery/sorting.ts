/** Sorting tasks: an employee of a distribution centre picks the products for each store. */

import type { Goods } from '../company/catalogue.ts'
import { findGoodsByItemId, getHugeSupplierGoods, goodsTypes, initialGoods } from '../company/goods.ts'
import { findOrganisation, organisations } from '../company/master.ts'
import { getGoodsRecord } from '../company/records.ts'
import { getBatches } from '../company/stock.ts'
import type { RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import { createStepRoutes } from '../desk/documents.ts'
import type { DocumentType, Step, StoredDocument } from '../documents/document-type.ts'
import { pickInTurn } from '../documents/example-fields.ts'
import { addEnumTexts } from '../documents/header.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { toNumber } from '../protocol/numbers.ts'

const roundQuantity = (value: number) => Number(value.toFixed(4))
const sumField = (lines: readonly Row[], field: string) =>
  roundQuantity(lines.reduce((sum, line) => sum + toNumber(line[field]), 0))

const isWeighed = (goods: Goods) => goods.goodsType.key === goodsTypes.WEIGH.key
const normalGoods = initialGoods.filter(one => one.state.key === 'NORMAL' && !one.smallGoodsId)
/** The products of the sorting tasks. Every third one is weighed. */
const exampleGoods = Array.from({ length: 60 }, (_, i) => {
  const fresh = normalGoods.filter(isWeighed)
  const packed = normalGoods.filter(one => !isWeighed(one))
  return i % 3 === 1 ? pickInTurn(fresh, Math.floor(i / 3)) : pickInTurn(packed, i * 7)
}).filter((one, i, all) => all.indexOf(one) === i)

/** Creates the line for one product and one store. Some products are picked in boxes, and some have already been picked. */
function createPickLine(goods: Goods, storeId: string, n: number, { warehouseId, handleState }: Row): Row {
  const weighed = isWeighed(goods)
  const store = findOrganisation(storeId)!
  const adviceCount = weighed ? (n % 7) * 2.5 + 5 : ((n % 5) + 1) * 6
  const isBox = !weighed && n % 4 === 3
  const isPicked = handleState !== 'NO' && (handleState !== 'PICKING' || n % 3 === 0)
  const ratio = isBox ? 6 : 1
  const count = isPicked ? adviceCount - (n % 6 === 3 ? ratio : 0) : 0
  return {
    ...{ goodsId: goods.goodsId, goodsItemId: goods.goodsItemId, no: goods.no, code: goods.code, name: goods.name },
    ...{ unit: goods.unit, goodsSpec: goods.goodsSpec, boxedNum: goods.boxedNum, img: goods.img },
    ...{ spell: getInitials(goods), hasWeigh: weighed ? '1' : '0', warehouseId, adviceCount, count, totalCount: count },
    ...{ merchantId: store.id, merchantNo: store.no, merchantName: store.name, applyCount: adviceCount },
    ...(isBox && { purchaseUnit: '箱' }),
    ...(!weighed && { purchaseRatio: ratio, unitCount: count / ratio }),
    ...(weighed && isPicked && { purchaseUnit: goods.unit, unitCount: count, purchaseRatio: 1 }),
  }
}

/** Returns the pinyin initials of a product's name. Products of the huge supplier have no records, so their initials are made up. */
const getInitials = (goods: Goods) => (toNumber(goods.id) < 100_000 ? getGoodsRecord(goods).spell : `hs${goods.no}`)

const stores = organisations.filter(one => one.orgType === '1' && one.centreId === '101')

/** Creates the lines of a task: each product for the first four stores. Tasks with more than 100 products are for two stores. */
const createPickLines = (voucher: Row, goodsCount: number): Row[] => {
  const many = goodsCount > 100
  const chosen = many ? getHugeSupplierGoods().slice(0, goodsCount) : exampleGoods.slice(0, goodsCount + 2)
  return chosen.flatMap((one, i) =>
    stores.slice(0, many ? 2 : 4).map(({ id }, k) => createPickLine(one, id, i + k, voucher)),
  )
}

const createStep = (from: readonly string[], to: string): Step => ({
  field: 'handleState',
  fromStates: from,
  toState: to,
  errorMessage: '任务已出库',
})

/** Warehouses with batches, with fixed locations, with neither, with changing locations and batches, and again with neither. */
const warehouses = ['1013', '1012', '1011', '1014', '1011']
const states = ['NO', 'PICKING', 'FINISH', 'STORE_OUT']
const types: Record<string, DocumentType> = {
  SL_REQUIRE_PICK: {
    prefix: 'FJ',
    settings: { settingBatchOut: 'XZ' },
    getExampleHeader: n => ({
      ...{
        merchantId: '101',
        warehouseId: pickInTurn(warehouses, Math.floor(n / 8)),
        purchaseId: n % 10 === 3 ? '3002' : '3001',
      },
      ...(n === 35 && { detailCount: 500 }),
      ...{ hasWeigh: n % 9 === 5 ? '1' : '0', handleState: pickInTurn(states, Math.floor(n / 2)) },
      ...{ summaryVoucherNo: n % 3 ? `HZ2026000${n}` : '', applyVoucherNo: n % 3 === 1 ? '' : `YH2026000${n}` },
    }),
    createExampleLines: (_, voucher, count) => createPickLines(voucher, toNumber(voucher.detailCount) || count),
    getOwnTotals: lines => ({ adviceCount: sumField(lines, 'adviceCount') }),
    texts: { handleState: { NO: '未分拣', PICKING: '正在分拣', FINISH: '分拣完成', STORE_OUT: '出库完成' } },
    options: {
      pickStates: [
        { key: 'NO', text: '未分拣' },
        { key: 'PICKING', text: '正在分拣' },
        { key: 'FINISH', text: '分拣完成' },
        { key: 'STORE_OUT', text: '出库完成' },
      ],
    },
    steps: {
      startPicking: createStep(['NO', 'FINISH'], 'PICKING'),
      finishPicking: createStep(['NO', 'PICKING'], 'FINISH'),
    },
  },
}

/**
 * Groups lines by the value of a field. Each group contains its lines in `details`, their totals, and the fields in `head`, which are the
 * same in all its lines.
 */
function groupLines(lines: readonly Row[], field: string, head: readonly string[]): Row[] {
  const groups = new Map<unknown, Row[]>()
  for (const line of lines) groups.set(line[field], [...(groups.get(line[field]) ?? []), line])
  return [...groups.values()].map(details => {
    const [applyCount, adviceCount, count] = ['applyCount', 'adviceCount', 'count'].map(name => sumField(details, name))
    return {
      ...Object.fromEntries(head.map(name => [name, details[0]![name]])),
      ...{ applyCount, adviceCount, count, details },
      noPickingCount: roundQuantity(Math.max(0, adviceCount! - count!)),
    }
  })
}

const goodsHead = ['goodsItemId', 'no', 'code', 'name', 'unit', 'img', 'goodsSpec', 'boxedNum', 'hasWeigh', 'spell']
const storeHead = ['merchantId', 'merchantNo', 'merchantName']

const groupBySummaryMethod = (lines: readonly Row[], summaryMethod: unknown): Row =>
  summaryMethod === 'BRANCH'
    ? {
        branchDetails: groupLines(lines, 'merchantId', storeHead).map((row, i) => ({
          ...row,
          ...(i % 2 ? {} : { merchantLinker: '陈店长', merchantPhone: `1390571${row.merchantNo}` }),
        })),
      }
    : { goodsDetails: groupLines(lines, 'goodsItemId', goodsHead) }

const kilograms: Record<string, number> = {
  KG: 1,
  公斤: 1,
  千克: 1,
  斤: 0.5,
  市斤: 0.5,
  '500G': 0.5,
  '500克': 0.5,
  G: 0.001,
  克: 0.001,
}
const getKilogramsPerUnit = (unit: unknown) => kilograms[String(unit).toUpperCase()]

/** Converts a picked quantity to the product's own unit. */
function getPickedCount(
  { unit, hasWeigh }: Row,
  { purchaseUnit, unitCount, purchaseRatio, grossWeight, tareWeight }: Row,
) {
  const [kilogramsPerUnit, kilogramsPerPickedUnit] = [getKilogramsPerUnit(unit), getKilogramsPerUnit(purchaseUnit)]
  if (hasWeigh !== '1') return roundQuantity(toNumber(unitCount) * toNumber(purchaseRatio))
  if (kilogramsPerUnit && kilogramsPerPickedUnit)
    return roundQuantity((toNumber(unitCount) * kilogramsPerPickedUnit) / kilogramsPerUnit)
  return roundQuantity(toNumber(unitCount) * (toNumber(grossWeight) - toNumber(tareWeight)))
}

/** Saves how much of a product was picked for a store. Replaces the quantity that was picked before. */
function savePickedQuantity({ voucher, details }: StoredDocument, sentPick: Row, now: Date): void {
  if (voucher.handleState !== 'PICKING') throw new RequestError('分拣任务不在分拣中，不能拣货')
  const index = details.findIndex(
    line => line.goodsItemId === sentPick.goodsId && line.merchantId === sentPick.merchantId && !sentPick.customerId,
  )
  const line = details[index]
  if (!line) throw new RequestError('分拣任务中没有此商品')
  const count = getPickedCount(line, sentPick)
  if (count < 0) throw new RequestError('净重不能小于0')
  if (sentPick.batchId) {
    const batch = getBatches(findGoodsByItemId(line.goodsItemId)!, sentPick.warehouseId, now).find(
      ({ id }) => id === sentPick.batchId,
    )
    if (count > toNumber(batch?.count))
      throw new RequestError(`商品【${line.name}】的批次【${sentPick.batchNo}】库存不足`)
  }
  // the app doesn't send numbers that are 0
  const figures = Object.fromEntries(
    ['unitCount', 'purchaseRatio', 'grossWeight', 'tareWeight'].map(field => [field, toNumber(sentPick[field])]),
  )
  const { goodsId, voucherId, ...others } = sentPick
  details[index] = {
    ...{ ...line, ...others, ...figures, count, totalCount: count },
    totalGrossWeight: roundQuantity(toNumber(sentPick.grossWeight) * toNumber(sentPick.unitCount)),
    totalTareWeight: roundQuantity(toNumber(sentPick.tareWeight) * toNumber(sentPick.unitCount)),
  }
  voucher.count = sumField(details, 'count')
}

/** The units in which products can be picked, by `goodsItemId`, if a user has changed them. */
const purchaseUnits = defineDeskState(() => new Map<string, Row[]>())
const getPurchaseUnits = (goodsItemId: string): Row[] => {
  const goods = findGoodsByItemId(goodsItemId)
  if (!goods) throw new RequestError('商品不存在或已被删除')
  const initialUnits = isWeighed(goods)
    ? [
        { id: `${goodsItemId}1`, purchaseUnit: '筐', purchaseRatio: 10, grossWeight: 11.5, tareWeight: 1.5 },
        { id: `${goodsItemId}2`, purchaseUnit: '斤', purchaseRatio: 0.5, grossWeight: 0, tareWeight: 0 },
      ]
    : [{ id: `${goodsItemId}1`, purchaseUnit: '箱', purchaseRatio: goods.boxedNum, grossWeight: 0, tareWeight: 0 }]
  return purchaseUnits().get(goodsItemId) ?? initialUnits
}

/** Store requests that are sorted without a sorting task, by id. */
const sortedRequests = defineDeskState(() => new Map<string, StoredDocument>())

/** Converts a store's request to the format of a sorting task. This contains the distribution centre's warehouse instead of the store's. */
function getRequestAsSortingTask({ desk }: RequestContext, id: string): StoredDocument {
  const { voucher, details, ...stored } = desk.documents.getDocument(id, 'SL_REQUIRE_APPLY')
  const { centreId, centreWarehouseId, centreWarehouseName } = voucher
  const centreFields = {
    ...{ merchantId: centreId, warehouseId: centreWarehouseId, warehouseName: centreWarehouseName },
    ...{ hasBatch: voucher.centreHasBatch, locationManage: voucher.centreLocationManage },
    warehouseBatchOutWay: voucher.centreWarehouseBatchOutWay,
  }
  const earlierRequest = sortedRequests().get(id)
  const header = { ...voucher, handleState: voucher.handleState ?? 'NO', ...centreFields }
  const lines = () =>
    details.map(({ goodsItemId, count }, i) => ({
      ...createPickLine(findGoodsByItemId(goodsItemId)!, String(voucher.merchantId), i, header),
      ...{ applyCount: count, adviceCount: count },
    }))
  const request = { ...stored, voucher: header, details: earlierRequest?.details ?? lines() }
  sortedRequests().set(id, request)
  return request
}

const createSortingStateHandler =
  (handleState: string) =>
  (context: RequestContext, id: string): null => {
    if (getRequestAsSortingTask(context, id).voucher.handleState === 'STORE_OUT') throw new RequestError('要货单已出库')
    context.desk.documents.getDocument(id, 'SL_REQUIRE_APPLY').voucher.handleState = handleState
    return null
  }

const getSortingTask = ({ desk }: RequestContext, id: string) => desk.documents.getDocument(id, 'SL_REQUIRE_PICK')

const routes: Routes = {
  'GET voucher/pickVouchers/:id/update': (context, id) => {
    const { desk, call, user } = context
    const stored = getSortingTask(context, id)
    const { settings, voucher } = desk.documents.getEditorContent(stored.type, stored, user) as {
      settings: Row
      voucher: Row
    }
    return { settings, voucher: { ...voucher, ...groupBySummaryMethod(stored.details, call.params.summaryMethod) } }
  },
  ...createStepRoutes('voucher/pickVouchers', 'startPicking', 'finishPicking'),
  'POST voucher/pickVouchers/:id/pickingGoods': (context, id) => {
    const stored = sortedRequests().has(id) ? getRequestAsSortingTask(context, id) : getSortingTask(context, id)
    savePickedQuantity(stored, context.call.body as Row, context.desk.now())
    return null
  },

  'POST voucher/branchApplyVouchers/:id/getNormalDetails': (context, id) => {
    const request = getRequestAsSortingTask(context, id)
    const voucher = addEnumTexts(request.voucher, types.SL_REQUIRE_PICK!.texts)
    return {
      settings: types.SL_REQUIRE_PICK!.settings,
      voucher: { ...voucher, ...groupBySummaryMethod(request.details, context.call.params.summaryMethod) },
    }
  },
  'POST voucher/branchApplyVouchers/:id/startPicking': createSortingStateHandler('PICKING'),
  'POST voucher/branchApplyVouchers/:id/finishPicking': createSortingStateHandler('FINISH'),

  'GET delivery/deliveryPurchaseUnits/:id/getGoodsUnits': (_, goodsItemId) => getPurchaseUnits(goodsItemId),
  'POST delivery/deliveryPurchaseUnits/create': ({ call }) => {
    const { goodsId, unitList } = call.body as { goodsId: string; unitList: Row[] }
    if (unitList.some((unit, i) => unitList.findIndex(one => one.purchaseUnit === unit.purchaseUnit) !== i)) {
      throw new RequestError('包装单位重复')
    }
    purchaseUnits().set(
      String(goodsId),
      unitList.map((unit, i) => ({ id: `${goodsId}${i + 1}`, ...unit })),
    )
    return null
  },
}

export const sorting: ServerPart = { types, routes }
