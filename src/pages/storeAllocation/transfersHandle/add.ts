import type { DocumentAction, GoodsLine } from '@/common/voucher'
import { disablePickersAfterFirstSave } from '@/documents/editor/header-rows'
import { createOrganisationRow } from '@/documents/editor/organisation-rows'
import { ask } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import {
  createTransferApplicationHeaderRows,
  receivingWarehouseFields,
  schemeFields,
  TransferApplication,
} from '../transfer-application'

const [receivingStoreRow] = disablePickersAfterFirstSave([
  createOrganisationRow('调入机构', { dependentFields: [...receivingWarehouseFields, ...schemeFields] }),
])

/** The editor in which the sending store processes another store's transfer application. The sending store can correct the quantities. */
export default class TransferApplicationHandling extends TransferApplication {
  override readonly headerRows = createTransferApplicationHeaderRows(receivingStoreRow!)

  /** Shows no state, because all transfer applications that can be opened here are approved. */
  override get stateLabel(): readonly [string | undefined, string] {
    return [undefined, super.stateLabel[1]]
  }
  override readonly pickerDocumentType = ''

  override canDeleteLine() {
    return false
  }
  protected override validateLine(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? '申请数量不能为0!' : super.validateLine(line)
  }
  /** A save keeps lines without a quantity. An approval removes them, after asking the user. */
  protected override getZeroQuantityLines(lines: readonly GoodsLine[], action: DocumentAction) {
    return action === 'AUDIT' ? super.getZeroQuantityLines(lines, action) : []
  }
  protected override async askToRemoveZeroLines(zeroLines: readonly GoodsLine[]) {
    const isConfirmed = await ask('当前存在调拨数量为0的商品,是否确认过滤后审核')
    if (!isConfirmed) return false

    const hasRemainingLines = zeroLines.length < this.tableData.length
    if (!hasRemainingLines) toast('当前单据申请数量为0')
    return hasRemainingLines
  }
}
