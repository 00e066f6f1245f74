/** The phone's key-value storage of texts. A full or refused storage keeps the value for this visit only. */
const unsaved = new Map<string, string>()

function device(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}

export const storage = {
  get(key: string): string {
    const kept = unsaved.get(key)
    if (kept !== undefined) return kept
    try {
      return device()?.getItem(key) ?? ''
    } catch {
      return ''
    }
  },

  /** Stores a value; false where it is kept for this visit only. */
  set(key: string, value: string): boolean {
    try {
      const target = device()
      if (!target) throw new Error('no storage')
      target.setItem(key, value)
      unsaved.delete(key)
      return true
    } catch {
      unsaved.set(key, value)
      return false
    }
  },

  remove(key: string): void {
    unsaved.delete(key)
    try {
      device()?.removeItem(key)
    } catch {
      // a refused storage holds nothing either
    }
  },

  /** The record stored under `key`; broken text is as good as none. */
  getJson<T>(key: string): T | undefined {
    return parseJson<T>(this.get(key))
  },

  setJson(key: string, value: unknown): boolean {
    return this.set(key, JSON.stringify(value))
  },
}

/**
 * Empties the fields that are `null`, however deep they lie. They are emptied where they stand: in documents of ten thousand
 * lines, copies would take longer than the reading itself.
 */
function emptyNulls(value: unknown): void {
  if (Array.isArray(value)) {
    for (const row of value) if (typeof row === 'object') emptyNulls(row)
    return
  }
  const fields = value as Record<string, unknown>
  for (const key in fields) {
    const field = fields[key]
    if (field === null) fields[key] = undefined
    else if (typeof field === 'object') emptyNulls(field)
  }
}

/**
 * Reads what the server sent or the phone has stored. Bad text is as good as none, and a field that is `null` as good as
 * missing: defaults hold for both.
 */
export function parseJson<T>(text: unknown): T | undefined {
  if (typeof text !== 'string' || text === '') return undefined
  try {
    const value = JSON.parse(text)
    emptyNulls(value)
    return value ?? undefined
  } catch {
    return undefined
  }
}
