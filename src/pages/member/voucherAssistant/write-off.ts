import { ReactiveObject } from '@/common/behaviour'
import {
  $http,
  getContent,
  isFailure,
  isSuccess,
  loadWithMask,
  sendWithMask,
  showFailure,
  successByFlag,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { hasPermission } from '@/common/session'
import type { DocumentRow, Enumerated } from '@/common/voucher'
import { type CardRow, textRow } from '@/lists/card-rows'
import { SearchForm, type SearchValues } from '@/lists/search-form'
import { ask } from '@/platform/dialogs'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { organisationField } from '@/select-model/search-fields'
import { couponStates, couponType, getOnlyStore, member, usageRows, validityRow } from './coupon'

/** A member's coupon, as the server sends it. */
interface Coupon extends DocumentRow {
  couponTypes?: readonly Enumerated[]
}

const PATH = 'marketing/couponRules'

export const couponRows: readonly CardRow[] = [
  ...member,
  textRow('优惠券编号', 'couponNo'),
  textRow('优惠券名称', 'couponName'),
  couponType(row => (row as Coupon).couponTypes),
  textRow('优惠券码', 'no'),
  {
    label: '核销状态',
    words: row => [couponStates.find(({ value }) => value === String(row.state))],
    strong: true,
  },
  validityRow,
  ...usageRows.map(row => ({ ...row, shown: ({ state }: DocumentRow) => String(state) === 'USED' })),
]

const errorsByState: Record<string, string> = {
  USED: '此优惠券已被使用，不能被核销！',
  FAILURE: '此优惠券已失效，不能被核销！',
  ZUOFEI: '此优惠券已作废或禁用，不能被核销！',
}

/** Finds a member's coupon by its code and redeems it. Makes sure that a coupon isn't redeemed twice or by mistake. */
export class CouponRedemption extends ReactiveObject {
  code = ''
  /** The coupon with the code in the field. Undefined until it has been found. */
  coupon: Coupon | undefined
  /** Whether the request for the coupon has failed. The user can then retry it. */
  hasLoadFailed = false
  /** The store and the purchase for which the coupon is redeemed. */
  readonly form = new SearchForm(
    [
      organisationField('核券机构', { title: '入库机构' }),
      { key: 'orderNo', placeholder: '请输入订单编号' },
      { key: 'orderAmount', placeholder: '请输入订单金额', number: true },
      { key: 'goodsNo', placeholder: '请输入商品信息' },
    ],
    { values: getOnlyStore(), preset: null },
  )
  private lastCode = ''
  private requestCount = 0
  private isRedeeming = false
  /** The coupon whose redemption got no response, and the purchase that was sent with it. */
  private unansweredRedemption: { id: string; purchase: Partial<SearchValues> } | undefined

  get canRedeem(): boolean {
    return String(this.coupon?.state) === 'NOUSE' && Boolean(this.coupon?.name)
  }

  async scan(): Promise<void> {
    const code = await scanCode()
    if (code) await this.lookUp(code)
  }

  /** Looks up a code that the user has typed but not confirmed, when they leave the field. */
  async lookUpTypedCode(): Promise<void> {
    if (this.code.trim() !== this.lastCode) await this.lookUp()
  }

  /** Loads the coupon of a code. While another coupon is being redeemed, the new code waits in the field. */
  async lookUp(code = this.code): Promise<void> {
    this.code = code.trim()
    if (!this.isRedeeming) await this.loadCoupon()
  }

  /** Loads the coupon of the code in the field. First removes the coupon of another code, so that the user can't redeem the wrong one. */
  private async loadCoupon(): Promise<void> {
    const lookUp = ++this.requestCount
    if (this.code !== this.lastCode) this.coupon = undefined
    this.lastCode = this.code
    this.hasLoadFailed = false
    if (!this.code) return
    const request = () => successByFlag($http.get<Coupon>(`${PATH}/getScanCouponRecord`, { no: this.code }))
    const reply = await loadWithMask('加载中...', request)
    if (lookUp !== this.requestCount) return
    this.coupon = getContent(reply)
    this.hasLoadFailed = !isSuccess(reply)
    this.clearUnansweredPurchase()
    if (this.hasLoadFailed) showFailure(reply, '查询失败')
    else if (!this.coupon) toastFailure('暂无信息')
  }

  /**
   * Clears the purchase of a redemption without a response, once the next coupon has been loaded. If that is the same coupon and still
   * unused, the purchase stays, so that the user can try again.
   */
  private clearUnansweredPurchase(): void {
    const { unansweredRedemption, coupon } = this
    if (!unansweredRedemption || !coupon || (isSameId(coupon.id, unansweredRedemption.id) && this.canRedeem)) return
    this.unansweredRedemption = undefined
    this.clearPurchase(unansweredRedemption.purchase)
  }
  /** Clears the fields of a purchase, except those that have changed since it was sent: the new values are for the next coupon. */
  private clearPurchase(purchase: Partial<SearchValues>): void {
    const { values } = this.form
    for (const [field, sent] of Object.entries(purchase)) if (values[field] === sent) values[field] = ''
  }

  async redeem(): Promise<void> {
    await this.lookUpTypedCode()
    const { coupon, isRedeeming, form, code } = this
    // A coupon without a name has no member yet and can't be redeemed. Its button is hidden, but the user may have tapped the button of the
    // previous coupon after typing the code of this one.
    if (!coupon?.name || isRedeeming || !hasPermission('voucherAssistant:check')) return
    const refusal = form.values.orgId ? errorsByState[String(coupon.state)] : '请选择核券机构!'
    if (refusal) return toast(refusal)
    this.isRedeeming = true
    try {
      await this.confirm(coupon)
    } finally {
      this.isRedeeming = false
    }
    // The next code was scanned in the meantime.
    if (this.code !== code) await this.lookUpTypedCode()
  }

  /** Asks the user and redeems the coupon. Each redemption needs a new one-time code from the server, which the question shows. */
  private async confirm({ id, no }: Coupon): Promise<void> {
    const asked = await loadWithMask('加载中...', () => successByFlag($http.post<string>(`${PATH}/getDynamicCode`)))
    const dynamicCode = getContent(asked)
    if (!dynamicCode) {
      showFailure(asked, '操作失败')
      return
    }
    if (!(await ask(`本次核销动态码：${dynamicCode},确定核销吗?`, { strong: dynamicCode }))) return

    for (const field of this.form.fields) this.form.cleanUpNumber(field)
    const { orgId, orderNo, orderAmount, goodsNo } = this.form.values
    const purchase = { orderNo, orderAmount, goodsNo }
    const body = { dynamicCode, id, orgId, ...purchase }
    const reply = await sendWithMask('加载中...', () => successByFlag($http.postJSON(`${PATH}/writeOffCoupon`, body)))
    // The next coupon is for another purchase, so clear the fields.
    if (isSuccess(reply)) this.clearPurchase(purchase)
    else if (!isFailure(reply)) this.unansweredRedemption = { id, purchase }
    // Load the coupon to show its current state. The response may have been lost, or a colleague may have redeemed the coupon first.
    await this.loadCoupon()
    // Show the outcome after that, so that an error message of the load doesn't replace it. The message names the coupon, because the next
    // one may be on the screen by then.
    const whose = `优惠券${no}：`
    if (isSuccess(reply)) toastSuccess(whose + (reply?.message || '核销成功'))
    else if (isFailure(reply)) toastFailure(whose + (reply?.message || '操作失败'))
    else toastFailure(`优惠券${no}核销没有收到结果，请查看核销状态`, 3000)
  }
}
