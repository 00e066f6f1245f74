import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import type { GoodsLine } from '@/common/voucher'
import AuditOrder from '@/forms/AuditOrder.vue'
import type { Screen } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { SelectGoods } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import { GoodsEdit } from '../goods-edit'
import AlertBigError from './AlertBigError.vue'
import AlertBigMsg from './AlertBigMsg.vue'
import { GradeEdit, PackageEdit, type PackEdit } from './pack-edit'
import { PackList } from './pack-list'
import { fetchPackagesOrGrades, grades, type PackKind, packages } from './packs'

const desk = useStandInServer()

/** The soda biscuits (苏打饼干) already have a box of 24. The butter cookies (黄油曲奇) have no package. */
const [BISCUIT, BOX, COOKIE] = ['1001', '1002', '1004']

const folder = '/pages/goodsManagement/lsGoods'
async function open<Page extends PackEdit>(
  Editor: new (screen: Screen, kind: PackKind) => Page,
  smallId = COOKIE,
  id = '',
) {
  const kind = (Editor as unknown) === GradeEdit ? grades : packages
  const page = new Editor(openScreen(`${folder}/bigGoods/bigGoods`, { smallId, id }), kind)
  await page.getData()
  expect(page.loading).toBe('done')
  return page
}
const row = (page: PackEdit, field: string) =>
  page.tabs.flatMap(({ sections = [] }) => sections.flatMap(({ rows }) => rows)).find(row => row.field === field)!
/** Types into a field and leaves it. */
async function type(page: PackEdit, field: string, text: string): Promise<void> {
  page.enterValue(row(page, field) as never, text)
  await row(page, field).onLeave?.(page as never)
}
const isEditable = (page: PackEdit, field: string) => row(page, field).isEnabled?.(page as never) ?? true
const saveAndGetMessage = async (page: PackEdit) => {
  overlay.toast = ''
  await page.saveGoods()
  return overlay.toast
}
const sent = async () => (await desk.getRequests('saveBigGoods')).map(({ body }) => body)
const stored = async (kind = packages, smallId = COOKIE) => {
  const reply = await fetchPackagesOrGrades(kind, smallId)
  return 'rows' in reply ? reply.rows : []
}
const find = async (word: string) =>
  (await $http.get<{ content: GoodsLine[] }>('goods/goods/selectGoods', { word })).content!.content

const records = async (query: object) =>
  (await $http.get<{ content: GoodsLine[] }>('goods/goods', { 'page.size': 50, ...query })).content!.content
/** Returns the id of a weighed product. */
const weighed = async () => String((await records({ goodsType: 'WEIGH' }))[0]!.id)

