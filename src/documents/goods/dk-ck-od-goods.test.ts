// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createApp, nextTick } from 'vue'
import type { ExceptionDetails } from '@/common/voucher'
import DkCkOdGoods from './DkCkOdGoods.vue'
import { copyMasterDataToLines, findProductExceptions, separateInvalidProducts } from './exception-goods'

function show(changeData: ExceptionDetails, authorityClean = true) {
  const heard = { apply: vi.fn(), confirmRemoval: vi.fn().mockResolvedValue(true), success: vi.fn(), close: vi.fn() }
  const root = document.createElement('div')
  const { apply, confirmRemoval, success: onSuccess, close: onClose } = heard
  createApp(DkCkOdGoods, { changeData, authorityClean, apply, confirmRemoval, onSuccess, onClose }).mount(root)
  const button = (text: string) => [...root.querySelectorAll('button')].find(one => one.textContent?.trim() === text)
  return { ...heard, button, root }
}

const changed = { id: 'c', name: '酱油', detailName: '老抽' }

test('clearing returns invalid products and groups separately, and changed products unless their changes were applied', async () => {
  const details = { dels: [{ id: 'd' }], mDels: [{ id: 'm' }], baseInfo: [changed], ladderGroups: [{ id: 'd' }] }
  const sheet = show(details)
  sheet.confirmRemoval.mockResolvedValueOnce(false)
  sheet.button('一键清除无效商品')!.click()
  await nextTick()
  expect(sheet.success).not.toHaveBeenCalled()
  sheet.button('一键清除无效商品')!.click()
  await nextTick()
  expect(sheet.success).toHaveBeenLastCalledWith({ goods: ['d', 'm', 'c'], groups: ['d'] })
  sheet.button('应用至单据')!.click()
  await nextTick()
  expect(sheet.apply).toHaveBeenCalledWith([changed])
  expect(sheet.close).not.toHaveBeenCalled()
  sheet.button('一键清除无效商品')!.click()
  await nextTick()
  expect(sheet.success).toHaveBeenLastCalledWith({ goods: ['d', 'm'], groups: ['d'] })
})

test('if only master data has changed, applying the changes closes the sheet', () => {
  const sheet = show({ dels: [], baseInfo: [changed] })
  sheet.button('应用至单据')!.click()
  expect(sheet.close).toHaveBeenCalledOnce()
})

test('without the permission to clear products, the user can only go back', () => {
  const sheet = show({ dels: [{ id: 'd' }], baseInfo: [changed] }, false)
  expect([sheet.button('应用至单据'), sheet.button('一键清除无效商品')]).toEqual([undefined, undefined])
  sheet.button('返回')!.click()
  expect(sheet.close).toHaveBeenCalledOnce()
})

test('the sheet lists each product with its problem, and what has changed in its data', () => {
  const row = (name: string) => ({ id: name, name, no: `${name}1`, code: '', goodsSpec: '' })
  const kinds = ['dels', 'logicDels', 'ladderGoods', 'bigRatios', 'bindBig', 'unBindBig', 'bigChange']
  const others = ['disabledStates', 'stopbuyStates', 'mDels', 'ladderGroups']
  const details = Object.fromEntries([...kinds, ...others].map(kind => [kind, [row(kind)]]))
  const baseInfo = [{ ...changed, code: '6902', detailCode: '6901', no: 'J1', unit: '瓶', goodsSpec: '1L' }]
  const exceptions = findProductExceptions({ ...details, baseInfo, other: [1], empty: [] })!
  const texts = [...show(exceptions).root.querySelectorAll('li')].map(({ textContent }) => textContent)
  expect(texts).toEqual([
    ...['dels（dels1）', 'logicDels（logicDels1）', 'ladderGoods（ladderGoods1）'],
    ...['bigRatios（bigRatios1）商品包含小单位数量发生变化', 'bindBig（bindBig1）商品已做大单位绑定'],
    ...['unBindBig（unBindBig1）商品大包装关系已解绑', 'bigChange（bigChange1）商品绑定的小单位发生变化'],
    ...['disabledStates（disabledStates1）淘汰', 'stopbuyStates（stopbuyStates1）停购', 'mDels（mDels1）总部禁用'],
    '原条码：6901现条码：6902编号：J1原名称：老抽现名称：酱油单位：瓶规格：1L',
    'ladderGroups（ladderGroups1）',
  ])
  expect([findProductExceptions({ dels: [], other: [1] }), findProductExceptions(undefined)]).toEqual([
    undefined,
    undefined,
  ])
})

test('a reported id is that of a product, a package or a line, as a number or a text', () => {
  const lines = [
    { id: '1', goodsId: '11', goodsItemId: '21', name: '盐', price: 2 },
    { id: '2', goodsId: '12', goodsItemId: '1', name: '糖', price: 3 },
    { id: '3', goodsId: '13', goodsItemId: '23', name: '醋', price: 4 },
    { id: '4', name: '油', price: 5 },
    { id: '5', goodsId: '11', goodsItemId: '21', name: '盐', price: 0 },
  ]
  const [salt, sugar, vinegar, oil, freeSalt] = lines
  // "1" is the id of a line, but also that of a package, which is more likely
  const ids = [11, 1, 4] as never as string[]
  expect(separateInvalidProducts(lines, ids)).toEqual({
    invalidLines: [salt, sugar, oil, freeSalt],
    validLines: [vinegar],
  })
  const data = { no: 'C1', code: '69', name: '陈醋', goodsSpec: '500ml', unit: '瓶' }
  const product = { id: 13, ...data, price: 9 }
  expect(copyMasterDataToLines(lines, [product as never])).toEqual([
    salt,
    sugar,
    { ...vinegar, ...data },
    oil,
    freeSalt,
  ])
})
