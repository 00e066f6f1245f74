import type { LineOperation } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { Batches } from '@/documents/goods/batches'
import type { PricedPopup } from '@/documents/goods/priced-popup'
import { StockInLine, StockOutLine } from './stock-line'
import { stockChecks } from './stock-rows'

/** The heads over the goods of a stock document. */
const stockHeads = ['商品/数量/赠送', '单价', '小计金额'] as const
/** The figures that are worked out for its lines. */
export const workedOut = ['price', 'amount', 'adjustCount', 'totalCount', 'stockCount'] as const

/** The editor of goods that come into a warehouse without having been bought. */
export abstract class StockInEdit extends DocumentEditMixin {
  override readonly titleList = stockHeads
  override readonly showsDate = true
  /** What the popup calls a line's quantity. */
  readonly countLabel: string = '数量'

  override readonly pickerType = ''

  control(operation: LineOperation): PricedPopup {
    return new StockInLine(this, operation)
  }
}

/** The editor of goods that leave a warehouse without being sold. */
export abstract class StockOutEdit extends DocumentEditMixin {
  override readonly titleList = stockHeads
  override readonly numbers = workedOut
  readonly nextChecks = stockChecks
  readonly countLabel: string = '数量'
  abstract override readonly batches: Batches

  override readonly pickerType = ''

  control(operation: LineOperation): PricedPopup {
    return new StockOutLine(this, operation)
  }
}