test('a new package gets its name, specification and prices from the base product, and documents find it', async () => {
  const page = await open(PackageEdit)
  const { name, price, deliveryPrice1 } = page.baseProduct
  expect([page.form.name, page.form.price, isEditable(page, 'price'), isEditable(page, 'no')]).toEqual([
    name,
    undefined,
    true,
    false,
  ])
  page.initBigPice()
  expect(page.form.price).toBeUndefined()
  for (const unit of ['袋', '箱']) await type(page, 'unit', unit)
  await type(page, 'ratio', '3.0000')
  expect(page.form).toMatchObject({ name: `${name}（箱）`, goodsSpec: '3盒/箱' })
  page.baseProduct = { ...page.baseProduct, price: 3.3, wxPrice: '0.00', wholesalePrice1: 1.2345 }
  // The base product has no lowest price, so the typed one stays.
  page.baseProduct.lowestPrice = 0
  page.setFields({ lowestPrice: '8' })
  page.initBigPice()
  expect(page.form.lowestPrice).toBe('8')
  const delivery = Number((Number(deliveryPrice1) * 3).toFixed(2))
  expect(page.recordToSave).toMatchObject({
    price: 9.9,
    deliveryPrice1: delivery,
    wxPrice: 9.9,
    wholesalePrice1: 3.7035,
  })
  // The retail price is 9.9, although the user hasn't typed it, so this member price isn't too high.
  overlay.toast = ''
  await type(page, 'vipPrice2', '9.8')
  expect(overlay.toast).toBe('')
  await type(page, 'deliveryPrice1', '20')
  expect(Number(price)).toBeGreaterThan(0)

  await page.reSetCode()
  await Promise.all([page.saveGoods(), page.saveGoods()])
  expect(overlay.toast).toBe('保存成功')
  const [body, second] = await sent()
  const codes = JSON.stringify(page.codeList)
  expect(second).toBeUndefined()
  expect(body).toMatchObject({ smallGoodsId: COOKIE, code: codes, bigCodes: codes, ladderPriceContent: {} })
  expect([body.deliveryPrice1, body.deliveryBigPrice1, body.deliveryBigPrice2]).toEqual([
    '20',
    '20',
    body.deliveryPrice2,
  ])
  expect('bigType' in body).toBe(false)
  expect(await find(page.codeList[0]!)).toMatchObject([{ unit: '箱', ratio: 3, salePrice: 9.9 }])

  // The server saves a package immediately, so the content of the response isn't a task id.
  const other = await open(PackageEdit)
  other.setFields({ name: '一筐', unit: '筐', ratio: '6' })
  await desk.sendCommand('on', { path: 'saveBigGoods', reply: { content: '90001' }, merge: true })
  expect([await saveAndGetMessage(other), other.hasUnsavedChanges]).toEqual(['保存成功', false])
})

test('missing prices are calculated from the typed ones, and prices above the retail price cause a warning', async () => {
  const page = await open(PackageEdit)
  await type(page, 'vipPrice2', '0')
  await type(page, 'purchasePrice', '7')
  for (const price of ['1', '10']) await type(page, 'price', price)
  expect(page.recordToSave).toMatchObject({ deliveryPrice3: '7', vipPrice: '10', vipPrice2: '0', wxPrice: '10' })
  await type(page, 'wxPrice', '12')
  expect([overlay.toast, page.form.wxPrice]).toEqual(['检测到大包装的商城零售价大于零售价,建议小于零售价！', '12'])
  // Prices that are calculated from the base product don't depend on other prices of the package.
  await type(page, 'ratio', '3')
  page.initBigPice()
  const { vipPrice } = page.recordToSave
  await type(page, 'price', '11')
  expect([page.recordToSave.vipPrice, Number(vipPrice)]).toEqual([
    vipPrice,
    expect.closeTo(Number(page.baseProduct.vipPrice) * 3),
  ])
  // These prices are recalculated when the quantity changes, except for those that the user has typed.
  await type(page, 'ratio', '2')
  const now = { price: '11', vipPrice: expect.closeTo(Number(page.baseProduct.vipPrice) * 2) }
  expect(page.recordToSave).toMatchObject(now)
  // The prices are the same after the draft has been restored.
  const again = await open(PackageEdit)
  const { form, outsideForm: own } = JSON.parse(JSON.stringify(page.userChanges))
  again.setFields({ ...form, ratio: '5' })
  Object.assign(again, own)
  await type(again, 'ratio', '2')
  expect(again.recordToSave).toMatchObject(now)

  // The prices stay editable after the user has typed the product number.
  const numbered = await open(PackageEdit, await weighed())
  await type(numbered, 'no', '20009')
  expect(isEditable(numbered, 'price')).toBe(true)

  const level = await open(GradeEdit)
  await type(level, 'price', '10')
  await type(level, 'vipPrice', '12')
  expect(await answerQuestion(true)).toBe('检测到大包装的会员价大于零售价,建议小于零售价！')
})

test('a package with a barcode of 14 digits is saved after a question, as in the product form', async () => {
  const page = await open(PackageEdit)
  page.setFields({ name: '一箱', unit: '箱', ratio: '12' })
  page.codeList = ['16901234567899']
  const [, question] = await Promise.all([page.saveGoods(), answerQuestion(true)])
  expect(question).toBe('条码1校验失败,是否确认保存')
  expect(await stored()).toMatchObject([{ code: '16901234567899' }])
})

