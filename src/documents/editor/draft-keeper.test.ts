import { describe, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { $http } from '@/common/http'
import { APPROVE, EDITING, type GoodsLine, NEW_LINE, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import { type Draft, getEditorDrafts, reloadDrafts } from '@/forms/drafts'
import { dialogs } from '@/platform/dialogs'
import { keptTexts, STORE_ID_KEY } from '@/platform/kept-texts'
import { screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { answerDialog, answerQuestion, openEditor, useStandInServer, waitForDialog } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { DraftKeeper } from './draft-keeper'

const desk = useStandInServer()
const { stored, write, written } = useMemoryTexts()

const path = '/pages/stockManagament/otherIn/add'
const CHANGED = '单据在上次保存后有变动，是否以未保存的内容继续?'
const header = { merchantId: '111', warehouseId: '1111', orderTime: '2026-12-01', purchaseId: '1' }
const biscuit: GoodsLine = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', count: '3', price: '2.5' }
const soap: GoodsLine = { goodsId: '1002', goodsItemId: '1042', no: 'G2', name: '肥皂', count: '1', price: '4' }

async function open(
  query: Record<string, string> = {},
  family = 'stockManagament/otherIn',
): Promise<DocumentEditMixin> {
  const page = await openEditor(family, query)
  new DraftKeeper(page, screens.at(-1)!)
  await page.init()
  return page
}
/** Opens the document as a colleague on another device, where no drafts are stored. */
async function openAsColleague(id: string, family = 'stockManagament/otherIn'): Promise<DocumentEditMixin> {
  const page = await openEditor(family, { id })
  await page.init()
  return page
}
const drafts = (count: number) =>
  vi.waitFor(() => {
    expect(getEditorDrafts(path)).toHaveLength(count)
    return getEditorDrafts(path)[0] as Draft
  })
const resume = ({ id, documentId }: Draft) => open({ id: documentId, draft: id })
function endSession(): void {
  for (const { onLeave } of screens.splice(0)) for (const tell of onLeave) tell()
}

test('a draft can be restored after the session has ended, and is deleted once the document is saved', async () => {
  const page = await open()
  const settings = { supPriceSetting: 'STOCK_COST', costList: [{ name: '运费', amount: 5 }] }
  await page.apply({ header, lines: [biscuit, soap], settings })
  await drafts(1)
  written.mockClear()
  page.editGood(0, { ...biscuit, count: '4' })
  await vi.waitFor(() => expect(written).toHaveBeenCalled())
  // the line, the header and the entry in the list are written together, so that all or none are stored
  expect(written.mock.calls.map(([put]) => put.length)).toEqual([3])
  endSession()

  const draft = await drafts(1)
  expect(draft).toMatchObject({ documentId: '', lines: 2, unconfirmed: false })
  const again = await resume(draft)
  await vi.waitFor(() => expect(again.tableData.map(line => line.count)).toEqual(['4', '1']))
  expect(overlay.toast).toBe('已恢复未保存的内容')
  expect([again.form.warehouseId, again.state]).toEqual(['1111', EDITING])
  expect(again.settingForm).toMatchObject(settings)
  // a new line replaces none of the stored ones
  again.editGood(NEW_LINE, { ...soap, no: 'G3' })
  await vi.waitFor(() => expect(keptLines()).toEqual(['G2,G1,G3']))

  const info = storage.get('info')
  storage.setJson('info', { merchantId: '111', id: 'another' })
  expect(getEditorDrafts(path)).toEqual([])
  storage.set('info', info)
  await again.saveOrder(SAVE)
  await vi.waitFor(() => expect(stored.size).toBe(0))
})

test('once for each document, the browser is asked not to delete drafts when the disk is full', async () => {
  const persist = vi.fn().mockRejectedValue(new Error('no'))
  vi.stubGlobal('navigator', { storage: { persist } })
  const page = await open()
  expect(persist).not.toHaveBeenCalled()
  await page.apply({ header, lines: [biscuit] })
  await drafts(1)
  written.mockClear()
  page.editGood(NEW_LINE, soap)
  await vi.waitFor(() => expect(written).toHaveBeenCalled())
  expect(persist).toHaveBeenCalledOnce()
})

test('drafts of new documents are listed under their title, or else the name of the supplier, customer or store', async () => {
  const page = await open()
  for (const [field, name] of [
    ['merchantName', '人民路店'],
    ['customerName', '小卖部'],
    ['supplierName', '金穗'],
    ['title', '国庆活动'],
  ]) {
    await page.apply({ header: { [field!]: name } })
    await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ no: `新单据 ${name}` }]))
  }
})

