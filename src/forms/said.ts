import { normaliseValue } from '@/common/values'

/** Message when the record on the server has changed since this user last loaded or saved it. */
export const RECORD_CHANGED = '内容在上次保存后有变动'

/** A record's fields as texts, to compare two versions of the record. Empty fields and switches that are off are undefined. */
export type FieldTexts = Readonly<Record<string, string | undefined>>

export const toFieldTexts = (fields: object): FieldTexts =>
  Object.fromEntries(
    Object.entries(fields).map(([field, value]) => [field, (value !== false && normaliseValue(value)) || undefined]),
  )

/** Treats 0 and false like an empty field: requests leave them out, so the server may have no value there. */
const normalizeEmpty = (text: string | undefined) => (text === '0' || text === 'false' ? undefined : text)

/** Whether a colleague has changed one of these fields: its value `now` is in none of the versions that this user has loaded or sent. */
export const hasColleagueChange = (fields: readonly string[], now: FieldTexts, known: readonly FieldTexts[]): boolean =>
  fields.some(field => known.every(said => normalizeEmpty(said[field]) !== normalizeEmpty(now[field])))
