/** Sorting tasks: an employee of a distribution centre picks the products for each store. */

import type { Goods } from '../company/catalogue.ts'
import { findGoodsItem, goods, goodsOfHugeSupplier, goodsTypes } from '../company/goods.ts'
import { findOrganisation, organisations } from '../company/master.ts'
import { recordOf } from '../company/records.ts'
import { batches } from '../company/stock.ts'
import type { Context, Part, Routes } from '../desk/desk.ts'
import { stepRoutes } from '../desk/documents.ts'
import type { DocumentType, Step, Stored } from '../documents/document-type.ts'
import { pick } from '../documents/example-fields.ts'
import { withTexts } from '../documents/header.ts'
import { number } from '../protocol/figures.ts'
import { Refusal, type Row } from '../protocol/http.ts'
import { kept } from '../protocol/kept.ts'

const rounded = (value: number) => Number(value.toFixed(4))
const total = (lines: readonly Row[], field: string) =>
  rounded(lines.reduce((sum, line) => sum + number(line[field]), 0))

const isWeighed = (one: Goods) => one.goodsType.key === goodsTypes.WEIGH.key
const normal = goods.filter(one => one.state.key === 'NORMAL' && !one.smallGoodsId)
/** The products of the sorting tasks. Every third one is weighed. */
const sorted = Array.from({ length: 60 }, (_, i) => {
  const fresh = normal.filter(isWeighed)
  const packed = normal.filter(one => !isWeighed(one))
  return i % 3 === 1 ? pick(fresh, Math.floor(i / 3)) : pick(packed, i * 7)
}).filter((one, i, all) => all.indexOf(one) === i)

/** Creates the line for one product and one store. Some lines are picked in boxes, and some have already been picked. */
function pickLine(one: Goods, storeId: string, n: number, { warehouseId, handleState }: Row): Row {
  const weighed = isWeighed(one)
  const store = findOrganisation(storeId)!
  const adviceCount = weighed ? (n % 7) * 2.5 + 5 : ((n % 5) + 1) * 6
  const box = !weighed && n % 4 === 3
  const done = handleState !== 'NO' && (handleState !== 'PICKING' || n % 3 === 0)
  const ratio = box ? 6 : 1
  const count = done ? adviceCount - (n % 6 === 3 ? ratio : 0) : 0
  return {
    ...{ goodsId: one.goodsId, goodsItemId: one.goodsItemId, no: one.no, code: one.code, name: one.name },
    ...{ unit: one.unit, goodsSpec: one.goodsSpec, boxedNum: one.boxedNum, img: one.img },
    ...{ spell: spellOf(one), hasWeigh: weighed ? '1' : '0', warehouseId, adviceCount, count, totalCount: count },
    ...{ merchantId: store.id, merchantNo: store.no, merchantName: store.name, applyCount: adviceCount },
    ...(box && { purchaseUnit: '箱' }),
    ...(!weighed && { purchaseRatio: ratio, unitCount: count / ratio }),
    ...(weighed && done && { purchaseUnit: one.unit, unitCount: count, purchaseRatio: 1 }),
  }
}

/** Returns the pinyin initials of a product's name. Products of the huge supplier have no records, so theirs are made up. */
const spellOf = (one: Goods) => (number(one.id) < 100_000 ? recordOf(one).spell : `hs${one.no}`)

const stores = organisations.filter(one => one.orgType === '1' && one.centreId === '101')

/** Creates the lines of a task: each product for the first four stores. Tasks with more than 100 products are for two stores. */
const pickLines = (voucher: Row, goodsCount: number): Row[] => {
  const many = goodsCount > 100
  const chosen = many ? goodsOfHugeSupplier().slice(0, goodsCount) : sorted.slice(0, goodsCount + 2)
  return chosen.flatMap((one, i) =>
    stores.slice(0, many ? 2 : 4).map((store, k) => pickLine(one, store.id, i + k, voucher)),
  )
}

const step = (from: readonly string[], to: string): Step => ({ field: 'handleState', from, to, refusal: '任务已出库' })