test('users don’t see the drafts of a colleague, even if the server gives both the same user id', async () => {
  storage.setJson('info', { merchantId: '111', id: 0, employeeId: '1' })
  await (await open()).apply({ header, lines: [biscuit] })
  await drafts(1)
  storage.setJson('info', { merchantId: '111', id: 0, employeeId: '2' })
  expect(getEditorDrafts(path)).toEqual([])
})

test('a field that a choice has cleared stays empty in the restored draft, although the saved document has a value', async () => {
  const voucher = { ...header, locationManage: 2 }
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher, details: [biscuit] })
  const page = await open({ id })
  await page.apply({ header: { warehouseId: '1112', locationManage: undefined } })
  const draft = await drafts(1)
  endSession()
  const again = await resume(draft)
  await vi.waitFor(() => expect(again.form.warehouseId).toBe('1112'))
  expect(again.form.locationManage ?? undefined).toBeUndefined()
})

test('the values of masked header rows are never stored on the phone', async () => {
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_OTHER_IN',
    voucher: { ...header, subName: 'secret' },
  })
  const page = await openEditor('stockManagament/otherIn', { id })
  Object.assign(page, { headerRows: [{ label: '密码', field: 'subName', type: 'secret' }] })
  new DraftKeeper(page, screens.at(-1)!)
  await page.init()
  await page.apply({ header: { remark: '盒' }, lines: [biscuit] })
  await drafts(1)
  expect([page.form.subName, [...stored.values()].join()]).toEqual([
    'secret',
    expect.stringMatching(/^(?!.*secret).*盒/),
  ])
})

test('a server task that is still running doesn’t overwrite the lines of a draft', async () => {
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher: header, details: [biscuit] })
  const page = await open({ id })
  page.editGood(NEW_LINE, soap)
  const draft = await drafts(1)
  endSession()

  await desk.sendCommand('on', { path: '/update', reply: { content: { asyncTaskId: 'T' } }, merge: true })
  await desk.sendCommand('on', { path: 'fetchTaskProcess', reply: { status: 2000, content: { code: -1 } } })
  const again = await resume(draft)
  await vi.waitFor(() =>
    expect([again.serverTask, again.tableData.length, again.state]).toEqual([undefined, 2, EDITING]),
  )
})

test('after a first save without a response, the draft stays and shows the time of that save; a discarded draft is deleted', async () => {
  const page = await open()
  await page.apply({ header, lines: [biscuit] })
  await drafts(1)
  // the draft shows the time of the save, not that of the first line or of later changes
  vi.setSystemTime('2099-01-02 12:00')
  await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', drop: true })
  await page.saveOrder(SAVE)
  await page.toList()
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ unconfirmed: true }]))
  const draft = await drafts(1)
  vi.setSystemTime('2099-01-03 12:00')
  const again = await resume(draft)
  await vi.waitFor(() => expect(again.tableData).toHaveLength(1))
  await Promise.all([again.saveOrder(SAVE), answerQuestion(false)])
  expect(again.selectId).toBe('')
  again.editGood(NEW_LINE, soap)
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ lines: 2, at: '2099-01-02 12:00' }]))
  await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', drop: true })
  await Promise.all([again.saveOrder(SAVE), answerQuestion(true)])
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ lines: 2, at: '2099-01-03 12:00' }]))

  const other = await open()
  await other.apply({ header, lines: [soap] })
  await drafts(2)
  await Promise.all([other.toList(), answerQuestion(true)])
  // no waiting here: the list on the screen reads the drafts as soon as the editor has closed
  expect(getEditorDrafts(path)).toHaveLength(1)
})

test('if a new order has expired by the time its draft is restored, it gets the default expiry date', async () => {
  const family = 'wholeaseManagement/orderForm'
  const page = await open({}, family)
  const { validTime } = page.form
  await page.apply({ header: { merchantId: '111', validTime: '2026-01-31' }, lines: [biscuit] })
  const kept = () => getEditorDrafts(`/pages/${family}/add`)[0] ?? Promise.reject(new Error('nothing is kept'))
  const { id: draft } = await vi.waitFor(kept)
  endSession()
  const again = await open({ draft }, family)
  await vi.waitFor(() => expect(again.tableData).toHaveLength(1))
  expect([again.form.merchantId, again.form.validTime]).toEqual(['111', validTime])
})

