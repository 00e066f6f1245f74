// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { Component } from 'vue'
import { $http } from '@/common/http'
import { bluetooth } from '@/platform/bluetooth'
import { dialogs } from '@/platform/dialogs'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { pictures } from '@/platform/pictures'
import { shrinkPicture } from '@/platform/shrink-picture'
import { storage } from '@/platform/storage'
import { printerConnection } from '@/printing/printer-link'
import { settle, show } from '@/testing/show'
import BlueButton from './BlueButton.vue'
import BottomSheet from './BottomSheet.vue'
import SelectColour from './SelectColour.vue'
import SelectDate from './SelectDate.vue'
import SelectFile from './SelectFile.vue'
import SelectTimes from './SelectTimes.vue'
import StatusBar from './StatusBar.vue'
import TabBar from './TabBar.vue'
import TnKeyWord from './TnKeyWord.vue'

vi.mock('@/platform/shrink-picture', () => ({ shrinkPicture: vi.fn(async (picture: File) => picture) }))

const year = new Date().getFullYear()

test.each<[string, Component, object, unknown]>([
  ['a date', SelectDate, { value: '2026-02-28 10:00:00' }, '2026-02-28'],
  ['an old date', SelectDate, { value: '1999-12-31' }, '1999-12-31'],
  ['a date in the far future', SelectDate, { value: `${year + 30}-12-31` }, `${year + 30}-12-31`],
  ['a birthday', SelectDate, { value: '1950-03-04', earliestDate: '1900-01-01' }, '1950-03-04'],
  ['a time range', SelectTimes, { start: '08:05:30', end: '20:30' }, { start: '08:05', end: '20:30' }],
  ['a whole day', SelectTimes, {}, { start: '00:00', end: '23:59' }],
  ['seconds', SelectTimes, { hasSeconds: true, start: '08:05:30' }, { start: '08:05:30', end: '23:59:59' }],
  ['a colour', SelectColour, { value: '#00ff00' }, '#00ff00'],
  ['no colour yet', SelectColour, {}, '#ff0000'],
])('a sheet that opens with %s returns the same value if the user changes nothing', async (_, sheet, props, value) => {
  const onSuccess = vi.fn()
  const { tap } = show(sheet, { title: '', ...props, onSuccess })
  await settle()
  await tap('确定')
  expect(onSuccess.mock.calls).toEqual([[value]])
})

test('a tap beside a sheet closes it, unless it contains something that would be lost', async () => {
  const onClose = vi.fn()
  const { find, props, tap } = show(BottomSheet, { title: '', cancelText: '取消', onClose })
  find('.sheet')[0]!.click()
  expect(onClose).toHaveBeenCalledTimes(0)
  find('.shade')[0]!.click()
  expect(onClose).toHaveBeenCalledTimes(1)
  props.staysOpen = true
  await settle()
  find('.shade')[0]!.click()
  expect(onClose).toHaveBeenCalledTimes(1)
  await tap('取消')
  await tap('关闭')
  expect(onClose).toHaveBeenCalledTimes(3)
})

test('each uploaded or deleted attachment is stored in the document at once', async () => {
  const old = { name: 'old.png', size: 2048, path: '/old' }
  const saveAttachments = vi.fn()
  const upload = vi.spyOn($http, 'uploadFile')
  const choose = vi.spyOn(pictures, 'takeOrChoosePicture')
  const { getTexts, tap } = show(SelectFile, { valueList: [old], saveAttachments })
  expect(getTexts('li')).toEqual(['old.png 2KB'])

  const pick = async (bytes: number, reply?: object) => {
    choose.mockResolvedValueOnce(new File([new Uint8Array(bytes)], 'new.png'))
    if (reply) upload.mockResolvedValueOnce(reply)
    await tap('上传附件')
    await settle()
  }
  choose.mockRejectedValueOnce(new Error())
  await tap('上传附件')
  expect(overlay.toast).toBe('上传失败')
  await pick(5 * 1024 * 1024 + 1)
  expect([overlay.toast, upload.mock.calls]).toEqual(['上传附件大小不能超过5MB', []])
  await pick(1, { status: 5000, message: '空间不足', content: { name: 'new.png' } })
  expect([overlay.toast, saveAttachments.mock.calls]).toEqual(['空间不足', []])
  await pick(5 * 1024 * 1024, { status: 1, success: true, content: { name: 'new.png', size: 1024, path: '/new' } })
  expect(getTexts('li')).toEqual(['old.png 2KB', 'new.png 1KB'])
  expect(saveAttachments.mock.lastCall?.[0]).toMatchObject([old, { path: '/new', size: 1024 }])

  // a photo that is too large can be small enough after it was shrunk
  const small = new File(['1'], 'small.jpg')
  vi.mocked(shrinkPicture).mockResolvedValueOnce(small)
  await pick(6 * 1024 * 1024, { message: '请求失败' })
  expect(upload).toHaveBeenLastCalledWith('uploadAliyun/uploadFile', small, 'small.jpg')
  expect(saveAttachments).toHaveBeenCalledTimes(1)

  for (const isConfirmed of [undefined, true]) {
    await tap('删除old.png')
    dialogs[0]?.close(isConfirmed)
    await settle()
  }
  expect(saveAttachments.mock.calls.slice(1)).toEqual([[[expect.objectContaining({ path: '/new' })]]])
  expect(show(SelectFile, { valueList: [old], readonly: true }).getTexts('button')).toEqual([''])
})

