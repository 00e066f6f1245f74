/** Converts an id to a string, so that it can be a key of a map or set. The server sends the same id as a number or as a string. */
export const idToString = (id: unknown): string => String(id ?? '')

/** Whether two ids are equal. Two missing ids also count as equal. */
export const isSameId = (one: unknown, other: unknown): boolean => idToString(one) === idToString(other)

/** Whether there is an id. In some records, 0 means that there is none. */
export const isIdSet = <Id>(id: Id): id is NonNullable<Id> => Boolean(id) && id !== '0'
