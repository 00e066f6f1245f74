/** What comes into a warehouse and leaves it otherwise. */

import { goods } from '../company/goods.ts'
import { findWarehouse } from '../company/master.ts'
import type { Part } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { costs, pick } from '../documents/example-fields.ts'

const madeInStore = goods.filter(one => one.goodsType.key === 'NUMBER')

const because =
  (...reasons: string[]) =>
  (n: number) => ({ subName: pick(['何丽萍', '宋大伟'], n), subReason: pick(reasons, n) })

const types: Record<string, DocumentType> = {
  SL_OTHER_IN: { prefix: 'QR', settings: { voucherQualityPeriod: 'true' }, example: because('赠品入库', '样品归还') },
  SL_BAO_YI_IN: { prefix: 'BY', settings: { voucherQualityPeriod: 'false' }, example: because('盘点多出', '计量误差') },
  SL_OTHER_OUT: { prefix: 'QC', settings: { settingBatchOut: 'CK' }, example: because('样品外借', '促销赠送') },
  SL_BAO_SUN_OUT: {
    prefix: 'BS',
    settings: { settingBatchOut: 'XZ', storeInOrderChangePurchasePrice: 'false' },
    example: because('包装破损', '过期变质'),
  },
  SL_LING_YONG_OUT: { prefix: 'LY', settings: { settingBatchOut: 'BO' }, example: because('门店自用', '办公领用') },
  SL_TRANSFER: {
    prefix: 'DB',
    settings: { settingBatchOut: 'CK', voucherQualityPeriod: 'false', costList: costs() },
    example: (n, _, merchantId) => ({
      warehouseId: undefined,
      transferOutId: `${merchantId}${(n % 4) + 1}`,
      transferInId: `${merchantId}${((n + 1) % 4) + 1}`,
    }),
  },
  SL_STOCK_INIT: {
    prefix: 'CS',
    settings: { voucherQualityPeriod: 'true', purchaseStoreInGoodsAdd: 'false' },
    example: n => ({ subName: '何丽萍', subReason: pick(['系统导入', '人工盘点'], n) }),
  },
  SL_STOCK_GOODS_PROCESS: {
    prefix: 'JG',
    settings: { settingBatchOut: 'CK', purchaseStoreInGoodsAdd: 'false' },
    example: n => {
      const { goodsId, goodsItemId, no, name, code, goodsSpec, unit } = pick(madeInStore, n)
      return { goodsId, goodsItemId, goodsNo: no, goodsName: name, goodsCode: code, goodsSpec, unit, goodsCount: n + 5 }
    },
    exampleLine: (_, __, { warehouseId }) => ({ warehouseId, warehouseName: findWarehouse(warehouseId)!.name }),
  },
}

export const stockDocuments: Part = { types }
