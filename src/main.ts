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

/** Updates the browser's cache for the next start. Doesn't reload the open page, because unsaved changes would be lost. */
function refreshBrowserCache(): void {
  refreshCachedIndexHtml().catch(() => {})
  findLinkElements('preload').forEach(refetchScriptIfBroken)
  findLinkElements('stylesheet').forEach(refetchStylesheetIfBroken)
}

/** Fetches a script again if the browser has cached a login or maintenance page in its place, and would keep that for weeks. */
function refetchScriptIfBroken({ href }: HTMLLinkElement): void {
  // import the cached file first, and keep it if it works: the host may still return the wrong page
  import(/* @vite-ignore */ href).catch(() => refetchFile(href))
}

/** Does the same for a stylesheet. */
function refetchStylesheetIfBroken(link: HTMLLinkElement): void {
  const isBroken = !link.sheet?.cssRules.length
  // a new link element makes the browser load the stylesheet again, so that the open page gets its styles
  if (isBroken) void refetchFile(link.href).then(() => link.replaceWith(link.cloneNode()))
}

/** Updates the cached page, but only if the response really is the app, and not the login page of a public Wi-Fi network. */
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

// a browser that restores a window shows the cached page without asking the host for a newer one
addEventListener('load', refreshBrowserCache)
// if the script of a feature is missing, the host has a newer version
addEventListener('vite:preloadError', refreshBrowserCache)

let lastReloadDay = new Date().toDateString()
/** Reloads the menu and all lists after a night: the user's permissions may have changed, and "今天" (today) is another date. */
function reloadOnNewDay(): void {
  const today = new Date().toDateString()
  const isNewDay = today !== lastReloadDay
  // editors have no `onShow` functions: while the user edits a document, nothing is reloaded
  const canReload = Boolean(currentScreen()?.onShow.size)
  if (!isNewDay || !canReload) return

  lastReloadDay = today
  const reloadFunctions = screens.flatMap(({ onShow }) => [...onShow])
  for (const reload of reloadFunctions) reload()
}

async function startApp(): Promise<void> {
  const isInstalledApp = 'Capacitor' in window
  if (isInstalledApp) {
    const phone = await import('./platform/phone')
    phone.installNativeImplementations()
  }

  void loadBranding()
  // when the app comes back to the foreground
  runtime.onShow(() => {
    void importAccountAndCheckVersion()
    reloadOnNewDay()
  })

  // the sign-in screen fills in the account that another app may have handed over
  await importAccountAndCheckVersion()
  await relaunch(SIGN_IN_PATH)
  // this replaces the start screen from index.html
  createApp(App).mount('#app')
  // load the table of the other screens while the user signs in
  void loadScreenRoutes()
}

void startApp()
