import { Behaviour } from '@/common/behaviour'
import { $http, bySuccess, contentOf, isDone, isRefused, reading, sending, tellFailure } from '@/common/http'
import { sameId } from '@/common/ids'
import { hasPermission } from '@/common/session'
import type { DocumentRow, Enumerated } from '@/common/voucher'
import { type CardRow, field } from '@/lists/card-rows'
import { SearchForm, type SearchValues } from '@/lists/search-form'
import { ask } from '@/platform/dialogs'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { organisationField } from '@/select-model/search-fields'
import { couponStates, couponType, member, onlyShop, usage, validity } from './coupon'

/** A member's coupon as it was found by its code. */
interface Coupon extends DocumentRow {
  couponTypes?: readonly Enumerated[]
}

const PATH = 'marketing/couponRules'

export const couponRows: readonly CardRow[] = [
  ...member,
  field('优惠券编号', 'couponNo'),
  field('优惠券名称', 'couponName'),
  couponType(row => (row as Coupon).couponTypes),
  field('优惠券码', 'no'),
  {
    label: '核销状态',
    words: row => [couponStates.find(({ value }) => value === String(row.state))],
    strong: true,
  },
  validity,
  ...usage.map(row => ({ ...row, shown: ({ state }: DocumentRow) => String(state) === 'USED' })),
]

const refusals: Record<string, string> = {
  USED: '此优惠券已被使用，不能被核销！',
  FAILURE: '此优惠券已失效，不能被核销！',
  ZUOFEI: '此优惠券已作废或禁用，不能被核销！',
}

/** Finds a member's coupon at the counter, and writes it off once. */
export class WriteOff extends Behaviour {
  code = ''
  /** What the code in the field has led to; nothing while that isn't known. */
  coupon: Coupon | undefined
  /** The look-up itself has failed: the user says when it is tried again. */
  failed = false
  /** Where the coupon is used, and for what. */
  readonly form = new SearchForm(
    [
      organisationField('核券机构', { title: '入库机构' }),
      { key: 'orderNo', placeholder: '请输入订单编号' },
      { key: 'orderAmount', placeholder: '请输入订单金额', number: true },
      { key: 'goodsNo', placeholder: '请输入商品信息' },
    ],
    { values: onlyShop(), preset: null },
  )
  private found = ''
  private lookUps = 0
  private busy = false
  /** The coupon whose write-off had no answer, and what was sent with it. */
  private unanswered: { id: string; purchase: Partial<SearchValues> } | undefined

  get mayWriteOff(): boolean {
    return String(this.coupon?.state) === 'NOUSE' && Boolean(this.coupon?.name)
  }

  async scan(): Promise<void> {
    const code = await scanCode()
    if (code) await this.lookUp(code)
  }

  /** The user has gone on; a code that he only typed is looked up now. */
  async leave(): Promise<void> {
    if (this.code.trim() !== this.found) await this.lookUp()
  }

  /** Shows the coupon of a code, once the one before is done with. */
  async lookUp(code = this.code): Promise<void> {
    this.code = code.trim()
    if (!this.busy) await this.find()
  }

  /** Another coupon than that of the code must not stand there meanwhile: it could be written off. */
  private async find(): Promise<void> {
    const lookUp = ++this.lookUps
    if (this.code !== this.found) this.coupon = undefined
    this.found = this.code
    this.failed = false
    if (!this.code) return
    const request = () => bySuccess($http.get<Coupon>(`${PATH}/getScanCouponRecord`, { no: this.code }))
    const reply = await reading('加载中...', request)
    if (lookUp !== this.lookUps) return
    this.coupon = contentOf(reply)
    this.failed = !isDone(reply)
    this.forgetUnanswered()
    if (this.failed) tellFailure(reply, '查询失败')
    else if (!this.coupon) toastFailure('暂无信息')
  }

  /**
   * Called once a coupon is found after a write-off without an answer. If it is the same one, and still unused, the user can try
   * again with what he typed; else that was for another purchase.
   */
  private forgetUnanswered(): void {
    const { unanswered, coupon } = this
    if (!unanswered || !coupon || (sameId(coupon.id, unanswered.id) && this.mayWriteOff)) return
    this.unanswered = undefined
    this.forget(unanswered.purchase)
  }
  /** Empties the fields that still hold what was sent. What has been typed since is for the next coupon. */
  private forget(purchase: Partial<SearchValues>): void {
    const { values } = this.form
    for (const [field, sent] of Object.entries(purchase)) if (values[field] === sent) values[field] = ''
  }

  async writeOff(): Promise<void> {
    await this.leave()
    const { coupon, busy, form, code } = this
    // one that nobody has taken isn't offered, nor is it when its code was typed after another's
    if (!coupon?.name || busy || !hasPermission('voucherAssistant:check')) return
    const refusal = form.values.orgId ? refusals[String(coupon.state)] : '请选择核券机构!'
    if (refusal) return toast(refusal)
    this.busy = true
    try {
      await this.confirm(coupon)
    } finally {
      this.busy = false
    }
    // another one was scanned meanwhile
    if (this.code !== code) await this.leave()
  }

  /** Each write-off needs a code of its own, which the user sees before he confirms. */
  private async confirm({ id, no }: Coupon): Promise<void> {
    const asked = await reading('加载中...', () => bySuccess($http.post<string>(`${PATH}/getDynamicCode`)))
    const dynamicCode = contentOf(asked)
    if (!dynamicCode) {
      tellFailure(asked, '操作失败')
      return
    }
    if (!(await ask(`本次核销动态码：${dynamicCode},确定核销吗?`, { strong: dynamicCode }))) return

    for (const field of this.form.fields) this.form.leave(field)
    const { orgId, orderNo, orderAmount, goodsNo } = this.form.values
    const purchase = { orderNo, orderAmount, goodsNo }
    const body = { dynamicCode, id, orgId, ...purchase }
    const reply = await sending('加载中...', () => bySuccess($http.postJSON(`${PATH}/writeOffCoupon`, body)))
    // the next coupon is for another purchase
    if (isDone(reply)) this.forget(purchase)
    else if (!isRefused(reply)) this.unanswered = { id, purchase }
    // only the coupon itself tells how it stands: an answer may be lost, and a colleague was faster
    await this.find()
    // what became of the write-off is the last word, also where that look has failed; the next one may stand there soon
    const whose = `优惠券${no}：`
    if (isDone(reply)) toastSuccess(whose + (reply?.message || '核销成功'))
    else if (isRefused(reply)) toastFailure(whose + (reply?.message || '操作失败'))
    else toastFailure(`优惠券${no}核销没有收到结果，请查看核销状态`, 3000)
  }
}
