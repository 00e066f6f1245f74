import { expect, test, vi } from 'vitest'
import { DateHelper, getToday } from '@/common/date-helper'
import { $http } from '@/common/http'
import type { DocumentRow, VoucherLoadReply } from '@/common/voucher'
import { getCurrentUserKey, saveDraft } from '@/forms/drafts'
import { flattenEnums } from '@/forms/reply-fields'
import { createReceiptStateCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { PagedList } from '@/lists/paged-list'
import { SearchForm } from '@/lists/search-form'
import { currentScreen } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { type Option, SelectCustomer, SelectDocuments } from '@/select-model'
import { createDocumentNumberField, createOptionField } from '@/select-model/search-fields'
import { answerDialog, answerQuestion, openEditor, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import * as parts from '../../../office/parts.ts'
import { DocumentListMixin, getListKind, type ListDefinition } from './document-list'
import { approvedState, createAmountTotal, createCountTotal, unapprovedState } from './list-kind'

const desk = useStandInServer()
useMemoryTexts()

async function openList(kind = {}) {
  const page = new DocumentListMixin(openScreen('/pages/stockManagament/otherIn/index'), {
    title: '其他入库单列表',
    voucherType: 'SL_OTHER_IN',
    priceKind: 'COST_PRICE',
    fields: [createDocumentNumberField('keyword')],
    states: [unapprovedState, approvedState],
    rows: [],
    ...kind,
  })
  await arrived(page)
  return page
}
const arrived = (page: DocumentListMixin) => vi.waitUntil(() => page.list.status !== 'loading')
const asked = async () => (await desk.getRequests('voucher/vouchers')).filter(request => request.method === 'GET')
const numbers = (page: DocumentListMixin) => page.list.rows.map(row => row.no)

test("opens with today's documents, and each loaded page adds to the totals", async () => {
  const page = await openList()
  expect((await asked())[0]?.query).toMatchObject({
    'page.pn': '1',
    timeType: 'create',
    startTime: `${getToday()} 00:00:00`,
    endTime: `${getToday()} 23:59:59`,
    voucherType: 'SL_OTHER_IN',
  })
  expect(page.list).toMatchObject({ status: 'loadmore', rows: { length: 20 } })
  // a row that isn't loaded may be on a later page
  expect(page.isActionStillAvailable('unknown', '删除')).toBe(true)
  while (page.list.status === 'loadmore') await Promise.all([page.list.loadNextPage(), page.list.loadNextPage()])
  expect(page.isActionStillAvailable('unknown', '删除')).toBe(false)
  expect(page.list.rows.length).toBe(page.list.total)
  expect(new Set(numbers(page)).size).toBe(page.list.total)
  const sum = page.list.rows.reduce((total, row) => total + Number(row.count), 0)
  expect(page.totals.map(total => total.text).slice(0, 2)).toEqual([String(page.list.total), sum.toFixed(3)])

  // a list that stays open overnight shows the documents of the new day after a reload
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  await page.list.reload({ keepsScrollPosition: true })
  const [{ range }, tomorrow] = [page.form.appliedSearch, getToday()]
  vi.useRealTimers()
  expect(range?.end).toBe(tomorrow)
})

test('scrolling neither repeats nor skips documents, even if colleagues add, approve or delete some meanwhile', async () => {
  const page = await openList()
  const scroll = async () => {
    while (page.list.status === 'loadmore') await page.list.loadNextPage()
    return page.list.rows.map(({ id }) => id)
  }
  const saved = () => page.list.rows.filter(row => page.getStateBadges(row)[0]?.value === 'NOAUDIT').map(({ id }) => id)
  const voucherType = 'SL_OTHER_IN'
  const moves = page.list.rows.findIndex(({ id }) => id === saved().at(-1))
  for (let added = moves; added < 20; added++)
    await desk.sendCommand('document', { voucherType, voucher: {}, details: [] })
  await $http.post(`voucher/vouchers/${saved().at(-1)}/audit`, { id: saved().at(-1), voucherType, status: 'AUDIT' })
  const shown = await scroll()
  expect(new Set(shown).size).toBe(shown.length)
  expect(shown.length).toBe(page.list.total - (20 - moves))

  await page.list.reload()
  const [one, another] = saved()
  for (const id of [one, another]) await $http.delete(`voucher/vouchers/${id}`, { voucherType })
  const before = await scroll()
  await page.list.reload()
  expect(before.filter(id => id !== one && id !== another)).toEqual(await scroll())
})

test('the list ends, without repeated rows, when the server only repeats its last page', async () => {
  const there = [2, 3, 4]
  const fetchPage = vi.fn(async (page: number) => {
    const end = 2 * Math.min(page, Math.ceil(there.length / 2))
    return { rows: there.slice(end - 2, end), total: there.length }
  })
  const list = new PagedList(fetchPage, 2)
  await list.reload()
  there.unshift(1)
  for (let times = 0; times < 9; times++) await list.loadNextPage()
  expect([list.rows, fetchPage.mock.calls.length]).toEqual([[2, 3, 4], 3])
  await list.reload({ keepsScrollPosition: true })
  expect(list.rows).toEqual([1, 2, 3, 4])
  there.splice(0, 2)
  await list.reload({ keepsScrollPosition: true })
  expect(list.rows).toEqual([3, 4])
})

test('a whole page of new rows does not end the list', async () => {
  const there = [3, 4, 5, 6]
  const fetchPage = async (page: number) => ({ rows: there.slice(2 * page - 2, 2 * page), total: there.length })
  const list = new PagedList(fetchPage, 2)
  await list.reload()
  there.unshift(1, 2)
  while (list.status === 'loadmore') await list.loadNextPage()
  expect(list.rows).toEqual([3, 4, 5, 6])
})

test('returning to a long list updates the visible rows first, and then all others', async () => {
  let there = Array.from({ length: 39 }, (_, at) => at)
  const fetchPage = vi.fn(async (page: number) => ({ rows: there.slice(2 * page - 2, 2 * page), total: there.length }))
  const pages = () => fetchPage.mock.calls.splice(0).map(([page]) => page)
  const list = new PagedList<number>(fetchPage, 2)
  const whole = () => vi.waitUntil(() => list.status === 'nomore')
  await list.reload()
  while (list.status === 'loadmore') await list.loadNextPage()
  list.scrollFraction = 0.5
  pages()
  const before = there
  there = there.map(row => row + 100)
  await list.reload({ keepsScrollPosition: true })
  expect(list.rows).toEqual([...before.slice(0, 16), ...there.slice(16, 26), ...before.slice(26)])
  await whole()
  expect([list.rows, pages().slice(0, 5)]).toEqual([there, [9, 10, 11, 12, 13]])

  // a new reload stops the one before, and a failed page stops the reload
  there = there.slice(2)
  await Promise.all([list.reload({ keepsScrollPosition: true }), list.reload({ keepsScrollPosition: true })])
  await whole()
  expect([list.rows, pages().length]).toEqual([there, 5 + 5 + 20])
  fetchPage.mockResolvedValue({ errorMessage: '请求失败' } as never)
  await list.reload({ keepsScrollPosition: true })
  expect([list.rows, list.status, pages().length]).toEqual([there, 'failed', 5])
})

test('later pages and reloads use the search that was started last, whatever was typed since', async () => {
  const page = await openList()
  page.form.values.keyword = 'QR'
  page.form.applySearchValues()
  await page.list.reload()
  page.form.values.keyword = 'typed later'
  page.form.setDateRange(7, { start: '2026-02-01', end: '2026-02-10' })
  await page.list.loadNextPage()
  for (const tell of currentScreen()!.onShow) tell()
  await arrived(page)
  const queries = (await asked()).map(({ query }) => [query['page.pn'], query.keyword, query.startTime.slice(0, 10)])
  expect(queries).toEqual([
    ['1', undefined, getToday()],
    ['1', 'QR', getToday()],
    ['2', 'QR', getToday()],
    // returning to the list reloads all pages that were loaded before
    ['1', 'QR', getToday()],
    ['2', 'QR', getToday()],
  ])

  page.form.applySearchValues()
  await page.list.reload()
  expect((await asked()).at(-1)?.query.startTime).toContain('2026-02-01')
  page.form.restoreInitialValues()
  await page.list.reload()
  expect((await asked()).at(-1)?.query).not.toHaveProperty('keyword')
})

test('a failed page shows the error, keeps the loaded rows, and can be requested again', async () => {
  const page = await openList()
  await desk.sendCommand('on', { path: 'voucher/vouchers', reply: { status: 5000, message: '库存服务繁忙' } })
  await page.list.loadNextPage()
  expect(page.list).toMatchObject({ status: 'failed', errorMessage: '库存服务繁忙', rows: { length: 20 } })
  await desk.sendCommand('on', { path: 'voucher/vouchers', refuse: true })
  await page.list.loadNextPage()
  expect(page.list).toMatchObject({ status: 'failed', errorMessage: '请求失败', rows: { length: 20 } })
  await page.list.loadNextPage()
  expect((await asked()).map(({ query }) => query['page.pn'])).toEqual(['1', '2', '2', '2'])
  expect(new Set(numbers(page)).size).toBe(page.list.rows.length)

  // a row isn't deleted if it can't be checked for changes first
  const doomed = page.list.rows.find(row => page.getStateBadges(row)[0]?.value === 'NOAUDIT')!
  const others = numbers(page).filter(no => no !== doomed.no)
  const refuse = () => desk.sendCommand('on', { method: 'GET', path: 'voucher/vouchers', refuse: true, times: 2 })
  await refuse()
  await Promise.all([page.handleDelete(doomed), answerQuestion(true)])
  expect([page.list.rows.length, overlay.toast]).toEqual([others.length + 1, '请求失败'])

  // a failed reload after a deletion neither replaces the success message nor brings the deleted row back
  const remove = $http.delete
  vi.spyOn($http, 'delete').mockImplementationOnce(async (...request) => {
    await refuse()
    return remove(...request)
  })
  await Promise.all([page.handleDelete(doomed), answerQuestion(true)])
  expect(page.list).toMatchObject({ status: 'failed', errorMessage: '请求失败' })
  expect([numbers(page), overlay.toast]).toEqual([others, '删除成功'])

  // a failed new search removes the rows of the previous search
  await desk.sendCommand('on', { path: 'voucher/vouchers', body: '<html>' })
  await page.list.reload()
  expect(page.list).toMatchObject({ status: 'failed', isEmpty: false, total: 0, rows: [] })
  expect(new Set(page.totals.map(({ text }) => text))).toEqual(new Set(['--']))
})

test('a list of records can have its own server path and options, and no dates', async () => {
  const types: Option[] = []
  await desk.sendCommand('on', { path: 'optionsData', refuse: true })
  await desk.sendCommand('on', {
    path: 'optionsData',
    reply: { status: 2000, content: { settleTypes: [{ key: 'CASH', text: '现结' }] } },
  })
  const page = await openList({
    voucherType: undefined,
    defUrl: 'wholesale/customers',
    initialDatePreset: null,
    fields: [createDocumentNumberField('keyword'), createOptionField('结算方式', types, { keyPrefix: 'settleType' })],
    hasStateField: false,
    filters: { orgId: '111' },
    optionUrl: 'wholesale/customers/optionsData',
    optionLists: { settleTypes: types },
  })
  // options that failed to load are requested again when the list is reloaded
  await vi.waitUntil(() => overlay.toast === '请求失败')
  await page.list.reload()
  await vi.waitUntil(() => types.length > 0)
  await Promise.all([page.form.chooseFieldValue(page.form.fields[1]!), answerDialog(SelectCustomer, types[0])])
  page.form.applySearchValues()
  await page.list.reload()
  const queries = (await desk.getRequests('wholesale/customers')).filter(({ path }) => path.endsWith('customers'))
  const always = { 'page.pn': '1', 'page.size': '20', timeType: 'create', orgId: '111' }
  expect(queries.map(({ query }) => query)).toEqual([
    always,
    always,
    { ...always, settleType: 'CASH', settleTypeText: '现结' },
  ])
  expect(await desk.getRequests('optionsData')).toHaveLength(2)

  await desk.sendCommand('on', { method: 'DELETE', path: 'wholesale/customers/', reply: { status: 2000 } })
  await Promise.all([page.handleDelete(page.list.rows[0]!), answerQuestion(true)])
  expect(overlay.toast).toBe('删除成功')
})

test('the reply to an earlier search is ignored', async () => {
  const page = await openList()
  await desk.sendCommand('on', { path: 'voucher/vouchers', delay: 150 })
  const slow = page.list.reload()
  page.form.values.keyword = 'nothing has this number'
  page.form.applySearchValues()
  await page.list.reload()
  await slow
  expect(page.list).toMatchObject({ isEmpty: true, total: 0 })
})

test('deletes after a confirmation, and shows the reason if the server rejects it', async () => {
  const page = await openList()
  const row = page.list.rows.find(row => page.getRowButtons(row).some(button => button.text === '删除'))!
  await Promise.all([page.handleDelete(row), answerQuestion(false)])
  await desk.sendCommand('on', { method: 'DELETE', path: 'vouchers', reply: { status: 5000, message: '单据正在审核' } })
  await Promise.all([page.handleDelete(row), answerQuestion(true)])
  expect(overlay.toast).toBe('单据正在审核')
  expect(numbers(page)).toContain(row.no)
  await Promise.all([page.handleDelete(row), answerQuestion(true)])
  expect(overlay.toast).toBe('删除成功')
  expect(numbers(page)).not.toContain(row.no)
})

test('a deleted document disappears from the list, even if the reply was lost or a colleague deleted it first', async () => {
  const page = await openList()
  const [lost, gone] = page.list.rows.filter(row => page.getRowButtons(row).some(button => button.text === '删除'))
  await desk.sendCommand('on', { method: 'DELETE', path: 'vouchers', drop: true })
  await Promise.all([page.handleDelete(lost!), answerQuestion(true)])
  expect(numbers(page)).not.toContain(lost!.no)
  await $http.delete(`voucher/vouchers/${gone!.id}`, { voucherType: page.kind.voucherType })
  await Promise.all([page.handleDelete(gone!), answerQuestion(true)])
  expect([overlay.toast, numbers(page).includes(gone!.no)]).toEqual(['内容在上次保存后有变动', false])
})

test('does not delete a document that a colleague has changed while the confirmation was open', async () => {
  const page = await openList()
  const row = page.list.rows.find(row => page.getRowButtons(row).some(button => button.text === '删除'))!
  const deleting = page.handleDelete(row)
  const question = await waitForDialog(QuestionDialog)
  const { voucherType } = page.kind
  const { content } = await $http.get<VoucherLoadReply>(`voucher/vouchers/${row.id}/update`, { voucherType })
  const details = content!.details!.map(line => ({ ...line, count: 900 }))
  await $http.postJSON('voucher/vouchers/create', { voucher: flattenEnums(content!.voucher!), details, voucherType })
  question.close(true)
  await deleting
  expect([overlay.toast, numbers(page).includes(row.no)]).toEqual(['内容在上次保存后有变动', true])
  // Now the list shows the colleague's change, so deleting works. That midnight has passed since doesn't count as a change.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 24 * 3600_000 })
  await Promise.all([page.handleDelete(page.list.rows.find(({ id }) => id === row.id)!), answerQuestion(true)])
  expect([overlay.toast, numbers(page).includes(row.no)]).toEqual(['删除成功', false])
})

test('buttons depend on permissions and state, and a row without a number counts as not approved', async () => {
  const addition = { sum: { count: 999 } }
  await desk.sendCommand('on', { path: 'voucher/vouchers', reply: { content: { addition } }, merge: true })
  const page = await openList({ totals: [createCountTotal(), createAmountTotal()], showsServerCount: true })
  expect(page.totals.slice(0, 2).map(({ text }) => text)).toEqual([String(page.list.total), '999.000'])
  const buttons = (state: string) =>
    page.getRowButtons({ id: '1', no: '1', state: { key: state, text: '' } }).map(button => button.text)
  expect(buttons('NOAUDIT')).toEqual(['查看', '编辑', '删除'])
  expect(buttons('REJECT')).toEqual(['查看'])
  expect(page.getStateBadges({ id: '1', no: '', state: { key: 'AUDIT', text: '' } })).toEqual([
    unapprovedState,
    approvedState,
  ])
  expect(page.getStateBadges({ id: '1', no: '1', state: { key: 'REJECT', text: '已驳回' } })).toMatchObject([
    { text: '已驳回' },
  ])

  for (const [permission, button] of [
    ['delete', '删除'],
    ['update', '编辑'],
    ['details', '查看'],
  ]) {
    storage.setJson('permissions', [`otherIn:${permission}`])
    expect(buttons('NOAUDIT')).toEqual([button])
  }
  expect(page.canCreate).toBe(false)
})

test('a user who may edit but not create documents can only continue the drafts of existing ones', async () => {
  const list = await openList()
  const draft = { id: '1', owner: '', path: '/pages/stockManagament/otherIn/add', no: '', at: '', unconfirmed: false }
  const opened = vi.spyOn(list, 'openScreen').mockResolvedValue()
  storage.setJson('permissions', ['otherIn:details', 'otherIn:update'])
  for (const documentId of ['', '7']) list.resumeDraft({ ...draft, documentId })
  expect([opened.mock.calls.map(([, id]) => id), overlay.toast]).toEqual([['7'], '您没有权限编辑其他入库单列表'])

  // after the first save of a document, its creator still needs the permission to create documents
  storage.setJson('permissions', ['otherIn:details'])
  list.resumeDraft({ ...draft, documentId: '7', made: true })
  expect(opened).toHaveBeenCalledOnce()
  storage.setJson('permissions', ['otherIn:details', 'otherIn:update'])

  // if the list's editor is also one of the `draftEditors`, either permission is enough
  const other = await openList({ draftEditors: { add: 'otherIn:audit' } })
  const openedThere = vi.spyOn(other, 'openScreen').mockResolvedValue()
  other.resumeDraft({ ...draft, documentId: '7' })
  other.resumeDraft({ ...draft, documentId: '' })
  storage.setJson('permissions', ['otherIn:audit'])
  other.resumeDraft({ ...draft, documentId: '' })
  expect(openedThere.mock.calls.map(([, id]) => id)).toEqual(['7', ''])
})

test('a list can define its own create permission, totals, and other editors whose drafts it offers', async () => {
  const folder = '/pages/stockManagament/otherIn'
  const draft = { documentId: '', no: '', unconfirmed: false, owner: getCurrentUserKey() }
  for (const [at, path] of ['add', 'PMZ/add', 'other/add'].entries())
    await saveDraft({ ...draft, id: path, path: `${folder}/${path}`, at: String(at) })
  storage.setJson('permissions', ['otherIn:create'])
  const gifts = { ...createCountTotal(), getRowValue: (row: DocumentRow) => Number(row.count) + Number(row.giftCount) }
  const page = await openList({ createPermission: 'add', draftEditors: { 'PMZ/add': '' }, totals: [gifts] })
  expect([page.canCreate, page.drafts.map(({ id }) => id)]).toEqual([false, ['PMZ/add', 'add']])
  for (const [isConfirmed, left] of [
    [false, ['PMZ/add', 'add']],
    [true, ['add']],
  ] as const) {
    await Promise.all([page.deleteDraft(page.drafts[0]!), answerQuestion(isConfirmed)])
    expect(page.drafts.map(({ id }) => id)).toEqual(left)
  }
  page.list.rows = [
    { id: '1', no: '1', count: 5, giftCount: 1 },
    { id: '2', no: '2', count: 2, giftCount: 0 },
  ]
  page.list.serverSums = { count: 999 }
  expect(page.totals[1]?.text).toMatch(/^8\.000/)
})

test('an order can be used until the end of its last day', () => {
  const said = (useState: unknown, days?: number) => {
    const validityTime = days === undefined ? undefined : new DateHelper().add(days, 'day').format()
    return createReceiptStateCardRow('danger')
      .getStatusLabels?.({ id: '1', no: '1', useState, validityTime })
      .map(word => word?.text)
  }
  expect([said(0, 1), said(0, 0), said(0, -1), said(1, -1), said(0), said(undefined, 1), said(2, 1)]).toEqual([
    ['未使用'],
    ['未使用'],
    ['已过期'],
    ['已使用'],
    [],
    ['未使用'],
    [],
  ])
})

test.each(['pagesStock/stockInOrder', 'pagesDistribut/requireSupplier'])(
  '%s: the picker for orders shows which ones have been used',
  async folder => {
    const page = await openEditor(folder)
    await page.init()
    void page.selectDkRow(page.headerRows.find(({ label }) => label === '订货单')!)
    const { rows } = (await answerDialog(SelectDocuments)) as { rows: DocumentCardRow[] }
    const used: DocumentRow = { id: '1', no: '1', useState: 1 }
    expect(rows.flatMap(({ getStatusLabels }) => getStatusLabels?.(used) ?? [])).toMatchObject([{ text: '已使用' }])
  },
)

const lists = import.meta.glob<{ default: ListDefinition }>('../../pages/**/index.ts')
const allKinds = () => Promise.all(Object.values(lists).map(async list => getListKind((await list()).default)))

test('lists show the progress of acceptance and delivery only for approved documents', async () => {
  const kinds = await allKinds()
  const told = (state: string) => {
    const NO = { key: 'NO', text: '未验收' }
    const row: DocumentRow = { id: '1', no: '1', state: { key: state, text: '' }, confirmState: NO, deliveryState: NO }
    const tells = ({ label, isShown }: DocumentCardRow) => /^(验收|配送)状态$/.test(label) && (isShown?.(row) ?? true)
    return kinds.filter(({ rows }) => rows.some(tells)).map(({ title }) => title)
  }
  expect(told('AUDIT').length).toBeGreaterThan(6)
  for (const state of ['NOAUDIT', 'REVIEW', 'REJECT', 'ZUOFEI']) expect(told(state), state).toEqual([])
})

test('in every list, choosing another organisation empties the warehouse fields that depend on it', async () => {
  const stale = (await allKinds()).flatMap(({ title, fields = [] }) => {
    const organisations = fields.filter(({ idKey = '' }) => /^(org|centre|merchant|outMerchant)Id$/.test(idKey))
    const warehouses = fields.filter(({ idKey = '' }) => organisations.length > 0 && /arehouseId$/.test(idKey))
    const form = new SearchForm(fields, {
      initialValues: Object.fromEntries(warehouses.map(({ idKey = '' }) => [idKey, '1'])),
    })
    for (const field of organisations) form.setFieldValue(field, '', 'another')
    return warehouses.filter(({ idKey = '' }) => form.values[idKey]).map(({ idKey: id }) => `${title} ${id}`)
  })
  expect(stale).toEqual([])
})

test('the stand-in server knows the document types of all lists', async () => {
  const types = new Set(Object.values(parts).flatMap(part => Object.keys(('types' in part && part.types) || {})))
  const asked = (await allKinds()).flatMap(({ voucherType }) => voucherType ?? [])
  expect(asked.filter(type => !types.has(type))).toEqual([])
})
