import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { watch } from 'vue'
import type { ResponseEnvelope } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import { getEditorDrafts, reloadDrafts } from '@/forms/drafts'
import { createTextRow } from '@/forms/form-row'
import { back, screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { answerQuestion, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { startStoringRecordDraft } from './record-draft-keeper'
import { RecordEdit, type RecordReply } from './record-edit'

const desk = useStandInServer()
const { stored, write, written } = useMemoryTexts()
beforeEach(reloadDrafts)
// A closed screen may still write its draft. Wait for that, so that the draft doesn't appear in the next test.
afterEach(async () => {
  for (const { onLeave } of screens.splice(0)) for (const tell of onLeave) tell()
  await new Promise(resolve => setTimeout(resolve, 350))
})

interface Goods {
  id?: string
  name?: string
  unit?: string
  ratio?: Numeric
  goodsSpec?: string
  price?: Numeric
  stock?: Numeric
  hasGift?: boolean
  password?: string
  repass?: string
  rejectReason?: string
}
const secret = (field: string) => ({ label: '密码', field, type: 'secret' as const })
const typed = ['name', 'unit', 'goodsSpec', 'ratio'].map(field => createTextRow<Edit>(field, field))
/** A row that sets the product's name when the user leaves it. */
const priced = createTextRow<Edit>('price', 'price', {
  onLeave: page => page.setFields({ name: `${page.form.price}元` }),
})
class Edit extends RecordEdit<Goods> {
  protected readonly recordsPath = 'goods/goods'
  override readonly rejectionFields = ['rejectReason']
  readonly tabs = [{ text: '', sections: [{ rows: [...typed, priced, ...['password', 'repass'].map(secret)] }] }]
  protected fillForm({ formData = {} }: RecordReply<Goods>): void {
    this.form = { ...formData }
  }
}

/** Sets the record that the server returns to the next requests. `times` is the number of these requests. */
const isNow = (formData: Goods, times = 1) =>
  desk.sendCommand('on', { method: 'GET', path: '1001/update', times, reply: { status: 2000, content: { formData } } })

const path = '/pages/goodsManagement/lsGoods/add'
async function open(id = '', draft = '', Editor = Edit): Promise<Edit> {
  openScreen('/pages/goodsManagement/lsGoods/index')
  const screen = openScreen(path, { id, draft })
  const page = new Editor(screen)
  startStoringRecordDraft(page, screen)
  await page.getData()
  return page
}
const saved = async () => (await desk.getRequests('1001/update')).filter(({ method }) => method === 'PUT')
/** Waits until the draft is stored, and returns its entry in the list. */
const draft = () => vi.waitFor(() => getEditorDrafts(path)[0] ?? Promise.reject(new Error('nothing is kept')))
const resume = async () => {
  const { id, documentId } = await draft()
  return open(documentId, id)
}

test('a restored draft keeps colleagues’ changes; if both have changed the same field, the user is asked', async () => {
  await isNow({ name: '饼干', goodsSpec: '100g' })
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  await draft()

  await isNow({ name: '苏打饼', goodsSpec: '100g' })
  const again = await resume()
  await vi.waitFor(() => expect(again.form).toMatchObject({ name: '苏打饼', goodsSpec: '120g' }))

  await isNow({ name: '苏打饼', goodsSpec: '150g' })
  const refused = await resume()
  expect(await answerQuestion(false)).toContain('在上次保存后有变动')
  expect([refused.form.goodsSpec, refused.hasUnsavedChanges, getEditorDrafts(path).length]).toEqual(['150g', false, 1])
  await isNow({ name: '苏打饼', goodsSpec: '150g' })
  const taken = await resume()
  await answerQuestion(true)
  await vi.waitFor(() => expect([taken.form.goodsSpec, taken.hasUnsavedChanges]).toEqual(['120g', true]))
})

test('before restoring a draft, the app asks about a new rejection of the record, but not about one that the user has seen', async () => {
  await isNow({ goodsSpec: '100g', rejectReason: '太贵' }, 2)
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  const again = await resume()
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('120g'))
  await isNow({ goodsSpec: '100g', rejectReason: '已有同类商品' })
  await resume()
  expect(await answerQuestion(false)).toContain('在上次保存后有变动')
})

test('a restored draft leads back to the field that the user was typing in, without running its checks yet', async () => {
  await isNow({ price: 7 }, 2)
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  for (const value of ['5', '52']) page.enterValue(priced, value)
  const again = await resume()
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('120g'))
  expect(again).toMatchObject({
    fieldToHighlight: 'price',
    fieldBeingTyped: 'price',
    valueBeforeTyping: '7',
    form: { price: '52' },
  })
  expect(again.form.name).toBeUndefined()
})

