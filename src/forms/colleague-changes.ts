import { toComparableString } from '@/common/values'

/** Message for the user: a colleague has changed the record since the user last loaded or saved it. */
export const RECORD_CHANGED = '内容在上次保存后有变动'

/** A record's fields as strings, for comparing two versions of the record. Empty fields and switches that are off are undefined. */
export type FieldTexts = Readonly<Record<string, string | undefined>>

export function convertFieldsToTexts(fields: object): FieldTexts {
  const convertToText = (value: unknown) => (value === false ? undefined : toComparableString(value) || undefined)
  return Object.fromEntries(Object.entries(fields).map(([field, value]) => [field, convertToText(value)]))
}

const treatZeroAsEmpty = (text: string | undefined) => (text === '0' || text === 'false' ? undefined : text)

/**
 * Returns those `fields` that a colleague has changed: their values on the server differ from every version that this user has loaded or
 * sent. Here, 0 is the same as an empty value, because requests leave out both.
 */
export function findFieldsChangedByColleague(
  fields: readonly string[],
  serverVersion: FieldTexts,
  knownVersions: readonly FieldTexts[],
): string[] {
  return fields.filter(field => {
    const serverValue = treatZeroAsEmpty(serverVersion[field])
    const isKnownValue = knownVersions.some(known => treatZeroAsEmpty(known[field]) === serverValue)
    return !isKnownValue
  })
}

/** Whether a colleague has changed one of these fields. */
export const hasColleagueChange = (...versions: Parameters<typeof findFieldsChangedByColleague>): boolean =>
  findFieldsChangedByColleague(...versions).length > 0
