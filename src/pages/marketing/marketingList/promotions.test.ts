import { expect, test, vi } from 'vitest'
import { DateHelper, getToday } from '@/common/date-helper'
import { $http } from '@/common/http'
import { getUserInfo } from '@/common/session'
import { EDITING, type GoodsLine, NEW_LINE, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import GoodsLineRow from '@/documents/editor/GoodsLineRow.vue'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import DocumentCard from '@/documents/list/DocumentCard.vue'
import { createDocumentList } from '@/documents/list/document-list'
import { getEditorDrafts } from '@/forms/drafts'
import FormRows from '@/forms/FormRows.vue'
import { dialogs } from '@/platform/dialogs'
import { currentScreen, screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import {
  SelectBrand,
  SelectCategory,
  SelectCustomer,
  SelectDepartment,
  SelectOrganisations,
  SelectSupplier,
} from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  openScreen,
  type TypedValues,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { describePopup, renderLines } from '@/testing/rendered-lines'
import PromotionList from './index'
import type SpendAndReduce from './PMJ/add'
import type SpendAndDiscount from './PMZ/add'
import type SpecialPrices from './PZJTJ/add'
import type DirectDiscount from './PZJZK/add'
import type { PromotionRange } from './promotion'
import type { PromotionEditMixin } from './promotion-edit'
import { SelectSchedule } from './schedule'

const desk = useStandInServer()
useMemoryTexts()
const PROMOTIONS = 'marketing/promotionActivity'
const BISCUIT = '6901100000027'
const [specials, biscuits, wholeStore, hundreds, pieces] = ['9001', '9002', '9003', '9004', '9005']

async function openPromotion<Page extends PromotionEditMixin = DirectDiscount>(
  kind = 'PZJZK',
  query = {},
): Promise<Page> {
  openScreen('/pages/marketing/marketingList/index')
  const page = await openEditor<Page>(`marketing/marketingList/${kind}`, query)
  new DraftKeeper(page, currentScreen()!)
  await page.init()
  return page
}
const row = (page: PromotionEditMixin, label: string) => page.headerRows.find(row => row.label === label)!
const isOpen = (page: PromotionEditMixin, label: string) => row(page, label).isEnabled?.(page) ?? true
const choose = (page: PromotionEditMixin, label: string, picker: object, choice: unknown) =>
  Promise.all([page.selectDkRow(row(page, label)), answerDialog(picker, choice)])
const getSaveRequests = async () =>
  (await desk.getRequests(`${PROMOTIONS}/create`)).filter(({ method }) => method === 'POST')
const getStoredPromotion = async (id: string) =>
  (await $http.get<{ formData: Record<string, unknown> }>(`${PROMOTIONS}/${id}/update`)).content!.formData
const shop = { id: '111', no: '0001', name: '人民路店' }
const fillRequiredFields = (page: PromotionEditMixin) => page.apply({ header: { name: '饼干节', merchants: [shop] } })

async function scan(page: PromotionEditMixin, code: string): Promise<LinePopup> {
  void page.scanGoods(code)
  const popup = (await waitForDialog(ControlGood)).props.popup as LinePopup
  popup.setInitialValues()
  popup.focusInitialField()
  return popup
}

test('the editor tells the user what is missing, and sends a new discount in the format that the server expects', async () => {
  const page = await openPromotion()
  expect([page.form.startTime, page.form.level, page.chosenOrganisations, page.state]).toEqual([
    getToday(),
    '0',
    [],
    EDITING,
  ])
  page.goAdd()
  expect([overlay.toast, page.fieldToHighlight]).toEqual(['请输入活动名称', 'name'])
  await page.apply({ header: { name: '饼干节' } })
  page.goAdd()
  expect([overlay.toast, page.fieldToHighlight]).toEqual(['请选择参与机构', 'hasAllMerchant'])
  const { buttons } = row(page, '参与机构')
  await Promise.all([buttons![0]!.run(page), answerDialog(SelectOrganisations, [shop])])
  page.goAdd()
  expect(page.hasEntry).toBe(false)
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请录入商品')

  // another promotion already has the product, and the user decides not to add it again
  await desk.sendCommand('on', { path: 'validGoodsRepeat', reply: { status: 200 }, merge: true })
  void page.scanGoods(BISCUIT)
  expect(await answerQuestion(false)).toBe('所选商品存在其他活动，是否继续添加?')
  expect(dialogs).toEqual([])
  const [check] = await desk.getRequests('validGoodsRepeat')
  expect(check!.query).toEqual({ goodsIds: '1043' })

  // a failed check doesn't mean that no other promotion has the product
  await desk.sendCommand('on', { path: 'validGoodsRepeat', reply: { status: 5000, message: '检查失败' } })
  await page.scanGoods(BISCUIT)
  expect([overlay.toast, dialogs]).toEqual([expect.stringContaining('检查失败'), []])

  const scanned = scan(page, BISCUIT)
  await answerQuestion(true)
  const popup = await scanned
  await typeIntoField(popup, 'normalLimit', '3', 'enter')
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.highlightedLine]).toEqual(['折扣必须大于0', 0])
  const { line } = await enterLine(page, page.tableData[0]!, { discount: '85', vipDiscount: '150' })
  expect(line).toMatchObject({ goodsId: '1043', discount: '85', vipDiscount: 100, normalLimit: '3' })
  expect(page.getExtraColumnTexts(line)).toEqual([
    { left: '普通折扣率：85.00%', middle: '10.80', right: '9.18' },
    { left: '会员折扣率：100.00%', middle: '10.80', right: '10.80' },
  ])

  // the limits that were typed for the previous limit rule stay in the line, but are sent as 0
  const [, rulePicker] = await choose(page, '设置规则', SelectCustomer, { value: 'shop', text: '设置总限量' })
  expect(rulePicker).toMatchObject({ chosen: '设置每单限量' })
  await enterLine(page, page.tableData[0]!, { shopLimit: '7', vipShopLimit: '8' })
  await choose(page, '设置规则', SelectCustomer, { value: 'daily', text: '设置每日限量' })
  expect(page.tableData[0]).toMatchObject({ normalLimit: '3', shopLimit: '7', vipShopLimit: '8' })
  await enterLine(page, page.tableData[0]!, { dailyLimit: '5', vipDailyLimit: '6' })
  await Promise.all([page.deleteOne(page.tableData[0]!), answerQuestion(false)])
  const list = screens.at(-2)
  await page.saveOrder(SAVE)
  expect([currentScreen(), overlay.toast, page.hasUnsavedChanges]).toEqual([list, '活动保存成功', false])
  const [{ body }] = (await getSaveRequests()) as [{ body: Record<string, unknown> }]
  expect(body).toMatchObject({
    ...{ type: 'PZJZK', state: 'NOAUDIT', platform: 'XCX', sourceType: 'LS', hasPos: true, level: '0' },
    ...{ days: '[]', times: '["00:00:00","23:59:59"]', orderInfos: [{ id: '111', no: '0001' }] },
    details: [{ normalLimit: 0, dailyLimit: '5', vipDailyLimit: '6', shopLimit: 0, vipShopLimit: 0, discount: '85' }],
  })
  expect(body).not.toHaveProperty('weeks')
  expect(JSON.parse(String(body.rules))).toMatchObject({
    range: 'GOODS',
    orderBy: 'daily',
    orderByText: '设置每日限量',
  })
})

