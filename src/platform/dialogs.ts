import { type Component, type InjectionKey, inject, markRaw, shallowReactive, shallowRef } from 'vue'
import { currentScreen } from './navigation'
import QuestionDialog from './QuestionDialog.vue'

/** What takes the device's own keys. */
export interface Keypad {
  /** False for an Enter that it has no use for. */
  press(key: string): void | false
  /** Gives what brings its figures back to this moment. */
  remember(): () => void
}

/** A popup with figures. */
export interface FigureKeypad extends Keypad {
  /** Whether a figure takes the keys. */
  readonly hasFocus: boolean
  /** What was typed is whole: the next key begins anew. */
  rest(): void
}

/**
 * Dialogs, sheets, popups and pickers stand on one stack, the topmost takes the back key. A dialog is a component that
 * ends by emitting `success` with its answer, or `close` without one.
 */
export interface Dialog {
  readonly id: number
  /** Names the elements that show it. */
  readonly host: number
  readonly component: Component
  readonly props: Record<string, unknown>
  /** What the back key does instead of closing it. */
  onBack?: () => void
  keypad?: FigureKeypad
  end(answer?: unknown): void
}

export const dialogs = shallowReactive<Dialog[]>([])

/** Whether something lies above the screen's own fields. A dialog with the option `forCodes` only types into one. */
export const isOverlaid = (): boolean => dialogs.some(({ component }) => !('forCodes' in component))

/**
 * The last dialog of a component with the option `stays`, after its end. Its elements stay out of sight until the next
 * one shows its props in them, or its screen goes: building a line's popup anew would hold up every scan. Such a
 * component begins when its props change, not when it is made. Over another dialog it is built anew: elements that stay
 * lie beneath the others.
 */
export const resting = shallowRef<Dialog>()

type PropsOf<C> = C extends new (...args: never[]) => { $props: infer P } ? P : Record<string, unknown>
type AnswerOf<C> = PropsOf<C> extends { onSuccess?: (answer: infer A, ...rest: never[]) => unknown } ? A : unknown
type GivenProps<C> = Omit<PropsOf<C>, 'onSuccess' | 'onClose' | 'key' | 'ref' | `onVnode${string}`>

let nextId = 1

function forget(): void {
  resting.value = undefined
}

export function openDialog<C extends Component>(component: C, props: GivenProps<C>) {
  let end!: (answer?: AnswerOf<C>) => void
  const answer = new Promise<AnswerOf<C> | undefined>(resolve => {
    const id = nextId++
    const again = dialogs.length === 0 && resting.value?.component === component ? resting.value : undefined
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
          resting.value = dialog
          screen?.onLeave.add(forget)
        }
        resolve(answer as AnswerOf<C> | undefined)
      },
    }
    // a dialog goes with the screen it was opened over
    const screen = currentScreen()
    const leave = () => {
      dialog.end()
      forget()
    }
    screen?.onLeave.add(leave)
    end = dialog.end
    if (again) forget()
    dialogs.push(dialog)
  })
  return { answer, close: () => end() }
}

/** Opens a dialog and waits for its answer; nothing when the user closed it. */
export function open<C extends Component>(component: C, props: GivenProps<C>): Promise<AnswerOf<C> | undefined> {
  return openDialog(component, props).answer
}

export const dialogKey: InjectionKey<Dialog> = Symbol('dialog')

/** The dialog that the calling component is shown in, if any. */
export function useDialog(): Dialog | undefined {
  return inject(dialogKey, undefined)
}

interface Question {
  title?: string
  confirmText?: string
  cancelText?: string
  /** What stands out in the text. */
  strong?: string
  /** What "确定" takes away doesn't come back. */
  danger?: boolean
  /** A notice: there is nothing to cancel. */
  noCancel?: boolean
}

/** Asks the user; true only when "确定" was tapped. */
export async function ask(text: string, question: Question = {}): Promise<boolean> {
  return (await open(QuestionDialog, { title: '提示', ...question, text })) === true
}
