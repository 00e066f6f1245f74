import type { CapacitorConfig } from '@capacitor/cli'

// scripts/phone.mjs sets VITE_SERVER_ADDRESS to the address of the server that the app will use
const usesPlainHttp = process.env.VITE_SERVER_ADDRESS?.startsWith('http:') ?? false

const config: CapacitorConfig = {
  appId: 'com.tolvane.assistant',
  appName: 'Tolvane助手',
  webDir: 'dist',
  plugins: {
    // the phone itself sends the requests instead of the web view, so the server needs no CORS headers
    CapacitorHttp: { enabled: true },
    // The system bars are white, so their icons must be dark, even if the phone is in dark mode. MainActivity keeps these bars from covering
    // the app. Capacitor's own code for that is disabled, because it would also run before Android 15, where Android does this itself.
    SystemBars: { style: 'LIGHT', insetsHandling: 'disable' },
  },
  // otherwise, the phone's log would contain every request, including passwords
  loggingBehavior: 'none',
  // the app's own page counts as HTTPS, so it needs permission to show pictures from a server without HTTPS
  android: { allowMixedContent: usesPlainHttp },
}

export default config
