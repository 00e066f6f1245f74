import { DateHelper } from '@/common/date-helper'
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
  const kept = await masked('加载中', () => keptTexts.read(entry)).catch(() => new Map<string, string>())
  return kept.get(entry) ?? storage.get(entry)
}

/** Marks what goes out next. False where the device can't keep the mark and the user would rather not send it. */
export async function markUnanswered(key: string): Promise<boolean> {
  const entry = entryOf(key)
  const now = new DateHelper().format('YYYY-MM-DD HH:mm')
  const kept = await keptTexts.write([[entry, now]]).then(
    () => true,
    () => storage.set(entry, now),
  )
  return kept || ask('本机存储不可用，若保存没有收到结果，重新打开后将无法提醒。是否继续保存?')
}

export function markAnswered(key: string): void {
  storage.remove(entryOf(key))
  void keptTexts.write([], [entryOf(key)]).catch(() => {})
}
