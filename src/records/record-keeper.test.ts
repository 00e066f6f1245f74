import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Numeric } from '@/common/number-format'
import { draftsOf, findDrafts } from '@/forms/drafts'
import { textRow } from '@/forms/form-row'
import { back, screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { openScreen, say, shown, useDesk } from '@/testing/desk'
import { useKeptTexts } from '@/testing/kept-texts'
import { RecordEdit, type RecordReply } from './record-edit'
import { keepRecord } from './record-keeper'

const desk = useDesk()
const { stored, write, written } = useKeptTexts()
beforeEach(findDrafts)
// what a screen still writes after it has been left must not land in the next test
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
const typed = ['name', 'unit', 'goodsSpec', 'ratio'].map(field => textRow<Edit>(field, field))
/** The name of a goods without one follows from its price. */
const priced = textRow<Edit>('price', 'price', { left: page => page.set({ name: `${page.form.price}元` }) })
class Edit extends RecordEdit<Goods> {
  protected readonly path = 'goods/goods'
  override readonly reasons = ['rejectReason']
  readonly tabs = [{ text: '', sections: [{ rows: [...typed, priced, ...['password', 'repass'].map(secret)] }] }]
  protected take({ formData = {} }: RecordReply<Goods>): void {
    this.form = { ...formData }
  }
}

/** What the next load of the record brings. */
const isNow = (formData: Goods, times = 1) =>
  desk.order('on', { method: 'GET', path: '1001/update', times, reply: { status: 2000, content: { formData } } })

const path = '/pages/goodsManagement/lsGoods/add'
async function open(id = '', draft = ''): Promise<Edit> {
  openScreen('/pages/goodsManagement/lsGoods/index')
  const screen = openScreen(path, { id, draft })
  const page = new Edit(screen)
  keepRecord(page, screen)
  await page.getData()
  return page
}
const saved = async () => (await desk.requests('1001/update')).filter(({ method }) => method === 'PUT')
/** The unsaved work once it has been kept. */
const draft = () => vi.waitFor(() => draftsOf(path)[0] ?? Promise.reject(new Error('nothing is kept')))
const resume = async () => {
  const { id, documentId } = await draft()
  return open(documentId, id)
}

test('unsaved work is laid over what others have changed; where both have changed the same, the user decides', async () => {
  await isNow({ name: '饼干', goodsSpec: '100g' })
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  await draft()

  await isNow({ name: '苏打饼', goodsSpec: '100g' })
  const again = await resume()
  await vi.waitFor(() => expect(again.form).toMatchObject({ name: '苏打饼', goodsSpec: '120g' }))

  await isNow({ name: '苏打饼', goodsSpec: '150g' })
  const refused = await resume()
  expect(await say(false)).toContain('在上次保存后有变动')
  expect([refused.form.goodsSpec, refused.unsaved, draftsOf(path).length]).toEqual(['150g', false, 1])
  await isNow({ name: '苏打饼', goodsSpec: '150g' })
  const taken = await resume()
  await say(true)
  await vi.waitFor(() => expect([taken.form.goodsSpec, taken.unsaved]).toEqual(['120g', true]))
})

test('work on what was rejected meanwhile goes on only after a question, but what its user has read is none', async () => {
  await isNow({ goodsSpec: '100g', rejectReason: '太贵' }, 2)
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  const again = await resume()
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('120g'))
  await isNow({ goodsSpec: '100g', rejectReason: '已有同类商品' })
  await resume()
  expect(await say(false)).toContain('在上次保存后有变动')
})

test('who was typing as the app ended is back in that row: what follows on it comes once he leaves it', async () => {
  await isNow({ price: 7 }, 2)
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  for (const value of ['5', '52']) page.enter(priced, value)
  const again = await resume()
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('120g'))
  expect(again).toMatchObject({ pointed: 'price', typing: 'price', typedOver: '7', form: { price: '52' } })
  expect(again.form.name).toBeUndefined()
})

test('nobody is led to a row that was left before the app ended', async () => {
  const page = await open()
  page.enter(priced, '5')
  await draft()
  page.typing = ''
  await vi.waitFor(() => expect([...stored.values()].join()).toContain('"typing":""'))
  const again = await resume()
  await vi.waitFor(() => expect(again.form.price).toBe('5'))
  expect(again).toMatchObject({ pointed: '', typing: '' })
})

