import { type Component, defineComponent, h } from 'vue'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { type Screen, useScreen } from '@/platform/navigation'
import DocumentEditor from './DocumentEditor.vue'
import type { DocumentEditMixin } from './document-edit'
import type { Family } from './voucher-protocol'

export type EditorClass<Page = DocumentEditMixin> = (new (
  screen: Screen,
  family: Family,
) => Page) & {
  /** The class for something else that the same address is opened for. */
  instead?: (screen: Screen) => EditorClass<Page> | undefined
}

export const makeEditor = <Page>(Editor: EditorClass<Page>, screen: Screen, family: Family): Page =>
  new (Editor.instead?.(screen) ?? Editor)(screen, family)

/** The editor screen of a function. */
export const editorScreen = (Editor: EditorClass, family: Family): Component =>
  defineComponent(() => {
    const screen = useScreen()
    const page = makeEditor(Editor, screen, family)
    // a document that was opened to view can be recalled and edited
    new DraftKeeper(page, screen)
    return () => h(DocumentEditor, { page })
  })