test('a draft is opened again at the address that its editor declares', async () => {
  const page = await openEditor('stockManagament/otherIn')
  const keptAt = `${path}?confirm=true`
  Object.assign(page, { draftAddress: keptAt })
  new DraftKeeper(page, screens.at(-1)!)
  await page.init()
  await page.apply({ header, lines: [biscuit] })
  expect((await drafts(1)).path).toBe(keptAt)
})

test('a draft stays if the user leaves while a server task is saving the document, because the task may fail', async () => {
  const page = await open()
  await page.apply({ header, lines: [biscuit] })
  await drafts(1)
  Object.assign(page, { serverTask: {} })
  await page.toList()
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(getEditorDrafts(path)).toHaveLength(1)
})

test('if the app is closed while a server task creates a document, the next save asks first, because it could create a duplicate', async () => {
  const page = await open()
  await page.apply({ header, lines: [biscuit] })
  await drafts(1)
  await desk.sendCommand('task', { on: 'save', polls: 100 })
  void page.saveOrder(SAVE)
  await vi.waitFor(() => expect(page.serverTask).toBeDefined())
  // phones close apps without warning, so the draft must say this while the task is still running
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ unconfirmed: true }]))
  endSession()
  const again = await resume(await drafts(1))
  await vi.waitFor(() => expect(again.tableData).toHaveLength(1))
  await Promise.all([again.saveOrder(SAVE), answerQuestion(false)])
  const saves = (await desk.getRequests('vouchers/create')).filter(({ method }) => method === 'POST')
  expect(saves).toHaveLength(1)
})

test('if the user comes back while a server task is still saving the document, the draft is restored after the task', async () => {
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher: header, details: [biscuit] })
  const page = await open({ id })
  page.editGood(NEW_LINE, soap)
  await drafts(1)
  await desk.sendCommand('task', { on: 'save' })
  void page.saveOrder(SAVE)
  await vi.waitFor(() => expect(page.serverTask).toBeDefined())
  endSession()
  const again = await open({ id })
  expect(again.readonly).toBe(true)
  // the task has saved the document, so it differs from the version on which the draft is based
  expect(await answerQuestion(true)).toBe(CHANGED)
  await vi.waitFor(() =>
    expect([again.readonly, again.hasUnsavedChanges, again.tableData.length]).toEqual([false, true, 2]),
  )
})

/** Changes the first line of a document as a colleague, and saves the document. */
async function changeAsColleague(
  id: string,
  family?: string,
  change: Partial<GoodsLine> = { count: '7' },
): Promise<void> {
  const other = await openAsColleague(id, family)
  other.editGood(0, { ...other.tableData[0], ...change })
  const saved = other.saveOrder(SAVE)
  if (family) await answerQuestion(true)
  await saved
}

test('a draft contains the new master data of changed products; only later changes by colleagues lead to a question', async () => {
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher: header, details: [biscuit] })
  const page = await open({ id })
  page.editGood(0, { ...biscuit, count: '9' })
  const exceptionDetails = { dels: [{ goodsId: '1001', name: '饼干' }] }
  await desk.sendCommand('on', {
    method: 'POST',
    path: 'vouchers/create',
    reply: { content: { exceptionDetails } },
    merge: true,
  })
  const [, { apply }] = await Promise.all([page.saveOrder(SAVE), answerDialog(DkCkOdGoods)])
  ;(apply as (rows: object[]) => void)([{ id: '1001', name: '苏打饼干' }])
  const draft = await drafts(1)
  await vi.waitFor(() => {
    expect(page.serverCopy.checksums).not.toBe('')
    expect([...stored.values()].join()).toContain('苏打饼干')
  })
  endSession()
  const again = await resume(draft)
  await vi.waitFor(() => expect(again.tableData).toMatchObject([{ name: '苏打饼干', count: '9' }]))
  endSession()
  await changeAsColleague(id)
  await resume(draft)
  expect(await answerQuestion(false)).toBe(CHANGED)
})

