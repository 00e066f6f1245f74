import { beforeEach, expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import AskReason from '@/forms/AskReason.vue'
import type { FormRow } from '@/forms/form-row'
import { type Screen, screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { pictures } from '@/platform/pictures'
import { scanner } from '@/platform/scanner'
import { storage } from '@/platform/storage'
import type { RecordEdit } from '@/records/record-edit'
import { SelectCustomer, SelectSupplier } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { ApplicationEdit } from './application-edit'
import { ApplicationGoods } from './application-goods'
import { type GoodsApplication, getValuesRequestedByStore } from './applications'
import kind from './index'
import { SupplierEdit } from './supplier-edit'
import SupplierAdd from './supplierAdd.vue'
import type { ChosenSupplier } from './suppliers'

const desk = useStandInServer()
const { stored } = useMemoryTexts()
const folder = '/pages/goodsManagement/newGoodApplication'

beforeEach(() => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp: () => {} })
})

const rows = (page: RecordEdit<object>) =>
  page.tabs.flatMap(({ sections = [] }) => sections.flatMap(({ rows }) => rows)) as FormRow<RecordEdit<object>>[]
const row = (page: RecordEdit<object>, field: string) => rows(page).find(row => row.field === field)!
const pick = (page: RecordEdit<object>, field: string, component: object, chosen: unknown) =>
  Promise.all([page.selectDkRow(row(page, field)), answerDialog(component, chosen)])
const told = async (page: RecordEdit<object>) => {
  overlay.toast = ''
  await page.saveGoods()
  return overlay.toast
}

async function list() {
  const page = new DocumentListMixin(openScreen(`${folder}/index`), kind)
  await vi.waitFor(() => expect(page.list.rows.length).toBeGreaterThan(0))
  const find = (name: string) => page.list.rows.find(row => row.name === name) as DocumentRow
  const press = (text: string, name: string) => {
    const button = page.getRowButtons(find(name)).find(button => button.text === text)
    if (!button) throw new Error(`${name} has no ${text}`)
    return button.run(page, find(name)) as Promise<void>
  }
  return { page, find, press }
}

async function form(id = ''): Promise<ApplicationEdit> {
  const page = new ApplicationEdit(openScreen(`${folder}/add`, { id }))
  await page.getData()
  return page
}

/** Waits for the product form that opens after a tap on 处理 (handle), and loads it. */
async function goodsForm(): Promise<ApplicationGoods> {
  await vi.waitFor(() => expect(screens.at(-1)?.path).toBe(`${folder}/goodsAdd`))
  const page = new ApplicationGoods(screens.at(-1) as Screen)
  await page.getData()
  return page
}

/** Waits for the dialog for a new supplier, and returns its form. */
async function supplierForm(): Promise<SupplierEdit> {
  const dialog = await waitForDialog(SupplierAdd)
  const page = new SupplierEdit(dialog.props.application as GoodsApplication, (supplier?: ChosenSupplier) =>
    dialog.close(supplier),
  )
  await page.getData()
  return page
}

