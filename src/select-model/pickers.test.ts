import { expect, test, vi } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import { DateHelper, getToday } from '@/common/date-helper'
import { LAST_WEEK } from '@/common/time-preset'
import { overlay } from '@/platform/overlay'
import { answerDialog, useStandInServer } from '@/testing/desk'
import { GoodsPicker } from './goods-picker'
import { Picker } from './picker'
import { SelectMerchant, SelectWarehouse, STORE } from './pickers'
import { type OrganisationRow, toOrganisationRow } from './rows'
import { orderSearch } from './search-fields'
import { TickPicker, type TickPickerOptions } from './tick-picker'

const desk = useStandInServer()

const organisations: TickPickerOptions<OrganisationRow> = {
  title: '选择组织机构',
  url: 'organization/branchs/getOrganizations',
  query: { superiorOrg: 2 },
  fields: [{ textKey: 'keyword', placeholder: '' }],
  initialDateRange: null,
  allowsMultiple: true,
  getKey: row => row.no,
  getChoiceError: rows => (rows.length === 0 ? '请选择调价机构' : undefined),
}

test('ticks and earlier choices stay when the user searches or loads more pages', async () => {
  const gone = { id: 'x', no: 'closed store', name: '' }
  const known = { id: 'old record', no: '0002', name: '' }
  const picker = new TickPicker({ ...organisations, chosen: [gone, known] })
  await picker.list.reload()
  const [first, second] = picker.list.rows
  // the earlier choice that isn't in the list is shown above it, so that the user can untick it
  expect(picker.getVisibleRows()).toEqual([gone, ...picker.list.rows])
  picker.toggleTick(first!)
  // typed text only counts after the user has started a search
  picker.form.values.keyword = 'x'
  await picker.list.loadNextPage()
  const last = picker.list.rows.at(-1)!
  picker.toggleTick(last)

  picker.form.values.keyword = first!.name
  picker.form.applySearchValues()
  await picker.list.reload()
  expect(picker.getVisibleRows()).toEqual([first])
  expect(picker.getValidChoiceOrShowError()?.map(row => row.no)).toEqual([gone.no, '0002', last.no, first!.no])

  picker.form.restoreInitialValues()
  await picker.list.reload()
  expect(picker.getValidChoiceOrShowError()).toEqual([gone, last, first, second])
  picker.toggleTick(picker.getVisibleRows()[0]!)
  expect(picker.getValidChoiceOrShowError()).toEqual([last, first, second])
  for (const row of picker.tickedRows) picker.toggleTick(row)
  expect(picker.getValidChoiceOrShowError()).toBeUndefined()
  expect(overlay.toast).toBe('请选择调价机构')
})

test('an earlier choice from a later page stays at the top when that page has arrived, with its current data', async () => {
  const picker = new TickPicker({ ...organisations, chosen: [{ id: '', no: '0022', name: 'old name' }] })
  await picker.list.reload()
  expect(picker.getVisibleRows().map(({ name }) => name)).toEqual([
    'old name',
    ...picker.list.rows.map(({ name }) => name),
  ])
  await picker.list.loadNextPage()
  const current = picker.list.rows.find(({ no }) => no === '0022')!
  expect(picker.getVisibleRows()).toEqual([current, ...picker.list.rows.filter(row => row !== current)])
})

test('rows that don’t come from the server are counted, and keep their order if the user has chosen some of them before', async () => {
  const rows = Array.from({ length: 30 }, (_, at) => ({ id: String(at), no: String(at), name: '' }))
  const picker = new TickPicker({ ...organisations, rows, chosen: [rows[25]!] })
  await picker.list.reload()
  expect([picker.getVisibleRows(), picker.list.total, picker.tickedRows]).toEqual([rows, 30, [rows[25]]])
})

test('if a list is complete, earlier choices that aren’t in it are removed after its last page has arrived', async () => {
  const chosen = ['taken', '0002'].map(no => ({ id: no, no, name: '' }))
  const picker = new TickPicker({ ...organisations, chosen, listsAllChoices: true })
  await picker.list.reload()
  await desk.sendCommand('on', { path: 'getOrganizations', reply: { status: 5000 } })
  await picker.list.loadNextPage()
  expect([picker.list.status, picker.ticked.size]).toEqual(['failed', 2])
  await picker.list.retryRequest()
  while (picker.list.status === 'loadmore') await picker.list.loadNextPage()
  expect(picker.getValidChoiceOrShowError()?.map(row => row.no)).toEqual(['0002'])
  expect(picker.getVisibleRows()).toEqual(picker.list.rows)
})

test('an organisation from a saved document is recognised by its merchantId, whatever the id of its record', () => {
  const saved = { id: '9', merchantId: '111', merchantNo: '0001', merchantName: '人民路店' }
  expect(toOrganisationRow(saved)).toEqual({ ...saved, id: '111', no: '0001', name: '人民路店' })
  const listed = { id: '111', no: '0001', name: '人民路店' }
  expect(toOrganisationRow(listed)).toEqual({ ...listed, merchantId: '111' })
})