test('choosing another range deletes the lines; if the user declines, nothing changes', async () => {
  const page = await openPromotion('PZJZK', { id: biscuits, edit: 'true' })
  const before = page.form.rules
  const [, asked] = await Promise.all([
    choose(page, '活动范围', SelectCustomer, { value: 'CATEGORY' }),
    answerQuestion(false),
  ])
  expect(asked).toBe('切换范围将清空表格数据，是否继续?')
  expect([page.form.rules, page.tableData.length, page.state]).toEqual([before, 3, SAVED])
  const [, rangePicker] = await choose(page, '活动范围', SelectCustomer, { value: 'GOODS', text: '商品' })
  expect(rangePicker).toMatchObject({ chosen: '商品' })
  expect([page.form.rules, page.tableData.length, page.state]).toEqual([before, 3, SAVED])

  await Promise.all([
    choose(page, '活动范围', SelectCustomer, { value: 'CATEGORY', text: '类别' }),
    answerQuestion(true),
  ])
  expect([page.tableData, page.state, page.pickerButtonText]).toEqual([[], EDITING, '选择类别'])
  page.goAdd()
  await page.scanGoods(BISCUIT)
  expect(overlay.toast).toBe(`活动范围是类别，不能录入商品：${BISCUIT}`)
  for (const discount of ['90', '80']) {
    void page.selectGoods()
    await answerDialog(SelectCategory, { id: discount, no: discount, name: '食品' })
    const popup = (await waitForDialog(ControlGood)).props.popup as LinePopup
    popup.setInitialValues()
    await typeIntoField(popup, 'discount', discount, 'enter')
    dialogs.at(-1)?.close()
  }
  expect(page.tableData.map(line => line.discount)).toEqual(['90', '80'])
  void page.selectGoods()
  await answerDialog(SelectCategory, {})
  expect(dialogs).toEqual([])
})

test('a promotion for the whole store is saved from the header, and a save keeps its stores and member types', async () => {
  const page = await openPromotion('PZJZK', { id: wholeStore })
  const save = () => page.getHeaderButtons().find(({ text }) => text === '保存')!
  expect([page.state, save().isDisabled]).toEqual([SAVED, true])
  const rate = (value: string) => row(page, '普通扣率').setValue!(page, value)
  await rate('0')
  await row(page, '会员扣率').setValue!(page, '0')
  expect([page.state, save().isDisabled]).toEqual([EDITING, false])
  await save().run()
  expect([overlay.toast, page.fieldToHighlight]).toEqual(['折扣必须大于0', 'rules.discount'])
  await rate('120')
  await row(page, '会员扣率').setValue!(page, '')
  await page.apply({ header: { hasAllMerchant: false, merchants: [shop] } })
  await save().run()
  expect(overlay.toast).toBe('活动保存成功')

  const again = await openPromotion('PZJZK', { id: wholeStore })
  expect(again.form.vipTypeList?.map(({ id, name }) => [id, name])).toEqual([
    ['602', '银卡会员'],
    ['603', '金卡会员'],
  ])
  expect(again.chosenOrganisations).toMatchObject([{ ...shop, merchantId: '111' }])
  expect([again.form.days, again.rules.discount, again.rules.vipDiscount]).toEqual([[8, 18, 28], 100, 0])
  // "all stores" is disabled while stores are chosen, and for users who may not choose all stores
  const isLocked = () => row(again, '参与机构').options?.[0]?.isDisabled
  storage.setJson('info', { ...getUserInfo(), orgRange: 2 })
  expect(isLocked()).toBe(true)
  await Promise.all([row(again, '参与机构').removeNote!(again, 0), answerQuestion(false)])
  expect(again.chosenOrganisations).toHaveLength(1)
  void row(again, '参与机构').removeNote!(again, 0)
  expect(await answerQuestion(true)).toBe('是否确认删除该组织机构?')
  await expect.poll(() => again.chosenOrganisations).toEqual([])
  expect(isLocked()).toBe(false)
  await again.apply({ header: { hasAllMerchant: true, merchants: [shop] } })
  expect([isLocked(), row(again, '参与机构').getNotes!(again)]).toEqual([false, []])
  storage.setJson('info', { ...getUserInfo(), orgRange: 1 })
  expect(isLocked()).toBe(true)
  await again.saveOrder(SAVE)
  expect((await getSaveRequests()).at(-1)!.body).not.toHaveProperty('orderInfos')
  // the rates of the whole store don't apply to single products
  await choose(again, '活动范围', SelectCustomer, { value: 'GOODS', text: '商品' })
  expect(again.rules).toMatchObject({ range: 'GOODS', rangeText: '商品', discount: 0, vipDiscount: 0 })
})

test('a copy is a new promotion; if the server has no number for it, the editor doesn’t open', async () => {
  await desk.sendCommand('on', {
    path: `${PROMOTIONS}/create`,
    reply: { status: 5000, success: false, message: '编号已用完' },
  })
  const page = await openPromotion('PZJZK', { id: biscuits, copy: 'true' })
  expect([page.loading, overlay.toast]).toEqual(['failed', '编号已用完'])
  await page.saveOrder(SAVE)
  expect(await getSaveRequests()).toEqual([])

  // today is the last day of the original
  const formData = { startTime: '2024-02-01', endTime: `${getToday()} 00:00:00` }
  await desk.sendCommand('on', { path: `${biscuits}/update`, merge: true, reply: { content: { formData } } })
  await page.init()
  const { id, name, no, issueTime, startTime, endTime = '' } = page.form
  expect([page.selectId, id, name, issueTime, page.state, page.tableData.length]).toEqual(['', '', '', '', EDITING, 3])
  expect([startTime, endTime > getToday()]).toEqual([getToday(), true])
  expect(no).not.toBe('')
  expect(isOpen(page, '活动名称')).toBe(true)
  await page.apply({ header: { name: '再来一次' } })
  await page.saveOrder(SAVE)
  expect((await getSaveRequests())[0]!.body).not.toHaveProperty('id')
  expect(await getStoredPromotion(biscuits)).toMatchObject({ name: '饼干八五折', state: { key: 'ENABLED' } })
})

