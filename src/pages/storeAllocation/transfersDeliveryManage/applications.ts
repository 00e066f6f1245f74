import { isSameId } from '@/common/ids'
import { formatAmount, formatWithPriceDecimals } from '@/common/number-format'
import { pickFields } from '@/common/values'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import type { DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import {
  createSourceDocumentList,
  createSourceDocumentsRow,
  loadSourceDocument,
  type SourceRef,
} from '@/documents/editor/source-documents'
import { createTextCardRow, creatorRow } from '@/lists/card-rows'
import { ask, openDialog } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { toBaseUnits } from '@/rules/amounts'
import { SelectDocuments } from '@/select-model'
import { createDocumentNumberField } from '@/select-model/search-fields'

const voucherType = 'SL_BRANCH_TRANSFER_APPLY'

export interface LoadedTransferApplication extends SourceRef {
  header: VoucherHeader
  lines: readonly GoodsLine[]
}

/**
 * Loads the current version of a transfer application, which is a store's request for products from another store. If loading fails, a
 * message appears and the result is undefined.
 */
export async function loadTransferApplication({ id, no }: SourceRef): Promise<LoadedTransferApplication | undefined> {
  const found = await loadSourceDocument(id, { id, voucherType, hasNew: true })
  return found && { id, no, ...found }
}

/** Returns a message if the transfer application already has a delivery other than the one that the user is editing. */
export function describeExistingDelivery(
  { no, header }: LoadedTransferApplication,
  editedDeliveryId = '',
): string | undefined {
  const { deliverVoucherId, deliverVoucherNo } = header
  const hasOtherDelivery = deliverVoucherId && !isSameId(deliverVoucherId, editedDeliveryId)
  return hasOtherDelivery ? `申请单【${no}】已有配送单【${deliverVoucherNo ?? ''}】` : undefined
}

/** The header fields that a delivery copies from its transfer application. */
const storeWarehouseAndSchemeFields: readonly (keyof VoucherHeader)[] = [
  'merchantId',
  'merchantName',
  'warehouseId',
  'warehouseName',
  'outMerchantId',
  'outMerchantName',
  'outWarehouseId',
  'outWarehouseName',
  'outLocationManage',
  'schemeId',
  'schemeName',
]
/** Returns the header fields and lines that a delivery gets when the user chooses a transfer application. */
export function getChangesForTransferApplication(application: LoadedTransferApplication): DocumentChange {
  const { id, no, header, lines } = application
  return {
    header: {
      applyVoucherId: id,
      applyVoucherNo: no,
      ...pickFields(header, storeWarehouseAndSchemeFields),
      hasBatch: header.outHasBatch,
      warehouseBatchOutWay: header.outWarehouseBatchOutWay,
    },
    lines: lines.map((line, index) => ({
      ...line,
      index,
      applyCount: line.count,
      applyAmount: line.amount,
      // in a delivery, `stockCount` isn't the stock, but the quantity in base units
      stockCount: toBaseUnits(line.count, line.ratio),
      outStockCount: line.realOutStockCount,
      outStockCost: line.realStockCost,
    })),
  }
}

const getChosenTransferApplications = ({ applyVoucherId, applyVoucherNo }: VoucherHeader) =>
  createSourceDocumentList(applyVoucherId, applyVoucherNo)

/** Creates the header row for the transfer application. Its picker offers those that are approved and have no delivery yet. */
export const createTransferApplicationRow = (isEnabled: HeaderRow['isEnabled']): HeaderRow => ({
  ...createSourceDocumentsRow({
    label: '申请单',
    field: 'applyVoucherNo',
    isEnabled,
    getSources: getChosenTransferApplications,
    chooseSourceDocuments: openTransferApplicationPicker,
    loadContentFromSourceDocuments: ([row], { selectId }) => loadContentForDelivery(row, selectId),
  }),
  placeholder: '点击选择调拨申请单',
})

/** Loads what a delivery gets from a transfer application. If that already has another delivery, the user sees a message instead. */
async function loadContentForDelivery(row: SourceRef, editedDeliveryId: string): Promise<DocumentChange | undefined> {
  const application = await loadTransferApplication(row)
  if (!application) return undefined

  const otherDeliveryMessage = describeExistingDelivery(application, editedDeliveryId)
  if (otherDeliveryMessage) {
    toastFailure(otherDeliveryMessage, 3000)
    return undefined
  }
  // no question, because the user has already confirmed the choice in the picker
  return { question: false, ...getChangesForTransferApplication(application) }
}

function openTransferApplicationPicker({ form, tableData }: DocumentEditMixin) {
  const hasLines = tableData.length > 0
  return openDialog(SelectDocuments, {
    voucherType,
    priceKind: 'DELIVERY_PRICE',
    query: { state: 'AUDIT', type: 'DELIVERY', hasNoDelivery: true },
    fields: [createDocumentNumberField()],
    rows: [
      createTextCardRow('调拨申请门店', 'merchantName'),
      { label: '单据数量', text: row => formatWithPriceDecimals(row.count) },
      { label: '单据金额', text: (row, kind) => formatAmount(row.amount, kind) },
      creatorRow,
    ],
    chosen: getChosenTransferApplications(form),
    emptyMessage: '请选择单据',
    submitChoice: ([row]) => confirmTransferApplication({ newId: row?.id, currentId: form.applyVoucherId, hasLines }),
  })
}

interface ApplicationChoice {
  newId: string | undefined
  currentId: string | undefined
  /** Whether the delivery has lines. */
  hasLines: boolean
}

/** Asks whether to replace the delivery's header and lines. Returns true without asking if the choice changes nothing. */
async function confirmTransferApplication({ newId, currentId, hasLines }: ApplicationChoice): Promise<boolean> {
  // choosing the same application again only matters if its lines were deleted
  const changesNothing = isSameId(newId, currentId) && hasLines
  if (changesNothing) return true

  return ask('切换调拨申请单会切换当前单据信息，是否确定切换？', { isDestructive: hasLines })
}
