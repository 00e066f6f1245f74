import { defineComponent, h } from 'vue'
import { Behaviour } from '@/common/behaviour'
import { byContent, type Judged, type Parameters } from '@/common/http'
import { keyOf } from '@/common/voucher'
import { asSearched, PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import PickerSheet from './PickerSheet.vue'

export const LOADING = '加载数据中...'

/** What a row of a plain picker says. */
interface PickerText {
  head: string
  notes?: readonly string[]
  /** Marked with a green dot. */
  marked?: boolean
}

/** What makes one picker different from the next. */
interface PickerKind<Row> {
  title: string
  /** The hint of the search field; without one there is no search. */
  hint?: string
  url: string
  query: (keyword: string) => Parameters
  /** How the server's replies are judged: by what they bring, where nothing else is said. */
  judged?: Judged
  size?: number
  /** Rows that are chosen from instead of the server's. */
  fixed?: readonly Row[]
  /** The server gives the whole list at once. */
  whole?: boolean
  /** Narrows a whole or fixed list down by the search text. */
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

/** Whether a row's state is one that may not be picked. */
export const inState = (row: { state?: unknown }, ...states: readonly string[]): boolean =>
  states.includes(keyOf(row.state))

/** The states that an opener names, as a list. */
export const named = (states = ''): string[] => states.split(',')

/** Makes the component of a plain picker. It ends with the whole row that was tapped. */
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
