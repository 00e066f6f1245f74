import { DateHelper, type DateValue } from '@/common/date-helper'
import { judgeBySuccessField, loadContentOrShowError, loadWithSpinner } from '@/common/http'
import { isSameId } from '@/common/ids'
import { countFormat, toNumber } from '@/common/number-format'
import { type EnumValue, type GoodsLine, getEnumKey, type LineOperation, type VoucherHeader } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { type DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  createDateHeaderRow,
  createEmployeeRow,
  createReadOnlyRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { getReplaceLinesQuestion } from '@/documents/editor/source-documents'
import { createQuantityField, LinePopup } from '@/documents/goods/line-popup'
import { toastFailure } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { compareWithOrderedQuantity, sum } from '@/rules/amounts'

/** A sale whose products the customer picks up later. */
interface Sale {
  order: { id: string; billNo: string; remark?: string; saleTime?: DateValue; voucherType?: EnumValue | string }
  /** The sold products. `count` is the quantity sold, `takeCount` is how much of it the customer can still pick up. */
  details: (GoodsLine & { takeCount?: GoodsLine['count'] })[]
}

/** The editor for the pick-up of sold products. The customer shows a code that identifies the sale. */
export default class SalePickUp extends DocumentEditMixin {
  override readonly titleList = ['商品', '销售数量', '提货数量'] as const
  override get isScanFieldHidden() {
    return true
  }
  override readonly changedProductsPolicy = 'ignore'

  /** The code that the user has typed or scanned. It is copied to `form.takeCode` once the server has returned the sale for this code. */
  private enteredCode: string | undefined
  private get currentPickUpCode(): string {
    return String(this.enteredCode ?? this.form.takeCode ?? '').trim()
  }

  private readonly pickUpCodeRow: HeaderRow = {
    label: '核销码',
    field: 'takeCode',
    must: true,
    type: 'ipt',
    getValue: () => this.enteredCode ?? this.form.takeCode,
    setValue: (_, text) => {
      this.enteredCode = String(text)
    },
    openPicker: async () => {
      const code = this.currentPickUpCode
      if (!code) return undefined
      return loadWithSpinner('加载中', () => this.loadChangeFromSale(code))
    },
    onEnter: () => this.lookUpSaleByCode(),
    buttons: [
      { icon: 'iconsousuo', label: '查询核销码', run: () => this.lookUpSaleByCode() },
      { icon: 'iconsaoma', label: '扫描核销码', run: () => this.scanPickUpCode() },
    ],
  }

  readonly headerRows = [
    createOrganisationRow('提货机构'),
    createWarehouseRow('提货仓库', { whenToDeleteLines: 'ifDynamicOrSourced', pickerFilters: { hasTake: true } }),
    this.pickUpCodeRow,
    createReadOnlyRow('销售单号', 'saleVoucherNo'),
    createReadOnlyRow('销售日期', 'saleTime'),
    createReadOnlyRow('商品数量', 'count'),
    createDateHeaderRow('核销日期'),
    createEmployeeRow({ label: '核销人' }),
    remarkRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择提货机构'),
    requireField('warehouseId', '请选择提货仓库'),
    // tests the typed code, because `form.takeCode` still has the previous one after the user has cleared the field
    { isValid: () => this.currentPickUpCode !== '', message: '请输入核销码', field: 'takeCode' },
    requireField('purchaseId', '请选择核销人'),
  ]
  readonly saveChecks = []

  // ---- looking up the sale ----

  /** Loads the sale for a code, and returns the change that replaces the header and lines. Another code starts a new document. */
  private async loadChangeFromSale(pickUpCode: string): Promise<DocumentChange | undefined> {
    const { merchantId, takeCode: previousCode, remark } = this.form
    const sale = await loadSale(merchantId, pickUpCode)
    if (!sale) return undefined

    const header = createHeaderFromSale(sale, pickUpCode)
    const isOtherSale = !isSameId(pickUpCode, previousCode)
    if (isOtherSale) {
      Object.assign(header, newDocumentFields)
      // a remark that was typed before the first code belongs to this sale
      const mustKeepRemark = !previousCode && Boolean(remark)
      header.remark = mustKeepRemark ? remark : sale.order.remark
    }

    const lines = sale.details.map(createPickUpLine)
    return { question: getReplaceLinesQuestion(this, '核销码'), losesData: true, header, lines }
  }

  private async scanPickUpCode(): Promise<void> {
    const code = await scanCode()
    if (code) await this.lookUpSaleByCode(code)
  }

  /** Looks up a pick-up code. If that fails or the user cancels, the document keeps its old code and lines. */
  private async lookUpSaleByCode(code = this.enteredCode): Promise<void> {
    this.enteredCode = code
    await this.selectDkRow(this.pickUpCodeRow)
    // from now on, the row shows the code of the document's sale again
    if (this.form.takeCode) this.enteredCode = undefined
  }

  /** Shows the lines. The pick-up code is looked up first if it is new or if the lines were removed. */
  override async goAdd(): Promise<void> {
    const code = this.currentPickUpCode
    const mustLookUpSale = !this.readonly && code !== '' && !this.hasLinesForCode(code)
    if (mustLookUpSale) {
      await this.lookUpSaleByCode()
      // if no sale was found, or the user has cancelled, there is nothing to show
      if (!this.hasLinesForCode(code)) return
    }

    super.goAdd()
  }
  private hasLinesForCode(pickUpCode: string): boolean {
    return isSameId(pickUpCode, this.form.takeCode) && this.tableData.length > 0
  }

  protected override getExtraHeaderFields() {
    return { platform: 'XCX' }
  }

  // ---- lines ----

  control(operation: LineOperation) {
    return new SalePickUpPopup(this, operation)
  }
  override canDeleteLine({ purchaseCount }: GoodsLine) {
    return !toNumber(purchaseCount) || Boolean(this.settingForm.storeInOrderPurchaseGoodsDelete)
  }
  override getLineColourClass(line: GoodsLine) {
    return this.form.orderId ? compareWithOrderedQuantity(line) : ''
  }
  override getColumnTexts({ saleCount, count }: GoodsLine) {
    return { middle: countFormat(saleCount), right: countFormat(count) }
  }
  override get totals() {
    return [
      { label: '销售数量', text: countFormat(sum(this.tableData, line => toNumber(line.saleCount))) },
      { label: '提货数量', text: countFormat(this.totalCount) },
    ]
  }
}

/** The header fields that turn the editor's content into a new document. */
const newDocumentFields: Partial<VoucherHeader> = { id: '', no: '', state: 'NOAUDIT' }

/** Returns the header fields that a pick-up document copies from its sale. */
const createHeaderFromSale = ({ order, details }: Sale, pickUpCode: string): Partial<VoucherHeader> => ({
  takeCode: pickUpCode,
  saleVoucherId: order.id,
  saleVoucherNo: order.billNo,
  orderNo: order.billNo,
  saleVoucherType: getEnumKey(order.voucherType),
  saleTime: order.saleTime ? new DateHelper(order.saleTime).format('YYYY-MM-DD HH:mm:ss') : '',
  count: details.length,
})

/** Returns the line for a sold product. Its initial quantity is what the customer can still pick up. */
const createPickUpLine = (soldProduct: Sale['details'][number]): GoodsLine => ({
  ...soldProduct,
  saleCount: soldProduct.count,
  count: soldProduct.takeCount,
  // this is the sold quantity in base units, so it doesn't match `takeCount`
  totalCount: undefined,
})

/** Loads the sale for a pick-up code. If there is none or it has no products, the user sees a message, and the result is undefined. */
async function loadSale(merchantId: string | undefined, pickUpCode: string): Promise<Sale | undefined> {
  const path = 'report/order/queryOrderByTakeCode'
  const query = { merchantId, takeCode: pickUpCode }
  const found = await loadContentOrShowError<Partial<Sale>>(path, query, { successRule: judgeBySuccessField })
  if (!found) return undefined

  const { order, details } = found
  if (order && details?.length) return { order, details }

  // for an unknown code, the list of products is empty, but not missing
  const isResponseIncomplete = !details
  toastFailure(isResponseIncomplete ? '查询失败' : `未查询到商品：${pickUpCode}`)
  return undefined
}

class SalePickUpPopup extends LinePopup {
  readonly title = '设定提货数量'

  getNumberFields() {
    return [createQuantityField('销售数量', 'saleCount', { isEditable: false }), createQuantityField('提货数量')]
  }

  protected override checkAndCorrectLineValues() {
    return toNumber(this.goodMsg.count) <= 0 ? '提货数量不能为0!' : undefined
  }
}
