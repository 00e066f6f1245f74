import { $http, isSuccess, sendWithSpinner, showWhyChangeFailed } from '@/common/http'
import { ask } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import type { VoucherProtocol } from './voucher-protocol'

/** Asks whether the prices of an approved document should become the products' default purchase prices, if the settings provide for it. */
export async function offerToUpdateDefaultPrices(page: VoucherProtocol): Promise<void> {
  const { form, settingForm } = page
  const isOffered = form.state === 'AUDIT' && settingForm.storeInOrderChangePurchasePrice
  if (page.isScreenClosed || !isOffered) return

  const isConfirmed = await ask('是否将本次明细中的商品采购进价调整为默认进货价')
  if (!isConfirmed) return

  const reply = await sendWithSpinner('加载中', () =>
    $http.post('storeInOrders/saveAuditOrderByStoreIn', { orderId: form.id }),
  )
  if (isSuccess(reply)) {
    if (reply?.message) toastSuccess(reply.message, 3000)
    return
  }

  showWhyChangeFailed(reply, '操作失败', 3000)
  // ask again at once, because there is no later opportunity
  await offerToUpdateDefaultPrices(page)
}
