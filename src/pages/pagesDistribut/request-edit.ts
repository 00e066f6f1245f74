import { DateHelper } from '@/common/date-helper'
import { $http, catchNoResponseError, getContent, loadWithSpinner, type RequestData } from '@/common/http'
import { isSameId } from '@/common/ids'
import { countFormat, toNumber } from '@/common/number-format'
import type { DocumentAction, GoodsLine, VoucherHeader } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { type DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  createDateHeaderRow,
  createEmployeeRow,
  createReadOnlyRow,
  type HeaderRow,
} from '@/documents/editor/header-rows'
import {
  centreRole,
  createOrganisationRow,
  createStoreRoleInDocument,
  createWarehouseRow,
  type OrganisationRole,
  warehouseFields,
} from '@/documents/editor/organisation-rows'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { createBaseUnitQuantityField } from '@/documents/goods/base-units'
import { createQuantityField, LinePopup } from '@/documents/goods/line-popup'
import { parseSettings } from '@/forms/reply-fields'
import { parseJson } from '@/platform/storage'
import { formatStock, toBaseUnits } from '@/rules/amounts'

/** What a distribution centre's delivery scheme says about a store. */
interface DeliveryScheme {
  centreId?: string
  merchantId?: string
  /** Whether the store can exceed the quantity limit. Undefined until a response has said so. */
  canExceedLimit?: boolean
}

/** Whether the store can exceed the limit. Empty if the request has failed, or if the centre has no delivery scheme. */
type SchemeAnswer = Pick<DeliveryScheme, 'canExceedLimit'>

/** Base class of the editors in which a store asks its distribution centre to deliver products or to take them back. */
export abstract class RequestEdit extends DocumentEditMixin {
  /** The word for what the store requests: "要货" (a delivery) or "退货" (a return). */
  abstract readonly requestWord: string
  /** Whether the store can exceed the quantity limit until the centre's delivery scheme is loaded. From then on, the scheme decides. */
  abstract readonly canExceedLimitByDefault: boolean
  /** Returns how much of a product the centre can deliver or take back, or undefined if there is no limit. */
  protected abstract getQuantityLimit(line: GoodsLine): number | undefined

  readonly saveChecks = []
  override readonly linesButtonLabel = '下一步： 录入单据明细'
  override readonly expiryField = 'validTime'
  override readonly searchForm = {
    hasDelivery: true,
    hasManageStock: true,
    returnDelivery: true,
    returnStock: true,
    bigType: '0',
  }

  override readonly pickerDocumentType = ''
  override getProductPickerProps() {
    return { goodsType: 'distribut' }
  }
  override readonly hasLocations = false

  /** Sends the state that came from the server instead of the usual "NOAUDIT", because only the server may change the document's state. */
  protected override getExtraHeaderFields(): Partial<VoucherHeader> {
    const { state, orderTime } = this.form
    return { state, orderTime: new DateHelper(orderTime).format('YYYY-MM-DD 00:00:00') }
  }

  // ---- the centre's delivery scheme ----

  private deliveryScheme: DeliveryScheme = {}
  /** The request that is loading `deliveryScheme`. Undefined if there is none, or if the user has cancelled it. */
  private schemeRequest: Promise<SchemeAnswer> | undefined

  /** Starts to load the scheme, which says whether the store can exceed the limit. `waitForDeliveryScheme` waits for the response. */
  private startLoadingDeliveryScheme(): void {
    this.forgetSchemeOfOtherCentreOrStore()
    this.schemeRequest = undefined
    const { centreId, merchantId } = this.form
    if (!centreId || !merchantId) return

    const request = fetchSchemeAnswer({ voucherType: this.voucherType, centreId, merchantId })
    this.schemeRequest = request
    void request.then(answer => {
      const isCancelledOrReplaced = this.schemeRequest !== request
      if (isCancelledOrReplaced) return

      this.schemeRequest = undefined
      // an empty answer changes nothing, so the earlier one still applies
      Object.assign(this.deliveryScheme, answer)
    })
  }
  /** Removes the scheme that was loaded for another centre or store. */
  private forgetSchemeOfOtherCentreOrStore(): void {
    const { form, deliveryScheme: scheme } = this
    const hasSameCentre = isSameId(form.centreId, scheme.centreId)
    const hasSameStore = isSameId(form.merchantId, scheme.merchantId)
    if (!hasSameCentre || !hasSameStore) this.deliveryScheme = { centreId: form.centreId, merchantId: form.merchantId }
  }

  /** Waits until the delivery scheme is loaded. Returns false if the user cancels the wait or closes the screen. */
  private async waitForDeliveryScheme(): Promise<boolean> {
    const request = this.schemeRequest
    if (!request) return true

    const answer = await loadWithSpinner('加载中', () => request)
    const isCancelled = !answer
    if (isCancelled) {
      this.ignoreSchemeResponse(request)
      return false
    }
    return !this.isScreenClosed
  }

  /** Makes the app ignore the response to a request. A newer request continues. */
  private ignoreSchemeResponse(request: Promise<SchemeAnswer>): void {
    if (this.schemeRequest === request) this.schemeRequest = undefined
  }

  override async init(event?: EditorEvent) {
    const loaded = await super.init(event)
    const isEditingSavedRequest = this.selectId && !this.readonly
    if (loaded && isEditingSavedRequest) this.startLoadingDeliveryScheme()
    return loaded
  }

  override restoreDraft(...draft: Parameters<DocumentEditMixin['restoreDraft']>) {
    super.restoreDraft(...draft)
    this.startLoadingDeliveryScheme()
  }

  override async apply(change: DocumentChange) {
    const applied = await super.apply(change)
    const hasChosenParty = change.header?.centreId || change.header?.merchantId
    if (applied && hasChosenParty) this.startLoadingDeliveryScheme()
    return applied
  }

