import { nextTick, watch } from 'vue'
import { mark } from '@/components/mark'
import { moved } from '@/platform/overlay'

/** Scrolls to a row in which the user has to enter something, focuses its input field and highlights the row briefly. */
export function pointOut(row: HTMLElement | null | undefined): void {
  row?.scrollIntoView({ block: 'center' })
  row?.querySelector<HTMLElement>('input, textarea')?.focus({ preventScroll: true })
  mark(row, 'var(--danger-soft)')
}

/** Each time the page names a field to lead to, scrolls to that field and highlights it. */
export function leadToField(page: { pointed: string }, box: () => HTMLElement | null): void {
  watch(
    () => page.pointed,
    async field => {
      if (!field) return
      page.pointed = ''
      moved()
      await nextTick()
      const rows = [...(box()?.querySelectorAll<HTMLElement>('[data-field]') ?? [])]
      pointOut(rows.find(({ dataset, offsetParent }) => dataset.field === field && offsetParent))
    },
  )
}
