import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import type { GoodsLine } from '@/common/voucher'
import { overlay } from '@/platform/overlay'
import { scanner } from '@/platform/scanner'
import { parseJson, storage } from '@/platform/storage'
import { SelectBrand, SelectCategory, SelectCustomer, SelectSupplier } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { GoodsEdit, isProductTypeExcluded } from './goods-edit'
import type { GoodsRecord } from './goods-record'
import { DelSupplier, type OtherSupplier } from './other-suppliers'

const desk = useStandInServer()

async function open(id = ''): Promise<GoodsEdit> {
  const page = new GoodsEdit(openScreen('/pages/goodsManagement/lsGoods/add', { id }))
  await page.getData()
  return page
}
const rows = (page: GoodsEdit) => page.tabs.flatMap(({ sections = [] }) => sections.flatMap(({ rows }) => rows))
const row = (page: GoodsEdit, field: string) => rows(page).find(row => row.field === field)!
/** Types into a field and leaves it. */
async function type(page: GoodsEdit, field: string, text: string): Promise<void> {
  page.enterValue(row(page, field), text)
  await row(page, field).onLeave?.(page)
}
const pick = (page: GoodsEdit, field: string, component: object, chosen: unknown) =>
  Promise.all([page.selectDkRow(row(page, field)), answerDialog(component, chosen)])
const isEditable = (page: GoodsEdit, field: string) => row(page, field).isEnabled?.(page) ?? true
const saveAndGetMessage = async (page: GoodsEdit) => {
  overlay.toast = ''
  await page.saveGoods()
  return [overlay.toast, page.tabs[page.tabIndex]?.text]
}
const find = async (word: string) =>
  (await $http.get<{ content: GoodsLine[] }>('goods/goods/selectGoods', { word })).content!.content

test('a new product can be created with a scanner, and documents then find it', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { goodsInputTax: '9' } })
  const groupList = [
    { id: 1, name: '直营店' },
    { id: 2, name: '加盟店' },
  ]
  const reply = { content: { optionData: { groupList } } }
  await desk.sendCommand('on', { path: 'goods/goods/create', merge: true, reply })
  const page = await open()
  page.toggleStoreGroupSelection('1')
  await type(page, 'attachRemark.过敏原', '含麸质')
  vi.spyOn(scanner, 'scan').mockResolvedValue('6923450657715')
  await page.scanGoods(0)
  expect(page.prefilledFields).toContain('code1')
  page.tabIndex = 2
  expect(await saveAndGetMessage(page)).toEqual(['商品名称不能为空', '基本信息'])
  await type(page, 'name', '青柠气泡水')
  expect(page.form).toMatchObject({ pinyin: 'qingningqipaoshui', spell: 'qnqps' })
  await type(page, 'unit', '瓶')
  await pick(page, 'categoryName', SelectCategory, { id: '111111', name: '饼干' })
  await pick(page, 'brandName', SelectBrand, { id: '401', name: '云杉优选' })
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'NORMAL', text: '普通商品' })
  await type(page, 'purchasePrice', '4')
  expect(page.recordToSave).toMatchObject({
    price: 5.4,
    wxPrice: 5.4,
    vipPrice: 5.12,
    vipPrice3: 5.12,
    deliveryPrice2: 4.2,
  })
  await type(page, 'price', '3')
  await type(page, 'vipPrice', '2.9')
  expect(page.recordToSave).toMatchObject({ vipPrice2: '2.9', vipPrice3: '2.9' })

  page.setFields({ price: '0' })
  const saving = page.saveGoods()
  expect(await answerQuestion(true)).toBe('条码1校验失败,是否确认保存')
  await saving
  expect(overlay.toast).toBe('零售价不能小于进货价')
  page.setBarcode(0, '6923450657713')
  // An empty retail price is calculated from the purchase price, so it isn't too low.
  for (const price of ['', '5.5']) {
    await type(page, 'price', price)
    expect(await saveAndGetMessage(page)).toEqual(['请选择供应商', '基本信息'])
  }
  await pick(page, 'supplierName', SelectSupplier, { id: '2001', name: '云岭食品', type: { key: 'NORMAL' } })
  page.addCode()
  page.setBarcode(1, '6923450657713')
  expect(await saveAndGetMessage(page)).toEqual(['条码不能重复', '基本信息'])
  page.deleteCode(1)
  // Two taps create only one product.
  await Promise.all([page.saveGoods(), page.saveGoods()])
  expect(overlay.toast).toBe('保存成功')
  expect(await find('6923450657713')).toMatchObject([{ name: '青柠气泡水', purchasePrice: 4 }])
  const requests = (await desk.getRequests('goods/create')).filter(({ method }) => method === 'POST')
  expect(requests.at(-1)?.body).toMatchObject({
    ...{ code: '["6923450657713"]', spell: 'qnqps', categoryId: '111111', brandId: '401', goodsType: 'NORMAL' },
    ...{ supplierId: '2001', sellWay: 'NORMAL', price: '5.5', wxPrice: '5.5', inputTax: 9, outputTax: 13 },
    ...{ attachRemark: '[{"key":"储存条件","remark":""},{"key":"过敏原","remark":"含麸质"}]' },
    groupList: [{ id: 2, name: '加盟店' }],
  })

  const again = await open()
  await type(again, 'name', '另一种')
  again.setFields({ unit: '瓶', categoryId: '111111', supplierId: '2001' })
  again.setBarcode(0, '6923450657713')
  expect((await saveAndGetMessage(again))[0]).toContain('已被商品【青柠气泡水】使用')
  expect(again.form.name).toBe('另一种')
})