test('a copy leaves a schedule that has ended, and is only for all stores if the user may choose all of them', async () => {
  const over = { scheduleId: '650', scheduleName: '春节', endTime: '2024-02-20' }
  // some servers send the id 0 if there is no schedule
  for (const planned of [over, { scheduleId: '0' }]) {
    const formData = { ...planned, hasAllMerchant: true }
    await desk.sendCommand('on', { path: `${biscuits}/update`, merge: true, reply: { content: { formData } } })
    const page = await openPromotion('PZJZK', { id: biscuits, copy: 'true' })
    const { scheduleId, scheduleName, hasAllMerchant } = page.form
    expect([isOpen(page, '活动日期'), scheduleId || '', scheduleName || '', hasAllMerchant]).toEqual([
      true,
      '',
      '',
      false,
    ])
  }

  storage.setJson('info', { ...getUserInfo(), orgRange: 2 })
  const reply = { content: { formData: { orgRange: 2 } } }
  await desk.sendCommand('on', { path: `${PROMOTIONS}/create`, merge: true, reply })
  const formData = { hasAllMerchant: true }
  await desk.sendCommand('on', { path: `${biscuits}/update`, merge: true, reply: { content: { formData } } })
  expect((await openPromotion('PZJZK', { id: biscuits, copy: 'true' })).form).toMatchObject({ hasAllMerchant: true })
})

test.each([
  [1, false],
  [2, true],
])(
  'a new promotion is for all organisations by default if the user may choose all of them: orgRange %i, %s',
  async (orgRange, hasAllMerchant) => {
    storage.setJson('info', { ...getUserInfo(), orgRange })
    const reply = { content: { formData: { orgRange: 2 } } }
    await desk.sendCommand('on', { path: `${PROMOTIONS}/create`, merge: true, reply })
    expect((await openPromotion()).form).toMatchObject({ hasAllMerchant })
  },
)

test('a revision can’t change the name and dates; after the start, earlier unsaved changes are read-only', async () => {
  const page = await openPromotion('PZJZK', { id: biscuits, edit: 'true' })
  const open = ['活动名称', '活动日期', '长期有效', '有效时段', '参与机构', '设置规则'].filter(label =>
    isOpen(page, label),
  )
  expect([open, page.state, page.draftAddress]).toEqual([
    ['参与机构', '设置规则'],
    SAVED,
    expect.stringMatching(/PZJZK\/add\?edit=true$/),
  ])
  await enterLine(page, page.tableData[0]!, { discount: '70' })
  await page.saveOrder(SAVE)
  expect(await getStoredPromotion(biscuits)).toMatchObject({
    state: { key: 'ENABLED' },
    details: [{ discount: '70' }, {}, {}],
  })

  const late = await openPromotion('PZJZK', { id: wholeStore })
  await late.apply({ header: { name: '新名称' } })
  await $http.get(`${PROMOTIONS}/startUsing`, { id: wholeStore })
  const [told] = await Promise.all([answerQuestion(true), late.saveOrder(SAVE)])
  expect([told, late.form.name, late.hasUnsavedChanges]).toEqual(['单据已启动，未保存的内容仅供查看', '新名称', true])
  // a draft that is opened from the list is read-only, too, and isn’t deleted
  const kept = () => getEditorDrafts(currentScreen()!.path).filter(({ documentId }) => documentId === wholeStore)
  await vi.waitFor(() => expect(kept()).toHaveLength(1))
  const again = await openPromotion('PZJZK', { id: wholeStore, draft: kept()[0]!.id })
  expect(await answerQuestion(true)).toBe('单据已启动，未保存的内容仅供查看')
  expect([again.form.name, again.readonly]).toEqual(['新名称', true])
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(kept()).toHaveLength(1)
  await $http.get(`${PROMOTIONS}/stopUsing`, { id: wholeStore })
  expect((await openPromotion('PZJZK', { id: wholeStore })).state).toBe(READ_ONLY)
})

test('the draft of a revision restores what a revision can change, and nothing else', async () => {
  const page = await openPromotion('PZJZK', { id: biscuits, edit: 'true' })
  const changed = { merchants: [shop], vipTypeList: [{ id: '602', name: '银卡会员' }], rules: { discount: '70' } }
  page.restoreDraft({ name: '旧名称', endTime: '2024-02-20', ...changed }, [], false)
  expect(page.form).toMatchObject({ name: '饼干八五折', ...changed })

  // a promotion that hasn't started keeps its dates, even if they have passed
  const saved = await openPromotion('PZJZK', { id: wholeStore })
  saved.restoreDraft({ ...saved.form, name: '旧名称', endTime: '2024-02-20' }, [], false)
  expect(saved.form).toMatchObject({ name: '旧名称', endTime: '2024-02-20' })
})

test('a draft whose dates have passed gets new dates, to which the editor scrolls, and leaves its schedule', async () => {
  const page = await openPromotion()
  const schedule = { scheduleId: '650', scheduleName: '春节档期', hasAllMerchant: true }
  const planned = { startTime: '2024-02-01', endTime: '2024-02-20', ...schedule }
  await page.apply({ header: { name: '春节', ...planned } })
  await enterLine(page, { goodsItemId: '1043', name: '饼干' }, { discount: '85' })
  const kept = () => getEditorDrafts(currentScreen()!.path).find(({ no, lines }) => no.endsWith('春节') && lines === 1)
  await vi.waitFor(() => expect(kept()).toBeDefined())
  const again = await openPromotion('PZJZK', { draft: kept()!.id })
  await vi.waitFor(() => expect(again.tableData).toHaveLength(1))
  const { name, startTime, endTime = '', scheduleName } = again.form
  expect([name, startTime, endTime > getToday(), scheduleName]).toEqual(['春节', getToday(), true, ''])
  expect([again.hasEntry, again.fieldToHighlight, isOpen(again, '活动日期')]).toEqual([true, 'startTime', true])
  // the schedule was for all stores, which this user may not choose
  again.goAdd()
  expect(overlay.toast).toBe('请选择参与机构')
})

