import { defineComponent, h } from 'vue'
import { ReactiveObject } from '@/common/behaviour'
import { type RequestData, type SuccessRule, successByContent } from '@/common/http'
import { getEnumKey } from '@/common/voucher'
import { PagedList, type PageReply, requestPage, withFixedSearch } from '@/lists/paged-list'
import PickerSheet from './PickerSheet.vue'

export const LOADING = '加载数据中...'

/** The content of a row in a picker. */
interface PickerText {
  head: string
  /** Smaller lines below the title. */
  notes?: readonly string[]
  /** Whether the row has a green dot. */
  marked?: boolean
}

/** The options of a picker: its title, the request that loads its rows, and how they are shown. */
interface PickerKind<Row> {
  title: string
  /** The placeholder of the search field. Without it, the picker has no search field. */
  hint?: string
  url: string
  query: (keyword: string) => RequestData
  /** How to recognise a successful response. By default, any response with content counts as one. */
  judged?: SuccessRule
  size?: number
  /** Rows to choose from instead of those on the server. */
  fixedRows?: readonly Row[]
  /** Whether the server sends the whole list at once instead of page by page. */
  isUnpaged?: boolean
  /** Returns whether a row matches the search text. Only used for `fixedRows` and `isUnpaged`: other lists are searched by the server. */
  filter?: (row: Row, keyword: string) => boolean
  isDisabled?: (row: Row) => boolean
  text: (row: Row, index: number) => PickerText
}

export class Picker<Row> extends ReactiveObject {
  keyword = ''
  readonly list: PagedList<Row>

  constructor(readonly kind: PickerKind<Row>) {
    super()
    const fetchPage = withFixedSearch(
      () => this.keyword.trim(),
      (page, size, keyword) => this.fetchPage(page, size, keyword),
    )
    this.list = new PagedList<Row>(fetchPage, kind.size ?? 50, LOADING)
  }

  private async fetchPage(page: number, size: number, keyword: string): Promise<PageReply<Row>> {
    const { fixedRows, filter = () => true, isUnpaged, url, query, judged = successByContent } = this.kind
    const paging = isUnpaged ? {} : { 'page.pn': page, 'page.size': size }
    const reply = fixedRows
      ? { rows: fixedRows }
      : await requestPage<Row>(url, { ...paging, ...query(keyword) }, { judged })
    if (!('rows' in reply) || !(fixedRows || isUnpaged)) return reply
    return { rows: reply.rows.filter(row => filter(row, keyword)), last: true }
  }
}

export const hasState = (row: { state?: unknown }, ...states: readonly string[]): boolean =>
  states.includes(getEnumKey(row.state))

export const splitStates = (states = ''): string[] => states.split(',')

/** Creates the component of a picker. It emits `success` with the row that the user taps. */
export function definePicker<Props extends object, Row>(getOptions: (props: Props) => PickerKind<Row>) {
  const emits = { success: (_row: Row) => true, close: () => true }
  return defineComponent<Props, typeof emits>(
    (_, { attrs, emit }) => {
      const picker = new Picker(getOptions(attrs as Props))
      void picker.list.reload()
      return () =>
        h(PickerSheet<Row>, { picker, onSuccess: (row: Row) => emit('success', row), onClose: () => emit('close') })
    },
    { inheritAttrs: false, emits },
  )
}
