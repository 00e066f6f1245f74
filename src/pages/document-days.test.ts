import { afterEach, expect, test, vi } from 'vitest'
import { DateHelper } from '@/common/date-helper'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { draftsOf } from '@/forms/drafts'
import { screens } from '@/platform/navigation'
import { folders, openEditor, say, useDesk } from '@/testing/desk'
import { useKeptTexts } from '@/testing/kept-texts'

useDesk()
useKeptTexts()

async function endSession(): Promise<void> {
  for (const { onLeave } of screens.splice(0)) for (const tell of onLeave) tell()
  for (let pause = 0; pause < 3; pause++) await new Promise(resolve => setTimeout(resolve, 60))
}
afterEach(async () => {
  await endSession()
  vi.useRealTimers()
})

const goods = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干' }

test.each(folders)('%s: a new document begins today, unless its user has chosen another day', async folder => {
  const on = (day: string) => vi.setSystemTime(`2099-01-0${day} 12:00`)
  const open = async (query?: Record<string, string>) => {
    const page = await openEditor(folder, query)
    if (page instanceof DocumentEditMixin) new DraftKeeper(page, screens.at(-1)!)
    await page.init()
    return page
  }
  const dayOf = (page: DocumentEditMixin) => new DateHelper(page.form.orderTime).format('D')
  const path = `/pages/${folder}/add`
  const kept = () => vi.waitFor(() => draftsOf(path)[0] ?? Promise.reject(new Error('nothing is kept')))
  const again = async () => {
    const { id: draft } = await kept()
    await endSession()
    const page = await open({ draft })
    await vi.waitFor(() => expect(page.unsaved).toBe(true))
    return page
  }

  on('1')
  let page = await open()
  // some have no day of their own, and some are never new
  if (!(page instanceof DocumentEditMixin) || page.loading !== 'done' || !page.form.orderTime) return
  // it has stood open over night
  on('2')
  await page.apply({ header: { remark: '盒' } })
  expect(dayOf(page)).toBe('2')
  // what was begun before midnight is finished after it
  on('3')
  page.editGood(-1, goods)
  expect(dayOf(page)).toBe('2')
  // whoever saves it once more, since no answer came, makes another one
  page.unconfirmed = true
  page = await again()
  expect(dayOf(page)).toBe('3')

  await page.apply({ header: { orderTime: '2099-01-01' } })
  await kept()
  on('4')
  page = await again()
  expect(dayOf(page)).toBe('1')

  page.takeHeader({ id: '7', no: 'N7', state: 'NOAUDIT', orderTime: '2099-01-01', operatorTime: '2099-01-01 09:00' })
  page.selectId = '7'
  await Promise.all([page.apply({ header: { id: '' } }), say(true)])
  expect([page.selectId, dayOf(page), page.form.operatorTime]).toEqual(['', '4', undefined])
})
