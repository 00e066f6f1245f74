// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { Component } from 'vue'
import { $http } from '@/common/http'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { pictures } from '@/platform/pictures'
import { storage } from '@/platform/storage'
import { settle, show } from '@/testing/show'
import * as pickers from '.'
import ColumnSheet from './ColumnSheet.vue'
import Materials from './Materials.vue'
import { MaterialUpload } from './materials'
import UploadMaterials from './UploadMaterials.vue'

const get = vi.spyOn($http, 'get')
const success = vi.fn()
const close = vi.fn()
const openPicker = async (picker: Parameters<typeof show>[0], props: Record<string, unknown> = {}) => {
  const screen = show(picker, { ...props, onSuccess: success, onClose: close })
  await settle()
  return screen
}
const answer = (content: unknown) => get.mockResolvedValue({ status: 2000, content })

beforeEach(() => storage.setJson('info', { excludePrices: ['COST_PRICE'] }))

const record = {
  ...{ id: 7, no: 'N1', name: '甲', supplierId: 8, supplierNo: 'S1', supplierName: '云岭', supplierType: 'LEASE' },
  ...{ branchType: { key: 'STORE', text: '门店' }, groupName: '直营', locationManage: 2, type: { key: 'CONSIGNMENT' } },
  ...{ batchNo: 'B1', voucherNo: 'V1', count: '12.5000', price: 3.25, productTime: '2026-12-01', qualityPeriod: 180 },
  ...{
    linker: '张三',
    phone: '13800000001',
    planName: '批发价',
    goodsId: 41,
    unit: '箱',
    goodsSpec: '500g',
    code: '690',
  },
  ...{ ratio: 12, stockCount: 24, centreStockCount: 60, deliveryPrice: 5.5, state: { key: 'NORMAL' } },
}
const productText = '甲(N1) 690500g/箱'

test.each<[string, Component, Record<string, unknown>, string]>([
  ['an organisation', pickers.SelectMerchant, {}, '1.（N1）甲门店/直营'],
  ['several organisations', pickers.SelectOrganisations, {}, '1.甲 (N1)'],
  ['a warehouse', pickers.SelectWarehouse, {}, '1.（N1）甲（动）'],
  ['a buyer', pickers.SelectPurchase, {}, '( N1 ) 甲'],
  ['a salesperson', pickers.SelectSalesmans, {}, '1.（N1）甲'],
  ['a payment method', pickers.SelectPay, {}, '甲( N1 )'],
  ['a brand', pickers.SelectBrand, {}, '甲'],
  ['a department', pickers.SelectDepartment, {}, '甲'],
  ['a supplier', pickers.SelectSupplier, {}, '1.（N1）甲成本代销商'],
  ['a supplier of one product', pickers.SelectSupplier, { type: 'tiaojia' }, '1.（N1）云岭成本代销商'],
  [
    'a batch, with its cost price hidden',
    pickers.SelectBatch,
    {},
    '批次号：B1单据编号：V1供应商：云岭剩余库存：12.50　价格：--生产日期：2026-12-01保质期：180天',
  ],
  ['a storage location', pickers.SelectStockLocation, { goodsId: '41' }, '1.（N1）甲●数量：12.50'],
  ['a location without the product', pickers.SelectStockLocation, { goodsId: '42' }, '1.（N1）甲数量：12.50'],
  ['a wholesale customer', pickers.SelectClientele, {}, '(N1)甲联系人：张三联系电话：13800000001价格方案：批发价'],
  ['a product', pickers.SelectGoods, {}, productText],
  ['a product with its stock', pickers.SelectGoods, { stockValue: 'centreStockCount' }, `${productText} ( 5 )`],
  [
    'a product to deliver from a centre',
    pickers.SelectGoods,
    { goodsType: 'distribut', stockField: 'centreStockCount' },
    `${productText}5　¥ 5.50`,
  ],
  ['a product to deliver', pickers.SelectGoods, { goodsType: 'distribut' }, `${productText}2　¥ 5.50`],
])('the picker for %s shows what identifies the record, and returns all of it', async (_, picker, props, text) => {
  answer([record])
  const { find, tap } = await openPicker(picker, props)
  const [row] = find('li button')
  for (const dot of find('li i')) dot.textContent = '●'
  expect(row?.textContent).toBe(text)

  row?.click()
  if (picker === pickers.SelectOrganisations) await tap('确定')
  await settle()
  expect([success.mock.lastCall?.[0]].flat()).toEqual([record])
})

