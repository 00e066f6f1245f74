import { reading } from '@/common/http'
import type { DocumentRow, GoodsLine, VoucherLoadReply } from '@/common/voucher'
import type { Change } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { askAnew, pickSources, read } from '@/documents/editor/source-documents'
import { flattenEnums } from '@/documents/editor/voucher-protocol'
import { countAndAmount, day } from '@/lists/card-rows'
import { sourceSupplier } from '../source-supplier'

/** A return begins with everything that was received. */
const received = (line: GoodsLine): GoodsLine => ({ ...line, saleCount: line.count })

async function takeStockIn({ id, no }: DocumentRow): Promise<Change | undefined> {
  const source = await read<VoucherLoadReply>(`voucher/vouchers/${id}/update`, { voucherType: 'SL_STORE_IN' })
  if (!source?.voucher) return undefined
  const { merchantId, merchantName, ...voucher } = flattenEnums(source.voucher)
  const { warehouseId, warehouseName, locationManage, hasBatch, warehouseBatchOutWay } = voucher
  const { header, settings } = await sourceSupplier(voucher)
  const place = { warehouseId, warehouseName, locationManage, hasBatch, warehouseBatchOutWay }
  return {
    header: { merchantId, merchantName, ...place, ...header, storeInVoucherId: id, storeInVoucherNo: no },
    settings,
    lines: (source.details ?? []).map(received),
  }
}

/** The receipt whose goods go back: it brings organisation, warehouse, supplier and goods. */
export const stockIn: HeaderRow = {
  label: '入库单',
  field: 'storeInVoucherNo',
  async pick(page) {
    const chosen = await pickSources(page.form, {
      voucherType: 'SL_STORE_IN',
      priceKind: 'PURCHASE_PRICE',
      word: '入库',
      organisation: 'org',
      rows: [day('入库日期'), countAndAmount()],
      none: '请选择入库单据',
    })
    const change = chosen?.[0] && (await reading('加载中', () => takeStockIn(chosen[0]!)))
    return change && { ...change, ask: askAnew(page, '入库单') }
  },
}