test('if a colleague has saved an acceptance since, its draft is only restored after a question', async () => {
  const family = 'pagesDistribut/requireAccept'
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_DELIVERY',
    voucher: { ...header, centreId: '101', state: 'AUDIT', confirmState: 'NO' },
    details: [{ ...biscuit, amount: 7.5 }],
  })
  const page = await open({ id }, family)
  // after a colleague's change, the document is reloaded and can still be accepted
  const reply = { content: { voucher: { purchaseName: '王强' } } }
  await desk.sendCommand('on', { path: '/update', reply, merge: true, times: 2 })
  expect((await Promise.all([answerQuestion(true), page.saveOrder(SAVE)]))[0]).toBe('单据在上次保存后有变动')
  expect(page.state).toBe(EDITING)
  await page.init()
  page.editGood(0, { ...page.tableData[0], confirmCount: '3' })
  // the saved version is read in the background; if that fails, it looks like a colleague's change
  const saved = page.saveOrder(SAVE)
  const question = await waitForDialog(QuestionDialog)
  await desk.sendCommand('on', { path: '/update', refuse: true })
  question.close(true)
  await saved
  await vi.waitFor(() => expect(page.serverCopy.checksums).not.toBe(''))
  page.editGood(0, { ...page.tableData[0], confirmCount: '2' })
  const [told] = await Promise.all([
    answerQuestion(true).then(async text => [text, await answerQuestion(true)][0]),
    page.saveOrder(SAVE),
  ])
  expect(told).toBe(CHANGED)
  await vi.waitFor(() => expect(page.serverCopy.checksums).not.toBe(''))
  page.editGood(0, { ...page.tableData[0], confirmCount: '1' })
  await vi.waitFor(() => expect([...stored.values()].join()).toContain('"confirmCount":"1"'))
  const kept = getEditorDrafts(`/pages/${family}/add`)[0]!
  endSession()
  const again = await open({ id, draft: kept.id }, family)
  await vi.waitFor(() => expect(again.tableData).toMatchObject([{ confirmCount: '1' }]))
  endSession()
  await changeAsColleague(id, family, { confirmCount: '3' })
  overlay.toast = ''
  await open({ id, draft: kept.id }, family)
  expect([await answerQuestion(false), overlay.toast]).toEqual([CHANGED, ''])
  // the message names the state of the acceptance, because that of the delivery doesn't change
  const finished = { content: { voucher: { confirmState: { key: 'FINISH' } } } }
  await desk.sendCommand('on', { path: '/update', reply: finished, merge: true })
  await open({ id, draft: kept.id }, family)
  expect(await answerQuestion(true)).toBe('单据已验收，未保存的内容仅供查看')
})

test('if a colleague has changed the discount, the draft is only restored after a question; read-only, it shows the header', async () => {
  const family = 'marketing/marketingList/PZJZK'
  const wholeStore = { id: '9003' }
  const discount = async (page: DocumentEditMixin, rate: string) => {
    await page.apply({ header: { rules: { ...page.form.rules, discount: rate } } })
    return page
  }
  await discount(await open(wholeStore, family), '80')
  const draft = await vi.waitFor(
    () => getEditorDrafts(`/pages/${family}/add`)[0] ?? Promise.reject(new Error('not kept')),
  )
  const again = () => open({ ...wholeStore, draft: draft.id }, family)
  endSession()
  await (await discount(await openAsColleague('9003', family), '70')).saveOrder(SAVE)
  const { form } = await again()
  expect([await answerQuestion(false), form.rules?.discount]).toEqual([CHANGED, '70'])

  const reply = { content: { formData: { state: { key: 'TERMINATED' } } } }
  await desk.sendCommand('on', { path: '9003/update', reply, merge: true })
  const ended = await again()
  expect(await answerQuestion(true)).toContain('仅供查看')
  expect([ended.hasEntry, ended.form.rules?.discount]).toEqual([true, '80'])
})