test('in a picker for one row, a new tick replaces the last one and stays when tapped again', async () => {
  const picker = new TickPicker({ ...organisations, allowsMultiple: false, isDisabled: row => row.no === '0003' })
  await picker.list.reload()
  const [first, second, third] = picker.list.rows
  for (const row of [first, second, second, third]) picker.toggleTick(row!)
  expect(picker.tickedRows).toEqual([second])
})

test('a picker for documents has the requested search fields and opens with the last week', async () => {
  const { fields, noDates } = orderSearch('showTime,showInput')
  expect([fields.map(field => field.textKey), noDates]).toEqual([['keyword'], false])
  expect(orderSearch('showSupplier')).toMatchObject({ fields: [{ idKey: 'supplierId' }], noDates: true })

  const picker = new TickPicker({ ...organisations, fields: orderSearch().fields, initialDateRange: LAST_WEEK })
  const [number, warehouse] = picker.form.fields
  picker.form.setFieldValue(number!, 'PF1')
  await Promise.all([
    picker.form.chooseFieldValue(warehouse!),
    answerDialog(SelectWarehouse, { id: '1111', name: '门店仓' }),
  ])
  picker.form.applySearchValues()
  await picker.list.reload()
  const [request] = await desk.getRequests('getOrganizations')
  expect(request?.query).toEqual({
    ...{ 'page.pn': '1', 'page.size': '20', superiorOrg: '2' },
    ...{ startTime: new DateHelper().subtract(7, 'day').format(), endTime: getToday() },
    ...{ keyword: 'PF1', warehouseId: '1111', warehouseName: '门店仓' },
  })
})

test('a fixed list is shown as one page and searched on the phone', async () => {
  const fixed = Array.from({ length: 50 }, (_, at) => ({ name: `仓库${at}` }))
  const filter = (row: { name: string }, keyword: string) => row.name.includes(keyword)
  const picker = new Picker({
    title: '',
    url: '',
    createQuery: () => ({}),
    fixedRows: fixed,
    matchesKeyword: filter,
    getRowContent: row => ({ title: row.name }),
  })
  await picker.list.reload()
  await picker.list.loadNextPage()
  expect(picker.list.rows).toHaveLength(50)
  picker.keyword = '仓库4'
  await picker.list.reload()
  expect(picker.list.rows).toHaveLength(11)
})

test('once a distribution centre is chosen, the picker only asks for the stores that it serves', async () => {
  await renderToString(createSSRApp(SelectMerchant, { orgType: STORE, centreId: '101' }))
  const getQueries = async () => (await desk.getRequests('getOrganizations')).map(({ query }) => query)
  await vi.waitFor(async () => expect(await getQueries()).toMatchObject([{ orgType: STORE, centreId: '101' }]))
})

test('pickers accept rows from a response with any status, and ignore typed text until the next search', async () => {
  await desk.sendCommand('success', { status: 1 })
  const tick = new TickPicker(organisations)
  const { url = '', query = {} } = organisations
  const plain = new Picker({
    title: '',
    url,
    createQuery: keyword => ({ ...query, keyword }),
    pageSize: 20,
    getRowContent: () => ({ title: '' }),
  })
  const goods = new GoodsPicker({})
  await Promise.all([tick.list.reload(), plain.list.reload(), goods.loadCategoriesAndProducts()])
  expect([tick.list.rows.length, plain.list.rows.length, goods.topCategories.length > 0]).toEqual([20, 20, true])

  plain.keyword = '人民路店'
  await plain.list.loadNextPage()
  expect(plain.list.rows.length).toBeGreaterThan(20)
  await plain.list.reload()
  expect(plain.list.rows).toHaveLength(1)
})

test('disabled or discontinued products can’t be chosen, and none while another choice is being submitted', async () => {
  const goods = new GoodsPicker({
    errorState: 'STOPBUY',
    submitChoice: async row => row.no !== '100001',
  })
  const row = (state: string, more = {}) => ({
    id: '1',
    no: '100001',
    name: '',
    state: { key: state, text: '' },
    ...more,
  })
  const refused = ['NORMAL', 'DISABLED', 'STOPBUY', 'STOPSALE'].map(state => goods.isDisabled(row(state)))
  expect(refused).toEqual([false, true, true, false])
  expect(new GoodsPicker({ errorState: 'STOPBUY,STOPSALE' }).isDisabled(row('STOPSALE'))).toBe(true)
  expect(goods.isDisabled(row('NORMAL', { enableSelect: false }))).toBe(true)
  expect(
    await Promise.all([
      goods.submitChosenProduct(row('NORMAL')),
      goods.submitChosenProduct(row('NORMAL', { no: '2' })),
    ]),
  ).toEqual([false, false])
  expect(await goods.submitChosenProduct(row('NORMAL', { no: '2' }))).toBe(true)
})
