import { BleClient } from '@capacitor-community/bluetooth-le'
import { type BluetoothCentral, NoAnswer, reportConnectionChange } from '../bluetooth'
import { NotAvailableError } from '../not-here'
import { toast } from '../overlay'

/** The devices that this app is connected to. The phone's own list would include those of other apps, and reading it needs permissions. */
const connectedIds = new Set<string>()

function handleDisconnection(deviceId: string): void {
  if (connectedIds.delete(deviceId)) reportConnectionChange(deviceId, false)
}

let ready: Promise<void> | undefined

/** Starts Bluetooth when it is first needed. The phone then asks the user for the permission. */
function prepare(): Promise<void> {
  ready ??= start().catch(error => {
    ready = undefined
    // the message contains the permission's name on iPhones, on Android, and up to Android 11: each phone shows only one of them
    throw /denied/i.test(String(error))
      ? new NotAvailableError('请在系统设置中允许蓝牙、附近的设备或位置信息权限')
      : error
  })
  return ready
}

/** Whether Bluetooth was started before this page was loaded: iOS may reload the page while the app is running. */
let wasStartedEarlier: boolean | undefined

async function start(): Promise<void> {
  // `isEnabled` fails if Bluetooth hasn't been started
  wasStartedEarlier ??= await BleClient.isEnabled().then(
    () => true,
    () => false,
  )
  // If Bluetooth is started a second time, an iPhone can't connect to the devices it knew. But a search that the earlier page has left
  // running must be stopped, or the next one fails.
  await (wasStartedEarlier ? BleClient.stopLEScan() : BleClient.initialize({ androidNeverForLocation: true }))
  // some phones don't report that switching Bluetooth off has ended the connections
  await BleClient.startEnabledNotifications(on => {
    if (!on) for (const deviceId of [...connectedIds]) handleDisconnection(deviceId)
  })
}

/** Restarts the current search. Undefined if none is running. */
let search: (() => Promise<void>) | undefined
let noResultTimer: ReturnType<typeof setTimeout> | undefined

/** Up to Android 11, a search finds nothing while location services are off, without an error. Tells the user to switch them on. */
async function checkLocation(): Promise<void> {
  if (!(await BleClient.isLocationEnabled().catch(() => true))) toast('未搜索到设备，请打开手机的定位服务')
}

export const phoneBluetooth: Partial<BluetoothCentral> = {
  async open() {
    await prepare()
    return BleClient.isEnabled()
  },
  async discover(_services, found) {
    await prepare()
    clearTimeout(noResultTimer)
    noResultTimer = setTimeout(checkLocation, 6000)
    search = () =>
      BleClient.requestLEScan({}, ({ device, localName }) => {
        clearTimeout(noResultTimer)
        found({ deviceId: device.deviceId, name: localName ?? device.name ?? '' })
      })
    await search()
    return true
  },
  async stopDiscovery() {
    clearTimeout(noResultTimer)
    search = undefined
    if (ready) await BleClient.stopLEScan()
  },
  async connect(deviceId) {
    await prepare()
    // otherwise the plugin would wait ten seconds for a connection
    if (!(await BleClient.isEnabled())) throw new Error('Bluetooth is off')
    // if an iPhone finds the device while connecting to it, it doesn't notice that the connection is open: pause the search
    const paused = search
    if (paused) await BleClient.stopLEScan()
    try {
      // an iPhone only connects to devices that it has found since the app was started, or that are requested by their id
      await BleClient.getDevices([deviceId])
      // the earlier page may have left a connection open
      if (wasStartedEarlier && !connectedIds.has(deviceId)) await BleClient.disconnect(deviceId).catch(() => {})
      await BleClient.connect(deviceId, handleDisconnection)
    } finally {
      // resume the search, unless it was stopped or replaced in the meantime
      if (search === paused) void paused?.().catch(() => {})
    }
    connectedIds.add(deviceId)
    reportConnectionChange(deviceId, true)
  },
  async disconnect(deviceId) {
    await BleClient.disconnect(deviceId)
    handleDisconnection(deviceId)
  },
  connectedDevices: async () => [...connectedIds],
  async services(deviceId) {
    return (await BleClient.getServices(deviceId)).map(({ uuid, characteristics }) => ({
      uuid,
      characteristics: characteristics.map(({ uuid, properties: { write, notify } }) => ({ uuid, write, notify })),
    }))
  },
  async write(deviceId, service, characteristic, bytes) {
    if (!connectedIds.has(deviceId)) throw new Error(`no link to ${deviceId}`)
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
    await BleClient.write(deviceId, service, characteristic, view).catch(error => {
      throw /timeout/i.test(String(error)) ? new NoAnswer() : error
    })
  },
}
