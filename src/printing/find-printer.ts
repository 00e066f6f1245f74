import { ReactiveObject } from '@/common/reactive-object'
import { type BluetoothDevice, type BluetoothService, bluetooth } from '@/platform/bluetooth'
import { NotAvailableError } from '@/platform/not-available'
import { runWithSpinner, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { releasePrinter } from './print-queue'
import {
  type BlueDevice,
  connectPrinter,
  getChosenPrinter,
  getKnownPrinters,
  isPrinterConnected,
  setChosenPrinter,
  updatePrinterConnection,
} from './printer-link'

/** The beginning of the UUID by which the app recognises the Bluetooth service of a printer. */
const SERVICE_PREFIX = '49535343'
/** The full UUID of that service. Browsers only allow access to services that the app has named before the search. */
const SERVICE_UUID = `${SERVICE_PREFIX}-fe7d-4ae5-8fa9-9fafd205e455`

/** Returns the characteristics of a printer's service: one for the data to print, one for notifications. Undefined for other services. */
function findPrinterCharacteristics({ uuid, characteristics }: BluetoothService) {
  const hasPrinterPrefix = uuid.split('-')[0]?.toLowerCase() === SERVICE_PREFIX
  const isPrinterService = hasPrinterPrefix && characteristics.length === 2
  if (!isPrinterService) return undefined

  // if both characteristics are suitable, the last one is used
  const writable = characteristics.filter(({ write }) => write).pop()
  const notifying = characteristics.filter(({ notify }) => notify).pop()
  if (!writable || !notifying) return undefined
  return { characteristicId: writable.uuid, notifyCharacteristicId: notifying.uuid }
}

/** Searches for printers and connects to the one that the user taps. */
export class PrinterFinder extends ReactiveObject {
  /** Whether the switch for the search is on. The page only lists printers while it is. */
  isSwitchOn = false
  /** Whether the phone is looking for devices right now. The page then shows a spinner next to the switch. */
  isSearching = false
  knownPrinters = getKnownPrinters()
  foundDevices: readonly BluetoothDevice[] = []
  /** The id of the device that is marked as chosen: the last tapped one, or the connected printer if none was tapped. */
  selectedId = getChosenPrinter()?.deviceId

  async searchIfPrinterConnected(): Promise<void> {
    await updatePrinterConnection()
    if (isPrinterConnected()) await this.searchPrinters()
  }

  /** Switches the search on, and lists the devices that are found. An error switches it off again. */
  async searchPrinters(): Promise<void> {
    this.isSwitchOn = true
    this.foundDevices = []
    try {
      await this.startSearch()
    } catch (error) {
      this.isSwitchOn = false
      this.isSearching = false
      // other errors need no message: for example, the user has closed the browser's dialog without choosing a device
      if (error instanceof NotAvailableError && error.message) toastFailure(error.message, 5000)
    }
  }
  private async startSearch(): Promise<void> {
    const isBluetoothOn = await bluetooth.prepareBluetooth()
    if (!isBluetoothOn) {
      // the switch stays on, and the page lists the saved printers
      toast('蓝牙未打开')
      return
    }

    this.isSearching = true
    // a browser's search is over when the user has chosen a device; the phone's search continues until the switch is off
    const doesSearchContinue = await bluetooth.startDiscovery([SERVICE_UUID], device => this.addFoundDevice(device))
    this.isSearching = doesSearchContinue && this.isSwitchOn
  }

  /** Adds a device to the list, unless it has no name or is already listed. */
  private addFoundDevice(device: BluetoothDevice): void {
    const isListed = this.foundDevices.some(({ deviceId }) => deviceId === device.deviceId)
    if (device.name && !isListed) this.foundDevices = [...this.foundDevices, device]
  }

  /** Ends the search. Connected printers stay connected. */
  async stopSearch(): Promise<void> {
    this.isSwitchOn = false
    this.isSearching = false
    await bluetooth.stopDiscovery().catch(() => {})
  }

  /** Connects to a device and, if it is a printer, makes it the chosen one. The previous printer is disconnected. */
  async connect(device: BluetoothDevice): Promise<void> {
    const previousPrinterId = getChosenPrinter()?.deviceId
    this.selectedId = device.deviceId
    const connection = runWithSpinner('连接中...', () => this.connectAndIdentifyPrinter(device))
    const printer = await connection.catch(() => undefined)
    if (!printer) {
      toastFailure('连接失败，请确认所选设备是蓝牙打印机')
      void releasePrinter(device.deviceId)
      return
    }

    setChosenPrinter(printer)
    this.knownPrinters = getKnownPrinters()
    toastSuccess('连接成功')
    // `releasePrinter` doesn't disconnect the chosen printer, in case the user has chosen the same one again
    if (previousPrinterId) void releasePrinter(previousPrinterId)
  }

  /** Connects to a device. Returns undefined if it isn't a printer. */
  private async connectAndIdentifyPrinter({ deviceId, name }: BluetoothDevice): Promise<BlueDevice | undefined> {
    await connectPrinter(deviceId)
    const services = await bluetooth.getServices(deviceId)
    for (const service of services) {
      const characteristics = findPrinterCharacteristics(service)
      if (characteristics) return { deviceId, name, serviceIds: service.uuid, ...characteristics }
    }
    return undefined
  }
}
