import type { KeptTexts } from '@/platform/kept-texts'

/** Keeps texts in `stored`, where a phone has a database. */
export const inMemory = (stored: Map<string, string>): KeptTexts => ({
  async write(put, removed = []) {
    for (const [key, text] of put) stored.set(key, text)
    for (const key of removed) stored.delete(key)
  },
  read: async prefix => new Map([...stored].filter(([key]) => key.startsWith(prefix))),
  async remove(...prefixes) {
    for (const key of [...stored.keys()]) if (prefixes.some(prefix => key.startsWith(prefix))) stored.delete(key)
  },
})
