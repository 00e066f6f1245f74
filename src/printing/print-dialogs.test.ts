// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}, "enableIframePageLoading": true}}
import { beforeEach, expect, test, vi } from 'vitest'
import PrintTemplate from '@/pages/marketing/goodsCode/PrintTemplate.vue'
import PrintPage from '@/pages/other/tabEntry/PrintPage.vue'
import SettingSheet from '@/pages/printTemplate/SettingSheet.vue'
import { codeSetting, pageSetting, textSetting } from '@/pages/printTemplate/settings'
import { openDialog } from '@/platform/dialogs'
import { currentScreen, push, relaunch } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { getShownLines, tap, useMountedApp } from '@/testing/mounted-app'
import { describeHtml } from '@/testing/rendered-lines'
import { createLabelElement, defaultPaper, PIXELS_PER_MM } from './label-template'
import { printAll } from './print-queue'
import { ensurePrinterConnected } from './printer-link'

vi.mock(import('./print-queue'), async original => ({ ...(await original()), printAll: vi.fn() }))
vi.mock(import('./printer-link'), async original => ({ ...(await original()), ensurePrinterConnected: vi.fn() }))

const desk = useStandInServer()
useMountedApp()
const printer = { deviceId: 'P1', name: 'Label' }
beforeEach(() => {
  openScreen('/pages/other/tabEntry/index')
  vi.mocked(printAll).mockReset()
  vi.mocked(ensurePrinterConnected).mockReset().mockResolvedValue(printer)
})

