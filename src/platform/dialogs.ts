import { type Component, type InjectionKey, inject, markRaw, shallowReactive, shallowRef } from 'vue'
import { currentScreen } from './navigation'
import QuestionDialog from './QuestionDialog.vue'

/**
 * Receives the keys that the user types on the device. This is either an open popup or a scanned code, which stores the number that belongs
 * to it (see `scans.ts`).
 */
export interface Keypad {
  /** Handles a key. Returns "ignored" if the key has no effect here. */
  press(key: string): void | 'ignored'
  /** Returns a function that restores the numbers as they are now. */
  createUndoAction(): () => void
}

/** A popup with number fields. */
export interface NumberKeypad extends Keypad {
  /** Whether one of the number fields receives the keys. */
  readonly hasFocus: boolean
  /** Ends the typed number, so that the next key starts a new one. */
  endNumber(): void
}

/**
 * An open dialog, sheet, popup or picker. All of them are on one stack, and the back key closes the topmost one. A dialog's component
 * closes the dialog by emitting `success` with an answer, or `close` without one.
 */
export interface Dialog {
  readonly id: number
  /** The Vue key of the dialog on the screen. If the next dialog has the same key, it reuses the DOM elements. */
  readonly elementsId: number
  readonly component: Component
  readonly props: Record<string, unknown>
  /** Called for the back key instead of closing the dialog. */
  onBack?: () => void
  keypad?: NumberKeypad
  close(answer?: unknown): void
}

export const dialogs = shallowReactive<Dialog[]>([])

/**
 * Whether a dialog covers the screen's fields. Keypads for typing codes (option `forCodes`) don't count, because they type into one of
 * these fields.
 */
export const isScreenCoveredByDialog = (): boolean => dialogs.some(({ component }) => !('forCodes' in component))

/**
 * The last closed dialog, if its component has the option `stays`. Until the screen closes, its elements are only hidden, so that the next
 * dialog with this component can reuse them: creating a new line popup would delay every scan. So the component has to initialize itself
 * whenever its props change, not when it is created.
 */
export const hiddenDialog = shallowRef<Dialog>()

type PropsOf<C> = C extends new (...args: never[]) => { $props: infer P } ? P : Record<string, unknown>
type AnswerOf<C> = PropsOf<C> extends { onSuccess?: (answer: infer A, ...rest: never[]) => unknown } ? A : unknown
type PropsWithoutEvents<C> = Omit<PropsOf<C>, 'onSuccess' | 'onClose' | 'key' | 'ref' | `onVnode${string}`>

let nextId = 1

/** Opens a dialog that the caller can also close, such as one that shows the progress of a task. */
export function openDialogWithHandle<C extends Component>(component: C, props: PropsWithoutEvents<C>) {
  let resolveAnswer!: (answer: AnswerOf<C> | undefined) => void
  const answer = new Promise<AnswerOf<C> | undefined>(resolve => (resolveAnswer = resolve))

  const id = nextId++
  const screen = currentScreen()
  const hidden = takeHiddenDialog(component)

  // a dialog closes with the screen that it was opened on, and its elements aren't kept for another dialog
  const closeWithScreen = () => {
    dialog.close()
    forgetHiddenDialog()
  }
  screen?.onLeave.add(closeWithScreen)

  const dialog: Dialog = {
    id,
    // new elements take time to create, so use those of the hidden dialog if there is one
    elementsId: hidden?.elementsId ?? id,
    keypad: hidden?.keypad,
    component: markRaw(component),
    props,
    close(answer) {
      screen?.onLeave.delete(closeWithScreen)
      const index = dialogs.indexOf(dialog)
      // the dialog may already have been closed
      const isStillOpen = index >= 0
      if (isStillOpen) {
        dialogs.splice(index, 1)
        hideElementsIfReusable(dialog, screen)
      }
      resolveAnswer(answer as AnswerOf<C> | undefined)
    },
  }

  dialogs.push(dialog)
  return { answer, close: () => dialog.close() }
}

/**
 * Returns the hidden dialog if a new dialog with this component can use its elements. From then on, it no longer counts as hidden. The
 * elements lie beneath all other dialogs, so a dialog that opens over another one needs new ones.
 */
function takeHiddenDialog(component: Component): Dialog | undefined {
  const hidden = hiddenDialog.value
  if (dialogs.length > 0 || hidden?.component !== component) return undefined
  forgetHiddenDialog()
  return hidden
}

/**
 * Called when a dialog has closed. Keeps its elements for the next dialog with the same component, if the component has the option `stays`
 * and no other dialog is open. They are removed when the screen closes.
 */
function hideElementsIfReusable(dialog: Dialog, screen: ReturnType<typeof currentScreen>): void {
  const isReusable = 'stays' in dialog.component && dialogs.length === 0
  if (!isReusable) return
  hiddenDialog.value = dialog
  screen?.onLeave.add(forgetHiddenDialog)
}

function forgetHiddenDialog(): void {
  hiddenDialog.value = undefined
}

/** Opens a dialog and returns its answer, or undefined if the user closes it. */
export function openDialog<C extends Component>(
  component: C,
  props: PropsWithoutEvents<C>,
): Promise<AnswerOf<C> | undefined> {
  return openDialogWithHandle(component, props).answer
}

export const dialogKey: InjectionKey<Dialog> = Symbol('dialog')

/** Returns the dialog that contains the calling component, if any. */
export function useDialog(): Dialog | undefined {
  return inject(dialogKey, undefined)
}

interface QuestionOptions {
  title?: string
  confirmText?: string
  cancelText?: string
  /** The part of the text to show in bold. */
  strong?: string
  /** Whether confirming does something that can't be undone. */
  isDestructive?: boolean
  /** Hides the cancel button, for messages that leave no choice. */
  noCancel?: boolean
}

/** Asks the user a question. Returns true only if they confirm it. */
export async function ask(text: string, options: QuestionOptions = {}): Promise<boolean> {
  const answer = await openDialog(QuestionDialog, { title: '提示', ...options, text })
  return answer === true
}
