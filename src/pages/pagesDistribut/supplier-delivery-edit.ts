import type { RequestData } from '@/common/http'
import { formatAmount, money, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { AgreedPrices } from '@/documents/editor/agreement'
import { PurchaseLinePopup } from '@/documents/editor/purchase-line'
import type { SourceRef } from '@/documents/editor/source-documents'
import { SupplierDocumentEdit } from '@/documents/editor/supplier-edit'
import { createAmountField, createPriceField } from '@/documents/goods/line-popup'
import { createTextCardRow, creatorRow, type DocumentCardRow, supplierRow } from '@/lists/card-rows'
import { openDialog } from '@/platform/dialogs'
import {
  compareWithOrderedQuantity,
  DELIVERY_AMOUNT_FIELDS,
  getDeliveryAmount,
  getExactPrice,
  LINE_AMOUNT_FIELDS,
} from '@/rules/amounts'
import { getFirstNonZeroPrice, getInitialPrice, getPurchasePrice, getPurchasePriceBasis } from '@/rules/price-basis'
import { SelectDocuments } from '@/select-model'
import { createDocumentNumberField } from '@/select-model/search-fields'

/**
 * Base class of the editors for direct deliveries from a supplier to a store, and for their returns. A distribution centre orders the
 * products. Each line has two prices: what the centre charges the store, and what the supplier charges the centre. The second one isn't
 * shown.
 */
export abstract class SupplierDeliveryEdit extends SupplierDocumentEdit {
  readonly missingFieldsMessage = '请选择供应商和入库仓库后操作'
  override readonly numericFields = ['totalCount', 'price', 'amount', 'deliveryAmount'] as const

  override readonly searchForm: RequestData = {
    type: 'SUPPLIER_DELIVERY',
    noState: 'DISABLED,STOPSALE,STOPBUY',
    hasDelivery: true,
    hasManageStock: true,
    returnStock: true,
    returnCentreSupplier: true,
    returnDelivery: true,
    bigType: '0',
  }
  protected override get supplierProductFilters(): RequestData {
    const { type, noState, hasManageStock, returnStock } = this.searchForm
    return { type, noState, hasManageStock, returnStock, returnSupplier: true }
  }

  /** Whether the lines come from a source document, such as an order. */
  abstract get hasSourceDocument(): boolean
  /** The prices from the source document, which may not contain the centre's price. */
  override readonly agreedPrices = new AgreedPrices(line => {
    if (!this.hasSourceDocument) return undefined

    const prices: Partial<GoodsLine> = { price: getExactPrice(line), oldPrice: line.oldPrice }
    const deliveryPrice = getExactPrice(line, DELIVERY_AMOUNT_FIELDS)
    if (toNumber(deliveryPrice)) prices.deliveryPrice = deliveryPrice
    return prices
  })

  /**
   * Returns whether to add a product. Usually asks the user if the product already has a line. Doesn't ask after a scan if the lines come
   * from a source document.
   */
  protected override async confirmAddingProductAgain(goods: GoodsLine, { isScanned = false } = {}) {
    if (isScanned && this.hasSourceDocument) return true
    return super.confirmAddingProductAgain(goods)
  }

  override getLineColourClass(line: GoodsLine) {
    return this.hasSourceDocument ? compareWithOrderedQuantity(line) : ''
  }

  /** Creates the line for a product when the user adds all of the supplier's products at once. */
  protected override createLineForFetchedProduct(goods: GoodsLine) {
    return {
      ...super.createLineForFetchedProduct(goods),
      // unlike in other new lines, the settings don't decide which price is used
      price: getFirstNonZeroPrice(goods.price, getPurchasePrice(goods)),
      // the line has no quantity yet
      deliveryAmount: 0,
    }
  }

  /** Returns the initial prices of a new line. Ignores the store's promotions, because they don't change what the supplier charges. */
  getInitialPrices(goods: GoodsLine) {
    const price = getInitialPrice(goods, getPurchasePriceBasis(this.settingForm), {
      stockCostSource: 'stockCost',
      ignoresPromotions: true,
    })
    return { price, oldPrice: goods.price, oldprice: price, salePrice2: goods.salePrice }
  }

  override priceKind() {
    return 'DELIVERY_PRICE' as const
  }
  protected override readonly getLineAmount = getDeliveryAmount
  override getColumnTexts(line: GoodsLine) {
    return super.getColumnTexts({ ...line, price: line.deliveryPrice })
  }
}

/** Base class of the line popups. The user only enters the quantity. The amounts for both prices are calculated from it. */
export abstract class SupplierDeliveryPopup extends PurchaseLinePopup<SupplierDeliveryEdit> {
  override readonly baseUnitField = 'totalCount'
  protected override get quantityPriceAmountFields() {
    return [LINE_AMOUNT_FIELDS, DELIVERY_AMOUNT_FIELDS]
  }
  override readonly hasCalculatePriceButton = false

  protected readonly priceFields = [
    createPriceField('配送单价', 'deliveryPrice', { isEditable: false }),
    createAmountField('金额小计', 'deliveryAmount'),
  ]
}

interface SupplierDocumentPickerOptions {
  voucherType: string
  /** The name of the search parameter for the store. */
  storeParameter: 'orgId' | 'merchantId'
  /** The documents that the user has already chosen. */
  chosen: readonly SourceRef[]
  /** Additional lines on each document's card. */
  extraCardRows?: readonly DocumentCardRow[]
  needsTimes?: boolean
}

const commonCardRows: readonly DocumentCardRow[] = [
  supplierRow,
  createTextCardRow('仓库', 'warehouseName'),
  { label: '单据数量', text: row => money(row.count) },
  { label: '单据金额', text: (row, kind) => formatAmount(row.deliveryAmount, kind) },
  creatorRow,
]

/** Lets the user choose an approved document for the supplier, store and warehouse in the header. */
export const chooseSupplierDocument = (
  header: VoucherHeader,
  { storeParameter, chosen, extraCardRows = [], ...pickerProps }: SupplierDocumentPickerOptions,
) =>
  openDialog(SelectDocuments, {
    ...pickerProps,
    priceKind: 'DELIVERY_PRICE',
    emptyMessage: '请选择订货单据',
    query: {
      state: 'AUDIT',
      supplierId: header.supplierId,
      warehouseId: header.warehouseId,
      // this parameter has different names for receipts and orders
      [storeParameter]: header.merchantId,
    },
    // the picker may no longer list the chosen documents, so fill in their missing fields from the header
    chosen: chosen.map(source => ({ ...header, ...source })),
    fields: [createDocumentNumberField('keyword')],
    rows: [...extraCardRows, ...commonCardRows],
  })
