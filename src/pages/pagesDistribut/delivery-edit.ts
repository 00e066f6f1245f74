import { bySuccess, type Parameters, read, reading } from '@/common/http'
import { idKey, isId, sameId } from '@/common/ids'
import { amountFormat, HIDDEN, money, toNumber } from '@/common/number-format'
import { hidesPrice } from '@/common/session'
import type { DocumentRow, GoodsLine, LineOperation, Place, VoucherHeader } from '@/common/voucher'
import { type Change, DocumentEditMixin } from '@/documents/editor/document-edit'
import { attachments, batchOut, emptied, type HeaderRow, handler, text } from '@/documents/editor/header-rows'
import {
  centre,
  centreWarehouseFields,
  organisation,
  storeOf,
  warehouse,
  warehouseFields,
} from '@/documents/editor/place-rows'
import { hasCome, sourceNumbers, sources, sourcesIn, sourcesText, usedUp } from '@/documents/editor/source-documents'
import type { Happening } from '@/documents/editor/voucher-protocol'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { withBothStocks } from '@/documents/goods/warehouses'
import { askToGoOn } from '@/forms/edit'
import { type CardRow, field, isAnswered, madeBy } from '@/lists/card-rows'
import { open } from '@/platform/dialogs'
import { parseJson } from '@/platform/storage'
import { stockInUnits, toldAmount } from '@/rules/amounts'
import { SelectDocuments } from '@/select-model'
import { centreField, documentNo, storeField, warehouseField } from '@/select-model/search-fields'

type Page = DocumentEditMixin

/** Describes the kind of store request that a delivery or a return answers. */
interface Requests {
  /** The label of the header row, for example "要货单". */
  label: string
  voucherType: string
  /** What the store requests: "要货" (a delivery) or "退货" (a return). */
  word: string
  /** Further lines on a request's card in the picker. */
  rows?: readonly CardRow[]
  /** Loads the header fields of a request's warehouse, if the header needs more than its id and name. */
  place?: (request: DocumentRow) => Promise<Place | undefined>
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
function takenBy({ hasPickVoucher, summaryVoucherId }: Partial<DocumentRow>): string {
  if (isId(hasPickVoucher)) return '已安排分拣'
  return isId(summaryVoucherId) ? '已汇总' : ''
}

/** Base class of the editors for deliveries from a distribution centre to a store, and for returns. Both answer requests of the store. */
export abstract class DeliveryEdit extends DocumentEditMixin {
  abstract readonly requests: Requests
  override readonly titleList = ['商品信息/配送数量', '配送单价', '金额小计'] as const
  override readonly viewLabel = '单据明细'
  override readonly numbers = ['price', 'amount'] as const
  protected override readonly noLines = '请添加单据明细！'
  override readonly sourceFields = ['applyVouchers'] as const
  readonly saveChecks = []
  override readonly searchForm: Parameters = {
    returnStock: true,
    hasManageStock: true,
    hasDelivery: true,
    returnDelivery: true,
  }

  private get between(): Parameters {
    const { centreWarehouseId, warehouseId, centreId, merchantId } = this.form
    return { centreWarehouseId, warehouseId, centreId, orgId: merchantId, merchantId }
  }
  protected override lookupScope() {
    return { 'page.size': 10, ...this.between }
  }
  override pickerScope() {
    return this.between
  }
  override readonly pickerType = ''
  override pickerOptions() {
    return { goodsType: 'distribut' }
  }
  protected override controlGoodBefore({ item }: LineOperation) {
    return withBothStocks(item)
  }

  /** The request that another list has passed on to this editor, if there is one. */
  private readonly request = parseJson<DocumentRow>(this.screen.query.data)
  override readonly handed = this.request?.id
  override get answers() {
    return sourcesIn(this.form.applyVouchers).map(({ id }) => id)
  }
  /**
   * Until the document has a number, its draft is listed under the numbers of its requests, which tell it from others for the same store.
   */
  override get known() {
    const requests = sourcesIn(this.form.applyVouchers)
    return super.known || requests.map(({ no }) => no).join('、')
  }
  /** Loads the document. A new one gets its content from the request that another list has passed on. */
  override async init(happening?: Happening): Promise<boolean> {
    const loaded = await super.init(happening)
    const { selectId, form, resumes, request } = this
    if (loaded && !selectId && !form.applyVouchers && !resumes && request?.centreId && request.merchantId) {
      const change = await reading('加载中', () => takeRequests(this, [request], this.requests, true))
      if (change) await this.apply(change)
    }
    return loaded
  }

