import { valueKey } from '@/common/values'

/** What is said of a record that no longer lies on the server as this user knows it. */
export const CHANGED = '内容在上次保存后有变动'

/** What a record's fields say, as texts to compare. A field that holds nothing has none, nor has a switch that is off. */
export type Said = Readonly<Record<string, string | undefined>>

export const saidBy = (fields: object): Said =>
  Object.fromEntries(
    Object.entries(fields).map(([field, value]) => [field, (value !== false && valueKey(value)) || undefined]),
  )

/** A save sends neither 0 nor "off": the server may hold nothing there just as well. */
const asSent = (text: string | undefined) => (text === '0' || text === 'false' ? undefined : text)

/** Whether the server says something of these fields that it can't have from this user: somebody else has changed them. */
export const isOvertaken = (fields: readonly string[], now: Said, known: readonly Said[]): boolean =>
  fields.some(field => known.every(said => asSent(said[field]) !== asSent(now[field])))
