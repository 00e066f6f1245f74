import { $http, isSuccess, loadWithSpinner, type ResponseEnvelope } from '@/common/http'
import { toNumber } from '@/common/number-format'
import { openDialog } from '@/platform/dialogs'
import { toast, toastFailure } from '@/platform/overlay'
import SyncForm from './SyncForm.vue'
import { SYNC_AGAIN_HINT, type SyncInfo } from './sync-task'

/**
 * How sending starts.
 * - "chooseDevices" is for the list of documents: the user selects the kinds of devices first.
 * - "startAtOnce" is for a document that was just approved: sending starts at once.
 */
type SyncMode = 'chooseDevices' | 'startAtOnce'

/** Opens the dialog that sends a document's new prices to the stores' devices, if any shelf labels or scales show the changed products. */
export async function openPriceSync(voucherId: string, mode: SyncMode): Promise<void> {
  const reply = await loadWithSpinner('加载中', () =>
    $http.get<SyncInfo>('voucher/goodsAdjustPriceVouchers/getSyncDatas', { voucherId }),
  )
  if (!isSuccess(reply)) {
    showLookupError(reply, mode)
    return
  }

  const info = reply?.content ?? {}
  const deviceCounts = [info.elecTagCount, info.elecScaleCount, info.scaleGroupCount]
  const hasAffectedDevices = deviceCounts.some(count => toNumber(count) > 0)
  if (hasAffectedDevices) {
    await openDialog(SyncForm, { voucherId, info, mode })
    return
  }
  // after an approval, the app has offered this by itself, so there is nothing to say
  const hasUserAsked = mode === 'chooseDevices'
  if (hasUserAsked) toast('暂无可同步商品')
}

/** Tells the user that the app couldn't look up the devices. */
function showLookupError(reply: ResponseEnvelope | undefined, mode: SyncMode): void {
  // the shelf labels may now show other prices than the tills
  if (mode === 'startAtOnce') toastFailure(`单据已审核，新价格未下发到电子价签和电子秤，${SYNC_AGAIN_HINT}`, 5000)
  // without a reply, the user has cancelled, or has already seen an error
  else if (reply) toastFailure(reply.message || '查询失败')
}
