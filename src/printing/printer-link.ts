import { shallowReactive } from 'vue'
import { bluetooth } from '@/platform/bluetooth'
import { runWithSpinner, toast } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/** A printer as it is saved on the phone: the Bluetooth device, and the service and characteristics for printing. */
export interface BlueDevice {
  deviceId: string
  name: string
  serviceIds?: string
  characteristicId?: string
  notifyCharacteristicId?: string
}

/** The values of `blueState`. */
const CONNECTED = '1'
const DISCONNECTED = '0'

export const printerConnection = shallowReactive({
  /** Whether the printer is connected: `CONNECTED` or `DISCONNECTED`. Also saved on the phone. */
  blueState: DISCONNECTED,
  /** How many times the user has tried to print without a printer. */
  failedPrints: 0,
})

export const isPrinterConnected = (): boolean => printerConnection.blueState === CONNECTED

export const getChosenPrinter = (): BlueDevice | undefined => storage.getJson<BlueDevice>('blueDevice')

function setPrinterConnected(connected: boolean): void {
  printerConnection.blueState = connected ? CONNECTED : DISCONNECTED
  storage.set('blueState', printerConnection.blueState)
  if (!connected) storage.remove('blueDevice')
}

/** Returns all printers that this phone has ever used, in the order of their first connection. */
export const getKnownPrinters = (): BlueDevice[] => {
  const known = storage.getJson<BlueDevice[]>('blueDevices')
  return Array.isArray(known) ? known : []
}

/** Makes a connected device the chosen printer. */
export function setChosenPrinter(device: BlueDevice): void {
  storage.setJson('blueDevice', device)
  // `blueDevice` is deleted when the connection ends, but `lastPrinter` stays, so that the app can connect to the printer again
  storage.setJson('lastPrinter', device)

  const knownPrinters = getKnownPrinters()
  const isKnown = knownPrinters.some(({ deviceId }) => deviceId === device.deviceId)
  if (!isKnown) storage.setJson('blueDevices', [...knownPrinters, device])

  setPrinterConnected(true)
}

/** How many milliseconds a printer needs after connecting before it responds. */
const READY_AFTER_MS = 1500

export async function connectPrinter(deviceId: string): Promise<void> {
  await bluetooth.connect(deviceId)
  await new Promise(resolve => setTimeout(resolve, READY_AFTER_MS))
}

/** Returns the chosen printer, or connects to the last one again. If that fails, the user gets a message. */
export async function ensurePrinterConnected(): Promise<BlueDevice | undefined> {
  await updatePrinterConnection()
  const printer = getChosenPrinter() ?? (await reconnectLastPrinter())
  if (!printer) {
    // `BlueButton` highlights itself when this number changes
    printerConnection.failedPrints++
    toast('请连接蓝牙打印机后打印')
  }
  return printer
}

/** Connects to the last printer again, and makes it the chosen one. Returns undefined if that fails. */
async function reconnectLastPrinter(): Promise<BlueDevice | undefined> {
  const lastPrinter = storage.getJson<BlueDevice>('lastPrinter')
  if (!lastPrinter?.characteristicId) return undefined

  try {
    await runWithSpinner('连接中...', () => connectPrinter(lastPrinter.deviceId))
    setChosenPrinter(lastPrinter)
    return lastPrinter
  } catch {
    return undefined
  }
}

/** Asks the phone whether the printer is still connected. If it isn't, it is no longer the chosen printer. */
export async function updatePrinterConnection(): Promise<void> {
  const connectedIds = await bluetooth.getConnectedDeviceIds().catch((): string[] => [])
  const chosenId = getChosenPrinter()?.deviceId ?? ''
  setPrinterConnected(connectedIds.includes(chosenId))
}

bluetooth.onConnectionChange((deviceId, connected) => {
  if (deviceId === getChosenPrinter()?.deviceId) setPrinterConnected(connected)
})
