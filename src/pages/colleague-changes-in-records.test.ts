import { expect, test } from 'vitest'
import { $http } from '@/common/http'
import type { Screen } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import type { RecordEdit } from '@/records/record-edit'
import { answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { ProductCollectionEdit } from './goodsManagement/goodsGroup/group-edit'
import { GoodsEdit } from './goodsManagement/lsGoods/goods-edit'
import { ApplicationEdit } from './goodsManagement/newGoodApplication/application-edit'
import { LabelDesigner } from './printTemplate/designer'
import { CustomerEdit } from './wholeaseManagement/clientele/customer-edit'

const desk = useStandInServer()

type Fields = Record<string, unknown>
/** Returns the products of a collection, each with the fields in `changed`. */
const goods = async (id: string, changed: Fields) => {
  const { content } = await $http.get<{ formData: { details: Fields[] } }>(`goods/goodsLadderGroups/${id}/update`)
  return { details: content!.formData.details.map(line => ({ ...line, ...changed })) }
}
const label = JSON.stringify([{ type: 'unit', title: '单位', x: 9, y: 9 }])
const store = [{ merchantId: '112', merchantName: '解放路店' }]

test('saving a product keeps the price and the stores that documents have changed since the product was opened', async () => {
  const page = new GoodsEdit(openScreen('/pages/x/add', { id: '1001' }))
  await page.getData()
  const address = 'goods/goods/1001/update'
  const read = async () => (await $http.get<{ formData: Fields }>(address)).content!.formData
  await desk.sendCommand('on', {
    method: 'GET',
    path: address,
    merge: true,
    reply: { content: { formData: { vipPrice: 4.9 }, optionData: { groupIds: [] } } },
  })
  page.setFields({ spare4: '新备注' })
  // the barcodes are edited outside of the form
  page.codeList = [...page.codeList, '6901234567892']
  const code = page.codeList.join()
  await page.saveGoods()
  expect([overlay.toast, await read()]).toMatchObject(['保存成功', { vipPrice: 4.9, spare4: '新备注', code }])
  expect((await desk.getRequests(address)).find(({ method }) => method === 'PUT')?.body.groupList).toEqual([])
})

test("a save keeps a colleague's changes, except those of fields that the user's own choice has set", async () => {
  /** Saves a record after a colleague has changed `formData` in the meantime. Returns the request body. */
  const sent = async <Page extends RecordEdit<object>>(
    page: Page,
    changed: Parameters<Page['setFields']>[0],
    formData: Fields,
    ...answers: Promise<unknown>[]
  ) => {
    await page.getData()
    page.setFields(changed)
    const path = `${page.selectId}/update`
    await desk.sendCommand('on', { method: 'GET', path, merge: true, reply: { content: { formData } } })
    await Promise.all([page.saveGoods(), ...answers])
    return (await desk.getRequests(path)).filter(({ method }) => method === 'PUT').at(-1)?.body
  }
  const screen = (id: string) => openScreen('/pages/x/add', { id })
  const stopped = { state: { key: 'DISABLED', text: '禁用' } }
  expect(await sent(new ProductCollectionEdit(screen('1022')), { name: '新名称' }, stopped)).toMatchObject({
    name: '新名称',
    state: 'DISABLED',
    stateText: '禁用',
  })

  const customer = async (changed: Fields, colleagues: Fields) => {
    const formData = { balanceMode: 'OTHER', settlePeriod: 30 }
    await desk.sendCommand('on', { method: 'GET', path: '5003/update', merge: true, reply: { content: { formData } } })
    return sent(new CustomerEdit(screen('5003')), changed, colleagues, answerQuestion(true))
  }
  const weekly = { balanceMode: 'WEEK', settlePeriod: 7 }
  expect(await customer({ name: '新名称' }, weekly)).toMatchObject({ name: '新名称', ...weekly })
  // the user's choice of monthly payment includes the period, even if that was 30 days before
  const monthly = { balanceMode: 'MONTH', settlePeriod: 30 }
  expect(await customer(monthly, { settlePeriod: 10 })).toMatchObject(monthly)
})

type Changed = Fields | Promise<Fields>
test.each<[what: string, new (screen: Screen) => RecordEdit<object>, id: string, () => Changed, () => Changed]>([
  ['a picture', GoodsEdit, '1001', () => ({ shelfFace: 9 }), () => ({ img: 'new.png' })],
  ['barcodes', GoodsEdit, '1001', () => ({ price: '5.700' }), () => ({ code: '6901234567892' })],
  ['a category', GoodsEdit, '1001', () => ({ stockCount: 9 }), () => ({ categoryId: '9', categoryName: '新分类' })],
  ['an application', ApplicationEdit, '6001', () => ({ checkTime: 'now' }), () => ({ img: 'new.png' })],
  // documents change the prices in a stored collection
  [
    'a collection',
    ProductCollectionEdit,
    '1022',
    () => goods('1022', { ladderPrice1: 9 }),
    () => ({ remark: '新备注' }),
  ],
  ['a label', LabelDesigner, 'label-1', () => ({ hasDef: false }), () => ({ details: label })],
  [
    'organisations',
    CustomerEdit,
    '5003',
    () => ({ allAmount: 9 }),
    () => ({ orgRange: 1, organizationRelations: store }),
  ],
])("%s: a save asks about a colleague's change, but not about an automatic one", async (...kind) => {
  const [, Edit, id, byItself, byColleague] = kind
  const save = async (changed: Changed, ...answers: Promise<unknown>[]) => {
    const page = new Edit(openScreen('/pages/x/add', { id }))
    await page.getData()
    const reply = { content: { formData: await changed } }
    await desk.sendCommand('on', { method: 'GET', path: `${id}/update`, merge: true, reply })
    await Promise.all([page.saveGoods(), ...answers])
    return overlay.toast
  }
  expect(await save(byColleague(), answerQuestion(false))).toBe('')
  expect(await save(byItself())).toMatch('成功')
})