test.each([pickers.SelectMerchant, pickers.SelectWarehouse, pickers.SelectPurchase, pickers.SelectStockLocation])(
  'the title of a picker says what it is for',
  async picker => {
    answer([])
    expect((await openPicker(picker, { title: '调入方' })).getTexts('h2, .empty')).toEqual(['选择调入方', '暂无数据'])
  },
)

test('the picker for products marks those in the document, and filters by supplier, category and text', async () => {
  const disabled = { ...record, id: 9, no: 'N9', img: 'a.png', goodsSpec: '', state: { key: 'DISABLED' } }
  let answerLate = () => {}
  get.mockImplementation(async (path, query) => {
    if (!path.includes('Category')) return { status: 2000, content: [record, disabled] }
    if (query?.parentId === 1) await new Promise<void>(resolve => (answerLate = resolve))
    // the children of category 3 have the ids 31 and 32
    const parent = String(query?.parentId ?? '')
    const categories = ['1', '2', '3'].map(no => ({ id: Number(parent + no), name: `类${parent}${no}` }))
    return { status: 2000, content: categories }
  })
  const submitChoice = vi.fn().mockResolvedValueOnce(false)
  const filter = { orderSupplierId: 5, orderSupplierName: '云岭' }
  const props = { tableMap: { N1: {} }, submitChoice, searchForm: filter }
  const { find, getTexts, tap, type } = await openPicker(pickers.SelectGoods, props)
  expect(find('li button').map(({ className }) => className)).toEqual(['choice used', 'choice'])
  expect(find('li button:disabled').map(({ textContent }) => textContent)).toEqual(['甲(N9) 690-/箱'])
  expect([getTexts('nav [aria-pressed=true]'), getTexts('.supplier')]).toEqual([['全部'], ['云岭']])

  const getLastQuery = () => get.mock.calls.filter(([path]) => path === 'goods/goods/selectGoods').at(-1)?.[1]
  await tap('类1')
  await tap('类3')
  // the subcategories of the category that was chosen before arrive late
  answerLate()
  await tap('类32')
  expect(getTexts('[aria-pressed=true]')).toEqual(['类3', '类32'])
  expect(getLastQuery()).toMatchObject({ supplierId: '5', categoryId: 32, 'page.pn': 1, 'page.size': 30 })
  await tap('清除')
  expect(getLastQuery()).toMatchObject({ supplierId: '', categoryId: 32 })
  await tap('类2')
  expect([getTexts('.supplier'), getTexts('[aria-pressed=true]')]).toEqual([['选择供应商'], ['类2', '全部']])
  await type('input', ' 可乐 ')
  await tap('搜索')
  expect(getLastQuery()).toMatchObject({ supplierId: '', categoryId: 2, keyword: '可乐' })

  // the first choice isn't accepted, so the picker stays open
  success.mockClear()
  for (const calls of [0, 1]) {
    find('li button')[0]!.click()
    await settle()
    expect(success).toHaveBeenCalledTimes(calls)
  }
})