test('typing the first level of a price replaces what was entered in its other levels', async () => {
  const page = await open()
  await type(page, 'purchasePrice', '4')
  await type(page, 'vipPrice3', '4.8')
  expect(page.recordToSave).toMatchObject({ vipPrice: 5.12, vipPrice2: 5.12, vipPrice3: '4.8' })
  await type(page, 'vipPrice2', '4.9')
  await type(page, 'vipPrice', '5')
  expect(page.recordToSave).toMatchObject({ vipPrice2: '5', vipPrice3: '5' })
  // The retail price is 5.4, although nobody has entered it.
  await type(page, 'vipPrice2', '5.3')
  const [question] = await Promise.all([answerQuestion(true), type(page, 'vipPrice3', '5.5')])
  expect(question).toBe('检测到会员价3大于零售价,建议小于零售价！')
})

test('prices show the profit, unless the user may not see the purchase price', async () => {
  const page = await open()
  page.setFields({ purchasePrice: '4', price: '5', wxPrice: '8', sellWay: 'NORMAL' })
  const getSuffixes = () => ['price', 'wxPrice'].map(field => row(page, field).getSuffix?.(page))
  expect(getSuffixes()).toEqual(['(20.00%)', '(50.00%) 元'])
  page.settings = { ...page.settings, goodsShowRate: 'rate' }
  expect(getSuffixes()).toEqual(['[25.00%]', '[100.00%] 元'])
  // The supplier gets a share of the sales, so there is no purchase price.
  page.setFields({ sellWay: 'CONSIGNMENT_POINT' })
  expect(getSuffixes()).toEqual(['', '元'])
  page.setFields({ sellWay: 'CONSIGNMENT' })
  storage.setJson('info', { excludePrices: ['PURCHASE_PRICE'] })
  expect(getSuffixes()).toEqual(['', '元'])
})

test('a default of "0.00" for a new product means that there is no price, but a typed 0 is a price', async () => {
  const formData = { price: '0.00', vipPrice: '0.00', vipPrice2: '0.00', vipPrice3: '0', wxPrice: '0.00' }
  await desk.sendCommand('on', { path: 'goods/goods/create', merge: true, reply: { content: { formData } } })
  const page = await open()
  page.setFields({ vipPrice2: '0' })
  await type(page, 'price', '9.9')
  expect(page.recordToSave).toMatchObject({ vipPrice: '9.9', vipPrice2: '0', vipPrice3: '9.9', wxPrice: '9.9' })
})