/** Warehouses with batches, with fixed locations, with neither, with changing locations and batches, and again with neither. */
const warehouses = ['1013', '1012', '1011', '1014', '1011']
const states = ['NO', 'PICKING', 'FINISH', 'STORE_OUT']
const types: Record<string, DocumentType> = {
  SL_REQUIRE_PICK: {
    prefix: 'FJ',
    settings: { settingBatchOut: 'XZ' },
    example: n => ({
      ...{
        merchantId: '101',
        warehouseId: pick(warehouses, Math.floor(n / 8)),
        purchaseId: n % 10 === 3 ? '3002' : '3001',
      },
      ...(n === 35 && { detailCount: 500 }),
      ...{ hasWeigh: n % 9 === 5 ? '1' : '0', handleState: pick(states, Math.floor(n / 2)) },
      ...{ summaryVoucherNo: n % 3 ? `HZ2026000${n}` : '', applyVoucherNo: n % 3 === 1 ? '' : `YH2026000${n}` },
    }),
    lines: (_, voucher, count) => pickLines(voucher, number(voucher.detailCount) || count),
    figures: lines => ({ adviceCount: total(lines, 'adviceCount') }),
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
      startPicking: step(['NO', 'FINISH'], 'PICKING'),
      finishPicking: step(['NO', 'PICKING'], 'FINISH'),
    },
  },
}

/** Groups lines by the value of a field. Each group has the fields in `head`, totals, and its lines in `details`. */
function grouped(lines: readonly Row[], field: string, head: readonly string[]): Row[] {
  const groups = new Map<unknown, Row[]>()
  for (const line of lines) groups.set(line[field], [...(groups.get(line[field]) ?? []), line])
  return [...groups.values()].map(details => {
    const [applyCount, adviceCount, count] = ['applyCount', 'adviceCount', 'count'].map(name => total(details, name))
    return {
      ...Object.fromEntries(head.map(name => [name, details[0]![name]])),
      ...{ applyCount, adviceCount, count, details },
      noPickingCount: rounded(Math.max(0, adviceCount! - count!)),
    }
  })
}

const goodsHead = ['goodsItemId', 'no', 'code', 'name', 'unit', 'img', 'goodsSpec', 'boxedNum', 'hasWeigh', 'spell']
const storeHead = ['merchantId', 'merchantNo', 'merchantName']

const rows = (lines: readonly Row[], summaryMethod: unknown): Row =>
  summaryMethod === 'BRANCH'
    ? {
        branchDetails: grouped(lines, 'merchantId', storeHead).map((row, i) => ({
          ...row,
          ...(i % 2 ? {} : { merchantLinker: '陈店长', merchantPhone: `1390571${row.merchantNo}` }),
        })),
      }
    : { goodsDetails: grouped(lines, 'goodsItemId', goodsHead) }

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
const weightOf = (unit: unknown) => kilograms[String(unit).toUpperCase()]

/** Returns the picked quantity in the product's own unit. */
function pickedCount(
  { unit, hasWeigh }: Row,
  { purchaseUnit, unitCount, purchaseRatio, grossWeight, tareWeight }: Row,
) {
  const [own, taken] = [weightOf(unit), weightOf(purchaseUnit)]
  if (hasWeigh !== '1') return rounded(number(unitCount) * number(purchaseRatio))
  if (own && taken) return rounded((number(unitCount) * taken) / own)
  return rounded(number(unitCount) * (number(grossWeight) - number(tareWeight)))
}

/** Saves a pick. It replaces an earlier pick of the same line. */
function store({ voucher, details }: Stored, said: Row, now: Date): void {
  if (voucher.handleState !== 'PICKING') throw new Refusal('分拣任务不在分拣中，不能拣货')
  const at = details.findIndex(
    line => line.goodsItemId === said.goodsId && line.merchantId === said.merchantId && !said.customerId,
  )
  const line = details[at]
  if (!line) throw new Refusal('分拣任务中没有此商品')
  const count = pickedCount(line, said)
  if (count < 0) throw new Refusal('净重不能小于0')
  if (said.batchId) {
    const batch = batches(findGoodsItem(line.goodsItemId)!, said.warehouseId, now).find(({ id }) => id === said.batchId)
    if (count > number(batch?.count)) throw new Refusal(`商品【${line.name}】的批次【${said.batchNo}】库存不足`)
  }
  // the app doesn't send numbers that are 0
  const figures = Object.fromEntries(
    ['unitCount', 'purchaseRatio', 'grossWeight', 'tareWeight'].map(field => [field, number(said[field])]),
  )
  const { goodsId, voucherId, ...others } = said
  details[at] = {
    ...{ ...line, ...others, ...figures, count, totalCount: count },
    totalGrossWeight: rounded(number(said.grossWeight) * number(said.unitCount)),
    totalTareWeight: rounded(number(said.tareWeight) * number(said.unitCount)),
  }
  voucher.count = total(details, 'count')
}