test('a promotion with unreadable rules doesn’t open; after a lost response, the next save needs a confirmation', async () => {
  await desk.sendCommand('on', {
    path: `${wholeStore}/update`,
    merge: true,
    reply: { content: { formData: { rules: '{"range"' } } },
  })
  const broken = await openPromotion('PZJZK', { id: wholeStore })
  expect([broken.loading, overlay.toast]).toEqual(['failed', '活动规则无法读取'])
  // only a promotion for the whole store has no lines
  for (const [id, loading] of [
    [specials, 'failed'],
    [wholeStore, 'done'],
  ] as const) {
    await desk.sendCommand('on', { path: `${id}/update`, merge: true, reply: { content: { details: null } } })
    expect((await openPromotion('PZJZK', { id })).loading).toBe(loading)
  }

  const page = await openPromotion('PZJZK', { id: biscuits, copy: 'true' })
  await fillRequiredFields(page)
  await desk.sendCommand('on', { method: 'POST', path: `${PROMOTIONS}/create`, drop: true })
  await page.saveOrder(SAVE)
  expect(page.isCreationUnconfirmed).toBe(true)
  void page.saveOrder(SAVE)
  expect(await answerQuestion(false)).toContain('活动可能已生成')
  expect(await getSaveRequests()).toHaveLength(1)
})

test('after a server task, the promotion is loaded again, and not taken from the result of the task', async () => {
  await desk.sendCommand('on', { path: `${biscuits}/update`, merge: true, reply: { content: { taskId: 't1' } } })
  const order = { id: biscuits, weeks: '[1]', rules: '{}' }
  await desk.sendCommand('on', { path: 'fetchTaskProcess', reply: { status: 2000, content: { code: 2, order } } })
  const page = await openPromotion('PZJZK', { id: biscuits, edit: 'true' })
  expect(page.readonly).toBe(true)
  await expect.poll(() => page.readonly).toBe(false)
  expect([page.form.weeks, page.range, page.tableData.length, page.state]).toEqual([[], 'GOODS', 3, SAVED])
})

test('a schedule sets the organisations and the dates of a promotion, which is no longer valid indefinitely', async () => {
  const page = await openPromotion()
  await row(page, '长期有效').setValue!(page, true)
  expect([page.form.endTime?.slice(0, 4), isOpen(page, '活动日期')]).toEqual([
    String(Number(getToday().slice(0, 4)) + 99),
    false,
  ])
  await row(page, '长期有效').setValue!(page, false)
  expect([page.form.startTime, page.form.endTime]).toEqual([getToday(), new DateHelper().add(30, 'days').format()])
  await row(page, '长期有效').setValue!(page, true)
  // a schedule that can't be loaded isn't chosen
  await desk.sendCommand('on', { path: '702/update', reply: { success: false, message: '档期已停用' } })
  await choose(page, '活动档期', SelectSchedule, { id: '702', name: '新店开业档期' })
  expect([overlay.toast, page.form.scheduleId, page.form.hasLongTime]).toEqual(['档期已停用', undefined, true])
  await choose(page, '活动档期', SelectSchedule, { id: '702', name: '新店开业档期' })
  await expect.poll(() => page.chosenOrganisations.length).toBe(2)
  expect(page.chosenOrganisations[0]).toMatchObject({ id: page.chosenOrganisations[0]!.merchantId })
  const inDays = (days: number) => new DateHelper().add(days, 'days').format()
  const dates = { startTime: inDays(1), endTime: inDays(7) }
  expect(page.form).toMatchObject({ hasLongTime: false, hasAllMerchant: false, scheduleId: '702', ...dates })
  // organisations that another schedule replaces need no confirmation
  await choose(page, '活动档期', SelectSchedule, { id: '702', name: '新店开业档期' })
  expect(['活动日期', '长期有效', '参与机构'].filter(label => isOpen(page, label))).toEqual([])
  // a schedule for all organisations replaces the chosen ones only if the user agrees
  await desk.sendCommand('on', {
    path: '702/update',
    reply: { success: true, content: { formData: { hasAll: true } } },
  })
  const planned = choose(page, '活动档期', SelectSchedule, { id: '702', name: '春节档期' })
  expect(await answerQuestion(false)).toBe('已选择的2个机构将改为所有机构，是否继续?')
  await planned
  expect([page.chosenOrganisations.length, page.form.scheduleName]).toEqual([2, '新店开业档期'])

  // if only one store is chosen, products are looked up there, otherwise in all stores
  await page.apply({ header: { name: '开业' } })
  page.goAdd()
  await page.scanGoods('9999999')
  await page.apply({ header: { merchants: [page.chosenOrganisations[1]!] } })
  await page.scanGoods('9999999')
  const scopes = (await desk.getRequests('selectGoods')).map(({ query }) => query.orgId)
  expect(scopes).toEqual([undefined, page.chosenOrganisations[0]!.merchantId])

  await desk.sendCommand('on', {
    path: '701/update',
    reply: { success: true, content: { formData: { hasAll: true } } },
  })
  const accepted = choose(page, '活动档期', SelectSchedule, { id: '701', name: '春节档期' })
  expect(await answerQuestion(true)).toBe('已选择的1个机构将改为所有机构，是否继续?')
  await accepted
  expect(page.form).toMatchObject({ hasAllMerchant: true, scheduleName: '春节档期' })
})

test('a promotion can have five tiers, each with a discount and an amount or quantity to reach', async () => {
  const page = await openPromotion<SpendAndReduce>('PMJ')
  await fillRequiredFields(page)
  const pick = (label: string) => page.selectDkRow(row(page, label))
  const write = (field: string, value: unknown) =>
    page.headerRows.find(row => row.field === `rules.${field}`)!.setValue!(page, value)
  await write('discountList.0.fullValue', '1')
  await pick('优惠方式')
  expect([page.rules.discountList?.map(({ fullValue }) => fullValue), page.fieldToHighlight]).toEqual([
    ['1', 0],
    'rules.discountList.1.fullValue',
  ])
  for (let count = 2; count < 6; count++) await pick('优惠方式')
  expect([overlay.toast, page.rules.discountList?.length]).toEqual(['最多只能添加5个优惠方式', 5])
  for (const _ of [1, 2, 3])
    await page.headerRows.find(({ field }) => field.endsWith('0.fullValue'))!.buttons![0]!.run(page)
  await write('discountList.0.fullValue', '007.456')
  await write('activityCondition', 1)
  page.goAdd()
  expect([overlay.toast, page.fieldToHighlight]).toEqual(['消费满足数量必须大于0', 'rules.discountList.1.fullValue'])
  await write('discountList.1.fullValue', '20')
  await write('discountList.0.discountValue', '3')
  page.goAdd()
  expect([overlay.toast, page.fieldToHighlight]).toEqual(['减免金额必须大于0', 'rules.discountList.1.discountValue'])
  await write('discountList.1.discountValue', '9')
  await write('discountList.1.maxGiftAmount', '')
  await write('hasIncrement', true)
  await write('hasActivityOverlay', true)
  const labels = page.headerRows.map(({ label }) => label).filter(label => label.startsWith('消费'))
  expect([labels, row(page, '优惠方式').isShown?.(page)]).toEqual([['消费每满', '消费每满'], false])

  // a promotion for the whole store needs no lines
  await Promise.all([choose(page, '活动范围', SelectCustomer, { value: 'ALL', text: '全场' }), answerQuestion(true)])
  await page.saveOrder(SAVE)
  expect(JSON.parse((await getSaveRequests())[0]!.body.rules)).toEqual({
    ...{ range: 'ALL', rangeText: '全场', hasActivityOverlay: true, hasIncrement: true, activityCondition: 1 },
    discountList: [
      { fullValue: '7.45', discountValue: '3', maxGiftAmount: 0 },
      { fullValue: '20', discountValue: '9', maxGiftAmount: 0 },
    ],
  })
})

