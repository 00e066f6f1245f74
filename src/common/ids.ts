/** An id as the key of a map or a set. The server sends ids as numbers and as texts, and none as empty, null or nothing. */
export const idKey = (id: unknown): string => String(id ?? '')

/** Whether two ids are the same one, or none is there on either side. */
export const sameId = (one: unknown, other: unknown): boolean => idKey(one) === idKey(other)

/** Whether an id names something: some records say with a 0 that it doesn't. */
export const isId = <Id>(id: Id): id is NonNullable<Id> => Boolean(id) && id !== '0'
