// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { shallowReactive } from 'vue'
import { createScreen, screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { markScreenAsTouched, registerCodeUnlessRepeated } from '@/platform/scans'
import { getText, settle, show } from '@/testing/show'
import TaskScreen from './TaskScreen.vue'
import { filterRows, type Task } from './task'

interface Row {
  name: string
  code: string
}

const rows: Row[] = [
  { name: '苹果', code: 'AP1' },
  { name: '香蕉', code: 'BA2' },
]
const remove = vi.fn()
const actions = {
  ...{ init: vi.fn(), goBack: vi.fn(), openOrCompleteRow: vi.fn(), startSavingDrafts: vi.fn() },
  ...{ chooseStore: vi.fn(), chooseTaskState: vi.fn(), print: vi.fn(), useCamera: vi.fn(), save: vi.fn() },
}

const createTask = () => ({
  ...actions,
  title: '分拣',
  loading: 'running' as Task['loading'],
  getMenuEntries: () => [{ text: '打印', run: actions.print }],
  header: {
    ...{ name: '人民路店', caption: 'FJ001' },
    infos: [
      { label: '仓库', text: '一号仓' },
      { label: '备注', text: '加急', isHiddenWhenCollapsed: true },
      { label: '机构', text: '全部', openPicker: actions.chooseStore },
    ],
    stateButton: {
      ...{ label: '正在分拣', isHighlighted: true, canChangeTaskState: true, hasChoices: true },
      chooseTaskState: actions.chooseTaskState,
    },
  },
  isViewOnly: false,
  showsReadOnlyDraft: false,
  search: '',
  searchHint: '请输入商品简码搜索',
  allRows: rows,
  get rows(): readonly Row[] {
    return filterRows(this.allRows, this.search, 'name', 'code')
  },
  handleCode: vi.fn((code: string) => code === 'AP1'),
  toolButtons: [{ icon: 'iconsaoma', label: '扫码', run: actions.useCamera }],
  textLinesPerRow: 1,
  describeRow: (row: Row) => ({
    ...{ name: row.name, note: row.code, tint: 'short' as const },
    values: [{ label: '已拣', text: '3' }],
    deleteOrReset: () => remove(row),
  }),
  totals: [{ label: '品种', text: '2' }],
  getFooterButtons: () => [{ text: '保存', run: actions.save }],
  highlightedLine: undefined as number | undefined,
  openedList: undefined as Task['openedList'],
})
type TestTask = ReturnType<typeof createTask>

let page: TestTask
let screen: ReturnType<typeof show>

beforeEach(async () => {
  document.documentElement.style.fontSize = '50px'
  screens.splice(0, screens.length, createScreen('/pages/delivery/sortingTask/add'))
  overlay.unknownCodes = undefined
  page = shallowReactive(createTask())
  // `mockReset` has removed the behaviour of the function above
  page.handleCode.mockImplementation(code => code === 'AP1')
  screen = show(TaskScreen, { page })
  await settle()
})
afterEach(() => {
  screens.splice(0)
  markScreenAsTouched()
})

const load = async (loading: Task['loading'] = 'done') => {
  page.loading = loading
  await settle()
}
const isShown = (text: string) => screen.getText().includes(text)
const tapSecondRow = async () => {
  screen.find('.short')[1]!.click()
  await settle()
}
const field = () => screen.find<HTMLTextAreaElement>('textarea')[0]
/** Submits a code in the search field. */
async function enterCode(code: string, isScanned = false): Promise<void> {
  registerCodeUnlessRepeated(code.trim(), { isScanned })
  field()!.value = code
  field()!.dispatchEvent(new Event('input'))
  field()!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  await settle()
}

test('the rows appear once they are loaded, stay during a reload, and can be loaded again after an error', async () => {
  expect([isShown('苹果'), actions.init.mock.calls.length, actions.startSavingDrafts.mock.calls.length]).toEqual([
    false,
    1,
    1,
  ])
  await load('failed')
  expect(isShown('苹果')).toBe(false)
  screen.find('button').at(-1)!.click()
  expect(actions.init).toHaveBeenCalledTimes(2)
  await load()
  expect(screen.getTexts('.short')).toEqual(['1 苹果 AP1 已拣： 3', '2 香蕉 BA2 已拣： 3'])
  expect(screen.getTexts('.totals')).toEqual(['品种： 2'])
  await load('running')
  expect(isShown('苹果')).toBe(true)
})

test('some details in the header only appear after a tap, and the user can change others', async () => {
  await load()
  expect(screen.getTexts('header p')).toEqual(['仓库： 一号仓'])
  await screen.tap('FJ001')
  expect(screen.getTexts('header p')).toEqual(['仓库： 一号仓 备注： 加急'])
  await screen.tap('机构')
  await screen.tap('正在分拣')
  await screen.tap('扫码')
  await screen.tap('保存')
  const { chooseStore, chooseTaskState, useCamera, save } = actions
  for (const action of [chooseStore, chooseTaskState, useCamera, save]) expect(action).toHaveBeenCalledOnce()
})

test('a tap on a row opens it, unless the task is only viewed', async () => {
  await load()
  await tapSecondRow()
  expect(actions.openOrCompleteRow.mock.calls).toEqual([[rows[1]]])
  await screen.tap('删除苹果')
  expect([remove.mock.calls, actions.openOrCompleteRow.mock.calls.length]).toEqual([[[rows[0]]], 1])

  page.isViewOnly = true
  await settle()
  await tapSecondRow()
  expect([actions.openOrCompleteRow.mock.calls.length, field()]).toEqual([1, undefined])
})

test('a draft that can only be viewed says so, instead of the state of the task', async () => {
  page.showsReadOnlyDraft = true
  await load()
  expect(screen.getTexts('.state:disabled')).toEqual(['未保存'])
})

test('a code opens its row, and any other text filters the rows', async () => {
  await load()
  await enterCode('香')
  expect([page.search, screen.find('.short').length, field()!.value]).toEqual(['香', 1, '香'])
  await enterCode(' AP1 ')
  expect([page.handleCode.mock.lastCall, page.search, field()!.value]).toEqual([['AP1'], '', ''])
  page.handleCode.mockClear()
  await enterCode('  ')
  expect([page.handleCode.mock.calls, page.search]).toEqual([[], ''])

  // the user sees the result of a typed code
  await enterCode('XX9')
  expect([screen.find('.short').length, overlay.unknownCodes]).toEqual([0, undefined])
  // similar rows are shown, so the code isn't unknown
  await enterCode('BA', true)
  expect([screen.find('.short').length, overlay.unknownCodes]).toEqual([1, undefined])
  await enterCode('XX8', true)
  expect(overlay.unknownCodes?.text).toBe('未查询到商品：XX8')
})

test('typed text filters the rows after a short pause, and at once when it is cleared', async () => {
  await load()
  vi.useFakeTimers()
  const type = async (text: string, pause: number) => {
    field()!.value = text
    field()!.dispatchEvent(new Event('input'))
    await settle()
    await vi.advanceTimersByTimeAsync(pause)
    return page.search
  }
  expect([await type('苹', 200), await type('苹果', 200), await type('苹果', 60), await type('', 0)]).toEqual([
    '',
    '',
    '苹果',
    '',
  ])
})

test('if a row needs attention, the search that may hide it ends', async () => {
  await load()
  await enterCode('香')
  page.highlightedLine = 0
  await settle()
  expect([page.search, page.highlightedLine, screen.find('.short').length]).toEqual(['', undefined, 2])
})

test('the lines of an open row cover the list', async () => {
  await load()
  const line = { name: '解放路店', code: '0002' }
  page.openedList = shallowReactive(Object.assign(createTask(), { allRows: [line] })) as never
  await settle()
  const faces = screen.find('.face')
  expect(faces.map(face => face.style.display)).toEqual(['none', ''])
  expect(getText(faces[1]!)).toContain('解放路店')
})
