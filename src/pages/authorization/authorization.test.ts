// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test, vi } from 'vitest'
import { $http, type ResponseEnvelope } from '@/common/http'
import { overlay } from '@/platform/overlay'
import { pictures } from '@/platform/pictures'
import { openScreen, useStandInServer } from '@/testing/desk'
import { show } from '@/testing/show'
import AuthorizationCode from './index.vue'

const desk = useStandInServer()

const getRequestNames = async () => (await desk.getRequests('auth/')).map(({ path }) => path.split('/').pop())
function showCodeScreen() {
  openScreen('/pages/authorization/index')
  const screen = show(AuthorizationCode)
  return {
    ...screen,
    getCode: () => screen.getTexts('.code b')[0]!,
    async refresh() {
      const requestCount = (await getRequestNames()).length
      screen.find('.code')[0]!.click()
      await vi.waitFor(async () => expect((await getRequestNames()).length).toBeGreaterThan(requestCount))
      await vi.waitFor(() => expect(overlay.spinners).toEqual([]))
    },
  }
}

// a new code makes printed copies of the old one invalid
test('as long as the old code can’t be loaded, a tap doesn’t create a new one', async () => {
  await desk.sendCommand('on', { path: 'auth/getAuthCode', refuse: true, times: 2 })
  const { getCode, getTexts, refresh } = showCodeScreen()
  await vi.waitFor(async () => expect(await getRequestNames()).toHaveLength(1))
  await refresh()
  expect(getTexts('button:disabled')).toEqual(['下载授权码'])
  expect([getCode(), await getRequestNames()]).toEqual(['', ['getAuthCode', 'getAuthCode']])

  await refresh()
  const oldCode = getCode()
  expect(oldCode).toMatch(/^\d+$/)
  expect(await getRequestNames()).not.toContain('refreshAuthCode')
  expect(getTexts('button:disabled')).toEqual([])
  await refresh()
  expect(Number(getCode())).toBeGreaterThan(Number(oldCode))
})

test('the user can save the code as a picture, and sees whether this was successful', async () => {
  const { getCode, tap } = showCodeScreen()
  await expect.poll(getCode).not.toBe('')
  const savePicture = vi.spyOn(pictures, 'savePicture').mockResolvedValueOnce().mockRejectedValueOnce(new Error())
  await tap('下载授权码')
  await expect.poll(() => overlay.toast).toBe('下载成功')
  expect(savePicture.mock.lastCall).toEqual([expect.stringContaining(`?code=${getCode()}`), `授权码${getCode()}`])
  await tap('下载授权码')
  await expect.poll(() => overlay.toast).toBe('下载失败')
})

test('a response that arrives late doesn’t replace a newer code', async () => {
  let answer = (_: ResponseEnvelope) => {}
  vi.spyOn($http, 'get').mockReturnValueOnce(new Promise(resolve => (answer = resolve as typeof answer)))
  const { getCode, refresh } = showCodeScreen()
  await vi.waitFor(() => expect($http.get).toHaveBeenCalledOnce())
  await refresh()
  const code = getCode()
  answer({ status: 2000, content: 'outdated' })
  await new Promise(resolve => setTimeout(resolve))
  expect([code, getCode()]).toEqual([expect.stringMatching(/^\d+$/), code])
})

test('a new user gets their first code with one tap', async () => {
  await desk.sendCommand('on', { path: 'auth/getAuthCode', reply: { status: 2000 }, times: 2 })
  overlay.toast = ''
  const { getCode, refresh } = showCodeScreen()
  await vi.waitFor(async () => expect(await getRequestNames()).toHaveLength(1))
  await refresh()
  await expect.poll(getCode).not.toBe('')
  expect([overlay.toast, await getRequestNames()]).toEqual(['', ['getAuthCode', 'getAuthCode', 'refreshAuthCode']])
})
