/** Converts an id to a string, for use as a key. The server sends the same id sometimes as a number, sometimes as a string. */
export const idToString = (id: unknown): string => String(id ?? '')

/** Whether two ids are equal. Two missing ids also count as equal. */
export const isSameId = (a: unknown, b: unknown): boolean => idToString(a) === idToString(b)

/** Whether a field contains an id. In some records, 0 means that there is none. */
export const isIdSet = <Id>(id: Id): id is NonNullable<Id> => Boolean(id) && id !== '0'
