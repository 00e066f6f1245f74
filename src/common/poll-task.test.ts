import { beforeEach, expect, test, vi } from 'vitest'
import { NoResponseError, type ResponseEnvelope } from './http'
import { pollTask } from './poll-task'

beforeEach(() => void vi.useFakeTimers())

type Progress = { code: number }
const told = (code: unknown) => async () => ({ status: 2000, content: { code } as Progress })
const lost = () => Promise.reject(new NoResponseError())
const unknown = async (): Promise<ResponseEnvelope<Progress>> => ({ status: 2000, content: null as never })
const done = told(2)

/** Polls a task that sends these responses, the last one repeatedly. Returns its outcome and the number of polls. */
async function follow(...answers: (() => Promise<ResponseEnvelope<Progress>>)[]) {
  const requestProgress = vi.fn(() => (answers.length > 1 ? answers.shift()! : answers[0]!)())
  const end = pollTask({ requestProgress, hasEnded: ({ code }) => code !== 1, shouldContinue: () => true })
  await vi.advanceTimersByTimeAsync(60_000)
  return [await end, requestProgress.mock.calls.length]
}

test('polling continues without a connection, but ends after ten responses without progress', async () => {
  expect(await follow(...Array(30).fill(lost), done)).toEqual([{ code: 2 }, 31])
  expect(await follow(unknown, unknown, done)).toEqual([{ code: 2 }, 3])
  expect(await follow(unknown)).toEqual([undefined, 10])
  expect(await follow(...Array(9).fill(unknown), told(1), ...Array(9).fill(unknown), done)).toEqual([{ code: 2 }, 20])
})

test('the caller can stop the polling, for example when the user closes the dialog', async () => {
  const requestProgress = vi.fn(told(1))
  const onSecond = vi.fn()
  const shouldContinue = () => onSecond.mock.calls.length < 3
  const end = pollTask({ requestProgress, onSecond, hasEnded: () => false, shouldContinue })
  await vi.advanceTimersByTimeAsync(10_000)
  expect([await end, requestProgress.mock.calls.length]).toEqual([undefined, 2])
})

test('the progress code can be a string', async () => {
  expect(await follow(told('1'), told('2'))).toEqual([{ code: 2 }, 2])
})
