import { type Component, defineComponent, h } from 'vue'
import { useScreen } from '@/platform/navigation'
import DocumentList from './DocumentList.vue'
import { DocumentListMixin, type ListKind } from './document-list'

/** The list screen of a function. */
export const listScreen = (kind: ListKind): Component =>
  defineComponent(() => {
    const page = new DocumentListMixin(useScreen(), kind)
    return () => h(DocumentList, { page })
  })
