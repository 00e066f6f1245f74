import { DateHelper } from '@/common/date-helper'
import { countFormat } from '@/common/number-format'
import type { Action, GoodsLine, LineOperation, VoucherSaveBody } from '@/common/voucher'
import { AcceptanceEdit, AcceptancePopup, senderRow } from '@/documents/editor/acceptance-edit'
import type { Check } from '@/documents/editor/document-edit'
import { handleStepResult } from '@/documents/editor/further-step'
import { attachments, costs, handlerRow } from '@/documents/editor/header-rows'
import { formatSourceNumbers, parseSources, stringifySources } from '@/documents/editor/source-documents'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { quantity } from '@/documents/goods/line-popup'
import { createSmallUnitField } from '@/documents/goods/small-units'
import { ask } from '@/platform/dialogs'
import { getLoadedAmount, toSmallUnits } from '@/rules/amounts'
import { getLocationMark } from '@/rules/locations'

/** Editor in which a store accepts a delivery from its distribution centre. */
export default class Acceptance extends AcceptanceEdit {
  override readonly nextLabel = '下一步： 录入单据明细'
  override readonly titleList = ['商品信息/验收数量', '', '配送数量'] as const
  override readonly buttonLabels = ['保存', '验收'] as const
  override readonly approvalPermission = 'check'
  protected override readonly progressTexts = { NOAUDIT: '加载中', AUDIT: '验收中...' }

  readonly headerRows = [
    senderRow('要货申请单', 'applyVouchers', {
      must: false,
      value: ({ form }) => formatSourceNumbers(parseSources(form.applyVouchers)),
    }),
    senderRow('配送中心', 'centreName'),
    senderRow('配送仓库', 'centreWarehouseName'),
    senderRow('要货门店', 'merchantName'),
    senderRow('要货仓库', 'warehouseName', { mark: ({ form }) => getLocationMark(form.locationManage) }),
    handlerRow(),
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
    if (this.hasAcceptedCounts) return
    this.tableData = this.tableData.map(line => ({
      ...line,
      confirmCount: line.count,
      confirmAmount: getLoadedAmount(line),
    }))
  }

  // ---- saving and completing the acceptance ----

  protected override getExtraFields() {
    const { state, orderTime, applyVouchers } = this.form
    return {
      state,
      orderTime: new DateHelper(orderTime).format('YYYY-MM-DD 00:00:00'),
      applyVouchers: stringifySources(parseSources(applyVouchers)),
    }
  }
  protected override async mulitiAudit(body: VoucherSaveBody, action: Action) {
    if (await ask(action === 'AUDIT' ? '是否确认验收？' : '是否确认保存？')) await this.sendForm(action, body)
  }
  /** Every successful response confirms the save, because such a response doesn't have to contain the delivery's id. */
  protected override confirmsSave() {
    return true
  }
  /**
   * Doesn't load the delivery again after a save. If nothing has arrived, `initFormTable` could take the accepted quantities of 0 for
   * missing ones, and replace them by the quantities that were sent.
   */
  protected override async handleSuccess(reply: SaveReply, action: Action) {
    return handleStepResult(this, reply, action, '验收成功')
  }

  // ---- lines ----

  override get noteRowCount() {
    return super.noteRowCount + 1
  }
  override getLineValues({ count, confirmCount }: GoodsLine) {
    return [countFormat(confirmCount), '', countFormat(count)] as const
  }
  override getExtraLineValues({ count, confirmCount, ratio }: GoodsLine) {
    const formatSmallUnits = (value: unknown) => `（${countFormat(toSmallUnits(value, ratio))}）`
    return [[formatSmallUnits(confirmCount), formatSmallUnits(count), ''] as const]
  }
  override getUnitText() {
    return ''
  }
  override readonly totalLabels = ['数量合计'] as const

  control(operation: LineOperation) {
    return new AcceptedQuantityPopup(this, operation)
  }
}

/** The popup in which the store enters how much of a line has arrived. It has no prices, because only the centre decides on them. */
class AcceptedQuantityPopup extends AcceptancePopup<Acceptance> {
  readonly title = '设定验收数量'

  getNumberFields() {
    const { count, confirmCount, ratio } = this.goodMsg
    return [
      quantity('要货数量', 'count', { typed: false }),
      quantity('验收数量', 'confirmCount'),
      createSmallUnitField('要货数量（小单位）', 'totalCount', { count, ratio }),
      createSmallUnitField('验收数量（小单位）', 'totalCheckCount', { count: confirmCount, ratio }),
    ]
  }

  /** Removes the loaded quantity in small units, because it belongs to the accepted quantity before the change. */
  protected override recompute() {
    this.goodMsg.totalCheckCount = undefined
  }
}