  /** The lines of the requests, with the ids of these requests. The document's own lines may have been changed or deleted since. */
  private asked: { by: string; lines: readonly GoodsLine[] } = { by: '', lines: [] }
  private async askedOf({ goodsItemId }: GoodsLine): Promise<GoodsLine | undefined> {
    const requests = sourcesIn(this.form.applyVouchers)
    const by = requests.map(({ id }) => id).join()
    if (by !== this.asked.by) {
      const lines = await reading('加载中', () => summed(this.form, requests))
      if (lines) this.asked = { by, lines }
    }
    return this.asked.lines.find(line => sameId(line.goodsItemId, goodsItemId))
  }
  /** Opens the line popup. If the user deletes a requested product and adds it again, the new line gets the requested quantity back. */
  override async toControl(operation: LineOperation): Promise<void> {
    const { item, index } = operation
    const asked = index < 0 && !this.isReport(item) ? await this.askedOf(item) : undefined
    if (this.left) return
    await super.toControl(asked ? { ...operation, item: { ...item, ...this.requests.line(asked, false) } } : operation)
  }

  /** Whether the user would lose changes if the lines were loaded from the requests again. */
  get losesWork(): boolean {
    return !untouched.has(this.tableData)
  }

  override lineTone(line: GoodsLine) {
    return this.form.applyVouchers && toNumber(line.count) === 0 ? 'missing' : ''
  }

  /** How colleagues were already handling each request when the user chose it here. The user knows that, so a save doesn't ask about it. */
  readonly seen = new Map<string, string>()
  /**
   * Before the first save, checks whether a request has been answered or taken up since the user chose it, by a colleague or by an earlier
   * save whose response was lost. If so, asks whether to continue, because the products could be delivered twice.
   */
  protected override async mayGoAgain() {
    if (this.selectId) return super.mayGoAgain()
    const { label, voucherType } = this.requests
    const gone = await usedUp(sourcesIn(this.form.applyVouchers), voucherType, (request, { id }) => {
      const taken = takenBy(request)
      return isAnswered(request) ? `已有${this.title}` : taken !== this.seen.get(idKey(id)) && taken
    })
    if (this.left || !gone) return false
    return gone.length > 0 ? askToGoOn(label + gone.join('、')) : super.mayGoAgain()
  }