test('a restored draft doesn’t lead to a field that the user had already left', async () => {
  const page = await open()
  page.enterValue(priced, '5')
  await draft()
  page.fieldBeingTyped = ''
  await vi.waitFor(() => expect([...stored.values()].join()).toContain('"typing":""'))
  const again = await resume()
  await vi.waitFor(() => expect(again.form.price).toBe('5'))
  expect(again).toMatchObject({ fieldToHighlight: '', fieldBeingTyped: '' })
})

test('a draft is restored without a question if the server already has the typed values', async () => {
  await isNow({ goodsSpec: '100g', price: 5 })
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g', price: '5.50' })
  await draft()
  await isNow({ goodsSpec: '120g', price: 5.5 })
  const again = await resume()
  await vi.waitFor(() => expect([again.form.price, again.hasUnsavedChanges]).toEqual(['5.50', true]))
})

const begun: Goods = { name: '饼干', unit: '', goodsSpec: '100g', price: '5.7', ratio: 0, stock: 3 }
test.each<[what: string, now: Goods, asks: boolean]>([
  ['asks about a changed price', { price: 99.9 }, true],
  ['asks about a removed name', { name: '' }, true],
  ['ignores the same values in another format', { price: '5.7000', unit: undefined, ratio: '' }, false],
  ['ignores a field that users can’t fill in', { stock: 2 }, false],
  ['ignores a value that both users have typed', { goodsSpec: '120g' }, false],
  ['ignores a switch that this user has turned on and off again', { hasGift: true }, false],
])('the search for colleagues’ changes before a save %s', async (_, now, asks) => {
  await isNow(begun)
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  // These fields get their old values again, so they don't count as changed.
  for (const price of ['6', begun.price]) page.setFields({ price })
  for (const hasGift of [true, false]) page.setFields({ hasGift })
  await isNow({ ...begun, ...now }, 2)
  await desk.sendCommand('on', { method: 'PUT', path: '1001/update', reply: { status: 5000, message: '系统繁忙' } })
  const saving = page.saveGoods()
  if (asks) expect(await answerQuestion(true)).toBe('内容在上次保存后有变动，是否以未保存的内容继续?')
  await saving
  const { price, goodsSpec, hasGift } = (await saved()).at(-1)!.body
  // The save keeps the colleague's price, because this user has only changed another field.
  expect([Number(price), goodsSpec, overlay.toast]).toEqual([Number(now.price ?? begun.price), '120g', '系统繁忙'])
  expect(Boolean(hasGift)).toBe(Boolean(now.hasGift))
  // The next save doesn't ask again.
  await page.saveGoods()
  expect(await saved()).toHaveLength(2)
})

test('a save keeps what a colleague changes while a question is open', async () => {
  await isNow(begun)
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  await isNow({ ...begun, name: '苏打饼', stock: 2 })
  const saving = page.saveGoods()
  const question = await waitForDialog(QuestionDialog)
  await isNow({ ...begun, name: '苏打饼', stock: 1 })
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  question.close(true)
  await vi.waitUntil(async () => (await saved()).length > 0).finally(() => later.mockRestore())
  await saving
  expect((await saved()).at(-1)!.body).toMatchObject({ name: '苏打饼', goodsSpec: '120g', stock: 1 })
})

test('if the user doesn’t want to overwrite a colleague’s change, the draft stays and can be restored', async () => {
  await isNow(begun)
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  await isNow({ ...begun, price: 99.9 }, 2)
  await Promise.all([page.saveGoods(), answerQuestion(false)])
  expect([screens.at(-1)?.path, await saved()]).toEqual(['/pages/goodsManagement/lsGoods/index', []])
  const again = await resume()
  await vi.waitFor(() => expect(again.form).toMatchObject({ price: 99.9, goodsSpec: '120g' }))
})

test('a save stops if it can’t look for colleagues’ changes; the user’s own save without a response isn’t one of these', async () => {
  await isNow(begun)
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  await desk.sendCommand('on', { method: 'GET', path: '1001/update', refuse: true })
  await page.saveGoods()
  expect([overlay.toast, await saved(), page.hasUnsavedChanges]).toEqual(['请求失败', [], true])

  await isNow(begun)
  await desk.sendCommand('on', { method: 'PUT', path: '1001/update', drop: true })
  await page.saveGoods()
  // The original value now counts as a change, because the server may have saved the other one.
  page.setFields({ goodsSpec: '100g' })
  await vi.waitFor(() => expect([...stored.values()].map(text => JSON.parse(text).form?.goodsSpec)).toContain('100g'))
  await isNow({ ...begun, goodsSpec: '120g' }, 2)
  const again = await resume()
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('100g'))
  await page.saveGoods()
  expect((await saved()).map(({ body }) => body.goodsSpec)).toEqual(['120g', '100g'])
})

