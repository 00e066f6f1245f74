import { expect, test } from 'vitest'
import { $http } from '@/common/http'
import { screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { createLabelElement, defaultPaper, PIXELS_PER_MM } from '@/printing/label-template'
import { answerDialog, answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { LabelDesigner } from './designer'
import { createBarcodeSvgPath, getCoveredArea, measureElement } from './drawing'
import SettingSheet from './SettingSheet.vue'
import { pageSetting, SettingEdit } from './settings'

const desk = useStandInServer()

async function designer(query: Record<string, string> = { type: 'SORT_CODE' }): Promise<LabelDesigner> {
  const page = new LabelDesigner(openScreen('/pages/printTemplate/index', query))
  await page.getData()
  return page
}
const places = (page: LabelDesigner) => page.modules.map(({ type, x, y }) => [type, x, y])

test.each([
  ['DISCOUNT_CODE', '折扣码打印模板', 18, '箱装规格,到期时间,保质期'],
  ['PRICETAG_CODE', '价签打印模板', 16, '名称,规格'],
  ['SORT_CODE', '要货分拣打印模板', 17, '箱装规格,保质期'],
  ['', '', 17, '名称,折扣率,规格'],
])('the designer offers the elements that labels of the kind "%s" can have', async (type, title, count, part) => {
  const page = await designer({ type })
  expect([page.titleName, page.codeList.length]).toEqual([title, count])
  expect(page.codeList.map(element => element.title).join()).toContain(part)
})

test('a touch selects the first of several elements at the same position, and no element can be dragged off the label', async () => {
  const page = await designer()
  for (const type of ['name', 'price', 'name']) page.addModules(type)
  page.selectElementAt({ x: 5, y: 5 })
  page.dragSelectedElement({ x: 45, y: 45 })
  expect(places(page)).toEqual([
    ['name', 40, 40],
    ['price', 0, 16],
  ])
  page.selectElementAt({ x: 5, y: 20 })
  page.dragSelectedElement({ x: 45, y: 44 })
  page.selectElementAt({ x: 45, y: 45 })
  expect(page.selectItem?.type).toBe('name')
  page.dragSelectedElement({ x: 45, y: 95 })
  page.selectElementAt({ x: 45, y: 45 })
  page.dragSelectedElement({ x: 5, y: 5 })
  page.selectElementAt({ x: 5, y: 5 })
  page.dragSelectedElement({ x: -4, y: -999 })
  expect(page.selectItem).toMatchObject({ type: 'price', x: -9, y: -5 })
  expect([page.selectElementAt({ x: -30, y: 300 }), page.selectItem?.type]).toEqual([false, 'price'])
  expect([page.selectElementAt({ x: 200, y: 120 }), page.selectItem]).toEqual([true, undefined])
  page.dragSelectedElement({ x: 0, y: 0 })
  page.deleteOne()
  expect([page.selectIndex, page.modules.length]).toEqual([-1, 2])

  page.selectElementAt({ x: 45, y: 95 })
  page.deleteOne()
  expect(page.selectItem).toBeUndefined()
  expect(page.codeList.filter(({ hasJoin }) => hasJoin).map(({ type }) => type)).toEqual(['price'])
})

test('a smaller paper moves elements onto the label, and a larger one moves them back; a closed dialog changes nothing', async () => {
  const page = await designer()
  page.addModules('name')
  page.selectElementAt({ x: 5, y: 5 })
  page.dragSelectedElement({ x: 205, y: 105 })
  const paper = { ...page.paperForm, paperWidth: '30', paperHeight: '20' }
  await Promise.all([page.editPaperSettings(), answerDialog(SettingSheet)])
  expect(page.paperForm.paperWidth).toBe('74')
  await Promise.all([page.editPaperSettings(), answerDialog(SettingSheet, paper)])
  expect(places(page)).toEqual([['name', 86, 54]])
  await page.editDetail(0)
  await Promise.all([page.editDetail(1), answerDialog(SettingSheet, { ...page.selectItem!, title: '品名', scaleX: 3 })])
  expect(page.selectItem).toMatchObject({ title: '品名', scaleX: 3, scaleY: 1 })
  expect(page.codeList.filter(({ hasJoin }) => hasJoin).map(({ title }) => title)).toEqual(['名称'])
  await page.saveGoods()
  const large = { ...paper, paperWidth: '74', paperHeight: '42' }
  await Promise.all([page.editPaperSettings(), answerDialog(SettingSheet, large)])
  expect(places(page)).toEqual([['name', 200, 100]])
  // an element that the user has moved on the smaller paper stays there
  await Promise.all([page.editPaperSettings(), answerDialog(SettingSheet, paper)])
  page.selectElementAt({ x: 90, y: 58 })
  page.dragSelectedElement({ x: 60, y: 38 })
  await Promise.all([page.editPaperSettings(), answerDialog(SettingSheet, large)])
  expect(places(page)).toEqual([['name', 56, 34]])

  // another element doesn't move to the place of a deleted one
  await Promise.all([page.editPaperSettings(), answerDialog(SettingSheet, paper)])
  page.addModules('unit')
  page.selectIndex = 0
  page.deleteOne()
  await Promise.all([page.editPaperSettings(), answerDialog(SettingSheet, large)])
  expect(places(page)).toEqual([['unit', 0, 0]])
})

test('paper settings without a printable area are rejected', () => {
  const paper = { paperWidth: '74', paperHeight: '42', paperGap: 2, paperColumnCount: 1, dpi: 203 }
  const typed = (field: string, text: string) => {
    const page = new SettingEdit(pageSetting, paper)
    const row = pageSetting.rows.find(row => row.field === field)!
    page.enterValue(row, text)
    row.onLeave?.(page)
    return page.validationError ?? page.settingForm[field]
  }
  expect([typed('paperWidth', '74.'), typed('paperHeight', ''), typed('paperGap', '0')]).toEqual(['74', '42', '0'])
  expect([typed('paperWidth', '0'), typed('dpi', '0')]).toEqual(['宽度不能为0', 'DPI不能为0'])
  expect(typed('paperGap', '21')).toBe('间隙过大，标签上没有可打印的位置')
})

test.each<[string, string, number | undefined]>([
  ['CODE_128', '1:2', 134],
  ['CODE_128', '2:4', 268],
  ['CODE_39', '1:2', 195],
  ['CODE_39', '2:4', 390],
  ['EAN13', '3:5', 285],
  ['EAN8', '1:2', undefined],
  ['nonsense', '1:2', undefined],
])('the sample’s barcode as %s, with a ratio of %s, has this width in dots: %s', (codeType, dwh, dots) => {
  const barcode = createBarcodeSvgPath({ ...createLabelElement('code'), codeType, dwh })
  expect(barcode?.dots).toBe(dots)
  // an EAN-13 code has 30 bars
  if (codeType === 'EAN13') expect(barcode?.path.match(/M/g)).toHaveLength(30)
})

test('an element is drawn with its printed text and in its printed size', () => {
  const element = { ...createLabelElement('name'), scaleX: 2, scaleY: 3 }
  const at = (dpi: number) => measureElement(element, { ...defaultPaper, dpi })
  expect(at(203).text).toBe('样品炸酱面180g*50')
  // 5 Chinese characters of 24 dots and 7 ASCII characters of 12 dots, at double width, are 408 dots: 51 mm at 8 dots per mm, 34 mm at 12.
  expect([at(203.2).width, at(304.8).width].map(width => width / PIXELS_PER_MM)).toEqual(
    [51, 34].map(mm => expect.closeTo(mm)),
  )
  expect(at(203.2).height / PIXELS_PER_MM).toBeCloseTo(9)

  // a barcode has its number below the bars, and is rotated by another field than a text
  const code = { ...createLabelElement('code'), angle: 90, rotation: 180 }
  const getArea = (isCode: boolean) => {
    const area = getCoveredArea({ ...code, isCode }, { ...defaultPaper, dpi: 203.2 })
    return Object.values(area).map(pixels => Math.round(pixels / PIXELS_PER_MM))
  }
  // left, right, top and bottom in millimetres
  expect([getArea(true), getArea(false)]).toEqual([
    [-18, 0, 0, 20],
    [-19, 0, -3, 0],
  ])
})

test('a stored template is updated, but not if it could not be loaded', async () => {
  await desk.sendCommand('on', { path: 'label-2/update', reply: { status: 5000, message: '模板正在使用' } })
  const page = await designer({ id: 'label-2' })
  expect([page.loading, overlay.toast]).toEqual(['failed', '模板正在使用'])
  await page.saveGoods()
  await page.getData()
  expect([page.titleName, page.form.title, page.modules.length]).toEqual(['价签打印模板', '货架价签', 3])
  const { details } = page.form
  page.setFields({ details: [] })
  await page.saveGoods()
  expect(overlay.toast).toBe('请添加模板内容')
  page.setFields({ details })
  page.addModules('unit')
  // The template is loaded before and after the save. The second load fails, but the saved values stay.
  await desk.sendCommand('on', { method: 'GET', path: 'label-2/update', merge: true, reply: {} })
  await desk.sendCommand('on', { method: 'GET', path: 'label-2/update', refuse: true })
  await page.saveGoods()
  expect([page.loading, overlay.toast, page.modules.length]).toEqual(['done', '保存成功', 4])
  const posts = (await desk.getRequests('app/print')).filter(({ method }) => method === 'POST')
  expect(posts.map(({ path, body }) => [path, body.title, body.type, body.details.length])).toEqual([
    ['app/print/label-2/update', '货架价签', 'PRICETAG_CODE', 4],
  ])
})

test('a new template is created only once; after a save without a response, the user is asked before the next one', async () => {
  const page = await designer()
  await page.saveGoods()
  expect(overlay.toast).toBe('请添加模板内容')
  page.addModules('name')
  await desk.sendCommand('on', { path: 'print/create', drop: true })
  await page.saveGoods()
  const [, question] = await Promise.all([page.saveGoods(), answerQuestion(false)])
  expect(question).toContain('可能已保存成功')
  await Promise.all([page.saveGoods(), answerQuestion(true)])
  await Promise.all([page.saveGoods(), page.saveGoods()])
  const posts = (await desk.getRequests('app/print')).filter(({ method }) => method === 'POST')
  expect(posts.map(({ path }) => path)).toEqual([
    'app/print/create',
    'app/print/create',
    `app/print/${page.selectId}/update`,
  ])

  // If the list contains several new templates after the save, nobody knows which of them is this one.
  const other = await designer()
  other.addModules('name')
  await desk.sendCommand('on', { path: 'print/queryList', merge: true, reply: { content: [] } })
  await other.saveGoods()
  expect([overlay.toast, other.selectId]).toEqual(['保存成功', ''])

  // The very first template is also found. Before it exists, the server sends null instead of an empty list.
  const first = await designer()
  first.addModules('name')
  for (const content of [null, [{ id: 77 }]]) {
    await desk.sendCommand('on', { path: 'print/queryList', merge: true, reply: { content } })
  }
  await first.saveGoods()
  expect([overlay.toast, first.selectId]).toEqual(['保存成功', '77'])
})

test('users without the permission to save keep their layout until they agree to discard it', async () => {
  const looker = { merchantNo: '800001', username: 'look', password: '123456' }
  storage.set('token', (await $http.post<{ accessToken: string }>('signin', looker)).content!.accessToken)
  openScreen('/pages/menu/menu')
  const page = await designer()
  page.addModules('name')
  await page.saveGoods()
  expect([overlay.toast, page.modules.length]).toEqual(['您没有权限修改打印模板', 1])
  await Promise.all([page.goBack(), answerQuestion(false)])
  expect(screens).toHaveLength(2)
  await Promise.all([page.goBack(), answerQuestion(true)])
  expect(screens).toHaveLength(1)
})
