import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createScreen, screens, setUpNavigation } from '@/platform/navigation'
import { overlay, toast } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import {
  $http,
  catchNoResponseError,
  createServerUrl,
  isFailure,
  isSuccess,
  judgeBySuccessField,
  loadContentIfAllowed,
  loadContentOrShowError,
  loadWithSpinner,
  NoResponseError,
  showFailure,
  showWhyChangeFailed,
  treatContentAsSuccess,
  treatStatus200AsSuccess,
} from './http'

const server = vi.fn<typeof fetch>()
const load = vi.fn(async () => ({}))
const answer = (body: string, status = 200) => server.mockImplementation(async () => new Response(body, { status }))
const sent = () => server.mock.lastCall as [string, RequestInit & { headers: Record<string, string> }]

beforeEach(() => {
  vi.stubGlobal('fetch', server)
  answer('{"status":2000,"success":true}')
  setUpNavigation({ findRoute: () => ({ title: '', load }), leaveApp: () => {} })
})

afterEach(async () => {
  vi.useRealTimers()
  // after a session has expired, messages are suppressed until the next timeout
  await new Promise(resolve => setTimeout(resolve))
  toast('')
  screens.splice(0)
  for (const key of ['token', 'info', 'permissions', 'nowAccount']) storage.remove(key)
})

describe('requests', () => {
  const data = {
    nothing: undefined,
    none: null,
    empty: '',
    zero: 0,
    no: false,
    text: '0',
    blank: ' ',
    yes: true,
    list: [],
    record: { remark: '', count: 0 },
  }

  test('empty values are removed at the top level only, and empty lists are kept', async () => {
    await $http.postJSON('voucher/vouchers/create', data)
    expect(JSON.parse(String(sent()[1].body))).toEqual({
      text: '0',
      blank: ' ',
      yes: true,
      list: [],
      record: { remark: '', count: 0 },
    })
  })

  test.each([
    ['get', 'GET', 'application/x-www-form-urlencoded', undefined],
    ['post', 'POST', 'application/x-www-form-urlencoded', 'a=1+2'],
    ['put', 'PUT', 'application/x-www-form-urlencoded', 'a=1+2'],
    ['delete', 'DELETE', 'application/x-www-form-urlencoded', 'a=1+2'],
    ['putJSON', 'PUT', 'application/json', '{"a":"1 2"}'],
    ['postJSON', 'POST', 'application/json;charset=UTF-8', '{"a":"1 2"}'],
  ] as const)('%s sends the right method, headers and body', async (method, verb, type, body) => {
    storage.set('token', 'T1')
    await $http[method]('/share/x', { a: '1 2', b: '' })
    const [address, init] = sent()
    expect(address).toBe(`/management//share/x${method === 'get' ? '?a=1+2' : ''}`)
    expect(init).toMatchObject({ method: verb, body })
    expect(init.headers).toEqual({
      'X-Access-Platform': 'WECHAT',
      'X-Access-Token': 'T1',
      'X-Refresh-Token': '',
      'X-Access-Device': 'SL_ASSISTANT_WX',
      'content-Type': type,
    })
  })

  test('an identical request bypasses the browser cache only while the first one is pending', async () => {
    let reply!: (response: Response) => void
    server.mockReturnValueOnce(new Promise(resolve => (reply = resolve)))
    const first = $http.get('x')
    for (const path of ['x', 'x', 'y']) await $http.get(path)
    reply(new Response('{}'))
    await first
    await $http.get('x')
    const caches = server.mock.calls.map(([, init]) => init?.cache)
    expect(caches).toEqual(['default', 'no-store', 'no-store', 'default', 'default'])
  })

  test('an upload sends the session headers and leaves the content type to the browser', async () => {
    await $http.uploadFile('uploadAliyun/uploadFile', new Blob(['x']), 'a.png')
    expect((sent()[1].body as unknown as FormData).get('file')).toMatchObject({ name: 'a.png', size: 1 })
    expect(Object.keys(sent()[1].headers)).not.toContain('content-Type')
    expect(createServerUrl('share/barcode', { code: 'a&b' })).toBe('/management/share/barcode?code=a%26b')
    expect(decodeURIComponent(createServerUrl('x', { ids: ['1'] }))).toBe('/management/x?ids=["1"]')
  })
})

