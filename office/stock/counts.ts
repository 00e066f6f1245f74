/** Stock counts with their plans, and sold products that customers collect later with a pick-up code. */

import type { Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentAccess, DocumentType, StoredDocument } from '../documents/document-type.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { sumBy, toNumber } from '../protocol/numbers.ts'

/** Returns the header of the n-th example document of another type. */
const findExampleHeader = (documents: DocumentAccess, type: string, n: number): Row =>
  [...documents.getDocumentsOfType(type).values()][n]?.voucher ?? {}

const getPlanFields = ({ id, no, merchantId, warehouseId, planType, planRange }: Row) => ({
  ...{ checkVoucherId: id, checkVoucherNo: no, merchantId, warehouseId, planType, planRange },
})

const checkPlanIsOpen = ({ voucher }: StoredDocument, documents: DocumentAccess) => {
  const plan = documents.getDocument(voucher.checkVoucherId, 'SL_CHECK_PLAN').voucher
  if (plan.state !== 'NOAUDIT') throw new RequestError(`盘点批号【${plan.no}】已结束`)
}

/** Returns how much of a sold product hasn't been collected yet. */
function getUnclaimedCount(sale: StoredDocument, soldLine: Row, documents: DocumentAccess): number {
  const collectedLines = [...documents.getDocumentsOfType('SL_SALE_TAKE_VOUCHER').values()]
    .filter(({ voucher }) => voucher.saleVoucherId === sale.id && voucher.state === 'AUDIT')
    .flatMap(({ details }) => details.filter(line => line.goodsItemId === soldLine.goodsItemId))
  return Math.max(0, toNumber(soldLine.count) - sumBy(collectedLines, line => toNumber(line.count)))
}

const checkUnclaimedCounts = ({ voucher, details }: StoredDocument, documents: DocumentAccess) => {
  const sale = documents.getDocument(voucher.saleVoucherId, 'SL_SALE')
  for (const line of details) {
    const soldLine = sale.details.find(one => one.goodsItemId === line.goodsItemId)
    if (!soldLine) throw new RequestError(`商品【${line.name}】不属于销售单【${sale.voucher.no}】`)
    if (toNumber(line.count) > getUnclaimedCount(sale, soldLine, documents))
      throw new RequestError(`商品【${line.name}】的提货数量大于可提数量`)
  }
}

const types: Record<string, DocumentType> = {
  SL_QUICK_INVENTORY: {
    prefix: 'KP',
    settings: { batchOut: 'true' },
    stock: { warehouseId: 'counted' },
    getOwnTotals: lines => ({ amount: sumBy(lines, line => toNumber(line.stockCost) * toNumber(line.count)) }),
  },
  SL_CHECK_PLAN: {
    prefix: 'PD',
    getExampleHeader: (n, _, merchantId) => ({
      planType: n % 8 < 4 ? 'YY' : 'TY',
      planRange: n % 8 < 4 ? 'ALL' : 'CATEGORY',
      hasLock: n % 16 < 8,
      ...(n % 4 === 2 && { warehouseId: `${merchantId}4` }),
    }),
  },
  /** Preliminary counts. Some plans have two of them, because users can combine several. */
  SL_CHECK_PRE: {
    prefix: 'YP',
    getExampleHeader: (n, _, __, documents) =>
      getPlanFields(findExampleHeader(documents, 'SL_CHECK_PLAN', n % 4 === 1 ? n + 1 : n - 1)),
    getExampleLineFields: (_, n) => (n === 1 ? { count: 0 } : {}),
  },
  SL_CHECK_LR: {
    prefix: 'PL',
    settings: { batchOut: 'true' },
    getExampleHeader: (n, _, __, documents) => getPlanFields(findExampleHeader(documents, 'SL_CHECK_PLAN', n)),
    beforeApproval: checkPlanIsOpen,
    stock: { warehouseId: 'counted' },
  },

  /** Sales. If the pick-up document with the same index is approved, all or some of the products have been collected. */
  SL_SALE: { prefix: 'XS', getExampleHeader: n => ({ takeCode: String(880_000 + n), warehouseId: undefined }) },
  SL_SALE_TAKE_VOUCHER: {
    prefix: 'HX',
    getExampleHeader: (n, _, __, documents) => {
      const { id, no, takeCode, operatorTime, merchantId } = findExampleHeader(documents, 'SL_SALE', n)
      return { saleVoucherId: id, saleVoucherNo: no, takeCode, saleTime: operatorTime, warehouseId: `${merchantId}1` }
    },
    getExampleLineFields: ({ count }, _, { takeCode }) => ({
      saleCount: count,
      count: toNumber(takeCode) % 4 === 3 ? Math.ceil(toNumber(count) / 2) : count,
    }),
    getOwnTotals: lines => ({ count: lines.length }),
    beforeApproval: checkUnclaimedCounts,
    stock: { warehouseId: 'out' },
  },
}

const routes: Routes = {
  'GET voucher/checkPlanVouchers/selectCheckPreGoods': ({ call: { params }, desk }) => {
    const counted = new Map<unknown, Row>()
    for (const id of String(params.perIds ?? '').split(',')) {
      for (const line of desk.documents.getDocument(id, 'SL_CHECK_PRE').details) {
        const earlierLine = counted.get(line.goodsItemId)
        counted.set(line.goodsItemId, { ...line, count: toNumber(line.count) + toNumber(earlierLine?.count) })
      }
    }
    return [...counted.values()]
  },

  'GET report/order/queryOrderByTakeCode': ({ call: { params }, desk }) => {
    const sales = [...desk.documents.getDocumentsOfType('SL_SALE').values()]
    const sale = sales.find(({ voucher }) => voucher.takeCode === params.takeCode)
    if (!sale) throw new RequestError('核销码不存在')
    const { id, no: billNo, remark, operatorTime: saleTime, merchantId } = sale.voucher
    if (params.merchantId && params.merchantId !== merchantId) throw new RequestError('核销码不属于当前机构')
    const details = sale.details.map(line => ({ ...line, takeCount: getUnclaimedCount(sale, line, desk.documents) }))
    if (details.every(line => line.takeCount === 0)) throw new RequestError('核销码已使用')
    return { order: { id, billNo, remark, saleTime, voucherType: { key: 'SL_SALE', text: '销售单' } }, details }
  },
}

export const counts: ServerPart = { types, routes }
