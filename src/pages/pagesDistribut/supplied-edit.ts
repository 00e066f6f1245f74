import type { Parameters } from '@/common/http'
import { amountFormat, money, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { Agreement } from '@/documents/editor/agreement'
import { PurchaseLine } from '@/documents/editor/purchase-line'
import { SupplierDocumentEdit } from '@/documents/editor/supplier-edit'
import { amount, price } from '@/documents/goods/line-popup'
import { type CardRow, field, madeBy, supplier } from '@/lists/card-rows'
import { open } from '@/platform/dialogs'
import { DELIVERED, deliveredAmount, exactPrice, orderedTone, PAID } from '@/rules/amounts'
import { boughtAt, firstOf, priceBasis, priceByBasis } from '@/rules/price-basis'
import { SelectDocuments } from '@/select-model'
import { documentNo } from '@/select-model/search-fields'

/**
 * The editor of goods that a supplier brings to a store in the place of its centre, or gets back from there. It shows what
 * the centre asks for them; what the supplier does follows unseen.
 */
export abstract class SuppliedEdit extends SupplierDocumentEdit {
  readonly fetchHint = '请选择供应商和入库仓库后操作'
  override readonly numbers = ['totalCount', 'price', 'amount', 'deliveryAmount'] as const

  override readonly searchForm: Parameters = {
    type: 'SUPPLIER_DELIVERY',
    noState: 'DISABLED,STOPSALE,STOPBUY',
    hasDelivery: true,
    hasManageStock: true,
    returnStock: true,
    returnCentreSupplier: true,
    returnDelivery: true,
    bigType: '0',
  }
  protected override get fetched(): Parameters {
    const { type, noState, hasManageStock, returnStock } = this.searchForm
    return { type, noState, hasManageStock, returnStock, returnSupplier: true }
  }

  /** Whether the lines were taken from another document. */
  abstract get sourced(): boolean
  /** It may say nothing of what the centre asks. */
  override readonly agreement = new Agreement(line => {
    const deliveryPrice = exactPrice(line, DELIVERED)
    const { oldPrice } = line
    return this.sourced && { price: exactPrice(line), oldPrice, ...(toNumber(deliveryPrice) && { deliveryPrice }) }
  })

  /** Of goods that another document brought, more may be scanned without a question. */
  protected override async mayRepeat(goods: GoodsLine, scanned = false) {
    return (scanned && this.sourced) || super.mayRepeat(goods)
  }

  override lineTone(line: GoodsLine) {
    return this.sourced ? orderedTone(line) : ''
  }

  /** All of a supplier's goods come as they were looked up, whatever the basis. */
  protected override fetchedLine(goods: GoodsLine) {
    return { ...super.fetchedLine(goods), price: firstOf(goods.price, boughtAt(goods)), deliveryAmount: 0 }
  }

  /** No promotion of a store's touches what its centre's supplier asks. */
  priced(goods: GoodsLine) {
    const price = priceByBasis(goods, priceBasis(this.settingForm), 'stockCost', false)
    return { price, oldPrice: goods.price, oldprice: price, salePrice2: goods.salePrice }
  }

  override priceKind() {
    return 'DELIVERY_PRICE' as const
  }
  protected override readonly worth = deliveredAmount
  override lineFigures(line: GoodsLine) {
    return super.lineFigures({ ...line, price: line.deliveryPrice })
  }
}

/** The popup of such a line. Only its quantity is typed; both amounts follow it. */
export abstract class SuppliedLine extends PurchaseLine<SuppliedEdit> {
  override readonly smallUnit = 'totalCount'
  protected override get costs() {
    return [PAID, DELIVERED]
  }
  override readonly agrees = false

  protected readonly prices = [
    price('配送单价', 'deliveryPrice', { typed: false }),
    amount('金额小计', 'deliveryAmount'),
  ]
}

/** Lets the user choose one approved document of the header's supplier, store and warehouse. */
export const pickSupplied = (
  header: VoucherHeader,
  {
    store,
    rows = [],
    chosen,
    ...kind
  }: {
    voucherType: string
    /** The name under which the list searches for the store. */
    store: 'orgId' | 'merchantId'
    chosen: readonly { id: string; no: string }[]
    rows?: readonly CardRow[]
    wholeDays?: boolean
  },
) =>
  open(SelectDocuments, {
    ...kind,
    priceKind: 'DELIVERY_PRICE',
    none: '请选择订货单据',
    query: {
      state: 'AUDIT',
      supplierId: header.supplierId,
      warehouseId: header.warehouseId,
      [store]: header.merchantId,
    },
    // one that isn't listed any more brings what the header has from it
    chosen: chosen.map(one => ({ ...header, ...one })),
    fields: [documentNo('keyword')],
    rows: [
      ...rows,
      supplier,
      field('仓库', 'warehouseName'),
      { label: '单据数量', text: row => money(row.count) },
      { label: '单据金额', text: (row, kind) => amountFormat(row.deliveryAmount, kind) },
      madeBy,
    ],
  })