describe('responses', () => {
  test.each([
    ['HTML', '<html>502</html>', 502],
    ['empty', '', 200],
    ['null', 'null', 200],
    ['cut off', '{"status":2000,"cont', 200],
    ['from a gateway', '{"status":502,"error":"Bad Gateway","message":"x"}', 502],
  ])('a response that is %s counts as a failed request', async (_, body, status) => {
    answer(body, status)
    expect(await $http.get('x')).toEqual({ message: '请求失败' })
  })

  test('null fields count as missing at any depth', async () => {
    answer('{"status":2000,"error":null,"content":{"no":null,"rows":[{"unit":null,"count":0,"kind":{"text":null}}]}}')
    const { content } = await $http.get<{ no?: string; rows: { unit?: string }[] }>('x')
    const { no = 'A1', rows: [{ unit = '件', ...row } = {}] = [] } = content ?? {}
    expect([no, unit, row]).toEqual(['A1', '件', { count: 0, kind: {} }])
  })

  test('the HTTP status code is ignored', async () => {
    answer('{"status":5000,"message":"库存不足"}', 500)
    expect(await $http.get('x')).toEqual({ status: 5000, message: '库存不足' })
  })

  test('without a response, the user sees a message and the caller gets an error', async () => {
    server.mockRejectedValue(new TypeError('Failed to fetch'))
    await expect($http.get('x')).rejects.toBeInstanceOf(NoResponseError)
    expect(overlay.toast).toBe('请求失败')
    expect(await catchNoResponseError($http.get('x'))).toBeUndefined()
    // any other error is a fault of the app
    await expect(catchNoResponseError(Promise.reject(new TypeError('x')))).rejects.toThrow('x')
  })

  test('a request times out after a minute', async () => {
    vi.useFakeTimers()
    // ignores the abort signal, as the requests of an installed app do
    server.mockImplementation(() => new Promise(() => {}))
    const outcome = vi.fn()
    void catchNoResponseError($http.get('x')).then(outcome)
    await vi.advanceTimersByTimeAsync(59_999)
    expect(outcome).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(outcome).toHaveBeenCalledWith(undefined)
  })
})

describe('a wait that the user cancelled', () => {
  const lost = () => Promise.reject(new TypeError('Failed to fetch'))
  /** Cancels a wait that sends two requests in a row, and only then lets the first response arrive. */
  async function givenUp(first: () => Promise<Response>): Promise<void> {
    let answered = () => {}
    server.mockReturnValueOnce(new Promise(resolve => (answered = () => resolve(first()))))
    const waited = loadWithSpinner(
      '加载中',
      async () => (await loadContentOrShowError('x')) && loadContentOrShowError('y'),
    )
    overlay.spinners[0]!.cancel!()
    expect([await waited, overlay.spinners]).toEqual([undefined, []])
    toast('保存成功')
    answered()
    await new Promise(resolve => setTimeout(resolve))
  }

  test.each([
    ['is lost', lost],
    ['comes from a gateway', async () => new Response('<html>504</html>')],
    ['reports a failure', async () => new Response('{"status":5000,"message":"库存不足"}')],
    ['arrives after all', async () => new Response('{"status":2000,"content":{}}')],
  ])('sends no further request and shows no message if the response %s', async (_, first) => {
    server.mockClear()
    await givenUp(first)
    expect([overlay.toast, server.mock.calls.length]).toEqual(['保存成功', 1])
  })

  test('does not hide failures of other requests or an expired session', async () => {
    let lose = () => {}
    server.mockReturnValueOnce(new Promise(resolve => (lose = () => resolve(lost()))))
    const before = catchNoResponseError($http.get('z'))
    await givenUp(lost)
    lose()
    await before
    expect(overlay.toast).toBe('请求失败')
    storage.set('token', 'T1')
    await givenUp(async () => new Response('{"status":4010}'))
    expect(overlay.toast).toBe('登录已失效，请重新登录')
  })
})

describe('an expired session', () => {
  const paths = () => screens.map(({ path }) => path)

  test('does not reload the sign-in screen if that is open; the caller shows the error there', async () => {
    screens.push(createScreen('/pages/index/index'))
    storage.set('token', 'old')
    answer('{"status":4010,"message":"密码错误"}')
    showFailure(await $http.post('signin'), '请求失败')
    expect([overlay.toast, storage.get('token'), load.mock.calls.length]).toEqual(['密码错误', '', 0])
  })

  test('opens the sign-in screen only once if ten responses report it, and deletes the user data', async () => {
    for (const key of ['token', 'info', 'permissions', 'nowAccount']) storage.set(key, 'x')
    answer('{"status":"4010","message":"请重新登录"}')
    const { toastCount } = overlay
    const asked = loadContentOrShowError('x')
    const replies = await Promise.all(Array.from({ length: 10 }, () => $http.get('x')))
    expect(await asked).toBeUndefined()
    expect([overlay.toast, overlay.toastCount - toastCount]).toEqual(['登录已失效，请重新登录', 1])
    await vi.waitFor(() => expect(paths()).toEqual(['/pages/index/index']))
    expect(load).toHaveBeenCalledOnce()
    expect(replies[9]?.message).toBe('请重新登录')
    expect(['token', 'info', 'permissions', 'nowAccount'].map(storage.get)).toEqual(['', '', '', ''])
  })

  test('does not end a newer session when a late response arrives', async () => {
    let reply!: (response: Response) => void
    server.mockReturnValue(new Promise(resolve => (reply = resolve)))
    storage.set('token', 'old')
    const late = $http.get('x')
    storage.set('token', 'new')
    reply(new Response('{"status":4010}'))
    await late
    expect(storage.get('token')).toBe('new')
    expect(paths()).toEqual([])
  })
})

