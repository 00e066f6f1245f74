import { valueKey } from '@/common/values'

/** Message when the record on the server has changed since this user last loaded or saved it. */
export const CHANGED = '内容在上次保存后有变动'

/** A record's fields as texts, to compare two versions of the record. Empty fields and switches that are off are undefined. */
export type Said = Readonly<Record<string, string | undefined>>

export const saidBy = (fields: object): Said =>
  Object.fromEntries(
    Object.entries(fields).map(([field, value]) => [field, (value !== false && valueKey(value)) || undefined]),
  )

/** Treats 0 and false like an empty field: requests leave them out, so the server may have no value there. */
const asSent = (text: string | undefined) => (text === '0' || text === 'false' ? undefined : text)

/** Whether a colleague has changed one of these fields: its value `now` is in none of the versions that this user has loaded or sent. */
export const isOvertaken = (fields: readonly string[], now: Said, known: readonly Said[]): boolean =>
  fields.some(field => known.every(said => asSent(said[field]) !== asSent(now[field])))