describe('two people with the same document open', () => {
  const saves = async () => (await desk.getRequests('vouchers/create')).filter(({ method }) => method === 'POST').length
  const openTwice = async () => {
    const { id } = await desk.sendCommand('document', {
      voucherType: 'SL_OTHER_IN',
      voucher: header,
      details: [biscuit],
    })
    return [await open({ id }), await open({ id })] as const
  }

  test('the user is asked once before a save, and only if the other user has saved changes', async () => {
    const [page, other] = await openTwice()
    page.editGood(NEW_LINE, soap)
    await page.saveOrder(SAVE)
    page.editGood(0, { ...page.tableData[0], count: '5' })
    await page.saveOrder(SAVE)
    expect([await saves(), dialogs.length]).toEqual([2, 0])

    other.editGood(0, { ...biscuit, count: '9' })
    expect(await Promise.all([answerQuestion(false), other.saveOrder(SAVE)])).toEqual([CHANGED, undefined])
    expect([await saves(), other.tableData[0]?.count]).toEqual([2, '9'])
    const busy = { status: 5000, message: '系统繁忙' }
    await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', reply: busy })
    await Promise.all([answerQuestion(true), other.saveOrder(SAVE)])
    await other.saveOrder(SAVE)
    other.editGood(0, { ...other.tableData[0], count: '8' })
    await other.saveOrder(SAVE)
    expect([await saves(), other.state]).toEqual([5, SAVED])
  })

  test('before an approval, the user sees the changes of the other user, and then approves the current version', async () => {
    const [page, other] = await openTwice()
    await page.init('saved')
    const changes = async (count: string) => {
      other.editGood(0, { ...other.tableData[0], count })
      await other.saveOrder(SAVE)
    }
    const shownFirst = async (count: string) => {
      // the second of two quick taps is ignored
      const [told] = await Promise.all([answerQuestion(true), page.saveOrder(APPROVE), page.saveOrder(APPROVE)])
      expect([told, page.tableData[0]?.count, page.state]).toEqual(['单据在上次保存后有变动', count, SAVED])
    }
    await changes('4')
    await shownFirst('4')

    // the same if the document changes while the question is open, even if the phone's clock is set back
    const asked = page.saveOrder(APPROVE)
    const unsure = await waitForDialog(QuestionDialog)
    await changes('7')
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 60_000)
    unsure.close(true)
    expect(await Promise.all([answerQuestion(true), asked])).toEqual(['单据在上次保存后有变动', undefined])
    clock.mockRestore()
    expect([page.tableData[0]?.count, page.state]).toEqual(['7', SAVED])

    // the same if a server task rejects the approval; the user also sees the reason
    await desk.sendCommand('task', { on: 'audit', polls: 0, code: -1, msg: '库存不足' })
    const refused = page.saveOrder(APPROVE)
    const question = await waitForDialog(QuestionDialog)
    await changes('5')
    question.close(true)
    await Promise.all([answerQuestion(true), refused])
    expect([overlay.toast, page.tableData[0]?.count, page.state]).toEqual(['库存不足', '5', SAVED])

    // the same if the response to the approval was lost
    const lost = page.saveOrder(APPROVE)
    const again = await waitForDialog(QuestionDialog)
    await changes('6')
    await desk.sendCommand('on', { path: '/audit', refuse: true })
    again.close(true)
    await lost
    await shownFirst('6')
    await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
    expect(page.stateLabel.text).toBe('已审核')
  })

  test('if the other user has approved the document first, the user sees the approved version', async () => {
    const [page, other] = await openTwice()
    await page.saveOrder(SAVE)
    const approved = page.saveOrder(APPROVE)
    const question = await waitForDialog(QuestionDialog)
    await $http.post(`voucher/vouchers/${other.selectId}/audit`, { voucherType: 'SL_OTHER_IN' })
    question.close(true)
    await Promise.all([answerQuestion(true), approved])
    expect([overlay.toast, page.stateLabel.text, page.state]).toEqual(['单据已审核，不能审核', '已审核', READ_ONLY])
  })

  test.each([
    ['单据已审核', 'approves', 'before'],
    ['单据已审核', 'approves', 'during'],
    ['单据无法打开', 'deletes', 'before'],
    ['单据已作废', 'voids', 'before'],
  ])('%s: unsaved changes stay readable if the other user %s the document %s the save', async (fate, does, when) => {
    const [page, other] = await openTwice()
    page.editGood(NEW_LINE, soap)
    await drafts(1)
    const voided = { content: { voucher: { state: { key: 'ZUOFEI' } } } }
    const ends: Record<string, () => Promise<unknown>> = {
      approves: () => Promise.all([other.saveOrder(APPROVE), answerQuestion(true)]),
      deletes: () => $http.delete(`voucher/vouchers/${other.selectId}`, { voucherType: 'SL_OTHER_IN' }),
      voids: () => desk.sendCommand('on', { path: '/update', reply: voided, merge: true }),
    }
    if (when === 'before') await ends[does]!()
    else await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', delay: 300 })
    const saved = page.saveOrder(SAVE)
    if (when === 'during') {
      // by now, the editor has checked the document for changes
      await vi.waitFor(async () => expect(await saves()).toBe(1))
      await ends[does]!()
    }
    expect(await answerQuestion(true)).toBe(`${fate}，未保存的内容仅供查看`)
    await saved
    expect([page.state, page.tableData.length, page.shownButtons.map(({ text }) => text)]).toEqual([
      READ_ONLY,
      2,
      ['返回'],
    ])
    await page.toList()
    endSession()
    expect((await drafts(1)).lines).toBe(2)
  })

  test('a document can’t be saved while a server task is approving it', async () => {
    const [page, other] = await openTwice()
    page.editGood(NEW_LINE, soap)
    await desk.sendCommand('task', { on: 'audit', polls: 1 })
    await $http.post(`voucher/vouchers/${other.selectId}/audit`, { voucherType: 'SL_OTHER_IN' })
    expect((await Promise.all([answerQuestion(true), page.saveOrder(SAVE)]))[0]).toBe(
      '单据已审核，未保存的内容仅供查看',
    )
    expect([await saves(), page.tableData.length]).toEqual([0, 2])
  })

  test('nothing is saved if the check for changes gets no response', async () => {
    const [page] = await openTwice()
    page.editGood(NEW_LINE, soap)
    await desk.sendCommand('on', { path: '/update', refuse: true })
    await page.saveOrder(SAVE)
    expect([await saves(), page.hasUnsavedChanges, page.readonly, overlay.toast]).toEqual([0, true, false, '请求失败'])
    await page.saveOrder(SAVE)
    expect(await saves()).toBe(1)
  })
})