test('changing one field of a stored product leaves all others as they were', async () => {
  const before = (await $http.get<{ formData: GoodsRecord }>('goods/goods/1001/update')).content!.formData
  const page = await open('1001')
  expect([isEditable(page, 'price'), isEditable(page, 'pointVal'), isEditable(page, 'hasManageStock')]).toEqual([
    false,
    false,
    false,
  ])
  await type(page, 'goodsSpec', '120g')
  await page.saveGoods()
  const after = (await $http.get<{ formData: GoodsRecord }>('goods/goods/1001/update')).content!.formData
  const plain = ({ attachRemark: _, ...record }: GoodsRecord) =>
    Object.fromEntries(Object.entries(record).filter(([, value]) => value))
  const { goodTypeName, sellWayText, stateText, groupList, ...rest } = plain(after)
  expect(rest).toEqual({ ...plain(before), goodsSpec: '120g' })
  expect(JSON.parse(String(after.attachRemark))).toEqual([
    { key: '储存条件', remark: '阴凉干燥处' },
    { key: '过敏原', remark: '' },
  ])

  // Store groups that no longer sell the product aren't selected when it is opened again, so the next save doesn't add them.
  const all = page.selGroup
  page.toggleStoreGroupSelection(all[0]!)
  await page.saveGoods()
  expect((await open('1001')).selGroup).toEqual(all.slice(1))
})

test('the locked barcode of a chain’s product isn’t validated', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { barcodeRuleValidationFailed: 'true' } })
  const reply = { content: { formData: { code: '100001', hasChain: 1 } } }
  await desk.sendCommand('on', { method: 'GET', path: '1001/update', merge: true, times: 2, reply })
  const page = await open('1001')
  page.addCode()
  page.setBarcode(1, '100002')
  expect([isEditable(page, 'code1'), (await saveAndGetMessage(page))[0]]).toEqual([false, '条码2校验失败'])
  page.deleteCode(1)
  expect((await saveAndGetMessage(page))[0]).toBe('保存成功')
})

test('fields that are empty in the cloud keep the typed value, but not the value of another cloud product', async () => {
  const page = await open()
  const look = async (code: string) => {
    page.searchCloundCode = code
    await page.cloudMethod()
    return [page.form.name, page.form.unit, page.form.price]
  }
  await type(page, 'price', '6')
  await type(page, 'unit', '包')
  await desk.sendCommand('on', { path: 'searchGoodsClouds', merge: true, reply: { content: { price: '0.00' } } })
  expect(await look('6923450657720')).toEqual(['海盐苏打饼', '包', '6'])
  expect(await look('6923450657713')).toEqual(['青柠气泡水', '瓶', 5.5])
  expect(page.recordToSave.wxPrice).toBe(5.5)
  expect(await look('6923450657720')).toEqual(['海盐苏打饼', '', ''])
  await desk.sendCommand('on', { path: 'searchGoodsClouds', reply: { status: 2000, content: {} } })
  expect([await look('404'), overlay.toast]).toEqual([['海盐苏打饼', '', ''], '未查询到该商品：404'])

  // Without a code, no request is sent. If the server rejects a request, its message is shown.
  const asked = (await desk.getRequests('searchGoodsClouds')).length
  await look(' ')
  expect(await desk.getRequests('searchGoodsClouds')).toHaveLength(asked)
  const reply = { status: 5000, message: '云库维护中' }
  for (const path of ['searchGoodsClouds', 'autoGenCode']) await desk.sendCommand('on', { path, reply })
  expect([await look('404'), overlay.toast]).toEqual([['海盐苏打饼', '', ''], '云库维护中'])
  overlay.toast = ''
  await page.reSetCode()
  expect(overlay.toast).toBe('云库维护中')
})

