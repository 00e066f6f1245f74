// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ExceptionDetails } from '@/common/voucher'
import { show } from '@/testing/show'
import DkCkOdGoods from './DkCkOdGoods.vue'
import { copyMasterDataToLines, findProductExceptions, separateInvalidProducts } from './exception-goods'

function showSheet(changeData: ExceptionDetails, authorityClean = true) {
  const listeners = { onSuccess: vi.fn(), onClose: vi.fn() }
  const actions = { apply: vi.fn(), confirmRemoval: vi.fn().mockResolvedValue(true) }
  const sheet = show(DkCkOdGoods, { changeData, authorityClean, ...actions, ...listeners })
  return { ...sheet, ...actions, ...listeners }
}

const changed = { id: 'c', name: '酱油', detailName: '老抽' }

test('clearing returns invalid products and groups separately, and changed products unless their changes were applied', async () => {
  const details = { dels: [{ id: 'd' }], mDels: [{ id: 'm' }], baseInfo: [changed], ladderGroups: [{ id: 'd' }] }
  const sheet = showSheet(details)
  sheet.confirmRemoval.mockResolvedValueOnce(false)
  await sheet.tap('一键清除无效商品')
  expect(sheet.onSuccess).not.toHaveBeenCalled()
  await sheet.tap('一键清除无效商品')
  expect(sheet.onSuccess).toHaveBeenLastCalledWith({ goods: ['d', 'm', 'c'], groups: ['d'] })
  await sheet.tap('应用至单据')
  expect(sheet.apply).toHaveBeenCalledWith([changed])
  expect(sheet.onClose).not.toHaveBeenCalled()
  await sheet.tap('一键清除无效商品')
  expect(sheet.onSuccess).toHaveBeenLastCalledWith({ goods: ['d', 'm'], groups: ['d'] })
})

test('if only master data has changed, applying the changes closes the sheet', async () => {
  const sheet = showSheet({ dels: [], baseInfo: [changed] })
  await sheet.tap('应用至单据')
  expect(sheet.onClose).toHaveBeenCalledOnce()
})

test('without the permission to clear products, the user can only go back', async () => {
  const sheet = showSheet({ dels: [{ id: 'd' }], baseInfo: [changed] }, false)
  expect(sheet.getButtonLabels()).toEqual(['关闭', '返回'])
  await sheet.tap('返回')
  expect(sheet.onClose).toHaveBeenCalledOnce()
})

test('the sheet lists each product with its problem, and what has changed in its data', () => {
  const row = (name: string) => ({ id: name, name, no: `${name}1`, code: '', goodsSpec: '' })
  const kinds = ['dels', 'logicDels', 'ladderGoods', 'bigRatios', 'bindBig', 'unBindBig', 'bigChange']
  const others = ['disabledStates', 'stopbuyStates', 'mDels', 'ladderGroups']
  const details = Object.fromEntries([...kinds, ...others].map(kind => [kind, [row(kind)]]))
  const baseInfo = [{ ...changed, code: '6902', detailCode: '6901', no: 'J1', unit: '瓶', goodsSpec: '1L' }]
  const exceptions = findProductExceptions({ ...details, baseInfo, other: [1], empty: [] })!
  expect(showSheet(exceptions).getTexts('li')).toEqual([
    ...['dels（dels1）', 'logicDels（logicDels1）', 'ladderGoods（ladderGoods1）'],
    ...['bigRatios（bigRatios1） 商品包含小单位数量发生变化', 'bindBig（bindBig1） 商品已做大单位绑定'],
    ...['unBindBig（unBindBig1） 商品大包装关系已解绑', 'bigChange（bigChange1） 商品绑定的小单位发生变化'],
    ...['disabledStates（disabledStates1） 淘汰', 'stopbuyStates（stopbuyStates1） 停购', 'mDels（mDels1） 总部禁用'],
    '原条码：6901 现条码：6902 编号：J1 原名称：老抽 现名称：酱油 单位：瓶 规格：1L',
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