test('a package with invalid values isn’t saved, and the form stays open with a message', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { barcodeRuleValidationFailed: 'true' } })
  const page = await open(PackageEdit)
  page.setFields({ name: '' })
  expect(await saveAndGetMessage(page)).toBe('请输入大包装名称')
  page.setFields({ name: '一箱', unit: '箱' })
  page.codeList = ['', '4006381333932', '690']
  expect(await saveAndGetMessage(page)).toBe('条码校验失败')
  page.codeList = ['', '4006381333931', '690']
  expect(await saveAndGetMessage(page)).toBe('条码690校验失败')
  page.codeList = ['4006381333931']
  for (const ratio of ['', '0', '0.00']) {
    page.setFields({ ratio })
    expect(await saveAndGetMessage(page)).toBe('请输入包含数量')
  }
  expect(await sent()).toEqual([])
  page.setFields({ ratio: '1' })
  expect(await saveAndGetMessage(page)).toBe('包含数量必须大于1')
  page.setFields({ ratio: '12' })
  const [other] = await find('100001')
  page.codeList = [other!.code!]
  expect(await saveAndGetMessage(page)).toContain(`已被商品【${other!.name}】使用`)
  expect(page.form).toMatchObject({ name: '一箱', ratio: '12' })

  const apple = await open(PackageEdit, await weighed())
  apple.setFields({ name: '一袋', unit: '500g', ratio: '2' })
  expect(await saveAndGetMessage(apple)).toBe('大包装商品单位不能为(公斤、斤、KG、千克，市斤、克、G)')
})

test('a box of a weighed product can also be edited in the product form, and keeps its unit', async () => {
  const smallId = await weighed()
  const page = await open(PackageEdit, smallId)
  page.setFields({ name: '一箱', no: '31001', unit: '箱', ratio: '10' })
  await page.saveGoods()
  const [box] = await stored(packages, smallId)
  const goods = new GoodsEdit(openScreen(`${folder}/add`, { id: box!.id }))
  await goods.getData()
  goods.setFields({ state: 'STOPSALE', unit: '筐' })
  await goods.saveGoods()
  expect(overlay.toast).toContain('称重商品的单位只能是')
  goods.setFields({ unit: '箱' })
  await goods.saveGoods()
  expect(await stored(packages, smallId)).toMatchObject([{ unit: '箱', state: { key: 'STOPSALE' } }])
})

test('the app asks before it saves a package with the base product’s name, and before it repeats a save without a response', async () => {
  const page = await open(PackageEdit)
  page.setFields({ unit: '箱', ratio: '12' })
  const saving = page.saveGoods()
  expect(await answerQuestion(false)).toBe('大包装商品名称和小包装名称一致，确认要提交吗？')
  await saving
  page.setFields({ name: '一箱' })
  await desk.sendCommand('on', { path: 'saveBigGoods', drop: true })
  expect(await saveAndGetMessage(page)).toBe('未收到保存结果，可能已保存成功')
  const again = page.saveGoods()
  expect(await answerQuestion(false)).toContain('上次未收到保存结果')
  await again
  expect([page.form.name, (await stored()).length]).toEqual(['一箱', 1])
})