test.each([
  ['PMJ', 'CATEGORY', { id: '1', no: '11', name: '食品' }, '食品,当前类别已存在'],
  ['PMJ', 'CATEGORY', { id: '2', no: '12', name: '食品' }, ''],
  ['PMJ', 'SUPPLIER', { id: '1', no: '11', name: '食品' }, '食品,当前供应商已存在'],
  ['PMJ', 'BRAND', { id: '2', no: '12', name: '食品' }, '食品,当前品牌已存在'],
  ['PMJ', 'GOODS', { goodsItemId: '1043', name: '饼干' }, '饼干,当前商品已存在'],
  ['PMZ', 'CATEGORY', { id: '1', no: '11', name: '食品' }, '食品,当前类别已存在'],
  ['PMZ', 'GOODS', { goodsItemId: '1043', name: '饼干' }, '饼干,当前商品已存在'],
] as const)('%s, %s: checks whether the promotion already has %j', async (kind, range, item, said) => {
  const page = await openPromotion<SpendAndReduce>(kind)
  await page.apply({
    header: page.getHeaderWithRules({ range }),
    lines: [
      { no: '11', name: '食品' },
      { goodsId: '1043', goodsItemId: '1043', name: '饼干' },
    ],
  })
  expect([await page.confirmAddingFromPicker(item), overlay.toast]).toEqual([said === '', said])
})

test('saving a promotion without changes leaves its rules as they are', async () => {
  const rulesOf = async (id: string) => String((await getStoredPromotion(id)).rules)
  await desk.sendCommand('on', {
    ...{ path: `${pieces}/update`, merge: true, times: 9 },
    reply: {
      content: {
        formData: {
          state: { key: 'NOAUDIT' },
          rules: '{"hasIncrement":true,"discountList":[{"fullValue":2,"discountValue":8}],"range":"GOODS","later":1}',
        },
      },
    },
  })
  const discount = await openPromotion<SpendAndDiscount>('PMZ', { id: pieces, copy: 'true' })
  const shown = discount.headerRows.map(({ label }) => label)
  expect([shown.includes('消费每满'), shown.includes('是否累计')]).toEqual([true, false])
  await fillRequiredFields(discount)
  const { rules } = discount
  await discount.apply({
    header: discount.getHeaderWithRules({ discountList: [{ fullValue: 2, discountValue: '0', maxGiftAmount: 0 }] }),
  })
  await discount.saveOrder(SAVE)
  expect([overlay.toast, discount.fieldToHighlight]).toEqual(['折扣必须大于0', 'rules.discountList.0.discountValue'])
  await discount.apply({ header: { rules } })
  await discount.saveOrder(SAVE)
  expect(JSON.parse((await getSaveRequests())[0]!.body.rules)).toEqual(JSON.parse(await rulesOf(pieces)))

  const before = await rulesOf(hundreds)
  const reduce = await openPromotion<SpendAndReduce>('PMJ', { id: hundreds })
  await reduce.saveOrder(SAVE)
  expect([overlay.toast, JSON.parse(await rulesOf(hundreds))]).toEqual(['活动保存成功', JSON.parse(before)])
})

test('a read-only promotion also shows the limits of a line', async () => {
  const page = await openPromotion('PZJZK', { id: biscuits, show: '1' })
  const item = page.tableData[0]!
  void page.operateGoods({ item, type: 'edit', index: 0 })
  const popup = (await waitForDialog(ControlGood)).props.popup as LinePopup
  expect(popup.visibleFields.map(({ label, isEditable }) => [label, isEditable])).toContainEqual([
    '每单普通限量',
    false,
  ])
})

test('the popup for special prices starts with the current prices, and its fields depend on how the supplier is paid', async () => {
  const page = await openPromotion<SpecialPrices>('PZJTJ')
  await fillRequiredFields(page)
  const goods = { goodsItemId: '1043', name: '饼干', purchasePrice: 4.2, price: 5.7, pointVal: 12, directPoint: 10 }
  const fields = (sellWay: string) =>
    page.control({ item: { ...goods, sellWay }, type: 'add', index: NEW_LINE }).visibleFields.map(({ label }) => label)
  const limits = ['每单普通限量', '每单会员限量']
  expect(fields('LEASE')).toEqual(['活动进价', '活动特价', ...limits])
  expect(fields('CONSIGNMENT_POINT')).toEqual(['活动扣点率', ...limits])
  expect(fields('OTHER')).toEqual(limits)

  const sellWay = { key: 'NORMAL', text: '购销' }
  await enterLine(page, { ...goods, sellWay, directPrice: 3.9 })
  const rated = { ...goods, goodsItemId: '1044', sellWay: 'JOINT_VENTURE' }
  await enterLine(page, rated, { specialPointVal: '150', normalLimit: '150' })
  const [first, second] = page.tableData
  expect(first).toMatchObject({
    oldPurchasePrice: 4.2,
    purchasePrice: 3.9,
    oldPrice: 5.7,
    price: 5.7,
    sellWay: 'NORMAL',
  })
  expect(second).toMatchObject({ oldPoint: 12, specialPointVal: 100, normalLimit: '150' })
  expect([first!.directPrice, first!.specialPointVal]).toEqual([3.9, 10])

  // a user who may not see the purchase price only changes the retail price; the line keeps its purchase price
  storage.setJson('info', { ...getUserInfo(), excludePrices: ['PURCHASE_PRICE'] })
  await page.apply({ lines: [{ ...first, directPrice: 1 }, second!] })
  const { line } = await enterLine(page, page.tableData[0]!, { purchasePrice: '9', price: '4.99' })
  expect(line).toMatchObject({ purchasePrice: 3.9, price: '4.99' })
  expect(page.getExtraColumnTexts(line)).toEqual([
    { left: '活动进价：', middle: '--', right: '--' },
    { left: '活动特价：', middle: '5.70', right: '4.99' },
  ])
  await page.saveOrder(SAVE)
  expect([overlay.toast, await desk.getRequests('validGoodsRepeat')]).toEqual(['活动保存成功', []])
  // with an unknown limit rule, all limits are kept; a known rule gets its text from the app
  for (const [rules, normalLimit, orderByText] of [
    ['{"orderBy":"weekly"}', 2, undefined],
    ['{"orderBy":"daily"}', 0, '设置每日限量'],
  ] as const) {
    // the lines are beside `formData`, which also contains an empty list
    const reply = { content: { formData: { rules, details: [] } } }
    await desk.sendCommand('on', { path: `${specials}/update`, merge: true, times: 2, reply })
    const saved = await openPromotion<SpecialPrices>('PZJTJ', { id: specials })
    await saved.saveOrder(SAVE)
    const { body } = (await getSaveRequests()).at(-1)!
    expect(body).toMatchObject({ details: [{ price: 4.9, normalLimit }] })
    expect(JSON.parse(String(body.rules)).orderByText).toBe(orderByText)
  }
})

