/** Transfers between two stores: one store requests products, the other one sends them, and the first one confirms what has arrived. */

import { findGoodsByItemId } from '../company/goods.ts'
import { canTransferTo, findEmployee, findOrganisation } from '../company/master.ts'
import { createGoodsRow, getBatches } from '../company/stock.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentAccess, DocumentType, StoredDocument } from '../documents/document-type.ts'
import { createExampleCosts, pickInTurn, roundToCents } from '../documents/example-fields.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { sumBy } from '../protocol/numbers.ts'

const stores = ['111', '112', '113']

/** Returns the sender of an example document: the next store, with another kind of warehouse. */
const getExampleSender = (n: number, _: Date, merchantId: string) => {
  const outMerchantId = stores[(stores.indexOf(merchantId) + 1) % stores.length]!
  const scheme = { schemeId: '1', schemeName: '同城调拨' }
  return { ...scheme, outMerchantId, outWarehouseId: `${outMerchantId}${((n + 2) % 4) + 1}` }
}

const defaultEmployee = { purchaseId: '3001', purchaseName: findEmployee('3001')?.name }
const getConfirmationFields = (by: string, time: string) => ({ confirmName: by, confirmTime: time })
const hasDifferentCount = ({ count, confirmCount }: Row) => Number(confirmCount ?? 0) !== Number(count)

/** Returns the sender's current stock and cost of a product. */
const getSenderStock = ({ goodsItemId }: Row, { outWarehouseId }: Row) => {
  const goods = findGoodsByItemId(goodsItemId)
  const { realOutStockCount, realStockCost } = goods ? createGoodsRow(goods, { outWarehouseId }) : ({} as Row)
  return { realOutStockCount, realStockCost }
}

/** Checks that each batch contains enough. Lines without a batch can exceed the stock, because a store's stock figures may be wrong. */
const checkBatchStocks = ({ voucher, details }: StoredDocument, documents: DocumentAccess) => {
  for (const { name, goodsItemId, count, outBatchId, outBatchNo } of details) {
    if (!outBatchId) continue
    const lies = getBatches(findGoodsByItemId(goodsItemId)!, voucher.outWarehouseId, documents.now())
    const batch = lies.find(({ id }) => id === outBatchId)
    if (Number(count) > Number(batch?.count ?? 0))
      throw new RequestError(`商品【${name}】的批次【${outBatchNo}】库存不足`)
  }
}

const types: Record<string, DocumentType> = {
  SL_BRANCH_TRANSFER_APPLY: {
    prefix: 'DS',
    getInitialHeader: () => defaultEmployee,
    getExampleHeader: getExampleSender,
    getExampleLineFields: ({ count, deliveryPrice }) => ({
      ...{ price: deliveryPrice, amount: roundToCents(Number(count) * Number(deliveryPrice)) },
    }),
    texts: { deliveryState: { NO: '未配送', DELIVERY: '已配送', EXPIRE: '已过期' } },
    sideFields: { APPLY: 'merchantId', DELIVERY: 'outMerchantId' },
    getCurrentLineFields: getSenderStock,
    getApprovalFields: () => ({ hasNoDelivery: true, deliveryState: 'NO' }),
    sourceRules: {
      isAvailable: ({ hasNoDelivery }) => Boolean(hasNoDelivery),
      getErrorMessage: no => `调拨申请单【${no}】已配送`,
      getSavedFields: ({ id, no }) => ({ deliverVoucherId: id, deliverVoucherNo: no }),
      getApprovedFields: ({ checkName, checkTime }) => ({
        ...{ hasNoDelivery: false, deliveryState: 'DELIVERY', confirmName: checkName, confirmTime: checkTime },
      }),
    },
  },

  /** If the accepted quantity differs from the sent one, the sender has to review the document. */
  SL_BRANCH_TRANSFER_DELIVERY: {
    prefix: 'DP',
    settings: {
      settingBatchOut: 'XZ',
      branchTransferAcceptUpdateConfirmCount: 'true',
      voucherQualityPeriod: 'false',
      costList: createExampleCosts(),
    },
    getInitialHeader: () => ({ ...defaultEmployee, confirmState: 'NO' }),
    getExampleHeader: (n, now, merchantId) => ({
      ...getExampleSender(n, now, merchantId),
      hasCome: pickInTurn(['NO', 'NO', 'RECHECK', 'FINISH'], Math.floor(n / 3)),
    }),
    getApprovalFields: ({ hasCome = 'NO' }) => ({ confirmState: hasCome }),
    getExampleLineFields: ({ count, amount }, n, { confirmState }) => ({
      ...{ applyCount: count, applyAmount: amount },
      ...(confirmState !== 'NO' && { confirmCount: Number(count) - (confirmState === 'RECHECK' && n === 0 ? 1 : 0) }),
    }),
    getOwnTotals: lines => ({
      applyCount: sumBy(lines, line => Number(line.applyCount ?? 0)),
      applyAmount: sumBy(lines, line => Number(line.applyAmount ?? 0)),
      confirmCount: sumBy(lines, line => Number(line.confirmCount ?? 0)),
      // prefer the amount that the app has sent, because the price may be rounded
      confirmAmount: sumBy(lines, line =>
        Number(line.confirmAmount ?? Number(line.confirmCount ?? 0) * Number(line.price)),
      ),
    }),
    texts: { confirmState: { NO: '等待验收', RECHECK: '待复审', FINISH: '已验收' } },
    sideFields: { DELIVERY: 'outMerchantId', CONFIRM: 'merchantId' },
    sourceWarehouseField: 'outWarehouseId',
    sourceField: 'applyVoucherId',
    beforeApproval: checkBatchStocks,
    stock: { outWarehouseId: 'out', warehouseId: 'accepted' },
    steps: {
      confirm: {
        field: 'confirmState',
        fromStates: ['NO'],
        toState: ({ details }) => (details.some(hasDifferentCount) ? 'RECHECK' : 'FINISH'),
        errorMessage: '调拨单已验收',
        getStepFields: getConfirmationFields,
      },
      reAudit: { field: 'confirmState', fromStates: ['RECHECK'], toState: 'FINISH', errorMessage: '调拨单不在复审中' },
    },
  },
}

const routes: Routes = {
  /**
   * Returns the transfer schemes (agreements between two stores). There are none if the sender can't transfer products to the other store.
   */
  'GET delivery/deliveryTransferSchemes/getMerchantSchemes': ({ call: { params } }) => {
    const sender = findOrganisation(params.outOrgId)
    if (!sender || !canTransferTo(sender, params.inOrgId)) return []
    return [
      { id: '1', name: '同城调拨' },
      { id: `${params.inOrgId}${params.outOrgId}`, name: `${sender.name}直供` },
    ]
  },
}

export const transfers: ServerPart = { types, routes }
