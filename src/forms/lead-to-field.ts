import { nextTick, watch } from 'vue'
import { mark } from '@/components/mark'
import { moved } from '@/platform/overlay'

/** A row that something is missing in comes into sight, takes the focus where it is typed, and is marked for a moment. */
export function pointOut(row: HTMLElement | null | undefined): void {
  row?.scrollIntoView({ block: 'center' })
  row?.querySelector<HTMLElement>('input, textarea')?.focus({ preventScroll: true })
  mark(row, 'var(--danger-soft)')
}

/** Leads to the field that a page has `pointed` out, once its view is drawn. */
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