test('a store requests a new product, and corrects its product application after a rejection', async () => {
  const page = await form()
  vi.spyOn(scanner, 'scan').mockResolvedValue('6958200000013')
  await page.scanGoods()
  expect([page.form.code, page.hasUnsavedChanges]).toEqual(['6958200000013', true])
  page.setFields({ name: '海盐桃酥', goodsSpec: '300g', unit: '盒', code: '6958200000015', price: '6.5' })
  const saving = page.saveGoods()
  expect(await answerQuestion(true)).toBe('条码6958200000015校验失败,是否继续保存')
  await saving
  expect(overlay.toast).toBe('请选择供应商')
  page.setFields({ code: '6958200000013' })
  const [, { isOptionDisabled }] = await pick(page, 'goodTypeName', SelectCustomer, { key: 'NORMAL', text: '普通商品' })
  expect(
    ['NORMAL', 'WEIGH', 'SPLIT', 'CODE'].filter(key => (isOptionDisabled as (option: object) => boolean)({ key })),
  ).toEqual(['SPLIT', 'CODE'])
  await pick(page, 'supplierName', SelectSupplier, {
    id: '2002',
    name: '粮油',
    type: { key: 'NORMAL', text: '购销商' },
  })
  expect(page.form).toMatchObject({ supplierId: '2002', supplierTypeText: '购销商' })
  // The head office decides about the supplier, so it doesn't matter for the product types.
  const { isOptionDisabled: isStillDisabled } = (await pick(page, 'goodTypeName', SelectCustomer, undefined))[1]
  expect((isStillDisabled as (option: object) => boolean)({ key: 'SPLIT' })).toBe(true)
  await pick(page, 'supplierName', SelectSupplier, { id: '2003', name: '日化', type: 'CONSIGNMENT' })
  expect(page.form).toMatchObject({ supplierId: '2003', supplierType: 'CONSIGNMENT', supplierTypeText: '成本代销商' })
  // A typed name means a new supplier, so the supplier that was chosen before is removed.
  page.enterValue(row(page, 'addSupplierType'), 1)
  const typed = rows(page).find(({ label }) => label === '供应商名称')!
  page.enterValue(typed, '海盐桃酥厂')
  expect([page.form.supplierId, row(page, 'supplierName').getValue?.(page)]).toEqual(['', ''])
  await Promise.all([page.saveGoods(), page.saveGoods()])
  expect((await desk.getRequests('applyGoods/create')).filter(({ method }) => method === 'POST')).toHaveLength(2)

  const { find, press } = await list()
  const rejecting = press('驳回', '海盐桃酥')
  const { submitReason } = (await waitForDialog(AskReason)).props as {
    submitReason: (reason: string) => Promise<boolean>
  }
  const [refused] = await Promise.all([submitReason('太甜'), answerQuestion(false)])
  // It is unknown whether the server has rejected the product application, so the message only says that the request failed.
  await desk.sendCommand('on', { path: 'applyGoods/reject', httpStatus: 502, body: '<html>502</html>' })
  const [lost] = await Promise.all([submitReason('太甜'), answerQuestion(true)])
  expect(overlay.toast).toBe('请求失败')
  const [done] = await Promise.all([submitReason('太甜'), answerQuestion(true)])
  expect([refused, lost, done, overlay.toast]).toEqual([false, false, true, '驳回成功'])
  ;(await waitForDialog(AskReason)).close(true)
  await rejecting
  expect(find('海盐桃酥')).toMatchObject({ rejectReason: '太甜' })

  // If only the response is lost, the list shows that the application was rejected, so the dialog can close.
  void press('驳回', '海苔肉松卷')
  const other = (await waitForDialog(AskReason)).props as { submitReason: typeof submitReason }
  await desk.sendCommand('on', { path: 'applyGoods/reject', drop: true })
  expect(await Promise.all([other.submitReason('太咸'), answerQuestion(true)])).toEqual([true, expect.anything()])

  const again = await form(find('海盐桃酥').id)
  expect(again.form).toMatchObject({ goodsType: 'NORMAL', goodTypeName: '普通商品', addSupplierType: 1, price: '6.5' })
  again.setFields({ purchasePrice: '4' })
  expect(await told(again)).toBe('保存成功')
})

