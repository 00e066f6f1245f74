import { $calculate } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import { reading } from '@/common/http'
import { sameId } from '@/common/ids'
import { countFormat, money, type Numeric, toNumber } from '@/common/number-format'
import type { Action, GoodsLine, GoodsPlace, LineOperation, LocationSide, VoucherSaveBody } from '@/common/voucher'
import { acceptanceMarks, acceptedCount } from '@/documents/editor/acceptance-edit'
import { Agreement } from '@/documents/editor/agreement'
import type { Check } from '@/documents/editor/document-edit'
import { sendStep, sendWhole, takeStep } from '@/documents/editor/further-step'
import { attachments, batchOut, handler, remark, shownOnly, text } from '@/documents/editor/header-rows'
import type { Happening, SaveReply } from '@/documents/editor/voucher-protocol'
import { Batches } from '@/documents/goods/batches'
import { price, quantity } from '@/documents/goods/line-popup'
import { askToGoOn } from '@/forms/edit'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { amountOf, exactPrice, exceedsStock, priceFor, stockInUnits, sum } from '@/rules/amounts'
import {
  acceptedAmount,
  acceptedFor,
  nextChecks,
  saveChecks,
  settledRows,
  TransferEdit,
  TransferLine,
} from '../transfer-edit'
import { answered, applicationRow, isAnswered, readApplication, taken } from './applications'

/** Returns the sending store's stock as a text, in the unit of the line. */
const inStock = ({ outStockCount, ratio }: GoodsLine) => stockInUnits(outStockCount, ratio)

/**
 * Returns the price from the application. The line may have another price by now, for example that of its batch. In this case, the price in
 * the application is calculated from its amount.
 */
function appliedPrice({ applyCount: count, applyAmount: amount, price }: GoodsLine): Numeric {
  return amountOf(count, price) === money(amount)
    ? price
    : exactPrice({ count, amount, price: priceFor(amount, count) })
}

/**
 * Makes a failed check lead to the row of the application, because stores, warehouses and scheme come from there. Only the handler has a
 * row of its own.
 */
const withApplication = ([test, message]: Check): Check =>
  test === 'purchaseId' ? [test, message] : [test, message, 'applyVoucherNo']

/** Editor in which a store sends the products for which another store has applied. */
export default class TransferDelivery extends TransferEdit {
  static instead({ query }: Screen) {
    return query.confirm === 'true' ? DeliveryReview : undefined
  }

  /** The id of the application that the list of applications has passed on. */
  override readonly handed = this.screen.query.applyVoucherId
  override get answers() {
    const { applyVoucherId } = this.form
    return applyVoucherId ? [applyVoucherId] : []
  }

  /** Until the delivery has a number, its draft is listed under the number of its application. */
  override get known() {
    return super.known || this.form.applyVoucherNo
  }

  override readonly batches = new Batches(this, {
    choice: 'outBatchOut',
    limit: { popup: '调拨数量不能大于批次库存数量', save: '调拨数量不能大于批次库存量' },
  })

  /** Whether the user can't choose another application, because a list has passed this one on. */
  protected get isTied(): boolean {
    return Boolean(this.handed) && sameId(this.form.applyVoucherId, this.handed)
  }

  readonly headerRows = [
    applicationRow(() => !this.isTied),
    ...settledRows(shownOnly, 'out'),
    { ...handler(), shown: () => this.lacksHandler },
    batchOut,
    text(' 送货信息', 'deliverer'),
    text(' 配送费', 'freightAmountYuan'),
    remark,
    attachments,
  ]

  override readonly nextChecks = nextChecks.map(withApplication)
  override readonly saveChecks = saveChecks.map(withApplication)

  override async init(happening?: Happening): Promise<boolean> {
    const loaded = await super.init(happening)
    const { handed: id, selectId, form, screen } = this
    if (!loaded || !id || selectId || form.applyVoucherId || this.resumes) return loaded
    const application = await reading('加载中', () => readApplication({ id, no: screen.query.applyVoucherNo ?? '' }))
    if (!application || this.left) return loaded
    if (!isAnswered(application)) return this.apply(taken(application))
    this.selectId = String(application.header.deliverVoucherId)
    return super.init('opened')
  }

