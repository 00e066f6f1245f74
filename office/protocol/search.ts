import type { Row } from './http.ts'

export interface Page<T> {
  content: T[]
  total: number
  index: number
}

/** Returns one page of a list. The names of the parameters for page number and size depend on the screen. */
export function paginate<T>(rows: readonly T[], query: Row): Page<T> {
  const index = Number(query['page.pn'] ?? query.pageNum ?? query.pageNumber) || 1
  const size = Number(query['page.size'] ?? query.pageSize) || 20
  return { content: rows.slice((index - 1) * size, index * size), total: rows.length, index }
}

/** Whether a time is between the start and end dates of a query. */
export function isInDateRange(time: unknown, { startTime, endTime }: Row): boolean {
  const text = String(time ?? '')
  return text >= String(startTime ?? '') && (!endTime || text.slice(0, 10) <= String(endTime).slice(0, 10))
}

/** Search fields whose value is in a row's field with another name. */
const rowFieldNames: Record<string, readonly string[]> = {
  orgId: ['merchantId'],
  outWarehouseId: ['transferOutId'],
  inWarehouseId: ['transferInId', 'warehouseId'],
  saleNo: ['saleVoucherNo'],
}
/** The fields that a search by keyword checks. */
const keywordFields = ['no', 'name', 'title', 'supplierName', 'merchantName', 'customerName']
const ignoredFields = new Set(['voucherType', 'timeType', 'startTime', 'endTime', 'count', 'amount'])

/**
 * Whether a row matches all search fields of a query. Ids, states and other fixed values must be equal to one of the wanted values, which
 * are joined by commas. Other fields only have to contain the wanted text. Fields that aren't in `knownFields` are ignored.
 */
export function matchesQuery(row: Row, query: Row, knownFields: ReadonlySet<string>): boolean {
  return Object.entries(query).every(([key, wanted]) => {
    const word = String(wanted)
    if (word === '' || ignoredFields.has(key)) return true
    if (key === 'keyword') return keywordFields.some(name => String(row[name] ?? '').includes(word))
    const field = [key, ...(rowFieldNames[key] ?? [])].find(name => knownFields.has(name))
    if (!field) return true
    // the app sends an id together with its name, such as `orgId` and `orgName`: only compare the id
    const choice = key.replace(/Name$/, 'Id').replace(/Text$/, '')
    if (choice !== key && query[choice]) return true
    const value = String(row[field] ?? '')
    return /(Id|State|Way|Mode|^state|^type)$/.test(field) ? word.split(',').includes(value) : value.includes(word)
  })
}
