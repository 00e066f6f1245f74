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
 * Whether a colleague has changed one of these fields: its value on the server differs from every version that this user has loaded or
 * sent. Here, 0 is the same as an empty value, because requests leave out both.
 */
export function hasColleagueChange(
  fields: readonly string[],
  serverVersion: FieldTexts,
  knownVersions: readonly FieldTexts[],
): boolean {
  return fields.some(field => {
    const serverValue = treatZeroAsEmpty(serverVersion[field])
    const isKnownValue = knownVersions.some(known => treatZeroAsEmpty(known[field]) === serverValue)
    return !isKnownValue
  })
}