  /**
   * Before the first save, checks whether the application already has a delivery, because it can only have one. If a colleague has created
   * it, nothing is saved. If the response to an earlier save was lost, the delivery can be the user's own: they can then continue with it.
   */
  protected override async confirmSave({ voucher }: VoucherSaveBody) {
    const { selectId, form } = this
    if (selectId || !form.applyVoucherId) return true
    const source = { id: form.applyVoucherId, no: form.applyVoucherNo ?? '' }
    const application = await reading('加载中', () => readApplication(source))
    if (!application || this.left) return false
    const answer = this.unconfirmed && answered(application)
    if (!answer) return !isAnswered(application)
    if (!(await askToGoOn(answer))) return false
    const { deliverVoucherId: id, deliverVoucherNo: no } = application.header
    this.takeIdentity({ id, no })
    Object.assign(voucher, { id, no })
    return true
  }

  // ---- products ----

  override readonly hasGivenLines = true

  /** Returns the sending store's warehouse, because the products are taken from there. */
  override placeOf(): GoodsPlace {
    const { outMerchantId, outWarehouseId, outLocationManage, hasBatch, warehouseBatchOutWay } = this.form
    return {
      side: 'out',
      merchantId: outMerchantId,
      warehouseId: outWarehouseId,
      locationManage: outLocationManage,
      hasBatch,
      warehouseBatchOutWay,
    }
  }
  protected override sides(): LocationSide[] {
    return [{ label: '配送库位', title: 'out', ...this.placeOf() }]
  }

  /** All lines can be deleted. A product that is out of stock has no batch to choose, and would keep the other lines from being saved. */
  override mayDelete() {
    return true
  }
  protected override refuseLine(line: GoodsLine) {
    return this.isZero(line) ? '申请数量不能为0!' : super.refuseLine(line)
  }
  protected override refuseSave(line: GoodsLine) {
    return this.isZero(line) ? `商品[${line.name}],调拨数量不能小于0` : super.refuseSave(line)
  }

  /** Highlights a line that exceeds the store's stock. It can still be saved, because the recorded stock isn't always right. */
  override lineTone({ count, ratio, outStockCount }: GoodsLine) {
    return this.form.state !== 'AUDIT' && exceedsStock(count, ratio, outStockCount) ? 'differs' : ''
  }
  /** Returns the reason why a line is highlighted, as a text for its card. */
  protected told(line: GoodsLine): string {
    return `库存${inStock(line)}`
  }
  override lineIds(line: GoodsLine) {
    const ids = super.lineIds(line)
    return this.lineTone(line) ? [this.told(line), ...ids] : ids
  }

  control(operation: LineOperation): TransferLine {
    return new DeliveredLine(this, operation)
  }
  override readonly sourceFields = ['applyVoucherId', 'applyVoucherNo'] as const
  /** Products from the application keep the price of the application. */
  override readonly agreement = new Agreement(line => toNumber(line.applyAmount) > 0 && { price: appliedPrice(line) })
}

class DeliveredLine extends TransferLine<TransferDelivery> {
  readonly word = '调拨'
  protected readonly typesAmount = true

  override fields() {
    return [
      quantity('申请数量', 'applyCount', { typed: false }),
      price('申请金额', 'applyAmount', { typed: false }),
      ...super.fields(),
    ]
  }
  override choices() {
    return [{ label: '库存数量', text: inStock(this.goodMsg) }, ...super.choices()]
  }
}

/**
 * Editor for a delivery of which the other store has accepted another quantity than was sent. The sender corrects the approved delivery and
 * completes it.
 */
