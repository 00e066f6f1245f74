import { DateHelper } from '@/common/date-helper'
import { isFailure, isSuccess, type ResponseEnvelope } from '@/common/http'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { runWithMask } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/**
 * Returns the key under which the phone stores when a change to a card was sent, until the server responds. This entry is written before
 * the request is sent. So even if the app is closed in between, the user is asked before the same change is booked a second time.
 */
const getEntryKey = (key: string) => `unansweredCards/${key}`

/**
 * Returns the times at which this change was sent without a response, or an empty text if there are none. The question to the user shows
 * them, because days later the user would think that it is about a change from today.
 */
export async function readUnansweredTimes(key: string): Promise<string> {
  const entry = getEntryKey(key)
  const read = () => keptTexts.read(entry)
  // Try twice: if the database can't be opened the first time, it may still contain the entry.
  const kept = await runWithMask('加载中', () => read().catch(read)).catch(() => new Map<string, string>())
  return kept.get(entry) ?? storage.get(entry)
}

/** Stores an entry on the phone. Returns false if it will be lost when the app is closed. */
const storeEntry = (entry: string, mark: string): Promise<boolean> =>
  keptTexts.write([[entry, mark]]).then(
    () => true,
    () => storage.set(entry, mark),
  )

function restoreEntry(key: string, earlierTimes: string): void {
  const entry = getEntryKey(key)
  storage.remove(entry)
  if (earlierTimes) void storeEntry(entry, earlierTimes)
  else void keptTexts.write([], [entry]).catch(() => {})
}

/**
 * Stores that a change is about to be sent, in addition to earlier ones without a response. Returns false if the phone can't store that
 * and the user decides not to send the change.
 */
export async function markUnanswered(key: string, earlierTimes: string): Promise<boolean> {
  const now = new DateHelper().format('YYYY-MM-DD HH:mm')
  const isStored = await runWithMask('加载中', () =>
    storeEntry(getEntryKey(key), earlierTimes ? `${earlierTimes}、${now}` : now),
  )
  const shouldSend = isStored || (await ask('本机存储不可用，若保存没有收到结果，重新打开后将无法提醒。是否继续保存?'))
  if (!shouldSend) restoreEntry(key, earlierTimes)
  return shouldSend
}

/**
 * Updates the stored times after a response. A success removes all of them. A rejection only removes the time of the rejected request,
 * because earlier ones may still have been carried out.
 */
export function markAnswered(key: string, earlierTimes: string, reply: ResponseEnvelope | undefined): void {
  if (isSuccess(reply)) restoreEntry(key, '')
  else if (isFailure(reply)) restoreEntry(key, earlierTimes)
}
