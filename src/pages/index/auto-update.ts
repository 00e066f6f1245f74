import { shallowReactive } from 'vue'
import type { VersionInfo } from '@/common/start-up'
import { ask, openDialogWithHandle } from '@/platform/dialogs'
import { getErrorMessage } from '@/platform/not-available'
import { toastFailure } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'

const parseVersion = (version: string) => version.split('.').map(part => Number.parseInt(part, 10))

/**
 * Whether the announced version, such as "6.1.0", is newer than the installed one. Only compares as many numbers as both versions have, so
 * "6.1.1" isn't newer than "6.1".
 */
export function isNewerVersion(announced: string, installed: string): boolean {
  const installedNumbers = parseVersion(installed)
  for (const [index, announcedNumber] of parseVersion(announced).entries()) {
    const installedNumber = installedNumbers[index]
    if (installedNumber === undefined) return false
    if (announcedNumber > installedNumber) return true
    if (announcedNumber < installedNumber) return false
  }
  return false
}

const title = '发现新版本，是否更新'

/** Offers an update if the server has announced a newer version. If the user declines a mandatory update, the app closes. */
export async function autoUpdate(): Promise<void> {
  // after an update, the stored version may still be the old one, so ask the phone for the installed version first
  const installedVersion = (await runtime.getInstalledVersion().catch(() => undefined)) || storage.get('nowVersion')
  const { systemVersion, downloadUrl, isForceUpdate } = storage.getJson<VersionInfo>('versionMsg') ?? {}
  if (!systemVersion || !isNewerVersion(String(systemVersion), installedVersion)) return

  const versions = `此版本号：${installedVersion}\u00a0\u00a0\u00a0待更新版本号：${systemVersion}`
  const shouldUpdate = await ask(versions, { title })
  const isMandatory = isForceUpdate === true || isForceUpdate === 1 || isForceUpdate === '1'
  if (shouldUpdate) await downloadAndInstallUpdate(String(downloadUrl ?? ''))
  else if (isMandatory) await quitWithoutUpdate()
}

async function quitWithoutUpdate(): Promise<void> {
  // the back key also closes this message, so show it again until the user taps its button
  let isConfirmed = false
  while (!isConfirmed) isConfirmed = await ask('此版本为强制更新版本如不升级将退出APP', { title, noCancel: true })
  runtime.quit()
}

async function downloadAndInstallUpdate(address: string): Promise<void> {
  const download = shallowReactive({ percent: 0 })
  const { default: UpdateProgress } = await import('./UpdateProgress.vue')
  const dialog = openDialogWithHandle(UpdateProgress, { download })

  let file: string
  try {
    file = await runtime.downloadPackage(address, (loaded, total) => {
      if (total > 0) download.percent = Math.min(100, Math.floor((loaded / total) * 100))
    })
  } catch (error) {
    return toastFailure(getErrorMessage(error, '更新失败'), 1500)
  } finally {
    dialog.close()
  }

  await runtime.installPackage(file).catch(error => toastFailure(getErrorMessage(error, '安装失败'), 1500))
}
