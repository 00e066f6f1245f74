import { nextTick, watch } from 'vue'
import { moved } from '@/platform/overlay'

/**
 * Leads to the field that a page has `pointed` out, once its view is drawn: its row comes into sight, takes the focus where
 * it is typed, and is marked for a moment.
 */
export function leadToField(page: { pointed: string }, box: () => HTMLElement | null): void {
  watch(
    () => page.pointed,
    async field => {
      if (!field) return
      page.pointed = ''
      moved()
      await nextTick()
      const row = [...(box()?.querySelectorAll<HTMLElement>('[data-field]') ?? [])].find(
        ({ dataset, offsetParent }) => dataset.field === field && offsetParent,
      )
      row?.scrollIntoView({ block: 'center' })
      row?.querySelector<HTMLElement>('input, textarea')?.focus({ preventScroll: true })
      row?.animate?.(
        [{ background: 'var(--danger-soft)' }, { background: 'var(--danger-soft)', offset: 0.6 }, {}],
        2500,
      )
    },
  )
}
