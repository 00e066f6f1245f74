import { createApp } from 'vue'
import App from './App.vue'
import { settings } from './common/settings'
import { launch, show } from './common/start-up'
import { listenForBackKey } from './platform/back-key'
import { relaunch, setUpNavigation } from './platform/navigation'
import { runtime } from './platform/runtime'
import { storage } from './platform/storage'
import { findRoute } from './routes'
import './styles/base.css'

storage.set('requestUrl', settings.serverAddress)
setUpNavigation({ findRoute, leaveApp: () => runtime.quit() })
listenForBackKey()

async function start(): Promise<void> {
  // the bridge to the phone is there in an installed app only
  if ('Capacitor' in window) (await import('./platform/phone')).usePhone()
  void launch()
  runtime.onShow(() => void show())
  await show()
  await relaunch('/pages/index/index')
  // until now the page shows the start screen of index.html
  createApp(App).mount('#app')
}

void start()
