import { beforeEach, vi } from 'vitest'
import { findDrafts } from '@/forms/drafts'
import { keptTexts } from '@/platform/kept-texts'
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
  return { stored, write, written }
}
