// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test, vi } from 'vitest'
import { type Component, createApp, nextTick } from 'vue'
import type { GoodsLine } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { currentScreen, screenKey } from '@/platform/navigation'
import { storage } from '@/platform/storage'
import { SelectGoods } from '@/select-model'
import { answerDialog, openScreen, typeIntoField, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import CategoryCard from './category/CategoryCard.vue'
import { CategoryList } from './category/category-list'
import GoodsDetail from './goodsDetail/index.vue'
import ProductCollection from './goodsGroup/add.vue'
import PriceAdjustments from './priceAdjustment/index.vue'
import CollectionProducts from './priceAdjustment/ladderPriceAdjust/SortIndex.vue'
import StoreGroups from './StoreGroups.vue'

useStandInServer()
useMemoryTexts()

/** Shows a screen or dialog. Returns functions that find and tap its elements by their text or label. */
function show(component: Component, props = {}, query = {}) {
  openScreen('/pages/goodsManagement/x', query)
  const root = document.createElement('div')
  createApp(component, props).provide(screenKey, currentScreen()!).mount(root)
  const getText = (selector: string) =>
    [...root.querySelectorAll(selector)].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim())
  const tap = async (name: string) => {
    const buttons = [...root.querySelectorAll('button')]
    buttons
      .find(button => button.getAttribute('aria-label') === name || button.textContent.trim().startsWith(name))!
      .click()
    await nextTick()
  }
  return { root, getText, tap }
}

test.each([
  ['barcodes and units', '1021', '2云杉优选苏打饼干（整箱） 100002100g×241690100000018箱(24)单价96.3133'],
  ['own prices in each tier', '1022', '2谷小满黄油曲奇 100005100g阶梯价格1：5.42 11.00%阶梯价格2：5.13 12.00%'],
])('the products of a collection are listed with their %s', async (_, id, secondProduct) => {
  const { getText, tap } = show(ProductCollection, {}, { id })
  await vi.waitFor(() => expect(getText('.order-row').length).toBeGreaterThan(5))
  await tap('集合明细')
  expect(getText('.line')[1]).toBe(secondProduct)
})

test('in a collection, the user finds a product, and changes its prices without affecting others', async () => {
  const details = ['苏打饼干', '黄油曲奇', '夹心饼干'].map((name, at) => ({
    name,
    no: `10${at}`,
    ladderPrice1: 5 + at,
  }))
  const storeProducts = vi.fn<(lines: readonly GoodsLine[]) => void>()
  const group = { name: '饼干', no: 'JH1', details, goodsCount: 3 }
  const { root, getText, tap } = show(CollectionProducts, { group, levels: [1, 2], storeProducts })
  const search = root.querySelector<HTMLInputElement>('input')!
  search.value = ' 曲奇 '
  search.dispatchEvent(new Event('input'))
  root.querySelector('form')?.dispatchEvent(new Event('submit'))
  await nextTick()
  expect(getText('.goods')).toEqual(['黄油曲奇101阶梯价1：6.00 0.00%阶梯价2：0.00 0.00%'])
  await tap('黄油曲奇')
  const popup = (await answerDialog(ControlGood)).popup as LinePopup
  popup.setInitialValues()
  await typeIntoField(popup, 'ladderPrice1', '4', 'enter')
  expect(storeProducts.mock.lastCall?.[0].map(({ ladderPrice1 }) => ladderPrice1)).toEqual([5, '4', 7])
  // In a read-only document, the prices can only be viewed.
  await show(CollectionProducts, { group, levels: [1, 2] }).tap('黄油曲奇')
  const viewed = (await answerDialog(ControlGood)).popup as LinePopup
  expect(viewed.visibleFields.map(({ isEditable }) => isEditable)).toEqual([false, false, false, false])
})

test('the details of a product show its master data, and a tap on an organisation shows more', async () => {
  const { root, getText, tap } = show(GoodsDetail)
  await Promise.all([tap('选择商品'), answerDialog(SelectGoods, { id: '1001' })])
  await vi.waitFor(() => expect(getText('article').length).toBeGreaterThan(1))
  expect(getText('.goods')).toMatchInlineSnapshot(`
    [
      "云杉优选苏打饼干（100001）6901100000003规格：100g类别：饼干品牌：云杉优选商品类型：普通商品单位：盒进项税率：13.00%销项税率：13.00%生鲜：会员：寄存：赠送：改价：凑增：折扣：积分：议价：日清：去皮：",
    ]
  `)
  const [, second] = root.querySelectorAll<HTMLElement>('article > button')
  second!.click()
  await nextTick()
  expect(root.querySelectorAll('article')[1]?.querySelectorAll('section')).toHaveLength(5)
  expect(root.querySelectorAll('.fold')).toHaveLength(1)
})

test('users only see the kinds of price adjustments that they may open, always with the same numbers', () => {
  storage.setJson('permissions', [
    'goodsManagement:wxPrice:read',
    'goodsManagement:points:read',
    'retailPriceAdjust:read',
  ])
  expect(show(PriceAdjustments).getText('li')).toEqual(['7. 商城价调整单', '10. 积分兑换调整单'])
})

test('the card of a category shows what is enabled for its products', async () => {
  const row = { id: '11', name: '食品', hasDiscount: true, hasVipPrice: false, hasPoint: null }
  const page = new CategoryList(openScreen('/pages/goodsManagement/category/index'))
  const { root } = show(CategoryCard, { page, row })
  const labels = [...root.querySelectorAll('[role=img]')].map(icon => icon.getAttribute('aria-label'))
  expect(labels).toEqual(['启用', '禁用', '禁用', '禁用'])
})

test('the chosen groups of stores are ticked, even if the server sends their ids as numbers', () => {
  const { root } = show(StoreGroups, { groups: [{ id: 1 }, { id: 2 }], chosen: ['2'] })
  expect([...root.querySelectorAll('button')].map(group => group.getAttribute('aria-checked'))).toEqual([
    'false',
    'true',
  ])
})
