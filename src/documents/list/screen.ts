import { type Component, defineComponent, h } from 'vue'
import { useScreen } from '@/platform/navigation'
import DocumentList from './DocumentList.vue'
import { createList, type ListDefinition } from './document-list'

export const createListScreen = (list: ListDefinition): Component =>
  defineComponent(() => {
    const page = createList(list, useScreen())
    return () => h(DocumentList, { page })
  })
