import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  createEmployeeRow,
  createReadOnlyRow,
  createTextHeaderRow,
  employeeFields,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow, warehouseFields } from '@/documents/editor/organisation-rows'
import { parseSourceDocuments, stringifySourceDocuments } from '@/documents/editor/source-documents'
import { CountEdit } from '../count-edit'
import { countPlanRow, preCountsRow } from './sources'

/** The header fields from the count plan. Choosing another organisation or warehouse clears them, because the plan doesn't apply there. */
const planFields: readonly (keyof VoucherHeader)[] = [
  'checkVoucherId',
  'checkVoucherNo',
  'planType',
  'planTypeText',
  'planRange',
  'planRangeText',
]

/** The editor for a stock count that belongs to a count plan (盘点批号). The plan determines the warehouse and which products to count. */
export default class PlannedCount extends CountEdit {
  override readonly sourceFields = ['preVoucherInfos'] as const
  override readonly searchForm = { returnStock: true, noState: 'DISABLED', hasManageStock: true }

  readonly headerRows = [
    countPlanRow,
    preCountsRow,
    createOrganisationRow('盘点机构', { fieldsToClear: [...planFields, ...warehouseFields, ...employeeFields] }),
    createWarehouseRow('盘点仓库', { fields: [...warehouseFields, ...planFields] }),
    createEmployeeRow(),
    createReadOnlyRow('盘点类型', 'planTypeText'),
    createReadOnlyRow('盘点范围', 'planRangeText'),
    createTextHeaderRow('盘点区域', 'checkArea'),
    remarkRow,
    attachmentsRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('checkVoucherNo', '请选择盘点批号'),
    requireField('merchantId', '请选择机构'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks: readonly Check[] = [
    requireField('warehouseId', '请选择仓库'),
    requireField('orderTime', '请选择日期'),
  ]

  protected override getProductLookupFilters() {
    return { ...super.getProductLookupFilters(), checkVoucherId: this.form.checkVoucherId }
  }
  override getProductPickerFilters() {
    return { ...super.getProductPickerFilters(), checkVoucherId: this.form.checkVoucherId }
  }

  protected override getExtraHeaderFields() {
    return { preVoucherInfos: stringifySourceDocuments(parseSourceDocuments(this.form.preVoucherInfos)) }
  }

  /**
   * In a line with a batch, a count of 0 is valid, because the batch may be used up. Such a line is complete, so scanning the product again
   * adds a line for another batch.
   */
  protected override isMissingQuantity(line: GoodsLine) {
    return super.isMissingQuantity(line) && !line.batchNo
  }

  override readonly quantityWord = '盘点'
  /** Doesn't ask about products with a count of 0 until the approval, which would set their stock to 0 even if nobody has counted them. */
  protected override readonly canSaveZeroLines = true
  protected override askToRemoveZeroLines(zeroLines: readonly GoodsLine[]) {
    return this.askToApproveWithoutZeroLines(zeroLines, '盘点', this.noLinesMessage)
  }
}
