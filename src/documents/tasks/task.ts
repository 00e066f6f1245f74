import { toNumber } from '@/common/number-format'
import type { BarButton, MenuEntry } from '@/documents/editor/document-edit'
import type { Note } from '@/documents/goods/line-popup'
import { hasText } from '@/rules/best-match'

/**
 * The screen of a task: rows that are worked off one by one. A function writes a behaviour that has the members of `Task`
 * (`DocumentTask` has most of them, where the rows are lines that are saved together) and draws it in its `add.vue`:
 *
 *     const page = new SortingTask(useScreen())
 *     <TaskScreen :page="page" />
 *
 * The screen loads the task with `init`, draws the head, the search field, the rows and the foot from data, and calls
 * `operate` for a tapped row and `find` for a scanned or typed code. `new Handling(this, work)` is the state that the
 * head's button shows and moves; `init` calls its `begin` once the task has arrived. `containing` is the search, `tintOf`
 * a row's colour.
 */
export interface Task<Row extends object = object, Line extends object = object> extends Face<Row> {
  /** What the title bar says. */
  readonly title: string
  readonly loading: 'running' | 'done' | 'failed'
  /** What didn't load, where that isn't the task alone. */
  readonly missing?: string
  init(): Promise<unknown>
  /** Has what no save has taken yet kept on the device, where rows aren't saved one by one. */
  keepWork?(): void
  /** The back entry and the phone's back key, also over an opened row. */
  goBack(): unknown
  /** What the title bar's menu offers. */
  menu?(): readonly MenuEntry[]
  /** The lines of the row that is open, where a row has lines of its own: they stand over the rows. */
  readonly opened?: Face<Line>
}

/** Rows with what stands over and under them. */
export interface Face<Row extends object = object> {
  readonly head: Head
  /** There is nothing to do: no codes are taken, and no taps on the rows. */
  readonly still?: boolean
  /** The rows are unsaved work that can only be read: the state of the task is none of theirs. */
  readonly showsKept?: boolean
  /** What the text in the search field lets through, and only that. */
  search: string
  readonly hint: string
  /** Takes a code that was scanned, or typed to its end; false when it names nothing, so that it is searched for. */
  find(code: string): boolean
  /** Buttons beside the search field. */
  readonly tools?: readonly Tool[]
  readonly rows: readonly Row[]
  /** The row that the user is led to, by its place among all of them. */
  pointedLine?: number
  /** How many lines of two figures each row has room for. */
  readonly figureLines: number
  card(row: Row): Card
  operate(row: Row): unknown
  /** Counts, at the foot. */
  readonly totals: readonly Note[]
  bar?(): readonly BarButton[]
}

export interface Head {
  /** What leads: who does the work, or what it is about. */
  name: string
  /** Small over it: the number. */
  over?: string
  facts: readonly Fact[]
  handling?: StateButton
}

/** Says how far the work has come, and takes it further. */
export interface StateButton {
  /** Without a text there is no button. */
  readonly label: string
  /** It stands out. */
  readonly marked: boolean
  readonly mayMove: boolean
  /** A tap offers several states. */
  readonly offers?: boolean
  choose(): unknown
}

export interface Fact {
  label: string
  text: string
  /** Lets the user choose another. */
  pick?: () => unknown
  /** Shown only once the head is unfolded. */
  folded?: boolean
}

export interface Tool {
  icon: string
  label: string
  run: () => unknown
}

export interface Card {
  name: string
  /** By what it is told from others. */
  note?: string
  figures: readonly Figure[]
  tint?: Tint
  /** Takes the row out, or back what was done to it; that is then its word. */
  remove?: () => unknown
  removal?: string
}

export interface Figure extends Note {
  /** Takes a line of its own. */
  wide?: boolean
}

/** How many lines some figures take. */
export function linesOf(figures: readonly Figure[]): number {
  let lines = 0
  let half = false
  for (const { wide } of figures) {
    if (wide || !half) lines++
    half = !wide && !half
  }
  return lines
}

/** Less than advised, as much, or more; nothing where nothing is done yet. */
type Tint = 'short' | 'complete' | 'over' | ''

export function tintOf(done: unknown, advised: unknown): Tint {
  const [count, goal] = [toNumber(done), toNumber(advised)]
  if (count === 0) return ''
  if (count === goal) return 'complete'
  return count < goal ? 'short' : 'over'
}

/** The rows of which one of the fields contains a text, in capitals or not; without a text all of them. */
export function containing<Row extends object>(
  rows: readonly Row[],
  text: string,
  ...fields: readonly (keyof Row)[]
): readonly Row[] {
  const sought = text.trim()
  return sought ? rows.filter(row => fields.some(field => hasText(row[field], sought))) : rows
}
