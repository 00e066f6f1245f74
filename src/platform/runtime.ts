import { NotHere } from './not-here'

/** Another app has opened this one and handed something over. */
export interface Referrer {
  appId: string
  extraData: unknown
}

interface AppLaunch {
  appId: string
  path: string
  environment: string
  extraData: Record<string, unknown>
}

export interface Runtime {
  /** The version of the installed package; nothing where the app can't update itself. */
  installedVersion(): Promise<string | undefined>
  /** Downloads a package and gives the place where it lies. `progress` hears of the parts that have arrived. */
  downloadPackage(address: string, progress: (loaded: number, total: number) => void): Promise<string>
  installPackage(file: string): Promise<void>
  quit(): void
  dial(phone: string): void
  launchApp(launch: AppLaunch): Promise<void>
  /** The app that opened this one since it was asked last. */
  takeReferrer(): Referrer | undefined
  /** Calls `shown` each time the app comes back to the foreground. */
  onShow(shown: () => void): void
  /** Keeps the screen from going dark, and the phone from locking itself, until it is told otherwise. */
  keepAwake(on: boolean): void
}

/** A browser takes it back whenever the page is hidden. */
let awake: Promise<WakeLockSentinel> | undefined
function stayAwake(): void {
  if (document.hidden) return
  awake = navigator.wakeLock?.request('screen')
  awake?.catch(() => {})
}

/** The phone's app runtime. This is what a browser can do of it; an installed app lays its own over it. */
export const runtime: Runtime = {
  installedVersion: async () => undefined,
  downloadPackage: () => Promise.reject(new NotHere()),
  installPackage: () => Promise.reject(new NotHere()),
  // Down to the app's first entry, over the spare ones that back-key.ts has numbered, and on to the page before. Where there is
  // none, the next press of the back key is the browser's own.
  quit() {
    addEventListener('popstate', () => history.back(), { once: true })
    history.go(-history.state)
  },
  dial: phone => location.assign(`tel:${phone.replace(/[^\d+]/g, '')}`),
  launchApp: () => Promise.reject(new NotHere()),
  takeReferrer: () => undefined,
  onShow: shown => document.addEventListener('visibilitychange', () => document.hidden || shown()),
  keepAwake(on) {
    if (on) {
      stayAwake()
      document.addEventListener('visibilitychange', stayAwake)
    } else {
      document.removeEventListener('visibilitychange', stayAwake)
      void awake?.then(lock => lock.release()).catch(() => {})
    }
  },
}
