import { loadContent, loadWithMask, type RequestData, successByFlag } from '@/common/http'
import { idToString, isIdSet, isSameId } from '@/common/ids'
import { amountFormat, HIDDEN_PRICE, money, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import type { DocumentRow, GoodsLine, LineOperation, VoucherHeader, WarehouseFields } from '@/common/voucher'
import { type DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  attachments,
  batchOut,
  createEmptyFields,
  type HeaderRow,
  handlerRow,
  text,
} from '@/documents/editor/header-rows'
import {
  centre,
  centreWarehouseFields,
  createStoreRole,
  organisation,
  warehouse,
  warehouseFields,
} from '@/documents/editor/place-rows'
import {
  checkLinesFound,
  findUsedSources,
  formatSourceNumbers,
  parseSources,
  sourceDocumentsRow,
  stringifySources,
} from '@/documents/editor/source-documents'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { assignLineStocks } from '@/documents/goods/warehouses'
import { askToContinue } from '@/forms/edit'
import { type CardRow, creatorRow, isAnswered, textRow } from '@/lists/card-rows'
import { open } from '@/platform/dialogs'
import { parseJson } from '@/platform/storage'
import { formatStock, getLoadedAmount } from '@/rules/amounts'
import { SelectDocuments } from '@/select-model'
import { centreField, documentNumberField, storeField, warehouseField } from '@/select-model/search-fields'

type Page = DocumentEditMixin

/** Describes the kind of store request that a delivery or a return answers. */
interface RequestKind {
  /** The label of the header row, for example "要货单". */
  label: string
  voucherType: string
  /** What the store requests: "要货" (a delivery) or "退货" (a return). */
  word: string
  /** Further lines on a request's card in the picker. */
  rows?: readonly CardRow[]
  /** Loads the header fields of a request's warehouse, if the header needs more than its id and name. */
  place?: (request: DocumentRow) => Promise<WarehouseFields | undefined>
  /**
   * Further header fields to copy from a request that another list has passed on. The app doesn't use them, but saves them for the server.
   */
  brings?: readonly (keyof VoucherHeader)[]
  /** Returns the fields to set in a line that comes from the requests. The flag tells whether another list has passed the requests on. */
  line: (line: GoodsLine, handed: boolean) => Partial<GoodsLine>
}

/**
 * Returns how colleagues are already handling a request: it is being picked, or it was combined with others. Empty if neither is the case.
 */
function describeHandling({ hasPickVoucher, summaryVoucherId }: Partial<DocumentRow>): string {
  if (isIdSet(hasPickVoucher)) return '已安排分拣'
  return isIdSet(summaryVoucherId) ? '已汇总' : ''
}

/** Base class of the editors for deliveries from a distribution centre to a store, and for returns. Both answer requests of the store. */
export abstract class DeliveryEdit extends DocumentEditMixin {
  abstract readonly requests: RequestKind
  override readonly titleList = ['商品信息/配送数量', '配送单价', '金额小计'] as const
  override readonly viewLabel = '单据明细'
  override readonly numericFields = ['price', 'amount'] as const
  protected override readonly noLinesMessage = '请添加单据明细！'
  override readonly sourceFields = ['applyVouchers'] as const
  readonly saveChecks = []
  override readonly searchForm: RequestData = {
    returnStock: true,
    hasManageStock: true,
    hasDelivery: true,
    returnDelivery: true,
  }

  private get deliveryScope(): RequestData {
    const { centreWarehouseId, warehouseId, centreId, merchantId } = this.form
    return { centreWarehouseId, warehouseId, centreId, orgId: merchantId, merchantId }
  }
  protected override getLookupScope() {
    return { 'page.size': 10, ...this.deliveryScope }
  }
  override getPickerScope() {
    return this.deliveryScope
  }
  override readonly pickerType = ''
  override getPickerProps() {
    return { goodsType: 'distribut' }
  }
  protected override controlGoodBefore({ item }: LineOperation) {
    return assignLineStocks(item)
  }

  /** The request that another list has passed on to this editor, if there is one. */
  private readonly request = parseJson<DocumentRow>(this.screen.query.data)
  override readonly initialSourceId = this.request?.id
  override get sourceIds() {
    return parseSources(this.form.applyVouchers).map(({ id }) => id)
  }
  /**
   * Until the document has a number, its draft is listed under the numbers of its requests, which tell it from others for the same store.
   */
  override get draftName() {
    const requests = parseSources(this.form.applyVouchers)
    return super.draftName || requests.map(({ no }) => no).join('、')
  }
  /** Loads the document. A new one gets its content from the request that another list has passed on. */
  override async init(event?: EditorEvent): Promise<boolean> {
    const loaded = await super.init(event)
    const { selectId, form, hasDraftToRestore, request } = this
    if (loaded && !selectId && !form.applyVouchers && !hasDraftToRestore && request?.centreId && request.merchantId) {
      const change = await loadWithMask('加载中', () => loadRequestsChange(this, [request], this.requests, true))
      if (change) await this.apply(change)
    }
    return loaded
  }

  /** The lines of the requests, with the ids of these requests. The document's own lines may have been changed or deleted since. */
  private loadedRequests: { by: string; lines: readonly GoodsLine[] } = { by: '', lines: [] }
  private async findRequestedLine({ goodsItemId }: GoodsLine): Promise<GoodsLine | undefined> {
    const requests = parseSources(this.form.applyVouchers)
    const by = requests.map(({ id }) => id).join()
    if (by !== this.loadedRequests.by) {
      const lines = await loadWithMask('加载中', () => loadSummedLines(this.form, requests))
      if (lines) this.loadedRequests = { by, lines }
    }
    return this.loadedRequests.lines.find(line => isSameId(line.goodsItemId, goodsItemId))
  }
  /** Opens the line popup. If the user deletes a requested product and adds it again, the new line gets the requested quantity back. */
  override async toControl(operation: LineOperation): Promise<void> {
    const { item, index } = operation
    const asked = index < 0 && !this.isReport(item) ? await this.findRequestedLine(item) : undefined
    if (this.left) return
    await super.toControl(asked ? { ...operation, item: { ...item, ...this.requests.line(asked, false) } } : operation)
  }

  /** Whether the user would lose changes if the lines were loaded from the requests again. */
  get wouldLoseChanges(): boolean {
    return !unchangedLists.has(this.tableData)
  }

  override getLineTone(line: GoodsLine) {
    return this.form.applyVouchers && toNumber(line.count) === 0 ? 'missing' : ''
  }

  /** How colleagues were already handling each request when the user chose it here. The user knows that, so a save doesn't ask about it. */
  readonly handlingWhenChosen = new Map<string, string>()
  /**
   * Before the first save, checks whether a request has been answered or taken up since the user chose it, by a colleague or by an earlier
   * save whose response was lost. If so, asks whether to continue, because the products could be delivered twice.
   */
  protected override async maySaveAgain() {
    if (this.selectId) return super.maySaveAgain()
    const { label, voucherType } = this.requests
    const gone = await findUsedSources(parseSources(this.form.applyVouchers), voucherType, (request, { id }) => {
      const taken = describeHandling(request)
      return isAnswered(request) ? `已有${this.title}` : taken !== this.handlingWhenChosen.get(idToString(id)) && taken
    })
    if (this.left || !gone) return false
    return gone.length > 0 ? askToContinue(label + gone.join('、')) : super.maySaveAgain()
  }

  protected override findSaveError(line: GoodsLine) {
    if (!this.hasZeroQuantity(line)) return super.findSaveError(line)
    return `请检查单据第${this.tableData.indexOf(line) + 1}行，直配数量不能为0！`
  }
}

/**
 * The lists of lines that the user hasn't changed since they were loaded from requests. Every change creates a new list, which isn't in
 * this set.
 */
const unchangedLists = new WeakSet<readonly GoodsLine[]>()
function markAsUnchanged(lines: readonly GoodsLine[]) {
  unchangedLists.add(lines)
  return lines
}

/**
 * Returns what the chosen requests change in the document: centre, store and warehouse come from the first one, the lines from all of them.
 * The server adds up the quantities.
 */
async function loadRequestsChange(
  page: Page,
  requests: readonly [DocumentRow, ...DocumentRow[]],
  { place, brings = [], line }: RequestKind,
  handed = false,
): Promise<DocumentChange | undefined> {
  const { centreId, centreName, merchantId, merchantName, warehouseId, warehouseName } = requests[0]
  const parties = { centreId, centreName, merchantId, merchantName, warehouseId, warehouseName }
  // another centre can't use the chosen warehouse
  const kept = !page.form.centreId || isSameId(page.form.centreId, centreId)
  const lines = await loadSummedLines(
    { ...page.form, ...parties, ...(!kept && createEmptyFields(...centreWarehouseFields)) },
    requests,
  )
  const kind = lines && place ? await place(requests[0]) : {}
  if (!lines || !kind) return undefined
  return {
    header: {
      ...(!kept && createEmptyFields(...centreWarehouseFields)),
      ...parties,
      ...kind,
      ...(handed && Object.fromEntries(brings.map(field => [field, requests[0][field]]))),
      applyVouchers: stringifySources(requests),
    },
    lines: markAsUnchanged(lines.map(one => ({ ...one, ...line(one, handed) }))),
  }
}

/**
 * Loads the lines of these requests, with one line per product. Stores enter no amounts in requests, so the amount is calculated from the
 * price.
 */
async function loadSummedLines(
  { centreId, merchantId, centreWarehouseId, warehouseId }: VoucherHeader,
  requests: readonly { id: string }[],
) {
  const lines = await loadContent<GoodsLine[]>(
    'voucher/branchApplyVouchers/getSummaryGoodsByRequireIds',
    { centreId, merchantId, centreWarehouseId, warehouseId, voucherIds: requests.map(({ id }) => id).join(',') },
    successByFlag,
  )
  return lines?.map(line => ({ ...line, amount: getLoadedAmount(line) }))
}

export const requestRow = (requests: RequestKind): HeaderRow =>
  sourceDocumentsRow({
    label: requests.label,
    field: 'applyVouchers',
    must: true,
    getSources: ({ applyVouchers }) => parseSources(applyVouchers),
    async chooseSources(page) {
      const picked = await pickRequests(page.form, requests)
      if (page instanceof DeliveryEdit)
        for (const row of picked ?? []) page.handlingWhenChosen.set(idToString(row.id), describeHandling(row))
      return picked
    },
    loadFromSources: (chosen, page) => loadRequestsChange(page, chosen, requests),
  })

function pickRequests(form: VoucherHeader, { voucherType, word, rows = [] }: RequestKind) {
  const {
    centreId = '',
    centreName = '',
    merchantId = '',
    merchantName = '',
    warehouseId = '',
    warehouseName = '',
  } = form
  const parties = { centreId, centreName, merchantId, merchantName, warehouseId, warehouseName }
  return open(SelectDocuments, {
    voucherType,
    priceKind: 'DELIVERY_PRICE',
    query: { hasNoDelivery: true },
    noDates: true,
    fields: [
      documentNumberField('keyword'),
      { ...centreField, isEnabled: () => !centreId },
      { ...storeField(`${word}机构`), folded: false, isEnabled: values => Boolean(values.centreId) && !merchantId },
      warehouseField(`${word}仓库`, { isEnabled: () => !warehouseId }),
    ],
    values: { centreId, centreName, orgId: merchantId, orgName: merchantName, warehouseId, warehouseName },
    rows: [
      textRow('配送中心', 'centreName'),
      textRow(`${word}机构`, 'merchantName'),
      textRow(`${word}仓库`, 'warehouseName'),
      { label: '单据', text: (row, kind) => `${money(row.count)}（${amountFormat(row.amount, kind)}）` },
      ...rows,
      creatorRow,
    ],
    chosen: parseSources(form.applyVouchers).map(request => ({ ...parties, ...request })),
    // a request that another delivery has taken isn't listed any more, so the user couldn't untick it
    complete: true,
    many: true,
    most: 5,
    none: `请选择${word}单据`,
    alike: ['centreId', 'merchantId', 'warehouseId'],
    notAlike: `请选择相同配送中心、机构、仓库的${word}单据`,
  })
}

/** Creates the first rows of the header, up to the handler. */
export function createPartyRows(word: string, requests: HeaderRow, storeWarehouse: HeaderRow) {
  const reset = (what: string) => `切换${what}后会重新初始化单据，是否确认切换？`
  return [
    requests,
    organisation('配送中心', {
      role: centre,
      dependentFields: [...centreWarehouseFields, 'merchantId', 'merchantName', ...warehouseFields],
      ask: reset('配送中心'),
    }),
    centreWarehouse,
    batchOut,
    organisation(`${word}门店`, {
      role: createStoreRole('配送门店'),
      dependentFields: warehouseFields,
      ask: reset(`${word}门店`),
    }),
    storeWarehouse,
    handlerRow({ type: 'DELIVERY' }),
  ]
}

export const deliveryInfoRows = [text('送货信息', 'deliverer'), text('配送费', 'freightAmountYuan'), attachments]

/**
 * The row for the centre's warehouse. If the user changes it, the lines are loaded again, because they show the stock in that warehouse.
 */
const plainWarehouseRow = warehouse('配送仓库', {
  owner: 'centreId',
  fields: centreWarehouseFields,
  clearsLines: 'never',
})
const centreWarehouse: HeaderRow = {
  ...plainWarehouseRow,
  async openPicker(page) {
    const change = await plainWarehouseRow.openPicker?.(page)
    const requests = parseSources(page.form.applyVouchers)
    if (!change || requests.length === 0 || !(page instanceof DeliveryEdit)) return change
    const lines = await loadWithMask('加载中', () => loadSummedLines({ ...page.form, ...change.header }, requests))
    if (!lines || (page.tableData.length > 0 && !checkLinesFound(lines, formatSourceNumbers(requests))))
      return undefined
    const handed = page.tableData.some(line => toNumber(line.applyCount) > 0)
    return {
      ...change,
      ask: page.wouldLoseChanges && '切换仓库会重新获取获取,并清除已选择库位,是否确认切换？',
      danger: true,
      lines: markAsUnchanged(lines.map(one => ({ ...one, ...page.requests.line(one, handed) }))),
    }
  },
}

/** Base class of the line popups for deliveries and returns. */
export abstract class DeliveryLinePopup<Page extends DeliveryEdit = DeliveryEdit> extends PricedPopup<Page> {
  readonly title = '设定配送数量'
  override readonly canClearToZero = false
  override readonly canCalculatePrice = false

  /** The word in the labels: "配送" (delivery) or "退货" (return). */
  abstract readonly word: string

  override start() {
    const { deliveryPrice, price } = this.goodMsg
    if (this.isNew) this.setInitialPrice(toNumber(deliveryPrice) ? deliveryPrice : price)
  }

  getNumberFields() {
    const { deliveryOrderUpdatePrice, deliveryOrderUpdateAmount } = this.page.settingForm
    return [
      quantity(`${this.word}数量`),
      price(`${this.word}单价`, 'price', { typed: Boolean(deliveryOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(deliveryOrderUpdateAmount) }),
    ]
  }

  protected get centreStock() {
    const show = (count: unknown) => formatStock(count, this.goodMsg.ratio)
    return amount('配送中心库存数量', 'stockCount', { kind: null, show })
  }

  override getChoiceFields() {
    // from the price and the markup, the user could calculate what the centre has paid
    const hidden = this.isPriceHidden || isPriceHidden('PURCHASE_PRICE') || isPriceHidden('COST_PRICE')
    const rate = hidden ? HIDDEN_PRICE : `${toNumber(this.goodMsg.markupRate)}%`
    return [{ label: '加价率', text: rate }, ...super.getChoiceFields()]
  }
}
