import { expect, test } from 'vitest'
import SelectDate from '@/components/SelectDate.vue'
import { createDocumentList } from '@/documents/list/document-list'
import { storage } from '@/platform/storage'
import { SelectCustomer } from '@/select-model'
import { answerDialog, openScreen, useStandInServer } from '@/testing/desk'
import MemberCardList from '.'

const office = useStandInServer()

test("searches the merchant's cards by type and state, and shows their totals", async () => {
  // The card types are accepted if the response has content, whatever its status is.
  await office.sendCommand('on', { path: 'queryCardType', reply: { status: 1 }, merge: true })
  const page = createDocumentList(
    MemberCardList,
    openScreen('/pages/pagesMemberCard/memberCard/index'),
  ) as MemberCardList
  const texts = () => page.totals.map(({ text }) => text)
  await expect.poll(() => page.list.rows.length).toBe(20)
  await expect.poll(() => page.kind.optionLists?.types?.length).toBeGreaterThan(0)
  expect(texts()).toEqual(['45', '44'])
  expect(page.getCardBalance({ id: '', no: '', amount: 80.1, giftAmount: 20.2 })).toBe(100.3)

  const [, validity, type, source, state] = page.form.fields
  const choose = async (field: typeof type, text: string) => {
    const picking = page.form.chooseFieldValue(field!)
    const options = (await answerDialog(SelectCustomer)).valueList as { text: string }[]
    await picking
    const again = page.form.chooseFieldValue(field!)
    await answerDialog(
      SelectCustomer,
      options.find(option => option.text === text),
    )
    await again
  }
  await choose(type, '银卡')
  await choose(state, '全部卡状态')
  await choose(source, '收银前台')
  await Promise.all([page.form.chooseFieldValue(validity!), answerDialog(SelectDate, '2026-12-31')])
  expect((await office.getRequests('queryMemberCards')).length).toBe(1)
  page.form.startSearch()
  await page.search()
  const { startTime, endTime, ...query } = (await office.getRequests('queryMemberCards'))[1]!.query
  expect(query).toEqual({
    ...{ pageNum: '1', pageSize: '20', typeId: '702', typeName: '银卡', state: '0', stateText: '全部卡状态' },
    ...{ source: 'POS', sourceName: '收银前台', validateTime: '2026-12-31' },
  })
  expect([startTime.slice(10), endTime]).toEqual([' 00:00:00', `${startTime.slice(0, 10)} 23:59:59`])
  expect(page.list.rows.every(({ cardTypeName }) => cardTypeName === '银卡')).toBe(true)

  storage.setJson('permissions', [])
  expect([page.canCreate, page.hasPermission('detail')]).toEqual([false, false])
})
