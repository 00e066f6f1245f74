import { beforeEach, expect, test, vi } from 'vitest'
import { HttpClient, type ResponseEnvelope } from '@/common/http'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { openPriceSync } from './offer-sync'
import SyncForm from './SyncForm.vue'
import { SyncTask } from './sync-task'

const post = vi.spyOn(HttpClient, 'postJSON')
const get = vi.spyOn(HttpClient, 'get')
beforeEach(() => {
  vi.useFakeTimers()
  post.mockResolvedValue({ status: 2000, content: 'task' })
})

async function run(...replies: ResponseEnvelope[]) {
  for (const reply of replies) get.mockResolvedValueOnce(reply)
  // the shelf labels of a store, for which the previous sync has failed
  const elecConfigList = [{ status: 2 }]
  const kinds = { elecTagCount: 3, elecScaleCount: 0, hasElecTag: true, hasElecScale: true }
  const task = new SyncTask('7', { ...kinds, elecConfigList })
  void task.sendPrices()
  await vi.advanceTimersByTimeAsync(1000 * replies.length + 10)
  return {
    running: task.isRunning,
    hasFailed: task.hasFailed,
    told: task.progressCount,
    labels: task.labelState,
    toast: overlay.toast,
  }
}
const told = (content: object) => ({ status: 2000, content })

test('polling continues after an empty response, until the task has ended', async () => {
  // a report without a state doesn't change it
  const end = await run(told({ code: 1, step: 1, dzjqState: 2 }), {}, told({ code: '1', step: '4' }))
  expect(end).toEqual({ running: false, hasFailed: false, told: 2, labels: 2, toast: '同步完成' })
  expect(post).toHaveBeenCalledWith(expect.any(String), { voucherId: '7', hasElecTag: true, hasElecScale: false })
})

test('the sync succeeds only if no device of the selected kinds has failed', async () => {
  const end = { code: 1, step: 4, dzjqState: 2 }
  const [sent, failed] = [{ status: 1 }, { status: 2 }]
  expect(await run(told({ code: 0 }))).toMatchObject({ toast: '同步完成' })
  expect(await run(told({ ...end, eleResult: [sent], dzcResult: [failed] }))).toMatchObject({ toast: '同步完成' })
  expect(await run(told({ ...end, eleResult: [sent, failed] }))).toMatchObject({ labels: 2, toast: '同步失败' })
  expect(await run(told({ ...end, dzjqState: '-1' }))).toMatchObject({ toast: '同步失败' })
})

test('the user sees a message if the task fails, or if the server refuses to start it', async () => {
  expect(await run(told({ code: -1, dzjqState: -1 }))).toMatchObject({
    running: false,
    hasFailed: true,
    labels: -1,
    toast: '同步失败',
  })
  post.mockResolvedValue({ status: 5000, message: '价签服务未开通' })
  expect(await run()).toMatchObject({ running: false, labels: -1, toast: '价签服务未开通' })
})

test('if the user closes the dialog while prices are being sent, no message says that this has failed', async () => {
  overlay.toast = ''
  get.mockResolvedValue(told({ code: 1, step: 1 }))
  const task = new SyncTask('7', {})
  const sending = task.sendPrices()
  await vi.advanceTimersByTimeAsync(1500)
  task.stopPolling()
  await vi.advanceTimersByTimeAsync(1000)
  await sending
  expect([task.progressCount, overlay.toast]).toEqual([1, ''])
})

test('new prices can only be sent if they affect any kind of device', async () => {
  for (const devices of ['elecTagCount', 'elecScaleCount', 'scaleGroupCount']) {
    get.mockResolvedValueOnce(told({ [devices]: '1' }))
    void openPriceSync('7', 'startAtOnce')
    await vi.advanceTimersByTimeAsync(0)
    expect(dialogs.pop()?.component, devices).toBe(SyncForm)
  }
  // after an approval, the app offers this by itself, so it says nothing if there are no devices
  for (const [mode, message] of [
    ['startAtOnce', ''],
    ['chooseDevices', '暂无可同步商品'],
  ] as const) {
    overlay.toast = ''
    get.mockResolvedValueOnce(told({ elecTagCount: '0', elecScaleCount: 0 }))
    await openPriceSync('7', mode)
    expect([overlay.toast, dialogs]).toEqual([message, []])
  }
})
