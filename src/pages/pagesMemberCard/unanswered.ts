import { DateHelper } from '@/common/date-helper'
import { isFailure, isSuccess, type ResponseEnvelope } from '@/common/http'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { runWithSpinner } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/**
 * Returns the key under which the phone keeps the timestamps of a change's unanswered requests. Each timestamp is saved before the request
 * is sent. So even if the app is closed before the response arrives, the user is asked before the same change is booked again.
 */
const getStorageKey = (requestKey: string) => `unansweredCards/${requestKey}`

/**
 * Returns the timestamps of the unanswered requests for this change, or an empty string if there are none. The app shows them when it asks
 * whether to send the change again. The user can then see whether a request is from today or from days ago.
 */
export async function readUnansweredTimestamps(requestKey: string): Promise<string> {
  const storageKey = getStorageKey(requestKey)
  const readSavedTimestamps = () => keptTexts.read(storageKey)
  // Try twice, because the database sometimes fails to open the first time.
  const reading = runWithSpinner('加载中', () => readSavedTimestamps().catch(readSavedTimestamps))
  const storedTexts = await reading.catch(() => new Map<string, string>())
  return storedTexts.get(storageKey) ?? storage.get(storageKey)
}

/** Saves the timestamps on the phone. Returns false if they will be lost when the app is closed. */
const saveTimestamps = (storageKey: string, timestamps: string): Promise<boolean> =>
  keptTexts.write([[storageKey, timestamps]]).then(
    () => true,
    () => storage.set(storageKey, timestamps),
  )

function restoreEarlierTimestamps(requestKey: string, earlierTimestamps: string): void {
  const storageKey = getStorageKey(requestKey)
  storage.remove(storageKey)
  if (earlierTimestamps) void saveTimestamps(storageKey, earlierTimestamps)
  else void keptTexts.write([], [storageKey]).catch(() => {})
}

/**
 * Adds the current time to the timestamps of unanswered requests for this change. Call this before sending the change. If the
 * phone can't save the timestamp, the user decides whether to send the change anyway. Returns whether to send it.
 */
export async function saveTimestampOrAskToSend(requestKey: string, earlierTimestamps: string): Promise<boolean> {
  const now = new DateHelper().format('YYYY-MM-DD HH:mm')
  const timestamps = earlierTimestamps ? `${earlierTimestamps}、${now}` : now
  const isStored = await runWithSpinner('加载中', () => saveTimestamps(getStorageKey(requestKey), timestamps))
  if (isStored) return true

  const shouldSend = await ask('本机无法存储数据，如果保存时断网，重新打开后不会提醒您核对。是否继续保存?')
  if (!shouldSend) restoreEarlierTimestamps(requestKey, earlierTimestamps)
  return shouldSend
}

/**
 * Updates the saved timestamps after a request. A success removes all of them. A rejection only removes the timestamp of the rejected
 * request, because earlier requests may have been carried out. Without a clear response, all timestamps stay.
 */
export function updateTimestampsAfterResponse(
  requestKey: string,
  earlierTimestamps: string,
  reply: ResponseEnvelope | undefined,
): void {
  if (isSuccess(reply)) restoreEarlierTimestamps(requestKey, '')
  else if (isFailure(reply)) restoreEarlierTimestamps(requestKey, earlierTimestamps)
}