/** The units in which products can be picked, by `goodsItemId`. */
const units = kept(() => new Map<string, Row[]>())
const unitsOf = (goodsItemId: string): Row[] => {
  const one = findGoodsItem(goodsItemId)
  if (!one) throw new Refusal('商品不存在或已被删除')
  const first = isWeighed(one)
    ? [
        { id: `${goodsItemId}1`, purchaseUnit: '筐', purchaseRatio: 10, grossWeight: 11.5, tareWeight: 1.5 },
        { id: `${goodsItemId}2`, purchaseUnit: '斤', purchaseRatio: 0.5, grossWeight: 0, tareWeight: 0 },
      ]
    : [{ id: `${goodsItemId}1`, purchaseUnit: '箱', purchaseRatio: one.boxedNum, grossWeight: 0, tareWeight: 0 }]
  return units().get(goodsItemId) ?? first
}

/** Store requests that are sorted without a sorting task, by id. */
const requests = kept(() => new Map<string, Stored>())

/** Returns a store's request in the form of a sorting task, with the distribution centre's warehouse in place of the store's. */
function requestOf({ desk }: Context, id: string): Stored {
  const { voucher, details, ...stored } = desk.documents.find(id, 'SL_REQUIRE_APPLY')
  const { centreId, centreWarehouseId, centreWarehouseName } = voucher
  const place = {
    ...{ merchantId: centreId, warehouseId: centreWarehouseId, warehouseName: centreWarehouseName },
    ...{ hasBatch: voucher.centreHasBatch, locationManage: voucher.centreLocationManage },
    warehouseBatchOutWay: voucher.centreWarehouseBatchOutWay,
  }
  const known = requests().get(id)
  const header = { ...voucher, handleState: voucher.handleState ?? 'NO', ...place }
  const lines = () =>
    details.map(({ goodsItemId, count }, i) => ({
      ...pickLine(findGoodsItem(goodsItemId)!, String(voucher.merchantId), i, header),
      ...{ applyCount: count, adviceCount: count },
    }))
  const request = { ...stored, voucher: header, details: known?.details ?? lines() }
  requests().set(id, request)
  return request
}

const sortRequest =
  (handleState: string) =>
  (context: Context, id: string): null => {
    if (requestOf(context, id).voucher.handleState === 'STORE_OUT') throw new Refusal('要货单已出库')
    context.desk.documents.find(id, 'SL_REQUIRE_APPLY').voucher.handleState = handleState
    return null
  }

const find = ({ desk }: Context, id: string) => desk.documents.find(id, 'SL_REQUIRE_PICK')

const routes: Routes = {
  'GET voucher/pickVouchers/:id/update': (context, id) => {
    const { desk, call, user } = context
    const stored = find(context, id)
    const { settings, voucher } = desk.documents.load(stored.type, stored, user) as { settings: Row; voucher: Row }
    return { settings, voucher: { ...voucher, ...rows(stored.details, call.params.summaryMethod) } }
  },
  ...stepRoutes('voucher/pickVouchers', 'startPicking', 'finishPicking'),
  'POST voucher/pickVouchers/:id/pickingGoods': (context, id) => {
    const stored = requests().has(id) ? requestOf(context, id) : find(context, id)
    store(stored, context.call.body as Row, context.desk.now())
    return null
  },

  'POST voucher/branchApplyVouchers/:id/getNormalDetails': (context, id) => {
    const request = requestOf(context, id)
    const voucher = withTexts(request.voucher, types.SL_REQUIRE_PICK!.texts)
    return {
      settings: types.SL_REQUIRE_PICK!.settings,
      voucher: { ...voucher, ...rows(request.details, context.call.params.summaryMethod) },
    }
  },
  'POST voucher/branchApplyVouchers/:id/startPicking': sortRequest('PICKING'),
  'POST voucher/branchApplyVouchers/:id/finishPicking': sortRequest('FINISH'),

  'GET delivery/deliveryPurchaseUnits/:id/getGoodsUnits': (_, goodsItemId) => unitsOf(goodsItemId),
  'POST delivery/deliveryPurchaseUnits/create': ({ call }) => {
    const { goodsId, unitList } = call.body as { goodsId: string; unitList: Row[] }
    if (unitList.some((unit, i) => unitList.findIndex(one => one.purchaseUnit === unit.purchaseUnit) !== i)) {
      throw new Refusal('包装单位重复')
    }
    units().set(
      String(goodsId),
      unitList.map((unit, i) => ({ id: `${goodsId}${i + 1}`, ...unit })),
    )
    return null
  },
}

export const sorting: Part = { types, routes }
