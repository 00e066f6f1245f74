import {
  $http,
  getContent,
  isFailure,
  isSuccess,
  judgeBySuccessField,
  loadWithSpinner,
  type ResponseEnvelope,
  sendWithSpinner,
  showFailure,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { ReactiveObject } from '@/common/reactive-object'
import { hasPermission } from '@/common/session'
import type { DocumentRow, EnumValue } from '@/common/voucher'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { SearchForm, type SearchValues } from '@/lists/search-form'
import { ask } from '@/platform/dialogs'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { createOrganisationField } from '@/select-model/search-fields'
import { couponStates, createCouponTypeRow, getPreselectedStore, memberRows, usageRows, validityRow } from './coupon'

/** A member's coupon, as the server sends it. */
interface Coupon extends DocumentRow {
  couponTypes?: readonly EnumValue[]
}

const COUPONS_PATH = 'marketing/couponRules'

export const couponRows: readonly DocumentCardRow[] = [
  ...memberRows,
  createTextCardRow('优惠券编号', 'couponNo'),
  createTextCardRow('优惠券名称', 'couponName'),
  createCouponTypeRow(row => (row as Coupon).couponTypes),
  createTextCardRow('优惠券码', 'no'),
  {
    label: '核销状态',
    getStatusLabels: row => [couponStates.find(({ value }) => value === String(row.state))],
    isBold: true,
  },
  validityRow,
  ...usageRows.map(row => ({ ...row, isShown: ({ state }: DocumentRow) => String(state) === 'USED' })),
]

const errorsByState: Record<string, string> = {
  USED: '此优惠券已被使用，不能被核销！',
  FAILURE: '此优惠券已失效，不能被核销！',
  ZUOFEI: '此优惠券已作废或禁用，不能被核销！',
}

/** Whether the user may redeem a coupon. Coupons without a member have no redeem button. */
const mayRedeem = ({ name: memberName }: Coupon): boolean =>
  Boolean(memberName) && hasPermission('voucherAssistant:check')

/** Finds a member's coupon by its code, and redeems it. Makes sure that no coupon is redeemed twice or by mistake. */
export class CouponRedemption extends ReactiveObject {
  code = ''
  /** The coupon whose code is in the scan field. Undefined until it has been found. */
  coupon: Coupon | undefined
  /** Whether the coupon couldn't be loaded. The user can then try again. */
  hasLoadFailed = false
  /** The store that redeems the coupon, and the purchase for which it is redeemed: order number, amount and products. */
  readonly form = new SearchForm(
    [
      createOrganisationField('核券机构', { title: '入库机构' }),
      { textKey: 'orderNo', placeholder: '请输入订单编号' },
      { textKey: 'orderAmount', placeholder: '请输入订单金额', isNumber: true },
      { textKey: 'goodsNo', placeholder: '请输入商品信息' },
    ],
    { initialValues: getPreselectedStore(), initialDatePreset: null },
  )
  private lastLookedUpCode = ''
  private requestCount = 0
  private isRedeeming = false
  /**
   * The id of the coupon whose redemption got no response, and the purchase that was sent with it. These values stay in the purchase
   * fields, so that the user can try again.
   */
  private unansweredRedemption: { id: string; purchase: Partial<SearchValues> } | undefined

  /** Whether the coupon can be redeemed. `name` is the member's name: a coupon without a member can't be redeemed. */
  get canRedeem(): boolean {
    return String(this.coupon?.state) === 'NOUSE' && Boolean(this.coupon?.name)
  }

  async scanWithCamera(): Promise<void> {
    const code = await scanCode()
    if (code) await this.lookUpCoupon(code)
  }

  /** Looks up the code in the scan field, if the user has typed it without confirming it. */
  async lookUpTypedCode(): Promise<void> {
    if (this.code.trim() !== this.lastLookedUpCode) await this.lookUpCoupon()
  }

  /** Loads the coupon with this code. If another coupon is being redeemed, the code stays in the scan field and is looked up afterwards. */
  async lookUpCoupon(code = this.code): Promise<void> {
    this.code = code.trim()
    if (!this.isRedeeming) await this.loadCoupon()
  }

  /** Loads the coupon with the code in the scan field. */
  private async loadCoupon(): Promise<void> {
    this.removePreviousResult()
    this.lastLookedUpCode = this.code
    // responses to earlier requests are ignored from now on, even if the field is empty
    const requestNumber = ++this.requestCount
    if (!this.code) return

    const query = { no: this.code }
    const reply = await loadWithSpinner('加载中...', () =>
      judgeBySuccessField($http.get<Coupon>(`${COUPONS_PATH}/getScanCouponRecord`, query)),
    )
    const isLatestRequest = requestNumber === this.requestCount
    if (isLatestRequest) this.showCouponOrError(reply)
  }
  /** Removes the error and the coupon of the previous look-up. The coupon only stays if it is loaded again. */
  private removePreviousResult(): void {
    this.hasLoadFailed = false
    // without this, the user could redeem the previous coupon instead of the next one
    const isSameCoupon = this.code === this.lastLookedUpCode
    if (!isSameCoupon) this.coupon = undefined
  }
  private showCouponOrError(reply: ResponseEnvelope<Coupon> | undefined): void {
    this.coupon = getContent(reply)
    this.hasLoadFailed = !isSuccess(reply)
    this.clearOutdatedPurchaseFields()
    if (this.hasLoadFailed) showFailure(reply, '查询失败')
    else if (!this.coupon) toastFailure('暂无信息')
  }

  /** Clears the purchase of an unanswered redemption, unless the user can redeem the same coupon again. */
  private clearOutdatedPurchaseFields(): void {
    const { unansweredRedemption, coupon } = this
    if (!unansweredRedemption || !coupon) return
    const isSameCoupon = isSameId(coupon.id, unansweredRedemption.id)
    const canTryAgain = isSameCoupon && this.canRedeem
    if (canTryAgain) return

    this.unansweredRedemption = undefined
    this.clearPurchaseFields(unansweredRedemption.purchase)
  }

  /**
   * Clears the purchase fields that were sent with a redemption. If the user has changed a field since then, its value stays, because it is
   * for the next coupon.
   */
  private clearPurchaseFields(purchase: Partial<SearchValues>): void {
    const { values } = this.form
    for (const [field, sentValue] of Object.entries(purchase)) {
      if (values[field] === sentValue) values[field] = ''
    }
  }

  /** Redeems the coupon whose code is in the scan field. */
  async redeemCoupon(): Promise<void> {
    // the user may have typed another code since the coupon on the screen was loaded
    await this.lookUpTypedCode()
    const { coupon } = this
    if (!coupon || this.isRedeeming || !mayRedeem(coupon)) return

    const errorMessage = this.findRedemptionError(coupon)
    if (errorMessage) toast(errorMessage)
    else await this.redeemAndLookUpNextCode(coupon)
  }
  private findRedemptionError({ state }: Coupon): string | undefined {
    const isStoreChosen = Boolean(this.form.values.orgId)
    return isStoreChosen ? errorsByState[String(state)] : '请选择核券机构!'
  }

  /** Redeems a coupon, and then looks up the next code if the user has scanned one in the meantime. */
  private async redeemAndLookUpNextCode(coupon: Coupon): Promise<void> {
    const { code: redeemedCode } = this
    this.isRedeeming = true
    try {
      await this.askAndRedeem(coupon)
    } finally {
      this.isRedeeming = false
    }
    if (this.code !== redeemedCode) await this.lookUpTypedCode()
  }

  /** Asks the user to confirm, and redeems the coupon. The question shows the one-time code that the server creates for the redemption. */
  private async askAndRedeem({ id, no }: Coupon): Promise<void> {
    const dynamicCode = await createDynamicCode()
    if (!dynamicCode) return
    const isConfirmed = await ask(`本次核销动态码：${dynamicCode},确定核销吗?`, { strong: dynamicCode })
    if (!isConfirmed) return

    const reply = await this.sendRedemption(id, dynamicCode)
    // show the coupon's new state; even after a failure, this request or a colleague may have redeemed it
    await this.loadCoupon()
    // come last, so that no error message of `loadCoupon` replaces the outcome
    showRedemptionOutcome(reply, no)
  }

  /** Sends a redemption with the store and the purchase. Without a response, remembers the purchase, because the user may try again. */
  private async sendRedemption(id: string, dynamicCode: string): Promise<ResponseEnvelope | undefined> {
    for (const field of this.form.fields) this.form.removeNonNumericCharacters(field)
    const { orgId, orderNo, orderAmount, goodsNo } = this.form.values
    const purchase = { orderNo, orderAmount, goodsNo }
    const body = { dynamicCode, id, orgId, ...purchase }
    const reply = await sendWithSpinner('加载中...', () =>
      judgeBySuccessField($http.postJSON(`${COUPONS_PATH}/writeOffCoupon`, body)),
    )

    if (isSuccess(reply)) this.clearPurchaseFields(purchase)
    const isOutcomeUnknown = !isSuccess(reply) && !isFailure(reply)
    if (isOutcomeUnknown) this.unansweredRedemption = { id, purchase }
    return reply
  }
}

/** Lets the server create the one-time code for a redemption. If that fails, an error message appears and the result is undefined. */
async function createDynamicCode(): Promise<string | undefined> {
  const reply = await loadWithSpinner('加载中...', () =>
    judgeBySuccessField($http.post<string>(`${COUPONS_PATH}/getDynamicCode`)),
  )
  const dynamicCode = getContent(reply)
  if (!dynamicCode) showFailure(reply, '操作失败')
  return dynamicCode
}

/** Tells the user whether a coupon was redeemed. The message names the coupon, because the next one may be on the screen by then. */
function showRedemptionOutcome(reply: ResponseEnvelope | undefined, couponCode: unknown): void {
  const prefix = `优惠券${couponCode}：`
  if (isSuccess(reply)) toastSuccess(prefix + (reply?.message || '核销成功'))
  else if (isFailure(reply)) toastFailure(prefix + (reply?.message || '操作失败'))
  else toastFailure(`未收到优惠券${couponCode}的核销结果，请查看核销状态`, 3000)
}
