import type { KeptTexts, StoreCondition } from '@/platform/kept-texts'

/** Creates a substitute for the phone's database that stores its texts in the map `stored`. */
export const createMemoryTexts = (stored: Map<string, string>): KeptTexts => {
  const isMet = (condition?: StoreCondition) =>
    !condition || condition.expectedTexts.includes(stored.get(condition.key))
  const startsWithAny = (prefixes: readonly string[]) => (key: string) =>
    prefixes.some(prefix => key.startsWith(prefix))
  return {
    async write(entries, removedKeys = [], condition) {
      if (!isMet(condition)) return false
      for (const { key, value } of entries) stored.set(key, typeof value === 'string' ? value : JSON.stringify(value))
      for (const key of removedKeys) stored.delete(key)
      return true
    },
    read: async (...prefixes) => new Map([...stored].filter(([key]) => startsWithAny(prefixes)(key))),
    async remove(prefix, other, condition) {
      if (isMet(condition))
        for (const key of [...stored.keys()].filter(startsWithAny([prefix, other]))) stored.delete(key)
    },
  }
}
