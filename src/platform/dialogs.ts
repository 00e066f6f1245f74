import { type Component, type InjectionKey, inject, markRaw, shallowReactive } from 'vue'
import { currentScreen } from './navigation'
import QuestionDialog from './QuestionDialog.vue'

/**
 * Dialogs, sheets, popups and pickers stand on one stack, the topmost takes the back key. A dialog is a component that
 * ends by emitting `success` with its answer, or `close` without one.
 */
export interface Dialog {
  readonly id: number
  readonly component: Component
  readonly props: Record<string, unknown>
  /** What the back key does instead of closing it. */
  onBack?: () => void
  end(answer?: unknown): void
}

export const dialogs = shallowReactive<Dialog[]>([])

type PropsOf<C> = C extends new (...args: never[]) => { $props: infer P } ? P : Record<string, unknown>
type AnswerOf<C> = PropsOf<C> extends { onSuccess?: (answer: infer A, ...rest: never[]) => unknown } ? A : unknown
type GivenProps<C> = Omit<PropsOf<C>, 'onSuccess' | 'onClose' | 'key' | 'ref' | `onVnode${string}`>

let nextId = 1

export function openDialog<C extends Component>(component: C, props: GivenProps<C>) {
  let end!: (answer?: AnswerOf<C>) => void
  const answer = new Promise<AnswerOf<C> | undefined>(resolve => {
    const dialog: Dialog = {
      id: nextId++,
      component: markRaw(component),
      props,
      end(answer) {
        const at = dialogs.indexOf(dialog)
        if (at >= 0) dialogs.splice(at, 1)
        screen?.onLeave.delete(leave)
        resolve(answer as AnswerOf<C> | undefined)
      },
    }
    // a dialog goes with the screen it was opened over
    const screen = currentScreen()
    const leave = () => dialog.end()
    screen?.onLeave.add(leave)
    end = dialog.end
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

export interface Question {
  title?: string
  confirmText?: string
  cancelText?: string
  /** What "确定" takes away doesn't come back. */
  danger?: boolean
  /** A notice: there is nothing to cancel. */
  noCancel?: boolean
}

/** Asks the user; true only when "确定" was tapped. */
export async function ask(text: string, question: Question = {}): Promise<boolean> {
  return (await open(QuestionDialog, { title: '提示', ...question, text })) === true
}
