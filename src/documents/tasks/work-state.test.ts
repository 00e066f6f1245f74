import { beforeEach, expect, test, vi } from 'vitest'
import { HttpClient } from '@/common/http'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { WorkState } from './work-state'

const post = vi.spyOn(HttpClient, 'post')
const OK = { status: 2000 }
const sorting = {
  ...{ workName: '分拣', requestPath: 'voucher/pickVouchers', closedState: 'OUT' },
  ...{ requestNames: { start: 'begin', finish: 'end' }, highlightedState: 'PICKING' as const },
}

const createTask = (handleState: string, more: object = {}) => ({
  ...{ selectId: '7', show: false, isScreenClosed: false, form: { state: 'AUDIT', handleState, handleStateText: '' } },
  ...{ init: vi.fn(async () => {}), onStateChanged: vi.fn(), ...more },
})
const getSentPaths = () => post.mock.calls.map(([path]) => path)
/** Answers the question whether to change the state, and returns its text. */
async function answer(yes: boolean): Promise<unknown> {
  await vi.waitFor(() => expect(dialogs).toHaveLength(1))
  const { props, close } = dialogs[0]!
  close(yes || undefined)
  return props.text
}

beforeEach(() => {
  post.mockResolvedValue(OK)
  overlay.toast = ''
  dialogs.splice(0)
})

test.each([
  ['is only viewed', createTask('PICKING', { show: true })],
  ['isn’t approved', createTask('NO', { form: { state: 'NOAUDIT', handleState: 'NO' } })],
])('the user can’t change the state of a task that %s', (_, task) => {
  const { canChangeTaskState, canWorkOnTask } = new WorkState(task, sorting)
  expect({ canChangeTaskState, canWorkOnTask }).toEqual({ canChangeTaskState: false, canWorkOnTask: false })
})

test('opening a task starts the work once, unless the task is only viewed or was started before', async () => {
  for (const task of [createTask('NO', { show: true }), createTask('PICKING')]) {
    await new WorkState(task, sorting).reportWorkStart()
  }
  expect(post).not.toHaveBeenCalled()

  const task = createTask('NO')
  const work = new WorkState(task, sorting)
  await Promise.all([work.reportWorkStart(), work.reportWorkStart()])
  expect([getSentPaths(), task.form]).toMatchObject([
    ['voucher/pickVouchers/7/begin'],
    { handleState: 'PICKING', handleStateText: '正在分拣' },
  ])
  expect(task.onStateChanged).toHaveBeenCalledOnce()

  // a colleague was faster: the reloaded task has the new state
  post.mockResolvedValue({ status: 5000, message: '单据已分拣' })
  const late = createTask('NO')
  await new WorkState(late, sorting).reportWorkStart()
  expect([late.form.handleState, late.init.mock.calls.length, overlay.toast]).toEqual(['NO', 1, '单据已分拣'])
  const closed = createTask('NO', { isScreenClosed: true })
  await new WorkState(closed, sorting).reportWorkStart()
  expect(closed.init).not.toHaveBeenCalled()
})

test('the user chooses the new state from a list, in which the current one is marked', async () => {
  const task = createTask('PICKING')
  const choosing = new WorkState(task, sorting).chooseTaskState()
  const { props, close } = dialogs[0]!
  expect(props).toMatchObject({
    ...{ title: '分拣状态', chosen: '正在分拣' },
    valueList: [
      { key: 'PICKING', text: '正在分拣' },
      { key: 'FINISH', text: '分拣完成' },
    ],
  })
  close()
  await choosing
  await new WorkState(createTask('OUT'), sorting).chooseTaskState()
  expect(dialogs).toEqual([])
})

test('finishing the work first asks the user, then saves the lines, and only then changes the state', async () => {
  const prepareToFinish = vi.fn(async () => true)
  const task = createTask('PICKING', { prepareToFinish })
  const work = new WorkState(task, sorting)
  const change = async (state: 'PICKING' | 'FINISH', yes = true) => {
    const changed = work.changeTaskState(state)
    return [await answer(yes), await changed, task.form.handleState]
  }
  expect(await work.changeTaskState('PICKING')).toBe(false)
  expect(await change('FINISH', false)).toEqual(['是否确认分拣成功?', false, 'PICKING'])
  expect(prepareToFinish).not.toHaveBeenCalled()
  // the lines couldn't be saved: the picker closes, so that the user sees them
  prepareToFinish.mockResolvedValueOnce(false)
  expect([await change('FINISH'), getSentPaths()]).toEqual([['是否确认分拣成功?', true, 'PICKING'], []])
  prepareToFinish.mockResolvedValue(true)
  expect([await change('FINISH'), overlay.toast]).toEqual([['是否确认分拣成功?', true, 'FINISH'], '分拣完成'])

  // resuming the work needs no saved lines
  prepareToFinish.mockClear()
  expect(await change('PICKING')).toEqual(['是否确认开始分拣?', true, 'PICKING'])
  expect(getSentPaths()).toEqual(['voucher/pickVouchers/7/end', 'voucher/pickVouchers/7/begin'])
  expect(prepareToFinish).not.toHaveBeenCalled()

  // after a failure, the task is loaded again, and may already have the new state
  post.mockResolvedValue({ status: 5000, message: '操作失败' })
  prepareToFinish.mockResolvedValue(true)
  expect(await change('FINISH')).toEqual(['是否确认分拣成功?', false, 'PICKING'])
  task.init.mockImplementation(async () => void Object.assign(task.form, { handleState: 'FINISH' }))
  expect(await change('FINISH')).toEqual(['是否确认分拣成功?', true, 'FINISH'])
})
