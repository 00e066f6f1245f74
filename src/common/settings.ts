/**
 * The settings of a build. Set them as environment variables for `npm run build` and `npm start`, or in a file `.env.local` next to
 * package.json. Without any settings, the app works with the stand-in server.
 */

// Write out the full name of each environment variable. Otherwise, the build would contain all of them.
export const settings = {
  /** VITE_SERVER_ADDRESS: the URL of the server, ending in "/management/". By default, that path on the app's own host. */
  serverAddress: (import.meta.env.VITE_SERVER_ADDRESS || '/management/').replace(/\/?$/, '/'),

  /** VITE_OEM_APP_ID: the id of this app's branding on the server. */
  oemAppId: import.meta.env.VITE_OEM_APP_ID || 'tolvane-assistant',
  /** VITE_OEM_…: the branding to show if the server has none. */
  oemData: {
    name: import.meta.env.VITE_OEM_NAME || 'Dravik',
    phone: import.meta.env.VITE_OEM_PHONE || '400-000-0000',
    ppName: import.meta.env.VITE_OEM_PRODUCT || 'Tolvane助手',
    ppNameEn: import.meta.env.VITE_OEM_PRODUCT_EN || 'Tolvane Assistant',
    loginLogo: import.meta.env.VITE_OEM_LOGIN_LOGO || './favicon.svg',
    logo: import.meta.env.VITE_OEM_LOGO || './favicon.svg',
  },

  /** VITE_SERVICE_AGREEMENT, VITE_PRIVACY_AGREEMENT: the URLs of the terms that users accept when they sign in. */
  serviceAgreement: import.meta.env.VITE_SERVICE_AGREEMENT || './agreements/service.html',
  privacyAgreement: import.meta.env.VITE_PRIVACY_AGREEMENT || './agreements/privacy.html',

  // The next two settings have no effect in browsers or in the packaged phone app, because apps can't pass data to each other there.
  /** VITE_REPORT_APP_ID: the app that the menu item "报表" (reports) opens. It receives the signed-in account. */
  reportAppId: import.meta.env.VITE_REPORT_APP_ID || '',
  /** VITE_TRUSTED_APP_IDS: a comma-separated list of the apps that may hand over an account to this app. */
  trustedAppIds: (import.meta.env.VITE_TRUSTED_APP_IDS || '').split(',').filter(Boolean),
} as const
