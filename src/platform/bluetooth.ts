import { NotHere } from './not-here'

export interface BluetoothDevice {
  deviceId: string
  name: string
}

interface BluetoothService {
  uuid: string
  characteristics: { uuid: string; write: boolean; notify: boolean }[]
}

/** The device has not answered in time. What was written may have arrived all the same. */
export class NoAnswer extends Error {}

/** The phone as a Bluetooth LE central. Each operation rejects when it fails. */
export interface BluetoothCentral {
  /** Switches to use; false when the user has Bluetooth off. */
  open(): Promise<boolean>
  close(): Promise<void>
  /**
   * Reports devices as they are found. True when more may come until `stopDiscovery`. `services` are those that the app
   * will want to use.
   */
  discover(services: string[], found: (device: BluetoothDevice) => void): Promise<boolean>
  stopDiscovery(): Promise<void>
  connect(deviceId: string): Promise<void>
  disconnect(deviceId: string): Promise<void>
  connectedDevices(): Promise<string[]>
  /** The primary services of a connected device. */
  services(deviceId: string): Promise<BluetoothService[]>
  /** Writes and waits for the device's answer; fails with `NoAnswer` where none has come. */
  write(deviceId: string, service: string, characteristic: string, bytes: Uint8Array<ArrayBuffer>): Promise<void>
  onLinkChange(changed: (deviceId: string, connected: boolean) => void): void
}

const known = new Map<string, globalThis.BluetoothDevice>()
const listeners = new Set<(deviceId: string, connected: boolean) => void>()

/** Reports a link that has come up or ended to all who listen. */
export function tellLinkChange(deviceId: string, connected: boolean): void {
  for (const changed of listeners) changed(deviceId, connected)
}

function server(deviceId: string): BluetoothRemoteGATTServer {
  const gatt = known.get(deviceId)?.gatt
  if (!gatt) throw new Error(`Bluetooth device ${deviceId} has not been chosen`)
  return gatt
}

/** A browser lets the user choose one device in a window of its own, and forgets it with the page. */
export const bluetooth: BluetoothCentral = {
  async open() {
    if (!navigator.bluetooth) throw new NotHere()
    return navigator.bluetooth.getAvailability()
  },
  async close() {},
  async discover(services, found) {
    if (!navigator.bluetooth) throw new NotHere()
    const device = await navigator.bluetooth.requestDevice({ acceptAllDevices: true, optionalServices: services })
    if (!known.has(device.id)) device.addEventListener('gattserverdisconnected', () => tellLinkChange(device.id, false))
    known.set(device.id, device)
    found({ deviceId: device.id, name: device.name ?? '' })
    return false
  },
  async stopDiscovery() {},
  async connect(deviceId) {
    await server(deviceId).connect()
    tellLinkChange(deviceId, true)
  },
  async disconnect(deviceId) {
    server(deviceId).disconnect()
  },
  async connectedDevices() {
    return [...known.values()].filter(device => device.gatt?.connected).map(device => device.id)
  },
  async services(deviceId) {
    const found = await server(deviceId).getPrimaryServices()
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
    const target = await (await server(deviceId).getPrimaryService(service)).getCharacteristic(characteristic)
    // before Chrome 85 there is only the older one, which does the same
    await (target.writeValueWithResponse?.(bytes) ?? target.writeValue(bytes))
  },
  onLinkChange: changed => void listeners.add(changed),
}
