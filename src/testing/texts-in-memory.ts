import type { KeptTexts, StoreCondition } from '@/platform/kept-texts'

/** Creates a substitute for the phone's database that stores its texts in the map `stored`. */
export const createMemoryTexts = (stored: Map<string, string>): KeptTexts => {
  const isMet = (condition?: StoreCondition) => !condition || condition[1].includes(stored.get(condition[0]))
  const startsWithAny = (prefixes: readonly string[]) => (key: string) =>
    prefixes.some(prefix => key.startsWith(prefix))
  return {
    async write(put, removed = [], condition) {
      if (!isMet(condition)) return false
      for (const [key, text] of put) stored.set(key, typeof text === 'string' ? text : JSON.stringify(text))
      for (const key of removed) stored.delete(key)
      return true
    },
    read: async (...prefixes) => new Map([...stored].filter(([key]) => startsWithAny(prefixes)(key))),
    async remove(prefix, other, condition) {
      if (isMet(condition))
        for (const key of [...stored.keys()].filter(startsWithAny([prefix, other]))) stored.delete(key)
    },
  }
}