const getChoices = () => getShownLines().filter(line => /^\[(?!关闭)/.test(line))

test('price tags aren’t printed without a usable layout and a printer', async () => {
  void openDialog(PrintPage, { lines: [{ name: '饼干', price: 1 }] })
  await expect.poll(getChoices).toEqual(['[货架价签 60×40]', '[会员价签 60×40]'])
  const layout = 'codePriceTemplates/1/update'
  await desk.sendCommand('on', { path: layout, reply: { success: false, message: '模板已停用' } })
  await desk.sendCommand('on', { path: layout, reply: { success: true, content: { formData: { config: '{}' } } } })
  for (const message of ['模板已停用', '打印模板没有内容']) {
    await tap('货架价签 60×40')
    await expect.poll(() => overlay.toast).toBe(message)
  }
  vi.mocked(ensurePrinterConnected).mockResolvedValueOnce(undefined)
  await tap('货架价签 60×40')
  await vi.waitFor(() => expect(ensurePrinterConnected).toHaveBeenCalledOnce())
  expect(printAll).not.toHaveBeenCalled()
})

test('while price tags are being printed, the user can’t start another print job', async () => {
  const lines = [
    { name: '饼干', price: 1 },
    { name: '大米', price: 2 },
  ]
  void openDialog(PrintPage, { lines })
  let finish = () => {}
  vi.mocked(printAll).mockReturnValueOnce(new Promise(resolve => (finish = resolve)))
  await tap('货架价签 60×40')
  await vi.waitFor(() => expect(printAll).toHaveBeenCalledOnce())
  expect(getShownLines()).toContain('(货架价签 60×40 正在打印)')
  await tap('会员价签 60×40')
  expect(await desk.getRequests('codePriceTemplates/2')).toEqual([])
  finish()
  await expect.poll(getChoices).toHaveLength(2)
  await tap('会员价签 60×40')
  await vi.waitFor(() => expect(printAll).toHaveBeenCalledTimes(2))
  const [[labels, device]] = vi.mocked(printAll).mock.calls as [Parameters<typeof printAll>]
  const texts = labels.map(label => new TextDecoder('gb18030').decode(label).match(/[^"]+(?="\r)/g))
  expect([texts, device]).toEqual([
    [
      ['饼干', '1.00'],
      ['大米', '2.00'],
    ],
    printer,
  ])
})

test('discount codes are printed with the chosen template, unless it can’t be loaded or is empty', async () => {
  const choosing = openDialog(PrintTemplate, {})
  await expect.poll(getChoices).toHaveLength(3)
  const [name = ''] = getChoices().map(line => line.slice(1, -1).replace(/ (?=模板|创建)/g, ''))
  expect(name).toMatch(/^临期折扣模板类型：折扣率创建时间：\d{4}/)
  await desk.sendCommand('on', { path: 'label-1/update', reply: { status: 5000, message: '模板正在使用' } })
  await desk.sendCommand('on', { path: 'label-1/update', reply: { status: 2000, content: { formData: {} } } })
  for (const message of ['模板正在使用', '打印模板没有内容']) {
    await tap(name)
    await expect.poll(() => overlay.toast).toBe(message)
  }
  await tap(name)
  expect((await choosing)?.details.map(({ type }) => type)).toEqual(['name', 'discountRate'])
})

const element = {
  ...{ ...createLabelElement('code'), title: '条形码', hasPercent: true, rotation: 180, scaleX: 2, scaleY: 3 },
  ...{ isCode: true, codeType: 'EAN13', bcHeight: 12, dwh: '2:3', angle: 90 },
}
const textRows = ['打印字段： {}', '旋转角度： [180]', 'x方向倍数： [2]', 'y方向倍数： [3]']
test.each([
  {
    setting: pageSetting,
    value: { ...defaultPaper, paperColumnCount: 3 },
    rows: ['宽度(mm)： {74}', '高度(mm)： {42}', '间隙(mm)： {2}', '列数： {3}', 'DPI： {203}'],
    taps: [],
    changes: {},
  },
  {
    setting: codeSetting,
    value: element,
    rows: [
      ...['标题： {}', '高度(mm)： {12}', '比例： [2:3]', '角度： [90]', '条码类型： [EAN13]'],
      '打印内容： [标题] [条码 ✓]',
    ],
    taps: ['2:3', '3:6', '90', '270', 'EAN13', 'EAN8', '标题'],
    changes: { dwh: '3:6', angle: 270, codeType: 'EAN8', isCode: false },
  },
  {
    setting: textSetting,
    value: { ...element, type: 'name' },
    rows: textRows,
    taps: ['180', '0', '2', '4', '3', '5'],
    changes: { rotation: 0, scaleX: 4, scaleY: 5 },
  },
  {
    setting: textSetting,
    value: { ...element, type: 'discountRate' },
    rows: [...textRows, '显示百分比： [显示N折] [显示百分比 ✓]'],
    taps: ['显示N折'],
    changes: { hasPercent: false },
  },
])('$setting.title starts with the current values, and returns the new ones', async example => {
  const { setting, value, rows, taps, changes } = example
  const editing = openDialog(SettingSheet, { setting, value })
  await expect.poll(getShownLines).toEqual([setting.title, '[关闭]', ...rows, '[关闭] [确定]'])
  for (const name of taps) await tap(name)
  await tap('确定')
  expect(await editing).toEqual({ ...value, ...changes })
})

test('invalid settings keep the dialog open, and incomplete numbers are completed', async () => {
  const editing = openDialog(SettingSheet, { setting: pageSetting, value: { ...defaultPaper, paperHeight: '3' } })
  await tap('确定')
  expect([overlay.toast, getShownLines()[0]]).toEqual(['间隙过大，标签上没有可打印的位置', '页面设置'])
  const height = document.querySelector<HTMLInputElement>('[aria-label^=高度]')!
  height.value = '40.'
  height.dispatchEvent(new InputEvent('input'))
  await tap('确定')
  expect(await editing).toEqual({ ...defaultPaper, paperHeight: '40' })
})

test('the list of templates shows those of one kind, and makes one of them the default', async () => {
  await push('/pages/printTemplate/dataTable?type=PRICETAG_CODE')
  const describeCard = (card: Element) =>
    describeHtml(card.innerHTML)
      .join(' ')
      .replace(/\d{4}-[-\d]+ [\d:]+/, '{time}')
  const getCards = () => [...document.querySelectorAll('article')].map(describeCard)
  const describe = (title: string, isDefault: boolean) =>
    `${title} 模板类型： 价签 是否默认： ${isDefault ? '是' : '否'} 创建时间： {time}${isDefault ? '' : ' [设为默认]'} [编辑] [删除]`
  await expect.poll(getCards).toEqual([describe('货架价签', true), describe('只有品名', false)])
  await Promise.all([tap('设为默认'), answerQuestion(true)])
  await expect.poll(getCards).toEqual([describe('货架价签', false), describe('只有品名', true)])

  await tap('编辑')
  await expect
    .poll(() => currentScreen())
    .toMatchObject({ path: '/pages/printTemplate/index', query: { id: 'label-3' } })

  // users can't enter a title, so most templates have none
  const templates = [{ id: '1', title: '', type: 'SORT_CODE' }]
  await desk.sendCommand('on', { path: 'print/queryList', reply: { status: 2000, content: templates } })
  await relaunch('/pages/printTemplate/dataTable')
  await expect.poll(getCards).toEqual([expect.stringMatching(/^要货分拣打印模板 模板类型： 要货分拣/)])
  expect(getShownLines()[1]).toBe('[返回] 打印模板')
  await tap('添加打印模板')
  await expect.poll(() => currentScreen()?.path).toBe('/pages/printTemplate/index')
})

async function openDesigner() {
  const details = [createLabelElement('name'), { ...createLabelElement('code'), isCode: true, codeType: 'EAN8' }]
  const paperTemp = JSON.stringify({ ...defaultPaper, paperWidth: 60 })
  const reply = { content: { paperTemp, details: JSON.stringify(details) } }
  await desk.sendCommand('on', { path: 'getDefaultTemplate', merge: true, reply })
  await push('/pages/printTemplate/index?type=PRICETAG_CODE')
  await expect.poll(getDrawnTexts).toEqual(['样品炸酱面180g*50', '6901234567892'])
}
const getDrawnTexts = () => [...document.querySelectorAll('svg text')].map(({ textContent }) => textContent)

test('the designer draws the label, and warns of a barcode that the printer would leave out', async () => {
  await openDesigner()
  // 60 × 42 mm
  const viewBox = document.querySelector('[aria-label=标签]')!.getAttribute('viewBox')!.split(' ')
  expect(viewBox.map(pixels => Math.round(Number(pixels) / PIXELS_PER_MM))).toEqual([0, 0, 60, 42])
  const offered = '[编号] (条码) (名称) [规格] [单位] [零售价] [箱装规格] [保质期] [会员价] [会员价2] [会员价3]'
  expect(getShownLines().slice(-4)).toEqual([
    '(条码属性) (属性)',
    'EAN8条码不支持6901234567892，打印时没有条码',
    '[打印测试] [页面设置] [保存] (删除)',
    `${offered} [自定义1] [自定义2] [自定义3] [自定义4] [自定义5]`,
  ])
})

test('the designer prints a test label with the current elements', async () => {
  await openDesigner()
  await tap('单位')
  expect(getDrawnTexts()).toHaveLength(3)
  vi.mocked(ensurePrinterConnected).mockResolvedValueOnce(undefined)
  await tap('打印测试')
  await vi.waitFor(() => expect(ensurePrinterConnected).toHaveBeenCalledOnce())
  expect(printAll).not.toHaveBeenCalled()
  const { moveCount } = overlay
  await tap('打印测试')
  // the second tap of a double tap would print all labels again
  expect(overlay.moveCount).toBe(moveCount + 1)
  await vi.waitFor(() => expect(printAll).toHaveBeenCalledOnce())
  const [[label]] = vi.mocked(printAll).mock.lastCall!
  expect(new TextDecoder('gb18030').decode(label)).toMatch(/^SIZE 60mm,42mm.*"箱"/s)
})
