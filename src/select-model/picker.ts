import { defineComponent, h } from 'vue'
import { Behaviour } from '@/common/behaviour'
import { byContent, type Judged, type Parameters } from '@/common/http'
import { keyOf } from '@/common/voucher'
import { asSearched, PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import PickerSheet from './PickerSheet.vue'

export const LOADING = '加载数据中...'

/** The text of a row in a picker. */
interface PickerText {
  head: string
  notes?: readonly string[]
  /** Whether the row has a green dot. */
  marked?: boolean
}

/** What distinguishes one picker from another. */
interface PickerKind<Row> {
  title: string
  /** The placeholder of the search field. Without it, the picker has no search field. */
  hint?: string
  url: string
  query: (keyword: string) => Parameters
  /** How to tell whether a request has succeeded. By default, it has if the reply has content. */
  judged?: Judged
  size?: number
  /** The rows to choose from. If this is given, none are loaded from the server. */
  fixed?: readonly Row[]
  /** Whether the server sends the whole list at once instead of page by page. */
  whole?: boolean
  /** Returns whether a row matches the search text. Only used for lists that aren't loaded page by page. */
  filter?: (row: Row, keyword: string) => boolean
  refuses?: (row: Row) => boolean
  text: (row: Row, index: number) => PickerText
}

export class Picker<Row> extends Behaviour {
  keyword = ''
  readonly list: PagedList<Row>

  constructor(readonly kind: PickerKind<Row>) {
    super()
    const fetchPage = asSearched(
      () => this.keyword.trim(),
      (page, size, keyword) => this.fetchPage(page, size, keyword),
    )
    this.list = new PagedList<Row>(fetchPage, kind.size ?? 50, LOADING)
  }

  private async fetchPage(page: number, size: number, keyword: string): Promise<PageReply<Row>> {
    const { fixed, filter = () => true, whole, url, query, judged = byContent } = this.kind
    const paging = whole ? {} : { 'page.pn': page, 'page.size': size }
    const reply = fixed ? { rows: fixed } : await requestPage<Row>(url, { ...paging, ...query(keyword) }, { judged })
    if (!('rows' in reply) || !(fixed || whole)) return reply
    return { rows: reply.rows.filter(row => filter(row, keyword)), last: true }
  }
}

/** Returns whether a row is in one of the given states. */
export const inState = (row: { state?: unknown }, ...states: readonly string[]): boolean =>
  states.includes(keyOf(row.state))

/** Splits a comma-separated list of states. */
export const named = (states = ''): string[] => states.split(',')

/** Creates the component of a picker. It closes with the row that the user taps. */
export function definePicker<Props extends object, Row>(kind: (given: Props) => PickerKind<Row>) {
  const emits = { success: (_row: Row) => true, close: () => true }
  return defineComponent<Props, typeof emits>(
    (_, { attrs, emit }) => {
      const picker = new Picker(kind(attrs as Props))
      void picker.list.reload()
      return () =>
        h(PickerSheet<Row>, { picker, onSuccess: (row: Row) => emit('success', row), onClose: () => emit('close') })
    },
    { inheritAttrs: false, emits },
  )
}
