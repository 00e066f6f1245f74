import { BleClient } from '@capacitor-community/bluetooth-le'
import {
  type BluetoothCentral,
  type BluetoothDevice,
  describeService,
  ResponseTimeoutError,
  reportConnectionChange,
} from '../bluetooth'
import { NotAvailableError } from '../not-available'
import { toast } from '../overlay'

/** The devices that this app is connected to. The phone's own list includes those of other apps, and can't be read without permissions. */
const connectedIds = new Set<string>()

function handleDisconnection(deviceId: string): void {
  if (connectedIds.delete(deviceId)) reportConnectionChange(deviceId, false)
}

let bluetoothStart: Promise<void> | undefined

/** Starts Bluetooth if that hasn't happened yet. The phone then asks the user for permission. */
function ensureBluetoothStarted(): Promise<void> {
  bluetoothStart ??= startBluetooth().catch(error => {
    bluetoothStart = undefined
    const isDenied = /denied/i.test(String(error))
    // the permission is called 蓝牙 on iPhones, 附近的设备 on Android since version 12, and 位置信息 before: each phone shows only one of these names
    if (isDenied) throw new NotAvailableError('请在系统设置中允许蓝牙、附近的设备或位置信息权限')
    throw error
  })
  return bluetoothStart
}

/**
 * Whether Bluetooth was started before this page was loaded: iOS may reload the page while the app is running. Undefined until the first
 * call of `startBluetooth`.
 */
let wasStartedBeforeReload: boolean | undefined

/** Starts Bluetooth, or prepares it for further use if it was started before the page was reloaded. */
async function startBluetooth(): Promise<void> {
  // only check this in the first attempt: if that fails, it may still have started Bluetooth
  wasStartedBeforeReload ??= await isBluetoothStarted()

  // Don't start Bluetooth a second time: an iPhone could then no longer connect to the devices that it has already found. But stop any
  // search that was started before the page was reloaded, because the next search would fail.
  if (wasStartedBeforeReload) await BleClient.stopLEScan()
  else await BleClient.initialize({ androidNeverForLocation: true })

  // switching Bluetooth off ends all connections, but some phones don't report that
  await BleClient.startEnabledNotifications(on => {
    if (!on) for (const deviceId of [...connectedIds]) handleDisconnection(deviceId)
  })
}

/** `isEnabled` rejects if Bluetooth hasn't been started. Its result, whether the user has switched Bluetooth on, doesn't matter here. */
const isBluetoothStarted = (): Promise<boolean> =>
  BleClient.isEnabled().then(
    () => true,
    () => false,
  )

interface Search {
  readonly onFound: (device: BluetoothDevice) => void
}
/** The search that the user has started. It is paused while the app connects to a device. */
let currentSearch: Search | undefined
/** How long a search may find nothing before the user is told about location services, in milliseconds. */
const NO_RESULT_TIME = 6000
let noResultTimer: ReturnType<typeof setTimeout> | undefined

/** Starts a search, or resumes it after a pause. */
const runSearch = ({ onFound }: Search): Promise<void> =>
  BleClient.requestLEScan({}, ({ device, localName }) => {
    clearTimeout(noResultTimer)
    onFound({ deviceId: device.deviceId, name: localName ?? device.name ?? '' })
  })

/** Pauses the current search until `operation` has ended. */
async function runWithoutSearch(operation: () => Promise<void>): Promise<void> {
  const pausedSearch = currentSearch
  if (pausedSearch) await BleClient.stopLEScan()
  try {
    await operation()
  } finally {
    // in the meantime, the search may have been stopped or replaced by another one
    const isStillCurrent = currentSearch === pausedSearch
    if (pausedSearch && isStillCurrent) void runSearch(pausedSearch).catch(() => {})
  }
}

/** Tells the user if location services are off. Up to Android 11, a search then finds nothing, without an error. */
async function warnIfLocationServicesOff(): Promise<void> {
  const isEnabled = await BleClient.isLocationEnabled().catch(() => true)
  if (!isEnabled) toast('未搜索到设备，请打开手机的定位服务')
}

async function connectToDevice(deviceId: string): Promise<void> {
  // an iPhone only connects to devices that it has found since the app was started, or that the app has requested by their id
  await BleClient.getDevices([deviceId])
  // a connection from before the page was reloaded may still be open
  if (wasStartedBeforeReload && !connectedIds.has(deviceId)) await BleClient.disconnect(deviceId).catch(() => {})
  await BleClient.connect(deviceId, handleDisconnection)
}

export const phoneBluetooth: Partial<BluetoothCentral> = {
  async prepareBluetooth() {
    await ensureBluetoothStarted()
    return BleClient.isEnabled()
  },
  /** Starts a search. Returns true, because the search goes on until `stopDiscovery` is called. */
  async startDiscovery(_services, onFound) {
    await ensureBluetoothStarted()
    clearTimeout(noResultTimer)
    // up to Android 11, phones find no devices while location services are off
    noResultTimer = setTimeout(warnIfLocationServicesOff, NO_RESULT_TIME)

    currentSearch = { onFound }
    await runSearch(currentSearch)
    return true
  },
  async stopDiscovery() {
    clearTimeout(noResultTimer)
    currentSearch = undefined
    if (bluetoothStart) await BleClient.stopLEScan()
  },
  async connect(deviceId) {
    await ensureBluetoothStarted()
    // fail at once, because the plugin would wait ten seconds for a connection
    if (!(await BleClient.isEnabled())) throw new Error('Bluetooth is off')

    // an iPhone that finds the device again while connecting doesn't notice that the connection is open
    await runWithoutSearch(() => connectToDevice(deviceId))
    connectedIds.add(deviceId)
    reportConnectionChange(deviceId, true)
  },
  async disconnect(deviceId) {
    await BleClient.disconnect(deviceId)
    handleDisconnection(deviceId)
  },
  getConnectedDeviceIds: async () => [...connectedIds],
  async getServices(deviceId) {
    const services = await BleClient.getServices(deviceId)
    return services.map(({ uuid, characteristics }) => describeService(uuid, characteristics))
  },
  async write(deviceId, service, characteristic, bytes) {
    if (!connectedIds.has(deviceId)) throw new Error(`no link to ${deviceId}`)
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
    await BleClient.write(deviceId, service, characteristic, view).catch(error => {
      const isTimeout = /timeout/i.test(String(error))
      throw isTimeout ? new ResponseTimeoutError() : error
    })
  },
}
