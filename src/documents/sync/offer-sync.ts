import { $http, isDone, reading } from '@/common/http'
import { toNumber } from '@/common/number-format'
import { open } from '@/platform/dialogs'
import { toast, toastFailure } from '@/platform/overlay'
import SyncForm from './SyncForm.vue'
import { BY_HAND, type SyncInfo } from './sync-task'

/**
 * Offers to send a document's new prices to the stores' devices, if they concern any. A list lets the user choose the
 * devices and says when there are none; after an audit the sending starts at once, or nothing happens. But where it isn't even
 * known what they concern, the user hears of it: his shelves show other prices than his tills by now.
 */
export async function offerSync(voucherId: string, mode: 'choose' | 'start'): Promise<void> {
  const reply = await reading('加载中', () =>
    $http.get<SyncInfo>('voucher/goodsAdjustPriceVouchers/getSyncDatas', { voucherId }),
  )
  if (mode === 'start' && !isDone(reply)) toastFailure(`单据已审核，新价格未下发到电子价签和电子秤，${BY_HAND}`, 5000)
  if (!reply) return
  const info = isDone(reply) ? (reply.content ?? {}) : undefined
  const concerned = [info?.elecTagCount, info?.elecScaleCount, info?.scaleGroupCount].some(count => toNumber(count) > 0)
  if (info && concerned) await open(SyncForm, { voucherId, info, mode })
  else if (mode === 'choose')
    toast(info ? '暂无可同步商品' : reply.message || '查询失败', undefined, info ? 'hint' : 'failure')
}