test('if a colleague has changed the document, the user decides about the draft; after an approval, the draft is read-only', async () => {
  const add = (voucher = {}) =>
    desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher: { ...header, ...voucher }, details: [biscuit] })
  const { id } = await add()
  const page = await open({ id })
  page.editGood(NEW_LINE, soap)
  const draft = await drafts(1)
  endSession()

  const other = await openAsColleague(id)
  other.editGood(0, { ...biscuit, count: '9' })
  await other.saveOrder(SAVE)
  const refused = await resume(draft)
  expect(await answerQuestion(false)).toBe(CHANGED)
  expect(refused.tableData.map(line => line.count)).toEqual(['9'])
  // later saves are newer than the declined draft, so it is only restored from its entry in the list
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ id: draft.id, declined: true }]))
  expect((await open({ id })).hasDraftToRestore).toBe(false)
  const taken = await resume(draft)
  await answerQuestion(true)
  await vi.waitFor(() => expect(taken.tableData).toHaveLength(2))

  // the draft is also read-only during a multi-step approval; an approve button would approve the server's version
  const reply = { content: { isMultiAudit: true, isNextAudit: true, voucher: { state: { key: 'REVIEW' } } } }
  await desk.sendCommand('on', { path: '/update', reply, merge: true })
  const inReview = await resume(draft)
  expect(await answerQuestion(true)).toBe('单据审核中，未保存的内容仅供查看')
  const offered = ({ shownButtons }: DocumentEditMixin) => shownButtons.map(({ text }) => text)
  expect([inReview.tableData.length, offered(inReview)]).toEqual([2, ['返回']])

  await Promise.all([other.saveOrder(APPROVE), answerQuestion(true)])
  const closed = await resume(draft)
  expect(await answerQuestion(true)).toBe('单据已审核，未保存的内容仅供查看')
  expect([closed.state, closed.tableData.length, (await drafts(1)).id]).toEqual([READ_ONLY, 2, draft.id])
  // the label shows that these lines are not the approved ones
  expect([closed.stateLabel.text, closed.shownStateLabel.text]).toEqual(['已审核', '未保存'])
})

test.each([
  ['view', { show: '1' }],
  ['edit', {}],
])(
  'a rejected document that is opened to %s shows the saved version; the draft is restored after the recall',
  async (_, way) => {
    const { id } = await desk.sendCommand('document', {
      voucherType: 'SL_OTHER_IN',
      voucher: header,
      details: [biscuit],
    })
    const page = await open({ id })
    page.editGood(NEW_LINE, soap)
    const draft = await drafts(1)
    endSession()

    const reply = { content: { voucher: { state: { key: 'REJECT' } } } }
    await desk.sendCommand('on', { path: '/update', reply, merge: true })
    const rejected = await open({ id, ...way })
    await nextTick()
    expect([rejected.tableData.length, rejected.shownButtons.map(({ text }) => text)]).toEqual([
      1,
      ['返回', '召回单据'],
    ])
    await desk.sendCommand('on', { path: '/callback', reply: { status: 2000 } })
    await Promise.all([rejected.callbackOrder(), answerQuestion(true)])
    await vi.waitFor(() => expect(rejected.tableData).toHaveLength(2))
    rejected.editGood(NEW_LINE, biscuit)
    await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ id: draft.id, lines: 3 }]))
  },
)

