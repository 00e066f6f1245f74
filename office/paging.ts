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
