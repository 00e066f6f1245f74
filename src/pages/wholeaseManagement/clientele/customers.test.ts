import { expect, test, vi } from 'vitest'
import { getUserInfo } from '@/common/session'
import { createDocumentList } from '@/documents/list/document-list'
import { findRowForField } from '@/forms/form-row'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { SelectCustomer, SelectOrganisations } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { CustomerEdit } from './customer-edit'
import CustomerList from './index'

const desk = useStandInServer()

async function open(id = '') {
  const page = new CustomerEdit(openScreen('/pages/wholeaseManagement/clientele/add', { id }))
  await page.getData()
  return page
}
const choose = async (page: CustomerEdit, field: string, result: object) => {
  const rows = page.tabs.flatMap(({ sections = [] }) => sections.flatMap(section => section.rows))
  await Promise.all([page.selectDkRow(findRowForField(rows, field)!), answerDialog(SelectCustomer, result)])
}
const saveAndGetMessage = async (page: CustomerEdit) => {
  await page.saveGoods()
  return overlay.toast
}

test.each([
  ['DATE', '28', '修改成功'],
  ['DATE', '29', '结算日期为1~28,请重新输入'],
  ['DATE', '', '结算日期为1~28,请重新输入'],
  ['OTHER', '0', '修改成功'],
  ['OTHER', '30', '修改成功'],
  ['OTHER', '31', '结算周期为0~30,请重新输入'],
])(
  'if the settlement method is %s and the period "%s", a save answers: %s',
  async (balanceMode, settlePeriod, message) => {
    const page = await open('5003')
    page.setFields({ balanceMode, settlePeriod })
    expect(await saveAndGetMessage(page)).toBe(message)
  },
)

test('a new customer is validated, saved, and found by type and settlement method', async () => {
  const page = await open()
  // the user works for only one organisation, so it is preselected
  expect([page.hasAll, page.merchants, page.form.planName]).toEqual([
    false,
    [expect.objectContaining({ id: '111' })],
    '批发价一',
  ])
  // the user hasn't chosen that organisation, so switching to all organisations needs no question
  await page.setHasAllOrganisations(true)
  await page.setHasAllOrganisations(false)
  // the same applies after a draft has been restored, which creates new objects
  page.merchants = page.merchants.map(one => ({ ...one }))
  await page.setHasAllOrganisations(true)
  await page.setHasAllOrganisations(false)
  expect(await saveAndGetMessage(page)).toBe('请输入客户名称')
  page.setFields({ name: '春风里火锅店' })
  expect(await saveAndGetMessage(page)).toBe('请选择客户类别')
  await choose(page, 'typeName', { id: '501', name: '餐饮客户' })
  for (const [key, settlePeriod] of Object.entries({ CASH: 0, WEEK: 7, MONTH: 30 })) {
    await choose(page, 'balanceMode', { key, text: key })
    expect(page.form.settlePeriod).toBe(settlePeriod)
  }
  page.merchants = []
  expect(await saveAndGetMessage(page)).toBe('请选择机构')
  page.setHasAllOrganisations(true)
  expect(await saveAndGetMessage(page)).toBe('新增成功')
  const { body } = (await desk.getRequests('customers/create')).at(-1)!
  expect(body).toMatchObject({ typeId: '501', orgRange: 2, organizationRelations: [], state: 'NORMAL' })

  const list = createDocumentList(CustomerList, openScreen('/pages/wholeaseManagement/clientele/index'))
  await vi.waitUntil(() => list.list.status !== 'loading')
  Object.assign(list.form.values, { typeId: '501', typeName: '餐饮', settleType: 'MONTH', settleTypeText: '月结' })
  list.form.applySearchValues()
  await list.list.reload()
  expect(list.list.rows.map(row => row.name)).toContain('春风里火锅店')
  for (const { typeName, balanceMode } of list.list.rows)
    expect([typeName, balanceMode]).toEqual(['餐饮客户', { key: 'MONTH', text: '月结' }])
  const buttons = (more: object) => list.getRowButtons({ id: '1', no: '1', ...more }).map(({ text }) => text)
  expect([buttons({ useId: 2 }), buttons({ hasChain: 1 }), buttons({ useId: 1, hasChain: null })]).toEqual([
    ['查看'],
    ['查看', '编辑'],
    ['查看', '编辑', '删除'],
  ])
})

test('the organisations of a saved customer are preselected in the picker', async () => {
  const page = await open('5003')
  const before = { id: '113', name: '中山路店', no: '0003' }
  expect(page.merchants).toEqual([expect.objectContaining(before)])
  const picked = page.selectOrganisations()
  const { chosen } = await answerDialog(SelectOrganisations, [
    before,
    { id: '111', name: '人民路店', no: '0001', merchantId: '111' },
  ])
  await picked
  expect([chosen, page.hasUnsavedChanges]).toMatchObject([[before], true])
  page.setFields({ state: 'DISABLED' })
  expect(await saveAndGetMessage(page)).toBe('修改成功')
  const { body } = (await desk.getRequests('5003/update')).at(-1)!
  expect(body.organizationRelations.map(({ id }: { id: string }) => id)).toEqual(['113', '111'])
  expect((await open('5003')).form.state).toBe('DISABLED')
})

test('after a lost response, the user can save again without a question about their own changes', async () => {
  const page = await open('5003')
  // a save for all organisations deletes the chosen ones, so the user is asked
  for (const isConfirmed of [false, true]) {
    expect(page.hasAll).toBe(false)
    await Promise.all([
      page.setHasAllOrganisations(true),
      expect(answerQuestion(isConfirmed)).resolves.toBe('已选择的1个机构将改为所有机构，是否继续?'),
    ])
    expect([page.hasAll, page.hasUnsavedChanges]).toEqual([isConfirmed, isConfirmed])
  }
  // tapping 所有机构 again needs no question
  await page.setHasAllOrganisations(true)
  await desk.sendCommand('on', { method: 'PUT', path: '5003/update', drop: true })
  expect([await saveAndGetMessage(page), await saveAndGetMessage(page)]).toEqual(['请求失败', '修改成功'])
})

test.each(['false', '0', ''])(
  'if the server sends "%s" for customerAutoNo, the user has to enter the customer number',
  async told => {
    await desk.sendCommand('settings', { voucherType: 'customers', settings: { customerAutoNo: told } })
    const page = await open()
    await page.saveGoods()
    expect([overlay.toast, page.fieldToHighlight]).toEqual(['请输入编号', 'no'])
  },
)

test('a saved account can’t be changed, and the area is shown by its name', async () => {
  await desk.sendCommand('on', {
    path: '5004/update',
    merge: true,
    reply: { content: { formData: { orgRange: '2' } } },
  })
  expect(await open('5004')).toMatchObject({ hasAccount: true, hasAll: true, form: { areaName: '城北' } })
})

test('prepayment is shown as the settlement method', async () => {
  const page = await open('5006')
  const rows = page.tabs.flatMap(({ sections = [] }) => sections.flatMap(section => section.rows))
  expect(findRowForField(rows, 'balanceMode')!.getValue!(page)).toBe('预存款')
})

test('a new customer starts with the organisations for which the user works', async () => {
  storage.setJson('info', { ...getUserInfo(), orgRange: 2 })
  expect(await open()).toMatchObject({ hasAll: true, merchants: [] })
  // of several organisations, the user has to choose
  storage.setJson('info', { ...getUserInfo(), orgRange: 1, orgList: [{ merchantId: '111' }, { merchantId: '112' }] })
  expect(await open()).toMatchObject({ hasAll: false, merchants: [] })
})
