/** Purchase tasks: buyers of a distribution centre buy products for its stores, and a warehouse accepts them. */

import type { Goods } from '../company/catalogue.ts'
import { goodsTypes, initialGoods } from '../company/goods.ts'
import { getGoodsRecord } from '../company/records.ts'
import type { RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import { createStepRoutes } from '../desk/documents.ts'
import type { DocumentAccess, DocumentType, Step } from '../documents/document-type.ts'
import { pickInTurn, roundToCents } from '../documents/example-fields.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { roundTo, sumBy, toNumber } from '../protocol/numbers.ts'

const isWeighed = (goods: Goods) => goods.goodsType.key === goodsTypes.WEIGH.key
const normalGoods = initialGoods.filter(one => one.state.key === 'NORMAL' && !one.smallGoodsId)
const weighedGoods = normalGoods.filter(isWeighed)
const packedGoods = normalGoods.filter(one => !isWeighed(one))

/** Creates the line for one product of a purchase task. The task's state decides whether the product has already been bought. */
function createTaskLine(goods: Goods, n: number, { handleState }: Row): Row {
  const weighed = isWeighed(goods)
  const [unit, ratio] = weighed ? ['筐', 10] : n % 4 === 3 ? ['箱', 6] : [goods.unit, 1]
  const adviceCount = ratio * ((n % 4) + 1)
  const bought = handleState !== 'NO' && (handleState !== 'PICKING' || n % 3 === 0)
  const unitCount = (n % 4) + (n % 5 === 4 ? 2 : 1)
  const unitPrice = roundToCents(goods.purchasePrice * ratio)
  return {
    ...{
      goodsId: goods.goodsId,
      goodsItemId: goods.goodsItemId,
      no: goods.no,
      code: goods.code,
      name: goods.name,
      img: goods.img,
    },
    ...{
      unit: goods.unit,
      goodsSpec: goods.goodsSpec,
      spec: goods.spec,
      ratio: goods.ratio,
      qualityPeriod: goods.qualityPeriod,
    },
    ...{ spell: getGoodsRecord(goods).spell, hasWeigh: weighed ? 1 : 0, adviceCount },
    ...(bought && {
      ...{ purchaseUnit: unit, purchaseRatio: ratio, unitCount, count: unitCount * ratio },
      ...{ unitPrice, price: goods.purchasePrice, amount: roundToCents(unitPrice * unitCount) },
      ...{ supplierId: goods.supplierId, supplierName: goods.supplierName },
      ...(weighed && { grossWeight: 11.5, tareWeight: 1.5, totalGrossWeight: 11.5 * unitCount }),
    }),
  }
}

const createTaskLines = (_: DocumentAccess, voucher: Row, count: number): Row[] =>
  Array.from({ length: count + 2 }, (_, i) =>
    createTaskLine(pickInTurn(i % 2 ? packedGoods : weighedGoods, i * 3 + count), i, voucher),
  ).filter((line, i, all) => all.findIndex(({ no }) => no === line.no) === i)

const createStep = (from: readonly string[], to: string): Step => ({
  field: 'handleState',
  fromStates: from,
  toState: to,
  errorMessage: '任务已入库',
})
const states = { NO: '未采购', PICKING: '正在采购', FINISH: '采购完成', STORE_IN: '采购入库' }

/** Warehouses with batches, with changing locations and batches, with fixed locations, and with neither. */
const warehouses = ['1013', '1014', '1012', '1011']

/**
 * Converts a line of a purchase task to a line of its acceptance. There, `count` is the number of containers, and `purchaseCount` is the
 * bought quantity.
 */
const toAcceptedLine = ({ unitCount, unitPrice, amount, count, price, ...line }: Row): Row => ({
  ...{ count: unitCount, purchaseCount: count, confirmUnitCount: unitCount, confirmUnitPrice: unitPrice },
  ...{ confirmAmount: amount, confirmCount: count, confirmPrice: price },
  ...{ confirmPurchaseRatio: line.purchaseRatio, confirmGrossWeight: line.grossWeight },
  ...{ confirmTareWeight: line.tareWeight },
})

const types: Record<string, DocumentType> = {
  SL_PURCHASE_TASK: {
    prefix: 'CR',
    settings: { purchaseTaskAddGoods: 'true', purchaseTaskDelGoods: 'true' },
    getExampleHeader: n => ({
      ...{ merchantId: '101', warehouseId: pickInTurn(warehouses, Math.floor(n / 8)), pickGroupId: '1' },
      ...{ buyerId: n % 10 === 3 ? '3002' : '3001', purchaseId: n % 10 === 3 ? '3002' : '3001' },
      ...{
        handleState: pickInTurn(Object.keys(states), Math.floor(n / 2)),
        summaryVoucherNo: n % 3 ? `HZ2026000${n}` : '',
      },
    }),
    createExampleLines: createTaskLines,
    texts: { handleState: states },
    options: { purchaseStates: Object.entries(states).map(([key, text]) => ({ key, text })) },
    steps: {
      startHandle: createStep(['NO', 'FINISH'], 'PICKING'),
      finishHandle: createStep(['NO', 'PICKING'], 'FINISH'),
    },
    isStillEditable: ({ handleState }) => handleState === 'PICKING',
    sourceRules: {
      isAvailable: ({ handleState }) => handleState !== 'STORE_IN',
      getErrorMessage: no => `采购任务单【${no}】已验收`,
      getApprovedFields: () => ({ handleState: 'STORE_IN' }),
    },
  },

  SL_PURCHASE_CONFIRM_TASK: {
    prefix: 'CY',
    getExampleHeader: (n, _, __, documents) => {
      const tasks = [...documents.getDocumentsOfType('SL_PURCHASE_TASK').values()].filter(
        one => one.voucher.state === 'AUDIT',
      )
      const chosenTasks = [pickInTurn(tasks, n), ...(n % 3 === 1 ? [pickInTurn(tasks, n + 1)] : [])]
      return {
        ...{ merchantId: '101', warehouseId: pickInTurn(warehouses, n) },
        taskVouchers: chosenTasks.map(({ id, voucher }) => ({ taskVoucherId: id, taskVoucherNo: voucher.no })),
      }
    },
    createExampleLines: (documents, voucher, count) =>
      createTaskLines(documents, { ...voucher, handleState: 'FINISH' }, count).map(line => ({
        ...line,
        ...toAcceptedLine(line),
      })),
    // the app sends the tasks as `taskVouchers`, but expects to receive them as `purchaseTaskVouchers`, with other field names
    toStoredHeader: ({ taskVouchers, purchaseTaskVouchers: _, ...voucher }) => ({
      ...voucher,
      purchaseTaskVouchers: JSON.stringify(
        ((taskVouchers ?? []) as Row[]).map(({ taskVoucherId, taskVoucherNo }) => ({
          ...{ id: taskVoucherId, no: taskVoucherNo },
        })),
      ),
    }),
    getOwnTotals: lines => ({
      confirmCount: sumBy(lines, line => toNumber(line.confirmUnitCount)),
      confirmAmount: sumBy(lines, line => toNumber(line.confirmAmount)),
    }),
    sourceField: 'orderInfos',
    stock: { warehouseId: 'accepted' },
    options: {
      states: [
        { value: 'NOAUDIT', text: '未审核' },
        { value: 'AUDIT', text: '已审核' },
        { value: 'REVIEW', text: '审核中' },
      ],
    },
  },
}

/** Adds up the lines of several tasks. The result has one line for each product and container. */
function sumTaskLines({ desk }: RequestContext, ids: string, orgId: unknown): Row[] {
  const lines = new Map<string, Row>()
  for (const id of ids.split(',')) {
    const { voucher, details } = desk.documents.getDocument(id, 'SL_PURCHASE_TASK')
    if (voucher.merchantId !== orgId) throw new RequestError('采购任务单不属于此机构')
    for (const { id: _, ...line } of details) {
      const key = `${line.goodsItemId}/${line.purchaseUnit}/${line.purchaseRatio}`
      const earlierLine = lines.get(key)
      const sum = (field: string, value = line[field]) => roundTo(toNumber(earlierLine?.[field]) + toNumber(value), 4)
      const [unitCount, amount, count] = [sum('unitCount'), sum('amount'), sum('purchaseCount', line.count)]
      // if a unit price is the same in all tasks, keep it: a price calculated from rounded amounts could differ slightly
      const needsAveragePrice = earlierLine && toNumber(earlierLine.unitPrice) !== toNumber(line.unitPrice) && unitCount
      const averagePrices = needsAveragePrice
        ? { unitPrice: roundTo(amount / unitCount, 4), price: roundTo(amount / (count || 1), 4) }
        : {}
      lines.set(key, { ...line, unitCount, count: unitCount, amount, purchaseCount: count, ...averagePrices })
    }
  }
  return [...lines.values()]
}

const categories = [
  { id: '1', name: '塑料筐' },
  { id: '2', name: '纸箱' },
]
/** The containers in which products are bought, more than one page of them. The last one has no weight. */
const containers = [
  ...Array.from({ length: 34 }, (_, i) => ({ name: `${i + 1}号筐`, weight: 0.5 + (i % 6) * 0.5, categoryId: '1' })),
  { name: '大纸箱', weight: 0.8, categoryId: '2' },
  { name: '旧纸箱', weight: null, categoryId: '2' },
].map((one, i) => ({ id: String(i + 1), no: String(i + 1).padStart(3, '0'), ...one }))

const routes: Routes = {
  ...createStepRoutes('voucher/purchaseTaskVouchers', 'startHandle', 'finishHandle'),
  'GET voucher/purchaseTaskVouchers/getPurchaseTaskVoucherSummaryDetail': context => {
    const { voucherIds, orgId } = context.call.params
    return sumTaskLines(context, String(voucherIds ?? ''), orgId)
  },
  'GET delivery/containerCategory/tree': () => categories,
  'GET delivery/container': ({ call: { params } }) => {
    const found = containers.filter(one => !params.categoryId || one.categoryId === params.categoryId)
    const [page, size] = [toNumber(params['page.pn']) || 1, toNumber(params['page.size']) || 30]
    return { total: found.length, records: found.slice((page - 1) * size, page * size) }
  },
}

export const purchaseTasks: ServerPart = { types, routes }