test('if a document doesn’t load at first, its draft is restored after a successful retry', async () => {
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher: header, details: [biscuit] })
  const page = await open({ id })
  page.editGood(NEW_LINE, soap)
  await drafts(1)
  endSession()
  await desk.sendCommand('on', { path: '/update', reply: { status: 5000, message: '系统繁忙' } })
  const again = await open({ id })
  await nextTick()
  expect([again.loading, overlay.toast]).toEqual(['failed', '系统繁忙'])
  await again.init()
  await vi.waitFor(() => expect([again.tableData.length, again.readonly]).toEqual([2, false]))
  endSession()

  // without a connection, the draft isn't shown as that of a document that no longer exists
  await desk.sendCommand('on', { path: '/update', refuse: true })
  const offline = await resume(await drafts(1))
  await nextTick()
  expect([offline.loading, dialogs]).toEqual(['failed', []])
  await offline.init()
  await vi.waitFor(() => expect([offline.tableData.length, offline.readonly]).toEqual([2, false]))
})

test('no receipt can be printed for a draft whose changes are not part of the approved sale', async () => {
  const family = 'wholeaseManagement/salesOrder'
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_WHOLESALE_SALE',
    voucher: header,
    details: [biscuit],
  })
  const page = await open({ id }, family)
  expect(page.shownButtons.map(({ text }) => text)).toContain('打印')
  page.editGood(0, { ...page.tableData[0], count: '9' })
  const draft = await vi.waitFor(
    () => getEditorDrafts(`/pages/${family}/add`)[0] ?? Promise.reject(new Error('not kept')),
  )
  endSession()
  const reply = { content: { voucher: { state: { key: 'AUDIT' } } } }
  await desk.sendCommand('on', { path: '/update', reply, merge: true })
  const approved = await open({ id, draft: draft.id }, family)
  expect(await answerQuestion(true)).toContain('仅供查看')
  expect(approved.shownButtons.map(({ text }) => text)).toEqual(['返回'])
})

test('an app update that compares more fields, or compares them in another order, doesn’t look like a change by a colleague', async () => {
  const voucher = { ...header, subReason: '样品归还' }
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher, details: [biscuit] })
  const page = await open({ id })
  page.editGood(0, { ...biscuit, count: '4' })
  await drafts(1)
  endSession()
  const updated = async () => {
    const again = await openEditor('stockManagament/otherIn', { id })
    const [first, ...rows] = again.headerRows
    const headerRows = [...rows, { label: '摘要', field: 'subReason' }, first]
    Object.assign(again, { headerRows, editableLineFields: ['unit', ...again.editableLineFields] })
    new DraftKeeper(again, screens.at(-1)!)
    await again.init()
    return again
  }
  const again = await updated()
  await vi.waitFor(() => expect(again.tableData).toMatchObject([{ count: '4' }]))
  endSession()
  await changeAsColleague(id)
  await updated()
  expect(await answerQuestion(false)).toBe(CHANGED)
})

test('the user is asked before a draft overwrites a price that a colleague has changed', async () => {
  const family = 'goodsManagement/priceAdjustment/vipPriceAdjust'
  const page = await open({}, family)
  const lines = [biscuit, soap].map(goods => ({ ...goods, vipPrice: 10 }))
  await page.apply({ header: { hasAll: true }, lines })
  await page.saveOrder(SAVE)
  const { selectId: id } = page
  page.editGood(0, { ...page.tableData[0], vipPrice: 11 })
  const kept = () => getEditorDrafts(`/pages/${family}/add`)[0]
  await vi.waitFor(() => expect(kept()?.documentId).toBe(id))
  const draft = kept()!.id
  endSession()

  const other = await openAsColleague(id, family)
  other.editGood(1, { ...other.tableData[1], vipPrice: 7 })
  await other.saveOrder(SAVE)
  await open({ id, draft }, family)
  expect(await answerQuestion(false)).toBe(CHANGED)
})

test('drafts of another window or an earlier visit are found until they are saved', async () => {
  const page = await open()
  await page.apply({ header, lines: [biscuit] })
  await drafts(1)
  endSession()
  const left = [...stored]
  stored.clear()
  await reloadDrafts()
  expect(getEditorDrafts(path)).toEqual([])

  // earlier releases of the app kept the list of drafts in local storage
  const listed = left.filter(([key]) => key.startsWith('drafts/')).map(([, text]) => JSON.parse(text))
  for (const [key, text] of left) if (!key.startsWith('drafts/')) stored.set(key, text)
  storage.setJson('drafts', listed)
  written.mockRejectedValueOnce(new Error('The database does not open'))
  await reloadDrafts()
  expect(getEditorDrafts(path)).toEqual([])
  await reloadDrafts()
  const again = await resume(await drafts(1))
  await vi.waitFor(() => expect(again.tableData).toHaveLength(1))
  await again.saveOrder(SAVE)
  await drafts(0)
  await vi.waitFor(() => expect(stored.size).toBe(0))
  // an entry removed from local storage can reappear when the app starts again
  storage.setJson('drafts', listed)
  await reloadDrafts()
  expect([getEditorDrafts(path), storage.get('drafts')]).toEqual([[], ''])
})

