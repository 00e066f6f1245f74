import { type Referrer, runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'
import { setCurrentAccount, thisMinute } from './accounts'
import { $http, contentOf, settled } from './http'
import { settings } from './settings'
import { type OemData, updateOem } from './store'

/** The newest version, as the server announced it. A field that it didn't give is missing. */
export interface VersionInfo {
  systemVersion?: string
  downloadUrl?: string
  updateContent?: string
  isForceUpdate?: unknown
}

/** Once for each start: fetches the branding. */
export async function launch(): Promise<void> {
  type Branding = OemData & { servicePhone?: string | number; xcxLogo?: string }
  const reply = await settled($http.get<Branding>('share/fetchOem', { appId: settings.oemAppId }))
  const content = contentOf(reply)
  updateOem(
    content ? { ...content, phone: String(content.servicePhone ?? ''), logo: content.xcxLogo } : settings.oemData,
  )
}

/** Each time the app comes to the foreground. The account that another app handed over is stored when this ends. */
export async function show(): Promise<void> {
  await takeOver(runtime.takeReferrer())
  void getVersion()
  void AndroidCheckUpdate()
}

/** Takes the account that another app handed over, from the apps that the settings name. */
async function takeOver(referrer: Referrer | undefined): Promise<void> {
  if (!referrer || !settings.trustedAppIds.includes(referrer.appId)) return
  const { merchantNo, username, password, lastTime, hasSkip } = Object(referrer.extraData)
  if (!username || !password) return
  await setCurrentAccount({
    merchantNo: String(merchantNo || ''),
    username: String(username),
    password: String(password),
    lastTime: String(lastTime || thisMinute()),
    ...(hasSkip ? { hasSkip: true } : {}),
  })
}

async function getVersion(): Promise<void> {
  type Version = { versionName?: string; filePath?: string; versionRemark?: string; forceUpdates?: unknown }
  const reply = await settled($http.get<Version>('/share/fetchAppVersion'))
  if (!reply?.content) return
  const { versionName, filePath, versionRemark, forceUpdates } = reply.content
  storage.setJson('versionMsg', {
    systemVersion: versionName,
    downloadUrl: filePath,
    updateContent: versionRemark,
    isForceUpdate: forceUpdates,
  } satisfies VersionInfo)
}

async function AndroidCheckUpdate(): Promise<void> {
  const version = await runtime.installedVersion().catch(() => undefined)
  if (version) storage.set('nowVersion', version)
}