test('what the server holds as it was typed is no question', async () => {
  await isNow({ goodsSpec: '100g', price: 5 })
  const page = await open('1001')
  page.set({ goodsSpec: '120g', price: '5.50' })
  await draft()
  await isNow({ goodsSpec: '120g', price: 5.5 })
  const again = await resume()
  await vi.waitFor(() => expect([again.form.price, again.unsaved]).toEqual(['5.50', true]))
})

const begun: Goods = { name: '饼干', unit: '', goodsSpec: '100g', price: '5.7', ratio: 0, stock: 3 }
test.each<[what: string, now: Goods, asks: boolean]>([
  ['a price adjustment that was approved', { price: 99.9 }, true],
  ['a name that is gone', { name: '' }, true],
  ['the same values, written otherwise', { price: '5.7000', unit: undefined, ratio: '' }, false],
  ['what nobody fills in', { stock: 2 }, false],
  ['what this user has typed, too', { goodsSpec: '120g' }, false],
  ['a switch that he has only tried', { hasGift: true }, false],
])('before a save the record is looked up: %s', async (_, now, asks) => {
  await isNow(begun)
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  // put back to what they were, these are no changes of his
  for (const price of ['6', begun.price]) page.set({ price })
  for (const hasGift of [true, false]) page.set({ hasGift })
  await isNow({ ...begun, ...now }, 2)
  await desk.order('on', { method: 'PUT', path: '1001/update', reply: { status: 5000, message: '系统繁忙' } })
  const saving = page.saveGoods()
  if (asks) expect(await say(true)).toBe('内容在上次保存后有变动，是否以未保存的内容继续?')
  await saving
  const { price, goodsSpec, hasGift } = (await saved()).at(-1)!.body
  // a colleague's price isn't taken back by whoever has changed another field
  expect([Number(price), goodsSpec, overlay.toast]).toEqual([Number(now.price ?? begun.price), '120g', '系统繁忙'])
  expect(Boolean(hasGift)).toBe(Boolean(now.hasGift))
  // he has agreed to that
  await page.saveGoods()
  expect(await saved()).toHaveLength(2)
})

test('what changes while the question stands open isn’t taken back', async () => {
  await isNow(begun)
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  await isNow({ ...begun, name: '苏打饼' })
  const saving = page.saveGoods()
  const question = await shown(QuestionDialog)
  await isNow({ ...begun, name: '苏打饼', stock: 2 })
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  question.end(true)
  await vi.waitUntil(async () => (await saved()).length > 0).finally(() => later.mockRestore())
  await saving
  expect((await saved()).at(-1)!.body).toMatchObject({ name: '苏打饼', goodsSpec: '120g', stock: 2 })
})

test('who doesn’t write over a colleague’s change finds his work in the list, and lays it over the record as it is', async () => {
  await isNow(begun)
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  await isNow({ ...begun, price: 99.9 }, 2)
  await Promise.all([page.saveGoods(), say(false)])
  expect([screens.at(-1)?.path, await saved()]).toEqual(['/pages/goodsManagement/lsGoods/index', []])
  const again = await resume()
  await vi.waitFor(() => expect(again.form).toMatchObject({ price: 99.9, goodsSpec: '120g' }))
})

test('nothing is sent when the look-up fails; what a save without an answer has stored is nobody else’s', async () => {
  await isNow(begun)
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  await desk.order('on', { method: 'GET', path: '1001/update', refuse: true })
  await page.saveGoods()
  expect([overlay.toast, await saved(), page.unsaved]).toEqual(['请求失败', [], true])

  await isNow(begun)
  await desk.order('on', { method: 'PUT', path: '1001/update', drop: true })
  await page.saveGoods()
  // put right, it is unsaved work although the record once said so
  page.set({ goodsSpec: '100g' })
  await vi.waitFor(() => expect([...stored.values()].map(text => JSON.parse(text).form?.goodsSpec)).toContain('100g'))
  await isNow({ ...begun, goodsSpec: '120g' }, 2)
  const again = await resume()
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('100g'))
  await page.saveGoods()
  expect((await saved()).map(({ body }) => body.goodsSpec)).toEqual(['120g', '100g'])
})

test('a figure that the server sends as a text by now is no change', async () => {
  await isNow({ ratio: 8 })
  const page = await open('1001')
  page.set({ ratio: '8.50' })
  await draft()
  await isNow({ ratio: '8', unit: '盒' })
  const again = await resume()
  await vi.waitFor(() => expect(again).toMatchObject({ form: { ratio: '8.50', unit: '盒' }, unsaved: true }))
})

