import type { VoucherHeader } from '@/common/voucher'
import type { HeaderInfo, TaskView } from '@/documents/tasks/task'
import type { WorkState } from '@/documents/tasks/work-state'
import { exampleHeader } from './editor-screen'
import { exampleLine, specialProducts } from './line-popup'
import { describeTotals, type ScreenTable } from './screen-table'

export const exampleTask = { ...exampleHeader, state: 'AUDIT', handleState: { key: 'PICKING', text: '{handleState}' } }
export const exampleTaskLines = [
  exampleLine,
  ...Object.values(specialProducts).map(fields => ({ ...exampleLine, ...fields })),
]

/** Adds what the screen of a task shows: its header, its rows and their totals. */
export function describeTaskView<Row extends object>(table: ScreenTable, view: TaskView<Row>): void {
  const { caption, name, infos } = view.header
  const describeInfo = ({ label, text, openPicker, isHiddenWhenCollapsed }: HeaderInfo) =>
    `${label}${openPicker ? '*' : ''} ${text}${isHiddenWhenCollapsed ? ' (collapsed)' : ''}`
  table.add('header', caption, name, ...infos.map(describeInfo))
  table.add('search', view.searchHint, ...(view.toolButtons ?? []).map(({ label }) => label))

  const rows = new Set(view.rows.map(row => describeRow(view, row)))
  for (const row of rows) table.add(`row with ${view.textLinesPerRow} lines of text`, row)
  table.add('totals', ...describeTotals(view.totals))
}
function describeRow<Row extends object>(view: TaskView<Row>, row: Row): string {
  const { name, note, values, tint } = view.describeRow(row)
  const texts = values.map(({ label, text, colour = '' }) => `${label} ${text} ${colour}`.trim())
  return [name, note, ...texts, tint].filter(Boolean).join(' | ')
}

/** Adds the button that shows and changes the state of the work. */
export function describeWorkStates(
  table: ScreenTable,
  { form, workState }: { form: VoucherHeader; workState: WorkState },
): void {
  const { handleState } = form
  for (const key of ['NO', 'PICKING', 'FINISH', 'STORE_OUT', 'STORE_IN']) {
    form.handleState = key
    const { label, canChangeTaskState, canWorkOnTask, isHighlighted } = workState
    table.add(`handleState ${key}`, label, JSON.stringify({ canChangeTaskState, canWorkOnTask, isHighlighted }))
  }
  form.handleState = handleState
}
