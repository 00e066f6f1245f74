import { DateHelper } from '@/common/date-helper'
import { countFormat } from '@/common/number-format'
import type { Action, GoodsLine, LineOperation, VoucherSaveBody } from '@/common/voucher'
import { AcceptanceEdit, AcceptedPopup, given } from '@/documents/editor/acceptance-edit'
import type { Check } from '@/documents/editor/document-edit'
import { takeStep } from '@/documents/editor/further-step'
import { attachments, costs, handler } from '@/documents/editor/header-rows'
import { sourceNumbers, sourcesIn, sourcesText } from '@/documents/editor/source-documents'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { quantity } from '@/documents/goods/line-popup'
import { inSmallUnits } from '@/documents/goods/small-units'
import { ask } from '@/platform/dialogs'
import { smallUnits, toldAmount } from '@/rules/amounts'
import { locationMark } from '@/rules/locations'

/** Editor in which a store accepts a delivery from its distribution centre. */
export default class Acceptance extends AcceptanceEdit {
  override readonly nextLabel = '下一步： 录入单据明细'
  override readonly titleList = ['商品信息/验收数量', '', '配送数量'] as const
  override readonly buttons = ['保存', '验收'] as const
  override readonly approves = 'check'
  protected override readonly sending = { NOAUDIT: '加载中', AUDIT: '验收中...' }

  readonly headerRows = [
    given('要货申请单', 'applyVouchers', {
      must: false,
      value: ({ form }) => sourceNumbers(sourcesIn(form.applyVouchers)),
    }),
    given('配送中心', 'centreName'),
    given('配送仓库', 'centreWarehouseName'),
    given('要货门店', 'merchantName'),
    given('要货仓库', 'warehouseName', { mark: ({ form }) => locationMark(form.locationManage) }),
    handler(),
    costs,
    attachments,
  ]
  readonly nextChecks: readonly Check[] = [
    ['centreId', '请选择配送中心'],
    ['merchantId', '请选择要货门店'],
    ['warehouseId', '请选择要货仓库'],
    ['purchaseId', '请选择经手人'],
  ]
  readonly saveChecks = []

  protected override initFormTable() {
    if (this.isCounted) return
    this.tableData = this.tableData.map(line => ({
      ...line,
      confirmCount: line.count,
      confirmAmount: toldAmount(line),
    }))
  }

  // ---- saving and completing the acceptance ----

  protected override extras() {
    const { state, orderTime, applyVouchers } = this.form
    return {
      state,
      orderTime: new DateHelper(orderTime).format('YYYY-MM-DD 00:00:00'),
      applyVouchers: sourcesText(sourcesIn(applyVouchers)),
    }
  }
  protected override async mulitiAudit(body: VoucherSaveBody, action: Action) {
    if (await ask(action === 'AUDIT' ? '是否确认验收？' : '是否确认保存？')) await this.sendForm(action, body)
  }
  /** Accepts every successful response to a save, because these responses don't contain the delivery. */
  protected override isNamed() {
    return true
  }
  /** Doesn't load the delivery again after a save: a load would replace accepted quantities of 0 by the quantities that were sent. */
  protected override async accepted(reply: SaveReply, action: Action) {
    return takeStep(this, reply, action, '验收成功')
  }

  // ---- lines ----

  override get noteLines() {
    return super.noteLines + 1
  }
  override lineFigures({ count, confirmCount }: GoodsLine) {
    return [countFormat(confirmCount), '', countFormat(count)] as const
  }
  override moreFigures({ count, confirmCount, ratio }: GoodsLine) {
    const pieces = (value: unknown) => `（${countFormat(smallUnits(value, ratio))}）`
    return [[pieces(confirmCount), pieces(count), ''] as const]
  }
  override lineUnit() {
    return ''
  }
  override readonly totalLabels = ['数量合计'] as const

  control(operation: LineOperation) {
    return new AcceptedLine(this, operation)
  }
}

/** The line popup. The store enters how much has arrived, but only the centre decides on the prices. */
class AcceptedLine extends AcceptedPopup<Acceptance> {
  readonly title = '设定验收数量'

  fields() {
    const { count, confirmCount, ratio } = this.goodMsg
    return [
      quantity('要货数量', 'count', { typed: false }),
      quantity('验收数量', 'confirmCount'),
      inSmallUnits('要货数量（小单位）', 'totalCount', { count, ratio }),
      inSmallUnits('验收数量（小单位）', 'totalCheckCount', { count: confirmCount, ratio }),
    ]
  }

  /** Removes the loaded quantity in small units, which belongs to the accepted quantity before the change. */
  protected override recompute() {
    this.goodMsg.totalCheckCount = undefined
  }
}
