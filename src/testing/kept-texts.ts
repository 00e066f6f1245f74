import { afterEach, beforeEach, vi } from 'vitest'
import { reloadDrafts } from '@/forms/drafts'
import { keptTexts } from '@/platform/kept-texts'
import { screens } from '@/platform/navigation'
import { createMemoryTexts } from './texts-in-memory'

/**
 * Replaces the phone's database with one in memory. `written` is a mock: with it, tests can let writing fail or take long. `pause` is that of
 * `endSession` after each test.
 */
export function useMemoryTexts(pause?: number) {
  const stored = new Map<string, string>()
  const texts = createMemoryTexts(stored)
  const { write } = texts
  const written = vi.fn(write)
  Object.assign(keptTexts, texts, { write: written })
  beforeEach(async () => {
    stored.clear()
    // This also clears the list of drafts, which can contain those of an earlier test.
    await reloadDrafts()
  })
  afterEach(() => endSession(pause))
  return { stored, write, written }
}

/**
 * Closes all screens without asking the user, so that their drafts stay. A screen may still write twice afterwards, each time after a
 * pause. So this function waits, even on a busy machine long enough that no screen writes during the next test. Tests whose editors write
 * without a delay can use a shorter `pause`.
 */
export async function endSession(pause = 60): Promise<void> {
  for (const { onLeave } of screens.splice(0)) for (const listener of onLeave) listener()
  for (let count = 0; count < 3; count++) await new Promise(resolve => setTimeout(resolve, pause))
}
