import { Behaviour } from '@/common/behaviour'
import { type BluetoothDevice, bluetooth } from '@/platform/bluetooth'
import { NotHere } from '@/platform/not-here'
import { masked, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { letGo } from './print-queue'
import {
  type BlueDevice,
  blueDevice,
  blueDevices,
  checkPrinterLink,
  linkPrinter,
  printerLink,
  setPrinter,
} from './printer-link'

/**
 * The beginning of the UUID of the printers' Bluetooth service, and the full UUID. Browsers only allow access to services that the
 * app has named before the search.
 */
const SERVICE = '49535343'
const WHOLE_SERVICE = `${SERVICE}-fe7d-4ae5-8fa9-9fafd205e455`

/** Searches for printers and connects to the one that the user taps. */
export class FindPrinter extends Behaviour {
  on = false
  searching = false
  known = blueDevices()
  found: readonly BluetoothDevice[] = []
  /** The device that was tapped last. */
  selected = blueDevice()?.deviceId

  async start(): Promise<void> {
    await checkPrinterLink()
    if (printerLink.blueState === '1') await this.search()
  }

  async search(): Promise<void> {
    this.on = true
    this.found = []
    try {
      if (!(await bluetooth.open())) {
        toast('蓝牙未打开')
        return
      }
      this.searching = true
      const goesOn = await bluetooth.discover([WHOLE_SERVICE], device => {
        if (device.name && !this.found.some(({ deviceId }) => deviceId === device.deviceId)) {
          this.found = [...this.found, device]
        }
      })
      this.searching = goesOn && this.on
    } catch (error) {
      this.on = false
      this.searching = false
      if (error instanceof NotHere && error.message) toastFailure(error.message, 5000)
    }
  }

  /** Ends the search. Connected printers stay connected. */
  async stop(): Promise<void> {
    this.on = false
    this.searching = false
    await bluetooth.stopDiscovery().catch(() => {})
  }

  async connect(device: BluetoothDevice): Promise<void> {
    const former = blueDevice()?.deviceId
    this.selected = device.deviceId
    const printer = await masked('连接中...', () => this.link(device)).catch(() => undefined)
    if (printer) {
      setPrinter(printer)
      this.known = blueDevices()
    }
    if (printer) toastSuccess('连接成功')
    else toastFailure('连接失败，请确认所选设备是蓝牙打印机')
    const unused = printer ? former : device.deviceId
    if (unused) void letGo(unused)
  }

  private async link({ deviceId, name }: BluetoothDevice): Promise<BlueDevice | undefined> {
    await linkPrinter(deviceId)
    for (const { uuid, characteristics } of await bluetooth.services(deviceId)) {
      if (uuid.split('-')[0]?.toLowerCase() !== SERVICE || characteristics.length !== 2) continue
      const writes = characteristics.filter(({ write }) => write).pop()
      const notifies = characteristics.filter(({ notify }) => notify).pop()
      if (!writes || !notifies) continue
      return { deviceId, name, serviceIds: uuid, characteristicId: writes.uuid, notifyCharacteristicId: notifies.uuid }
    }
    return undefined
  }
}
