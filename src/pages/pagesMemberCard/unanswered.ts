import { storage } from '@/platform/storage'

/**
 * What was sent for a card or a member and never answered, each with its time. It is marked before it is sent, and on the
 * device: whoever comes back after the app was closed is asked before the same is booked again. A day later it says nothing
 * any more.
 */
const KEY = 'unansweredCards'
const DAY = 24 * 3_600_000

function marks(): Record<string, number> {
  const stored = Object.entries(storage.getJson<Record<string, number>>(KEY) ?? {})
  return Object.fromEntries(stored.filter(([, at]) => Date.now() - at < DAY))
}

export const isUnanswered = (key: string): boolean => key in marks()

export function markUnanswered(key: string, open: boolean): void {
  const { [key]: _, ...others } = marks()
  storage.setJson(KEY, open ? { ...others, [key]: Date.now() } : others)
}