test('a saved product completes its entry in the cloud catalogue, unless it got another barcode', async () => {
  const [biscuit, drink, unknown] = ['6923450657720', '6923450657713', '6923450657737']
  for (const [searched, barcode] of [
    [biscuit, biscuit],
    [drink, drink],
    [biscuit, unknown],
  ] as const) {
    const begun = await open()
    begun.searchCloundCode = ` ${searched} `
    await begun.cloudMethod()
    expect(begun.form.spell).toBe(searched === drink ? 'qnqps' : 'hysdb')
    // The user continues the draft after the app was closed.
    const page = await open()
    Object.assign(page, parseJson(JSON.stringify(begun.valuesOutsideForm)), { form: begun.form })
    page.setFields({ unit: '包', goodsSpec: '99g', price: '7', img: 'a b.png' })
    page.setFields({ categoryId: '111111', supplierId: '2001' })
    page.setBarcode(0, barcode)
    expect((await saveAndGetMessage(page))[0]).toBe('保存成功')
  }
  const requests = await desk.getRequests('updateGoodsCloud')
  expect(requests.map(({ query }) => JSON.parse(query.goodsCloud))).toMatchInlineSnapshot(`
    [
      {
        "barcode": "6923450657720",
        "goodsName": "海盐苏打饼",
        "image": "a%20b.png",
        "minSalesUnit": "包",
        "price": "7",
        "spec": "99g",
      },
      {
        "barcode": "6923450657713",
        "brand": "海风",
        "goodsName": "青柠气泡水",
        "image": "a%20b.png",
        "minSalesUnit": "瓶",
        "price": 5.5,
        "spec": "480ml",
      },
    ]
  `)
})

test('a save right after a change of the name sends the pinyin of the new name', async () => {
  const page = await open('1001')
  page.enterValue(row(page, 'name'), '青柠苏打饼')
  await Promise.all([row(page, 'name').onLeave?.(page), page.saveGoods()])
  expect((await desk.getRequests('1001/update')).at(-1)?.body).toMatchObject({
    pinyin: 'qingningsudabing',
    spell: 'qnsdb',
  })
})

test('the product type and the supplier type determine which fields can be edited, and prescribe some values', async () => {
  const page = await open()
  const entered = { hasManageStock: false, purchasePrice: '4' }
  page.setFields(entered)
  await pick(page, 'supplierName', SelectSupplier, { id: '2002', name: '联营', type: { key: 'JOINT_VENTURE' } })
  expect([isEditable(page, 'pointVal'), isEditable(page, 'purchasePrice'), page.form.hasManageStock]).toEqual([
    true,
    false,
    false,
  ])
  const [, { isOptionDisabled }] = await pick(page, 'goodTypeName', SelectCustomer, undefined)
  const types = ['NORMAL', 'WEIGH', 'COMBINATION', 'CODE']
  expect(types.filter(key => (isOptionDisabled as (option: object) => boolean)({ key }))).toEqual([
    'COMBINATION',
    'CODE',
  ])

  await pick(page, 'supplierName', SelectSupplier, { id: '2001', name: '购销', type: { key: 'NORMAL' } })
  expect(page.form).toMatchObject(entered)
  await type(page, 'unit', '盒')
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'WEIGH', text: '称重商品' })
  page.setFields({ hasFresh: true })
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'NORMAL', text: '普通商品' })
  expect(page.form.hasFresh).toBe(false)
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'WEIGH', text: '称重商品' })
  expect([page.form.unit, page.form.hasManageStock, isEditable(page, 'hasRound')]).toEqual(['KG', true, true])
  await type(page, 'unit', '500克')
  await pick(page, 'supplierName', SelectSupplier, { id: '2013', name: '代销', type: { key: 'CONSIGNMENT' } })
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'NORMAL', text: '普通商品' })
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'WEIGH', text: '称重商品' })
  expect(page.form.unit).toBe('500克')
  await type(page, 'name', '苹果')
  expect((await saveAndGetMessage(page))[0]).toBe('请输入最小长度为5,最大长度为5的编号')
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'COMBINATION', text: '组合商品' })
  expect(page.form).toMatchObject({ supplierId: '', supplierName: '', sellWay: 'NORMAL', hasManageStock: false })
  expect(
    rows(page)
      .find(({ field }) => field === 'deliveryPrice2')
      ?.isShown?.(page),
  ).toBe(false)
})

