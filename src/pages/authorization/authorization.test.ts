// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test, vi } from 'vitest'
import { $http, type ResponseEnvelope } from '@/common/http'
import { push } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { pictures } from '@/platform/pictures'
import { useStandInServer } from '@/testing/desk'
import { getShownLines, tap, useMountedApp } from '@/testing/mounted-app'

const desk = useStandInServer()
useMountedApp()

const getRequestNames = async () => (await desk.getRequests('auth/')).map(({ path }) => path.split('/').pop())
const refresh = async () => {
  const requestCount = (await getRequestNames()).length
  document.querySelector<HTMLElement>('.code')!.click()
  await vi.waitFor(async () => expect((await getRequestNames()).length).toBeGreaterThan(requestCount))
  await vi.waitFor(() => expect(overlay.spinners).toEqual([]))
}
const getCode = () => document.querySelector('.code b')!.textContent

test('a new code, which makes printed copies invalid, is only created if the user sees the old one, or if there is none', async () => {
  await desk.sendCommand('on', { path: 'auth/getAuthCode', refuse: true, times: 2 })
  await push('/pages/authorization/index')
  await vi.waitFor(async () => expect(await getRequestNames()).toHaveLength(1))
  await refresh()
  expect(getShownLines().at(-1)).toContain('(下载授权码)')
  expect([getCode(), await getRequestNames()]).toEqual(['', ['getAuthCode', 'getAuthCode']])

  await refresh()
  const oldCode = getCode()
  expect([oldCode, (await getRequestNames()).includes('refreshAuthCode')]).toEqual([
    expect.stringMatching(/^\d+$/),
    false,
  ])
  expect(getShownLines().at(-1)).toContain('[下载授权码]')
  await refresh()
  expect(Number(getCode())).toBeGreaterThan(Number(oldCode))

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
  await push('/pages/authorization/index')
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
  await push('/pages/authorization/index')
  await vi.waitFor(async () => expect(await getRequestNames()).toHaveLength(1))
  await refresh()
  await expect.poll(getCode).not.toBe('')
  expect([overlay.toast, await getRequestNames()]).toEqual(['', ['getAuthCode', 'getAuthCode', 'refreshAuthCode']])
})
