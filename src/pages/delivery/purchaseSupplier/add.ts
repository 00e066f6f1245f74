import { toNumber, whole } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import {
  attachments,
  date,
  type HeaderRow,
  handler,
  handlerFields,
  lastDay,
  priceSetting,
  remark,
  supplier,
} from '@/documents/editor/header-rows'
import { centre, organisation, type Party, storeOf, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import { goodsToBuy, orderChecks } from '@/documents/editor/purchase-edit'
import { PurchaseLine } from '@/documents/editor/purchase-line'
import { SupplierDocumentEdit } from '@/documents/editor/supplier-edit'
import type { Happening } from '@/documents/editor/voucher-protocol'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { amountOf, costOf, DELIVERED, ifKnown, inCents, isMissing, priceFor, stockInUnits } from '@/rules/amounts'
import { namedPrice, priceBasis, priceBasisText, priceByBasis } from '@/rules/price-basis'

declare module '@/common/voucher' {
  interface GoodsLine {
    /** The price basis from which the line's price was taken, as a number from `priceBasisNumbers`. */
    priceType?: number
  }
}

/** The organisation that the centre orders for: a store, or another organisation that the centre supplies. */
const served: Party = { ...storeOf('订货机构'), offered: ({ centreId }) => ({ superiorOrg: 2, centreId }) }

/** Returns the amount that the centre will charge for a line. Empty if the product has no delivery price. */
function delivered(line: GoodsLine, came: GoodsLine = {}): Partial<GoodsLine> {
  if (isMissing(line.deliveryPrice)) return {}
  return { deliveryAmount: inCents(costOf(line, came, DELIVERED)) }
}

/** The server's numbers for the price bases. */
const priceNumbers: Record<string, number> = { NEW_PURCHASE_PRICE: 1, STOCK_COST: 2, GOODS_FUTURE_PRICE: 0 }

/**
 * Returns the line with the price of another price basis, rounded to cents. Prices below 1 yuan keep four decimals, because cents would be
 * too coarse. If nobody has entered a price, the line stays as it is.
 */
function repriced(line: GoodsLine, basis: string): GoodsLine {
  const known = toNumber(namedPrice(line, basis, 'eachSmallUnit'))
  if (!known) return line
  const price = priceFor(known, 1, known < 1 ? 4 : 2)
  const worth = toNumber(line.count) ? { amount: amountOf(line.count, price), ...delivered(line) } : {}
  return { ...line, price, priceType: priceNumbers[basis], ...worth }
}

const basisRow = priceSetting('订货单价')
/** The header row for the price basis. Choosing another one changes the prices of all lines, after a question. */
const pricedBy: HeaderRow = {
  ...basisRow,
  async pick(page) {
    const change = await basisRow.pick?.(page)
    const basis = change?.settings?.supPriceSetting
    if (!basis) return undefined
    const lines = page.tableData.map(line => repriced(line, basis))
    const ask = `切换后是否改变已选择商品的订货单价为${priceBasisText(basis)}?`
    return { ...change, ask, ...(lines.length > 0 && { lines }) }
  },
}

/**
 * The editor of orders that a distribution centre places, and that the supplier delivers directly to the organisation that needs the
 * products.
 */
export default class SupplierOrder extends SupplierDocumentEdit {
  override readonly titleList = ['商品信息/数量', '单价', '金额小计'] as const
  override readonly nextLabel = '下一步： 录入单据明细'
  override readonly zeroTitle = '订货'
  override readonly endsOn = 'validityTime'
  readonly fetchHint = '请选择供应商和订货仓库后操作'
  override readonly numbers = ['count', 'amount', 'deliveryAmount'] as const
  override readonly sourceFields = ['orderId', 'orderNo', 'orderName'] as const
  override readonly searchForm = { ...goodsToBuy, type: 'SUPPLIER_DELIVERY' }

  readonly headerRows = [
    organisation('配送中心', { party: centre, free: true }),
    organisation('订货机构', {
      party: served,
      clears: [...warehouseFields, ...handlerFields, 'supplierId', 'supplierName', 'supplierNo'],
    }),
    warehouse('订货仓库', {
      fields: ['warehouseId', 'warehouseName'],
      clearsLines: 'never',
      marked: false,
      tellsStock: true,
    }),
    supplier({
      basis: 'purchasePrice',
      pays: 'never',
      expires: true,
      types: '',
    }),
    handler(),
    pricedBy,
    date('订货日期'),
    date('有效日期', 'validityTime'),
    remark,
    attachments,
  ]

  readonly nextChecks = orderChecks.next
  readonly saveChecks = orderChecks.save

  protected override initFormTable() {
    if (!this.selectId) this.form.validityTime = lastDay()
  }

  /** After a failed approval, the order has to be saved again before the next attempt. */
  override happened(happening: Happening) {
    super.happened(happening === 'auditFailed' ? 'flawed' : happening)
  }

  protected override lookupScope() {
    return { ...super.lookupScope(), 'page.size': 8 }
  }
  override pickerOptions() {
    return { stockValue: 'stockCount' }
  }
  /** Accepts all products without a question, even if they don't belong to the supplier's range. */
  protected override async checkGoods() {
    return true
  }
  protected override get fetched() {
    return this.searchForm
  }
  protected override fetchedLine(goods: GoodsLine) {
    return { ...super.fetchedLine(goods), ...this.priced(goods) }
  }

  priced(goods: GoodsLine) {
    const price = priceByBasis(goods, priceBasis(this.settingForm), 'eachSmallUnit')
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  override readonly hasLocations = false
  override readonly totalLabels = ['数量合计', '金额合计'] as const

  control(operation: LineOperation) {
    return new SupplierOrderLine(this, operation)
  }
}

class SupplierOrderLine extends PurchaseLine<SupplierOrder> {
  readonly title = '设定订货商品'
  override readonly emptyIsNone = false

  fields() {
    return [
      quantity('订货数量'),
      price('订货单价', 'price', { typed: Boolean(this.page.settingForm.purchaseOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: true }),
    ]
  }
  override choices() {
    const { stockCount, ratio } = this.goodMsg
    return [
      { label: '库存数量', text: stockInUnits(stockCount, ratio) },
      { label: '库存数量(小单位)', text: ifKnown(stockCount, whole) },
    ]
  }

  /** Also updates the amount that the centre will charge, and converts the price to a number: `applyPriceBasis` sets it as a text. */
  override settle() {
    super.settle()
    const { goodMsg: line, came } = this
    Object.assign(line, { price: toNumber(line.price), ...delivered(line, came) })
  }
}