  // ---- quantity limit ----

  /** Whether the quantity of a line is above the limit. The scheme may allow that. */
  private exceedsQuantityLimit(line: GoodsLine): boolean {
    const limit = this.getQuantityLimit(line)
    return limit !== undefined && toNumber(line.count) > limit
  }
  private isQuantityInvalid(line: GoodsLine): boolean {
    const canExceedLimit = this.deliveryScheme.canExceedLimit ?? this.canExceedLimitByDefault
    return !canExceedLimit && this.exceedsQuantityLimit(line)
  }

  protected override validateLine(line: GoodsLine) {
    return this.isQuantityInvalid(line) ? `${this.requestWord}数量不能大于可配送数量！` : super.validateLine(line)
  }
  protected override findSaveError(line: GoodsLine) {
    return this.isQuantityInvalid(line)
      ? `请检查单据，${this.requestWord}数量不能大于可配送数量！`
      : super.findSaveError(line)
  }
  override async confirmEdit(line: GoodsLine, index: number) {
    if (this.exceedsQuantityLimit(line) && !(await this.waitForDeliveryScheme())) return false
    return super.confirmEdit(line, index)
  }
  override async saveOrder(action: DocumentAction) {
    const isAnyAboveLimit = this.tableData.some(line => this.exceedsQuantityLimit(line))
    if (isAnyAboveLimit && !(await this.waitForDeliveryScheme())) return
    await super.saveOrder(action)
  }

  // ---- lines ----

  override getColumnTexts({ count, ratio }: GoodsLine) {
    return { left: countFormat(count), right: countFormat(toBaseUnits(count, ratio)) }
  }
  override readonly totalLabels = ['数量合计'] as const
}

/** Asks the server whether the centre's delivery scheme lets a store exceed the quantity limit. */
async function fetchSchemeAnswer(query: RequestData): Promise<SchemeAnswer> {
  const path = 'delivery/deliverySchemes/getMerchantCanRequire'
  const reply = await catchNoResponseError($http.get<{ scheme?: { settings?: string } }>(path, query))
  const settingsAsTexts = parseJson<Record<string, unknown>>(getContent(reply)?.scheme?.settings)
  if (!settingsAsTexts) return {}
  // converts texts such as "true"
  const settings = parseSettings(settingsAsTexts)
  // despite its name, this setting doesn't enforce the limit, but lifts it
  return { canExceedLimit: Boolean(settings.validStockCountSubmitRequireOrder) }
}

/**
 * Creates the header rows: centre, store, warehouse, expiry date and so on, with `extraRows` before the expiry date. While there are no
 * lines, the user can change the centre without having to confirm, and the store stays if `keepsStore` is true. In all other cases,
 * changing the centre clears the store.
 */
export function createStoreRequestHeaderRows(
  labelPrefix: string,
  extraRows: readonly HeaderRow[] = [],
  { keepsStore = false }: { keepsStore?: boolean } = {},
): HeaderRow[] {
  const fieldsToClear = ['merchantId', 'merchantName', ...warehouseFields] as const
  // if a store is already chosen, only offer the centres of this store, so that the store is still valid after the centre changes
  const centreOfStore: OrganisationRole = {
    ...centreRole,
    getPickerProps: form => ({ ...centreRole.getPickerProps(form), merchantId: form.merchantId }),
  }

  return [
    createOrganisationRow('配送中心', {
      role: centreOfStore,
      fieldsToClear,
      question: '切换配送中心将清空单据明细,您确定切换吗?',
      whenToAsk: 'ifLines',
      whenToClear: keepsStore ? 'ifLines' : 'always',
    }),
    createOrganisationRow(`${labelPrefix}门店`, {
      role: createStoreRoleInDocument('组织机构'),
      fieldsToClear: warehouseFields,
      question: '切换门店后会清空商品、仓库,确定切换吗?',
      whenToAsk: 'ifLines',
    }),
    createWarehouseRow(`${labelPrefix}仓库`, {
      whenToDeleteLines: 'never',
      shouldShowLocationKind: false,
      shouldResetStock: true,
    }),
    ...extraRows,
    createDateHeaderRow('有效期至', 'validTime', { must: true }),
    createReadOnlyRow('配送状态', 'state', {
      must: true,
      getValue: ({ form }) => {
        const hasStarted = form.deliveryState !== 'NO'
        return (hasStarted && form.deliveryStateText) || '待配送'
      },
      isShown: ({ form }) => form.state === 'AUDIT',
    }),
    createEmployeeRow(),
  ]
}

export const getStoreRequestHeaderChecks = (labelPrefix: string): readonly Check[] => [
  requireField('centreId', '请选择配送中心'),
  requireField('merchantId', `请选择${labelPrefix}门店`),
  requireField('warehouseId', `请选择${labelPrefix}仓库`),
  requireField('purchaseId', '请选择经手人'),
]

/** The popup in which the user enters the quantity of a line. It also shows the store's stock. */
export class RequestLinePopup extends LinePopup<RequestEdit> {
  readonly title = `设定${this.page.requestWord}数量`

  getNumberFields() {
    const { requestWord } = this.page
    return [
      createQuantityField(`${requestWord}数量`),
      createBaseUnitQuantityField(`${requestWord}数量（小单位）`, 'totalCount', this.goodMsg),
    ]
  }

  /** Removes the amount if the quantity has changed. The server calculates the new amount. */
  override correctInconsistentValues() {
    const { goodMsg: line, operation } = this
    if (toNumber(line.count) !== toNumber(operation.item.count)) line.amount = undefined
  }

  override getLineTexts() {
    const { stockCount, ratio } = this.goodMsg
    return [{ label: '库存数量', text: formatStock(stockCount, ratio) }]
  }
}
