// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { CUSTOM_RANGE, getPresetDateRange, LAST_WEEK, NO_DATE_RANGE } from '@/common/time-preset'
import SelectDate from '@/components/SelectDate.vue'
import { dialogs } from '@/platform/dialogs'
import { scanner } from '@/platform/scanner'
import { settle, show } from '@/testing/show'
import SelectListSearch from './SelectListSearch.vue'
import SelectTime from './SelectTime.vue'
import { createScanButton, type SearchField, SearchForm } from './search-form'

const choice = { id: 7 as unknown as string, text: '云岭' }
const allFields: SearchField[] = [
  { textKey: 'no', placeholder: '单号', buttons: [createScanButton()] },
  {
    textKey: 'supplierName',
    idKey: 'supplierId',
    placeholder: '供应商',
    openPicker: async () => choice,
    hasClear: true,
  },
  { textKey: 'shelfName', idKey: 'shelfId', placeholder: '货架', isEnabled: ({ supplierId }) => Boolean(supplierId) },
  { textKey: 'price', placeholder: '价格', isNumber: true },
  { textKey: 'secret', placeholder: '隐藏', isShown: () => false },
]
const fields = allFields.map((field, at) => ({ ...field, isHiddenWhenCollapsed: at > 0 }))

function openPanel(options: ConstructorParameters<typeof SearchForm>[1] = {}) {
  const form = new SearchForm(fields, options)
  const onSearch = vi.fn()
  const panel = show(SelectListSearch, { form, onSearch })
  const getLabels = () => panel.find('input, .choice').map(field => field.getAttribute('aria-label'))
  const getInput = (label: string) => panel.find<HTMLInputElement>(`input[aria-label=${label}]`)[0]!
  const type = (label: string, text: string) => {
    getInput(label).value = text
    getInput(label).dispatchEvent(new Event('input'))
  }
  return { ...panel, form, onSearch, getLabels, getInput, type }
}

test('the collapsed search panel shows the main fields and those with a value, until the user starts another search', async () => {
  const { form, onSearch, getLabels, getInput, type, tap, find } = openPanel({ initialDatePreset: LAST_WEEK })
  expect(getLabels()).toEqual(['单号', '日期 近一周'])
  await tap('更多条件')
  expect(getLabels()).toEqual(['单号', '供应商', '货架', '价格', '日期 近一周'])
  expect([getInput('单号').disabled, getInput('货架').disabled]).toEqual([false, true])

  await tap('供应商')
  expect([getLabels()[1], getInput('货架').disabled]).toEqual(['供应商 云岭', false])
  type('价格', '12a.505')
  getInput('价格').dispatchEvent(new Event('blur'))
  // what was typed stays visible when the user collapses the panel without searching
  await tap('更多条件')
  expect(getLabels()).toEqual(['单号', '供应商 云岭', '价格', '日期 近一周'])
  await tap('更多条件')
  await tap('查询')
  expect([getLabels(), onSearch.mock.calls.length]).toEqual([['单号', '供应商 云岭', '价格', '日期 近一周'], 1])
  expect(form.appliedSearch.values).toEqual({ supplierName: '云岭', supplierId: 7, price: '12.50' })

  // an emptied field stays where it is until the next search
  await tap('清除')
  expect([getLabels()[1], form.values.supplierId]).toEqual(['供应商', ''])
  type('单号', 'A1')
  getInput('单号').dispatchEvent(new Event('blur'))
  const enter = { key: 'Enter', isComposing: true }
  getInput('单号').dispatchEvent(new KeyboardEvent('keydown', enter))
  expect(onSearch).toHaveBeenCalledTimes(1)
  getInput('单号').dispatchEvent(new KeyboardEvent('keydown', { ...enter, isComposing: false }))
  await settle()
  expect([getLabels(), onSearch.mock.calls.length]).toEqual([['单号', '价格', '日期 近一周'], 2])
  expect(form.appliedSearch.values).toEqual({ no: 'A1', price: '12.50' })

  await tap('重置')
  expect([getLabels(), onSearch.mock.calls.length]).toEqual([['单号', '日期 近一周'], 3])
  expect([form.appliedSearch.values, find('.clear')]).toEqual([{}, []])
})

test('a scanned code starts a search, a failed scan does not', async () => {
  const { form, onSearch, tap } = openPanel()
  for (const code of ['', '690']) {
    scanner.scan = async () => code
    expect(onSearch).not.toHaveBeenCalled()
    await tap('扫码')
  }
  expect([onSearch.mock.calls.length, form.appliedSearch.values]).toEqual([1, { no: '690' }])
})

test('a search without a required value keeps the panel open and loads nothing', async () => {
  const { onSearch, tap, getLabels } = openPanel({ requiredValues: [{ key: 'no', message: '请输入单号' }] })
  await tap('更多条件')
  await tap('查询')
  expect([onSearch.mock.calls.length, getLabels().length]).toEqual([0, 5])
})

test('the dates of a search are chosen from the current ones, and take effect with the next search', async () => {
  const { form, tap } = openPanel({ initialDatePreset: LAST_WEEK })
  await tap('日期 近一周')
  expect(dialogs[0]?.props).toEqual({ ...getPresetDateRange(LAST_WEEK), type: LAST_WEEK })
  const range = { start: '2026-05-01', end: '2026-05-09' }
  dialogs[0]?.close({ ...range, type: CUSTOM_RANGE })
  await settle()
  expect(form.appliedSearch).toMatchObject({ timeType: LAST_WEEK, range: getPresetDateRange(LAST_WEEK) })
  await tap('查询')
  expect(form.appliedSearch).toMatchObject({ timeType: CUSTOM_RANGE, range })
  await tap('日期 2026-05-01\n2026-05-09')
  expect(dialogs[0]?.props).toEqual({ ...range, type: CUSTOM_RANGE })
  dialogs[0]?.close()

  const unlimited = openPanel({ initialDatePreset: NO_DATE_RANGE })
  await unlimited.tap('日期')
  expect([dialogs[0]?.props, unlimited.form.appliedSearch.range]).toEqual([{}, undefined])
  dialogs[0]?.close()
  const undated = openPanel({ initialDatePreset: null })
  await undated.tap('查询')
  expect([undated.getLabels(), undated.form.appliedSearch.range]).toEqual([['单号'], undefined])
})

test('a custom date range begins with the preset that was chosen before, and each of its days can be changed', async () => {
  const onSuccess = vi.fn()
  const { tap, getTexts } = show(SelectTime, { start: '2026-05-01', end: '2026-05-09', type: CUSTOM_RANGE, onSuccess })
  expect(getTexts('[aria-pressed=true], .range')).toEqual(['自定义', '2026-05-01 至 2026-05-09'])
  await tap('近一周')
  const { start, end } = getPresetDateRange(LAST_WEEK)
  expect([getTexts('.range'), getTexts('.range button')]).toEqual([[`${start} 至 ${end}`], []])
  await tap('自定义')
  for (const [day, title, answer] of [
    [end, '结束日期', '2027-01-31'],
    [start, '开始日期', '2026-12-01'],
    // closing the calendar keeps the day
    ['2026-12-01', '开始日期', undefined],
  ] as const) {
    await tap(day)
    expect(dialogs[0]).toMatchObject({ component: SelectDate, props: { title, value: day } })
    dialogs[0]?.close(answer)
    await settle()
  }
  await tap('确定')
  expect(onSuccess).toHaveBeenCalledWith({ start: '2026-12-01', end: '2027-01-31', type: CUSTOM_RANGE })
})