test('the product type and the supplier type decide what a new product starts with', async () => {
  const types = ['NORMAL', 'WEIGH', 'NUMBER', 'COMBINATION', 'SPLIT', 'MIXED', 'CODE']
  const rows: string[] = []
  for (const sellWay of ['NORMAL', 'CONSIGNMENT', 'JOINT_VENTURE', 'LEASE']) {
    // Users can't choose the other product types for such a supplier.
    for (const goodsType of types.filter(type => !isProductTypeExcluded(type, sellWay))) {
      const page = await open()
      page.setFields({
        unit: '盒',
        hasFresh: true,
        hasManageStock: true,
        minStock: 5,
        purchasePrice: 4,
        brandId: '401',
      })
      page.setFields(page.goodsTypeChange({ goodsType, sellWay }))
      const { unit, hasFresh, hasManageStock, minStock, purchasePrice, brandId, sellWay: newSellWay } = page.form
      const switches = [hasFresh && 'fresh', hasManageStock && 'stock'].filter(Boolean).join(' ')
      rows.push([sellWay, goodsType, newSellWay, unit, switches, minStock, purchasePrice, brandId].join(', '))
    }
  }
  // chosen supplier type, product type, resulting supplier type, unit, switches, minimum stock, purchase price, brand
  expect(rows).toMatchInlineSnapshot(`
    [
      "NORMAL, NORMAL, NORMAL, 盒, fresh stock, 5, 4, 401",
      "NORMAL, WEIGH, NORMAL, KG, fresh stock, 5, 4, 401",
      "NORMAL, NUMBER, NORMAL, 盒, fresh stock, 5, 4, 401",
      "NORMAL, COMBINATION, NORMAL, 盒, , 0, 0, ",
      "NORMAL, SPLIT, NORMAL, 盒, stock, 5, 4, 401",
      "NORMAL, MIXED, NORMAL, 盒, , 0, 4, 401",
      "NORMAL, CODE, NORMAL, 盒, stock, 5, 4, 401",
      "CONSIGNMENT, NORMAL, CONSIGNMENT, 盒, stock, 5, 4, 401",
      "CONSIGNMENT, WEIGH, CONSIGNMENT, KG, fresh stock, 5, 4, 401",
      "CONSIGNMENT, NUMBER, CONSIGNMENT, 盒, fresh stock, 5, 4, 401",
      "CONSIGNMENT, CODE, CONSIGNMENT, 盒, stock, 5, 4, 401",
      "JOINT_VENTURE, NORMAL, JOINT_VENTURE, 盒, , 0, 0, 401",
      "JOINT_VENTURE, WEIGH, JOINT_VENTURE, KG, fresh, 0, 0, 401",
      "JOINT_VENTURE, NUMBER, JOINT_VENTURE, 盒, fresh, 0, 0, 401",
      "LEASE, NORMAL, LEASE, 盒, , 0, 0, 401",
      "LEASE, WEIGH, LEASE, KG, fresh, 0, 0, 401",
      "LEASE, NUMBER, LEASE, 盒, fresh, 0, 0, 401",
    ]
  `)
})

test('changing the types of a stored product back restores its values, and another supplier of the same type changes nothing else', async () => {
  const page = await open('1001')
  const supplier = (id: string, key: string) =>
    pick(page, 'supplierName', SelectSupplier, { id, name: id, type: { key } })
  await pick(page, 'brandName', SelectBrand, { id: '402', name: '山野' })
  page.setFields({ hasFresh: true, hasManageStock: false, minStock: '5', price: 1 })
  const before = { ...page.form }
  expect(before).toMatchObject({ sellWay: 'NORMAL', purchasePrice: 4.2 })
  await supplier('2001', 'NORMAL')
  expect(page.form).toEqual({ ...before, supplierId: '2001', supplierName: '2001' })
  await supplier('2002', 'JOINT_VENTURE')
  expect(page.form).toMatchObject({ purchasePrice: 0, minStock: 0, hasFresh: true })
  await supplier(String(before.supplierId), 'NORMAL')
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'COMBINATION', text: '组合商品' })
  expect(page.form).toMatchObject({ purchasePrice: 0, brandId: '' })
  // Only a new product gets another unit with its type.
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'WEIGH', text: '称重商品' })
  expect(page.form.unit).toBe(before.unit)
  // The values also return with a third type. The brand that the user chooses there stays.
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'NUMBER', text: '计数商品' })
  expect(page.form).toMatchObject({ purchasePrice: 4.2, brandId: '402', minStock: '5' })
  await pick(page, 'brandName', SelectBrand, { id: '401', name: '云杉优选' })
  await pick(page, 'goodTypeName', SelectCustomer, { key: before.goodsType, text: before.goodTypeName })
  const brand = { brandId: '401', brandName: '云杉优选' }
  expect(page.form).toEqual({ ...before, ...brand, supplierName: String(before.supplierId) })
  // A retail price of 1 is too low, but it is read-only here, so it doesn't prevent the save.
  expect((await saveAndGetMessage(page))[0]).toBe('保存成功')
})