test('a promotion isn’t started if a colleague has changed it while the question was open', async () => {
  const list = createDocumentList(PromotionList, openScreen('/pages/marketing/marketingList/index'))
  const find = () => list.list.rows.find(({ id }) => id === wholeStore)!
  await vi.waitFor(() => expect(find()).toBeDefined())
  const start = () =>
    list
      .getRowButtons(find())
      .find(({ text }) => text === '启动')!
      .run(list, find())
  const starting = start()
  const question = await waitForDialog(QuestionDialog)
  const colleague = await openPromotion('PZJZK', { id: wholeStore })
  await colleague.apply({ header: { endTime: '2031-12-31' } })
  await colleague.saveOrder(SAVE)
  question.close(true)
  await starting
  expect([overlay.toast, find().endTime]).toEqual(['内容在上次保存后有变动', '2031-12-31'])
  await Promise.all([start(), answerQuestion(true)])
  expect(overlay.toast).toBe('启动成功')
})

// ---- the header ----

/** Values for all fields of the header. Each is different from those of a new promotion. */
const filledHeader = {
  ...{ name: '店庆', level: 3, startTime: '2099-03-01', endTime: '2099-03-31', remark: '备注', laterField: 'x' },
  ...{ days: '[8,18,28]', weeks: '[1,7]', times: '["08:00:00","21:30:00"]', hasAllMerchant: false },
  ...{ vipType: 'K', vipTypeList: [{ id: 't1', vipTypeId: '602', no: 'V02', name: '银卡会员' }] },
  merchants: [
    { id: 'm1', merchantId: '111', merchantNo: '0001', merchantName: '人民路店' },
    { id: 'm2', merchantId: '112', merchantNo: '0002', merchantName: '解放路店' },
  ],
}
/** Opens a promotion with other values than those on the stand-in server. */
async function openChanged(
  kind: string,
  query: { id: string; edit?: string; copy?: string },
  formData: object,
  times = 1,
) {
  const reply = { content: { formData } }
  await desk.sendCommand('on', { path: `${query.id}/update`, merge: true, times, reply })
  return openPromotion(kind, query)
}
const renderHeader = (page: PromotionEditMixin) => renderLines(FormRows, { page, rows: page.headerRows })
const findEditableRows = async (page: PromotionEditMixin) =>
  (await renderHeader(page)).filter(line => /[[{]/.test(line)).map(line => line.split(' ')[0])

test('the header shows all values of a promotion', async () => {
  expect(await renderHeader(await openChanged('PZJZK', { id: wholeStore }, filledHeader))).toEqual([
    '活动名称 {店庆}',
    '优先级别 [3]',
    '活动档期 [点击选择活动档期]',
    '活动日期 [2099-03-01 至 2099-03-31]',
    '长期有效 [否 ✓] [是]',
    '月有效日 [3个月有效日]',
    '周有效日 [周一 周日]',
    '有效时段 [08:00:00 至 21:30:00]',
    '参与对象 [指定类型会员]',
    '会员类型 [已选择1个会员类型]',
    '参与机构 (所有机构) [部分机构 ✓] [选择组织机构]',
    '1.人民路店（0001） [删除1.人民路店（0001）]',
    '2.解放路店（0002） [删除2.解放路店（0002）]',
    '活动范围 [全场]',
    '普通扣率 {95.00} %',
    '会员扣率 {90.00} %',
    '设置规则 [设置每单限量]',
  ])
})

test('a planned or started promotion has fewer fields that can be changed', async () => {
  const planned = { ...filledHeader, scheduleId: '702', scheduleName: '新店开业档期' }
  const page = await openChanged('PZJZK', { id: wholeStore }, planned)
  expect(await findEditableRows(page)).toEqual([
    ...['活动名称', '优先级别', '活动档期', '月有效日', '周有效日', '有效时段', '参与对象', '会员类型'],
    ...['活动范围', '普通扣率', '会员扣率', '设置规则'],
  ])
  const revision = await openChanged('PZJZK', { id: biscuits, edit: 'true' }, planned)
  expect(await findEditableRows(revision)).toEqual([
    ...['会员类型', '1.人民路店（0001）', '2.解放路店（0002）', '活动范围', '设置规则'],
  ])
  // an empty row that can't be changed doesn't ask for a value
  const unplanned = await openPromotion('PZJZK', { id: biscuits, edit: 'true' })
  expect(await renderHeader(unplanned)).toContain('月有效日 ()')
})

test('nothing can be changed in a promotion that the user only views', async () => {
  const viewed = await openPromotion('PZJZK', { id: wholeStore, show: '1' })
  expect(viewed.getHeaderButtons().map(({ text }) => text)).toEqual(['返回'])
  const special = await openPromotion('PZJTJ', { id: specials, show: '1' })
  expect((await renderHeader(special)).at(-1)).toBe('设置规则 (设置每单限量)')
  const ended = await openPromotion('PMZ', { id: pieces, show: '1' })
  expect([await findEditableRows(ended), ended.getFooterButtons()]).toEqual([[], []])
  expect(await renderHeader(ended)).not.toContainEqual(expect.stringContaining('优惠方式'))
})

test('the check whether another promotion has a product ignores this promotion and those of other schedules', async () => {
  const page = await openChanged('PZJZK', { id: biscuits, edit: 'true' }, { scheduleId: '702' })
  void page.toControl({ item: product, type: 'add', index: NEW_LINE })
  await waitForDialog(ControlGood)
  const [check] = await desk.getRequests('validGoodsRepeat')
  expect(check!.query).toEqual({ goodsIds: '1043', orderId: biscuits, scheduleId: '702' })
})

test('the header shows each tier of a promotion', async () => {
  // some servers send the type of the condition as a text
  const tiers = [
    { fullValue: 3, discountValue: 10, maxGiftAmount: 50 },
    { fullValue: 6, discountValue: 25, maxGiftAmount: 80 },
  ]
  const rules = JSON.stringify({ hasActivityOverlay: true, activityCondition: '1', discountList: tiers })
  for (const [kind, discount] of [
    ['PMJ', (value: string) => `减 {${value}} 元`],
    ['PMZ', (value: string) => `折 {${value}}`],
  ] as const) {
    const rows = await renderHeader(await openChanged(kind, { id: hundreds }, { rules }))
    expect(rows.slice(rows.indexOf('活动范围 [商品]') + 1)).toEqual([
      '是否叠加 [否] [是 ✓]',
      ...(kind === 'PMJ' ? ['是否累计 [否 ✓] [是]'] : []),
      '活动依据 [金额] [数量 ✓]',
      ...['消费满 {3.00} 件 [删除第1档]', discount('10.00'), '优惠上限 {50.00} 元'],
      ...['消费满 {6.00} 件 [删除第2档]', discount('25.00'), '优惠上限 {80.00} 元'],
      '优惠方式 [点击添加]',
    ])
  }
  // while the discount repeats, there is only one tier
  expect((await renderHeader(await openPromotion('PMJ', { id: hundreds }))).slice(-3)).toEqual([
    ...['消费每满 {100.00} 元', '减 {10.00} 元', '优惠上限 {0.00} 元'],
  ])
})

const originalHeader = { ...filledHeader, operatorName: '王', createAt: '2024-01-01 10:00:00' }
/** What a save of `filledHeader` sends. */
const sentHeader = {
  ...{ level: 3, levelText: '3', startTime: '2099-03-01', endTime: '2099-03-31', remark: '备注', laterField: 'x' },
  ...{ days: '[8,18,28]', weeks: '[1,7]', times: '["08:00:00","21:30:00"]' },
  ...{ type: 'PZJZK', typeText: '直接折扣', state: 'NOAUDIT', stateText: '未启用' },
  ...{ platform: 'XCX', sourceType: 'LS', hasPos: true, rules: expect.any(String), details: expect.any(Array) },
  ...{ vipType: 'K', vipTypeText: '指定类型会员', vipTypeList: [{ vipTypeId: '602', no: 'V02', name: '银卡会员' }] },
  merchants: [
    expect.objectContaining({ id: '111', merchantId: '111', no: '0001', name: '人民路店' }),
    expect.objectContaining({ id: '112', merchantId: '112', no: '0002', name: '解放路店' }),
  ],
  orderInfos: [
    { id: '111', no: '0001' },
    { id: '112', no: '0002' },
  ],
}

test('changing the name of a promotion leaves all other values as they were', async () => {
  // the save loads the promotion again, to check for changes by colleagues
  const page = await openChanged('PZJZK', { id: wholeStore }, originalHeader, 2)
  const { no } = page.form
  await page.apply({ header: { name: '店庆日' } })
  await page.saveOrder(SAVE)
  const saved = { id: wholeStore, no, name: '店庆日', operatorName: '王', createAt: '2024-01-01 10:00:00' }
  expect((await getSaveRequests()).at(-1)!.body).toEqual({ ...sentHeader, ...saved })
})

test('a copy has all values of the original, but the number, creator and state of a new promotion', async () => {
  const ended = { issueTime: '2024-02-01', terminateTime: '2024-02-02', checkName: '王', checkTime: '2024-02-03' }
  const copy = await openChanged('PZJZK', { id: biscuits, copy: 'true' }, { ...originalHeader, ...ended })
  // a discount for members is enough
  await copy.apply({ header: { name: '再来一次' }, lines: copy.tableData.map(line => ({ ...line, discount: 0 })) })
  await copy.saveOrder(SAVE)
  const copied = { no: expect.stringMatching(/^CX\d{14}$/), name: '再来一次', operatorName: '林晓燕' }
  const createAt = expect.stringContaining(getToday())
  expect((await getSaveRequests()).at(-1)!.body).toEqual({ ...sentHeader, ...copied, createAt })
})

// ---- products ----

const groupOfProducts = { id: '1', no: '11', name: '食品' }
const product = {
  ...{ goodsItemId: '1043', no: '100003', code: BISCUIT, name: '饼干', goodsSpec: '200g', unit: '盒', ratio: 6 },
  ...{ price: 11, vipPrice: 12, purchasePrice: 13, directPrice: 14, pointVal: 15, directPoint: 16 },
}
const limits = ['每单普通限量 0.000', '每单会员限量 0.000']
const rates = { discount: '85', vipDiscount: '80' }
const discountsOfGroup = ['普通折扣率： 85.00%', '会员折扣率： 80.00%']

interface LineExample {
  kind: string
  range: PromotionRange
  /** The product or group of products that the user chooses. */
  item: GoodsLine
  typed: TypedValues
  /** What the popup shows at first. */
  popup: string[]
  /** What the line shows after the values have been typed. */
  line: string[]
}
const lineExamples: LineExample[] = [
  ...['NORMAL', 'LEASE', 'CONSIGNMENT'].map(sellWay => ({
    ...{ kind: 'PZJTJ', range: 'GOODS' as const, item: { ...product, sellWay } },
    typed: { purchasePrice: '9', price: '8' },
    popup: ['原进货价 13.00', '现零售价 11.00', '活动进价 14.00', '活动特价 11.00', ...limits],
    line: ['活动进价： 13.00 9.00', '活动特价： 11.00 8.00'],
  })),
  {
    ...{ kind: 'PZJTJ', range: 'GOODS', item: { ...product, sellWay: 'JOINT_VENTURE' } },
    typed: { specialPointVal: '20' },
    popup: ['原进货价 13.00', '现零售价 11.00', '原扣点率 15.00%', '活动扣点率 16.00%', ...limits],
    line: ['活动扣点率： 15.00% 20.00%', '原进货价： 13.00 现零售价： 11.00'],
  },
  {
    ...{ kind: 'PZJZK', range: 'GOODS', item: product, typed: rates },
    popup: ['现零售价 11.00', '折后零售价 --', '折后会员价 --', '普通折扣率 0.00%', '会员折扣率 0.00%', ...limits],
    line: ['普通折扣率：85.00% 11.00 9.35', '会员折扣率：80.00% 11.00 8.80'],
  },
  {
    ...{ kind: 'PZJZK', range: 'BRAND', item: groupOfProducts, typed: rates },
    popup: ['普通折扣率 0.00%', '会员折扣率 0.00%', ...limits],
    line: ['11', ...discountsOfGroup],
  },
  {
    ...{ kind: 'PMZ', range: 'CATEGORY', item: groupOfProducts, typed: rates },
    popup: ['普通折扣率 0.00%', '会员折扣率 0.00%'],
    line: ['11', ...discountsOfGroup],
  },
  { kind: 'PMJ', range: 'BRAND', item: groupOfProducts, typed: {}, popup: [], line: [] },
  { kind: 'PMJ', range: 'SUPPLIER', item: groupOfProducts, typed: {}, popup: [], line: ['11'] },
]
test.each(lineExamples)('$kind, $range: the popup and the line of $item', async example => {
  const { kind, range, item, typed } = example
  const page = await openPromotion(kind)
  await page.apply({ header: page.getHeaderWithRules({ range }) })
  expect(describePopup(openLinePopup(page, item))).toEqual(example.popup)

  const { line } = await enterLine(page, item, typed)
  const [, , ...texts] = await renderLines(GoodsLineRow, { page, line, index: 0 })
  expect(texts.filter(text => !text.startsWith(product.no))).toEqual(example.line)
})

test('without agreed terms for promotions, a new line starts with the usual ones', async () => {
  const usualTerms = { purchasePrice: 13, oldPoint: 15 }
  for (const [kind, terms] of [
    ['PZJTJ', { ...usualTerms, specialPointVal: 15 }],
    ['PZJZK', usualTerms],
  ] as const) {
    const popup = openLinePopup(await openPromotion(kind), { ...product, directPrice: 0, directPoint: '0.00' })
    expect(popup.goodMsg).toMatchObject(terms)
  }
})

test('a rate above 100 never raises the price, not even while the user types', async () => {
  const popup = openLinePopup(await openPromotion(), product)
  await typeIntoField(popup, 'discount', '150')
  expect(describePopup(popup)).toContain('折后零售价 11.00')
})

test.each([
  ['CATEGORY', '选择类别', SelectCategory, {}],
  ['BRAND', '选择品牌', SelectBrand, {}],
  ['SUPPLIER', '选择供应商', SelectSupplier, { errorState: 'DJ_BUSINESS' }],
  ['DEPARTMENT', '选择部门', SelectDepartment, {}],
] as const)(
  'a promotion for the range %s has its own picker, which adds each group once',
  async (range, text, picker, props) => {
    const page = await openPromotion('PMZ')
    await Promise.all([choose(page, '活动范围', SelectCustomer, { value: range, text: '' }), answerQuestion(true)])
    expect([page.pickerButtonText, page.isProductPickerHidden]).toEqual([text, false])
    await page.apply({ lines: [groupOfProducts] })
    page.goAdd()
    const choosing = page.selectGoods()
    expect(await answerDialog(picker, groupOfProducts)).toEqual(props)
    await choosing
    expect([dialogs, overlay.toast]).toEqual([[], expect.stringContaining('已存在')])
  },
)

// ---- the list ----

async function openList() {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
  const page = createDocumentList(PromotionList, openScreen('/pages/marketing/marketingList/index'))
  await vi.waitFor(() => expect(page.list.rows).toHaveLength(5))
  const find = (id: string) => page.list.rows.find(row => row.id === id)!
  return {
    page,
    find,
    tap(id: string, text: string) {
      const button = page.getRowButtons(find(id)).find(button => button.text === text)!
      return button.run(page, find(id))
    },
  }
}

test.each([
  [specials!, '查看', 'PZJTJ', { show: '1' }],
  [pieces!, '复制', 'PMZ', { copy: 'true' }],
  [hundreds!, '编辑', 'PMJ', {}],
  [biscuits!, '修订', 'PZJZK', { edit: 'true' }],
])('in the list, promotion %s has the button %s, which opens the editor %s with %j', async (id, text, kind, mode) => {
  const { tap } = await openList()
  void tap(id, text)
  await vi.waitFor(() => expect(screens).toHaveLength(2))
  const { path, query } = currentScreen()!
  expect([path, query]).toEqual([`/pages/marketing/marketingList/${kind}/add`, { id, ...mode }])
})

test('a promotion can be stopped even if a colleague has changed it', async () => {
  const { tap } = await openList()
  const colleague = await openPromotion('PZJZK', { id: biscuits, edit: 'true' })
  await enterLine(colleague, colleague.tableData[0]!, { discount: '70' })
  await colleague.saveOrder(SAVE)
  await Promise.all([tap(biscuits!, '终止'), answerQuestion(true)])
  expect(overlay.toast).toBe('终止成功')
  expect(await getStoredPromotion(biscuits!)).toMatchObject({ state: { key: 'TERMINATED' } })
})

test('a tap in the list shows the names of the member types and organisations of a promotion', async () => {
  const { page, find } = await openList()
  const showNames = (id: string, label: string) =>
    void PromotionList.kind.rows.find(row => row.label === label)!.getDetailsAction!(find(id))!()
  showNames(wholeStore!, '参与对象')
  expect(await answerQuestion(true)).toBe('银卡会员\n金卡会员')
  // some servers send the group of customers together with its text
  const row = { ...find(wholeStore!), vipType: { key: 'K', text: '' } as never }
  expect((await renderLines(DocumentCard, { page, row })).join()).toContain('[指定类型会员]')

  showNames(hundreds!, '参与机构')
  expect(await answerQuestion(true)).toBe('中山路店(0003)\n云杉里总部(0000)')
  await desk.sendCommand('on', { path: `${hundreds}/update`, reply: { success: true, content: { formData: {} } } })
  showNames(hundreds!, '参与机构')
  expect(await answerQuestion(true)).toBe('暂无数据')
  await desk.sendCommand('on', { path: `${hundreds}/update`, reply: { success: false, message: '活动已删除' } })
  showNames(hundreds!, '参与机构')
  await expect.poll(() => overlay.toast).toBe('活动已删除')
})
