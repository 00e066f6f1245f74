import { expect, test, vi } from 'vitest'
import { CUSTOM_RANGE, NO_DATE_RANGE } from '@/common/time-preset'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { scanner } from '@/platform/scanner'
import {
  createDeliverySearchFields,
  createOptionField,
  createOrganisationField,
  createWarehouseField,
} from '@/select-model/search-fields'
import { createScanButton, type SearchField, SearchForm } from './search-form'

const goods: SearchField = { textKey: 'goodsName', idKey: 'goodsId', placeholder: '' }
const filled = { warehouseId: '7', goodsName: 'old', goodsId: '1' }

test.each([
  { alone: false, code: '690', query: { warehouseId: '7', goodsName: '690' }, said: '' },
  { alone: true, code: '690', query: { goodsName: '690' }, said: '' },
  { alone: false, code: '', query: { warehouseId: '7' }, said: '扫描失败' },
  { alone: true, code: '', query: filled, said: '扫码失败' },
])('a scan of "$code" starts a search unless it failed, alone: $alone', async ({ alone, code, query, said }) => {
  const searches = code !== ''
  overlay.toast = ''
  scanner.scan = async () => code
  const form = new SearchForm([goods], { initialValues: { ...filled } })
  expect(await createScanButton({ ignoreOtherFields: alone }).run(form, goods)).toBe(searches)
  if (!searches) form.applySearchValues()
  expect(form.appliedSearch.values).toEqual(query)
  expect(overlay.toast).toBe(said)
})

test.each([
  ['spaces around the typed text are removed', ' 690 ', '690'],
  ['the country code and dashes of a mobile number are removed', '+86 138-0013 8000', '13800138000'],
  ['other numbers keep their dashes', '10-001-002-003', '10-001-002-003'],
])('%s', (_, typed, goodsName) => {
  const form = new SearchForm([goods])
  form.setFieldValue(goods, typed)
  expect(form.startSearch()).toBe(true)
  expect(form.appliedSearch.values).toEqual({ goodsName })
})

test('every reset restores the initial values', () => {
  const form = new SearchForm([goods], { initialValues: { ...filled } })
  for (const typed of ['milk', 'bread']) {
    form.setFieldValue(goods, typed)
    form.restoreInitialValues()
    expect(form.appliedSearch.values).toEqual(filled)
  }
})

test('a scan does not start a search while a required field is empty', async () => {
  scanner.scan = async () => '690'
  const form = new SearchForm([goods], { requiredValues: [{ key: 'warehouseId', message: '请选择仓库' }] })
  expect(await createScanButton().run(form, goods)).toBe(false)
  expect(overlay.toast).toBe('请选择仓库')
  expect(form).toMatchObject({ values: { goodsName: '690' }, appliedSearch: { values: {} } })
})

test('choosing another organisation empties the fields that depend on it, choosing the same one again does not', () => {
  const [organisation, warehouse] = [createOrganisationField('机构'), createWarehouseField('仓库')]
  const form = new SearchForm([organisation, warehouse])
  form.setFieldValue(organisation, '人民路店', '111')
  form.setFieldValue(warehouse, '门店仓', '1111')
  // the server may send the id as a number now
  form.setFieldValue(organisation, '人民路店', 111 as unknown as string)
  expect(form.values).toMatchObject({ warehouseId: '1111', warehouseName: '门店仓' })
  form.setFieldValue(organisation, '解放路店', '112')
  expect(form.values).toEqual({ orgId: '112', orgName: '解放路店', warehouseId: '', warehouseName: '' })
  // a delivery has two warehouse fields: with a chosen centre and no store, only the store's warehouse is disabled
  const delivery = new SearchForm(createDeliverySearchFields('要货'), { initialValues: { centreId: '101' } })
  const waiting = delivery.fields.filter(field => !delivery.isFieldEnabled(field))
  expect(waiting.map(({ placeholder }) => placeholder)).toEqual(['请选择要货仓库'])
  const [, centre, , store] = delivery.fields
  delivery.setFieldValue(store!, '人民路店', '111')
  delivery.setFieldValue(centre!, '第二配送中心', '102')
  expect(delivery.values).toMatchObject({ centreId: '102', orgId: '' })
})

test('a tap on a disabled field tells which field to fill in first, and shows that field', async () => {
  const form = new SearchForm(createDeliverySearchFields('要货'))
  expect(form.fields.filter(field => !field.isHiddenWhenCollapsed)).toMatchObject([{ textKey: 'no' }])
  const storeWarehouse = form.fields.at(-1)!
  await form.chooseFieldValue(storeWarehouse)
  expect([overlay.toast, form.isExpanded]).toEqual(['请选择要货门店', true])
})

test('an option without a value, such as 全部, replaces the one that was chosen before', async () => {
  const options = [
    { value: '1', text: '已审核' },
    { value: '', text: '全部' },
  ]
  const field = createOptionField('状态', options)
  const form = new SearchForm([field])
  for (const option of [...options, undefined]) {
    await Promise.all([form.chooseFieldValue(field), vi.waitFor(() => dialogs[0]!.close(option))])
    const { value, text } = option ?? options[1]!
    expect(form.values).toEqual({ state: value, stateText: text })
  }
})

test('a preset such as today is recalculated for every search and reload, a custom range stays', () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 31, 23) })
  const form = new SearchForm([goods])
  const getRange = () => Object.values(form.appliedSearch.range ?? {})
  expect(getRange()).toEqual(['2026-05-31', '2026-05-31'])
  vi.setSystemTime(new Date(2026, 5, 1))
  form.refreshPresetDateRange()
  expect(getRange()).toEqual(['2026-06-01', '2026-06-01'])
  vi.setSystemTime(new Date(2026, 5, 2))
  form.startSearch()
  expect(getRange()).toEqual(['2026-06-02', '2026-06-02'])

  form.setDateRange(CUSTOM_RANGE, { start: '2026-01-01', end: '2026-01-02' })
  form.refreshPresetDateRange()
  expect(getRange()).toEqual(['2026-06-02', '2026-06-02'])
  form.startSearch()
  form.refreshPresetDateRange()
  expect(getRange()).toEqual(['2026-01-01', '2026-01-02'])

  // a search without dates gets some after a reset
  const unlimited = new SearchForm([goods], { initialDatePreset: NO_DATE_RANGE })
  unlimited.startSearch()
  expect(unlimited.appliedSearch.range).toBeUndefined()
  unlimited.restoreInitialValues()
  expect(unlimited.appliedSearch.range).toEqual({ start: '2026-06-02', end: '2026-06-02' })
})