test('a product is created from a product application, in a form with its own rules for prices and numbers', async () => {
  const address = 'goods/applyGoods/6001/update'
  const { content } = await $http.get<{ formData: GoodsApplication }>(address)
  const name = '100%海苔+肉松?'
  const asked = { ...content?.formData, addSupplierType: '0', name, goodsType: 'NORMAL', supplierType: 'NORMAL' }
  await $http.putJSON(address, asked)
  const { press, find } = await list()
  await press('处理', name)
  const page = await goodsForm()
  expect(page.form).toMatchObject({
    name,
    goodTypeName: '普通商品',
    sellWay: 'NORMAL',
    supplierId: '2001',
  })
  expect([page.codeList, page.selGroup, page.canSearchCloudCatalogue, page.tabs.length]).toEqual([
    ['6958100000007'],
    [],
    false,
    5,
  ])
  expect(row(page, 'price').isEnabled?.(page)).toBe(true)

  // Prices that nobody has entered are derived from the purchase price, even if the markup is 0.
  page.settings = { ...page.settings, goodsPriceAddRate: 0, vipPriceAddRate: 0, wholesalePriceAddRate: 0 }
  const prices = () =>
    (['price', 'vipPrice3', 'wholesalePrice2', 'wxPrice'] as const).map(field => page.getShownPrice(field))
  for (const purchasePrice of ['9', '8']) page.setFields({ purchasePrice, price: '' })
  expect(prices()).toEqual([8, 8, 8, 8])
  page.setFields({ price: '12' })
  expect(prices()).toEqual(['12', 8, 8, '12'])
  // If the user clears a price, the field stays empty until they leave it.
  page.enterValue(row(page, 'vipPrice3') as never, '')
  expect(prices()[1]).toBe('')
  page.fieldBeingTyped = ''
  expect(prices()[1]).toBe(8)

  page.setFields({ no: '12345', unit: '盒' })
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'WEIGH', text: '称重商品' })
  expect([page.form.no, page.form.unit, page.productNumberFieldRules.maxLength]).toEqual([undefined, '盒', 5])
  page.setFields({ no: '123' })
  await pick(page, 'supplierName', SelectSupplier, { id: '2001', name: '食品', type: { key: 'NORMAL' } })
  expect(page.form.no).toBe('123')
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'NORMAL', text: '普通商品' })

  expect(await told(page)).toBe('保存成功')
  const [made] = (await desk.getRequests('goods/create')).filter(({ method }) => method === 'POST')
  expect(made?.body).toMatchObject({ applyGoodsId: find(name).id, groupList: [], code: '["6958100000007"]' })
  const { page: after } = await list()
  expect(after.list.rows.find(row => row.name === name)?.checkState).toMatchObject({ key: 'SUCCESS' })
})

test('prices that the user leaves empty are filled in, so that nothing is sold for 0 by mistake', async () => {
  await (await list()).press('处理', '海苔肉松卷')
  const page = await goodsForm()
  page.enterValue(row(page, 'vipPrice3') as never, '0')
  expect(row(page, 'deliveryPrice1').getValue?.(page)).toBe(4.2)
  // A price of 0 in the product application means that the store has requested none.
  const { path, query } = screens.at(-1)!
  const obj = JSON.stringify({ ...JSON.parse(query.obj!), price: '0.00' })
  const unpriced = new ApplicationGoods(openScreen(path, { obj }))
  await unpriced.getData()
  expect(unpriced.getShownPrice('price')).toBe(5.4)
  const reply = { status: 5000, message: '系统繁忙' }
  await desk.sendCommand('on', { method: 'POST', path: 'goods/goods/create', times: 2, reply })
  page.setBarcode(0, '')
  await page.saveGoods()
  page.settings = { ...page.settings, goodsValidPrice: false }
  page.setFields({ price: '' })
  await page.saveGoods()
  // Joint-venture suppliers sell their products in the store themselves, so nobody delivers these, and they have no delivery price.
  page.setFields({ price: 6.5, ...page.goodsTypeChange({ sellWay: 'JOINT_VENTURE' }) })
  await page.saveGoods()
  const made = (await desk.getRequests('goods/goods/create')).filter(({ method }) => method === 'POST')
  // without a barcode, the app sends none, not an empty list
  expect(made[0]?.body.code).toBeUndefined()
  const prices = ['price', 'wxPrice', 'vipPrice', 'vipPrice3', 'wholesalePrice1', 'deliveryPrice1']
  expect(made.map(({ body }) => prices.map(field => body[field]))).toEqual([
    [6.5, 6.5, 5.12, '0', 4.6, 4.2],
    [5.4, 5.4, 5.12, '0', 4.6, 4.2],
    [6.5, 6.5, 6.5, '0', 6.5, undefined],
  ])
})

