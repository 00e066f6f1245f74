import { afterEach, beforeEach, vi } from 'vitest'
import { findDrafts } from '@/forms/drafts'
import { keptTexts } from '@/platform/kept-texts'
import { screens } from '@/platform/navigation'
import { inMemory } from './texts-in-memory'

/** Keeps the texts of a test in memory. `written` can be told to fail, or to take its time. */
export function useKeptTexts() {
  const stored = new Map<string, string>()
  const texts = inMemory(stored)
  const { write } = texts
  const written = vi.fn(write)
  Object.assign(keptTexts, texts, { write: written })
  beforeEach(async () => {
    stored.clear()
    // what an earlier test has left is forgotten by the lists, too
    await findDrafts()
  })
  afterEach(endSession)
  return { stored, write, written }
}

/**
 * The session ends: nobody is asked, and what was entered is kept. A screen that was left may write twice more, after a pause
 * each: on a busy machine, too, that mustn't land in the next test.
 */
export async function endSession(): Promise<void> {
  for (const { onLeave } of screens.splice(0)) for (const tell of onLeave) tell()
  for (let pause = 0; pause < 3; pause++) await new Promise(resolve => setTimeout(resolve, 60))
}
