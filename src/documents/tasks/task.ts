import { toNumber } from '@/common/number-format'
import type { BarButton, MenuEntry } from '@/documents/editor/document-edit'
import type { LabelledText } from '@/documents/goods/line-popup'
import { containsIgnoringCase } from '@/rules/best-match'

/**
 * The screen of a task: a list of rows that the user completes one by one. For a new kind of task, write a class that implements `Task`,
 * and show it in the feature's `add.vue`:
 *
 *     const page = new SortingTask(useScreen())
 *     <TaskScreen :page="page" />
 *
 * Two classes help with that:
 * - `DocumentTask` is a base class for tasks whose rows are the lines of a document, and are saved together.
 * - `WorkState` manages the state of the work, such as "in progress". `init` must call its `reportWorkStart` after loading the task.
 */
export interface Task<Row extends object = object, Line extends object = object> extends TaskView<Row> {
  readonly title: string
  readonly loading: 'running' | 'done' | 'failed'
  /** What couldn't be loaded, for the error message. By default "单据" (document). */
  readonly loadErrorMessageStart?: string
  /** Loads the task, or loads it again. */
  init(): Promise<unknown>
  /** Starts to save unsaved changes as a draft on the phone. Not needed if each row is saved at once. */
  startSavingDrafts?(): void
  /** Handles the back button and the phone's back key, even while a row is open. */
  goBack(): unknown
  /** The entries of the title bar's menu. */
  getMenuEntries?(): readonly MenuEntry[]
  /** The lines of the row that the user has opened, if any. The screen then shows them instead of the rows. */
  readonly openedList?: TaskView<Line>
}

/** What the screen shows: the rows of a task, or the lines of an open row, with a header, a search field and totals. */
export interface TaskView<Row extends object = object> {
  readonly header: TaskHeader
  /** Whether the list is read-only. It then has no search field, and taps on its rows do nothing. */
  readonly isViewOnly?: boolean
  /** Whether the rows come from a draft that can only be viewed. The header then shows "未保存" instead of the state of the task. */
  readonly showsReadOnlyDraft?: boolean
  /** The search text. If a task can be searched, its `rows` only contains the rows that match this text. */
  search: string
  readonly searchHint: string
  /** Handles a code that was scanned, or typed and confirmed with Enter. If this returns false, the code becomes the search text. */
  handleCode(code: string): boolean
  /** Buttons beside the search field. */
  readonly toolButtons?: readonly ToolButton[]
  readonly rows: readonly Row[]
  /** The index of a row that needs the user's attention. The screen clears the search text, scrolls to the row and highlights it. */
  highlightedLine?: number | undefined
  /** How many lines of text the values of each row take up. Two values fit on one line. */
  readonly textLinesPerRow: number
  describeRow(row: Row): RowDescription
  /** Called when the user taps a row. */
  openOrCompleteRow(row: Row): unknown
  readonly totals: readonly LabelledText[]
  getFooterButtons?(): readonly BarButton[]
}

export interface TaskHeader {
  /** The main text: who does the work, or what the work is about. */
  name: string
  /** Small text above `name`, such as the document's number. */
  caption?: string
  infos: readonly HeaderInfo[]
  stateButton?: StateButton
}

/** The button that shows the state of the work and lets the user change it. */
export interface StateButton {
  /** If the label is empty, there is no button. */
  readonly label: string
  readonly isHighlighted: boolean
  readonly canChangeTaskState: boolean
  /** Whether a tap offers several states to choose from. */
  readonly hasChoices?: boolean
  chooseTaskState(): unknown
}

export interface HeaderInfo {
  label: string
  text: string
  /** Lets the user choose another value. */
  openPicker?: () => unknown
  /** Whether this info is hidden until the user expands the header. */
  isHiddenWhenCollapsed?: boolean
}

export interface ToolButton {
  icon: string
  label: string
  run: () => unknown
}

export interface RowDescription {
  name: string
  /** Text that distinguishes the row from similar ones, such as the product's number. */
  note?: string
  values: readonly RowValue[]
  tint?: Tint
  /** Deletes the row, or resets the values that the user has entered in it. If it resets them, also set `resetLabel`. */
  deleteOrReset?: () => unknown
  /** The label of the button that calls `deleteOrReset`. By default "删除" (delete). */
  resetLabel?: string
}

export interface RowValue extends LabelledText {
  /** Whether the value takes up a whole line instead of half a line. */
  wide?: boolean
}

/** Returns how many lines of text the values of a row take up. Two values fit on a line, unless one of them is `wide`. */
export function countTextLines(values: readonly RowValue[]): number {
  let lines = 0
  let isLastLineHalfFull = false
  for (const { wide } of values) {
    const fitsOnLastLine: boolean = isLastLineHalfFull && !wide
    if (!fitsOnLastLine) lines++
    // a value that isn't wide starts a new line with room for another one
    isLastLineHalfFull = !fitsOnLastLine && !wide
  }
  return lines
}

/** The colour of a row: whether the quantity done so far is below, equal to or above the suggested one. Empty if nothing is done. */
type Tint = 'short' | 'complete' | 'over' | ''

export function getProgressTint(done: unknown, suggested: unknown): Tint {
  const count = toNumber(done)
  const goal = toNumber(suggested)
  if (count === 0) return ''
  if (count === goal) return 'complete'
  return count < goal ? 'short' : 'over'
}

/** Returns the rows in which one of the fields contains the text, ignoring case. An empty text matches all rows. */
export function filterRows<Row extends object>(
  rows: readonly Row[],
  text: string,
  ...fields: readonly (keyof Row)[]
): readonly Row[] {
  const searchText = text.trim()
  if (!searchText) return rows
  return rows.filter(row => fields.some(field => containsIgnoringCase(row[field], searchText)))
}