test('choosing a wrong product type and then the right one again leaves all fields unchanged', async () => {
  const address = 'goods/applyGoods/6001/update'
  const { content } = await $http.get<{ formData: GoodsApplication }>(address)
  await $http.putJSON(address, { ...content!.formData, goodsType: 'NUMBER', supplierType: 'NORMAL' })
  await (await list()).press('处理', content!.formData.name!)
  const page = await goodsForm()
  page.enterValue(row(page, 'hasManageStock') as never, false)
  page.enterValue(row(page, 'no') as never, '12345')
  const before = { ...page.form }
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'WEIGH', text: '称重商品' })
  expect(page.form.no).toBeUndefined()
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'NUMBER', text: before.goodTypeName })
  expect(page.form).toEqual(before)
})

const taken = { path: 'validGoodsCode', reply: { status: 2000, content: true } }
const recycled = { path: 'getRestoreGoodsByNo', reply: { status: 2000, content: { id: '1' } } }
test.each([
  { what: 'of another product', code: '6901100000003', order: taken, toast: '此条码已绑定对应商品', left: '' },
  { what: 'with eight digits', code: '12345670', toast: '请输入13位正确条码', left: '12345670' },
  { what: 'with a wrong check digit, corrected', code: '6901234567891', answers: [true], left: '6901234567892' },
  { what: 'with a wrong check digit, kept', code: '6901234567891', answers: [false], left: '6901234567891' },
  { what: 'of a product in the recycle bin', code: '6901234567892', order: recycled, answers: [true], left: '' },
])('a barcode $what leaves $left in the field', async ({ code, order, answers = [], toast = '', left }) => {
  await (await list()).press('处理', '海苔肉松卷')
  const page = await goodsForm()
  if (order) await desk.sendCommand('on', order)
  page.codeList = ['', code]
  overlay.toast = ''
  await Promise.all([page.codeValiData(1), ...answers.map(answerQuestion)])
  expect([overlay.toast, page.codeList]).toEqual([toast, ['', left]])
})

test('a late response about a barcode doesn’t remove the barcode that the user has typed since', async () => {
  await (await list()).press('处理', '海苔肉松卷')
  const page = await goodsForm()
  await desk.sendCommand('on', { ...taken, delay: 50 })
  page.setBarcode(0, '6901100000003')
  const checking = page.codeValiData(0)
  page.setBarcode(0, '6901234567892')
  await checking
  expect(page.codeList).toEqual(['6901234567892'])
})

test('if the settings allow any barcode, an invalid one stays', async () => {
  await (await list()).press('处理', '海苔肉松卷')
  const page = await goodsForm()
  page.settings = { ...page.settings, goodsCodeValid: false }
  overlay.toast = ''
  page.setBarcode(0, '690')
  await page.codeValiData(0)
  expect([overlay.toast, page.codeList]).toEqual(['', ['690']])
})

test('a save waits until the last typed barcode has been checked', async () => {
  await (await list()).press('处理', '海苔肉松卷')
  const page = await goodsForm()
  await desk.sendCommand('on', { path: 'validGoodsCode', reply: { status: 2000, content: true } })
  await desk.sendCommand('on', { path: 'applyGoods/6001/update', delay: 200 })
  page.setBarcode(0, '6901100000003')
  const [, message] = await Promise.all([page.codeValiData(0), told(page)])
  expect([message, page.codeList]).toEqual(['此条码已绑定对应商品', ['']])
  expect((await desk.getRequests('goods/create')).filter(({ method }) => method === 'POST')).toEqual([])
})

test('a continued draft shows the current values of its product application', async () => {
  const address = 'goods/applyGoods/6001/update'
  const { content } = await $http.get<{ formData: GoodsApplication }>(address)
  const { press } = await list()
  await press('处理', content!.formData.name!)
  await goodsForm()
  await $http.putJSON(address, { ...content!.formData, goodsType: 'NORMAL', supplierType: 'NORMAL', price: 99 })
  const { path, query } = screens.at(-1)!
  const again = new ApplicationGoods(openScreen(path, { ...query, draft: 'kept' }))
  await again.getData()
  expect(again.form).toMatchObject({ applyGoodsId: '6001', price: 99 })
})

