import { successByContent } from '@/common/http'
import {
  createSourceDocumentList,
  createSourceDocumentsRow,
  getReplaceLinesQuestion,
  loadSourceDocument,
} from '@/documents/editor/source-documents'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { chooseUnusedSourceDocuments } from '../sources'

const SALE = 'SL_WHOLESALE_SALE'

/**
 * The header row for the sale whose products are returned. Choosing a sale copies all its lines, with quantities and prices. If the return
 * was saved before, choosing another sale starts a new return.
 */
export const saleRow = createSourceDocumentsRow({
  label: '销售单',
  field: 'saleVoucherNo',
  getSources: ({ saleVoucherId, saleVoucherNo }) => createSourceDocumentList(saleVoucherId, saleVoucherNo),
  isEnabled: ({ form }) => !form.id || Boolean(form.saleVoucherId),
  chooseSourceDocuments: ({ form }) => chooseUnusedSourceDocuments(form, SALE, { closesOnTap: true }),
  async loadContentFromSourceDocuments([{ id }], page) {
    const found = await loadSourceDocument(id, { voucherType: SALE }, successByContent)
    if (!found) return undefined
    const { header: sale, lines } = found
    const warehouseFields = await loadWarehouse(sale)
    if (!warehouseFields) return undefined

    return {
      question: page.form.saleVoucherId
        ? '切换单据后会重新查询，是否确认切换?'
        : getReplaceLinesQuestion(page, '销售单'),
      header: {
        id: '',
        no: '',
        state: 'NOAUDIT',
        saleVoucherId: id,
        saleVoucherNo: sale.no ?? '',
        merchantId: sale.merchantId,
        merchantName: sale.merchantName,
        merchantNo: sale.merchantNo,
        customerId: sale.customerId,
        customerName: sale.customerName,
        customerNo: sale.customerNo,
        ...warehouseFields,
        warehouseNo: sale.warehouseNo,
        planId: sale.planId,
        planName: sale.planName,
        salesmanId: sale.salesmanId,
        salesmanName: sale.salesmanName,
      },
      lines: lines.map(line => ({ ...line, saleCount: line.count })),
    }
  },
})
