import { DateHelper } from '@/common/date-helper'
import { $http, contentOf, reading, settled } from '@/common/http'
import { countFormat, toNumber } from '@/common/number-format'
import type { Action, GoodsLine, VoucherHeader } from '@/common/voucher'
import { type Change, type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { date, type HeaderRow, handler, shownOnly } from '@/documents/editor/header-rows'
import { centre, organisation, type Party, storeOf, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import type { Happening } from '@/documents/editor/voucher-protocol'
import { LinePopup, quantity } from '@/documents/goods/line-popup'
import { inSmallUnits } from '@/documents/goods/small-units'
import { parseSettings } from '@/forms/reply-fields'
import { parseJson } from '@/platform/storage'
import { smallUnits, stockInUnits } from '@/rules/amounts'

/** Base class of the editors in which a store asks its distribution centre to deliver products or to take them back. */
export abstract class RequestEdit extends DocumentEditMixin {
  /** What the store requests: "要货" (a delivery) or "退货" (a return). */
  abstract readonly word: string
  /** Whether quantities can exceed the centre's limit as long as its delivery scheme isn't known. */
  abstract readonly startsFree: boolean
  /** Returns how much of a product the centre can deliver or take back, or undefined if there is no limit. */
  protected abstract limit(line: GoodsLine): number | undefined

  readonly saveChecks = []
  override readonly nextLabel = '下一步： 录入单据明细'
  override readonly endsOn = 'validTime'
  override readonly searchForm = {
    hasDelivery: true,
    hasManageStock: true,
    returnDelivery: true,
    returnStock: true,
    bigType: '0',
  }

  override readonly pickerType = ''
  override pickerOptions() {
    return { goodsType: 'distribut' }
  }
  override readonly hasLocations = false

  // ---- the centre's delivery scheme ----

  private unlimited: boolean | undefined
  /** The centre and the store for which the scheme was last requested. */
  private parties = ''
  /** The pending request for the scheme, if there is one. */
  private scheme: Promise<void> | undefined

  /**
   * Loads the delivery scheme, which tells whether this store can exceed the limit. Responses to earlier requests are ignored, because they
   * may be for another store.
   */
  private readScheme(): void {
    const { centreId, merchantId } = this.form
    const parties = `${centreId} ${merchantId}`
    // if the request fails, the last response for the same centre and store stays valid
    if (parties !== this.parties) this.unlimited = undefined
    this.parties = parties
    this.scheme = undefined
    if (!centreId || !merchantId) return
    const query = { voucherType: this.voucherType, centreId, merchantId }
    type Scheme = { scheme?: { settings?: string } }
    const scheme = settled($http.get<Scheme>('delivery/deliverySchemes/getMerchantCanRequire', query)).then(reply => {
      if (this.scheme !== scheme) return
      this.scheme = undefined
      const settings = contentOf(reply)?.scheme?.settings
      const rules = parseJson<Record<string, unknown>>(settings)
      if (rules) this.unlimited = Boolean(parseSettings(rules).validStockCountSubmitRequireOrder)
    })
    this.scheme = scheme
  }

  /**
   * Waits until the scheme is loaded. Returns false if the user cancels the wait: nothing is stored or saved then, and the next attempt
   * doesn't wait again.
   */
  private async knowsScheme(): Promise<boolean> {
    const { scheme } = this
    if (!scheme) return true
    const known = await reading('加载中', () => scheme.then(() => true))
    if (!known && this.scheme === scheme) this.scheme = undefined
    return Boolean(known) && !this.left
  }

  override async init(happening?: Happening) {
    const loaded = await super.init(happening)
    if (loaded && this.selectId && !this.readonly) this.readScheme()
    return loaded
  }

  override takeUp(...kept: Parameters<DocumentEditMixin['takeUp']>) {
    super.takeUp(...kept)
    this.readScheme()
  }

  override async apply(change: Change) {
    const applied = await super.apply(change)
    if (applied && (change.header?.centreId || change.header?.merchantId)) this.readScheme()
    return applied
  }

  /** Whether the quantity of a line is above the limit. The scheme may allow that. */
  private asksMore(line: GoodsLine): boolean {
    const limit = this.limit(line)
    return limit !== undefined && toNumber(line.count) > limit
  }
  private exceeds(line: GoodsLine): boolean {
    return !(this.unlimited ?? this.startsFree) && this.asksMore(line)
  }

  protected override refuseLine(line: GoodsLine) {
    return this.exceeds(line) ? `${this.word}数量不能大于可配送数量！` : super.refuseLine(line)
  }
  protected override refuseSave(line: GoodsLine) {
    return this.exceeds(line) ? `请检查单据，${this.word}数量不能大于可配送数量！` : super.refuseSave(line)
  }
  override async confirmEdit(line: GoodsLine, index: number) {
    return (!this.asksMore(line) || (await this.knowsScheme())) && super.confirmEdit(line, index)
  }
  override async saveOrder(action: Action) {
    const more = this.tableData.some(line => this.asksMore(line))
    if (!more || (await this.knowsScheme())) await super.saveOrder(action)
  }

  /** Sends the document's state as it was loaded, because the server decides on it. */
  protected override extras(): Partial<VoucherHeader> {
    const { state, orderTime } = this.form
    return { state, orderTime: new DateHelper(orderTime).format('YYYY-MM-DD 00:00:00') }
  }

  // ---- lines ----

  override lineFigures({ count, ratio }: GoodsLine) {
    return [countFormat(count), '', countFormat(smallUnits(count, ratio))] as const
  }
  override readonly totalLabels = ['数量合计'] as const
}

/**
 * Creates the header rows: centre, store, warehouse, expiry date and so on. The rows in `extraRows` come before the expiry date. With
 * "keeps", the chosen store stays if the user changes the centre before there are lines.
 */
export function requestRows(word: string, more: readonly HeaderRow[] = [], quiet: true | 'keeps' = true): HeaderRow[] {
  const clears = ['merchantId', 'merchantName', ...warehouseFields] as const
  // if a store is already chosen, the picker only offers the centres of this store, because the store may stay
  const itsCentre: Party = { ...centre, offered: form => ({ ...centre.offered(form), merchantId: form.merchantId }) }
  return [
    organisation('配送中心', {
      party: itsCentre,
      clears,
      ask: '切换配送中心将清空单据明细,您确定切换吗?',
      quiet,
    }),
    organisation(`${word}门店`, {
      party: storeOf('组织机构'),
      clears: warehouseFields,
      ask: '切换门店后会清空商品、仓库,确定切换吗?',
      quiet: true,
    }),
    warehouse(`${word}仓库`, { clearsLines: 'never', marked: false, tellsStock: true }),
    ...more,
    date('有效期至', 'validTime', { must: true }),
    shownOnly('配送状态', 'state', {
      must: true,
      value: ({ form }) => (form.deliveryState !== 'NO' && form.deliveryStateText) || '待配送',
      shown: ({ form }) => form.state === 'AUDIT',
    }),
    handler(),
  ]
}

export const requestChecks = (word: string): readonly Check[] => [
  ['centreId', '请选择配送中心'],
  ['merchantId', `请选择${word}门店`],
  ['warehouseId', `请选择${word}仓库`],
  ['purchaseId', '请选择经手人'],
]

/** The line popup, in which the user enters the quantity. It also shows the store's stock. */
export class RequestLine extends LinePopup<RequestEdit> {
  readonly title = `设定${this.page.word}数量`

  fields() {
    const { word } = this.page
    return [quantity(`${word}数量`), inSmallUnits(`${word}数量（小单位）`, 'totalCount', this.goodMsg)]
  }

  /** If the quantity has changed, removes the amount, which was for the old quantity. The server calculates the new one. */
  override settle() {
    const { goodMsg: line, operation } = this
    if (toNumber(line.count) !== toNumber(operation.item.count)) line.amount = undefined
  }

  override choices() {
    const { stockCount, ratio } = this.goodMsg
    return [{ label: '库存数量', text: stockInUnits(stockCount, ratio) }]
  }
}