test('if the product application has changed since the form was opened, the user is asked before a save', async () => {
  await (await list()).press('处理', '海苔肉松卷')
  await goodsForm()
  const { path, query } = screens.at(-1)!
  const address = 'goods/applyGoods/6001/update'
  const { content } = await $http.get<{ formData: GoodsApplication }>(address)
  const asked = { ...content!.formData, goodsType: 'NORMAL', supplierType: 'NORMAL', code: '6958200000013' }
  await $http.putJSON(address, asked)
  for (const sure of [false, true]) {
    const page = new ApplicationGoods(openScreen(path, query))
    await page.getData()
    const [, question] = await Promise.all([page.saveGoods(), answerQuestion(sure)])
    expect(question).toBe('内容在上次保存后有变动，是否以未保存的内容继续?')
    const made = (await desk.getRequests('goods/create')).filter(({ method }) => method === 'POST')
    expect(made.length).toBe(sure ? 1 : 0)
  }
})

test('the user is also told if a colleague has changed only one of the requested values', () => {
  const values = {
    ...{ code: '690', name: '桃酥', categoryId: '11', goodsSpec: '200g', unit: '袋', qualityPeriod: 180 },
    ...{ purchasePrice: 4, price: 6.5, supplierName: '山里红', pointVal: 3 },
    ...{ goodsType: 'NORMAL', supplierType: 'LEASE' },
  }
  const requested = getValuesRequestedByStore(values)
  for (const field of Object.keys(values)) {
    expect(getValuesRequestedByStore({ ...values, [field]: '9' }), field).not.toEqual(requested)
  }
})

test('a field that only the list contains does not count as a change of the product application', async () => {
  const path = 'goods/applyGoods/6001/update'
  const { content } = await $http.get<{ formData: GoodsApplication }>(path)
  const { supplierName: _, ...formData } = content!.formData
  await desk.sendCommand('on', { path, reply: { status: 2000, content: { formData } }, times: 2 })
  await (await list()).press('处理', '海苔肉松卷')
  expect(await told(await goodsForm())).toBe('保存成功')
})

test('users who may not open a product application can create its product from the row of the list; a new application needs no defaults', async () => {
  const refusal = { status: 4030, message: '您没有权限查看新品申请' }
  await desk.sendCommand('on', { path: 'applyGoods/6001/update', reply: refusal, times: 3 })
  storage.setJson('permissions', ['newGoodApplication:deal'])
  await (await list()).press('处理', '海苔肉松卷')
  const page = await goodsForm()
  expect(page.form).toMatchObject({ applyGoodsId: '6001', name: '海苔肉松卷', goodTypeName: '普通商品' })
  await desk.sendCommand('on', { method: 'POST', path: 'goods/goods/create', refuse: true })
  await page.saveGoods()
  // The app can't load the product application to check whether that save succeeded, so it asks the user.
  const [, question] = await Promise.all([page.saveGoods(), answerQuestion(true)])
  expect(question).toBe('上次未收到保存结果，可能已保存成功。是否再次保存?')
  expect(overlay.toast).toBe('保存成功')

  await desk.sendCommand('on', {
    path: 'applyGoods/create',
    reply: { status: 2000, content: { optionData: {}, formData: null } },
  })
  expect((await form()).loading).toBe('done')
})

test('a setting decides whether invalid barcodes prevent a save or only need a confirmation', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { barcodeRuleValidationFailed: 'true' } })
  await (await list()).press('处理', '海苔肉松卷')
  const page = await goodsForm()
  page.codeList = ['', '6901234567892', '12345670']
  expect([await told(page), page.fieldToHighlight]).toEqual(['条码12345670校验失败', 'code3'])
  page.codeList = ['', '6901234567891']
  expect([await told(page), page.fieldToHighlight]).toEqual(['条码校验失败', 'code2'])
  page.settings = { ...page.settings, barcodeRuleValidationFailed: false }
  page.codeList = ['16901234567899']
  const [, question] = await Promise.all([page.saveGoods(), answerQuestion(true)])
  expect([question, overlay.toast]).toEqual(['条码1校验失败,是否确认保存', '保存成功'])
})

