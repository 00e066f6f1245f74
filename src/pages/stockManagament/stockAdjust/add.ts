import { add, multiply } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import { $http, type ResponseEnvelope } from '@/common/http'
import { isSameId } from '@/common/ids'
import { money, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import {
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  SAVE,
  type TaskProgress,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  attachmentsRow,
  createDateHeaderRow,
  createEmployeeRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { createStockField } from '@/documents/goods/base-units'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { ask, openDialog } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { exceedsStock } from '@/rules/amounts'
import { removeLocationAndBatch } from '@/rules/locations'
import { chooseOption, enabledRecordsOnly, type Option, SelectWarehouse } from '@/select-model'

/** A type of adjustment. The server defines these types. A save sends all fields of the chosen type back unchanged. */
interface AdjustType extends Option {
  type?: string
  orderType?: unknown
  storeType?: unknown
}

interface AdjustReply {
  storeOutInOrder?: Record<string, unknown>
  storeOrderTypes?: AdjustType[]
  detailList?: AdjustLine[] | null
  orderPrefix?: string
  changeData?: Record<string, unknown>
  taskId?: string
}

/** A line in this feature's requests and responses, where price and amount have other names. */
type AdjustLine = GoodsLine & { priceYuan?: GoodsLine['price']; amountYuan?: GoodsLine['amount'] }

const convertFromServerLine = ({ priceYuan, amountYuan, ...line }: AdjustLine): GoodsLine => ({
  ...line,
  price: priceYuan,
  amount: amountYuan,
})
const convertToServerLine = ({ price, amount, ...line }: GoodsLine): AdjustLine => ({
  ...line,
  priceYuan: price,
  amountYuan: amount,
})

/** Converts a loaded document to the format of the other document types. */
function convertLoadedContent(content: AdjustReply): VoucherLoadReply {
  const { storeOutInOrder: header = {}, storeOrderTypes } = content
  const adjustType = storeOrderTypes?.find(({ type }) => type === header.type)
  const orderTime = header.orderTime && new DateHelper(String(header.orderTime)).format()
  return {
    voucher: { ...header, typeName: adjustType?.text, orderTime },
    details: content.detailList?.map(convertFromServerLine),
    optionData: { storeOrderTypes },
    orderPrefix: content.orderPrefix,
    // products that have changed in the catalogue
    exceptionDetails: content.changeData,
    taskId: content.taskId,
  }
}

/** The adjustment types that reduce the stock. Their quantities can't exceed the stock. */
const STOCK_REDUCING_TYPES = ['YICHUOUT', 'LINGYONGOUT', 'MINUSSTORE', 'GIFTOUT']

/** The editor for stock adjustments. Every save and approval sends the whole document, and the server processes it in a background task. */
export default class StockAdjustment extends DocumentEditMixin {
  override readonly httpPrefix = 'stocks/storeAdjustOrders'
  override readonly headerTitle = '库存调整单列表'
  override readonly readOnlyLinesButtonLabel = '单据明细'
  override readonly goodsUrl = 'goods/getOutGoodss'
  override readonly titleList = ['商品信息/数量', '单价', '小计金额'] as const
  override readonly searchForm = {}

  readonly headerRows: readonly HeaderRow[] = [
    {
      label: '调整仓库',
      field: 'warehouseName',
      must: true,
      async openPicker({ form, tableData }) {
        // disabled warehouses are listed, but can't be chosen
        const row = await openDialog(SelectWarehouse, { merchantId: form.merchantId, ...enabledRecordsOnly })
        if (!row) return undefined

        const header = { warehouseId: row.id, warehouseName: row.name }
        const isSameWarehouse = isSameId(row.id, form.warehouseId)
        if (isSameWarehouse) return { header }
        // the locations and stock of the old warehouse don't apply to the new one
        const lines = tableData.map(line => ({ ...removeLocationAndBatch(line), sysStockCount: undefined }))
        return { header, lines }
      },
    },
    {
      label: '调整类型',
      field: 'typeName',
      must: true,
      openPicker: async () => {
        const options = { title: '调整类型', valueList: this.adjustmentTypes, chosen: this.form.typeName }
        const chosen: AdjustType | undefined = await chooseOption(options)
        if (!chosen) return undefined

        const { type, text: typeName, orderType, storeType } = chosen
        return { header: { type, typeName, orderType, storeType } }
      },
    },
    createEmployeeRow(),
    createDateHeaderRow('调整日期'),
    remarkRow,
    attachmentsRow,
  ]
  readonly headerChecks: readonly Check[] = [
    requireField('warehouseId', '请选择调整仓库'),
    requireField('type', '请选择调整类型'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks = []

  private get adjustmentTypes(): readonly AdjustType[] {
    return (this.options.storeOrderTypes as AdjustType[] | undefined) ?? []
  }
  override hasPermissionFor(action: string): boolean {
    return hasPermission(action, 'mobile:stocks:stockAdjust:')
  }

  // ---- requests and responses ----

  /** Loads the document, and converts the response to the format of the other document types. */
  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    // despite its name, `create` also returns existing documents
    const { content, ...reply } = await $http.get<AdjustReply>(`${this.httpPrefix}/create`, { id: this.selectId })
    return content ? { ...reply, content: convertLoadedContent(content) } : reply
  }

  /** Saves the document, or approves it after asking the user. */
  protected override async mulitiAudit(body: VoucherSaveBody, action: DocumentAction): Promise<void> {
    if (action === SAVE) {
      await this.saveDocument(body)
      return
    }

    const isConfirmed = await ask('审核后单据不可编辑,确定继续吗?')
    if (isConfirmed) await this.sendForm(action, body)
  }

  protected override async sendSaveOrApprovalRequest(
    action: DocumentAction,
    { voucher, details }: VoucherSaveBody,
  ): Promise<SaveReply> {
    const body = { ...voucher, detailList: details.map(convertToServerLine), state: action }
    const { content, ...reply } = await $http.postJSON<string>(`${this.httpPrefix}/create`, body)
    return { ...reply, content: { asyncTaskId: content } }
  }

  protected override auditClose(
    progress: TaskProgress | undefined,
    action: DocumentAction,
    isOwnTask?: boolean,
  ): Promise<boolean> {
    const convertedProgress = progress && { ...progress, details: progress.details?.map(convertFromServerLine) }
    return super.auditClose(convertedProgress, action, isOwnTask)
  }

  // ---- products and lines ----

  override readonly hasLocations = false
  protected override getProductLookupQuery(code: string) {
    const { supplierId: orderSupplierId, warehouseId } = this.form
    return { keyword: code, orderSupplierId, warehouseId }
  }
  override readonly pickerDocumentType = ''
  override getProductPickerFilters() {
    return { ...super.getProductPickerFilters(), selfGoods: 1, hasDelivery: 0, showType: 1 }
  }
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    return { ...item, price: undefined, amount: undefined, sysStockCount: item.stockCount }
  }
  control(operation: LineOperation) {
    return new AdjustPopup(this, operation)
  }

  private exceedsStockLimit({ count, ratio, sysStockCount }: GoodsLine): boolean {
    const reducesStock = STOCK_REDUCING_TYPES.includes(this.form.type ?? '')
    return reducesStock && exceedsStock(count, ratio, sysStockCount)
  }
  override getLineColourClass(line: GoodsLine) {
    return this.exceedsStockLimit(line) ? 'missing' : ''
  }
  protected override findSaveError({ name, count }: GoodsLine) {
    return toNumber(count) <= 0 ? `商品[${name}],调整数量不能小于0` : undefined
  }
  protected override async confirmSaveOrApproval({ details }: VoucherSaveBody): Promise<boolean> {
    const wrongIndex = details.findIndex(line => this.exceedsStockLimit(line))
    if (wrongIndex < 0) return true

    toastFailure(`请检查单据第${wrongIndex + 1}个商品,调整数量不能大于库存数量!`, 3000)
    return false
  }

  override readonly totalLabels = ['数量合计', '金额合计'] as const
}

class AdjustPopup extends PricedPopup {
  readonly title = '设定调整商品'
  override readonly canClearToZero = false
  override readonly shouldCalculateMissingCount = true
  override readonly decimals = 2

  override setInitialValues(): void {
    this.goodMsg.giftCount ||= 0
    this.goodMsg.oldCount = this.goodMsg.count
    this.setInitialPrice(this.goodMsg.purchasePrice)
  }
  getNumberFields() {
    return [
      createStockField('库存数量', 'sysStockCount', this.goodMsg),
      createQuantityField('调整数量'),
      createPriceField('调整单价'),
      createAmountField('金额小计', 'amount', { isEditable: true }),
    ]
  }
  override getLineTexts() {
    const { purchaseCount } = this.goodMsg
    return toNumber(purchaseCount) ? [{ label: '订货数量', text: money(purchaseCount) }] : []
  }

  override correctInconsistentValues(): void {
    super.correctInconsistentValues()
    const { count, giftCount, ratio } = this.goodMsg
    this.goodMsg.stockCount = multiply(add(count, giftCount), toNumber(ratio) || 1)
  }
}
