import { $http, isSuccess, sendWithMask, showChangeFailure } from '@/common/http'
import { ask } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import type { VoucherProtocol } from './voucher-protocol'

/**
 * Asks, after a server task has approved a document, whether its prices should become the products' default purchase prices. The
 * document's settings decide whether to ask. This is the only chance, so after a failed request the question comes again.
 */
export async function offerDefaultPurchasePrices(page: VoucherProtocol): Promise<void> {
  const { form, settingForm } = page
  if (page.left || form.state !== 'AUDIT' || !settingForm.storeInOrderChangePurchasePrice) return
  if (!(await ask('是否将本次明细中的商品采购进价调整为默认进货价'))) return
  const reply = await sendWithMask('加载中', () =>
    $http.post('storeInOrders/saveAuditOrderByStoreIn', { orderId: form.id }),
  )
  if (isSuccess(reply)) {
    if (reply?.message) toastSuccess(reply.message, 3000)
    return
  }
  showChangeFailure(reply, '操作失败', 3000)
  await offerDefaultPurchasePrices(page)
}