test('a password never lies on the device, neither typed nor as it was', async () => {
  await isNow({ password: 'old-secret' })
  const page = await open('1001')
  page.set({ password: 'new-secret', repass: 'new-secret' })
  await new Promise(resolve => setTimeout(resolve, 350))
  expect(draftsOf(path)).toEqual([])
  page.set({ unit: '盒' })
  await draft()
  expect([...stored.values()].join()).toMatch(/^(?!.*secret).*盒/)
})

test('who had typed a password is asked for it again, before the record goes without', async () => {
  await isNow({ password: 'old-secret' })
  const page = await open('1001')
  page.set({ name: '苏打饼', password: 'new-secret' })
  await draft()
  await isNow({ password: 'old-secret' }, 4)
  const again = await resume()
  await vi.waitFor(() => expect([again.pointed, overlay.toast]).toEqual(['password', '请重新输入密码']))
  await desk.order('on', { method: 'PUT', path: '1001/update', reply: { status: 5000, message: '系统繁忙' } })
  // a save that came to nothing answers nothing
  for (const [agrees, sent] of [
    [false, 0],
    [true, 1],
    [false, 1],
  ] as const) {
    expect(await Promise.all([say(agrees), again.saveGoods()])).toEqual(['密码尚未重新输入，是否继续保存?', undefined])
    expect([await saved(), again.unsaved]).toMatchObject([{ length: sent }, true])
  }
  again.set({ password: 'new-secret' })
  await again.saveGoods()
  expect((await saved()).at(-1)?.body).toMatchObject({ name: '苏打饼', password: 'new-secret' })
})

test('a form that stays open after its save goes on from there', async () => {
  await isNow({ goodsSpec: '74g' })
  const page = await open('1001')
  page.set({ goodsSpec: '60g' })
  page.unsaved = false
  await isNow({ goodsSpec: '60g' })
  await page.getData()
  page.set({ goodsSpec: '74g' })
  await draft()
  await isNow({ goodsSpec: '60g' })
  const again = await resume()
  await vi.waitFor(() => expect(again.form.goodsSpec).toBe('74g'))
})

test('what was entered in a record that is gone can still be read', async () => {
  const page = await open('1001')
  page.set({ goodsSpec: '120g' })
  const { id } = await draft()
  await desk.order('on', { path: '1001/update', reply: { status: 5000, message: '商品已被删除' } })
  const gone = await open('1001', id)
  expect(await say(true)).toContain('仅供查看')
  await gone.saveGoods()
  expect([gone.form.goodsSpec, gone.readonly, draftsOf(path).length]).toEqual(['120g', true, 1])
  expect(await desk.requests('1001/update')).toHaveLength(2)
})

test('a first save without an answer is remembered: over a refusal, and when the app is opened again', async () => {
  const page = await open()
  page.set({ name: '苏打饼', unit: '盒' })
  await desk.order('on', { method: 'POST', path: 'goods/create', drop: true })
  await page.saveGoods()
  await vi.waitFor(() => expect(draftsOf(path)).toMatchObject([{ unconfirmed: true }]))

  const again = await resume()
  await vi.waitFor(() => expect(again.form.name).toBe('苏打饼'))
  // what a new record begins with is still to be seen
  expect([...again.given]).toEqual([...page.given])
  await desk.order('on', { method: 'POST', path: 'goods/create', reply: { status: 5000, message: '编号已存在' } })
  for (const answers of [true, false]) {
    const asked = say(answers)
    await Promise.all([again.saveGoods(), asked])
    expect(await asked).toContain('可能已经生成')
  }
  expect(await desk.requests('goods/create')).toHaveLength(4)
})

test('a first save that the end of the session refused has made nothing', async () => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
  const page = await open()
  page.set({ name: '苏打饼' })
  await desk.order('on', { method: 'POST', path: 'goods/create', reply: { status: 4010 } })
  await page.saveGoods()
  const listed = () => [...stored].find(([key]) => key.startsWith('drafts/'))?.[1]
  await vi.waitFor(() => expect(listed()).toMatch(/"no":"苏打饼".*"unconfirmed":false/))
})

test('what is still being written when the record is saved does not come back', async () => {
  const page = await open('1001')
  let end = () => {}
  written.mockImplementationOnce(async put => {
    await new Promise<void>(resolve => (end = resolve))
    return write(put)
  })
  page.set({ goodsSpec: '120g' })
  await vi.waitFor(() => expect(written).toHaveBeenCalledOnce())
  page.unsaved = false
  back()
  end()
  await new Promise(resolve => setTimeout(resolve, 350))
  expect([draftsOf(path), stored.size]).toEqual([[], 0])
})
