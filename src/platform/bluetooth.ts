import { NotAvailableError } from './not-here'

export interface BluetoothDevice {
  deviceId: string
  name: string
}

interface BluetoothService {
  uuid: string
  characteristics: { uuid: string; write: boolean; notify: boolean }[]
}

/** The device didn't answer in time. It may have received the data anyway. */
export class NoAnswer extends Error {}

/** The phone as a Bluetooth LE central. Each operation rejects when it fails. */
export interface BluetoothCentral {
  /** Prepares Bluetooth for use. Returns false if the user has switched it off. */
  open(): Promise<boolean>
  close(): Promise<void>
  /**
   * Searches for devices and calls `found` for each. Returns true if the search continues until `stopDiscovery`. `services` are those that
   * the app will use later.
   */
  discover(services: string[], found: (device: BluetoothDevice) => void): Promise<boolean>
  stopDiscovery(): Promise<void>
  connect(deviceId: string): Promise<void>
  disconnect(deviceId: string): Promise<void>
  connectedDevices(): Promise<string[]>
  /** The primary services of a connected device. */
  services(deviceId: string): Promise<BluetoothService[]>
  /** Writes data and waits for the device's answer. Rejects with `NoAnswer` if there is none. */
  write(deviceId: string, service: string, characteristic: string, bytes: Uint8Array<ArrayBuffer>): Promise<void>
  onLinkChange(changed: (deviceId: string, connected: boolean) => void): void
}

const chosenDevices = new Map<string, globalThis.BluetoothDevice>()
const listeners = new Set<(deviceId: string, connected: boolean) => void>()

/** Tells all listeners that a device has connected or disconnected. */
export function reportConnectionChange(deviceId: string, connected: boolean): void {
  for (const changed of listeners) changed(deviceId, connected)
}

function getServer(deviceId: string): BluetoothRemoteGATTServer {
  const gatt = chosenDevices.get(deviceId)?.gatt
  if (!gatt) throw new Error(`Bluetooth device ${deviceId} has not been chosen`)
  return gatt
}

/** The browser's version: the user chooses a single device in the browser's own dialog. Reloading the page forgets it. */
export const bluetooth: BluetoothCentral = {
  async open() {
    if (!navigator.bluetooth) throw new NotAvailableError()
    return navigator.bluetooth.getAvailability()
  },
  async close() {},
  async discover(services, found) {
    if (!navigator.bluetooth) throw new NotAvailableError()
    const device = await navigator.bluetooth.requestDevice({ acceptAllDevices: true, optionalServices: services })
    if (!chosenDevices.has(device.id))
      device.addEventListener('gattserverdisconnected', () => reportConnectionChange(device.id, false))
    chosenDevices.set(device.id, device)
    found({ deviceId: device.id, name: device.name ?? '' })
    return false
  },
  async stopDiscovery() {},
  async connect(deviceId) {
    await getServer(deviceId).connect()
    reportConnectionChange(deviceId, true)
  },
  async disconnect(deviceId) {
    getServer(deviceId).disconnect()
  },
  async connectedDevices() {
    return [...chosenDevices.values()].filter(device => device.gatt?.connected).map(device => device.id)
  },
  async services(deviceId) {
    const found = await getServer(deviceId).getPrimaryServices()
    return Promise.all(
      found.map(async service => ({
        uuid: service.uuid,
        characteristics: (await service.getCharacteristics()).map(({ uuid, properties: { write, notify } }) => ({
          uuid,
          write,
          notify,
        })),
      })),
    )
  },
  async write(deviceId, service, characteristic, bytes) {
    const target = await (await getServer(deviceId).getPrimaryService(service)).getCharacteristic(characteristic)
    // Chrome before version 85 only has `writeValue`, which does the same
    await (target.writeValueWithResponse?.(bytes) ?? target.writeValue(bytes))
  },
  onLinkChange: changed => void listeners.add(changed),
}