test('a new supplier is created only once, even if the product is not saved', async () => {
  const { press } = await list()
  const supplierPosts = async () =>
    (await desk.getRequests('suppliers/create')).filter(({ method }) => method === 'POST').length
  await desk.sendCommand('settings', { voucherType: 'suppliers', settings: { autoSupplierNo: 'false' } })
  const refusal = { status: 4030, message: '没有供应商的查看权限' }
  await desk.sendCommand('on', { path: 'querySupplierList', reply: refusal })
  await press('处理', '冻干草莓')
  expect(overlay.toast).toBe(refusal.message)
  const handling = press('处理', '冻干草莓')
  const first = await supplierForm()
  expect(first.form).toMatchObject({
    name: '新农冻干草莓厂',
    type: 'NORMAL',
    typeText: '购销商',
    linker: '赵敏',
    spell: '',
    stateText: '正常',
  })
  expect([row(first, 'no').type, await told(first)]).toEqual(['ipt', '请选择区域'])
  const share = { key: 'CONSIGNMENT_POINT', text: '代销扣点' }
  expect(first.changeType(share)).toMatchObject({ balanceMode: 'WEEK' })
  first.setFields({ balanceMode: 'MONTH' })
  expect(first.changeType(share)).toEqual({ type: share.key, typeText: share.text })
  first.setFields({ balanceMode: 'CASH' })
  first.setFields({ areaId: '601', ...first.changeType({ key: 'JOINT_VENTURE', text: '联营商' }) })
  const rows = first.tabs.flatMap(({ sections = [] }) => sections.flatMap(({ rows }) => rows))
  const fields = rows.filter(({ isShown }) => isShown?.(first) ?? true).map(({ field }) => field)
  expect(fields.filter((field, at) => fields.indexOf(field) !== at)).toEqual([])
  expect(first.form).toMatchObject({ balanceMode: 'WEEK', settlePeriod: 7 })
  expect(first.changeBalanceMode({ key: 'CASH', text: '现结' })).toMatchObject({ settlePeriod: '0' })
  expect(first.changeBalanceMode({ key: 'DATE', text: '指定日期' })).toMatchObject({ settlePeriod: '1' })
  // The user changes the supplier's name, and the response to the save is lost.
  first.setFields({ name: '草莓合作社' })
  await desk.sendCommand('on', { method: 'POST', path: 'suppliers/create', drop: true })
  await first.saveGoods()
  await first.saveGoods()
  await handling
  const page = await goodsForm()
  expect(page.form).toMatchObject({
    supplierName: '草莓合作社',
    sellWay: 'JOINT_VENTURE',
    hasManageStock: false,
    purchasePrice: 0,
  })
  await page.goBack()

  await press('处理', '冻干草莓')
  const again = await goodsForm()
  expect([again.form.supplierId, await supplierPosts()]).toEqual([page.form.supplierId, 1])
  expect([...stored.keys()].filter(key => key.startsWith('applicationSuppliers'))).toEqual([
    // Another user of the phone doesn't get this supplier.
    'applicationSuppliers/111/u-800001-lin/6002',
  ])
  // After a change to an ordinary supplier, the product is kept in stock again, and has the purchase price from the product application.
  await pick(again, 'supplierName', SelectSupplier, { id: '2001', name: '购销', type: { key: 'NORMAL' } })
  expect(again.form).toMatchObject({ hasManageStock: true, purchasePrice: 5 })
  // Once the product exists, the phone forgets the supplier.
  expect(await told(again)).toBe('保存成功')
  expect([...stored.keys()].filter(key => key.startsWith('applicationSuppliers'))).toEqual([])

  // If the supplier was created on another phone, the app can only recognise it by its name.
  const sameName = { name: '新农低糖酸奶块厂', areaId: '601', type: 'LEASE', balanceMode: 'WEEK' }
  await $http.post('base/suppliers/create', sameName)
  const [, question] = await Promise.all([press('处理', '低糖酸奶块'), answerQuestion(true)])
  expect(question).toBe('供应商“新农低糖酸奶块厂”已存在，是否使用该供应商?')
  expect((await goodsForm()).form).toMatchObject({ supplierName: '新农低糖酸奶块厂', sellWay: 'LEASE' })
})

