import { App } from '@capacitor/app'
import { Capacitor, registerPlugin } from '@capacitor/core'
import { Directory, Filesystem } from '@capacitor/filesystem'
import { KeepAwake } from '@capacitor-community/keep-awake'
import { bluetooth } from '../bluetooth'
import type { Runtime } from '../runtime'
import { toDataUrl } from './data-url'

/** The app's own plugin, see native/android. It checks that a file is an update of this app, and then lets the user install it. */
const PackageInstaller = registerPlugin<{ install(update: { file: string }): Promise<void> }>('PackageInstaller')

const UPDATE_FILE = { path: 'update.apk', directory: Directory.Cache }
const PART_SIZE = 1024 * 1024
const STALL_TIMEOUT = 60_000

/** Downloads an update to a file, and returns the address of the file. Rejects if the download stalls or is incomplete. */
async function downloadAppUpdate(
  address: string,
  onProgress: (loaded: number, total: number) => void,
): Promise<string> {
  const abortController = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  const restartTimeout = () => {
    clearTimeout(timer)
    timer = setTimeout(() => abortController.abort(), STALL_TIMEOUT)
  }

  restartTimeout()
  try {
    const reply = await fetch(address, { signal: abortController.signal })
    if (!reply.ok || !reply.body) throw new Error(`no package at ${address}`)
    const total = Number(reply.headers.get('content-length'))
    // rejects if bytes are missing
    await saveUpdatePartByPart(reply.body, total, loaded => {
      restartTimeout()
      onProgress(loaded, total)
    })
    const file = await Filesystem.getUri(UPDATE_FILE)
    return file.uri
  } finally {
    clearTimeout(timer)
  }
}

/** Writes a part of the update to its file. The first part replaces the file of an earlier update. */
async function writePart(chunks: Uint8Array<ArrayBuffer>[], isFirstPart: boolean): Promise<void> {
  const dataUrl = await toDataUrl(new Blob(chunks))
  // the Base64 text starts after the comma
  const base64 = dataUrl.split(',')[1] ?? ''
  const content = { ...UPDATE_FILE, data: base64 }
  if (isFirstPart) await Filesystem.writeFile(content)
  else await Filesystem.appendFile(content)
}

/** Writes downloaded data to the file of the update. Rejects if the size isn't `total` bytes. With 0 as `total`, the size is unknown. */
async function saveUpdatePartByPart(
  data: ReadableStream<Uint8Array<ArrayBuffer>>,
  total: number,
  onLoaded: (loaded: number) => void,
): Promise<void> {
  let loadedBytes = 0
  let writtenBytes = 0
  let unwrittenChunks: Uint8Array<ArrayBuffer>[] = []
  // no further chunks are read until this has ended
  const writeChunks = async () => {
    const isFirstPart = writtenBytes === 0
    await writePart(unwrittenChunks, isFirstPart)
    writtenBytes = loadedBytes
    unwrittenChunks = []
  }

  const reader = data.getReader()
  for (let next = await reader.read(); !next.done; next = await reader.read()) {
    unwrittenChunks.push(next.value)
    loadedBytes += next.value.length
    onLoaded(loadedBytes)
    if (loadedBytes - writtenBytes >= PART_SIZE) await writeChunks()
  }

  const isIncomplete = loadedBytes === 0 || (total > 0 && loadedBytes !== total)
  if (isIncomplete) throw new Error(`${loadedBytes} of ${total} bytes arrived`)
  if (loadedBytes > writtenBytes) await writeChunks()
}

/**
 * Disconnects all printers and closes the app. Android may keep a closed app running for hours, and its open connections would prevent
 * colleagues from using the printers.
 */
async function disconnectPrintersAndExit(): Promise<void> {
  const deviceIds = await bluetooth.getConnectedDeviceIds()
  const disconnections = deviceIds.map(deviceId => bluetooth.disconnect(deviceId))
  // don't wait for a device that doesn't disconnect
  await Promise.race([Promise.allSettled(disconnections), new Promise(resolve => setTimeout(resolve, 1000))])
  await App.exitApp()
}

/** Android apps can install their own updates. Other phones get them from their app store. */
const androidRuntime: Partial<Runtime> = {
  getInstalledVersion: async () => (await App.getInfo()).version,
  downloadPackage: downloadAppUpdate,
  installPackage: file => PackageInstaller.install({ file }),
  quit: () => void disconnectPrintersAndExit(),
}

export const phoneRuntime: Partial<Runtime> = {
  ...(Capacitor.getPlatform() === 'android' ? androidRuntime : { quit: () => {} }),
  onShow: listener => void App.addListener('resume', listener),
  keepAwake: on => void (on ? KeepAwake.keepAwake() : KeepAwake.allowSleep()),
}
