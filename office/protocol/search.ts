import type { Row } from './http.ts'

export interface Page<T> {
  content: T[]
  total: number
  index: number
}

/** One page of a list, under any of the names by which the screens ask for it. */
export function paged<T>(rows: readonly T[], query: Row): Page<T> {
  const index = Number(query['page.pn'] ?? query.pageNum ?? query.pageNumber) || 1
  const size = Number(query['page.size'] ?? query.pageSize) || 20
  return { content: rows.slice((index - 1) * size, index * size), total: rows.length, index }
}

/** Whether a time lies within the days that a list asks for. */
export function inDays(time: unknown, { startTime, endTime }: Row): boolean {
  const text = String(time ?? '')
  return text >= String(startTime ?? '') && (!endTime || text.slice(0, 10) <= String(endTime).slice(0, 10))
}

/** Search fields whose name on the rows is another one. */
const searchNames: Record<string, readonly string[]> = {
  orgId: ['merchantId'],
  outWarehouseId: ['transferOutId'],
  inWarehouseId: ['transferInId', 'warehouseId'],
  saleNo: ['saleVoucherNo'],
}
/** Where a keyword is looked for. */
const named = ['no', 'name', 'title', 'supplierName', 'merchantName', 'customerName']
const notSearched = new Set(['voucherType', 'timeType', 'startTime', 'endTime', 'count', 'amount'])

/** Whether a row fits every search field that rows of its type carry; ids and states exactly, texts in part. */
export function matches(row: Row, query: Row, known: ReadonlySet<string>): boolean {
  return Object.entries(query).every(([key, wanted]) => {
    const word = String(wanted)
    if (word === '' || notSearched.has(key)) return true
    if (key === 'keyword') return named.some(name => String(row[name] ?? '').includes(word))
    const field = [key, ...(searchNames[key] ?? [])].find(name => known.has(name))
    if (!field) return true
    // The shown text of a choice comes along with its key and says nothing more.
    const choice = key.replace(/Name$/, 'Id').replace(/Text$/, '')
    if (choice !== key && query[choice]) return true
    const value = String(row[field] ?? '')
    return /(Id|State|Way|Mode|^state|^type)$/.test(field) ? word.split(',').includes(value) : value.includes(word)
  })
}