test('a category is chosen at any level of the tree, which loads its branches when the user opens them', async () => {
  const node = (id: number, more = {}) => ({ id, name: `类${id}`, no: `N${id}`, parentId: 0, parentIds: '', ...more })
  const top = { id: '0', name: '顶级', no: '', parentId: '', parentIds: '', level: -1, hasChildren: false }
  get.mockResolvedValueOnce({ status: 5000, message: '超时' })
  const { find, getTexts, tap } = await openPicker(pickers.SelectCategory, { excludedId: '2', top })
  answer([node(1, { hasChildren: true }), node(2), node(3)])
  await tap('点击重新加载')
  const getChecked = () => find<HTMLInputElement>('input').map(({ checked }) => checked)
  expect(getTexts('.name')).toEqual(['顶级', '类1', '类3'])
  await tap('确定')
  expect(overlay.toast).toBe('请选择商品分类')

  // after a failed request, a second tap tries again
  get.mockResolvedValueOnce({ status: 5000, message: '无权限' })
  await tap('类1')
  expect([overlay.toast, getTexts('.name').length]).toEqual(['无权限', 3])
  const secret = { level: 1, hasChildren: true, children: [], createAt: 1 }
  answer([node(2), node(12, { ...secret, parentId: 1, parentIds: '1,' })])
  await tap('类1')
  expect(get.mock.lastCall?.[1]).toEqual({ parentId: 1 })
  expect(getTexts('.name')).toEqual(['顶级', '类1', '类12', '类3'])

  find('input')[2]!.dispatchEvent(new Event('change'))
  await settle()
  expect(getChecked()).toEqual([false, false, true, false])
  await tap('确定')
  // the excluded category is also missing further down
  answer([node(2), node(121)])
  await tap('类12')
  expect(getTexts('.name')).toEqual(['顶级', '类1', '类12', '类121', '类3'])
  const chosen = { id: 12, name: '类12', no: 'N12', parentId: 1, parentIds: '1,', level: 1, hasChildren: true }
  expect(success).toHaveBeenLastCalledWith(chosen)
  await tap('类1')
  expect(getTexts('.name')).toEqual(['顶级', '类1', '类3'])
})

test('a complete tree loads nothing, not even for a branch without entries', async () => {
  const branch = { id: '', name: '全部', hasChildren: true, children: [] }
  const { find, tap } = await openPicker(pickers.SelectCategory, { categorys: [branch], noneSync: true })
  await tap('全部')
  expect([get.mock.calls, find('[aria-expanded=true]').length]).toEqual([[], 1])
  // the browser reports no choice of an entry that is already checked
  expect(find<HTMLInputElement>('input')[0]?.checked).toBe(false)
})

test('the picker for a short list marks the current option, and stays open if the choice isn’t accepted', async () => {
  const valueList = ['现金', '转账', '支票'].map((name, at) => ({ name, text: 'x', id: String(at) }))
  const submitChoice = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true)
  const isOptionDisabled = ({ id }: pickers.Option) => id === '2'
  const props = { title: '付款', valueList, labelProp: 'name', chosen: '转账', submitChoice, isOptionDisabled }
  const { find, getTexts, tap } = await openPicker(pickers.SelectCustomer, props)
  expect([getTexts('h2'), getTexts('[aria-current]'), getTexts(':disabled')]).toEqual([
    ['选择付款'],
    ['转账'],
    ['支票'],
  ])
  success.mockClear()
  await tap('现金')
  expect([success.mock.calls, close.mock.calls]).toEqual([[], []])
  await tap('现金')
  expect(success).toHaveBeenCalledWith(valueList[0])
  expect(find('.empty')).toEqual([])
})

test('the picker for organisations counts all of them and the ticked ones', async () => {
  get.mockResolvedValue({ status: 2000, content: { content: [record, { ...record, id: 9, no: 'N9' }], total: 40 } })
  const { find, getTexts, tap } = await openPicker(pickers.SelectOrganisations, { chosen: [{ no: 'N9', name: '乙' }] })
  expect([getTexts('.foot span'), getTexts('[aria-checked=true]')]).toEqual([
    ['机构总数量：40', '已选中数量：1'],
    ['2.甲 (N9)'],
  ])
  const [first, second] = find('li button')
  const tapAt = async (button: HTMLElement, timeStamp: number) => {
    button.dispatchEvent(Object.defineProperty(new MouseEvent('click'), 'timeStamp', { value: timeStamp }))
    await settle()
  }
  await tapAt(first!, 1000)
  // the second half of a double tap is ignored
  await tapAt(first!, 1299)
  expect(getTexts('[aria-checked=true]')).toHaveLength(2)
  await tapAt(first!, 1700)
  await tapAt(second!, 1750)
  expect(getTexts('.foot span')[1]).toBe('已选中数量：0')
  await tap('确定')
  expect(overlay.toast).toBe('请选择调价机构')
})

