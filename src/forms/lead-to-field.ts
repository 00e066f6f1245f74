import { nextTick, watch } from 'vue'
import { highlightElement } from '@/components/highlight'
import { ignoreStaleTaps } from '@/platform/overlay'

/** Scrolls to a row in which the user has to enter something, focuses its input field, and briefly highlights the row. */
export function highlightRow(row: HTMLElement | null | undefined): void {
  row?.scrollIntoView({ block: 'center' })
  row?.querySelector<HTMLElement>('input, textarea')?.focus({ preventScroll: true })
  highlightElement(row, 'var(--danger-soft)')
}

/** Returns the row of a field in a form, unless the row is hidden. Hidden rows have no `offsetParent`. */
function findVisibleRow(form: HTMLElement | null, field: string): HTMLElement | undefined {
  const rows = [...(form?.querySelectorAll<HTMLElement>('[data-field]') ?? [])]
  return rows.find(row => row.dataset.field === field && row.offsetParent)
}

/** Whenever the page's `fieldToHighlight` is set, scrolls to the row of that field and highlights it. */
export function highlightRequestedFields(
  page: { fieldToHighlight: string },
  getContainer: () => HTMLElement | null,
): void {
  watch(
    () => page.fieldToHighlight,
    async field => {
      if (!field) return
      // reset it, so that the same field can be highlighted again
      page.fieldToHighlight = ''
      // the screen is about to scroll, so a tap could hit the wrong row
      ignoreStaleTaps()

      // wait until the screen shows the tab with this row
      await nextTick()
      highlightRow(findVisibleRow(getContainer(), field))
    },
  )
}
