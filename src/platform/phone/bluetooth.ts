import { BleClient } from '@capacitor-community/bluetooth-le'
import { type BluetoothCentral, NoAnswer, tellLinkChange } from '../bluetooth'
import { NotHere } from '../not-here'
import { toast } from '../overlay'

/** The devices that this app is linked to. Other apps' links don't count, and asking for them would ask for rights. */
const linked = new Set<string>()

function linkEnded(deviceId: string): void {
  if (linked.delete(deviceId)) tellLinkChange(deviceId, false)
}

let ready: Promise<void> | undefined

/** Asks for the right to use Bluetooth, the first time that it is needed. */
function prepare(): Promise<void> {
  ready ??= start().catch(error => {
    ready = undefined
    // its name on iPhones, on Androids, and on those until 11: none shows the other two
    throw /denied/i.test(String(error)) ? new NotHere('请在系统设置中允许蓝牙、附近的设备或位置信息权限') : error
  })
  return ready
}

/** Whether Bluetooth has begun before this page did: iOS may end a page, and start it anew beneath the running app. */
let hadBegun: boolean | undefined

async function start(): Promise<void> {
  // until it has begun, it doesn't say whether it is on
  hadBegun ??= await BleClient.isEnabled().then(
    () => true,
    () => false,
  )
  // begun a second time, an iPhone links none of the devices that it knew; a search of the page before refuses the next one
  await (hadBegun ? BleClient.stopLEScan() : BleClient.initialize({ androidNeverForLocation: true }))
  // a phone that switches Bluetooth off may not report the links that end with it
  await BleClient.startEnabledNotifications(on => {
    if (!on) for (const deviceId of [...linked]) linkEnded(deviceId)
  })
}

/** Starts the search that is on once more. */
let search: (() => Promise<void>) | undefined
let nothingFound: ReturnType<typeof setTimeout> | undefined

/** Until Android 11 a search finds nothing while the phone's location is off, and doesn't say so. */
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
    clearTimeout(nothingFound)
    nothingFound = setTimeout(checkLocation, 6000)
    search = () =>
      BleClient.requestLEScan({}, ({ device, localName }) => {
        clearTimeout(nothingFound)
        found({ deviceId: device.deviceId, name: localName ?? device.name ?? '' })
      })
    await search()
    return true
  },
  async stopDiscovery() {
    clearTimeout(nothingFound)
    search = undefined
    if (ready) await BleClient.stopLEScan()
  },
  async connect(deviceId) {
    await prepare()
    // the plugin would wait for ten seconds
    if (!(await BleClient.isEnabled())) throw new Error('Bluetooth is off')
    // an iPhone that finds a device while it links it doesn't notice that the link is up
    const paused = search
    if (paused) await BleClient.stopLEScan()
    try {
      // an iPhone links only what it has seen since the app was started, or is asked for by name
      await BleClient.getDevices([deviceId])
      // the page before may have left its link
      if (hadBegun && !linked.has(deviceId)) await BleClient.disconnect(deviceId).catch(() => {})
      await BleClient.connect(deviceId, linkEnded)
    } finally {
      // one that was begun or ended meanwhile stays so
      if (search === paused) void paused?.().catch(() => {})
    }
    linked.add(deviceId)
    tellLinkChange(deviceId, true)
  },
  async disconnect(deviceId) {
    await BleClient.disconnect(deviceId)
    linkEnded(deviceId)
  },
  connectedDevices: async () => [...linked],
  async services(deviceId) {
    return (await BleClient.getServices(deviceId)).map(({ uuid, characteristics }) => ({
      uuid,
      characteristics: characteristics.map(({ uuid, properties: { write, notify } }) => ({ uuid, write, notify })),
    }))
  },
  async write(deviceId, service, characteristic, bytes) {
    if (!linked.has(deviceId)) throw new Error(`no link to ${deviceId}`)
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
    await BleClient.write(deviceId, service, characteristic, view).catch(error => {
      throw /timeout/i.test(String(error)) ? new NoAnswer() : error
    })
  },
}