test('the picker for wholesale customers combines the type on the left with the search text', async () => {
  answer([{ id: 3, name: '餐饮' }])
  const searchForm = { state: 'NORMAL' }
  const { tap, type } = await openPicker(pickers.SelectClientele, { merchantId: '111', searchForm })
  expect(get).toHaveBeenCalledWith('wholesale/customers/queryTypes', { orgId: '111' })
  const query = { pageNum: 1, pageSize: 30, orgId: '111', state: 'NORMAL' }
  expect(get).toHaveBeenCalledWith('wholesale/customers', { ...query, typeId: '', keyword: '' })
  await type('input', ' 王 ')
  await tap('餐饮')
  expect(get).toHaveBeenLastCalledWith('wholesale/customers', { ...query, typeId: 3, keyword: '王' })
  await tap('全部')
  expect(get).toHaveBeenLastCalledWith('wholesale/customers', { ...query, typeId: '', keyword: '王' })
})

test('pictures can be added to the merchant’s library, which is loaded again even after a failed upload', async () => {
  get.mockResolvedValue({ status: 2000, content: [{ name: 'a.png', path: '/a', size: 2048 }] })
  const { getTexts, find, tap } = await openPicker(Materials)
  expect(getTexts('li')).toEqual(['a.png 2.00KB'])
  await tap('上传素材')
  expect(dialogs[0]?.component).toBe(UploadMaterials)
  dialogs[0]?.close()
  await settle()
  expect(get).toHaveBeenCalledTimes(2)
  find('li button')[0]!.click()
  expect(success).toHaveBeenLastCalledWith({ name: 'a.png', path: '/a', size: 2048 })

  vi.spyOn(pictures, 'takePhoto').mockResolvedValue(new File(['1'], 'b.png'))
  vi.spyOn(MaterialUpload.prototype, 'confirmUpload').mockResolvedValueOnce(false).mockResolvedValue(true)
  const upload = await openPicker(UploadMaterials)
  expect(upload.getTexts(':disabled')).toEqual(['上传素材'])
  await upload.tap('拍照')
  await settle()
  expect(upload.find('img')).toHaveLength(1)
  success.mockClear()
  await upload.tap('上传素材')
  expect(success).not.toHaveBeenCalled()
  await upload.tap('上传素材')
  expect(success).toHaveBeenCalledWith(true)
})

test.each<[string, Component, string, string[]]>([
  ['warehouses by their name', pickers.SelectWarehouse, 'a', ['1.（N1）A仓', '2.（N3）甲仓a']],
  [
    'batches by their number, document and supplier',
    pickers.SelectBatch,
    'n1',
    ['批次号：N1', '批次号：B2', '批次号：B3'],
  ],
])('a picker that has the whole list finds %s', async (_, picker, keyword, titles) => {
  const warehouseList = [
    { no: 'N1', name: 'A仓' },
    { no: 'Na', name: '乙仓' },
    { no: 'N3', name: '甲仓a' },
  ]
  answer([
    ...[{ batchNo: 'N1' }, { batchNo: 'B2', voucherNo: 'XN12' }, { batchNo: 'B3', supplierName: 'n1' }],
    ...[{ batchNo: 'B4' }, { supplierName: 'N1' }],
  ])
  const { getTexts, tap, type } = await openPicker(picker, { warehouseList })
  await type('input', ` ${keyword} `)
  await tap('搜索')
  expect(getTexts('li b')).toEqual(titles)
})

test.each([true, false])('a picker with two columns opens with the first entry: %s', async beginsWithFirst => {
  const fetchPage = vi.fn(async () => ({ rows: [record] }))
  const entries = [{ id: 3, name: '金卡' }]
  const props = { title: '', fetchEntries: async () => entries, fetchPage, beginsWithFirst }
  const { getTexts, find } = await openPicker(ColumnSheet, props)
  await settle()
  expect(fetchPage.mock.calls).toEqual([[1, 30, beginsWithFirst ? 3 : '', '']])
  expect([getTexts('[aria-pressed=true]'), find('input')]).toEqual([[beginsWithFirst ? '金卡' : '全部'], []])
})
