import { DateHelper } from '@/common/date-helper'
import { countFormat } from '@/common/number-format'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  SAVE,
  type VoucherSaveBody,
} from '@/common/voucher'
import { AcceptanceEdit, AcceptancePopup, createSenderRow } from '@/documents/editor/acceptance-edit'
import { type Check, requireField } from '@/documents/editor/checks'
import { attachmentsRow, costsRow, createEmployeeRow } from '@/documents/editor/header-rows'
import {
  formatSourceNumbers,
  parseSourceDocuments,
  stringifySourceDocuments,
} from '@/documents/editor/source-documents'
import { showAcceptanceOrReviewResult } from '@/documents/editor/step-after-approval'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { createBaseUnitQuantityField } from '@/documents/goods/base-units'
import { createQuantityField } from '@/documents/goods/line-popup'
import { ask } from '@/platform/dialogs'
import { getAmountOfLoadedLine, toBaseUnits } from '@/rules/amounts'
import { getLocationKindSuffix } from '@/rules/locations'

/** Editor in which a store accepts a delivery from its distribution centre. */
export default class Acceptance extends AcceptanceEdit {
  override readonly linesButtonLabel = '下一步： 录入单据明细'
  override readonly titleList = ['商品信息/验收数量', '', '配送数量'] as const
  override readonly saveAndApproveLabels = ['保存', '验收'] as const
  override readonly approvalPermission = 'check'
  protected override readonly progressTexts = { [SAVE]: '加载中', [APPROVE]: '验收中...' }

  readonly headerRows = [
    createSenderRow('要货申请单', 'applyVouchers', {
      must: false,
      getValue: ({ form }) => formatSourceNumbers(parseSourceDocuments(form.applyVouchers)),
    }),
    createSenderRow('配送中心', 'centreName'),
    createSenderRow('配送仓库', 'centreWarehouseName'),
    createSenderRow('要货门店', 'merchantName'),
    createSenderRow('要货仓库', 'warehouseName', {
      getSuffix: ({ form }) => getLocationKindSuffix(form.locationManage),
    }),
    createEmployeeRow(),
    costsRow,
    attachmentsRow,
  ]
  readonly headerChecks: readonly Check[] = [
    requireField('centreId', '请选择配送中心'),
    requireField('merchantId', '请选择要货门店'),
    requireField('warehouseId', '请选择要货仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks = []

  protected override initFormTable() {
    if (this.hasAcceptedQuantities) return
    this.tableData = this.tableData.map(line => ({
      ...line,
      confirmCount: line.count,
      confirmAmount: getAmountOfLoadedLine(line),
    }))
  }

  // ---- saving and completing the acceptance ----

  protected override getExtraHeaderFields() {
    const { state, orderTime, applyVouchers } = this.form
    return {
      state,
      orderTime: new DateHelper(orderTime).format('YYYY-MM-DD 00:00:00'),
      // removes all other fields of the requests: `stringifySourceDocuments` only keeps their ids and numbers
      applyVouchers: stringifySourceDocuments(parseSourceDocuments(applyVouchers)),
    }
  }
  protected override async mulitiAudit(body: VoucherSaveBody, action: DocumentAction) {
    const isConfirmed = await ask(action === APPROVE ? '是否确认验收？' : '是否确认保存？')
    if (isConfirmed) await this.sendForm(action, body)
  }
  /** Treats every successful response as a confirmed save. The usual check needs the document's id, which the server may leave out here. */
  protected override isSaveConfirmedByServer() {
    return true
  }
  /**
   * Doesn't reload the delivery after a save. If the store has accepted 0 of every product, `initFormTable` could mistake these zeros for
   * missing values and replace them with the sent quantities.
   */
  protected override async finishSaveOrApproval(reply: SaveReply, action: DocumentAction) {
    showAcceptanceOrReviewResult(this, reply, action, '验收成功')
    return true
  }

  // ---- lines ----

  override getColumnTexts({ count, confirmCount }: GoodsLine) {
    return { left: countFormat(confirmCount), right: countFormat(count) }
  }
  override getExtraColumnTexts({ count, confirmCount, ratio }: GoodsLine) {
    const formatBaseUnits = (value: unknown) => `（${countFormat(toBaseUnits(value, ratio))}）`
    return [{ left: formatBaseUnits(confirmCount), middle: formatBaseUnits(count) }]
  }
  override getUnitText() {
    return ''
  }
  override readonly totalLabels = ['数量合计'] as const

  control(operation: LineOperation) {
    return new AcceptedQuantityPopup(this, operation)
  }
}

/** The popup in which the store enters how much of a line has arrived. It has no prices, because only the centre can set them. */
class AcceptedQuantityPopup extends AcceptancePopup<Acceptance> {
  readonly title = '设定验收数量'

  getNumberFields() {
    const { count, confirmCount, ratio } = this.goodMsg
    return [
      createQuantityField('要货数量', 'count', { isEditable: false }),
      createQuantityField('验收数量', 'confirmCount'),
      createBaseUnitQuantityField('要货数量（小单位）', 'totalCount', { count, ratio }),
      createBaseUnitQuantityField('验收数量（小单位）', 'totalCheckCount', { count: confirmCount, ratio }),
    ]
  }

  /** Clears the quantity in base units, because the server calculated it from the old accepted quantity. */
  protected override recalculateFields() {
    this.goodMsg.totalCheckCount = undefined
  }
}
