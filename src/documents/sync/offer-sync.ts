import { $http, isDone, reading } from '@/common/http'
import { toNumber } from '@/common/number-format'
import { open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import SyncForm from './SyncForm.vue'
import type { SyncInfo } from './sync-task'

/**
 * Offers to send a document's new prices to the stores' devices, if they concern any. A list lets the user choose the
 * devices and says when there are none; after an audit the sending starts at once, or nothing happens.
 */
export async function offerSync(voucherId: string, mode: 'choose' | 'start'): Promise<void> {
  const reply = await reading('加载中', () =>
    $http.get<SyncInfo>('voucher/goodsAdjustPriceVouchers/getSyncDatas', { voucherId }),
  )
  if (!reply) return
  const info = isDone(reply) ? (reply.content ?? {}) : undefined
  const concerned = [info?.elecTagCount, info?.elecScaleCount, info?.scaleGroupCount].some(count => toNumber(count) > 0)
  if (info && concerned) await open(SyncForm, { voucherId, info, mode })
  else if (mode === 'choose')
    toast(info ? '暂无可同步商品' : reply.message || '查询失败', undefined, info ? 'hint' : 'failure')
}
