import { type Referrer, runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'
import { type Account, formatCurrentDateTime, savePrefilledAccount } from './accounts'
import { $http, catchNoResponseError, getContent } from './http'
import { settings } from './settings'
import { type OemData, updateOem } from './store'

/** The newest version of the app, as announced by the server. */
export interface VersionInfo {
  systemVersion?: string
  downloadUrl?: string
  updateContent?: string
  isForceUpdate?: unknown
}

/** Loads the branding. Called once when the app starts. */
export async function loadBranding(): Promise<void> {
  type Branding = OemData & { servicePhone?: string | number; xcxLogo?: string }
  const reply = await catchNoResponseError($http.get<Branding>('share/fetchOem', { appId: settings.oemAppId }))
  const branding = getContent(reply)
  if (branding) updateOem({ ...branding, phone: String(branding.servicePhone ?? ''), logo: branding.xcxLogo })
  else updateOem(settings.oemData)
}

/**
 * Called whenever the app comes to the foreground. If another app has handed over an account, the returned promise resolves once that
 * account is saved. It doesn't wait for the version numbers.
 */
export async function importAccountAndCheckVersion(): Promise<void> {
  await importAccountFromOtherApp(runtime.takeReferrer())
  // store the newest and the installed version of the app, because the sign-in screen compares them
  void getVersion()
  void AndroidCheckUpdate()
}

/** Saves the account that another app has handed over. Ignores apps that aren't in `settings.trustedAppIds`. */
async function importAccountFromOtherApp(referrer: Referrer | undefined): Promise<void> {
  if (!referrer || !settings.trustedAppIds.includes(referrer.appId)) return
  const data = (referrer.extraData ?? {}) as Record<string, unknown>
  const { merchantNo, username, password, lastTime, hasSkip } = data
  if (!username || !password) return

  const account: Account = {
    merchantNo: String(merchantNo || ''),
    username: String(username),
    password: String(password),
    lastTime: String(lastTime || formatCurrentDateTime()),
  }
  // `hasSkip` means that the sign-in form is submitted automatically
  if (hasSkip) account.hasSkip = true
  await savePrefilledAccount(account)
}

/** Asks the server for the newest version of the app, and stores the answer. The sign-in screen uses it to offer an update. */
async function getVersion(): Promise<void> {
  type Version = { versionName?: string; filePath?: string; versionRemark?: string; forceUpdates?: unknown }
  const reply = await catchNoResponseError($http.get<Version>('/share/fetchAppVersion'))
  const version = reply?.content
  if (!version) return

  const versionInfo: VersionInfo = {
    systemVersion: version.versionName,
    downloadUrl: version.filePath,
    updateContent: version.versionRemark,
    isForceUpdate: version.forceUpdates,
  }
  storage.setJson('versionMsg', versionInfo)
}

/** Stores the version that is installed on this phone. */
async function AndroidCheckUpdate(): Promise<void> {
  const version = await runtime.getInstalledVersion().catch(() => undefined)
  if (version) storage.set('nowVersion', version)
}
