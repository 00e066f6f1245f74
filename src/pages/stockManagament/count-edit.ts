import { countFormat } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { Batches } from '@/documents/goods/batches'
import { LinePopup, quantity } from '@/documents/goods/line-popup'
import { createSmallUnitField } from '@/documents/goods/small-units'

/** The popup for a counted quantity. Production date and batch are optional, because they aren't printed on every product. */
export class CountPopup extends LinePopup {
  readonly title = '设定盘点数量'
  override readonly hasProductionDate = true

  override get isDateRequired() {
    return false
  }
  override get hasFixedDate() {
    return Boolean(this.goodMsg.batchNo)
  }

  getNumberFields() {
    return [quantity('盘点数量'), createSmallUnitField('盘点数量（小单位）', 'adjustCount', this.goodMsg)]
  }
}

/** Handles the batches of counted products. Lines don't need a batch. */
class CountedBatches extends Batches {
  protected override readonly must = false

  override isChosenByUser(line?: GoodsLine): boolean {
    return Boolean(this.holder.placeOf(line).hasBatch && this.holder.settingForm.batchOut)
  }
  /** Whether a line shows its batch. A loaded line can have one even if the settings don't let the user choose batches. */
  override isBatchShown(line?: GoodsLine): boolean {
    return Boolean(this.holder.form.hasBatch && (!line || line.batchNo))
  }
}

/** Base class of the editors for stock counts. The server compares the counted quantities with the recorded stock. */
export abstract class CountEdit extends DocumentEditMixin {
  override readonly titleList = ['商品/盘点数量', '', ''] as const
  override readonly keypadSearch = true
  override readonly showsDate = true

  override readonly batches = new CountedBatches(this)

  protected override getLookupQuery(code: string) {
    return { code, 'page.pn': 1, type: this.voucherType, ...this.getLookupScope() }
  }

  control(operation: LineOperation) {
    return new CountPopup(this, operation)
  }

  override getLineValues({ count }: GoodsLine): readonly [string, string, string] {
    return [countFormat(count), '', '']
  }
  override readonly totalLabels: DocumentEditMixin['totalLabels'] = ['数量']
}
