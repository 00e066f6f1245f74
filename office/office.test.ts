import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { appendCheckDigit, initialGoods } from './company/goods.ts'
import { createOffice, signIns } from './index.ts'

// biome-ignore lint/suspicious/noExplicitAny: the tests read replies field by field
type Json = Record<string, any>

const now = new Date(2026, 4, 15, 10, 30)
let server: Server
let address: string
let desks = 0

beforeAll(async () => {
  server = createServer(createOffice({ now: () => now }).handle).listen(0)
  await new Promise(resolve => server.once('listening', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/management/`
})
afterAll(() => server.close())

/** Sends requests as the app does: with parameters in the query, as a form, or as JSON. */
class Client {
  token = ''
  constructor(readonly desk = `test ${++desks}`) {}

  async fetch(method: string, path: string, data: Json = {}, json = false): Promise<Response> {
    const form = new URLSearchParams(data as Record<string, string>)
    return fetch(address + path + (method === 'GET' && form.size ? `?${form}` : ''), {
      method,
      headers: {
        'X-Access-Token': this.token,
        'X-Office-Desk': this.desk,
        'Content-Type': json ? 'application/json;charset=UTF-8' : 'application/x-www-form-urlencoded',
      },
      ...(method === 'GET' ? {} : { body: json ? JSON.stringify(data) : form }),
    })
  }
  ask = async (method: string, path: string, data?: Json): Promise<Json> =>
    (await (await this.fetch(method, path, data)).json()) as Json
  get = (path: string, data?: Json) => this.ask('GET', path, data)
  post = (path: string, data?: Json) => this.ask('POST', path, data)
  postJson = async (path: string, data: Json): Promise<Json> =>
    (await (await this.fetch('POST', path, data, true)).json()) as Json
  prepare = (command: string, data: Json) => this.postJson(`__office/${command}`, data)

  async signIn(username = 'lin') {
    const { merchantNo, password } = signIns.find(one => one.username === username)!
    const reply = await this.post('signin', { ...(merchantNo && { merchantNo }), username, password })
    this.token = reply.content.accessToken
    return this
  }
}

let client: Client
beforeEach(async () => {
  client = await new Client().signIn()
})

const voucherType = 'SL_STORE_IN'
const header = { merchantId: '111', warehouseId: '1114', supplierId: '2001', remark: '加急' }
const lines = [
  { goodsId: '1001', goodsItemId: '1041', name: '饼干', goodsType: 'NORMAL', count: '2', price: 1.5, amount: 3 },
  { goodsId: '1002', goodsItemId: '1042', name: '曲奇', goodsType: 'NORMAL', count: 1, price: 0.2, amount: 0.2 },
]
const save = (voucher: Json = {}, on = client) =>
  on.postJson('voucher/vouchers/create', { voucher: { ...header, ...voucher }, details: lines, voucherType })
const load = async (id: string, on = client) =>
  (await on.get(`voucher/vouchers/${id}/update`, { id, voucherType })).content as Json

test('users need the right password to sign in, get their permissions, and have to sign in again when the session expires', async () => {
  const guest = new Client()
  expect(await guest.post('signin', { merchantNo: '800001', username: 'lin', password: 'x' })).toMatchObject({
    success: false,
    message: '账号或密码错误',
  })
  expect((await guest.get('voucher/vouchers', { voucherType })).status).toBe(4010)
  expect((await guest.get('/share/fetchAppVersion')).content.versionName).toBe('6.0.5')

  const { content } = await client.get('authorizationInfo')
  expect(content.user.settings).toEqual({ ORDER_COUNT_ACCURACY: '3', ORDER_PRICE_ACCURACY: '4' })
  const codes = content.permissions.map((one: Json) => one.code)
  expect(codes).toEqual(expect.arrayContaining(['pagesStock:stockInOrder:read', 'stockInOrder:audit']))
  const looker = await new Client().signIn('look')
  const few = (await looker.get('authorizationInfo')).content.permissions.map((one: Json) => one.code)
  expect(few).toContain('stockInOrder:details')
  expect(few).not.toContain('stockInOrder:update')

  await client.prepare('expire', {})
  expect((await client.get('authorizationInfo')).status).toBe(4010)
})

test('a document can be saved, changed and approved, but neither changed nor deleted after that', async () => {
  const { content } = await save()
  const { id, no } = content.voucher
  expect(no).toMatch(/^RK\d{15}$/)

  const saved = await load(id)
  expect(saved.voucher).toMatchObject({
    ...header,
    no,
    state: { key: 'NOAUDIT', text: '未审核' },
    supplierName: '云岭食品有限公司',
    locationManage: 2,
    warehouseBatchOutWay: { key: 'BO' },
    operatorName: '林晓燕',
    operatorTime: '2026-05-15 10:30:00',
    count: 3,
    amount: 3.2,
  })
  expect(saved.details[0]).toMatchObject({ goodsItemId: '1041', count: '2', goodsType: { key: 'NORMAL' } })

  expect((await save({ id, remark: '改' })).content.voucher).toEqual({ id, no })
  expect((await client.post(`voucher/vouchers/${id}/audit`, { id, voucherType })).status).toBe(2000)
  expect((await load(id)).voucher).toMatchObject({ remark: '改', state: { key: 'AUDIT' }, checkName: '林晓燕' })
  expect((await save({ id })).message).toBe('单据已审核，不能修改')
  expect((await client.ask('DELETE', `voucher/vouchers/${id}`, { voucherType })).success).toBe(false)

  const second = (await save()).content.voucher.id
  expect((await client.ask('DELETE', `voucher/vouchers/${second}`, { voucherType })).status).toBe(2000)
  expect((await client.get(`voucher/vouchers/${second}/update`, { voucherType })).message).toBe('单据不存在或已被删除')
})

test('documents of the head office need two approvals, and a rejected document can be recalled', async () => {
  const { id } = (await save({ merchantId: '100', warehouseId: '1001' })).content.voucher
  const second = await new Client(client.desk).signIn('wang')
  const decide = (on: Client, status: number, refuseReason = '') =>
    on.post(`voucher/vouchers/${id}/audit`, { id, voucherType, status, refuseReason })

  expect(await load(id)).toMatchObject({ isMultiAudit: true, isNextAudit: true })
  expect(await load(id, second)).toMatchObject({ isMultiAudit: true, isNextAudit: false })
  expect((await decide(second, 1)).message).toBe('当前审核步骤不由您处理')
  await decide(client, 1)
  expect(await load(id, second)).toMatchObject({ isNextAudit: true, voucher: { state: { key: 'REVIEW' } } })
  await decide(second, 2, '价格不对')
  const rejected = await load(id)
  expect(rejected.voucher.state.key).toBe('REJECT')
  expect(rejected.auditLogs.at(-1)).toMatchObject({ auditResult: 2, refuseReason: '价格不对' })

  await client.post(`voucher/vouchers/${id}/callback`, { voucherType })
  expect(await load(id)).toMatchObject({ isNextAudit: true, voucher: { state: { key: 'NOAUDIT' } } })
  await decide(client, 1)
  await decide(second, 1)
  expect((await load(id)).voucher.state.key).toBe('AUDIT')
})

test('a list shows the newest documents first, page by page, and can be filtered by the fields of its rows', async () => {
  const today = { voucherType, timeType: 'create', startTime: '2026-05-15 00:00:00', endTime: '2026-05-15 23:59:59' }
  const page = async (query: Json) => (await client.get('voucher/vouchers', { ...today, ...query })).content as Json
  const { no } = (await save()).content.voucher

  const first = await page({ 'page.pn': 1, 'page.size': 20 })
  const rest = await page({ 'page.pn': 2, 'page.size': 20 })
  expect(first.content[0].no).toBe(no)
  expect(first.content).toHaveLength(20)
  expect(rest.content).toHaveLength(first.total - 20)
  expect((await page({ no: no.slice(-5) })).total).toBe(1)
  expect(
    (await page({ orgId: '111', orgName: '人民路店', unheardOf: 'x', state: 'AUDIT', 'page.size': 99 })).content,
  ).toSatisfy(
    (rows: Json[]) => rows.length > 0 && rows.every(row => row.merchantId === '111' && row.state.key === 'AUDIT'),
  )
  expect((await page({ startTime: '2026-05-01', 'page.size': 99 })).total).toBeGreaterThan(first.total)
  expect((await client.get('voucher/vouchers', { voucherType: 'SL_UNHEARD_OF' })).content.total).toBeGreaterThan(0)
})

test('each desk, which is the data of one developer or test, has its own sessions, documents and prepared replies', async () => {
  const other = await new Client().signIn()
  const { id } = (await save()).content.voucher
  await client.prepare('on', { path: 'base/warehouses', reply: { status: 1, message: '仅此桌' } })
  expect((await other.get('base/warehouses')).status).toBe(2000)
  expect((await other.get(`voucher/vouchers/${id}/update`, { voucherType })).content?.voucher.remark).not.toBe('加急')
  expect((await client.get('base/warehouses')).message).toBe('仅此桌')
  await client.prepare('reset', {})
  expect((await client.get('base/warehouses')).status).toBe(4010)
})

test('prepared replies can change or replace the usual ones, or close the connection, for any number of requests', async () => {
  await client.prepare('on', { path: '/Brands$/', times: 2, merge: true, reply: { content: { total: 7 } } })
  for (const total of [7, 7, 12])
    expect((await client.get('goods/goodsBrands')).content).toMatchObject({ total, index: 1 })

  await client.prepare('on', { path: 'goodsBrands', httpStatus: 502, body: '<html>' })
  const broken = await client.fetch('GET', 'goods/goodsBrands')
  expect([broken.status, await broken.text()]).toEqual([502, '<html>'])

  const remarks = async () =>
    (await client.get('voucher/vouchers', { voucherType, remark: '断线', 'page.size': 9 })).content.total
  await client.prepare('on', { method: 'POST', path: 'vouchers/create', refuse: true })
  await expect(save({ remark: '断线' })).rejects.toThrow()
  expect(await remarks()).toBe(0)
  await client.prepare('on', { method: 'POST', path: 'vouchers/create', drop: true })
  await expect(save({ remark: '断线' })).rejects.toThrow()
  expect(await remarks()).toBe(1)

  const log = (await client.get('__office/log')).content as Json[]
  expect(log.filter(one => one.method === 'POST' && one.path === 'voucher/vouchers/create')).toHaveLength(2)
  expect(log.at(-1)).toMatchObject({
    path: 'voucher/vouchers',
    query: { remark: '断线' },
    headers: { 'x-access-token': client.token },
  })
})

test('a save or approval can run as a background task, and a failed task changes nothing', async () => {
  const poll = async (taskId: string) =>
    (await client.get('system/redisTask/fetchTaskProcess', { taskId })).content as Json
  await client.prepare('task', { on: 'save', polls: 2, code: 2, msg: '保存完成' })
  const { asyncTaskId, voucher } = (await save()).content
  expect(voucher).toBeUndefined()
  expect([(await poll(asyncTaskId)).code, (await poll(asyncTaskId)).code]).toEqual([1, 1])
  const done = await poll(asyncTaskId)
  expect(done).toMatchObject({ code: 2, msg: '保存完成', order: { state: { key: 'NOAUDIT' } } })
  expect(done.details).toHaveLength(2)
  expect(await poll(asyncTaskId)).toEqual(done)

  const { id } = done.order
  await client.prepare('task', { on: 'audit', polls: 0, code: -1, msg: '库存不足' })
  const audit = (await client.post(`voucher/vouchers/${id}/audit`, { id, voucherType })).content
  expect((await load(id)).asyncTaskId).toBe(audit.asyncTaskId)
  expect(await poll(audit.asyncTaskId)).toMatchObject({ code: -1, msg: '库存不足' })
  expect(await load(id)).toMatchObject({ voucher: { state: { key: 'NOAUDIT' } } })
})

test('prepared product exceptions contain products of the saved document, and are only reported once', async () => {
  await client.prepare('exceptions', { dels: 1, baseInfo: 1 })
  const { voucher, exceptionDetails } = (await save()).content
  expect(exceptionDetails).toMatchObject({
    dels: [{ id: '1001', name: '饼干' }],
    baseInfo: [{ id: '1002', name: '曲奇（新）', detailName: '曲奇' }],
    bindBig: null,
  })
  expect((await load(voucher.id)).exceptionDetails.dels).toBeNull()
})

test('tests can add a document with 10,000 lines', async () => {
  const { content } = await client.prepare('document', { voucherType, voucher: { warehouseId: '1111' }, lines: 10_000 })
  const { details, voucher } = await load(content.id)
  expect(details).toHaveLength(10_000)
  expect(new Set(details.map((line: Json) => line.goodsItemId)).size).toBe(10_000)
  expect(voucher.warehouseName).toBe('门店仓')
})

test('products are found by code, and their stock is the sum of their batches and of their locations', async () => {
  const codes = initialGoods.flatMap(one => one.code || [])
  expect(new Set(codes).size).toBe(codes.length)
  expect(codes.filter(code => appendCheckDigit(code.slice(0, 12)) !== code)).toEqual([])

  const one = initialGoods[0]!
  const warehouseId = '1114'
  const found = (
    await client.get('goods/goods/selectGoods', { word: one.code, keyword: one.code, warehouseId, returnStock: true })
  ).content
  expect(found).toMatchObject({ total: 1, index: 1, content: [{ goodsItemId: one.goodsItemId }] })
  const stock = found.content[0].stockCount
  expect(stock).toBeGreaterThan(0)

  const total = (rows: Json[]) => rows.reduce((sum, row) => sum + row.count, 0)
  const batches = await client.get('stock/stockBatchs/getGoodsStockBatchs', { goodsId: one.goodsItemId, warehouseId })
  expect(total(batches.content)).toBe(stock)
  const locations = await client.get('base/warehouseStorageSpaces/getGoodsStorageSpaces', {
    goodsId: one.goodsId,
    warehouseId,
    'page.size': 50,
  })
  expect(locations.content.content).toHaveLength(50)
  expect(total(locations.content.content)).toBe(stock)
})

test('uploaded files can be downloaded, and requests with an unknown path or invalid JSON get an error reply', async () => {
  const form = new FormData()
  form.append('file', new Blob(['a picture'], { type: 'image/png' }), '小票.png')
  const upload = (await (
    await fetch(`${address}uploadAliyun/uploadFile`, { method: 'POST', body: form })
  ).json()) as Json
  expect(upload.content).toMatchObject({ name: '小票.png', size: 9 })
  const picture = await fetch(upload.content.path)
  expect([picture.headers.get('content-type'), await picture.text()]).toEqual(['image/png', 'a picture'])

  const lost = await client.fetch('GET', 'no/such/path')
  expect([lost.status, ((await lost.json()) as Json).success]).toEqual([404, false])
  const badJson = await fetch(`${address}signin`, {
    method: 'POST',
    body: '{',
    headers: { 'Content-Type': 'application/json' },
  })
  expect(((await badJson.json()) as Json).message).toBe('请求内容不是有效的 JSON')
  const preflight = await fetch(`${address}signin`, { method: 'OPTIONS' })
  expect(preflight.headers.get('access-control-allow-headers')).toContain('X-Access-Token')
})

const record = async (id: string, on = client) => (await on.get(`goods/goods/${id}/update`)).content as Json
const put = async (path: string, data: Json): Promise<Json> =>
  (await (await client.fetch('PUT', path, data, true)).json()) as Json
const find = async (word: string, more: Json = {}) =>
  (await client.get('goods/goods/selectGoods', { word, keyword: word, returnStock: true, ...more })).content
    .content as Json[]
const fresh = { name: '青柠气泡水', unit: '瓶', categoryId: '111111', supplierId: '2001', code: '["6923450657713"]' }

test('changes of products are only visible on the same desk, and a save replaces all fields of the record', async () => {
  const other = await new Client().signIn()
  expect(await client.postJson('goods/goods/create', { ...fresh, purchasePrice: '4', price: 5.5 })).toMatchObject({
    status: 2000,
    content: null,
  })
  const [made] = await find('6923450657713')
  expect(made).toMatchObject({ name: '青柠气泡水', purchasePrice: 4, supplierName: '云岭食品有限公司', stockCount: 0 })
  expect(
    (await client.get('goods/goods', { keyword: '青柠', categoryId: '11' })).content.content.map((one: Json) => one.id),
  ).toEqual([made!.id])
  expect((await other.get('goods/goods', { keyword: '青柠' })).content.total).toBe(0)

  const { formData, settings } = await record('1001')
  expect(formData).toMatchObject({ no: '100001', goodsType: { key: 'NORMAL' }, hasDiscount: true, shelfFace: 3 })
  expect(JSON.parse(settings.goodsNo)).toEqual({ auto: 2, len: 8, weight: true })
  const { id, categoryId, supplierId, code, price } = formData
  await put(`goods/goods/${id}/update`, {
    name: '新名',
    unit: '盒',
    categoryId,
    supplierId,
    code: `["${code}"]`,
    price,
  })
  expect((await record(id)).formData).toMatchObject({
    no: '100001',
    price,
    hasDiscount: false,
    shelfFace: 0,
    spell: null,
  })
  expect((await record(id, other)).formData).toEqual(formData)
  expect(await find('新名')).toHaveLength(1)

  await client.postJson('goods/goods/logicDelGoods', { goods: [formData] })
  expect(await find('新名')).toEqual([])
  expect((await put(`goods/goods/${id}/update`, fresh)).message).toBe('商品不存在或已被删除')
  expect((await client.get('goods/goods/getRestoreGoodsByNo', { key: code })).content).toMatchObject({ no: '100001' })
})

test('invalid products are rejected', async () => {
  const { id } = (await client.postJson('goods/goodsCategorys/create', { no: '99', name: '花卉' })).content ?? {}
  expect(id).toBeUndefined()
  const [category] = (await client.get('goods/goodsCategorys', { keyword: '花卉' })).content.content
  await client.ask('DELETE', `goods/goodsCategorys/${category.id}`)
  await client.postJson('goods/goods/logicDelGoods', { goods: [{ id: '1001' }] })
  const deleted = initialGoods[0]!
  const taken = initialGoods[2]!
  const cases: [Json, string][] = [
    [{ categoryId: category.id }, '商品类别不存在或已被删除'],
    [{ supplierId: '1' }, '请选择供应商'],
    [{ supplierId: '2010' }, '已停用'],
    [{ code: `["${taken.code}"]` }, `条码【${taken.code}】已被商品【${taken.name}】使用`],
    [{ code: `["${deleted.code}"]` }, `条码【${deleted.code}】在回收站中已存在`],
    [{ goodsType: 'WEIGH', unit: 'KG', no: '123' }, '请输入最小长度为5,最大长度为5的编号'],
  ]
  for (const [wrong, message] of cases)
    expect((await client.postJson('goods/goods/create', { ...fresh, ...wrong })).message).toContain(message)

  await client.prepare('settings', { voucherType: 'goods', settings: { goodsNo: '{"auto":1,"len":8}' } })
  const { no } = (await client.get('goods/goods/create')).content.formData
  expect((await client.postJson('goods/goods/create', { ...fresh, no: taken.no })).message).toContain('已被商品')
  expect(await client.postJson('goods/goods/create', { ...fresh, no })).toMatchObject({ status: 2000 })
})

test('an approved price document changes the product record and the price for the next purchase', async () => {
  const type = 'SL_GOODS_ADJUST_PRICE_PURCHASE_PRICE'
  const voucher = { merchantId: '111', effectiveMode: 'IMMEDIATELY', effectiveTime: '2026-05-15' }
  const details = [{ goodsId: '1001', goodsItemId: '1041', purchasePrice: '3.21' }]
  const saved = await client.postJson('voucher/vouchers/create', { voucher, details, voucherType: type })
  await client.post(`voucher/vouchers/${saved.content.voucher.id}/audit`, { voucherType: type })
  expect((await record('1001')).formData).toMatchObject({ purchasePrice: 3.21, hasDiscount: true })
  expect((await find('100001'))[0]).toMatchObject({ purchasePrice: 3.21 })
})

test('packages and price levels belong to a product', async () => {
  const packs = async (goodsId: string, bigType?: number) =>
    (await client.get('goods/goods/getGoodsPacks', { goodsId, ...(bigType && { bigType }) })).content as Json[]
  const save = (data: Json) => client.postJson('goods/goods/saveBigGoods', { smallGoodsId: '1001', ...data })
  const crate = {
    name: '饼干（筐）',
    unit: '筐',
    ratio: '6',
    code: '["6923450657713"]',
    price: 30,
    ladderPriceContent: {},
  }
  expect(await packs('1001')).toMatchObject([
    { id: '1002', ratio: 24, bigType: 0, unit: '箱', ladderPriceContent: '{}' },
  ])

  const cases: [Json, string][] = [
    [{ ratio: 1 }, '包含数量必须大于1'],
    [{ ratio: undefined }, '包含数量必须大于1'],
    [{ id: '1001' }, '不能绑定商品自身'],
    [{ code: `["${initialGoods[2]!.code}"]` }, '已被商品'],
    [{ smallGoodsId: '1002' }, '本身是大包装商品'],
  ]
  for (const [wrong, message] of cases) expect((await save({ ...crate, ...wrong })).message).toContain(message)
  expect((await save(crate)).content).toBeNull()
  const [made] = await packs('1001')
  expect(made).toMatchObject({ ratio: 6, price: 30, categoryName: '饼干', defPack: false })
  expect((await find('6923450657713'))[0]).toMatchObject({ unit: '筐', ratio: 6, smallGoodsId: '1001' })
  await client.post('goods/setDefPack', { id: made!.id })
  expect((await packs('1001')).map(one => one.defPack)).toEqual([true, false])

  const { no } = (
    await client.prepare('document', {
      voucherType,
      details: [{ goodsItemId: made!.goodsItemId ?? '', goodsId: made!.id }],
    })
  ).content
  expect((await client.post('goods/goods/unBindPackGoods', { goodsId: made!.id })).message).toContain(no)
  expect((await client.post('goods/goods/unBindPackGoods', { goodsId: '1002' })).status).toBe(2000)
  expect(await packs('1001')).toHaveLength(1)
  const valid = async (goodsId: string) =>
    (await client.get('goods/goods/bindGoodsValid', { goodsId, smallGoodsId: '1004' })).content
  expect(await valid('1002')).toMatchObject({ code: -1, hasStock: true, mapList: null })

  const apples = (await find('红富士'))[0]!.id as string
  const level = { smallGoodsId: apples, bigType: 1, name: '特级', unit: 'KG', ratio: 1, goodsType: 'WEIGH', price: 20 }
  expect((await save(level)).message).toContain('最小长度为5')
  const taskId = (await save({ ...level, no: '12345' })).content
  const poll = async () => (await client.get('system/redisTask/fetchTaskProcess', { taskId })).content.code
  expect([await poll(), await poll()]).toEqual([1, 2])
  expect([await packs(apples), await packs(apples, 1)]).toMatchObject([[], [{ no: '12345', bigType: 1, price: 20 }]])
})

test('categories can be created on each level, and deleted only if they are empty', async () => {
  const rows = async (query: Json = {}) => (await client.get('goods/goodsCategorys', query)).content.content as Json[]
  const make = (data: Json) => client.post('goods/goodsCategorys/create', data)
  expect((await make({ no: '1', name: '花卉', parentId: '-1' })).message).toBe('类别编号必须为2位')
  expect((await make({ no: '11', name: '花卉', parentId: '-1' })).message).toBe('类别编号【11】已存在')
  await make({ no: '77', name: '花卉', parentId: '-1', hasSale: 'true', state: 'NORMAL' })
  const [top] = await rows()
  expect(top).toMatchObject({ name: '花卉', level: 0, parentId: 0, hasSale: true, hasPoint: false })
  await make({ no: '7701', name: '鲜花', parentId: top!.id })
  const [below] = await rows({ 'search.parent_id_eq': top!.id })
  expect(below).toMatchObject({ parentNames: '花卉', level: 1 })
  expect((await client.ask('DELETE', `goods/goodsCategorys/${top!.id}`)).message).toBe('该类别存在下级类别，不能删除')
  expect((await client.ask('DELETE', 'goods/goodsCategorys/111111')).message).toBe('该类别下存在商品，不能删除')

  await client.postJson('goods/goods/create', { ...fresh, categoryId: below!.id })
  expect((await client.get('goods/goods', { categoryId: top!.id })).content.total).toBe(1)
  const tree = (await client.get('goods/goodsCategorys/getCategoryTree')).content as Json[]
  expect(tree[0]).toMatchObject({ name: '花卉', hasChildren: true })
})

test('an application for a new product can be accepted once, and can contain a new supplier', async () => {
  const rows = async (query: Json = {}) => (await client.get('goods/applyGoods', query)).content.content as Json[]
  const row = (await rows({ state: 'NO' })).find(one => one.addSupplierType === 1)!
  const { formData, optionData } = (await client.get('base/suppliers/create')).content
  expect(formData.balanceMode).toEqual({ key: 'CASH', text: '现结' })
  const supplier = { name: row.supplierName, type: 'NORMAL', balanceMode: 'WEEK', areaId: optionData.areaList[0].id }
  const { id: supplierId } = (await client.post('base/suppliers/create', supplier)).content
  expect((await client.post('base/suppliers/create', supplier)).message).toContain('已存在')
  const found = await client.get('base/suppliers/querySupplierList', { keyword: row.supplierName })
  expect(found.content.content).toMatchObject([{ id: supplierId, type: { key: 'NORMAL' } }])

  const made = { ...fresh, name: row.name, supplierId, applyGoodsId: row.id }
  expect((await client.postJson('goods/goods/create', { ...made, unit: '' })).success).toBe(false)
  expect((await client.postJson('goods/goods/create', made)).success).toBe(true)
  expect((await rows({ keyword: row.name }))[0]).toMatchObject({ checkState: { key: 'SUCCESS' }, checkName: '林晓燕' })
  expect((await client.postJson('goods/goods/create', { ...made, code: '' })).message).toContain('已通过')
  expect((await client.get('goods/applyGoods/reject', { ids: row.id, rejectReason: '重复' })).message).toContain(
    '已通过',
  )

  const wish = { name: '竹盐', code: '6923450657720', goodsSpec: '1kg', unit: '袋', supplierId: '2001' }
  expect(
    (await client.postJson('goods/applyGoods/create', { ...wish, code: fresh.code.slice(2, -2) })).message,
  ).toContain('已被商品')
  await client.postJson('goods/applyGoods/create', wish)
  const [own] = await rows({ 'search.create_at_gte': '2026-05-15 00:00:00', keyword: '竹盐' })
  await client.get('goods/applyGoods/reject', { ids: own!.id, rejectReason: '已有同类' })
  expect((await rows({ state: 'FAIL', keyword: '竹盐' }))[0]).toMatchObject({
    rejectReason: '已有同类',
    addSupplierType: 0,
  })
})

test('product pictures are stored with their sizes, and other files are rejected', async () => {
  const upload = async (type: string, bytes: number) => {
    const form = new FormData()
    form.append('file', new Blob([new Uint8Array(bytes)], { type }), '饼干.png')
    return (await (await fetch(`${address}fileupload/qiniu/image`, { method: 'POST', body: form })).json()) as Json
  }
  expect((await upload('text/plain', 9)).message).toBe('只能上传图片')
  expect((await upload('image/png', 1_048_576)).message).toBe('图片大小不能超过1MB')
  const { name, accessUrl: path } = (await upload('image/png', 2_048)).content
  await client.postJson('system/sourceMaterials/batchSaveSourceMaterial', { groupId: '11', paths: [{ name, path }] })
  const found = await client.get('system/sourceMaterials/fetchSourceMaterials', { groupId: '11', 'page.size': 1 })
  expect(found.content.content).toEqual([{ name: '饼干.png', path, groupId: '11', size: 2_048 }])
})

test('a transfer request can be delivered once, and the sender must review the delivery if the accepted quantity differs', async () => {
  const [apply, delivery] = ['SL_BRANCH_TRANSFER_APPLY', 'SL_BRANCH_TRANSFER_DELIVERY']
  const stores = { merchantId: '111', warehouseId: '1111', outMerchantId: '112', outWarehouseId: '1123' }
  const make = async (type: string, voucher: Json, details: Json[] = lines) =>
    (await client.postJson('voucher/vouchers/create', { voucher, details, voucherType: type })).content.voucher as Json
  const audit = (type: string, { id }: Json) =>
    client.post(`voucher/vouchers/${id}/audit`, { voucherType: type, status: 1 })
  const listed = async (type: string, { no }: Json, query: Json) =>
    (await client.get('voucher/vouchers', { voucherType: type, no, ...query })).content.content as Json[]

  const wish = await make(apply, stores)
  expect(await listed(apply, wish, { type: 'APPLY', hasNoDelivery: true })).toEqual([])
  await audit(apply, wish)
  expect(await listed(apply, wish, { type: 'APPLY', hasNoDelivery: true })).toMatchObject([
    { deliveryState: { key: 'NO', text: '未配送' }, outHasBatch: true, hasBatch: false, locationManage: 0 },
  ])
  expect(await listed(apply, wish, { type: 'DELIVERY' })).toEqual([])
  expect(await listed(apply, wish, { outWarehouseId: '1122' })).toEqual([])

  const first = await make(delivery, { ...stores, applyVoucherId: wish.id, confirmState: 'NO' })
  const second = await make(delivery, { ...stores, applyVoucherId: wish.id, confirmState: 'NO' })
  await client.ask('DELETE', `voucher/vouchers/${second.id}?voucherType=${delivery}`)
  expect(await listed(apply, wish, {})).toMatchObject([{ deliverVoucherId: null }])
  const late = await make(delivery, { ...stores, applyVoucherId: wish.id, confirmState: 'NO' })
  expect((await audit(delivery, first)).success).toBe(true)
  expect((await audit(delivery, late)).message).toBe(`调拨申请单【${wish.no}】已配送`)
  expect(await listed(apply, wish, {})).toMatchObject([{ deliverVoucherNo: first.no, hasNoDelivery: false }])

  const step = async (name: string) => {
    const { content, message } = await client.post(`voucher/vouchers/${first.id}/${name}`, { voucherType: delivery })
    return content?.voucher.confirmState.key ?? message
  }
  const came = lines.map(line => ({ ...line, confirmCount: 1 }))
  await client.postJson('voucher/vouchers/confirmSave', { voucher: first, details: came, voucherType: delivery })
  expect([await step('reAudit'), await step('confirm'), await step('confirm')]).toEqual([
    '调拨单不在复审中',
    'RECHECK',
    '调拨单已验收',
  ])
  expect(await step('reAudit')).toBe('FINISH')
})

test('approved documents change the stock, but only on the same desk', async () => {
  const other = await new Client().signIn()
  /** Returns the stock of a product in pieces. Also checks the stock of its box, which contains 24 pieces and is counted in boxes. */
  const stock = async (warehouseId: string, on = client): Promise<number> => {
    const { content } = (await on.get('stock/stocks', { warehouseId, keyword: '苏打饼干' })).content
    const [pieces, boxes] = content.map((one: Json) => one.count)
    expect(boxes).toBeCloseTo(pieces / 24, 3)
    return pieces
  }
  const approve = async (type: string, places: Json, ...details: Json[]): Promise<string> => {
    const voucher = { merchantId: '111', ...places }
    const { id } = (await client.prepare('document', { voucherType: type, voucher, details })).content
    await client.post(`voucher/vouchers/${id}/audit`, { voucherType: type })
    return id
  }
  const pieces = (count: number | string) => ({ goodsItemId: '1041', count })
  const boxes = (count: number, giftCount = 0) => ({ goodsItemId: '1042', count, giftCount })
  const [begun, elsewhere, atCentre] = [await stock('1111'), await stock('1112'), await stock('1011')]
  const here = { warehouseId: '1111' }

  await approve('SL_PURCHASE_ORDER', here, pieces(5))
  // nothing from this purchase was accepted, so the stock stays the same
  await approve('SL_PURCHASE_CONFIRM_TASK', here, pieces(5))
  await approve('SL_STORE_IN', here, boxes(1, 1))
  expect(await stock('1111')).toEqual(begun + 48)
  await approve('SL_STORE_OUT', here, pieces('3'))
  expect(await stock('1111')).toEqual(begun + 45)
  await approve('SL_QUICK_INVENTORY', here, pieces(12), boxes(1))
  expect(await stock('1111')).toEqual(36)
  // this product is a copy of a box, but not a package of the pieces, so their stock stays the same
  await approve('SL_STORE_IN', here, { goodsItemId: '101042', count: 7 })
  expect(await stock('1111')).toEqual(36)
  await approve('SL_TRANSFER', { transferOutId: '1111', transferInId: '1112' }, pieces(40))
  expect([await stock('1111'), await stock('1112')]).toEqual([0, elsewhere + 40])

  const sides = { ...here, centreId: '101', centreWarehouseId: '1011', confirmState: 'NO' }
  const id = await approve('SL_DELIVERY', sides, { ...pieces(6), confirmCount: 5 })
  expect([await stock('1111'), await stock('1011')]).toEqual([0, atCentre - 6])
  await client.post(`voucher/vouchers/${id}/confirm`, { voucherType: 'SL_DELIVERY' })
  expect([await stock('1111'), await stock('1111', other)]).toEqual([5, begun])

  // six pieces were sent and five have arrived; in the review, the sender corrects the quantity to five
  const transfer = 'SL_BRANCH_TRANSFER_DELIVERY'
  const stores = { merchantId: '112', warehouseId: '1121', outMerchantId: '111', outWarehouseId: '1112' }
  const come = { ...pieces(6), confirmCount: 5 }
  const sent = { id: await approve(transfer, stores, come) }
  const review = async (count: number) => {
    const said = { voucher: sent, details: [{ ...come, count }], voucherType: transfer }
    await client.postJson(`voucher/vouchers/${sent.id}/reAuditSave`, said)
    return stock('1112')
  }
  expect(await review(5)).toBe(elsewhere + 34)
  await client.post(`voucher/vouchers/${sent.id}/confirm`, { voucherType: transfer })
  expect([await review(4), await review(5), await review(5)]).toEqual([elsewhere + 36, elsewhere + 35, elsewhere + 35])
  await client.post(`voucher/vouchers/${sent.id}/reAudit`, { voucherType: transfer })
  expect(await review(1)).toBe(elsewhere + 35)

  // counting one batch doesn't change the others
  const withBatches = await stock('1113')
  await approve('SL_QUICK_INVENTORY', { warehouseId: '1113' }, { ...boxes(1), batchId: '1', batchStockCount: 0.5 })
  expect(await stock('1113')).toEqual(withBatches + 12)

  await approve('SL_QUICK_INVENTORY', { warehouseId: '1112' }, pieces(0.3))
  const place = { warehouseId: '1112', goodsId: '1001' }
  const { content } = (await client.get('base/warehouseStorageSpaces/getGoodsStorageSpaces', place)).content
  expect(content.slice(0, 2).map((one: Json) => one.count)).toEqual([0.3, 0])
})

test('the stock of boxes is counted in boxes, but documents receive it in base units', async () => {
  const read = async (path: string, query: Json) => (await client.get(path, { warehouseId: '1114', ...query })).content
  const [{ stockCount }] = await read('goods/goods/selectGoods', { goodsIdStr: '1002' })
  expect(stockCount).toBeGreaterThan(0)
  for (const rows of [
    (await read('stock/stocks', { keyword: '苏打饼干（整箱）' })).content,
    await read('goods/goods/getGoodsStockInfo', { goodsId: '1002' }),
    await read('stock/stockBatchs/getGoodsStockBatchs', { goodsId: '1042' }),
    (await read('base/warehouseStorageSpaces/getGoodsStorageSpaces', { goodsId: '1002' })).content,
  ]) {
    const counts = rows.map(({ count }: Json) => count)
    expect(counts.reduce((sum: number, count: number) => sum + count, 0)).toBeCloseTo(stockCount / 24, 3)
  }
})

test('lookups return the stocks of both stores of a transfer, and only the fields and batches that were requested', async () => {
  const { code, goodsItemId: goodsId } = initialGoods[0]!
  const found = async (query: Json) => (await client.get('goods/goods/selectGoods', query)).content.content[0] as Json
  const sides = { code, type: 'SL_BRANCH_TRANSFER_APPLY', warehouseId: '1113', outWarehouseId: '1123' }
  const row = await found({ ...sides, returnStock: true })
  expect(row.outStockCount).not.toBe(row.stockCount)
  expect(await found(sides)).not.toHaveProperty('stockCount')
  expect(await found({ keyword: code, customerId: '5001' })).toMatchObject({ price: row.purchasePrice * 1.15 })

  const batches = async (merchantId: string, warehouseId: string) =>
    (await client.get('stock/stockBatchs/getGoodsStockBatchs', { goodsId, merchantId, warehouseId })).content as Json[]
  const [own, other] = [await batches('111', '1113'), await batches('112', '1123')]
  expect(own[0]!.batchNo).not.toBe(other[0]!.batchNo)
  expect(own[0]!.price).not.toBe(other[0]!.price)
  expect(await batches('111', '1123')).toEqual([])
})

test('tests can change the status of successful replies', async () => {
  await client.prepare('success', { status: 200 })
  expect(await client.get('voucher/vouchers/create', { voucherType })).toMatchObject({ status: 200, success: true })
  expect((await client.get('voucher/vouchers/1/update')).status).toBe(5000)
})
