import { DateHelper } from '@/common/date-helper'
import { isDone, isRefused, type ResponseEnvelope } from '@/common/http'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { masked } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/**
 * What was sent for a card or a member and never answered. It is marked on the device before it is sent: whoever comes
 * back after the app was closed, however much later, is asked before the same is booked again.
 */
const entryOf = (key: string) => `unansweredCards/${key}`

/** When it was sent, if it was never answered. The user is told: days later he would think of today's. */
export async function unansweredSince(key: string): Promise<string> {
  const entry = entryOf(key)
  const read = () => keptTexts.read(entry)
  // a database that didn't open the first time may hold the mark all the same
  const kept = await masked('加载中', () => read().catch(read)).catch(() => new Map<string, string>())
  return kept.get(entry) ?? storage.get(entry)
}

/** True where the mark outlives the app. */
const write = (entry: string, mark: string): Promise<boolean> =>
  keptTexts.write([[entry, mark]]).then(
    () => true,
    () => storage.set(entry, mark),
  )

function putBack(key: string, earlier: string): void {
  const entry = entryOf(key)
  storage.remove(entry)
  if (earlier) void write(entry, earlier)
  else void keptTexts.write([], [entry]).catch(() => {})
}

/**
 * Marks what goes out next, beside what was never answered before it. False where the device can't keep the mark and the
 * user would rather not send it.
 */
export async function markUnanswered(key: string, earlier: string): Promise<boolean> {
  const now = new DateHelper().format('YYYY-MM-DD HH:mm')
  const kept = await masked('加载中', () => write(entryOf(key), earlier ? `${earlier}、${now}` : now))
  const goes = kept || (await ask('本机存储不可用，若保存没有收到结果，重新打开后将无法提醒。是否继续保存?'))
  if (!goes) putBack(key, earlier)
  return goes
}

/** A success settles all that was open; a refusal says nothing of what was sent before. */
export function markAnswered(key: string, earlier: string, reply: ResponseEnvelope | undefined): void {
  if (isDone(reply)) putBack(key, '')
  else if (isRefused(reply)) putBack(key, earlier)
}
