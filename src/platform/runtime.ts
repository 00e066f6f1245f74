import { returnToFirstEntry } from './back-key'
import { NotAvailableError } from './not-available'

/** Another app that has opened this one, and the data that it has passed on. */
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
  /** Returns the version of the installed app, or undefined if the app can't update itself. */
  getInstalledVersion(): Promise<string | undefined>
  /** Downloads an update and returns the path of the file. Calls `onProgress` after each part. */
  downloadPackage(address: string, onProgress: (loaded: number, total: number) => void): Promise<string>
  installPackage(file: string): Promise<void>
  quit(): void
  dialNumber(phone: string): void
  launchApp(launch: AppLaunch): Promise<void>
  /** Returns the app that has opened this one since the last call, or undefined if none has. */
  takeReferrer(): Referrer | undefined
  /** Calls `listener` each time the app comes back to the foreground. */
  onShow(listener: () => void): void
  /** Keeps the screen on and the phone unlocked. Pass false to end this. */
  keepAwake(on: boolean): void
}

/** The browser's lock that keeps the screen on. The browser releases the lock whenever the page is hidden. */
let wakeLock: Promise<WakeLockSentinel> | undefined
function requestWakeLock(): void {
  if (document.hidden) return
  wakeLock = navigator.wakeLock?.request('screen')
  wakeLock?.catch(() => {})
}

/** Functions for the whole app, such as updates. This is the implementation for browsers; an installed app replaces parts of it. */
export const runtime: Runtime = {
  getInstalledVersion: async () => undefined,
  downloadPackage: () => Promise.reject(new NotAvailableError()),
  installPackage: () => Promise.reject(new NotAvailableError()),
  // `history.state` is the number of the current history entry (see back-key.ts). This goes back to the app's first entry, and from there
  // to the page before the app. If there is no such page, the app stays open, and the browser handles the next press of the back key.
  quit() {
    addEventListener('popstate', () => history.back(), { once: true })
    returnToFirstEntry(history.state)
  },
  dialNumber: phone => location.assign(`tel:${phone.replace(/[^\d+]/g, '')}`),
  launchApp: () => Promise.reject(new NotAvailableError()),
  takeReferrer: () => undefined,
  onShow: listener => document.addEventListener('visibilitychange', () => document.hidden || listener()),
  keepAwake(on) {
    if (on) {
      requestWakeLock()
      // the browser releases the lock when the page is hidden, so request it again when the page is back
      document.addEventListener('visibilitychange', requestWakeLock)
    } else {
      document.removeEventListener('visibilitychange', requestWakeLock)
      void wakeLock?.then(lock => lock.release()).catch(() => {})
    }
  },
}