class DeliveryReview extends TransferDelivery {
  override readonly keptAt = `${this.screen.path}?confirm=true`
  override readonly approves = 'check'
  override readonly leavesToHeader = true
  override readonly buttons = ['保存', '复审'] as const
  override readonly searches = false
  /** If products have changed, the user is only told, because the products are already in the other store. */
  override readonly exceptionGoods = 'tell'
  /** The stock of a batch doesn't limit the quantity, because the products have already left the batch. */
  override readonly batches = new Batches(this, { choice: 'outBatchOut' })
  override get mark() {
    return acceptanceMarks[this.form.confirmState ?? ''] ?? super.mark
  }
  protected override isClosed({ confirmState }: TransferDelivery['form']) {
    return confirmState !== 'RECHECK'
  }
  protected override get isTied() {
    return true
  }
  protected override get approvable() {
    return true
  }

  /** Highlights the lines whose accepted quantity differs from the sent one. These are the lines that the sender has to check. */
  override lineTone({ count, confirmCount }: GoodsLine) {
    return !this.readonly && toNumber(count) !== toNumber(confirmCount) ? 'differs' : ''
  }
  protected override told({ confirmCount }: GoodsLine) {
    return `验收${countFormat(confirmCount)}`
  }

  override mayDelete() {
    return false
  }
  /** Accepts a quantity of 0 if nothing of the line has arrived, because it may never have been sent. */
  protected override refuseLine(line: GoodsLine) {
    return acceptedCount(line) > 0 ? super.refuseLine(line) : undefined
  }
  /** A line with a quantity of 0 needs no location, because nothing was taken from there. */
  override locationSides(line?: GoodsLine) {
    return line && this.isZero(line) ? [] : super.locationSides(line)
  }
  /** Checks the stock only if more has arrived than was sent. The sent quantity has already left the stock. */
  protected override refuseSave({ name, count, confirmCount, ratio, outStockCount }: GoodsLine) {
    const isMore = toNumber(confirmCount) > toNumber(count)
    return isMore && exceedsStock(confirmCount, ratio, outStockCount)
      ? `商品[${name}],验收数量不能大于库存数量`
      : undefined
  }
  protected override sentLines() {
    return this.tableData.map(line => ({ ...line, confirmAmount: acceptedAmount(line) }))
  }
  protected override extras() {
    const { state, orderTime } = this.form
    return {
      state,
      orderTime: new DateHelper(orderTime).format('YYYY-MM-DD 00:00:00'),
      applyVouchers: [],
      confirmAmount: sum(this.tableData, acceptedAmount),
    }
  }
  protected override async mulitiAudit(body: VoucherSaveBody, action: Action) {
    const agrees = await ask(action === 'AUDIT' ? '是否确认复审？' : '是否确认保存？')
    if (agrees) await sendWhole(this, action, step => this.sendForm(step, body))
  }
  protected override post(action: Action, body: VoucherSaveBody) {
    return sendStep(this, { NOAUDIT: `${this.selectId}/reAuditSave`, AUDIT: `${this.selectId}/reAudit` }, action, body)
  }
  /**
   * Accepts every successful response to a save, because these responses don't contain the delivery. The response to the last step does.
   */
  protected override isNamed({ content }: SaveReply, action: Action) {
    return action === 'NOAUDIT' || Boolean(content?.voucher)
  }
  protected override async accepted(reply: SaveReply, action: Action) {
    return takeStep(this, reply, action)
  }

  override control(operation: LineOperation) {
    return new ReviewedLine(this, operation)
  }
}

class ReviewedLine extends DeliveredLine {
  override fields() {
    const [applied, worth, ...own] = super.fields()
    return [applied!, worth!, quantity('验收数量', 'confirmCount', { typed: false }), ...own]
  }

  /** Also updates what the other store pays, because that depends on the corrected price. */
  override settle() {
    super.settle()
    const line = this.goodMsg
    line.confirmAmount = acceptedFor(line, line.confirmCount)
    line.costPrice = $calculate.jia(line.payPrice, line.price)
    line.costTotalAmount = $calculate.jia(line.payTotalAmount, line.confirmAmount)
  }
}
