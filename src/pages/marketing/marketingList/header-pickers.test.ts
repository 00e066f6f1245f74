// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test, vi } from 'vitest'
import SelectDate from '@/components/SelectDate.vue'
import SelectTimes from '@/components/SelectTimes.vue'
import { dialogs } from '@/platform/dialogs'
import { answerDialog, openEditor, useStandInServer } from '@/testing/desk'
import { showTopDialog } from '@/testing/show'
import type { PromotionEditMixin } from './promotion-edit'

useStandInServer()

test('each picker of the header starts with the current value and changes it', async () => {
  const page = await openEditor<PromotionEditMixin>('marketing/marketingList/PZJZK')
  await page.init()
  const silver = { id: '602', no: 'V02', name: '银卡会员' }
  await page.apply({
    header: {
      ...{ level: 3, levelText: '3', startTime: '2099-03-01', endTime: '2099-03-31', days: [8, 18], weeks: [1, 7] },
      ...{ vipType: 'K', vipTypeList: [silver] },
    },
  })
  /** Opens the picker of a row. */
  const openPicker = async (label: string) => {
    const choosing = page.selectDkRow(page.headerRows.find(row => row.label === label)!)
    await vi.waitFor(() => expect(dialogs).toHaveLength(1))
    return { choosing, ...showTopDialog() }
  }
  /** Opens the picker of a row, and taps these buttons. Returns the names of the options that were chosen before. */
  const choose = async (label: string, ...names: string[]) => {
    const { choosing, getTexts, tap } = await openPicker(label)
    const getChosenNames = () => getTexts('[aria-checked=true], [aria-pressed=true], [aria-current=true]')
    await vi.waitFor(() => expect(getChosenNames()).not.toEqual([]))
    const chosenBefore = getChosenNames()
    for (const name of names) await tap(name)
    await choosing
    return chosenBefore
  }
  expect(await choose('优先级别', '0')).toEqual(['3'])
  expect(await choose('月有效日', '8', '31', '2', '确定')).toEqual(['8', '18'])
  expect(await choose('周有效日', '7.周日', '3.周三', '确定')).toEqual(['1.周一', '7.周日'])
  expect(await choose('会员类型', '3.金卡会员 (V03)', '确定')).toEqual(['2.银卡会员 (V02)'])

  const dates = await openPicker('活动日期')
  await dates.tap('结束日期')
  expect(await answerDialog(SelectDate, '2099-04-30')).toEqual({ title: '结束日期', value: '2099-03-31' })
  await dates.tap('开始日期')
  expect(await answerDialog(SelectDate, '2099-04-01')).toEqual({ title: '开始日期', value: '2099-03-01' })
  await dates.tap('确定')
  await dates.choosing
  const { choosing } = await openPicker('有效时段')
  const times = await answerDialog(SelectTimes, { start: '08:00:00', end: '21:30:00' })
  expect(times).toMatchObject({ start: '00:00:00', end: '23:59:59', hasSeconds: true })
  await choosing

  expect(page.form).toMatchObject({
    ...{ level: '0', levelText: '0', days: [2, 18, 31], weeks: [1, 3], times: ['08:00:00', '21:30:00'] },
    ...{ startTime: '2099-04-01', endTime: '2099-04-30' },
    vipTypeList: [silver, { id: '603', no: 'V03', name: '金卡会员' }],
  })
})
