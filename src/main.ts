import { createApp } from 'vue'
import App from './App.vue'
import { ensureSessionIsCurrent } from './common/http'
import { settings } from './common/settings'
import { importAccountAndCheckVersion, loadBranding } from './common/start-up'
import SignIn from './pages/index/index.vue'
import { listenForBackKey } from './platform/back-key'
import { ask } from './platform/dialogs'
import { currentScreen, relaunch, screens, setUpNavigation } from './platform/navigation'
import { overlay } from './platform/overlay'
import { runtime } from './platform/runtime'
import { rememberStartScreenAddress } from './platform/start-address'
import { storage } from './platform/storage'
import { watchForScansOutsideFields } from './platform/stray-scans'
import './styles/base.css'

storage.set('requestUrl', settings.serverAddress)

const SIGN_IN_PATH = '/pages/index/index'
const loadScreenRoutes = () => import('./routes')
setUpNavigation({
  async findRoute(path) {
    // The sign-in screen is part of the main bundle, so that it appears quickly. The table of all other screens is large, so it is loaded
    // later.
    if (path === SIGN_IN_PATH) return { title: '登录', load: async () => SignIn }
    const routes = await loadScreenRoutes()
    return routes.findRoute(path)
  },
  async leaveApp() {
    const canLeave = !overlay.backgroundWork || (await ask('正在打印，退出后将中断打印，是否退出?'))
    if (canLeave) runtime.quit()
  },
})

rememberStartScreenAddress()
listenForBackKey()
watchForScansOutsideFields()
// iOS applies :active styles only if the page listens for touches
addEventListener('touchstart', () => {}, { passive: true })
addEventListener('storage', () => ensureSessionIsCurrent())

/**
 * Updates the browser's cache, so that the next start gets the newest version of the app. This happens
 * - after each load, because a browser that restores a window shows the cached page without asking the host
 * - when the script of a feature is missing, because the host then has a newer version.
 *
 * The open page isn't reloaded, because unsaved changes would be lost.
 */
function refreshBrowserCache(): void {
  refreshCachedIndexHtml().catch(() => {})

  // The browser may have cached a login page or maintenance page in place of a script or stylesheet, and would keep it for weeks. So fetch
  // files again if they don't work. Don't fetch working files again: the host may still return the wrong page in their place.
  findLinkElements('preload').forEach(refetchScriptIfBroken)
  findLinkElements('stylesheet').forEach(refetchStylesheetIfBroken)
}

function refetchScriptIfBroken({ href }: HTMLLinkElement): void {
  // the import is a test: it fails if the browser has cached something other than a script
  import(/* @vite-ignore */ href).catch(() => refetchFile(href))
}

function refetchStylesheetIfBroken(link: HTMLLinkElement): void {
  const isBroken = !link.sheet?.cssRules.length
  // a new link element makes the browser load the stylesheet again, so that the open page gets its styles
  if (isBroken) void refetchFile(link.href).then(() => link.replaceWith(link.cloneNode()))
}

/**
 * Replaces the cached page, but only if the response really is the app. A public Wi-Fi network may return its login page, and the browser
 * would then cache that page instead of the app.
 */
async function refreshCachedIndexHtml(): Promise<void> {
  const response = await fetch(location.href, { cache: 'no-store', ...noCacheHeader })
  const page = await response.text()
  const isApp = page.includes('id="app"')
  // `no-store` has kept the first response out of the cache, so fetch the page again
  if (isApp) await refetchFile(location.href)
}

// in a restored window, Chrome ignores the option `cache` of a request, but respects this header
const noCacheHeader = { headers: { 'Cache-Control': 'no-cache' } }
const refetchFile = (address: string) => fetch(address, { cache: 'reload', ...noCacheHeader }).catch(() => {})
const findLinkElements = (rel: string) => document.querySelectorAll<HTMLLinkElement>(`link[rel$=${rel}]`)

addEventListener('load', refreshBrowserCache)
addEventListener('vite:preloadError', refreshBrowserCache)

let lastReloadDay = new Date().toDateString()
/**
 * Reloads the menu and all lists if the app was left open overnight: the user's permissions may have changed, and "今天" (today) is now
 * another date. While the user edits a document, nothing is reloaded: each list does that when they return to it.
 */
function reloadOnNewDay(): void {
  const today = new Date().toDateString()
  const isNewDay = today !== lastReloadDay
  // screens that reload when the user returns have `onShow` functions, such as lists and the menu. Documents being edited have none
  const canReload = Boolean(currentScreen()?.onShow.size)
  if (!isNewDay || !canReload) return

  lastReloadDay = today
  const reloadFunctions = screens.flatMap(({ onShow }) => [...onShow])
  for (const reload of reloadFunctions) reload()
}

async function startApp(): Promise<void> {
  // only the installed phone app has `Capacitor`, which connects it to the phone
  if ('Capacitor' in window) {
    const phone = await import('./platform/phone')
    phone.installNativeImplementations()
  }

  void loadBranding()
  runtime.onShow(() => {
    void importAccountAndCheckVersion()
    reloadOnNewDay()
  })

  // another app may have opened this one and handed over an account, which the sign-in screen fills in
  await importAccountAndCheckVersion()
  await relaunch(SIGN_IN_PATH)
  // until now, the page has shown the start screen from index.html
  createApp(App).mount('#app')
  // load the table of the other screens while the user signs in
  void loadScreenRoutes()
}

void startApp()
