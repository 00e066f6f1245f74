/** Other documents that change the stock, such as transfers between warehouses, losses and internal use. */

import { initialGoods } from '../company/goods.ts'
import { findWarehouse } from '../company/master.ts'
import { changeStock, type StockChange } from '../company/stock.ts'
import type { ServerPart } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { createExampleCosts, pickInTurn } from '../documents/example-fields.ts'

const madeInStore = initialGoods.filter(one => one.goodsType.key === 'NUMBER')

const createStockProperties = (stockChange: StockChange, ...reasons: string[]) => ({
  stock: { warehouseId: stockChange },
  getExampleHeader: (n: number) => ({
    subName: pickInTurn(['何丽萍', '宋大伟'], n),
    subReason: pickInTurn(reasons, n),
  }),
})

const types: Record<string, DocumentType> = {
  SL_OTHER_IN: {
    prefix: 'QR',
    settings: { voucherQualityPeriod: 'true' },
    ...createStockProperties('in', '赠品入库', '样品归还'),
  },
  SL_BAO_YI_IN: {
    prefix: 'BY',
    settings: { voucherQualityPeriod: 'false' },
    ...createStockProperties('in', '盘点多出', '计量误差'),
  },
  SL_OTHER_OUT: {
    prefix: 'QC',
    settings: { settingBatchOut: 'CK' },
    ...createStockProperties('out', '样品外借', '促销赠送'),
  },
  SL_BAO_SUN_OUT: {
    prefix: 'BS',
    settings: { settingBatchOut: 'XZ', storeInOrderChangePurchasePrice: 'false' },
    ...createStockProperties('out', '包装破损', '过期变质'),
  },
  SL_LING_YONG_OUT: {
    prefix: 'LY',
    settings: { settingBatchOut: 'BO' },
    ...createStockProperties('out', '门店自用', '办公领用'),
  },
  SL_TRANSFER: {
    prefix: 'DB',
    stock: { transferOutId: 'out', transferInId: 'in' },
    settings: { settingBatchOut: 'CK', voucherQualityPeriod: 'false', costList: createExampleCosts() },
    getExampleHeader: (n, _, merchantId) => ({
      warehouseId: undefined,
      transferOutId: `${merchantId}${(n % 4) + 1}`,
      transferInId: `${merchantId}${((n + 1) % 4) + 1}`,
    }),
  },
  SL_STOCK_INIT: {
    prefix: 'CS',
    stock: { warehouseId: 'counted' },
    settings: { voucherQualityPeriod: 'true', purchaseStoreInGoodsAdd: 'false' },
    getExampleHeader: n => ({ subName: '何丽萍', subReason: pickInTurn(['系统导入', '人工盘点'], n) }),
  },
  SL_STOCK_GOODS_PROCESS: {
    prefix: 'JG',
    settings: { settingBatchOut: 'CK', purchaseStoreInGoodsAdd: 'false' },
    getExampleHeader: n => {
      const { goodsId, goodsItemId, no, name, code, goodsSpec, unit } = pickInTurn(madeInStore, n)
      return { goodsId, goodsItemId, goodsNo: no, goodsName: name, goodsCode: code, goodsSpec, unit, goodsCount: n + 5 }
    },
    getExampleLineFields: (_, __, { warehouseId }) => ({
      warehouseId,
      warehouseName: findWarehouse(warehouseId)!.name,
    }),
    beforeApproval({ voucher, details }) {
      for (const line of details) changeStock([line], line.warehouseId, 'out')
      changeStock([{ ...voucher, count: voucher.goodsCount }], voucher.warehouseId, 'in')
    },
  },
}

export const stockDocuments: ServerPart = { types }
