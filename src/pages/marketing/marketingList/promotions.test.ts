import { expect, test } from 'vitest'
import { today } from '@/common/date-helper'
import { $http } from '@/common/http'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { dialogs } from '@/platform/dialogs'
import { currentScreen, screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { SelectCategory, SelectCustomer, SelectOrganisations } from '@/select-model'
import { answer, enterLine, openEditor, openScreen, say, shown, typeInto, useDesk } from '@/testing/desk'
import type DirectDiscount from './PZJZK/add'
import type { PromotionEditMixin } from './promotion-edit'
import { SelectSchedule } from './schedule'

const desk = useDesk()
const PROMOTIONS = 'marketing/promotionActivity'
const BISCUIT = '6901100000027'
const [wholeStore, biscuits] = ['9003', '9002']

async function opened<Page extends PromotionEditMixin = DirectDiscount>(kind = 'PZJZK', query = {}): Promise<Page> {
  openScreen('/pages/marketing/marketingList/index')
  const page = await openEditor<Page>(`marketing/marketingList/${kind}`, query)
  await page.init()
  return page
}
const row = (page: PromotionEditMixin, label: string) => page.headerRows.find(row => row.label === label)!
const isOpen = (page: PromotionEditMixin, label: string) => row(page, label).enabled?.(page) ?? true
const choose = (page: PromotionEditMixin, label: string, picker: object, choice: unknown) =>
  Promise.all([page.selectDkRow(row(page, label)), answer(picker, choice)])
const sent = async () => (await desk.requests(`${PROMOTIONS}/create`)).filter(({ method }) => method === 'POST')
const stored = async (id: string) => (await $http.get<{ formData: object }>(`${PROMOTIONS}/${id}/update`)).content
const shop = { id: '111', no: '0001', name: '人民路店' }
const named = (page: PromotionEditMixin) => page.apply({ header: { name: '饼干节', merchants: [shop] } })

async function scan(page: PromotionEditMixin, code: string): Promise<LinePopup> {
  void page.scanGoods(code)
  const popup = (await shown(ControlGood)).props.popup as LinePopup
  popup.start()
  popup.focusFirst()
  return popup
}

test('a discount by goods is asked for what it lacks, and goes out as the server wants it', async () => {
  const page = await opened()
  expect([page.form.startTime, page.form.level, page.chosen, page.state]).toEqual([today(), '0', [], '1'])
  page.goAdd()
  expect([overlay.toast, page.pointed]).toEqual(['请输入活动名称', 'name'])
  await page.apply({ header: { name: '饼干节' } })
  page.goAdd()
  expect([overlay.toast, page.pointed]).toEqual(['请选择参与机构', 'hasAllMerchant'])
  const { buttons } = row(page, '参与机构')
  await Promise.all([buttons![0]!.run(page), answer(SelectOrganisations, [shop])])
  page.goAdd()
  expect(page.hasEntry).toBe(false)
  await page.saveOrder('NOAUDIT')
  expect(overlay.toast).toBe('请录入商品')

  // another promotion has it: whoever doesn't want it twice gets no line
  void page.scanGoods(BISCUIT)
  expect(await say(false)).toBe('所选商品存在其他活动，是否继续添加?')
  expect(dialogs).toEqual([])
  const [check] = await desk.requests('validGoodsRepeat')
  expect(check!.query).toEqual({ goodsIds: '1043' })

  const scanned = scan(page, BISCUIT)
  await say(true)
  const popup = await scanned
  await typeInto(popup, 'normalLimit', '3', 'enter')
  await page.saveOrder('NOAUDIT')
  expect([overlay.toast, page.pointedLine]).toEqual(['折扣必须大于0', 0])
  const { line } = await enterLine(page, page.tableData[0]!, { discount: '85', vipDiscount: '150' })
  expect(line).toMatchObject({ goodsId: '1043', discount: '85', vipDiscount: 100, normalLimit: '3' })
  expect(page.moreFigures(line)).toEqual([
    ['普通折扣率：85.00%', '10.80', '9.18'],
    ['会员折扣率：100.00%', '10.80', '10.80'],
  ])

  // limits typed for one rule stay, but only those in force go out
  await choose(page, '设置规则', SelectCustomer, { value: 'daily', text: '设置每日限量' })
  expect(page.tableData[0]).toMatchObject({ normalLimit: '3' })
  const list = screens.at(-2)
  await page.saveOrder('NOAUDIT')
  expect([currentScreen(), overlay.toast]).toEqual([list, '活动保存成功'])
  const [{ body }] = (await sent()) as [{ body: Record<string, unknown> }]
  expect(body).toMatchObject({
    ...{ type: 'PZJZK', state: 'NOAUDIT', platform: 'XCX', sourceType: 'LS', hasPos: true, level: '0' },
    ...{ days: '[]', times: '["00:00:00","23:59:59"]', orderInfos: [{ id: '111', no: '0001' }] },
    details: [{ normalLimit: 0, discount: '85' }],
  })
  expect(body).not.toHaveProperty('weeks')
  expect(JSON.parse(String(body.rules))).toMatchObject({
    range: 'GOODS',
    orderBy: 'daily',
    orderByText: '设置每日限量',
  })
})

test('another range takes the lines and rates with it, or changes nothing at all', async () => {
  const page = await opened('PZJZK', { id: biscuits })
  const before = page.form.rules
  const [, asked] = await Promise.all([choose(page, '活动范围', SelectCustomer, { value: 'CATEGORY' }), say(false)])
  expect(asked).toBe('切换范围将清空表格数据，是否继续?')
  expect([page.form.rules, page.tableData.length, page.state]).toEqual([before, 3, '2'])
  await choose(page, '活动范围', SelectCustomer, { value: 'GOODS', text: '商品' })
  expect([page.form.rules, page.tableData.length, page.state]).toEqual([before, 3, '2'])

  await Promise.all([choose(page, '活动范围', SelectCustomer, { value: 'CATEGORY', text: '类别' }), say(true)])
  expect([page.tableData, page.state, page.pickLabel]).toEqual([[], '1', '选择类别'])
  page.goAdd()
  await page.scanGoods(BISCUIT)
  expect(overlay.toast).toBe(`活动范围是类别，不能录入商品：${BISCUIT}`)
  for (const discount of ['90', '80']) {
    void page.selectGoods()
    await answer(SelectCategory, { id: '11', no: '11', name: '食品' })
    const popup = (await shown(ControlGood)).props.popup as LinePopup
    popup.start()
    await typeInto(popup, 'discount', discount, 'enter')
    dialogs.at(-1)?.end()
  }
  expect(page.tableData.map(line => line.discount)).toEqual(['90', '80'])
  void page.selectGoods()
  await answer(SelectCategory, {})
  expect(dialogs).toEqual([])
})

test('one for the whole store is saved from its header, and keeps its stores and members through a save', async () => {
  const page = await opened('PZJZK', { id: wholeStore })
  const save = () => page.headerBar().find(({ text }) => text === '保存')!
  expect([page.state, save().off]).toEqual(['2', true])
  const rate = (value: string) => row(page, '普通扣率').write!(page, value)
  await rate('0')
  await row(page, '会员扣率').write!(page, '0')
  expect([page.state, save().off]).toEqual(['1', false])
  await save().run()
  expect([overlay.toast, page.pointed]).toEqual(['折扣必须大于0', 'rules.discount'])
  await rate('120')
  await page.apply({ header: { hasAllMerchant: false, merchants: [shop] } })
  await save().run()
  expect(overlay.toast).toBe('活动保存成功')

  const again = await opened('PZJZK', { id: wholeStore })
  expect(again.form.vipTypeList?.map(({ id, name }) => [id, name])).toEqual([
    ['602', '银卡会员'],
    ['603', '金卡会员'],
  ])
  expect(again.chosen).toMatchObject([{ ...shop, merchantId: '111' }])
  expect([again.form.days, again.rules.discount]).toEqual([[8, 18, 28], 100])
  // chosen stores are left out before it is for all of them
  expect(row(again, '参与机构').options?.[0]?.off).toBe(true)
  void row(again, '参与机构').dropNote!(again, 0)
  expect(await say(true)).toBe('是否确认删除该组织机构?')
  await expect.poll(() => again.chosen).toEqual([])
})

test('a copy is a new promotion from the start, or isn’t opened', async () => {
  await desk.order('on', {
    path: `${PROMOTIONS}/create`,
    reply: { status: 5000, success: false, message: '编号已用完' },
  })
  const page = await opened('PZJZK', { id: biscuits, copy: 'true' })
  expect([page.loading, overlay.toast]).toEqual(['failed', '编号已用完'])
  await page.saveOrder('NOAUDIT')
  expect(await sent()).toEqual([])

  await page.init()
  const { id, name, no, issueTime } = page.form
  expect([page.selectId, id, name, issueTime, page.state, page.tableData.length]).toEqual(['', '', '', '', '1', 3])
  expect(no).not.toBe('')
  expect(isOpen(page, '活动名称')).toBe(true)
  await page.apply({ header: { name: '再来一次' } })
  await page.saveOrder('NOAUDIT')
  expect((await sent())[0]!.body).not.toHaveProperty('id')
  expect((await stored(biscuits))?.formData).toMatchObject({ name: '饼干八五折', state: { key: 'ENABLED' } })
})

test('a started one keeps its name and days; one that was started or stopped meanwhile is not written over', async () => {
  const page = await opened('PZJZK', { id: biscuits, edit: 'true' })
  const open = ['活动名称', '活动日期', '长期有效', '有效时段', '参与机构', '设置规则'].filter(label =>
    isOpen(page, label),
  )
  expect([open, page.state]).toEqual([['参与机构', '设置规则'], '2'])
  await enterLine(page, page.tableData[0]!, { discount: '70' })
  await page.saveOrder('NOAUDIT')
  expect((await stored(biscuits))?.formData).toMatchObject({
    state: { key: 'ENABLED' },
    details: [{ discount: '70' }, {}, {}],
  })

  const late = await opened('PZJZK', { id: wholeStore })
  await late.apply({ header: { name: '新名称' } })
  await $http.get(`${PROMOTIONS}/startUsing`, { id: wholeStore })
  await late.saveOrder('NOAUDIT')
  expect([overlay.toast, late.form.name, late.state]).toEqual(['活动已启动，请重新打开后修订', '新名称', '1'])
  await $http.get(`${PROMOTIONS}/stopUsing`, { id: wholeStore })
  expect((await opened('PZJZK', { id: wholeStore })).state).toBe('3')
})

test('rules that can’t be read are not written over; a lost answer is asked about before a second save', async () => {
  await desk.order('on', {
    path: `${wholeStore}/update`,
    merge: true,
    reply: { content: { formData: { rules: '{"range"' } } },
  })
  const broken = await opened('PZJZK', { id: wholeStore })
  expect([broken.loading, overlay.toast]).toEqual(['failed', '活动规则无法读取'])

  const page = await opened('PZJZK', { id: biscuits, copy: 'true' })
  await named(page)
  await desk.order('on', { method: 'POST', path: `${PROMOTIONS}/create`, drop: true })
  await page.saveOrder('NOAUDIT')
  expect(page.unconfirmed).toBe(true)
  void page.saveOrder('NOAUDIT')
  expect(await say(false)).toContain('活动可能已经生成')
  expect(await sent()).toHaveLength(1)
})

test('a schedule says where and when; its promotions are not for ever', async () => {
  const page = await opened()
  await row(page, '长期有效').write!(page, true)
  expect([page.form.endTime?.slice(0, 4), isOpen(page, '活动日期')]).toEqual([
    String(Number(today().slice(0, 4)) + 99),
    false,
  ])
  await choose(page, '活动档期', SelectSchedule, { id: '702', name: '新店开业档期' })
  await expect.poll(() => page.chosen.length).toBe(2)
  expect(page.chosen[0]).toMatchObject({ id: page.chosen[0]!.merchantId })
  expect(page.form).toMatchObject({ hasLongTime: false, hasAllMerchant: false, scheduleId: '702' })
  expect(['活动日期', '长期有效', '参与机构'].filter(label => isOpen(page, label))).toEqual([])
})
