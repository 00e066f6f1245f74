import { shallowReactive } from 'vue'
import { bluetooth } from '@/platform/bluetooth'
import { masked, toast } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/** The chosen printer as it is stored: the found device, and where on it to write. */
export interface BlueDevice {
  deviceId: string
  name: string
  serviceIds?: string
  characteristicId?: string
  notifyCharacteristicId?: string
}

/** The link to the printer: "1" is up. The same is stored under "blueState". `missed` counts the prints that found none. */
export const printerLink = shallowReactive({ blueState: '0', missed: 0 })

export const blueDevice = (): BlueDevice | undefined => storage.getJson<BlueDevice>('blueDevice')

function setState(connected: boolean): void {
  printerLink.blueState = connected ? '1' : '0'
  storage.set('blueState', printerLink.blueState)
  if (!connected) storage.remove('blueDevice')
}

/** The printers that were linked before, in the order of their first link. */
export const blueDevices = (): BlueDevice[] => {
  const known = storage.getJson<BlueDevice[]>('blueDevices')
  return Array.isArray(known) ? known : []
}

/** Takes a connected device as the printer. */
export function setPrinter(device: BlueDevice): void {
  storage.setJson('blueDevice', device)
  storage.setJson('lastPrinter', device)
  const known = blueDevices()
  if (!known.some(({ deviceId }) => deviceId === device.deviceId)) storage.setJson('blueDevices', [...known, device])
  setState(true)
}

/** A printer that has just been linked doesn't answer at once. */
const SETTLES = 1500

export async function linkPrinter(deviceId: string): Promise<void> {
  await bluetooth.connect(deviceId)
  await new Promise(resolve => setTimeout(resolve, SETTLES))
}

function tellMissing(): void {
  printerLink.missed++
  toast('请连接蓝牙打印机后打印')
}

/** The printer, linked again where its link has ended; says so where there is none. */
export async function requirePrinter(): Promise<BlueDevice | undefined> {
  await checkPrinterLink()
  const linked = blueDevice()
  const last = storage.getJson<BlueDevice>('lastPrinter')
  if (linked || !last?.characteristicId) {
    if (!linked) tellMissing()
    return linked
  }
  try {
    await masked('连接中...', () => linkPrinter(last.deviceId))
    setPrinter(last)
    return last
  } catch {
    tellMissing()
    return undefined
  }
}

/** Asks the phone whether the printer is still linked. One that isn't has to be chosen anew. */
export async function checkPrinterLink(): Promise<void> {
  const connected = await bluetooth.connectedDevices().catch((): string[] => [])
  setState(connected.includes(blueDevice()?.deviceId ?? ''))
}

bluetooth.onLinkChange((deviceId, connected) => {
  if (deviceId === blueDevice()?.deviceId) setState(connected)
})