test('an existing product that becomes a package keeps its barcodes and prices', async () => {
  const page = await open(PackageEdit)
  await type(page, 'ratio', '6')
  page.setFields({ hasSale: true })
  page.initBigPice()
  const picking = page.bindGoods()
  const { props, close } = await waitForDialog(SelectGoods)
  const submitChoice = props.submitChoice as (row: { id: string }) => Promise<boolean>
  expect(await submitChoice({ id: COOKIE })).toBe(false)
  expect(overlay.toast).toBe('不能绑定商品自身')

  const [used, free] = (await records({ keyword: '收纳箱' })).filter(
    ({ unit, goodsSpec }) => unit === '个' && goodsSpec !== '小号',
  )
  const [{ goodsItemId } = {}] = await find(used!.no!)
  const document = {
    voucherType: 'SL_STORE_IN',
    voucher: { warehouseId: '1111' },
    details: [{ goodsItemId, count: 1 }],
  }
  const { no } = await desk.sendCommand('document', document)
  const refused = submitChoice({ id: used!.id! })
  const { mapList } = await answerDialog(AlertBigError)
  expect([await refused, mapList]).toEqual([
    false,
    expect.arrayContaining([expect.objectContaining({ voucherNo: no })]),
  ])

  const agreed = submitChoice({ id: free!.id! })
  expect(await answerQuestion(true)).toContain('绑定的商品在机构中存在库存')
  expect(await agreed).toBe(true)
  const reply = { content: { formData: { hasSale: null, ratio: '1.0000', code: '6958200000013,6923450657713' } } }
  await desk.sendCommand('on', { path: `${free!.id}/update`, merge: true, times: 2, reply })
  close(free)
  await picking
  const known = { ratio: '6', isBind: true, hasSale: true }
  expect(page.form).toMatchObject({ id: free!.id, name: free!.name, price: free!.price, ...known })
  expect([page.codeList, isEditable(page, 'price')]).toEqual([['6958200000013', '6923450657713'], false])
  expect(page.form).not.toHaveProperty('deliveryBigPrice1')

  const saving = page.saveGoods()
  await answerDialog(AlertBigMsg, true)
  await saving
  expect(await stored()).toMatchObject([
    { id: free!.id, code: '6958200000013,6923450657713', ratio: 6, price: free!.price },
  ])
})

test('the app asks before it replaces a stored barcode or price, also if an existing product becomes a package', async () => {
  const box = await open(PackageEdit, BISCUIT, BOX)
  const bound = await open(PackageEdit)
  const free = (await records({ keyword: '收纳箱' })).filter(({ unit }) => unit === '个').at(-1)!
  const reply = { content: { formData: { hasSale: false } } }
  await desk.sendCommand('on', { path: `${free.id}/update`, merge: true, reply })
  await Promise.all([bound.bindGoods(), answerDialog(SelectGoods, free)])
  expect(bound.form.hasSale).toBe(false)
  for (const page of [box, bound]) {
    await type(page, 'ratio', '7')
    const { price } = page.form
    const [code] = page.codeList
    for (const agrees of [false, true]) {
      await Promise.all([page.reSetCode(), expect(answerQuestion(agrees)).resolves.toContain(code)])
      await Promise.all([page.initBigPice(), expect(answerQuestion(agrees)).resolves.toContain('现有价格')])
      expect([page.codeList[0] === code, page.form.price === price]).toEqual([!agrees, !agrees])
    }
    // Values that haven't been saved yet are replaced without a question.
    await page.reSetCode()
    await page.initBigPice()
    // A missing price isn't replaced, so there is no question either.
    page.setFields({ vipPrice: 0 })
    await page.initBigPice()
    expect(Number(page.form.vipPrice)).toBeCloseTo(Number(page.baseProduct.vipPrice) * 7)
    // The server has two fields for each delivery price.
    for (const level of [1, 2, 3] as const) {
      const price = expect.closeTo(Number(page.baseProduct[`deliveryPrice${level}`]) * 7)
      expect(page.form).toMatchObject({ [`deliveryPrice${level}`]: price, [`deliveryBigPrice${level}`]: price })
    }
  }
})

