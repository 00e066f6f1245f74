import { type Component, type InjectionKey, inject, markRaw, shallowReactive, shallowRef } from 'vue'
import { currentScreen, type Screen } from './navigation'
import QuestionDialog from './QuestionDialog.vue'

/**
 * Receives the keys that the user types on the device. This is either an open popup or a scanned code, which stores the number that belongs
 * to it (see `scans.ts`).
 */
export interface Keypad {
  /** Handles a digit, a decimal point, "enter" or "delete". */
  press(key: string): void
  /** Returns a function that restores the numbers as they are now. */
  createUndoAction(): () => void
}

/** A popup with number fields. */
export interface NumberKeypad extends Keypad {
  /** Whether one of the number fields receives the keys. */
  readonly hasFocusedField: boolean
  /** Ends the typed number. It stays in its field until the next key starts a new one. */
  replaceNumberOnNextKey(): void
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
  let dialog!: Dialog
  const answer = new Promise<AnswerOf<C> | undefined>(resolve => {
    dialog = showDialog(component, props, resolve as Dialog['close'])
  })
  return { answer, close: () => dialog.close() }
}

/** Shows a dialog over the current screen, and closes it with the screen. When the dialog closes, passes its answer to `onClose`. */
function showDialog(component: Component, props: Dialog['props'], onClose: Dialog['close']): Dialog {
  const id = nextId++
  const screen = currentScreen()
  // new elements take time to create, so use those of the hidden dialog, if possible
  const reusedDialog = takeHiddenDialog(component)

  const dialog: Dialog = {
    id,
    elementsId: reusedDialog?.elementsId ?? id,
    keypad: reusedDialog?.keypad,
    component: markRaw(component),
    props,
    close(answer) {
      // from now on, the screen doesn't have to close this dialog any more
      screen?.onLeave.delete(closeWithScreen)
      removeFromOpenDialogs(dialog, screen)
      onClose(answer)
    },
  }
  const closeWithScreen = () => {
    dialog.close()
    // don't keep the elements for another dialog
    forgetHiddenDialog()
  }
  screen?.onLeave.add(closeWithScreen)
  dialogs.push(dialog)
  return dialog
}

/** Called when a dialog closes. If possible, its elements are only hidden until the screen closes, so that the next dialog can reuse them. */
function removeFromOpenDialogs(dialog: Dialog, screen?: Screen): void {
  const index = dialogs.indexOf(dialog)
  const isAlreadyClosed = index < 0
  if (isAlreadyClosed) return
  dialogs.splice(index, 1)

  // the next dialog can't use the elements while another one is open, see `takeHiddenDialog`
  const isOtherDialogOpen = dialogs.length > 0
  // see `hiddenDialog` for the option `stays`
  if (isOtherDialogOpen || !('stays' in dialog.component)) return
  // `App.vue` still renders this dialog, but hides it
  hiddenDialog.value = dialog
  screen?.onLeave.add(forgetHiddenDialog)
}

/** Returns the hidden dialog if a new dialog with this component can reuse its elements. */
function takeHiddenDialog(component: Component): Dialog | undefined {
  const hidden = hiddenDialog.value
  // the hidden elements lie beneath all open dialogs, so a dialog that opens over another one needs new elements
  const opensOverOtherDialog = dialogs.length > 0
  if (opensOverOtherDialog || hidden?.component !== component) return undefined
  forgetHiddenDialog()
  return hidden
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
