import { type Component, defineComponent, h } from 'vue'
import { useScreen } from '@/platform/navigation'
import DocumentList from './DocumentList.vue'
import { type List, makeList } from './document-list'

/** Creates the list screen of a feature. */
export const listScreen = (list: List): Component =>
  defineComponent(() => {
    const page = makeList(list, useScreen())
    return () => h(DocumentList, { page })
  })
