import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, VoucherSaveBody } from '@/common/voucher'
import { offerSync } from '@/documents/sync/offer-sync'
import { ask } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import type { Adjusted } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { before, margin, markup, rate, value } from '../price-popup'

/** Which lines are so, counted as on the screen: "第2、5行商品零售价为0". */
function told(lines: readonly GoodsLine[], is: (line: GoodsLine) => boolean, what: string): string {
  const numbers = lines.flatMap((line, at) => (is(line) ? at + 1 : []))
  return numbers.length > 0 ? `第${numbers.join('、')}行商品${what}` : ''
}

export default class RetailPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveSalePrice'
  readonly kept: readonly Adjusted[] = [
    ...(['price', 'purchasePrice', 'deliveryPrice', 'wxPrice'] as const),
    ...(['pointVal', 'specialPointVal'] as const),
  ]
  readonly popupTitle = '设定零售价'
  readonly popupRows = [
    before('price', '原零售价'),
    value('price', '现零售价'),
    margin('price'),
    markup('price'),
    rate('pointVal', '现扣点率（ '),
    rate('specialPointVal', '现活动扣点率（ '),
  ]
  override readonly capped = ['pointVal', 'specialPointVal'] as const
  override readonly titleList = ['商品/条码', '原零售价', '现零售价'] as const
  protected readonly cardRows = [['', 'price']] as const

  protected override readonly listsChosen = true
  protected override get rangeOpen() {
    return true
  }
  protected override get dateOpen() {
    return !this.selectId
  }

  /** A price of nothing, or one below the cost, is asked about; where the office wants it, the latter isn't saved. */
  protected override async confirmSave({ voucher, details }: VoucherSaveBody, action: Action): Promise<boolean> {
    if (action === 'AUDIT') return true
    const free = told(details, ({ price }) => toNumber(price) === 0, '零售价为0')
    const low = told(details, line => toNumber(line.price) < toNumber(line.purchasePrice), '进货价大于零售价')
    if (low && this.settingForm.goodsValidPrice === true) {
      toast(low, 3000)
      return false
    }
    const message = [free, low].filter(Boolean).join('，')
    if (!message) return true
    if (!(await ask(`${message}，是否继续保存？`))) return false
    voucher.remark = message
    return true
  }

  /** The stores' shelf labels and scales get the new prices. */
  protected override auditConfirm(): void {
    const { adjustPriceAuditSyncElecBalance, adjustPriceAuditSyncElecGoods } = this.settingForm
    if (adjustPriceAuditSyncElecBalance || adjustPriceAuditSyncElecGoods) void offerSync(this.selectId, 'start')
  }
  protected override taskDone(action: Action): void {
    if (action === 'AUDIT' && this.isClosed(this.form)) this.auditConfirm()
  }
}
