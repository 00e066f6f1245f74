import { createApp } from 'vue'
import App from './App.vue'
import { findRoute } from './common/routes'
import { settings } from './common/settings'
import { launch, show } from './common/start-up'
import { listenForBackKey } from './platform/back-key'
import { relaunch, setUpNavigation } from './platform/navigation'
import { runtime } from './platform/runtime'
import { storage } from './platform/storage'
import './styles/base.css'

storage.set('requestUrl', settings.serverAddress)
setUpNavigation({ findRoute, leaveApp: () => runtime.quit() })
listenForBackKey()

void launch()
runtime.onShow(() => void show())
void show()
  .then(() => relaunch('/pages/index/index'))
  // until now the page shows the start screen of index.html
  .then(() => createApp(App).mount('#app'))
