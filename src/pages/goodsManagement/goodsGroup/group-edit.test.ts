import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { type GoodsLine, NEW_LINE } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { SelectCustomer, SelectGoods } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  openScreen,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import { ProductCollectionEdit } from './group-edit'
import { findTierErrors, type TierValues } from './levels'

const desk = useStandInServer()

const rising = { ladderCount1: '5', ladderCount2: '10', ladderCount3: '20' }
const falling = { ladderPrice1: '9.5', ladderPrice2: '9', ladderPrice3: '8.5' }
const on = { hasLadder1: true, hasLadder2: true, hasLadder3: true }

test.each<[string, TierValues, string[]]>([
  ['in order', { ladderPoint1: 10, ladderPoint2: 12, ladderPoint3: 15 }, []],
  ['quantities as strings', { ladderCount1: '9', ladderCount2: '10' }, []],
  ['equal quantities', { ladderCount2: '5' }, ['阶梯数量2要大于阶梯数量1']],
  ['a more expensive level', { ladderPrice3: '9' }, ['阶梯价格3要小于阶梯价格2']],
  ['a level with a price of 0', { ladderPrice2: '0.00' }, ['阶梯价格2不能为0', '阶梯价格3要小于阶梯价格2']],
  ['a level without a price', { ladderPrice2: '' }, ['阶梯价格2不能为0', '阶梯价格3要小于阶梯价格2']],
  ['equal rates', { ladderPoint1: 10, ladderPoint3: '10.0' }, ['阶梯扣率1与阶梯扣率3的值不能相同']],
  ['a wrong level that is switched off', { ladderCount2: '30', hasLadder2: false }, []],
])('validation errors of quantity tiers: %s', (_, values, texts) => {
  const slips = findTierErrors({ ...rising, ...falling, ...on, ...values }, [1, 2, 3], 'LADDER')
  expect(slips.map(({ message }) => message)).toEqual(texts)
})

test('a new collection is saved with what the user has chosen', async () => {
  // the server may send ids as numbers
  const groupList = [
    { id: 1, name: '直营店' },
    { id: 2, name: '加盟店' },
  ]
  const reply = { content: { optionData: { groupList } } }
  await desk.sendCommand('on', { method: 'GET', path: 'goodsLadderGroups/create', merge: true, reply })
  const page = await open()
  page.setFields({ no: 'JH902', name: '饼干', type: 'LADDER', hasLadder1: true })
  await page.saveGoods()
  // After an attempt to save, the form shows the errors of all fields.
  expect((['ladderCount1', 'ladderPrice1'] as const).map(field => page.findVisibleTierError(field))).toEqual([
    '阶梯数量1不能为0',
    '阶梯价格1不能为0',
  ])
  page.setFields({ ladderCount1: '3', ladderPrice1: '9', valueUnit: 1 })
  const unitRow = page.tabs[0]!.sections![0]!.rows.find(({ field }) => field === 'valueUnitText')!
  await Promise.all([page.selectDkRow(unitRow), answerDialog(SelectCustomer, { key: '0', text: '斤' })])
  expect(page.form).toMatchObject({ valueUnit: 0, valueUnitText: '斤' })
  page.toggleStoreGroupSelection('2')
  for (const _ of [1, 2]) {
    void page.toSelectGood()
    await answerDialog(SelectGoods, await goods('100001'))
  }
  await vi.waitFor(() => expect(page.tableData).toHaveLength(2))
  page.deleteOne(page.tableData[1]!)
  await page.saveGoods()
  expect((await desk.getRequests('goodsLadderGroups/create')).at(-1)?.body).toMatchObject({
    ...{ no: 'JH902', type: 'LADDER', state: 'NORMAL', ladderPrice1: '9', details: [{ no: '100001' }] },
    groupList: [{ id: 2 }],
  })
})

test('changing one field of a stored collection leaves all others as they were', async () => {
  const stored = await open('1021')
  const { details, groupList: storedGroups, ...form } = stored.form
  stored.setFields({ remark: '春节' })
  await stored.saveGoods()
  const { body } = (await desk.getRequests('1021/update')).at(-1)!
  expect(body).toEqual({ ...form, remark: '春节', groupList: storedGroups, details: stored.tableData })
  expect([storedGroups?.length, stored.tableData.length]).toEqual([2, 3])
})

test('missing prices of its products don’t prevent the save of a stored collection', async () => {
  // only documents can change these prices
  const single = await open('1022')
  void single.openControl(single.tableData[0]!, 0)
  expect([single.hasPricePerProduct, dialogs]).toEqual([true, []])
  single.tableData = single.tableData.map(line => ({ ...line, ladderPrice1: 0 }))
  await single.saveGoods()
  expect(overlay.toast).toBe('保存成功')
})

async function open(id = ''): Promise<ProductCollectionEdit> {
  const page = new ProductCollectionEdit(openScreen('/pages/goodsManagement/goodsGroup/add', { id }))
  await page.getData()
  return page
}
const pickType = async (page: ProductCollectionEdit) => {
  const rows = page.tabs[0]?.sections?.[0]?.rows ?? []
  await page.selectDkRow(rows.find(({ field }) => field === 'typeText')!)
}
const goods = async (code: string) =>
  (await $http.get<{ content: GoodsLine[] }>('goods/goods/selectGoods', { word: code })).content!.content[0]!

