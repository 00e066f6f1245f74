import { type Component, defineComponent, h } from 'vue'
import { useScreen } from '@/platform/navigation'
import DocumentList from './DocumentList.vue'
import { createDocumentList, type ListDefinition } from './document-list'

export const createListScreen = (list: ListDefinition): Component =>
  defineComponent(() => {
    const page = createDocumentList(list, useScreen())
    return () => h(DocumentList, { page })
  })