test('values that the user has entered for a supplier are still there after the app was closed, until the user discards them', async () => {
  // A supplier whose name only starts with the requested name isn't the requested one.
  const plant = { name: '新农冻干草莓厂二部', areaId: '601', type: 'LEASE', balanceMode: 'WEEK' }
  await $http.post('base/suppliers/create', plant)
  const { press } = await list()
  const again = async () => {
    const handling = press('处理', '冻干草莓')
    const page = await supplierForm()
    return { page, handling, shown: [page.form.bankNo, page.form.areaName, page.hasUnsavedChanges] }
  }
  // A supplier whose business is frozen can't supply the product either.
  const frozen = { id: '9', name: '新农冻干草莓厂', state: { key: 'DJ_BUSINESS' } }
  const reply = { status: 2000, content: { content: [frozen] } }
  await desk.sendCommand('on', { path: 'querySupplierList', reply })
  const { page, handling } = await again()
  page.enterValue(row(page, 'bankNo'), '6222020200112233445')
  page.setFields({ areaId: '601', areaName: '城北' })
  // Simulate that the app is closed, which asks no question.
  ;(await waitForDialog(SupplierAdd)).close()
  await handling
  // Without a supplier, the form for the product doesn't open.
  expect(screens.at(-1)?.path).toBe(`${folder}/index`)
  const kept = await again()
  expect(kept.shown).toEqual(['6222020200112233445', '城北', true])
  await Promise.all([kept.page.goBack(), answerQuestion(true), kept.handling])
  expect((await again()).shown).toEqual([undefined, undefined, false])
})

test('a supplier that was created for a product application is not used if the application now contains another supplier name', async () => {
  const { press, find } = await list()
  const handling = press('处理', '冻干草莓')
  const made = await supplierForm()
  made.setFields({ areaId: '601', name: '草莓合作社' })
  await made.saveGoods()
  await handling
  await goodsForm()
  const { path, query } = screens.at(-1)!
  const resumed = async (obj = query.obj!) => {
    const page = new ApplicationGoods(openScreen(path, { obj, draft: 'kept' }))
    await page.getData()
    return page.form.supplierName
  }
  expect(await resumed()).toBe('草莓合作社')
  // Drafts of earlier app versions don't contain the requested name.
  expect(await resumed(JSON.stringify({ ...JSON.parse(query.obj!), askedSupplier: undefined }))).toBe('草莓合作社')

  const address = `goods/applyGoods/${find('冻干草莓').id}/update`
  const { content } = await $http.get<{ formData: GoodsApplication }>(address)
  const asked = { ...content?.formData, supplierName: '山里红果园', goodsType: 'NORMAL', supplierType: 'LEASE' }
  await $http.putJSON(address, asked)
  expect(await resumed()).toBe('')
  void press('处理', '冻干草莓')
  expect((await supplierForm()).form).toMatchObject({ name: '山里红果园', type: 'LEASE', typeText: '租赁' })
})

test('renaming a supplier after a save without a response does not create a second one', async () => {
  const handling = (await list()).press('处理', '冻干草莓')
  const page = await supplierForm()
  page.setFields({ areaId: '601' })
  await desk.sendCommand('on', { method: 'POST', path: 'suppliers/create', drop: true })
  await page.saveGoods()
  page.setFields({ name: '草莓合作社' })
  const asked = answerQuestion(true)
  await page.saveGoods()
  expect(await asked).toBe('供应商“新农冻干草莓厂”已存在，是否使用该供应商?')
  await handling
  expect((await goodsForm()).form.supplierName).toBe('新农冻干草莓厂')
})

