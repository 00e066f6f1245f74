import { beforeEach, vi } from 'vitest'
import { type KeptTexts, keptTexts } from '@/platform/kept-texts'

/** Keeps the texts of a test in memory, where a phone has a database. `written` can be told to fail, or to take its time. */
export function useKeptTexts() {
  const stored = new Map<string, string>()
  const write: KeptTexts['write'] = async (put, removed = []) => {
    for (const [key, text] of put) stored.set(key, text)
    for (const key of removed) stored.delete(key)
  }
  const written = vi.fn(write)
  Object.assign(keptTexts, {
    write: written,
    read: async prefix => new Map([...stored].filter(([key]) => key.startsWith(prefix))),
    async remove(prefix) {
      for (const key of [...stored.keys()]) if (key.startsWith(prefix)) stored.delete(key)
    },
  } satisfies KeptTexts)
  beforeEach(() => {
    stored.clear()
    written.mockReset().mockImplementation(write)
  })
  return { stored, write, written }
}
