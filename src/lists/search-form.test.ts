import { expect, test } from 'vitest'
import { overlay } from '@/platform/overlay'
import { scanner } from '@/platform/scanner'
import { type SearchField, SearchForm, scanButton } from './search-form'

const goods: SearchField = { key: 'goodsName', id: 'goodsId', placeholder: '' }
const filled = { warehouseId: '7', goodsName: 'old', goodsId: '1' }

test.each([
  ['with the other fields', false, '690', true, { warehouseId: '7', goodsName: '690' }, ''],
  ['alone', true, '690', true, { goodsName: '690' }, ''],
  ['failed, with the other fields', false, '', false, { warehouseId: '7' }, '扫描失败'],
  ['failed, alone', true, '', false, filled, '扫码失败'],
])('a scan searches %s', async (_, alone, code, searches, query, said) => {
  overlay.toast = ''
  scanner.scan = async () => code
  const form = new SearchForm([goods], { values: { ...filled } })
  expect(await scanButton(alone).run(form, goods)).toBe(searches)
  if (!searches) form.apply()
  expect(form.applied.values).toEqual(query)
  expect(overlay.toast).toBe(said)
})

test('a scan begins no search while something else is missing', async () => {
  scanner.scan = async () => '690'
  const form = new SearchForm([goods], { checks: [['warehouseId', '请选择仓库']] })
  expect(await scanButton().run(form, goods)).toBe(false)
  expect(overlay.toast).toBe('请选择仓库')
  expect(form).toMatchObject({ values: { goodsName: '690' }, applied: { values: {} } })
})
