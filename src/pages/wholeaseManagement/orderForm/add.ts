import { roundHalfUp } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import {
  createDateHeaderRow,
  createEmployeeRow,
  createTextHeaderRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { calculateEditedAmount } from '@/rules/amounts'
import {
  adaptPricePlanForOrders,
  type CustomerPricePlan,
  calculateDiscountPercentage,
  calculatePlanPricesForLine,
  isFreeProduct,
  type PricePlanReply,
} from '../plan-prices'
import { createCustomerRow, ORGANISATION_CHANGE_QUESTION, pricePlanRow, WholesaleEdit } from '../wholesale-edit'
import { WholesaleLinePopup } from '../wholesale-line'

declare module '@/common/voucher' {
  interface VoucherHeader {
    customerLinker?: string
    /** In an order, the id and number of the sale that is linked to it. */
    originId?: string
    originNo?: string
  }
  interface GoodsLine {
    goodsName?: string
  }
}

const DEFAULT_VALID_DAYS = 7

/** The editor for the orders of wholesale customers. An order doesn't change the stock, so its lines have no batches or locations. */
export default class WholesaleOrder extends WholesaleEdit {
  override readonly quantityWord = '订货'
  override readonly expiryField = 'validTime'
  override readonly titleList = ['商品信息/数量/赠送数量', '单价', '小计金额'] as const
  override readonly sourceFields = ['originId', 'originNo'] as const
  override readonly searchForm = { searchBar: true, noState: 'DISABLED,STOPSALE', returnStock: true }

  readonly headerRows: readonly HeaderRow[] = [
    createOrganisationRow('批发机构', { question: ORGANISATION_CHANGE_QUESTION }),
    createWarehouseRow('出货仓库', { whenToDeleteLines: 'never', shouldShowLocationKind: false }),
    // no filter by state: customers whose account is frozen can still order
    createCustomerRow(this, {}),
    createEmployeeRow({ ownStaffOnly: true }),
    pricePlanRow,
    createDateHeaderRow('有效日期', 'validTime'),
    createTextHeaderRow('联系人', 'customerLinker'),
    remarkRow,
  ]

  protected override initFormTable() {
    if (!this.selectId) this.form.validTime = new DateHelper().add(DEFAULT_VALID_DAYS, 'days').format()
  }
  protected override getExtraHeaderFields() {
    return { ...super.getExtraHeaderFields(), type: 'REFUND' }
  }
  protected override getLinesToSend() {
    return this.tableData.map(line => ({ ...line, goodsName: line.name }))
  }
  override readonly hasLocations = false

  override createPricePlan(reply: PricePlanReply) {
    return adaptPricePlanForOrders(super.createPricePlan(reply))
  }

  /** Creates the line for a product. A price that the server returns with it is for this customer, so it replaces the price plan's. */
  protected override controlGoodBefore(operation: LineOperation) {
    const line = { ...super.controlGoodBefore(operation), count: 0, amount: 0 }
    const { price } = operation.item
    if (toNumber(price) === 0) return line
    return { ...line, price, referPrice: price, discount: 100 }
  }

  /** Returns the lines with the new customer's prices. */
  override getLinesAfterCustomerChange(plan: CustomerPricePlan): readonly GoodsLine[] {
    return this.tableData.map(line => applyPricePlan(plan, line))
  }

  protected override getTextsForPrintedReceipt() {
    const { originNo, validTime } = this.form
    return {
      warehouse: '出货仓库',
      source: `批发销售单:${originNo ?? ''}`,
      additionalLine: `有效日期:${validTime ?? ''}`,
    }
  }

  override control(operation: LineOperation) {
    return new OrderLinePopup(this, operation)
  }
}

/** Returns the line with the price plan's prices. If the plan has none for the product, the line stays the same. */
function applyPricePlan(plan: CustomerPricePlan, line: GoodsLine): GoodsLine {
  const planPrices = calculatePlanPricesForLine(plan, line)
  const hasPlanPrice = toNumber(planPrices.referPrice) !== 0
  if (!hasPlanPrice) return line

  // free products are free for every customer
  const price = isFreeProduct(line) ? line.price : planPrices.price
  const discount = calculateDiscountPercentage(price, planPrices.referPrice)
  const newLine = { ...line, ...planPrices, price, discount }
  // if the price is still the same, this returns the old amount, which the user may have typed
  const amount = roundHalfUp(calculateEditedAmount(newLine, line), 2)
  return { ...newLine, amount }
}

class OrderLinePopup extends WholesaleLinePopup {
  override readonly hasDeductionRate = false
}