  protected override refuseSave(line: GoodsLine) {
    if (!this.isZero(line)) return super.refuseSave(line)
    return `请检查单据第${this.tableData.indexOf(line) + 1}行，直配数量不能为0！`
  }
}

/**
 * The lists of lines that the user hasn't changed since they were loaded from requests. Every change creates a new list, which isn't in
 * this set.
 */
const untouched = new WeakSet<readonly GoodsLine[]>()
function asRead(lines: readonly GoodsLine[]) {
  untouched.add(lines)
  return lines
}

/**
 * Returns what the chosen requests change in the document: centre, store and warehouse come from the first one, the lines from all of them.
 * The server adds up the quantities.
 */
async function takeRequests(
  page: Page,
  requests: readonly [DocumentRow, ...DocumentRow[]],
  { place, brings = [], line }: Requests,
  handed = false,
): Promise<Change | undefined> {
  const { centreId, centreName, merchantId, merchantName, warehouseId, warehouseName } = requests[0]
  const parties = { centreId, centreName, merchantId, merchantName, warehouseId, warehouseName }
  // another centre can't use the chosen warehouse
  const kept = !page.form.centreId || sameId(page.form.centreId, centreId)
  const lines = await summed({ ...page.form, ...parties, ...(!kept && emptied(...centreWarehouseFields)) }, requests)
  const kind = lines && place ? await place(requests[0]) : {}
  if (!lines || !kind) return undefined
  return {
    header: {
      ...(!kept && emptied(...centreWarehouseFields)),
      ...parties,
      ...kind,
      ...(handed && Object.fromEntries(brings.map(field => [field, requests[0][field]]))),
      applyVouchers: sourcesText(requests),
    },
    lines: asRead(lines.map(one => ({ ...one, ...line(one, handed) }))),
  }
}

/**
 * Loads the lines of these requests, with one line per product. Stores enter no amounts in requests, so the amount is calculated from the
 * price.
 */
async function summed(
  { centreId, merchantId, centreWarehouseId, warehouseId }: VoucherHeader,
  requests: readonly { id: string }[],
) {
  const lines = await read<GoodsLine[]>(
    'voucher/branchApplyVouchers/getSummaryGoodsByRequireIds',
    { centreId, merchantId, centreWarehouseId, warehouseId, voucherIds: requests.map(({ id }) => id).join(',') },
    bySuccess,
  )
  return lines?.map(line => ({ ...line, amount: toldAmount(line) }))
}

export const requestRow = (requests: Requests): HeaderRow =>
  sources({
    label: requests.label,
    field: 'applyVouchers',
    must: true,
    chosen: ({ applyVouchers }) => sourcesIn(applyVouchers),
    async choose(page) {
      const picked = await pickRequests(page.form, requests)
      if (page instanceof DeliveryEdit) for (const row of picked ?? []) page.seen.set(idKey(row.id), takenBy(row))
      return picked
    },
    take: (chosen, page) => takeRequests(page, chosen, requests),
  })

function pickRequests(form: VoucherHeader, { voucherType, word, rows = [] }: Requests) {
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
      documentNo('keyword'),
      { ...centreField, enabled: () => !centreId },
      { ...storeField(`${word}机构`), folded: false, enabled: values => Boolean(values.centreId) && !merchantId },
      warehouseField(`${word}仓库`, { enabled: () => !warehouseId }),
    ],
    values: { centreId, centreName, orgId: merchantId, orgName: merchantName, warehouseId, warehouseName },
    rows: [
      field('配送中心', 'centreName'),
      field(`${word}机构`, 'merchantName'),
      field(`${word}仓库`, 'warehouseName'),
      { label: '单据', text: (row, kind) => `${money(row.count)}（${amountFormat(row.amount, kind)}）` },
      ...rows,
      madeBy,
    ],
    chosen: sourcesIn(form.applyVouchers).map(request => ({ ...parties, ...request })),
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
export function parties(word: string, requests: HeaderRow, storeWarehouse: HeaderRow) {
  const reset = (what: string) => `切换${what}后会重新初始化单据，是否确认切换？`
  return [
    requests,
    organisation('配送中心', {
      party: centre,
      clears: [...centreWarehouseFields, 'merchantId', 'merchantName', ...warehouseFields],
      ask: reset('配送中心'),
    }),
    centreWarehouse,
    batchOut,
    organisation(`${word}门店`, { party: storeOf('配送门店'), clears: warehouseFields, ask: reset(`${word}门店`) }),
    storeWarehouse,
    handler({ type: 'DELIVERY' }),
  ]
}

export const delivered = [text('送货信息', 'deliverer'), text('配送费', 'freightAmountYuan'), attachments]

/**
 * The row for the centre's warehouse. If the user changes it, the lines are loaded again, because they show the stock in that warehouse.
 */
const plain = warehouse('配送仓库', { owner: 'centreId', fields: centreWarehouseFields, clearsLines: 'never' })
const centreWarehouse: HeaderRow = {
  ...plain,
  async pick(page) {
    const change = await plain.pick?.(page)
    const requests = sourcesIn(page.form.applyVouchers)
    if (!change || requests.length === 0 || !(page instanceof DeliveryEdit)) return change
    const lines = await reading('加载中', () => summed({ ...page.form, ...change.header }, requests))
    if (!lines || (page.tableData.length > 0 && !hasCome(lines, sourceNumbers(requests)))) return undefined
    const handed = page.tableData.some(line => toNumber(line.applyCount) > 0)
    return {
      ...change,
      ask: page.losesWork && '切换仓库会重新获取获取,并清除已选择库位,是否确认切换？',
      danger: true,
      lines: asRead(lines.map(one => ({ ...one, ...page.requests.line(one, handed) }))),
    }
  },
}

/** Base class of the line popups for deliveries and returns. */
export abstract class DeliveryLine<Page extends DeliveryEdit = DeliveryEdit> extends PricedPopup<Page> {
  readonly title = '设定配送数量'
  override readonly emptyIsNone = false
  override readonly agrees = false

  /** The word in the labels: "配送" (delivery) or "退货" (return). */
  abstract readonly word: string

  override start() {
    const { deliveryPrice, price } = this.goodMsg
    if (this.isNew) this.startPrice(toNumber(deliveryPrice) ? deliveryPrice : price)
  }

  fields() {
    const { deliveryOrderUpdatePrice, deliveryOrderUpdateAmount } = this.page.settingForm
    return [
      quantity(`${this.word}数量`),
      price(`${this.word}单价`, 'price', { typed: Boolean(deliveryOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(deliveryOrderUpdateAmount) }),
    ]
  }

  protected get centreStock() {
    const show = (count: unknown) => stockInUnits(count, this.goodMsg.ratio)
    return amount('配送中心库存数量', 'stockCount', { kind: null, show })
  }

  override choices() {
    // from the price and the markup, the user could calculate what the centre has paid
    const hidden = this.blind || hidesPrice('PURCHASE_PRICE') || hidesPrice('COST_PRICE')
    const rate = hidden ? HIDDEN : `${toNumber(this.goodMsg.markupRate)}%`
    return [{ label: '加价率', text: rate }, ...super.choices()]
  }
}
