import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { OutgoingEditMixin } from '@/documents/editor/outgoing-edit'
import { stockChecks } from './stock-rows'

/** The heads over the goods of a stock document. */
const stockHeads = ['商品/数量/赠送', '单价', '小计金额'] as const

/** The editor of goods that come into a warehouse without having been bought. */
export abstract class StockInEditMixin extends DocumentEditMixin {
  override readonly titleList = stockHeads
  override readonly showsDate = true
}

/** The editor of goods that leave a warehouse without being sold. */
export abstract class StockOutEditMixin extends OutgoingEditMixin {
  override readonly titleList = stockHeads
  readonly nextChecks = stockChecks
}
