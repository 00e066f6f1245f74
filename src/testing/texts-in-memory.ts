import type { KeptTexts, StoreCondition } from '@/platform/kept-texts'

/** Replaces the phone's database of texts with the map `stored`. */
export const createMemoryTexts = (stored: Map<string, string>): KeptTexts => {
  const holds = (still?: StoreCondition) => !still || still[1].includes(stored.get(still[0]))
  const startsWithAny = (prefixes: readonly string[]) => (key: string) =>
    prefixes.some(prefix => key.startsWith(prefix))
  return {
    async write(put, removed = [], still) {
      if (!holds(still)) return false
      for (const [key, text] of put) stored.set(key, typeof text === 'string' ? text : JSON.stringify(text))
      for (const key of removed) stored.delete(key)
      return true
    },
    read: async (...prefixes) => new Map([...stored].filter(([key]) => startsWithAny(prefixes)(key))),
    async remove(prefix, other, still) {
      if (holds(still)) for (const key of [...stored.keys()].filter(startsWithAny([prefix, other]))) stored.delete(key)
    },
  }
}
