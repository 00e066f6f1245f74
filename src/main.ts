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
createApp(App).mount('#app')

void launch()
void show().then(() => relaunch('/pages/index/index'))
runtime.onShow(() => void show())
