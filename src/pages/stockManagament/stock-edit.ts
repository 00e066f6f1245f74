import type { LineOperation } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { Batches } from '@/documents/goods/batches'
import type { PricedPopup } from '@/documents/goods/priced-popup'
import { StockInPopup, StockOutPopup } from './stock-line'
import { stockHeaderChecks } from './stock-rows'

const columnHeadings = ['商品/数量/赠送', '单价', '小计金额'] as const
/** The line fields that the server expects as numbers in most stock documents. */
export const stockNumericFields = ['price', 'amount', 'adjustCount', 'totalCount', 'stockCount'] as const

/** Base class of the editors for products that enter a warehouse without a purchase. */
export abstract class StockInEdit extends DocumentEditMixin {
  override readonly titleList = columnHeadings
  override readonly showsProductionDate = true
  /** The label of the quantity in the line popup. */
  readonly countLabel: string = '数量'

  override readonly pickerDocumentType = ''

  control(operation: LineOperation): PricedPopup {
    return new StockInPopup(this, operation)
  }
}

/** Base class of the editors for products that leave a warehouse without a sale. */
export abstract class StockOutEdit extends DocumentEditMixin {
  override readonly titleList = columnHeadings
  override readonly numericFields = stockNumericFields
  readonly headerChecks = stockHeaderChecks
  readonly countLabel: string = '数量'
  abstract override readonly batches: Batches

  override readonly pickerDocumentType = ''

  control(operation: LineOperation): PricedPopup {
    return new StockOutPopup(this, operation)
  }
}
