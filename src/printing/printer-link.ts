import { shallowReactive } from 'vue'
import { bluetooth } from '@/platform/bluetooth'
import { storage } from '@/platform/storage'

/** The chosen printer as it is stored: the found device, and where on it to write. */
export interface BlueDevice {
  deviceId: string
  name: string
  serviceIds?: string
  characteristicId?: string
  notifyCharacteristicId?: string
}

/** The link to the printer: "1" is up. The same is stored under "blueState". */
export const printerLink = shallowReactive({ blueState: '0' })

export const blueDevice = (): BlueDevice | undefined => storage.getJson<BlueDevice>('blueDevice')

function setState(connected: boolean): void {
  printerLink.blueState = connected ? '1' : '0'
  storage.set('blueState', printerLink.blueState)
  if (!connected) storage.remove('blueDevice')
}

/** Takes a connected device as the printer. */
export function setPrinter(device: BlueDevice): void {
  storage.setJson('blueDevice', device)
  setState(true)
}

/** Asks the phone whether the printer is still linked. One that isn't has to be chosen anew. */
export async function checkPrinterLink(): Promise<void> {
  const connected = await bluetooth.connectedDevices().catch((): string[] => [])
  setState(connected.includes(blueDevice()?.deviceId ?? ''))
}

bluetooth.onLinkChange((deviceId, connected) => {
  if (deviceId === blueDevice()?.deviceId) setState(connected)
})
