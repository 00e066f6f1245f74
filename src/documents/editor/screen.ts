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
  /** Returns another class if the screen's parameters ask for another editor, such as the one for reviewing a delivery. */
  findReplacementClass?: (screen: Screen) => EditorClass<Page> | undefined
}

export const createEditor = <Page>(Editor: EditorClass<Page>, screen: Screen, documentKind: DocumentKind): Page =>
  new (Editor.findReplacementClass?.(screen) ?? Editor)(screen, documentKind)

export const createEditorScreen = (Editor: EditorClass, documentKind: DocumentKind): Component =>
  defineComponent(() => {
    const screen = useScreen()
    const page = createEditor(Editor, screen, documentKind)
    // also needed in read-only documents: the user can recall a rejected one and then edit it
    new DraftKeeper(page, screen)
    return () => h(DocumentEditor, { page })
  })
