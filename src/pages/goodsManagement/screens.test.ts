// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test, vi } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { storage } from '@/platform/storage'
import { SelectGoods } from '@/select-model'
import { answerDialog, openScreen, typeIntoField, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { settle, show } from '@/testing/show'
import CategoryCard from './category/CategoryCard.vue'
import { CategoryList } from './category/category-list'
import GoodsDetail from './goodsDetail/index.vue'
import ProductCollection from './goodsGroup/add.vue'
import PriceAdjustments from './priceAdjustment/index.vue'
import CollectionProducts from './priceAdjustment/ladderPriceAdjust/SortIndex.vue'
import StoreGroups from './StoreGroups.vue'

useStandInServer()
useMemoryTexts()

test.each([
  ['barcodes and units', '1021', '2 云杉优选苏打饼干（整箱） 100002 100g×24 1690100000018 箱(24) 单价 96.3133'],
  ['own prices in each tier', '1022', '2 谷小满黄油曲奇 100005 100g 阶梯价格1：5.42 11.00% 阶梯价格2：5.13 12.00%'],
])('the products of a collection are listed with their %s', async (_, id, secondProduct) => {
  openScreen('/pages/goodsManagement/goodsGroup/add', { id })
  const { getTexts, tap } = show(ProductCollection)
  await vi.waitFor(() => expect(getTexts('.order-row').length).toBeGreaterThan(5))
  await tap('集合明细')
  expect(getTexts('.line')[1]).toBe(secondProduct)
})

test('in a collection, the user finds a product, and changes its prices without affecting others', async () => {
  const details = ['苏打饼干', '黄油曲奇', '夹心饼干'].map((name, at) => ({
    name,
    no: `10${at}`,
    ladderPrice1: 5 + at,
  }))
  const storeProducts = vi.fn<(lines: readonly GoodsLine[]) => void>()
  const group = { name: '饼干', no: 'JH1', details, goodsCount: 3 }
  const { find, getTexts, tap, type } = show(CollectionProducts, { group, levels: [1, 2], storeProducts })
  await type('input', ' 曲奇 ')
  find('form')[0]!.dispatchEvent(new Event('submit'))
  await settle()
  expect(getTexts('.goods')).toEqual(['黄油曲奇 101 阶梯价1：6.00 0.00% 阶梯价2：0.00 0.00%'])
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
  openScreen('/pages/goodsManagement/goodsDetail/index')
  const { find, getTexts, tap } = show(GoodsDetail)
  await Promise.all([tap('选择商品'), answerDialog(SelectGoods, { id: '1001' })])
  await vi.waitFor(() => expect(getTexts('article').length).toBeGreaterThan(1))
  expect(getTexts('.goods')).toMatchInlineSnapshot(`
    [
      "云杉优选苏打饼干（100001） 6901100000003 规格：100g 类别：饼干 品牌：云杉优选 商品类型：普通商品 单位：盒 进项税率：13.00% 销项税率：13.00% 生鲜： 会员： 寄存： 赠送： 改价： 凑增： 折扣： 积分： 议价： 日清： 去皮：",
    ]
  `)
  find('article > button')[1]!.click()
  await settle()
  expect(find('article')[1]!.querySelectorAll('section')).toHaveLength(5)
  expect(find('.fold')).toHaveLength(1)
})

test('users only see the kinds of price adjustments that they may open, always with the same numbers', () => {
  storage.setJson('permissions', [
    'goodsManagement:wxPrice:read',
    'goodsManagement:points:read',
    'retailPriceAdjust:read',
  ])
  openScreen('/pages/goodsManagement/priceAdjustment/index')
  expect(show(PriceAdjustments).getTexts('li')).toEqual(['7. 商城价调整单', '10. 积分兑换调整单'])
})

test('the card of a category shows what is enabled for its products', async () => {
  const row = { id: '11', name: '食品', hasDiscount: true, hasVipPrice: false, hasPoint: null }
  const page = new CategoryList(openScreen('/pages/goodsManagement/category/index'))
  const { find } = show(CategoryCard, { page, row })
  const labels = find('[role=img]').map(icon => icon.getAttribute('aria-label'))
  expect(labels).toEqual(['启用', '禁用', '禁用', '禁用'])
})

test('the chosen groups of stores are ticked, even if the server sends their ids as numbers', () => {
  const { find } = show(StoreGroups, { groups: [{ id: 1 }, { id: 2 }], chosen: ['2'] })
  expect(find('button').map(group => group.getAttribute('aria-checked'))).toEqual(['false', 'true'])
})
