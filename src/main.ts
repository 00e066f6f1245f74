import { createApp } from 'vue'
import App from './App.vue'
import { checkSession } from './common/http'
import { settings } from './common/settings'
import { launch, show } from './common/start-up'
import SignIn from './pages/index/index.vue'
import { listenForBackKey } from './platform/back-key'
import { ask } from './platform/dialogs'
import { currentScreen, relaunch, screens, setUpNavigation } from './platform/navigation'
import { overlay } from './platform/overlay'
import { runtime } from './platform/runtime'
import { readStartAddress } from './platform/start-address'
import { storage } from './platform/storage'
import { watchStrayScans } from './platform/stray-scans'
import './styles/base.css'

storage.set('requestUrl', settings.serverAddress)
const SIGN_IN = '/pages/index/index'
const routes = () => import('./routes')
setUpNavigation({
  // the first screen comes with the app itself; the table of all others grows with them
  findRoute: async path =>
    path === SIGN_IN ? { title: '登录', load: async () => SignIn } : (await routes()).findRoute(path),
  leaveApp: async () => {
    if (!overlay.work || (await ask('正在打印，退出后将中断打印，是否退出?'))) runtime.quit()
  },
})
readStartAddress()
listenForBackKey()
watchStrayScans()
// iOS shows what is pressed only where somebody listens for touches
addEventListener('touchstart', () => {}, { passive: true })
addEventListener('storage', () => checkSession())
const anew = { headers: { 'Cache-Control': 'no-cache' } }
const renew = (address: string) => fetch(address, { cache: 'reload', ...anew }).catch(() => {})
/** What a portal answers isn't the page, and would take its place. */
async function renewPage(): Promise<void> {
  const page = await fetch(location.href, { cache: 'no-store', ...anew })
  if ((await page.text()).includes('id="app"')) await renew(location.href)
}
const links = (rel: string) => document.querySelectorAll<HTMLLinkElement>(`link[rel$=${rel}]`)
/**
 * A window that the browser restores shows the page that it has kept, without asking the host. Fetching the page replaces what
 * is kept, so that the app is the new one when it is opened next; likewise where a function's script is gone, since a new
 * version stands on the host. Reloading now would lose unsaved work. In a restored window, Chrome answers from what it has kept
 * whatever `cache` says, but heeds the header.
 *
 * Where a portal or a maintenance page has answered for a file, that may be kept for weeks, too. Only what doesn't work is asked
 * for anew: while the portal still answers, it would take the place of the other files.
 */
function renewKept(): void {
  renewPage().catch(() => {})
  for (const { href } of links('preload')) import(/* @vite-ignore */ href).catch(() => renew(href))
  for (const link of links('stylesheet')) {
    if (!link.sheet?.cssRules.length) void renew(link.href).then(() => link.replaceWith(link.cloneNode()))
  }
}
addEventListener('load', renewKept)
addEventListener('vite:preloadError', renewKept)

let day = new Date().toDateString()
/**
 * Who left the app open over night has other rights by now, which the menu reads, and another "今天": all lists come anew. Nobody
 * waits for them in the middle of a document: they do when he is back.
 */
function showNewDay(): void {
  const today = new Date().toDateString()
  if (today === day || !currentScreen()?.onShow.size) return
  day = today
  for (const tell of screens.flatMap(({ onShow }) => [...onShow])) tell()
}

async function start(): Promise<void> {
  // the bridge to the phone is there in an installed app only
  if ('Capacitor' in window) (await import('./platform/phone')).usePhone()
  void launch()
  runtime.onShow(() => {
    void show()
    showNewDay()
  })
  await show()
  await relaunch(SIGN_IN)
  // until now the page shows the start screen of index.html
  createApp(App).mount('#app')
  void routes()
}

void start()
