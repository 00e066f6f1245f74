import type { GoodsLine } from '@/common/voucher'
import { disablePickersAfterFirstSave } from '@/documents/editor/header-rows'
import { createOrganisationRow } from '@/documents/editor/organisation-rows'
import type { StateLabel } from '@/documents/editor/voucher-protocol'
import {
  createTransferApplicationHeaderRows,
  receivingWarehouseFields,
  TransferApplication,
  transferSchemeFields,
} from '../transfer-application'

const [receivingStoreRow] = disablePickersAfterFirstSave([
  createOrganisationRow('调入机构', { fieldsToClear: [...receivingWarehouseFields, ...transferSchemeFields] }),
])

/** The editor in which the sending store processes another store's transfer application. The sending store can correct the quantities. */
export default class TransferApplicationHandling extends TransferApplication {
  override readonly headerRows = createTransferApplicationHeaderRows(receivingStoreRow!)

  /** Shows no state, because all transfer applications that can be opened here are approved. */
  override get stateLabel(): StateLabel {
    return { colour: super.stateLabel.colour }
  }
  override readonly pickerDocumentType = ''

  override canDeleteLine() {
    return false
  }
  protected override validateLine(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? '申请数量不能为0!' : super.validateLine(line)
  }
  protected override readonly canSaveZeroLines = true
  protected override askToRemoveZeroLines(zeroLines: readonly GoodsLine[]) {
    return this.askToApproveWithoutZeroLines(zeroLines, '调拨', '当前单据申请数量为0')
  }
}
