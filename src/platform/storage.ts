/** Values that couldn't be stored because the phone's storage is full or blocked. They are lost when the app is closed. */
const temporaryValues = new Map<string, string>()

function getLocalStorage(): Storage | undefined {
  try {
    return globalThis.localStorage
  } catch {
    return undefined
  }
}

export const storage = {
  /** Returns a stored value, or an empty string if there is none. */
  get(key: string): string {
    const temporaryValue = temporaryValues.get(key)
    if (temporaryValue !== undefined) return temporaryValue
    try {
      return getLocalStorage()?.getItem(key) ?? ''
    } catch {
      return ''
    }
  },

  /** Stores a value. Returns false if it will be lost when the app is closed. */
  set(key: string, value: string): boolean {
    try {
      const target = getLocalStorage()
      if (!target) throw new Error('no storage')
      target.setItem(key, value)
      temporaryValues.delete(key)
      return true
    } catch {
      temporaryValues.set(key, value)
      return false
    }
  },

  remove(key: string): void {
    temporaryValues.delete(key)
    try {
      getLocalStorage()?.removeItem(key)
    } catch {
      // if the storage is blocked, it contains nothing to remove
    }
  },

  /** Returns the value that is stored as JSON. Returns undefined if there is none or it can't be parsed. */
  getJson<T>(key: string): T | undefined {
    return parseJson<T>(this.get(key))
  },

  setJson(key: string, value: unknown): boolean {
    return this.set(key, JSON.stringify(value))
  },
}

/**
 * Replaces `null` with undefined in all fields, at any depth. Modifies the given objects, because copying a document with 10,000 lines
 * would take longer than parsing it.
 */
function replaceNullsWithUndefined(value: unknown): void {
  if (Array.isArray(value)) {
    for (const row of value) if (row && typeof row === 'object') replaceNullsWithUndefined(row)
    return
  }
  const fields = value as Record<string, unknown>
  for (const key in fields) {
    const field = fields[key]
    if (field === null) fields[key] = undefined
    else if (typeof field === 'object') replaceNullsWithUndefined(field)
  }
}

/**
 * Parses JSON from the server or from the phone's storage. Returns undefined if the text can't be parsed. Fields that are `null` become
 * undefined, so that default values apply to them too.
 */
export function parseJson<T>(text: unknown): T | undefined {
  if (typeof text !== 'string' || text === '') return undefined
  try {
    const value = JSON.parse(text)
    replaceNullsWithUndefined(value)
    return value ?? undefined
  } catch {
    return undefined
  }
}