function endSession(): void {
  for (const leave of screens.at(-1)!.onLeave) leave()
}

test('if the session ends while the app asks about a draft, the next visit offers the draft again', async () => {
  await isNow({ goodsSpec: '100g' })
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  await draft()
  await isNow({ goodsSpec: '150g' }, 2)
  await open('1001')
  const question = await waitForDialog(QuestionDialog)
  endSession()
  question.close()
  await new Promise(resolve => setTimeout(resolve))
  const again = await open('1001')
  await answerQuestion(true)
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('120g'))
})

async function openAndChange() {
  await isNow(begun)
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  return page
}

test('if the session ends before a save is sent, the app neither sends it nor closes the sign-in screen', async () => {
  const page = await openAndChange()
  await isNow(begun)
  const saving = page.saveGoods()
  endSession()
  await saving

  const asking = await openAndChange()
  await isNow({ ...begun, price: 99.9 })
  const askedSave = asking.saveGoods()
  const question = await waitForDialog(QuestionDialog)
  endSession()
  question.close()
  await askedSave
  expect([await saved(), screens.at(-1)?.path]).toEqual([[], path])
})

test('if the session ends while a save is being sent, the sign-in screen stays open', async () => {
  const page = await openAndChange()
  await isNow(begun)
  await desk.sendCommand('on', { method: 'PUT', path: '1001/update', reply: { status: 2000 } })
  watch(() => page.sentAt, endSession, { flush: 'sync', once: true })
  await page.saveGoods()
  expect([(await saved()).length, screens.at(-1)?.path]).toEqual([1, path])
})

test('a number that the server now sends as a string doesn’t count as changed', async () => {
  await isNow({ ratio: 8 })
  const page = await open('1001')
  page.setFields({ ratio: '8.50' })
  await draft()
  await isNow({ ratio: '8', unit: '盒' })
  const again = await resume()
  await vi.waitFor(() => expect(again).toMatchObject({ form: { ratio: '8.50', unit: '盒' }, hasUnsavedChanges: true }))
})

test('choosing the same option again changes nothing', async () => {
  await isNow({ unit: '盒' })
  const page = await open('1001')
  await page.selectDkRow({ label: '单位', field: 'unit', idField: 'unit', openPicker: async () => ({ unit: '盒' }) })
  expect(page.hasUnsavedChanges).toBe(false)
})

test('passwords are never stored on the phone, neither the typed one nor the old one', async () => {
  await isNow({ password: 'old-secret' })
  const page = await open('1001')
  for (const field of ['password', 'repass']) page.enterValue(secret(field), 'new-secret')
  await new Promise(resolve => setTimeout(resolve, 350))
  expect(getEditorDrafts(path)).toEqual([])
  page.setFields({ unit: '盒' })
  await draft()
  expect([...stored.values()].join()).toMatch(/^(?!.*secret).*盒/)
})

test('a restored draft asks for the typed password again, and a save without it asks first', async () => {
  await isNow({ password: 'old-secret' })
  const page = await open('1001')
  page.setFields({ name: '苏打饼', password: 'new-secret' })
  await draft()
  await isNow({ password: 'old-secret' }, 5)
  // the user changes something else, and is interrupted again
  const interrupted = await resume()
  await vi.waitFor(() => expect(interrupted.fieldToHighlight).toBe('password'))
  interrupted.setFields({ unit: '盒' })
  await vi.waitFor(() => expect([...stored.values()].join()).toContain('盒'))
  const again = await resume()
  await vi.waitFor(() => expect([again.fieldToHighlight, overlay.toast]).toEqual(['password', '请重新输入密码']))
  await desk.sendCommand('on', { method: 'PUT', path: '1001/update', reply: { status: 5000, message: '系统繁忙' } })
  // After a failed save, the question comes again.
  for (const [agrees, sent] of [
    [false, 0],
    [true, 1],
    [false, 1],
  ] as const) {
    expect(await Promise.all([answerQuestion(agrees), again.saveGoods()])).toEqual([
      '密码尚未重新输入，是否继续保存?',
      undefined,
    ])
    expect([await saved(), again.hasUnsavedChanges]).toMatchObject([{ length: sent }, true])
  }
  again.setFields({ password: 'new-secret' })
  await again.saveGoods()
  expect((await saved()).at(-1)?.body).toMatchObject({ name: '苏打饼', password: 'new-secret' })
})

