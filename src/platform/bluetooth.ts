import { NotAvailableError } from './not-available'

export interface BluetoothDevice {
  deviceId: string
  name: string
}

export interface BluetoothService {
  uuid: string
  characteristics: { uuid: string; write: boolean; notify: boolean }[]
}

/** Thrown if a device doesn't confirm in time that it has received data. It may have received the data anyway. */
export class ResponseTimeoutError extends Error {}

/** The phone's Bluetooth functions, for devices with Bluetooth Low Energy. Each operation rejects if it fails. */
export interface BluetoothCentral {
  /** Prepares Bluetooth for use. Returns false if the user has switched it off. */
  prepareBluetooth(): Promise<boolean>
  closeBluetooth(): Promise<void>
  /**
   * Searches for devices and calls `onFound` for each. Returns true if the search goes on until `stopDiscovery` is called, false if it is
   * already over. Browsers only allow access to the given `services` of the device.
   */
  startDiscovery(services: string[], onFound: (device: BluetoothDevice) => void): Promise<boolean>
  stopDiscovery(): Promise<void>
  connect(deviceId: string): Promise<void>
  disconnect(deviceId: string): Promise<void>
  getConnectedDeviceIds(): Promise<string[]>
  getServices(deviceId: string): Promise<BluetoothService[]>
  /** Writes data and waits until the device confirms it. Rejects with `ResponseTimeoutError` if the device doesn't answer in time. */
  write(deviceId: string, service: string, characteristic: string, bytes: Uint8Array<ArrayBuffer>): Promise<void>
  /** Calls `listener` each time a device has connected or disconnected. */
  onConnectionChange(listener: (deviceId: string, connected: boolean) => void): void
}

const chosenDevices = new Map<string, globalThis.BluetoothDevice>()
const listeners = new Set<(deviceId: string, connected: boolean) => void>()

export function reportConnectionChange(deviceId: string, connected: boolean): void {
  for (const listener of listeners) listener(deviceId, connected)
}

function getGattServer(deviceId: string): BluetoothRemoteGATTServer {
  const gatt = chosenDevices.get(deviceId)?.gatt
  if (!gatt) throw new Error(`Bluetooth device ${deviceId} has not been chosen`)
  return gatt
}

/** A characteristic as described by the browser or by the phone's plugin. */
interface Characteristic {
  uuid: string
  properties: { write: boolean; notify: boolean }
}

export function describeService(uuid: string, characteristics: readonly Characteristic[]): BluetoothService {
  const described = characteristics.map(({ uuid, properties }) => ({
    uuid,
    write: properties.write,
    notify: properties.notify,
  }))
  return { uuid, characteristics: described }
}

/**
 * The implementation for browsers. The user chooses one device in the browser's own dialog, and has to choose it again after each reload of
 * the page.
 */
export const bluetooth: BluetoothCentral = {
  async prepareBluetooth() {
    if (!navigator.bluetooth) throw new NotAvailableError()
    return navigator.bluetooth.getAvailability()
  },
  async closeBluetooth() {},
  /** Lets the user choose a device. Returns false, because the search is then over, and the caller doesn't have to stop it. */
  async startDiscovery(services, onFound) {
    if (!navigator.bluetooth) throw new NotAvailableError()
    const device = await navigator.bluetooth.requestDevice({ acceptAllDevices: true, optionalServices: services })
    const isNew = !chosenDevices.has(device.id)
    if (isNew) device.addEventListener('gattserverdisconnected', () => reportConnectionChange(device.id, false))
    chosenDevices.set(device.id, device)
    onFound({ deviceId: device.id, name: device.name ?? '' })
    return false
  },
  async stopDiscovery() {},
  async connect(deviceId) {
    await getGattServer(deviceId).connect()
    reportConnectionChange(deviceId, true)
  },
  async disconnect(deviceId) {
    getGattServer(deviceId).disconnect()
  },
  async getConnectedDeviceIds() {
    return [...chosenDevices.values()].filter(device => device.gatt?.connected).map(device => device.id)
  },
  async getServices(deviceId) {
    const services = await getGattServer(deviceId).getPrimaryServices()
    return Promise.all(services.map(async service => describeService(service.uuid, await service.getCharacteristics())))
  },
  async write(deviceId, serviceId, characteristicId, bytes) {
    const service = await getGattServer(deviceId).getPrimaryService(serviceId)
    const characteristic = await service.getCharacteristic(characteristicId)
    // Chrome before version 85 only has `writeValue`, which does the same
    if (characteristic.writeValueWithResponse) await characteristic.writeValueWithResponse(bytes)
    else await characteristic.writeValue(bytes)
  },
  onConnectionChange: listener => void listeners.add(listener),
}