test('if a colleague has approved or rejected a product application, neither a supplier nor a product is created', async () => {
  const { page, press, find } = await list()
  const reject = (name: string) => $http.get('goods/applyGoods/reject', { ids: find(name).id, rejectReason: '有了' })
  const handling = press('处理', '冻干草莓')
  const supplier = await supplierForm()
  supplier.setFields({ areaId: '601' })
  await desk.sendCommand('on', { path: 'applyGoods', reply: { status: 5000, message: '系统繁忙' } })
  expect(await told(supplier)).toBe('系统繁忙')
  await reject('冻干草莓')
  expect(await told(supplier)).toBe('该新品已驳回')
  expect((await desk.getRequests('suppliers/create')).filter(({ method }) => method === 'POST')).toEqual([])
  supplier.goBack()
  await answerQuestion(true)
  await handling

  await press('处理', '海苔肉松卷')
  const goods = await goodsForm()
  goods.setFields({ itemNo: 'A1' })
  await desk.sendCommand('on', { method: 'POST', path: 'goods/goods/create', drop: true })
  await goods.saveGoods()
  // The save whose response was lost has succeeded.
  expect([await told(goods), goods.hasUnsavedChanges]).toEqual(['该新品已通过', false])
  expect((await desk.getRequests('goods/goods/create')).filter(({ method }) => method === 'POST')).toHaveLength(1)

  // After a rejection, the draft stays, because the store may correct its application.
  await press('处理', '气泡柠檬水')
  const rejected = await goodsForm()
  rejected.setFields({ itemNo: 'A1' })
  await reject('气泡柠檬水')
  expect([await told(rejected), rejected.hasUnsavedChanges]).toEqual(['该新品已驳回', true])
  await press('处理', '气泡柠檬水')
  expect([overlay.toast, page.getStateBadges(find('气泡柠檬水'))[0]?.text]).toEqual(['该新品已驳回', '已驳回'])

  await $http.delete(`goods/applyGoods/${find('低糖酸奶块').id}`)
  await press('处理', '低糖酸奶块')
  expect([overlay.toast, find('低糖酸奶块')]).toEqual(['新品申请不存在或已被删除', undefined])
})

test('the user is asked before a save overwrites a new rejection, but not because of their own earlier save', async () => {
  const { find } = await list()
  const { id } = find('海苔肉松卷')
  const page = await form(id)
  page.setFields({ goodsSpec: '300g' })
  const reject = (rejectReason: string) => $http.get('goods/applyGoods/reject', { ids: id, rejectReason })
  await reject('太贵')
  const question = '内容在上次保存后有变动，是否以未保存的内容继续?'
  expect(await Promise.all([answerQuestion(false), page.saveGoods()])).toEqual([question, undefined])

  const lost = async () => {
    const again = await form(id)
    again.setFields({ price: '5' })
    await desk.sendCommand('on', { method: 'PUT', path: `applyGoods/${id}/update`, drop: true })
    await again.saveGoods()
    return again
  }
  const again = await lost()
  await again.saveGoods()
  expect(overlay.toast).toBe('保存成功')
  await reject('还是太贵')
  const last = await lost()
  await reject('太贵了')
  expect(await Promise.all([answerQuestion(false), last.saveGoods()])).toEqual([question, undefined])
})

test('only pictures of up to 500 KB are uploaded', async () => {
  const page = await form()
  const choose = async (type: string, size: number) => {
    vi.spyOn(pictures, 'takeOrChoosePicture').mockResolvedValue(new File([new Uint8Array(size)], '图.png', { type }))
    await page.chooseImg()
    return [overlay.toast, Boolean(page.form.img)]
  }
  expect(await choose('image/png', 2_000_000)).toEqual(['上传图片大小不能大于500KB', false])
  expect(await choose('text/plain', 10)).toEqual(['选择图片失败', false])
  expect(await choose('image/png', 512_000)).toEqual(['上传成功!', true])
  // Some phones don't tell the type of a picture.
  page.deleteImg()
  expect(await choose('', 10)).toEqual(['上传成功!', true])
  expect(page.pictureUrl).toContain('uploadAliyun/showImage?filePath=')
})
