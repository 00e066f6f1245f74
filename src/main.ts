import { createApp } from 'vue'
import App from './App.vue'
import { findRoute } from './common/routes'
import { settings } from './common/settings'
import { relaunch, setUpNavigation } from './platform/navigation'
import { storage } from './platform/storage'
import './styles/base.css'

storage.set('requestUrl', settings.serverAddress)
setUpNavigation({ findRoute, leaveApp: () => {} })
createApp(App).mount('#app')
void relaunch('/pages/index/index')