test('if a phone interrupts a write by going to sleep, the draft is written again without another change', async () => {
  written.mockRejectedValueOnce(new Error('Connection lost'))
  await (await open()).apply({ header, lines: [biscuit] })
  expect(await drafts(1)).toMatchObject({ lines: 1 })
})

/** Returns the product numbers of the stored lines as one string for each draft, such as "G1,G2". */
const keptLines = () => {
  const lines = ({ id }: Draft) => [...stored].filter(([key]) => /^\/\d/.test(key.replace(id, '')))
  return getEditorDrafts(path).map(draft =>
    lines(draft)
      .map(([, text]) => JSON.parse(text).no)
      .join(),
  )
}

test.each([
  ['changes', 'stored', ['G1,G2']],
  ['saves', 'stored', []],
  ['changes', 'not stored yet', ['G1,G3', 'G1,G2']],
  ['saves', 'not stored yet', ['G1,G3']],
])(
  'another window %s the draft of a sleeping window whose last line is %s: nothing is undone when the sleeping window wakes up',
  async (does, last, left) => {
    const page = await open()
    await page.apply({ header, lines: [biscuit] })
    const draft = await drafts(1)
    const [sleeping] = screens.splice(0)
    const other = await resume(draft)
    await vi.waitFor(() => expect(other.tableData).toHaveLength(1))
    other.editGood(NEW_LINE, soap)
    await vi.waitFor(() => expect(keptLines()).toEqual(['G1,G2']))
    if (does === 'saves') await other.saveOrder(SAVE)
    await drafts(does === 'saves' ? 0 : 1)
    if (last !== 'stored') page.editGood(NEW_LINE, { ...soap, no: 'G3' })
    // the session has ended by then, and phones close the database connection of a sleeping app
    vi.spyOn(keptTexts, 'read').mockRejectedValueOnce(new Error('closed'))
    for (const tell of sleeping!.onLeave) tell()
    await new Promise(resolve => setTimeout(resolve, 200))
    expect(keptLines()).toEqual(left)
    await reloadDrafts()
    expect(keptLines().sort()).toEqual([...left].sort())
  },
)

test.each(['next line', 'end of the session'])(
  'if the stored drafts were deleted, the %s stores all lines again',
  async when => {
    const page = await open()
    await page.apply({ header, lines: [biscuit, soap] })
    await drafts(1)
    stored.clear()
    stored.set(STORE_ID_KEY, 'anew')
    if (when === 'next line') page.editGood(NEW_LINE, { ...soap, no: 'G3' })
    else endSession()
    await vi.waitFor(async () => {
      await reloadDrafts()
      expect(keptLines()).toEqual([when === 'next line' ? 'G1,G2,G3' : 'G1,G2'])
    })
  },
)

test('the editor works with a full storage, and stores all lines once there is room again', async () => {
  written.mockRejectedValue(new Error('full'))
  const page = await open()
  await page.apply({ header, lines: [biscuit] })
  await vi.waitFor(() => expect(overlay.toast).toContain('无法保留'))
  written.mockImplementation(write)
  page.editGood(NEW_LINE, soap)
  await vi.waitFor(() => expect(keptLines()).toEqual(['G1,G2']))
  const removed = vi.spyOn(keptTexts, 'remove').mockRejectedValue(new Error('full'))
  await page.saveOrder(SAVE)
  expect(page.state).toBe(SAVED)
  // the draft couldn't be deleted after the save, but isn't offered again
  await vi.waitFor(() => expect(removed).toHaveBeenCalled())
  await reloadDrafts()
  expect([getEditorDrafts(path), stored.size > 0]).toEqual([[], true])
  // the same after another change that can't be stored either
  written.mockClear().mockRejectedValue(new Error('full'))
  page.editGood(0, { ...page.tableData[0], count: '9' })
  await vi.waitFor(() => expect(written).toHaveBeenCalled())
  await reloadDrafts()
  expect(getEditorDrafts(path)).toEqual([])
  removed.mockRestore()
  await reloadDrafts()
  expect(stored.size).toBe(0)
})