test('correcting a wrong type or supplier restores all values, even if the app was closed in between', async () => {
  const type = (on: GoodsEdit, key = '') =>
    pick(on, 'goodTypeName', SelectCustomer, { key, text: on.form.goodTypeName })
  const page = await open('1001')
  const before = { ...page.form }
  const supplier = (id: unknown, key: string) =>
    pick(page, 'supplierName', SelectSupplier, { id, name: before.supplierName, type: { key } })
  await type(page, 'SPLIT')
  await supplier('2007', 'JOINT_VENTURE')
  await supplier(before.supplierId, 'NORMAL')
  await type(page, before.goodsType)
  expect(page.form).toEqual(before)

  for (const wrong of ['WEIGH', 'COMBINATION']) {
    const [begun, again] = [await open(), await open()]
    await pick(begun, 'brandName', SelectBrand, { id: '402', name: '山野' })
    await type(begun, wrong)
    // Remove empty values, because a draft may not contain them.
    const form = parseJson(JSON.stringify(begun.form, (_, value) => value || undefined))
    Object.assign(again, parseJson(JSON.stringify(begun.valuesOutsideForm)), { form })
    await type(again, 'NORMAL')
    expect([again.form.goodsType, again.form.unit, again.form.brandId]).toEqual(['NORMAL', undefined, '402'])
  }
})

test('prices that were calculated with the wrong supplier are still correct with the right one', async () => {
  const page = await open()
  const supplier = (key: string) => pick(page, 'supplierName', SelectSupplier, { id: '1', name: '甲', type: { key } })
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'SPLIT', text: '拆分商品' })
  await supplier('JOINT_VENTURE')
  await type(page, 'purchasePrice', '10')
  await supplier('NORMAL')
  expect(page.recordToSave).toMatchObject({ purchasePrice: '10', deliveryPrice1: 10.5, deliveryPrice3: 10.5 })
  // Without a purchase price, the other prices are calculated from the retail price, which stays.
  await supplier('LEASE')
  expect(page.recordToSave).toMatchObject({ purchasePrice: 0, price: 13.5, vipPrice: 13.5 })

  const other = await open()
  const choose = (key: string) => pick(other, 'supplierName', SelectSupplier, { id: '1', name: '甲', type: { key } })
  await choose('JOINT_VENTURE')
  await type(other, 'price', '9')
  await choose('NORMAL')
  expect(other.recordToSave).toMatchObject({ deliveryPrice1: '9', deliveryPrice3: '9' })
})

test('values that the user entered for a product type and a supplier type return when the product has these types again', async () => {
  const page = await open()
  const choose = (key: string) => pick(page, 'goodTypeName', SelectCustomer, { key, text: key })
  const supplier = (key: string) => pick(page, 'supplierName', SelectSupplier, { id: '1', name: '甲', type: { key } })
  await supplier('NORMAL')
  page.enterValue(row(page, 'hasFresh'), true)
  await choose('NUMBER')
  page.enterValue(row(page, 'hasManageStock'), false)
  const before = { ...page.form }
  await supplier('CONSIGNMENT')
  await choose('NORMAL')
  expect(page.form).toMatchObject({ hasFresh: true, hasManageStock: true })
  await choose('NUMBER')
  await supplier('NORMAL')
  expect(page.form).toEqual(before)
})

