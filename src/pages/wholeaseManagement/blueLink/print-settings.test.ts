// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { bluetooth } from '@/platform/bluetooth'
import { currentScreen, setUpNavigation } from '@/platform/navigation'
import { openScreen } from '@/testing/desk'
import { show } from '@/testing/show'
import PrintSettings from './index.vue'

setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })

test('lists the printers that are found until the switch is off or the user leaves the screen', async () => {
  vi.spyOn(bluetooth, 'prepareBluetooth').mockResolvedValue(true)
  const stopDiscovery = vi.spyOn(bluetooth, 'stopDiscovery').mockResolvedValue()
  vi.spyOn(bluetooth, 'startDiscovery').mockImplementation(async (_, onFound) => {
    for (const deviceId of ['1', '2', '1']) onFound({ deviceId, name: `打印机${deviceId}` })
    return true
  })
  const screen = openScreen('/pages/wholeaseManagement/blueLink/index')
  const { find, getText } = show(PrintSettings)
  const toggle = () => find('[role=switch]')[0]!.dispatchEvent(new Event('change'))
  expect(getText()).toContain('打开蓝牙搜索设备')
  toggle()
  await expect.poll(getText).toContain('已保存设备 新搜索设备 打印机1 打印机2 打印模板')
  toggle()
  await expect.poll(getText).toContain('打开蓝牙搜索设备')
  expect(stopDiscovery).toHaveBeenCalledTimes(1)
  for (const leave of screen.onLeave) leave()
  expect(stopDiscovery).toHaveBeenCalledTimes(2)
})

test.each([
  ['折扣码打印模板', 'DISCOUNT_CODE'],
  ['价签打印模板', 'PRICETAG_CODE'],
  ['要货分拣模板', 'SORT_CODE'],
])('%s opens the templates of the type %s', async (label, type) => {
  openScreen('/pages/wholeaseManagement/blueLink/index')
  await show(PrintSettings).tap(label)
  await expect.poll(() => currentScreen()!.query).toEqual({ type })
})
