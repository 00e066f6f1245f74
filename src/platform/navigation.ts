import { type Component, type InjectionKey, inject, markRaw, shallowReactive } from 'vue'
import { NOT_LOADED } from './not-here'
import { clearMasks, showMask, toastFailure } from './overlay'

/** One open screen. Screens beneath the top one stay as they were and are told when they show again. */
export interface Screen {
  readonly id: number
  readonly path: string
  readonly title: string
  readonly query: Readonly<Record<string, string>>
  readonly component: Component
  /** Called each time the screen is on top again. */
  readonly onShow: Set<() => void>
  /** Called once, when the screen is gone for good. */
  readonly onLeave: Set<() => void>
  /** What the screen's own back entry does; the phone's back key does the same. */
  onBack?: () => void
}

export interface Route {
  title: string
  load: () => Promise<Component>
}

export const screens = shallowReactive<Screen[]>([])

let findRoute: (path: string) => Promise<Route | undefined> | Route | undefined = () => undefined
let leaveApp: () => void = () => {}
let nextId = 1
let opening = 0
let endWait = () => {}

export function setUpNavigation(options: { findRoute: typeof findRoute; leaveApp: typeof leaveApp }): void {
  findRoute = options.findRoute
  leaveApp = options.leaveApp
}

export function currentScreen(): Screen | undefined {
  return screens[screens.length - 1]
}

/** The function that a screen belongs to, by its folder: its permission codes begin with that word. */
export const functionOf = ({ path }: Screen): string => path.split('/').slice(-2)[0] ?? ''

export const screenKey: InjectionKey<Screen> = Symbol('screen')

/** The screen that the calling component is drawn in. */
export function useScreen(): Screen {
  const screen = inject(screenKey, undefined)
  if (!screen) throw new Error('useScreen needs a screen around it')
  return screen
}

export function createScreen(path: string, query: Record<string, string> = {}, title = '', component: Component = {}) {
  return {
    id: nextId++,
    path,
    title,
    query,
    component: markRaw(component),
    onShow: new Set(),
    onLeave: new Set(),
  } as Screen
}

/** What is still on its way to the screen has been overtaken: it doesn't come any more, and nobody waits for it. */
function overtake(): number {
  endWait()
  return ++opening
}

async function load(address: string): Promise<Screen | undefined> {
  const [path = '', search = ''] = address.split('?', 2)
  const route = await findRoute(path)
  return route && createScreen(path, Object.fromEntries(new URLSearchParams(search)), route.title, await route.load())
}

/**
 * A function comes when it is opened first, which takes its time on a slow link: the user sees that, and can give it up. Who
 * waits for the screen goes on then.
 */
async function make(address: string): Promise<Screen | undefined> {
  const mine = overtake()
  const end = showMask('加载中', overtake)
  const overtaken = new Promise<undefined>(resolve => {
    endWait = () => {
      end()
      resolve(undefined)
    }
  })
  try {
    return await Promise.race([load(address), overtaken])
  } catch {
    if (mine === opening) toastFailure(NOT_LOADED)
    return undefined
  } finally {
    end()
  }
}

function leave(gone: readonly Screen[]): void {
  for (const screen of gone) for (const tell of [...screen.onLeave]) tell()
}

/** Opens a screen on top of the current one; back returns. */
export async function push(address: string): Promise<void> {
  const screen = await make(address)
  if (screen) screens.push(screen)
}

/** Opens a screen in place of the current one. */
export async function redirect(address: string): Promise<void> {
  const screen = await make(address)
  if (screen) leave(screens.splice(Math.max(0, screens.length - 1), 1, screen))
}

/** Closes every screen and opens one. */
export async function relaunch(address: string): Promise<void> {
  const screen = await make(address)
  if (!screen) return
  clearMasks()
  leave(screens.splice(0, screens.length, screen))
}

/** Back one screen; from the first screen, out of the app. */
export function back(): void {
  overtake()
  if (screens.length <= 1) {
    leaveApp()
    return
  }
  leave(screens.splice(-1, 1))
  for (const tell of currentScreen()?.onShow ?? []) tell()
}

/** Back to an open screen beneath this one, wherever it lies; where there is none, it opens in place of this one. */
export async function returnTo(path: string): Promise<void> {
  const at = screens.map(screen => screen.path).lastIndexOf(path)
  if (at < 0) return redirect(path)
  overtake()
  leave(screens.splice(at + 1))
  for (const tell of currentScreen()?.onShow ?? []) tell()
}
