import { sameId } from '@/common/ids'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, handler, oneOf, remark, text, untilNumbered } from '@/documents/editor/header-rows'
import { organisation, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import { withoutPlace } from '@/rules/locations'
import { StockInEdit, workedOut } from '../stock-edit'
import { StockInitLine } from './controlGood'

/** The sources of the opening stock: imported or counted. */
const kinds = [{ text: '系统导入' }, { text: '人工盘点' }]
const kind = oneOf('初始类型', kinds, { text: 'subReason', must: true })

/** The editor for the opening stock of a warehouse. */
export default class StockInit extends StockInEdit {
  override readonly searches = 'ordered'
  override readonly numbers = workedOut

  readonly headerRows = untilNumbered([
    organisation('初始机构', { clears: warehouseFields }),
    warehouse('初始仓库'),
    kind,
    handler(),
    text('责任人', 'subName'),
    remark,
    attachments,
  ])

  readonly nextChecks: readonly Check[] = [
    ['merchantId', '请选择初始机构'],
    ['warehouseId', '请选择初始仓库'],
    ['subReason', '请选择初始类型'],
    ['purchaseId', '请选择经手人'],
  ]
  readonly saveChecks = []

  protected override lookupScope() {
    return { 'page.size': 10, hasStock: true }
  }

  /** Moves a found product to the document's warehouse, because the lookup searches all warehouses. */
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    const { warehouseId, warehouseName } = this.form
    const isElsewhere = item.warehouseId && !sameId(item.warehouseId, warehouseId)
    return isElsewhere ? { ...withoutPlace(item), warehouseId, warehouseName } : item
  }

  override control(operation: LineOperation) {
    return new StockInitLine(this, operation)
  }
}
