import type { CapacitorConfig } from '@capacitor/cli'
import { dependencies } from './package.json'

// scripts/phone.mjs names the server for which the app is built
const plainHttp = process.env.VITE_SERVER_ADDRESS?.startsWith('http:') ?? false

const config: CapacitorConfig = {
  appId: 'com.tolvane.assistant',
  appName: 'Tolvane助手',
  webDir: 'dist',
  // requests go through the phone, so the server needs no rules for pages of other hosts
  plugins: { CapacitorHttp: { enabled: true } },
  // the log would show each request, passwords included
  loggingBehavior: 'none',
  // for the pictures of a server without https
  android: { allowMixedContent: plainHttp, minWebViewVersion: 80 },
  // files are for Android's updates: the App Store refuses apps that reach for their dates without a declared reason
  ios: { includePlugins: Object.keys(dependencies).filter(name => name !== '@capacitor/filesystem') },
}

export default config