test.each([
  { reply: { status: 2000 }, done: true, refused: false },
  { reply: { status: 2000, success: false }, done: false, refused: true },
  { reply: { status: 500, success: true }, done: false, refused: true },
  { reply: { success: false }, done: false, refused: true },
  { reply: { status: null, success: true }, done: true, refused: false },
  { reply: { status: 200, success: true }, done: false, refused: true },
  { reply: { message: '请求失败' }, done: false, refused: false },
  { reply: undefined, done: false, refused: false },
])('$reply is a success: $done, a failure: $refused', ({ reply, done, refused }) => {
  const told = reply as Parameters<typeof isSuccess>[0]
  expect([isSuccess(told), isFailure(told)]).toEqual([done, refused])
})

test.each([
  { reply: { status: 200, success: true }, judged: treatStatus200AsSuccess, done: true },
  { reply: { status: 2000, success: true }, judged: treatStatus200AsSuccess, done: true },
  { reply: { status: 200, success: true }, judged: judgeBySuccessField, done: true },
  { reply: { status: 2000 }, judged: judgeBySuccessField, done: true },
  { reply: { status: 2000, success: false, content: 'A1' }, judged: judgeBySuccessField, done: false },
  { reply: { status: 500, content: 'A1' }, judged: judgeBySuccessField, done: false },
  { reply: { status: 500, content: 'A1' }, judged: treatContentAsSuccess, done: true },
  { reply: { status: 2000, success: false, content: 'A1' }, judged: treatContentAsSuccess, done: false },
  { reply: { status: 500, success: true }, judged: treatContentAsSuccess, done: false },
  { reply: { status: 200, success: true }, judged: treatContentAsSuccess, done: true },
])('$reply is a success according to $judged.name: $done', async ({ reply, judged, done }) => {
  answer(JSON.stringify(reply))
  expect(isSuccess(await judged($http.get('x')))).toBe(done)
})

test.each([
  { reply: { status: 5000, message: '库存不足' }, message: '库存不足', messageAfterChange: '库存不足' },
  { reply: { status: 5000 }, message: '保存失败', messageAfterChange: '保存失败' },
  // the message of a success is no reason for a failure
  { reply: { status: 2000, message: '成功' }, message: '保存失败', messageAfterChange: '请求失败' },
  // an unclear response: the change may have been made
  { reply: { message: '超时' }, message: '超时', messageAfterChange: '请求失败' },
  { reply: undefined, message: '', messageAfterChange: '' },
])('the message about a failed request with the response $reply', ({ reply, message, messageAfterChange }) => {
  toast('')
  showFailure(reply, '保存失败')
  expect(overlay.toast).toBe(message)
  toast('')
  showWhyChangeFailed(reply, '保存失败')
  expect(overlay.toast).toBe(messageAfterChange)
})

test.each([
  { reply: { status: 2000, content: { a: 1 } }, content: { a: 1 }, contentOrDefault: { a: 1 }, ifAllowed: { a: 1 } },
  { reply: { status: 2000 }, error: '查询失败', contentOrDefault: [], ifAllowed: {} },
  { reply: { status: 5000, message: '无权限', content: { a: 1 } }, error: '无权限', ifAllowed: {} },
  { reply: { message: '超时' }, error: '超时' },
])('the content that is loaded from the response $reply', async ({ reply, error = '', ...expected }) => {
  answer(JSON.stringify(reply))
  const content = await loadContentOrShowError('x')
  expect(overlay.toast).toBe(error)
  const contentOrDefault = await loadContentOrShowError<object>('x', {}, { defaultContent: [] })
  expect({ content, contentOrDefault, ifAllowed: await loadContentIfAllowed('x') }).toEqual(expected)
})