test.each<[Record<string, unknown>, string[]]>([
  [{ isBack: true }, ['返回', '更多']],
  [{ isBack: true, showBlue: true, hideMore: true }, ['返回', '蓝牙打印机']],
  [{ isBack: true, hideback: true }, ['更多']],
  [{ showBlue: true }, []],
])('the top of a screen with %j has the buttons %j', async (props, labels) => {
  const { find, tap, getTexts } = show(StatusBar, props, () => '复制单据')
  const getLabels = () => find('button').map(button => button.getAttribute('aria-label') ?? button.textContent)
  expect([getLabels(), getTexts('.menu')]).toEqual([labels, []])
  if (!labels.includes('更多')) return
  await tap('更多')
  expect(getTexts('.menu')).toEqual(['复制单据'])
  find('.menu')[0]!.click()
  await settle()
  expect(getTexts('.menu')).toEqual([])
})

test('the active tab scrolls into view', async () => {
  const onChange = vi.fn()
  const tabs = ['甲', '乙'].map((text, value) => ({ text, value }))
  const { find, getTexts, tap, props } = show(TabBar, { tabs, activeTab: 0, onChange })
  await tap('乙')
  expect([onChange.mock.calls, getTexts('[aria-selected=true]')]).toEqual([[[1]], ['甲']])
  const scrollIntoView = vi.fn()
  find('button')[1]!.scrollIntoView = scrollIntoView
  props.activeTab = 1
  await settle()
  expect([scrollIntoView.mock.calls.length, getTexts('[aria-selected=true]')]).toEqual([1, ['乙']])
})

test('the keypad keeps the order of overlapping key presses', async () => {
  const emitted: string[] = []
  const onChange = (text: string) => {
    emitted.push(text)
    if (text !== 'enter') props.value = text
  }
  const { find, props } = show(TnKeyWord, { value: '', onChange })
  const point = async (name: string, key: string, pointerId: number, more: PointerEventInit = {}) => {
    const init = { bubbles: true, pointerId, button: 0, ...more }
    find(key === 'keypad' ? '.keypad' : `[data-key="${key}"]`)[0]!.dispatchEvent(new PointerEvent(name, init))
    await settle()
  }
  const press = async (...steps: [string, string, number, PointerEventInit?][]) => {
    emitted.length = 0
    for (const step of steps) await point(...step)
    return emitted.join(' ')
  }
  expect(
    await press(['pointerdown', '1', 1], ['pointerdown', '2', 2], ['pointerup', '1', 1], ['pointerup', '2', 2]),
  ).toBe('1 12')
  // a finger that leaves its key, or the keypad, cancels the press
  expect(await press(['pointerdown', '3', 1], ['pointerup', '4', 1])).toBe('')
  expect(await press(['pointerdown', '3', 1], ['pointerleave', 'keypad', 1], ['pointerup', '3', 1])).toBe('')
  expect(await press(['pointerdown', '3', 1], ['pointercancel', '3', 1], ['pointerup', '3', 1])).toBe('')
  expect(await press(['pointerdown', '3', 1, { button: 2 }], ['pointerup', '3', 1])).toBe('')
  // a key that is pressed before Enter is released doesn't count
  expect(
    await press(['pointerdown', 'enter', 1], ['pointerdown', '5', 2], ['pointerup', 'enter', 1], ['pointerup', '5', 2]),
  ).toBe('enter')
  expect(await press(['pointerdown', 'delete', 1], ['pointerup', 'delete', 1])).toBe('1')
  props.wholeNumbersOnly = true
  expect(await press(['pointerdown', '.', 1], ['pointerup', '.', 1])).toBe('')
})

test('the printer is only disconnected after the user has confirmed that', async () => {
  const disconnect = vi.spyOn(bluetooth, 'disconnect').mockRejectedValue(new Error())
  const closeBluetooth = vi.spyOn(bluetooth, 'closeBluetooth').mockResolvedValue(undefined)
  storage.setJson('blueDevice', { deviceId: 'P1' })
  printerConnection.blueState = '1'
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp: () => {} })
  const { tap, find } = show(BlueButton)
  for (const isConfirmed of [undefined, true]) {
    expect(disconnect).not.toHaveBeenCalled()
    await tap('蓝牙打印机')
    expect(dialogs[0]?.props.text).toBe('是否确认断开蓝牙链接?')
    dialogs[0]?.close(isConfirmed)
    await settle()
  }
  expect([disconnect.mock.calls, closeBluetooth.mock.calls.length]).toEqual([[['P1']], 1])
  expect(find('.linked')).toEqual([])
  printerConnection.blueState = '0'
  await tap('蓝牙打印机')
  expect(dialogs[0]?.props.text).toBe('当前蓝牙已断开,请前往蓝牙设置进行链接?')
  dialogs[0]?.close(true)
  await vi.waitFor(() => expect(screens.map(({ path }) => path)).toEqual(['/pages/wholeaseManagement/blueLink/index']))
})
