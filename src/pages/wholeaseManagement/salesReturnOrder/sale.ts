import { treatContentAsSuccess } from '@/common/http'
import { pickFields } from '@/common/values'
import {
  createSourceDocumentList,
  createSourceDocumentsRow,
  getReplaceLinesQuestion,
  loadSourceDocument,
} from '@/documents/editor/source-documents'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { chooseUnusedSourceDocuments } from '../sources'

const SALE = 'SL_WHOLESALE_SALE'

/** The header fields that a return copies from the sale. */
const copiedFields = [
  'merchantId',
  'merchantName',
  'merchantNo',
  'customerId',
  'customerName',
  'customerNo',
  'warehouseNo',
  'planId',
  'planName',
  'salesmanId',
  'salesmanName',
] as const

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
  /** Returns the change that creates a new return from the sale, or undefined if something can't be loaded. */
  async loadContentFromSourceDocuments([{ id }], page) {
    const found = await loadSourceDocument(id, { voucherType: SALE }, treatContentAsSuccess)
    if (!found) return undefined
    const { header: sale, lines } = found
    const warehouseFields = await loadWarehouse(sale)
    if (!warehouseFields) return undefined

    const hasSale = Boolean(page.form.saleVoucherId)
    return {
      // without a sale, the user is only asked if they have already entered quantities
      question: hasSale ? '切换单据后会重新查询，是否确认切换?' : getReplaceLinesQuestion(page, '销售单'),
      header: {
        // choosing another sale starts a new return
        id: '',
        no: '',
        state: 'NOAUDIT',
        saleVoucherId: id,
        saleVoucherNo: sale.no ?? '',
        ...pickFields(sale, copiedFields),
        ...warehouseFields,
      },
      // `count` is the returned quantity, at first everything; `saleCount` remains the sold quantity
      lines: lines.map(line => ({ ...line, saleCount: line.count })),
    }
  },
})
