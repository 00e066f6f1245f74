/** Transfers between two stores: one store requests products, the other one sends them, and the first one confirms what has arrived. */

import { findGoodsItem } from '../company/goods.ts'
import { dealsWith, findEmployee, findOrganisation } from '../company/master.ts'
import { batches, goodsRow } from '../company/stock.ts'
import type { Part, Routes } from '../desk/desk.ts'
import type { Books, DocumentType, Stored } from '../documents/document-type.ts'
import { costs, money, pick } from '../documents/example-fields.ts'
import { total } from '../protocol/figures.ts'
import { Refusal, type Row } from '../protocol/http.ts'

const stores = ['111', '112', '113']

/** Returns the sender for an example document: the next store, with another kind of warehouse. */
const fromNeighbour = (n: number, _: Date, merchantId: string) => {
  const outMerchantId = stores[(stores.indexOf(merchantId) + 1) % stores.length]!
  const scheme = { schemeId: '1', schemeName: '同城调拨' }
  return { ...scheme, outMerchantId, outWarehouseId: `${outMerchantId}${((n + 2) % 4) + 1}` }
}

const handler = { purchaseId: '3001', purchaseName: findEmployee('3001')?.name }
const accepted = (by: string, time: string) => ({ confirmName: by, confirmTime: time })
const differs = ({ count, confirmCount }: Row) => Number(confirmCount ?? 0) !== Number(count)

/** Returns the sender's current stock and cost of a product. */
const inStock = ({ goodsItemId }: Row, { outWarehouseId }: Row) => {
  const one = findGoodsItem(goodsItemId)
  const { realOutStockCount, realStockCost } = one ? goodsRow(one, { outWarehouseId }) : ({} as Row)
  return { realOutStockCount, realStockCost }
}

/** Checks that each batch contains enough. Lines without a batch may exceed the stock, because a store's stock figures can be wrong. */
const leaves = ({ voucher, details }: Stored, books: Books) => {
  for (const { name, goodsItemId, count, outBatchId, outBatchNo } of details) {
    if (!outBatchId) continue
    const lies = batches(findGoodsItem(goodsItemId)!, voucher.outWarehouseId, books.now())
    const batch = lies.find(({ id }) => id === outBatchId)
    if (Number(count) > Number(batch?.count ?? 0)) throw new Refusal(`商品【${name}】的批次【${outBatchNo}】库存不足`)
  }
}

const types: Record<string, DocumentType> = {
  SL_BRANCH_TRANSFER_APPLY: {
    prefix: 'DS',
    header: () => handler,
    example: fromNeighbour,
    exampleLine: ({ count, deliveryPrice }) => ({
      ...{ price: deliveryPrice, amount: money(Number(count) * Number(deliveryPrice)) },
    }),
    texts: { deliveryState: { NO: '未配送', DELIVERY: '已配送', EXPIRE: '已过期' } },
    sides: { APPLY: 'merchantId', DELIVERY: 'outMerchantId' },
    current: inStock,
    audited: () => ({ hasNoDelivery: true, deliveryState: 'NO' }),
    taken: {
      isOpen: ({ hasNoDelivery }) => Boolean(hasNoDelivery),
      refusal: no => `调拨申请单【${no}】已配送`,
      saved: ({ id, no }) => ({ deliverVoucherId: id, deliverVoucherNo: no }),
      approved: ({ checkName, checkTime }) => ({
        ...{ hasNoDelivery: false, deliveryState: 'DELIVERY', confirmName: checkName, confirmTime: checkTime },
      }),
    },
  },

  /** If a store accepts a different quantity than was sent, the sender has to review the document. */
  SL_BRANCH_TRANSFER_DELIVERY: {
    prefix: 'DP',
    settings: {
      settingBatchOut: 'XZ',
      branchTransferAcceptUpdateConfirmCount: 'true',
      voucherQualityPeriod: 'false',
      costList: costs(),
    },
    header: () => ({ ...handler, confirmState: 'NO' }),
    example: (n, now, merchantId) => ({
      ...fromNeighbour(n, now, merchantId),
      hasCome: pick(['NO', 'NO', 'RECHECK', 'FINISH'], Math.floor(n / 3)),
    }),
    audited: ({ hasCome = 'NO' }) => ({ confirmState: hasCome }),
    exampleLine: ({ count, amount }, n, { confirmState }) => ({
      ...{ applyCount: count, applyAmount: amount },
      ...(confirmState !== 'NO' && { confirmCount: Number(count) - (confirmState === 'RECHECK' && n === 0 ? 1 : 0) }),
    }),
    figures: lines => ({
      applyCount: total(lines, line => Number(line.applyCount ?? 0)),
      applyAmount: total(lines, line => Number(line.applyAmount ?? 0)),
      confirmCount: total(lines, line => Number(line.confirmCount ?? 0)),
      // prefer the amount that was sent, because the price may be rounded
      confirmAmount: total(lines, line =>
        Number(line.confirmAmount ?? Number(line.confirmCount ?? 0) * Number(line.price)),
      ),
    }),
    texts: { confirmState: { NO: '等待验收', RECHECK: '待复审', FINISH: '已验收' } },
    sides: { DELIVERY: 'outMerchantId', CONFIRM: 'merchantId' },
    leaves: 'outWarehouseId',
    madeFrom: 'applyVoucherId',
    approve: leaves,
    stock: { outWarehouseId: 'out', warehouseId: 'accepted' },
    steps: {
      confirm: {
        field: 'confirmState',
        from: ['NO'],
        to: ({ details }) => (details.some(differs) ? 'RECHECK' : 'FINISH'),
        refusal: '调拨单已验收',
        done: accepted,
      },
      reAudit: { field: 'confirmState', from: ['RECHECK'], to: 'FINISH', refusal: '调拨单不在复审中' },
    },
  },
}

const routes: Routes = {
  /** Returns the transfer schemes for two stores. There are none if the stores can't transfer products to each other. */
  'GET delivery/deliveryTransferSchemes/getMerchantSchemes': ({ call: { params } }) => {
    const from = findOrganisation(params.outOrgId)
    if (!from || !dealsWith(from, params.inOrgId)) return []
    return [
      { id: '1', name: '同城调拨' },
      { id: `${params.inOrgId}${params.outOrgId}`, name: `${from.name}直供` },
    ]
  },
}

export const transfers: Part = { types, routes }
