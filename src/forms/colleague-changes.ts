import { normaliseValue } from '@/common/values'

/** Message when the record on the server has changed since this user last loaded or saved it. */
export const RECORD_CHANGED = '内容在上次保存后有变动'

/** The fields of a record as strings, to compare two versions of it. Empty fields and switches that are off are undefined. */
export type FieldTexts = Readonly<Record<string, string | undefined>>

export const toFieldTexts = (fields: object): FieldTexts =>
  Object.fromEntries(
    Object.entries(fields).map(([field, value]) => [field, (value !== false && normaliseValue(value)) || undefined]),
  )

/** Makes 0 and false equal to an empty field. Requests don't contain such values, so the server may have stored none. */
const treatZeroAsEmpty = (text: string | undefined) => (text === '0' || text === 'false' ? undefined : text)

/**
 * Whether a colleague has changed one of these fields. This is so if the field's current value on the server differs from all versions that
 * this user has loaded or sent.
 */
export const hasColleagueChange = (
  fields: readonly string[],
  current: FieldTexts,
  knownVersions: readonly FieldTexts[],
): boolean =>
  fields.some(field =>
    knownVersions.every(known => treatZeroAsEmpty(known[field]) !== treatZeroAsEmpty(current[field])),
  )