test('a collection whose products have their own prices can be created, and renamed later', async () => {
  const page = await open()
  const told = async () => {
    await page.saveGoods()
    return overlay.toast
  }
  expect(await told()).toBe('请输入集合编号')
  page.setFields({ no: 'JH900', name: '春节饼干' })
  page.setTierValue('ladderCount1', '3')
  await Promise.all([pickType(page), answerDialog(SelectCustomer, { key: 'LADDER', text: '统一阶梯价格' })])
  expect(page.form).toMatchObject({ typeText: '统一阶梯价格', ladderCount1: '3' })
  await Promise.all([pickType(page), answerDialog(SelectCustomer, { key: 'SINGLE_LADDER', text: '独立阶梯价格' })])
  expect(await told()).toBe('请选择该商品适用的门店分组')
  page.toggleStoreGroupSelection('1')
  expect(await told()).toBe('至少选择一条阶梯价格')
  page.setFields({ hasLadder1: true, hasLadder2: true })
  page.setTierValue('ladderCount1', '5')
  page.setTierValue('ladderCount2', '4')
  expect([await told(), page.findVisibleTierError('ladderCount2')]).toEqual([
    '阶梯数量2要大于阶梯数量1',
    '阶梯数量2要大于阶梯数量1',
  ])
  page.setTierValue('ladderCount2', '8')
  expect(page.findVisibleTierError('ladderCount2')).toBeUndefined()

  void page.toSelectGood()
  await answerDialog(SelectGoods, await goods('100001'))
  const popup = (await waitForDialog(ControlGood)).props.popup as LinePopup
  popup.setInitialValues()
  await typeIntoField(popup, 'ladderPrice1', '4', 'enter')
  expect(overlay.toast).toBe('请输入商品的阶梯价格2')
  await typeIntoField(popup, 'ladderPrice2', '4', 'enter')
  expect(overlay.toast).toBe('商品的阶梯价2要小于阶梯价1')
  await typeIntoField(popup, 'ladderPoint1', '150')
  await typeIntoField(popup, 'ladderPrice2', '3.5', 'enter')
  expect(page.tableData).toMatchObject([{ no: '100001', ladderPrice1: '4', ladderPrice2: '3.5', ladderPoint1: 100 }])
  // Adding a product again replaces its prices. The product needs a price for every tier, even for one that was switched on later.
  await page.confirmEdit({ ...page.tableData[0], ladderPrice1: '4.5' }, NEW_LINE)
  expect(page.tableData).toMatchObject([{ ladderPrice1: '4.5' }])
  page.setFields({ hasLadder3: true, ladderCount3: '20' })
  expect(await told()).toBe('云杉优选苏打饼干：请输入商品的阶梯价格3')
  page.setFields({ hasLadder3: false })

  await page.saveGoods()
  const made = (await desk.getRequests('goodsLadderGroups/create')).at(-1)?.body
  expect(made.groupList.map(({ id }: { id: unknown }) => String(id))).toEqual(['1'])
  const { content } = await $http.get<{ content: { id: string }[] }>('goods/goodsLadderGroups', { keyword: 'JH900' })
  const stored = await open(content!.content[0]!.id)
  expect(stored.tableData).toMatchObject([{ ladderPrice2: '3.5' }])
  stored.setFields({ name: '元宵饼干' })
  await stored.saveGoods()
  expect([overlay.toast, (await desk.getRequests('/update')).at(-1)?.body.name]).toEqual(['保存成功', '元宵饼干'])
})

test('choosing another type removes the products and prices, after a question', async () => {
  const page = await open()
  page.tableData = [await goods('100001')]
  page.setFields({ hasLadder1: true })
  void page.toSelectGood()
  const { submitChoice } = await answerDialog(SelectGoods)
  const again = (submitChoice as (row: GoodsLine) => unknown)(page.tableData[0]!)
  expect([await answerQuestion(false), await again]).toEqual(['当前商品已存在,您确定要添加吗?', false])
  page.setFields({ ladderCount1: 5, minCount: 3, hasLadder1: true })
  const change = () =>
    Promise.all([pickType(page), answerDialog(SelectCustomer, { key: 'COUNT_LADDER', text: '件数阶梯价格' })])
  const [, question] = await Promise.all([change(), answerQuestion(false)])
  expect([question, page.tableData.length]).toEqual(['切换集合类型将清空集合档案明细,是否继续?', 1])
  await Promise.all([change(), answerQuestion(true)])
  expect([page.tableData.length, page.form]).toMatchObject([0, { ladderCount1: 0, minCount: 0, hasLadder1: true }])
})

test('a quantity tier that the server has switched on counts even if the form shows no tiers', async () => {
  const formData = { no: 'JH901', name: '饼干', type: 'LADDER', state: 'NORMAL', hasLadder1: true }
  const reply = { status: 2000, content: { formData, settings: { goodsLadderLevel: '0' } } }
  await desk.sendCommand('on', { method: 'GET', path: 'goodsLadderGroups/create', reply })
  const page = await open()
  page.toggleStoreGroupSelection('1')
  void page.toSelectGood()
  await answerDialog(SelectGoods, await goods('100001'))
  await page.saveGoods()
  expect(overlay.toast).toBe('保存成功')
})
