import { expect, test } from 'vitest'
import { overlay } from '@/platform/overlay'
import { scanner } from '@/platform/scanner'
import { deliveryFields, organisationField, warehouseField } from '@/select-model/search-fields'
import { type SearchField, SearchForm, scanButton } from './search-form'

const goods: SearchField = { key: 'goodsName', id: 'goodsId', placeholder: '' }
const filled = { warehouseId: '7', goodsName: 'old', goodsId: '1' }

test.each([
  { alone: false, code: '690', query: { warehouseId: '7', goodsName: '690' }, said: '' },
  { alone: true, code: '690', query: { goodsName: '690' }, said: '' },
  { alone: false, code: '', query: { warehouseId: '7' }, said: '扫描失败' },
  { alone: true, code: '', query: filled, said: '扫码失败' },
])('a scan of "$code" searches for it, alone: $alone', async ({ alone, code, query, said }) => {
  const searches = code !== ''
  overlay.toast = ''
  scanner.scan = async () => code
  const form = new SearchForm([goods], { values: { ...filled } })
  expect(await scanButton(alone).run(form, goods)).toBe(searches)
  if (!searches) form.apply()
  expect(form.applied.values).toEqual(query)
  expect(overlay.toast).toBe(said)
})

test.each([
  ['a blank beside what was typed is not searched for', ' 690 ', '690'],
  ['what a mobile number is written with is not, either', '+86 138-0013 8000', '13800138000'],
  ['but other numbers have dashes of their own', '10-001-002-003', '10-001-002-003'],
])('%s', (_, typed, goodsName) => {
  const form = new SearchForm([goods])
  form.set(goods, typed)
  expect(form.start()).toBe(true)
  expect(form.applied.values).toEqual({ goodsName })
})

test('a scan begins no search while something else is missing', async () => {
  scanner.scan = async () => '690'
  const form = new SearchForm([goods], { checks: [['warehouseId', '请选择仓库']] })
  expect(await scanButton().run(form, goods)).toBe(false)
  expect(overlay.toast).toBe('请选择仓库')
  expect(form).toMatchObject({ values: { goodsName: '690' }, applied: { values: {} } })
})

test('what was chosen within an organisation goes when another one is chosen, and only then', () => {
  const [organisation, warehouse] = [organisationField('机构'), warehouseField('仓库')]
  const form = new SearchForm([organisation, warehouse])
  form.set(organisation, '人民路店', '111')
  form.set(warehouse, '门店仓', '1111')
  form.set(organisation, '人民路店', '111')
  expect(form.values).toMatchObject({ warehouseId: '1111', warehouseName: '门店仓' })
  form.set(organisation, '解放路店', '112')
  expect(form.values).toEqual({ orgId: '112', orgName: '解放路店', warehouseId: '', warehouseName: '' })
  // of a delivery's two warehouses only the store's waits for the store
  const delivery = new SearchForm(deliveryFields('要货'), { values: { centreId: '101' } })
  const waiting = delivery.fields.filter(field => !delivery.isEnabled(field))
  expect(waiting.map(({ placeholder }) => placeholder)).toEqual(['请选择要货仓库'])
})
