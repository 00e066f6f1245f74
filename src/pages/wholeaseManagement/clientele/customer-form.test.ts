// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test } from 'vitest'
import { $http } from '@/common/http'
import { overlay } from '@/platform/overlay'
import { SelectCustomer } from '@/select-model'
import { answerDialog, openScreen, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { show } from '@/testing/show'
import CustomerForm from './add.vue'

const desk = useStandInServer()
useMemoryTexts()

async function openCustomer(id: string) {
  openScreen('/pages/wholeaseManagement/clientele/add', { id })
  const screen = show(CustomerForm)
  /** Returns the labels and values of the form. Values in brackets can't be changed. */
  const getFormValues = () => Object.fromEntries(screen.find('.order-row').map(describeFormRow))
  await expect.poll(() => getFormValues().客户编号).toMatch(/K/)
  return { ...screen, getFormValues }
}

/** Returns the label and the value of a form's row. */
function describeFormRow(row: Element): [label: string, value: string] {
  const label = row.querySelector('.label')!.textContent
  const unit = row.querySelector('.mark')?.textContent ?? ''
  const field = row.querySelector<HTMLInputElement>('input, textarea')
  if (field) return [label, field.value + unit]

  const value = (row.querySelector('[aria-checked=true], .text, span.value')?.textContent.trim() ?? '') + unit
  const button = row.querySelector<HTMLButtonElement>('[role=radio], button.value')
  const isEditable = button && !button.disabled && button.getAttribute('aria-disabled') !== 'true'
  return [label, isEditable ? value : `(${value})`]
}

test('all values of a customer are shown, and a save only changes those that the user has entered', async () => {
  const company = { companyName: '春风公司', creditCode: '91', bankName: '工行', bankNo: '62', telPhone: '0571' }
  const formData = {
    ...{ ...company, address: '中山路1号', positionName: '熟客', locationLock: true, payType: 'MIX', settlePeriod: 30 },
    ...{ balanceMode: { key: 'MONTH', text: '月结' }, limitAmount: 30, employeeId: '3303' },
    organizationRelations: [{ id: 'r1', merchantId: 113, merchantName: '中山路店', linker: '老周', phone: '139' }],
  }
  await desk.sendCommand('on', { path: '5003/update', merge: true, reply: { content: { formData } }, times: 9 })
  const { content } = await $http.get<{ formData: object }>('wholesale/customers/5003/update')
  const screen = await openCustomer('5003')
  const settlement = {
    价格方案: '批发价一',
    结算方式: '月结',
    结算周期: '(30天)',
    付款比例: '30%',
    付款方式: '混合付款',
  }
  expect(screen.getFormValues()).toEqual({
    ...{ 客户编号: '(K0003)', 客户名称: '中山路便民小店', 客户类别: '零售小店', 客户区域: '外埠', 业务员: '周建国' },
    ...{ 联系人: '周经理', 联系电话: '13800000002', 定位锁定: '是', 状态: '正常状态', 备注信息: '熟客' },
    ...{ 批发机构: '部分机构', 账号: '', 密码: '', ...settlement, 详细地址: '中山路1号' },
    ...{ 公司名称: '春风公司', 信用代码: '91', 开户银行: '工行', 银行账号: '62', 座机电话: '0571' },
  })
  expect(screen.getText()).toContain('中山路店')

  await screen.tap('否')
  await screen.type('[aria-label=付款比例]', '100')
  await screen.tap('月结')
  const { chosen } = await answerDialog(SelectCustomer, { key: 'CASH', text: '现结' })
  expect(chosen).toBe('月结')
  await expect
    .poll(screen.getFormValues)
    .toMatchObject({ 定位锁定: '否', 结算方式: '现结', 结算周期: '(0天)', 付款比例: '100%' })
  await screen.tap('保存信息')
  await expect.poll(() => overlay.toast).toBe('修改成功')
  const { body } = (await desk.getRequests('5003/update')).at(-1)!
  // `$http` removes the period of 0
  expect(body).toEqual({
    ...{ ...content!.formData, areaName: '外埠', state: 'NORMAL', settlePeriod: undefined },
    ...{ balanceMode: 'CASH', limitAmount: '100', locationLock: 'false' },
    organizationRelations: [{ id: 113, name: '中山路店', linker: '老周', phone: '139' }],
  })
})

test.each([
  ['5001', { 账号: '', 结算方式: '指定周期', 结算周期: '12天', 付款比例: '30%' }],
  ['5005', { 账号: '', 结算方式: '指定日期', 结算日期: '5号/月', 付款比例: '30%' }],
  ['5006', { 账号: '(kehu5)', 结算方式: '预存款', 结算周期: '(0天)', 付款比例: '(30%)' }],
])(
  'the account of customer %s and its settlement can be changed as far as the method allows: %o',
  async (id, values) => {
    const screen = await openCustomer(id)
    const shown = Object.entries(screen.getFormValues())
    expect(Object.fromEntries(shown.filter(([label]) => /^账号|^结算|比例$/.test(label)))).toEqual(values)
    // organisations can only be chosen if not all of them sell to the customer
    expect(screen.getButtonLabels().includes('选择组织机构')).toBe(screen.getFormValues().批发机构 === '部分机构')
  },
)