test('a colleague’s changes to a product stay when this user makes it a package', async () => {
  const page = await open(PackageEdit)
  const free = (await records({ keyword: '收纳箱' })).filter(({ unit }) => unit === '个').at(-1)!
  await Promise.all([page.bindGoods(), answerDialog(SelectGoods, free)])
  await type(page, 'ratio', '6')
  const goods = new GoodsEdit(openScreen(`${folder}/add`, { id: free.id! }))
  await goods.getData()
  goods.setBarcode(0, '6958200000013')
  goods.setFields({ price: 77, name: '收纳盒' })
  await goods.saveGoods()
  // Both users have changed the name.
  const name = '收纳箱六只装'
  await type(page, 'name', name)
  for (const sure of [false, true]) {
    const saving = page.saveGoods()
    await answerDialog(AlertBigMsg, true)
    expect(await answerQuestion(sure)).toBe('内容在上次保存后有变动，是否以未保存的内容继续?')
    await saving
  }
  expect(await stored()).toMatchObject([{ id: free.id, name, ratio: 6, price: 77, code: '6958200000013' }])
})

test('a colleague’s changes also stay if they are made while the app is asking this user whether to repeat a save', async () => {
  const page = await open(PackageEdit)
  const free = (await records({ keyword: '收纳箱' })).filter(({ unit }) => unit === '个').at(-1)!
  await Promise.all([page.bindGoods(), answerDialog(SelectGoods, free)])
  await type(page, 'ratio', '6')
  await desk.sendCommand('on', { path: 'saveBigGoods', refuse: true })
  await Promise.all([page.saveGoods(), answerDialog(AlertBigMsg, true)])
  const saving = page.saveGoods()
  await answerDialog(AlertBigMsg, true)
  const question = await waitForDialog(QuestionDialog)
  const goods = new GoodsEdit(openScreen(`${folder}/add`, { id: free.id! }))
  await goods.getData()
  goods.setFields({ price: 77 })
  await goods.saveGoods()
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  question.close(true)
  await saving.finally(() => later.mockRestore())
  expect(await stored()).toMatchObject([{ id: free.id, ratio: 6, price: 77 }])
})

test('a new grade, such as second-class apples, starts with the base product’s prices, and a stored one keeps its own', async () => {
  const smallId = await weighed()
  const page = await open(GradeEdit, smallId)
  expect(page.form).toMatchObject({ ratio: 1, goodsType: 'WEIGH', unit: 'kg', price: page.baseProduct.price })
  expect([page.form.wxPrice, page.form.purchasePrice, isEditable(page, 'goodsType')]).toEqual([
    undefined,
    undefined,
    true,
  ])
  // The form has filled in the base product's prices. They are checked when the user first leaves their fields.
  expect([page.prefilledFields.has('price'), page.prefilledFields.has('wxPrice')]).toEqual([true, false])
  page.setFields({ name: '二级果', no: '20001', price: '4.5' })

  // If the task fails, the typed values stay. If the user closes the task's dialog, the task continues.
  await desk.sendCommand('task', { on: 'save', polls: 0, code: -1, msg: '分级失败' })
  expect(await saveAndGetMessage(page)).toBe('分级失败')
  expect([page.form.price, page.readonly]).toEqual(['4.5', false])
  for (const _ of [1, 2]) await desk.sendCommand('task', { on: 'save', polls: 0, code: 2, msg: '' })
  const saving = page.saveGoods()
  await answerDialog(AuditOrder)
  expect(page.readonly).toBe(true)
  await page.saveGoods()
  await waitForDialog(AuditOrder)
  await saving
  expect([(await sent()).length, page.hasUnsavedChanges]).toEqual([2, false])

  const [level] = await stored(grades, smallId)
  const again = await open(GradeEdit, smallId, level!.id)
  expect([again.form.name, again.form.price, again.prefilledFields.size]).toEqual(['二级果', 4.5, 0])
  again.setFields({ name: '次果', isBind: true })
  await desk.sendCommand('on', { path: 'getGoodsHasStockCount', reply: { status: 200 }, merge: true })
  const bound = again.saveGoods()
  expect((await answerDialog(AlertBigMsg, true)).bigCount).toBeGreaterThan(0)
  await bound
  expect(await stored(grades, smallId)).toMatchObject([{ name: '次果', price: 4.5 }])
  expect(await stored(packages, smallId)).toEqual([])
})