test('a stored product that loses its supplier gets another one, and the server may save it in the background', async () => {
  const others = async (id: string) => {
    const query = { goodsId: id }
    return (await $http.get<OtherSupplier[]>('goods/getGoodsMerchantOtherSuppliers', query)).content!
  }
  const ids = (await find('食品')).concat(await find('饼干')).map(({ id }) => String(id))
  const counts = await Promise.all(ids.map(async id => (await others(id)).length))
  const page = await open(ids[counts.findIndex(count => count > 0)])
  const before = { ...page.form }
  await pick(page, 'goodTypeName', SelectCustomer, { key: 'COMBINATION', text: '组合商品' })
  await Promise.all([page.saveGoods(), answerDialog(DelSupplier)])
  expect(await desk.getRequests('/update')).toHaveLength(1)

  await desk.sendCommand('on', { method: 'PUT', path: '/update', reply: { status: 2000, content: 'task-1' } })
  await desk.sendCommand('on', {
    path: 'fetchTaskProcess',
    reply: { status: 2000, content: { code: -1, msg: '库存未清' } },
  })
  const other = { ...(await others(page.selectId))[0], type: { key: 'JOINT_VENTURE' } }
  await Promise.all([page.saveGoods(), answerDialog(DelSupplier, other)])
  expect((await desk.getRequests('/update')).at(-1)?.body).toMatchObject({
    supplierId: other.id,
    goodsType: 'COMBINATION',
  })
  expect([overlay.toast, page.readonly, page.hasUnsavedChanges]).toEqual(['库存未清', false, true])
  await pick(page, 'goodTypeName', SelectCustomer, { key: before.goodsType, text: before.goodTypeName })
  expect(page.form).toEqual(before)
})

test('a stored product only loses its last supplier if the user agrees', async () => {
  const path = 'getGoodsMerchantOtherSuppliers'
  const open1001AsCombination = async () => {
    const page = await open('1001')
    await pick(page, 'goodTypeName', SelectCustomer, { key: 'COMBINATION', text: '组合商品' })
    return page
  }
  const page = await open1001AsCombination()
  // The app must know the other suppliers to tell whether this is the last one.
  await desk.sendCommand('on', { path, reply: { status: 5000, message: '系统繁忙' } })
  expect((await saveAndGetMessage(page))[0]).toBe('系统繁忙')
  for (const isConfirmed of [false, true]) {
    await desk.sendCommand('on', { path, reply: { status: 2000, content: null } })
    const [, question] = await Promise.all([page.saveGoods(), answerQuestion(isConfirmed)])
    expect(question).toBe('当前供应商为此商品最后供应商，您确定删除吗?')
    const saves = (await desk.getRequests('/update')).filter(({ method }) => method === 'PUT')
    expect(saves).toHaveLength(isConfirmed ? 1 : 0)
  }

  // A combination can't have a joint-venture supplier anyway, so there is no question.
  const reply = { content: { formData: { sellWay: { key: 'JOINT_VENTURE' }, supplierId: '2002' } } }
  await desk.sendCommand('on', { method: 'GET', path: '1001/update', merge: true, times: 2, reply })
  expect((await saveAndGetMessage(await open1001AsCombination()))[0]).toBe('保存成功')
})

test('while a server task is creating a new product, the outcome of the save counts as unknown', async () => {
  const page = await open()
  page.setFields({ name: '苏打饼', unit: '盒', supplierId: '2001' })
  await desk.sendCommand('on', { method: 'POST', path: 'goods/create', reply: { status: 2000, content: 'task-2' } })
  await desk.sendCommand('on', {
    path: 'fetchTaskProcess',
    reply: { status: 2000, content: { code: -1, msg: '编号用尽' } },
  })
  const saving = page.saveGoods()
  await vi.waitFor(() => expect([page.serverTask?.id, page.isCreationUnconfirmed]).toEqual(['task-2', true]))
  await saving
  expect([overlay.toast, page.readonly, page.isCreationUnconfirmed]).toEqual(['编号用尽', false, false])
})

test.each([
  ['1', 'NORMAL', [true, false]],
  [1, 'NORMAL', [false, false]],
  // The number from the server is too long for a weighed product.
  [1, 'WEIGH', [true, false]],
  [0, 'NORMAL', [false, false]],
  [2, 'NORMAL', [false, false]],
  [2, 'WEIGH', [true, true]],
])('numbering %j, type %s: the number is editable (new, stored product): %j', async (auto, goodsType, typed) => {
  await desk.sendCommand('settings', {
    voucherType: 'goods',
    settings: { goodsNo: JSON.stringify({ auto, len: 8, weight: true }) },
  })
  const reply = { content: { formData: { no: '20000001' } } }
  await desk.sendCommand('on', { path: 'goods/goods/create', merge: true, reply })
  const pages = [await open(), await open('1001')]
  for (const page of pages) page.setFields({ goodsType })
  expect(pages.map(page => row(page, 'no').type === 'ipt')).toEqual(typed)
})

