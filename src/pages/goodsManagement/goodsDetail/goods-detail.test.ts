import { expect, test, vi } from 'vitest'
import { getUserInfo } from '@/common/session'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { type GoodsRow, SelectGoods, SelectMerchant } from '@/select-model'
import { answerDialog, useStandInServer } from '@/testing/desk'
import { detailTabs } from './detail-tabs'
import { GoodsDetail } from './goods-detail'

const desk = useStandInServer()

const BISCUIT = '6901100000027'
const LOOKUP = 'goods/goods/selectGoods'
const DETAIL = 'goods/goods/getGoodsDetail'
const STOCK = 3

const loaded = (page: GoodsDetail) => vi.waitUntil(() => page.activeList?.status === 'nomore')

test('a code shows its product, an unknown code clears the screen, and an error message leaves the screen as it is', async () => {
  const page = new GoodsDetail()
  expect(await page.findAndShowProduct(BISCUIT)).toBe(true)
  expect(page.goods?.code).toBe(BISCUIT)
  expect(page.activeList?.rows.length).toBeGreaterThan(10)
  expect((await desk.getRequests(LOOKUP))[0]?.query).toEqual({ word: BISCUIT, keyword: BISCUIT })
  expect(overlay).toMatchObject({ toast: '操作成功', tone: 'success' })

  page.toggleRowExpansion(2)
  expect(page.expandedIndex).toBe(2)
  page.toggleRowExpansion(2)
  expect(page.expandedIndex).toBe(-1)

  for (const path of [LOOKUP, DETAIL]) {
    await desk.sendCommand('on', { path, reply: { status: 5000, success: false, message: '无权查看' } })
    expect(await page.findAndShowProduct('100001')).toBe(true)
    expect(overlay).toMatchObject({ toast: '无权查看', tone: 'failure' })
    expect(page.goods?.code).toBe(BISCUIT)
  }

  // If no code matches exactly, the first product that the server has found is shown.
  await page.findAndShowProduct('曲奇')
  expect(page.goods?.name).toContain('曲奇')

  expect(await page.findAndShowProduct('nothing has this')).toBe(true)
  expect(overlay.toast).toBe('暂无此商品：nothing has this')
  expect([page.goods, page.activeList]).toEqual([undefined, undefined])
})

test.each([LOOKUP, DETAIL])('without a response, the product stays and the code can be retried: %s', async path => {
  const page = new GoodsDetail()
  await page.findAndShowProduct(BISCUIT)
  await desk.sendCommand('on', { path, drop: true })
  expect(await page.findAndShowProduct('100001')).toBe(false)
  expect(page.goods?.code).toBe(BISCUIT)
})

test.each([LOOKUP, DETAIL])('the last scan counts, even if an earlier response comes later: %s', async path => {
  const page = new GoodsDetail()
  await desk.sendCommand('on', { path, delay: 300 })
  const first = page.findAndShowProduct('100001')
  await vi.waitUntil(async () => (await desk.getRequests(path)).length === 1)
  await page.findAndShowProduct(BISCUIT)
  await first
  expect(page.goods?.code).toBe(BISCUIT)
})

test('after a change of the product, the open tab shows the new rows, filtered by the current search', async () => {
  const page = new GoodsDetail()
  await page.findAndShowProduct(BISCUIT)
  await Promise.all([
    page.searchForm.chooseFieldValue(page.searchForm.fields[0]!),
    answerDialog(SelectMerchant, { id: '112', name: '解放路店' }),
  ])
  page.selectTab(STOCK)
  await loaded(page)
  const before = page.activeList!.rows
  expect(page.searchForm.fields.filter(({ isShown }) => isShown?.() ?? true)).toHaveLength(2)
  expect(new Set(before.map(row => row.merchantName))).toEqual(new Set(['解放路店']))

  await Promise.all([page.chooseProduct(), answerDialog(SelectGoods, { id: '1005' } as GoodsRow)])
  await loaded(page)
  expect(page.goods?.id).toBe('1005')
  expect(page.activeList!.rows.map(row => row.merchantName)).toEqual(before.map(row => row.merchantName))
  expect(page.activeList!.rows).not.toEqual(before)

  // The response with the product contains the rows of the first tab for all organisations, so they must be filtered as well.
  page.tabIndex = 0
  await page.findAndShowProduct(BISCUIT)
  await loaded(page)
  // The only row is expanded.
  expect([page.activeList!.rows.length, page.expandedIndex]).toEqual([1, 0])

  await desk.sendCommand('on', { path: 'getGoodsStockInfo', reply: { status: 5000, message: '无权查看库存' } })
  page.selectTab(STOCK)
  await vi.waitUntil(() => page.activeList?.status !== 'loading')
  expect(page.activeList).toMatchObject({ status: 'failed', errorMessage: '无权查看库存' })
})

test.each([
  ['PURCHASE_PRICE', ['进货价', '采购进价']],
  ['DELIVERY_PRICE', ['配送价1', '配送价2', '配送价3', '成本均价']],
  ['COST_PRICE', ['成本均价', '库存金额', '库存金额（未税）']],
])('users who may not see %s find it on no tab', (kind, labels) => {
  storage.setJson('info', { ...getUserInfo(), excludePrices: [kind] })
  const facts = detailTabs.flatMap(view => view.sections.flatMap(section => section.infos))
  const hidden = facts.filter(fact => fact.text?.({}) === '--' && !['经销方式', '类型'].includes(fact.label))
  expect([...new Set(hidden.map(({ label }) => label))]).toEqual(labels)
})
