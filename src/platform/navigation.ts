import { type Component, type InjectionKey, inject, markRaw, shallowReactive } from 'vue'
import { NOT_LOADED } from './not-available'
import { hideAllSpinners, showSpinner, toastFailure } from './overlay'

/** An open screen. The screens beneath the current one keep their state. */
export interface Screen {
  readonly id: number
  readonly path: string
  readonly title: string
  readonly query: Readonly<Record<string, string>>
  readonly component: Component
  /** Called each time the user comes back to the screen. */
  readonly onShow: Set<() => void>
  /** Called once, when the screen is closed. */
  readonly onLeave: Set<() => void>
  /** Called for the phone's back key instead of closing the screen. */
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
/** Stops the wait for the screen that is loading, if there is one. */
let cancelScreenLoading = () => {}

export function setUpNavigation(options: { findRoute: typeof findRoute; leaveApp: typeof leaveApp }): void {
  findRoute = options.findRoute
  leaveApp = options.leaveApp
}

export function currentScreen(): Screen | undefined {
  return screens[screens.length - 1]
}

/** Returns the folder name of the screen's feature. The feature's permission codes start with this name. */
export const getFeatureFolder = ({ path }: Screen): string => path.split('/').slice(-2)[0] ?? ''

export const screenKey: InjectionKey<Screen> = Symbol('screen')

/** Returns the screen that contains the calling component. */
export function useScreen(): Screen {
  const screen = inject(screenKey, undefined)
  if (!screen) throw new Error('useScreen needs a screen around it')
  return screen
}

export function createScreen(
  path: string,
  query: Record<string, string> = {},
  title = '',
  component: Component = {},
): Screen {
  return {
    id: nextId++,
    path,
    title,
    query,
    component: markRaw(component),
    onShow: new Set(),
    onLeave: new Set(),
  }
}

async function loadScreen(address: string): Promise<Screen | undefined> {
  const [path = '', search = ''] = address.split('?', 2)
  const route = await findRoute(path)
  if (!route) return undefined
  const query = Object.fromEntries(new URLSearchParams(search))
  return createScreen(path, query, route.title, await route.load())
}

/**
 * Loads the code of a screen and creates the screen. Meanwhile, a spinner lets the user cancel, because loading may take long on a slow
 * connection. Returns undefined if the loading was cancelled or has failed.
 */
async function loadScreenWithSpinner(address: string): Promise<Screen | undefined> {
  // if another screen is still loading, the user no longer wants to see it
  cancelScreenLoading()

  const hideSpinner = showSpinner('加载中', () => cancelScreenLoading())
  const cancellation = new Promise<undefined>(resolve => {
    cancelScreenLoading = () => {
      hideSpinner()
      resolve(undefined)
    }
  })

  try {
    return await Promise.race([loadScreen(address), cancellation])
  } catch {
    toastFailure(NOT_LOADED)
    return undefined
  } finally {
    hideSpinner()
  }
}

function notifyClosedScreens(closedScreens: readonly Screen[]): void {
  for (const screen of closedScreens) {
    for (const notify of [...screen.onLeave]) notify()
  }
}

/** Called when the user comes back to a screen. */
function notifyCurrentScreen(): void {
  for (const notify of currentScreen()?.onShow ?? []) notify()
}

/** Opens a screen on top of the current one. */
export async function push(address: string): Promise<void> {
  const screen = await loadScreenWithSpinner(address)
  if (screen) screens.push(screen)
}

/** Opens a screen in place of the current one. */
export async function redirect(address: string): Promise<void> {
  const screen = await loadScreenWithSpinner(address)
  if (!screen) return
  const closedScreens = screens.splice(-1, 1, screen)
  notifyClosedScreens(closedScreens)
}

/** Closes all screens and opens a new one. */
export async function relaunch(address: string): Promise<void> {
  const screen = await loadScreenWithSpinner(address)
  if (!screen) return
  hideAllSpinners()
  const closedScreens = screens.splice(0, screens.length, screen)
  notifyClosedScreens(closedScreens)
}

/** Closes the current screen, or leaves the app if this is the only screen. */
export function back(): void {
  cancelScreenLoading()
  if (screens.length <= 1) {
    leaveApp()
    return
  }
  notifyClosedScreens(screens.splice(-1, 1))
  notifyCurrentScreen()
}

/** Goes back to the screen with this path, or opens it in place of the current one if it isn't open yet. */
export async function returnTo(path: string): Promise<void> {
  const index = screens.map(screen => screen.path).lastIndexOf(path)
  if (index < 0) return redirect(path)
  cancelScreenLoading()
  notifyClosedScreens(screens.splice(index + 1))
  notifyCurrentScreen()
}
