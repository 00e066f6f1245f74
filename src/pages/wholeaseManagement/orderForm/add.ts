import { roundHalfUp } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { date, handlerRow, remark, text } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { calculateEditedAmount } from '@/rules/amounts'
import {
  type CustomerPlan,
  calculateDiscount,
  getPlanPrices,
  isFreeProduct,
  type PlanReply,
  toOrderFormPlan,
} from '../plan-prices'
import { ASK_ORGANISATION, customerRow, plan, WholesaleEdit } from '../wholesale-edit'
import { WholesaleLine } from '../wholesale-line'

declare module '@/common/voucher' {
  interface VoucherHeader {
    customerLinker?: string
    /** In an order form, the id and number of the sale that is linked to it. */
    originId?: string
    originNo?: string
  }
  interface GoodsLine {
    goodsName?: string
  }
}

const VALID_DAYS = 7

/**
 * The editor of an order form, which is a wholesale customer's order. Nothing leaves the warehouse yet, so the lines have no batches or
 * locations.
 */
export default class WholesaleOrder extends WholesaleEdit {
  override readonly quantityWord = '订货'
  override readonly expiryField = 'validTime'
  override readonly titleList = ['商品信息/数量/赠送数量', '单价', '小计金额'] as const
  override readonly sourceFields = ['originId', 'originNo'] as const
  override readonly searchForm = { searchBar: true, noState: 'DISABLED,STOPSALE', returnStock: true }

  readonly headerRows = [
    organisation('批发机构', { ask: ASK_ORGANISATION }),
    warehouse('出货仓库', { clearsLines: 'never', showsLocationKind: false }),
    // no filter by state: customers whose account is frozen can still order
    customerRow({}),
    handlerRow({ ownStaffOnly: true }),
    plan,
    date('有效日期', 'validTime'),
    text('联系人', 'customerLinker'),
    remark,
  ]

  protected override initFormTable() {
    if (!this.selectId) this.form.validTime = new DateHelper().add(VALID_DAYS, 'days').format()
  }
  protected override getExtraFields() {
    return { ...super.getExtraFields(), type: 'REFUND' }
  }
  protected override getLinesToSend() {
    return this.tableData.map(line => ({ ...line, goodsName: line.name }))
  }
  override readonly hasLocations = false

  override createPlan(reply: PlanReply) {
    return toOrderFormPlan(super.createPlan(reply))
  }

  /**
   * Prefers the price that the server returned with the product to the one from the price plan. The request contained the customer's id, so
   * this is the customer's own price.
   */
  protected override controlGoodBefore(operation: LineOperation) {
    const { price } = operation.item
    const cataloguePrice = toNumber(price) !== 0 && { price, referPrice: price, discount: 100 }
    return { ...super.controlGoodBefore(operation), ...cataloguePrice, count: 0, amount: 0 }
  }

  /** Returns the lines with the new customer's prices. If the customer's price plan has no price for a product, its line stays the same. */
  override getLinesForCustomer(plan: CustomerPlan): readonly GoodsLine[] {
    return this.tableData.map(line => {
      const newPrices = getPlanPrices(plan, line, plan.type === 'LADDER' ? line.count : undefined)
      if (toNumber(newPrices.referPrice) === 0) return line
      const { price } = isFreeProduct(line) ? line : newPrices
      const priced = { ...line, ...newPrices, price }
      return {
        ...priced,
        discount: calculateDiscount(price, newPrices.referPrice),
        amount: roundHalfUp(calculateEditedAmount(priced, line), 2),
      }
    })
  }

  protected override getReceiptTexts() {
    const { originNo, validTime } = this.form
    return {
      warehouse: '出货仓库',
      source: `批发销售单:${originNo ?? ''}`,
      additionalLine: `有效日期:${validTime ?? ''}`,
    }
  }

  override control(operation: LineOperation) {
    return new OrderedLine(this, operation)
  }
}

class OrderedLine extends WholesaleLine {
  override readonly hasDeductionRate = false
}