test('if the response to a save is lost, the next save sends the same prices of a grade', async () => {
  const reply = { status: 2000, content: [{ id: '31', name: '二级果', price: 4.5, vipPrice: 0, ratio: 1 }] }
  await desk.sendCommand('on', { path: 'getGoodsPacks', times: 9, reply })
  await desk.sendCommand('on', { path: 'saveBigGoods', times: 2, drop: true })
  const page = await open(GradeEdit, await weighed(), '31')
  page.setFields({ name: '三级果', price: '4' })
  await page.saveGoods()
  await page.saveGoods()
  expect((await sent()).map(({ price, vipPrice, wxPrice }) => [price, vipPrice, wxPrice])).toEqual([
    ['4', '4', '4'],
    ['4', '4', '4'],
  ])

  // without a task id in the response, the grade is already saved
  await desk.sendCommand('on', { path: 'saveBigGoods', reply: { status: 2000 } })
  expect([await saveAndGetMessage(page), page.hasUnsavedChanges]).toEqual(['保存成功', false])
})

test('the draft of a deleted package can still be read', async () => {
  const page = new PackageEdit(openScreen(`${folder}/bigGoods/bigGoods`, { smallId: BISCUIT, id: '9999' }), packages)
  await page.getData()
  expect([page.loading, page.isLoadRejected, overlay.toast]).toEqual(['failed', true, '未查询到商品'])
  page.showReadOnlyDraft({ ratio: '5' }, { codeList: ['4006381333931'] })
  expect([page.form.ratio, row(page, 'code1').getValue?.(page as never), page.readonly]).toEqual([
    '5',
    '4006381333931',
    true,
  ])
})

async function openList(kind = packages, id = BISCUIT) {
  const page = new PackList(openScreen(`${folder}/bigGoods/index`, { id }), kind)
  await vi.waitUntil(() => page.list.status === 'nomore' && page.goods)
  return page
}
const buttons = (page: PackList) => page.getRowButtons(page.list.rows[0]!).map(({ text }) => text)

test('the list can make a package the default, and explains why a package that documents use can’t be unbound or deleted', async () => {
  const page = await openList()
  expect([page.goods?.no, buttons(page)]).toEqual(['100001', ['编辑', '解绑', '设为默认', '删除']])
  const acting = page.setDef(page.list.rows[0]!)
  await answerQuestion(true)
  await acting
  expect(buttons(page)).toEqual(['编辑', '解绑', '删除'])

  const [box] = await find('100002')
  const document = { voucher: { warehouseId: '1111' }, details: [{ goodsItemId: box!.goodsItemId, count: 1 }] }
  await desk.sendCommand('document', { voucherType: 'SL_STORE_IN', ...document })
  for (const act of [() => page.unbundling(page.list.rows[0]!), () => page.handleDelete(page.list.rows[0]!)]) {
    const acting = act()
    await answerQuestion(true)
    await acting
    expect(overlay.toast).toContain('使用，不能')
  }
  expect(page.list.rows).toMatchObject([{ id: BOX }])
  expect((await desk.getRequests('unBindPackGoods')).map(({ body }) => body)).toEqual([{ goodsId: BOX }])
  expect((await desk.getRequests('setDefPack')).map(({ body }) => body)).toEqual([{ id: BOX }])
})

test('a product can have five packages, users without permission see no buttons, and hidden prices stay hidden', async () => {
  const page = await openList()
  page.list.rows = Array(5).fill(page.list.rows[0])
  page.addInventory()
  expect(overlay.toast).toBe('大包装商品最多5个')

  storage.setJson('permissions', ['lsGoods:price'])
  storage.setJson('info', { excludePrices: ['PURCHASE_PRICE', 'WHOLESALE_PRICE'] })
  expect([page.canCreate, buttons(page)]).toEqual([false, []])
  const shownAs = Object.fromEntries(page.kind.rows.map(({ label, text }) => [label, text?.(page.list.rows[0]!, null)]))
  expect(shownAs).toMatchObject({ 进货价: '--', 批发价2: '--', 零售价: '132.00', 配送价1: expect.stringMatching(/\d/) })
})
