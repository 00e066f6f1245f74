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

/** What the sending store has, as so many of the line's own unit. */
const inStock = ({ outStockCount, ratio }: GoodsLine) => stockInUnits(outStockCount, ratio)

/** The price in the application. A line may have that of its batch by now, which its applied amount doesn't fit. */
function appliedPrice({ applyCount: count, applyAmount: amount, price }: GoodsLine): Numeric {
  return amountOf(count, price) === money(amount)
    ? price
    : exactPrice({ count, amount, price: priceFor(amount, count) })
}

/** Whatever is missing of the two stores comes with the application. */
const withApplication = ([test, message]: Check): Check =>
  test === 'purchaseId' ? [test, message] : [test, message, 'applyVoucherNo']

/** A store sends what another one has asked for, out of its own batches and locations. */
export default class TransferDelivery extends TransferEdit {
  static instead({ query }: Screen) {
    return query.confirm === 'true' ? DeliveryReview : undefined
  }

  /** The application that the list of those to be dealt with has handed over. */
  override readonly handed = this.screen.query.applyVoucherId
  override get answers() {
    const { applyVoucherId } = this.form
    return applyVoucherId ? [applyVoucherId] : []
  }

  /** A new one goes by its application's number. */
  override get known() {
    return super.known || this.form.applyVoucherNo
  }

  override readonly batches = new Batches(this, {
    choice: 'outBatchOut',
    limit: { popup: '调拨数量不能大于批次库存数量', save: '调拨数量不能大于批次库存量' },
  })

  /** Whether it can't answer any other application. */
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
   * An application has one delivery: a colleague may have been quicker. Or this one's first save, of which nothing was
   * heard, has arrived after all: then the user can go on with that.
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

  // ---- goods ----

  override readonly hasGivenLines = true

  /** The goods leave the sending store. */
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

  /** What the store hasn't got doesn't go: without a batch of it nothing else could, either. */
  override mayDelete() {
    return true
  }
  protected override refuseLine(line: GoodsLine) {
    return this.isZero(line) ? '申请数量不能为0!' : super.refuseLine(line)
  }
  protected override refuseSave(line: GoodsLine) {
    return this.isZero(line) ? `商品[${line.name}],调拨数量不能小于0` : super.refuseSave(line)
  }

  /** Books are not always right: more than the store has is only marked. */
  override lineTone({ count, ratio, outStockCount }: GoodsLine) {
    return this.form.state !== 'AUDIT' && exceedsStock(count, ratio, outStockCount) ? 'differs' : ''
  }
  /** What a marked line is marked for. */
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
  /** Goods that were applied for cost what the application says. */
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

/** The other store has accepted less than was sent: the sender puts his approved delivery right, and finishes it. */
class DeliveryReview extends TransferDelivery {
  override readonly keptAt = `${this.screen.path}?confirm=true`
  override readonly approves = 'check'
  override readonly leavesToHeader = true
  override readonly buttons = ['保存', '复审'] as const
  override readonly searches = false
  /** They are in the other store already. */
  override readonly exceptionGoods = 'tell'
  /** What was sent has left its batch: what that holds by now is no limit. */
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

  /** The lines of which something else has come than was sent are what the sender looks for. */
  override lineTone({ count, confirmCount }: GoodsLine) {
    return !this.readonly && toNumber(count) !== toNumber(confirmCount) ? 'differs' : ''
  }
  protected override told({ confirmCount }: GoodsLine) {
    return `验收${countFormat(confirmCount)}`
  }

  override mayDelete() {
    return false
  }
  /** Of what never came nothing may have been sent: it has left no location, then. */
  protected override refuseLine(line: GoodsLine) {
    return acceptedCount(line) > 0 ? super.refuseLine(line) : undefined
  }
  override locationSides(line?: GoodsLine) {
    return line && this.isZero(line) ? [] : super.locationSides(line)
  }
  /** What was sent has left the stock already: only more than that would have to come out of it. */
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
  /** The answer to a save says nothing of the delivery; that to the end brings it. */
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

  /** The other store pays its share of what they cost now. */
  override settle() {
    super.settle()
    const line = this.goodMsg
    line.confirmAmount = acceptedFor(line, line.confirmCount)
    line.costPrice = $calculate.jia(line.payPrice, line.price)
    line.costTotalAmount = $calculate.jia(line.payTotalAmount, line.confirmAmount)
  }
}
