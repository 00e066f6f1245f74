import { afterEach, beforeEach, vi } from 'vitest'
import { reloadDrafts } from '@/forms/drafts'
import { keptTexts } from '@/platform/kept-texts'
import { screens } from '@/platform/navigation'
import { createMemoryTexts } from './texts-in-memory'

/** Replaces the database on the phone with one in memory. Tests can mock `written`, to let writing fail or take long. */
export function useMemoryTexts() {
  const stored = new Map<string, string>()
  const texts = createMemoryTexts(stored)
  const { write } = texts
  const written = vi.fn(write)
  Object.assign(keptTexts, texts, { write: written })
  beforeEach(async () => {
    stored.clear()
    // also clears the list of drafts that an earlier test has left
    await reloadDrafts()
  })
  afterEach(endSession)
  return { stored, write, written }
}

/**
 * Leaves all screens without asking the user, so that drafts are kept. A screen may still write twice afterwards, each time after a
 * pause. The waiting time is long enough that this doesn't happen in the next test, even on a busy machine.
 */
export async function endSession(): Promise<void> {
  for (const { onLeave } of screens.splice(0)) for (const tell of onLeave) tell()
  for (let pause = 0; pause < 3; pause++) await new Promise(resolve => setTimeout(resolve, 60))
}
