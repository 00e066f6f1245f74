import { type Component, type InjectionKey, inject, markRaw, shallowReactive, shallowRef } from 'vue'
import { currentScreen } from './navigation'
import QuestionDialog from './QuestionDialog.vue'

/** Receives the keys that the user types on the device. */
export interface Keypad {
  /** Returns false for a key that it doesn't handle. */
  press(key: string): void | false
  /** Returns a function that restores the typed numbers to their current state. */
  remember(): () => void
}

/** A popup with number fields. */
export interface NumberKeypad extends Keypad {
  /** Whether one of the number fields receives the keys. */
  readonly hasFocus: boolean
  /** Completes the typed number: the next key starts a new one. */
  rest(): void
}

/**
 * An open dialog, sheet, popup or picker. All of them are on one stack, and the back key goes to the topmost one. Its component closes the
 * dialog by emitting `success` with an answer, or `close` without one.
 */
export interface Dialog {
  readonly id: number
  /** Identifies the elements that show the dialog. The next dialog may reuse them. */
  readonly host: number
  readonly component: Component
  readonly props: Record<string, unknown>
  /** Called for the back key instead of closing the dialog. */
  onBack?: () => void
  keypad?: NumberKeypad
  end(answer?: unknown): void
}

export const dialogs = shallowReactive<Dialog[]>([])

/** Whether a dialog covers the screen's own fields. One with the component option `forCodes` doesn't count: it types into such a field. */
export const isScreenCovered = (): boolean => dialogs.some(({ component }) => !('forCodes' in component))

/**
 * The last closed dialog, if its component has the option `stays`. Its elements are only hidden, and the next dialog of that component
 * reuses them: creating a line popup anew would delay every scan. They are removed with the screen. Such a component has to start when its
 * props change, not when it is created. A dialog that opens over another one gets new elements, since the old ones would lie beneath.
 */
export const hiddenDialog = shallowRef<Dialog>()

type PropsOf<C> = C extends new (...args: never[]) => { $props: infer P } ? P : Record<string, unknown>
type AnswerOf<C> = PropsOf<C> extends { onSuccess?: (answer: infer A, ...rest: never[]) => unknown } ? A : unknown
type GivenProps<C> = Omit<PropsOf<C>, 'onSuccess' | 'onClose' | 'key' | 'ref' | `onVnode${string}`>

let nextId = 1

function removeHiddenDialog(): void {
  hiddenDialog.value = undefined
}

export function openDialog<C extends Component>(component: C, props: GivenProps<C>) {
  let end!: (answer?: AnswerOf<C>) => void
  const answer = new Promise<AnswerOf<C> | undefined>(resolve => {
    const id = nextId++
    const again = dialogs.length === 0 && hiddenDialog.value?.component === component ? hiddenDialog.value : undefined
    const dialog: Dialog = {
      id,
      host: again?.host ?? id,
      keypad: again?.keypad,
      component: markRaw(component),
      props,
      end(answer) {
        const at = dialogs.indexOf(dialog)
        if (at >= 0) dialogs.splice(at, 1)
        screen?.onLeave.delete(leave)
        if (at >= 0 && 'stays' in component && dialogs.length === 0) {
          hiddenDialog.value = dialog
          screen?.onLeave.add(removeHiddenDialog)
        }
        resolve(answer as AnswerOf<C> | undefined)
      },
    }
    // a dialog closes with the screen that it was opened on
    const screen = currentScreen()
    const leave = () => {
      dialog.end()
      removeHiddenDialog()
    }
    screen?.onLeave.add(leave)
    end = dialog.end
    if (again) removeHiddenDialog()
    dialogs.push(dialog)
  })
  return { answer, close: () => end() }
}

/** Opens a dialog and returns its answer, or undefined if the user closes it. */
export function open<C extends Component>(component: C, props: GivenProps<C>): Promise<AnswerOf<C> | undefined> {
  return openDialog(component, props).answer
}

export const dialogKey: InjectionKey<Dialog> = Symbol('dialog')

/** Returns the dialog that contains the calling component, if any. */
export function useDialog(): Dialog | undefined {
  return inject(dialogKey, undefined)
}

interface Question {
  title?: string
  confirmText?: string
  cancelText?: string
  /** The part of the text that is shown in bold. */
  strong?: string
  /** Whether confirming does something that can't be undone. */
  danger?: boolean
  /** Hides the cancel button, for messages that leave no choice. */
  noCancel?: boolean
}

/** Asks the user a question. Returns true only if they confirm it. */
export async function ask(text: string, question: Question = {}): Promise<boolean> {
  return (await open(QuestionDialog, { title: '提示', ...question, text })) === true
}