test('without quantity tiers in the settings, a product has no fields for them', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { goodsLadderLevel: '0' } })
  expect(row(await open(), 'hasLadder1')).toBeUndefined()
})

test('a stored product without a number can get one', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { goodsNo: '{"auto":"1"}' } })
  const reply = { content: { formData: { no: '' } } }
  await desk.sendCommand('on', { path: '1001/update', merge: true, reply })
  expect(row(await open('1001'), 'no').type).toBe('ipt')
})

test('without a setting for its length, the number of a product can have 16 characters', async () => {
  for (const len of [undefined, null, 0]) {
    await desk.sendCommand('settings', {
      voucherType: 'goods',
      settings: { goodsNo: JSON.stringify({ auto: '1', len }) },
    })
    const page = await open()
    await type(page, 'no', 'A12345')
    expect([row(page, 'no').maxLength, (await saveAndGetMessage(page))[0]]).toEqual([16, '商品名称不能为空'])
    page.setFields({ goodsType: 'WEIGH' })
    expect(row(page, 'no').maxLength).toBe(16)
  }
})

test.each([
  ['WEIGH', { no: 'A_123' }, '编号不允许存在下划线'],
  ['WEIGH', { unit: '箱' }, '称重商品的单位只能是'],
  ['SPLIT', { unit: '箱' }, '称重商品的单位只能是'],
])('a product of the type %s can’t be saved with %j', async (goodsType, invalidValue, message) => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { goodsNo: '{"auto":"1"}' } })
  const page = await open()
  page.setFields({ goodsType, no: 'A123', name: '苹果', unit: 'KG', ...invalidValue })
  expect((await saveAndGetMessage(page))[0]).toContain(message)
})

test.each([
  [1, ''],
  [2, ''],
  [2, '1001'],
])('numbering %j: a number typed for a weighed product isn’t used with other types (id “%s”)', async (auto, id) => {
  await desk.sendCommand('settings', {
    voucherType: 'goods',
    settings: { goodsNo: JSON.stringify({ auto, len: 8, weight: true }) },
  })
  const page = await open(id)
  const { no } = page.form
  const choose = (key: string) => pick(page, 'goodTypeName', SelectCustomer, { key, text: key })
  await choose('WEIGH')
  await type(page, 'no', '12345')
  await choose('NORMAL')
  expect(page.form.no).toBe(no)
  await choose('WEIGH')
  expect(page.form.no).toBe('12345')
})

test('a number or barcode of a product in the recycle bin can’t be used again', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { goodsCodeValid: 'false' } })
  const [old] = await find('100001')
  await $http.postJSON('goods/goods/logicDelGoods', { goods: [{ id: old!.id }] })
  const page = await open()
  await type(page, 'code1', old!.code!)
  expect([overlay.toast, page.codeList]).toEqual(['当前条码在回收站中已存在', ['']])
  page.setFields({ goodsType: 'WEIGH' })
  for (const code of [old!.no!, '54321']) await type(page, 'no', code)
  expect([overlay.toast, page.form.no]).toEqual(['当前编号在回收站中已存在', '54321'])
  await type(page, 'no', old!.no!)
  expect(page.form.no).toBe('')
  page.setFields({ goodsType: 'NORMAL' })

  // A save that is tapped during the check waits for it.
  page.setFields({ name: '苏打饼', unit: '盒', supplierId: '1', supplierName: '青禾' })
  const typed = type(page, 'code1', old!.code!)
  expect(overlay.spinners).toEqual([])
  await Promise.all([typed, page.saveGoods()])
  expect((await desk.getRequests('goods/create')).map(({ method }) => method)).toEqual(['GET'])
  const gone = await open(old!.id)
  expect([gone.loading, overlay.toast]).toEqual(['failed', '商品不存在或已被删除'])
})

test('a reminder earlier than the production date is cleared, even if it is typed after the shelf life', async () => {
  const page = await open()
  await type(page, 'qualityPeriod', '30')
  await Promise.all([type(page, 'expireDay', '45'), answerQuestion(true)])
  expect(page.form.expireDay).toBe(0)
})
