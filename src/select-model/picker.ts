import { defineComponent, h, type VNode } from 'vue'
import { type RequestData, type SuccessRule, treatContentAsSuccess } from '@/common/http'
import { ReactiveObject } from '@/common/reactive-object'
import { getEnumKey } from '@/common/voucher'
import { PagedList, type PageReply, requestPage, reuseSearchForAllPages } from '@/lists/paged-list'
import PickerSheet from './PickerSheet.vue'

export const LOADING_TEXT = '加载数据中...'

interface PickerRowContent {
  title: string
  /** Smaller lines below the title. */
  details?: readonly string[]
  /** Whether the row has a green dot. The dot marks storage locations that already contain the product. */
  hasGreenDot?: boolean
}

interface PickerOptions<Row> {
  title: string
  /** The placeholder of the search field. Without it, the picker has no search field. */
  placeholder?: string
  url: string
  createQuery: (keyword: string) => RequestData
  /** How to recognise a successful response. By default, any response with content counts as one. */
  successRule?: SuccessRule
  pageSize?: number
  /** Rows to choose from instead of those on the server. */
  fixedRows?: readonly Row[]
  /** Whether the server sends the whole list at once instead of page by page. */
  isUnpaged?: boolean
  /** Returns whether a row matches the search text. Only used for `fixedRows` and `isUnpaged`: other lists are searched by the server. */
  matchesKeyword?: (row: Row, keyword: string) => boolean
  isDisabled?: (row: Row) => boolean
  getRowContent: (row: Row, index: number) => PickerRowContent
}

export class Picker<Row> extends ReactiveObject {
  keyword = ''
  readonly list: PagedList<Row>

  constructor(readonly options: PickerOptions<Row>) {
    super()
    const fetchPage = reuseSearchForAllPages(
      () => this.keyword.trim(),
      (page, size, keyword) => this.fetchPage(page, size, keyword),
    )
    this.list = new PagedList<Row>(fetchPage, options.pageSize ?? 50, LOADING_TEXT)
  }

  private async fetchPage(page: number, size: number, keyword: string): Promise<PageReply<Row>> {
    const { fixedRows, isUnpaged, matchesKeyword = () => true } = this.options
    const reply = fixedRows ? { rows: fixedRows } : await this.requestRows(page, size, keyword)
    // the server only searches lists that it sends page by page
    const hasServerSearched = !fixedRows && !isUnpaged
    if (hasServerSearched || 'errorMessage' in reply) return reply

    const matchingRows = reply.rows.filter(row => matchesKeyword(row, keyword))
    return { rows: matchingRows, isLast: true }
  }

  private requestRows(page: number, size: number, keyword: string): Promise<PageReply<Row>> {
    const { url, isUnpaged, createQuery, successRule = treatContentAsSuccess } = this.options
    const paging = isUnpaged ? {} : { 'page.pn': page, 'page.size': size }
    return requestPage<Row>(url, { ...paging, ...createQuery(keyword) }, { successRule })
  }
}

export const hasOneOfStates = (row: { state?: unknown }, ...states: readonly string[]): boolean =>
  states.includes(getEnumKey(row.state))

export const splitStates = (states = ''): string[] => states.split(',')

interface PickerListeners<Choice> {
  onSuccess: (choice: Choice) => void
  onClose: () => void
}

/**
 * Creates a Vue component that emits `success` with the user's choice, or `close`. `setUp` is called when the component opens. It returns
 * the function that renders the picker.
 */
export function definePickerComponent<Props extends object, Choice>(
  setUp: (props: Props, listeners: PickerListeners<Choice>) => () => VNode,
) {
  // Vue needs a validator for each event; these only declare the types
  const emits = { success: (_choice: Choice) => true, close: () => true }
  return defineComponent<Props, typeof emits>(
    // the props aren't declared, so Vue passes them in `attrs`
    (_, { attrs, emit }) =>
      setUp(attrs as Props, { onSuccess: choice => emit('success', choice), onClose: () => emit('close') }),
    { inheritAttrs: false, emits },
  )
}

/** Creates the component of a picker in which the user taps one row. */
export const definePicker = <Props extends object, Row>(getOptions: (props: Props) => PickerOptions<Row>) =>
  definePickerComponent<Props, Row>((props, listeners) => {
    const picker = new Picker(getOptions(props))
    void picker.list.reload()
    return () => h(PickerSheet<Row>, { picker, ...listeners })
  })
