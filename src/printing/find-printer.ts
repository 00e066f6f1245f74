import { ReactiveObject } from '@/common/reactive-object'
import { type BluetoothDevice, bluetooth } from '@/platform/bluetooth'
import { NotAvailableError } from '@/platform/not-available'
import { runWithSpinner, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { releasePrinter } from './print-queue'
import {
  type BlueDevice,
  checkPrinterConnection,
  connectPrinter,
  getChosenPrinter,
  getKnownPrinters,
  printerConnection,
  setChosenPrinter,
} from './printer-link'

/** The beginning of the UUID by which the app recognises the Bluetooth service of a printer. */
const SERVICE_PREFIX = '49535343'
/** The full UUID of that service. Browsers only allow access to services that the app has named before the search. */
const SERVICE_UUID = `${SERVICE_PREFIX}-fe7d-4ae5-8fa9-9fafd205e455`

/** Searches for printers and connects to the one that the user taps. */
export class PrinterFinder extends ReactiveObject {
  isSearchOn = false
  isSearching = false
  knownPrinters = getKnownPrinters()
  foundDevices: readonly BluetoothDevice[] = []
  /** The id of the device that is marked as chosen: the last tapped one, or the connected printer if none was tapped. */
  selectedId = getChosenPrinter()?.deviceId

  async searchIfPrinterConnected(): Promise<void> {
    await checkPrinterConnection()
    if (printerConnection.blueState === '1') await this.searchPrinters()
  }

  async searchPrinters(): Promise<void> {
    this.isSearchOn = true
    this.foundDevices = []
    try {
      if (!(await bluetooth.prepareBluetooth())) {
        toast('蓝牙未打开')
        return
      }
      this.isSearching = true
      const mayFindMore = await bluetooth.discoverDevices([SERVICE_UUID], device => {
        if (device.name && !this.foundDevices.some(({ deviceId }) => deviceId === device.deviceId)) {
          this.foundDevices = [...this.foundDevices, device]
        }
      })
      this.isSearching = mayFindMore && this.isSearchOn
    } catch (error) {
      this.isSearchOn = false
      this.isSearching = false
      if (error instanceof NotAvailableError && error.message) toastFailure(error.message, 5000)
    }
  }

  /** Ends the search. Connected printers stay connected. */
  async stopSearch(): Promise<void> {
    this.isSearchOn = false
    this.isSearching = false
    await bluetooth.stopDiscovery().catch(() => {})
  }

  async connect(device: BluetoothDevice): Promise<void> {
    const formerPrinterId = getChosenPrinter()?.deviceId
    this.selectedId = device.deviceId
    const printer = await runWithSpinner('连接中...', () => this.connectAndIdentifyPrinter(device)).catch(
      () => undefined,
    )
    if (printer) {
      setChosenPrinter(printer)
      this.knownPrinters = getKnownPrinters()
    }
    if (printer) toastSuccess('连接成功')
    else toastFailure('连接失败，请确认所选设备是蓝牙打印机')
    const unusedDeviceId = printer ? formerPrinterId : device.deviceId
    if (unusedDeviceId) void releasePrinter(unusedDeviceId)
  }

  private async connectAndIdentifyPrinter({ deviceId, name }: BluetoothDevice): Promise<BlueDevice | undefined> {
    await connectPrinter(deviceId)
    for (const { uuid, characteristics } of await bluetooth.getServices(deviceId)) {
      if (uuid.split('-')[0]?.toLowerCase() !== SERVICE_PREFIX || characteristics.length !== 2) continue
      const writes = characteristics.filter(({ write }) => write).pop()
      const notifies = characteristics.filter(({ notify }) => notify).pop()
      if (!writes || !notifies) continue
      return { deviceId, name, serviceIds: uuid, characteristicId: writes.uuid, notifyCharacteristicId: notifies.uuid }
    }
    return undefined
  }
}
