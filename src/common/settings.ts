/**
 * The settings of a build. Each is an environment variable of `npm run build` and `npm start`, or a line in a file
 * `.env.local` beside package.json. Without any of them the app works beside the stand-in back office.
 */

// each stands here by its whole name: the build puts in what is named, and nothing else that the machine knows
export const settings = {
  /** VITE_SERVER_ADDRESS: the back-office server, ending in "/management/". On the app's own host when not given. */
  serverAddress: (import.meta.env.VITE_SERVER_ADDRESS || '/management/').replace(/\/?$/, '/'),

  /** VITE_OEM_APP_ID: the identifier that the server knows this app's branding by. */
  oemAppId: import.meta.env.VITE_OEM_APP_ID || 'tolvane-assistant',
  /** VITE_OEM_…: the branding shown when the server gives none. */
  oemData: {
    name: import.meta.env.VITE_OEM_NAME || 'Dravik',
    phone: import.meta.env.VITE_OEM_PHONE || '400-000-0000',
    ppName: import.meta.env.VITE_OEM_PRODUCT || 'Tolvane助手',
    ppNameEn: import.meta.env.VITE_OEM_PRODUCT_EN || 'Tolvane Assistant',
    loginLogo: import.meta.env.VITE_OEM_LOGIN_LOGO || './favicon.svg',
    logo: import.meta.env.VITE_OEM_LOGO || './favicon.svg',
  },

  /** VITE_SERVICE_AGREEMENT, VITE_PRIVACY_AGREEMENT: the pages that a user agrees to when signing in. */
  serviceAgreement: import.meta.env.VITE_SERVICE_AGREEMENT || './agreements/service.html',
  privacyAgreement: import.meta.env.VITE_PRIVACY_AGREEMENT || './agreements/privacy.html',

  // The next two need a host that can start other apps with data: neither browsers nor the packaged phone app are one.
  /** VITE_REPORT_APP_ID: the app that the menu's "报表" opens with the signed-in account. */
  reportAppId: import.meta.env.VITE_REPORT_APP_ID || '',
  /** VITE_TRUSTED_APP_IDS: the apps that may hand an account over to this one, separated by commas. */
  trustedAppIds: (import.meta.env.VITE_TRUSTED_APP_IDS || '').split(',').filter(Boolean),
} as const