test('a form that stays open after a save compares later changes with the saved record', async () => {
  await isNow({ goodsSpec: '74g' })
  const page = await open('1001')
  page.setFields({ goodsSpec: '60g', unit: '盒' })
  page.hasUnsavedChanges = false
  await isNow({ goodsSpec: '60g', unit: '盒' })
  await page.getData()
  page.setFields({ goodsSpec: '74g' })
  await draft()
  // a colleague's change of another field needs no question
  await isNow({ goodsSpec: '60g', unit: '箱' })
  const again = await resume()
  await vi.waitFor(() => expect(again.form).toMatchObject({ goodsSpec: '74g', unit: '箱' }))
})

test('the draft of a deleted record can still be viewed', async () => {
  const page = await open('1001')
  page.setFields({ goodsSpec: '120g' })
  const { id } = await draft()
  await desk.sendCommand('on', { path: '1001/update', reply: { status: 5000, message: '商品已被删除' } })
  const gone = await open('1001', id)
  expect(await answerQuestion(true)).toContain('仅供查看')
  await gone.saveGoods()
  expect([gone.form.goodsSpec, gone.readonly, getEditorDrafts(path).length]).toEqual(['120g', true, 1])
  expect(await desk.getRequests('1001/update')).toHaveLength(2)
})

test('a first save without a response is remembered, even after a rejected save and a restart of the app', async () => {
  const page = await open()
  // the user has already visited one of the fields with defaults
  page.prefilledFields.delete([...page.prefilledFields][0]!)
  page.setFields({ name: '苏打饼', unit: '盒' })
  await desk.sendCommand('on', { method: 'POST', path: 'goods/create', drop: true })
  await page.saveGoods()
  expect(overlay.toast).toBe('未收到保存结果，可能已保存成功')
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ unconfirmed: true }]))
  // leaving the form now doesn't discard anything
  await page.goBack()

  const again = await resume()
  await vi.waitFor(() => expect(again.form.name).toBe('苏打饼'))
  // The fields that the form has filled in by itself are remembered, too.
  expect([...again.prefilledFields]).toEqual([...page.prefilledFields])
  await desk.sendCommand('on', { method: 'POST', path: 'goods/create', reply: { status: 5000, message: '编号已存在' } })
  for (const answers of [true, false]) {
    const asked = answerQuestion(answers)
    await Promise.all([again.saveGoods(), asked])
    expect(await asked).toContain('可能已保存成功')
  }
  expect(await desk.getRequests('goods/create')).toHaveLength(4)
})

test('after a first save that was rejected because the session had ended, the app doesn’t suspect that the save succeeded', async () => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
  const page = await open()
  page.setFields({ name: '苏打饼' })
  await desk.sendCommand('on', { method: 'POST', path: 'goods/create', reply: { status: 4010 } })
  await page.saveGoods()
  const listed = () => [...stored].find(([key]) => key.startsWith('drafts/'))?.[1]
  await vi.waitFor(() => expect(listed()).toMatch(/"no":"苏打饼".*"unconfirmed":false/))
})

test('if a server task fails to save a record and closes the form, the draft stays', async () => {
  class TaskEdit extends Edit {
    protected override finishSuccessfulSave({ content }: ResponseEnvelope): Promise<void> {
      return this.waitForSaveTask(content)
    }
  }
  const page = await open('', '', TaskEdit)
  page.setFields({ name: '苏打饼' })
  await draft()
  await desk.sendCommand('task', { on: 'save', polls: 0, code: -1, isClose: true })
  await page.saveGoods()
  await new Promise(resolve => setTimeout(resolve, 350))
  expect([screens.at(-1)?.path, getEditorDrafts(path).length]).toEqual(['/pages/goodsManagement/lsGoods/index', 1])
})

test('a draft that is still being written when the record is saved doesn’t come back', async () => {
  const page = await open('1001')
  let end = () => {}
  written.mockImplementationOnce(async put => {
    await new Promise<void>(resolve => (end = resolve))
    return write(put)
  })
  page.setFields({ goodsSpec: '120g' })
  await vi.waitFor(() => expect(written).toHaveBeenCalledOnce())
  page.hasUnsavedChanges = false
  back()
  end()
  await new Promise(resolve => setTimeout(resolve, 350))
  expect([getEditorDrafts(path), stored.size]).toEqual([[], 0])
})
