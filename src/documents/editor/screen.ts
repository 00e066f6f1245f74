import { type Component, defineComponent, h } from 'vue'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { type Screen, useScreen } from '@/platform/navigation'
import DocumentEditor from './DocumentEditor.vue'
import type { DocumentEditMixin } from './document-edit'
import type { DocumentKind } from './voucher-protocol'

export type EditorClass<Page = DocumentEditMixin> = (new (
  screen: Screen,
  documentKind: DocumentKind,
) => Page) & {
  /** Returns another class if the same address was opened for something else, such as the review of a delivery. */
  instead?: (screen: Screen) => EditorClass<Page> | undefined
}

export const makeEditor = <Page>(Editor: EditorClass<Page>, screen: Screen, documentKind: DocumentKind): Page =>
  new (Editor.instead?.(screen) ?? Editor)(screen, documentKind)

/** Creates the editor screen of a feature. */
export const editorScreen = (Editor: EditorClass, documentKind: DocumentKind): Component =>
  defineComponent(() => {
    const screen = useScreen()
    const page = makeEditor(Editor, screen, documentKind)
    // also needed for documents that are opened to view, because they can be recalled and then edited
    new DraftKeeper(page, screen)
    return () => h(DocumentEditor, { page })
  })
