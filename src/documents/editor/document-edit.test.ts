import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import {
  APPROVE,
  APPROVED,
  EDITING,
  type GoodsLine,
  NEW_LINE,
  READ_ONLY,
  REJECTED,
  SAVE,
  SAVED,
} from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import ControlGood from '@/documents/goods/ControlGood.vue'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import WarehouseLocation from '@/documents/goods/WarehouseLocation.vue'
import AuditOrder from '@/forms/AuditOrder.vue'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import OtherIn from '@/pages/stockManagament/otherIn/add'
import family from '@/pages/stockManagament/otherIn/index'
import { dialogs } from '@/platform/dialogs'
import { setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { SelectWarehouse } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'

const desk = useStandInServer()

const header = { merchantId: '111', warehouseId: '1111', orderTime: '2026-12-01', purchaseId: '1' }
const biscuit: GoodsLine = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', count: '3', price: '2.5' }
const soap: GoodsLine = { goodsId: '1002', goodsItemId: '1042', no: 'G2', name: '肥皂', count: '1', price: '4' }

async function open(id = ''): Promise<OtherIn> {
  const page = new OtherIn(openScreen('/pages/stockManagament/otherIn/add', id ? { id } : {}), family)
  await page.init()
  return page
}

async function createFilledDocument(lines = [biscuit], more = {}): Promise<OtherIn> {
  const page = await open()
  await page.apply({ header: { ...header, ...more }, lines })
  return page
}

const createSavedDocument = async (lines?: GoodsLine[], more?: object) => {
  const page = await createFilledDocument(lines, more)
  await page.saveOrder(SAVE)
  expect(page.state).toBe(SAVED)
  return page
}

test('a new document can be saved, changed, saved again under the same id, and approved', async () => {
  const page = await open()
  expect(page.displayedDocumentNumber).toMatch(/^\D+0{15}$/)
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请选择入库机构')

  await page.apply({ header, lines: [biscuit] })
  await page.saveOrder(SAVE)
  expect(page.state).toBe(SAVED)
  const { selectId } = page
  expect(page.form).toMatchObject({ id: selectId, state: 'NOAUDIT', warehouseId: '1111' })

  page.editGood(0, { ...biscuit, count: '4' })
  expect(page.state).toBe(EDITING)
  await Promise.all([page.saveOrder(SAVE), page.saveOrder(SAVE)])
  const saves = await desk.getRequests('vouchers/create')
  expect(saves.filter(request => request.method === 'POST').map(request => request.body.voucher.id)).toEqual([
    undefined,
    selectId,
  ])

  const audit = page.saveOrder(APPROVE)
  expect(await answerQuestion(false)).toBe('单据审核后不可编辑，确定审核此单据吗?')
  await audit
  expect(page.state).toBe(SAVED)
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(page.state).toBe(READ_ONLY)
  expect(page.tableData[0]).toMatchObject({ goodsId: '1001', count: '4' })
})

test('a save sends the whole header, the expenses, and the lines without fields that only the app needs', async () => {
  const page = await open()
  const costList = [{ name: '运费', amount: 5 }]
  const voucher = { ...header, remark: '盒', attachs: [{ name: 'a.jpg' }] as never }
  const line = { ...biscuit, amount: '7.50', giftCount: '1', productTime: '2026-11-30', locationId: 'A1', remark: '急' }
  const goodsType = { key: 'WEIGH', text: '称重' }
  await page.apply({
    header: voucher,
    settings: { costList },
    lines: [{ ...line, goodsType, ownPrice: 3, pricedFor: '7' } as GoodsLine],
  })
  await page.saveOrder(SAVE)
  const saves = (await desk.getRequests('vouchers/create')).filter(({ method }) => method === 'POST')
  expect(saves[0]?.body).toEqual({
    voucher: { ...voucher, costDetails: costList, state: 'NOAUDIT', stateText: '未审核' },
    details: [{ ...line, goodsType: 'WEIGH' }],
    voucherType: 'SL_OTHER_IN',
  })
})

test('a new document is not saved twice if the reload after its first save fails', async () => {
  const page = await createFilledDocument()
  await desk.sendCommand('on', { path: '/update', reply: { status: 500, message: '服务器繁忙' } })
  await page.saveOrder(SAVE)
  expect([page.loading, overlay.toast]).toEqual(['failed', '服务器繁忙'])
  expect(page.selectId).not.toBe('')
  await page.saveOrder(SAVE)
  await page.init('saved')
  expect([page.state, page.tableData.length]).toEqual([SAVED, 1])
  expect((await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST')).toHaveLength(1)
})

test.each([
  { drop: true },
  { httpStatus: 504, body: '<html>Gateway Time-out</html>' },
  { httpStatus: 504, body: '{"status":504,"error":"Gateway Time-out"}' },
  { reply: { status: 2000, content: {} } },
])('if the first save gets the response %o, the user is asked before saving again', async answer => {
  const page = await createFilledDocument()
  await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', ...answer })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.state, page.tableData]).toEqual([
    '未收到保存结果，单据可能已生成，请先到列表中确认',
    EDITING,
    [biscuit],
  ])
  await Promise.all([page.saveOrder(SAVE), answerQuestion(false)])
  expect((await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST')).toHaveLength(1)
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect(page.state).toBe(SAVED)
})

test.each([
  [{ status: 2000, message: 'OK', content: {} }, '未收到保存结果'],
  [{ status: 2000, success: false, message: '仓库正在盘点' }, '仓库正在盘点'],
])('if a later save gets the response %o, the entered lines stay', async (reply, told) => {
  const page = await createSavedDocument()
  page.editGood(NEW_LINE, soap)
  await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', reply })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.state, page.tableData.length]).toEqual([told, EDITING, 2])
})

test('a choice that clears the id of a saved document starts a new one, which is not saved twice without a question', async () => {
  class Sale extends OtherIn {
    override readonly sourceFields = ['orderInfos', 'orderId'] as const
  }
  const page = new Sale(openScreen('/pages/stockManagament/otherIn/add'), family)
  await page.init()
  await page.apply({ header: { ...header, orderInfos: [{ id: '7' }], orderId: '7' }, lines: [biscuit] })
  await page.saveOrder(SAVE)
  const first = page.selectId
  await page.apply({ lines: [] })
  expect(page.form).toMatchObject({ orderInfos: [], orderId: '' })
  await Promise.all([page.apply({ header: { id: '', no: '' }, lines: [soap] }), answerQuestion(true)])
  await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', drop: true })
  await page.saveOrder(SAVE)
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect([page.state, page.selectId === first]).toEqual([SAVED, false])
})

test('a subclass can change which responses confirm a save, whether lines are needed, and the question before leaving', async () => {
  class Promotion extends OtherIn {
    protected override get needsLines() {
      return this.form.type !== 'ALL'
    }
    protected override isSaveConfirmedByServer() {
      return true
    }
    protected override getLeaveQuestion() {
      return this.hasUnsavedChanges ? '单据编辑后未保存，是否确认返回？' : undefined
    }
    protected override async finishSaveOrApproval() {
      this.updateEditorState('saved')
      return true
    }
  }
  const page = new Promotion(openScreen('/pages/stockManagament/otherIn/add'), family)
  await page.init()
  await page.apply({ header })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请录入商品')
  await page.apply({ header: { type: 'ALL' } })
  await Promise.all([page.toList(), answerQuestion(false)])
  await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', reply: { success: true } })
  await page.saveOrder(SAVE)
  expect([page.state, page.isCreationUnconfirmed]).toEqual([SAVED, false])
  await page.toList()
  expect(dialogs).toEqual([])
})

test('the question before leaving has a red button only if unsaved changes would be lost', async () => {
  const page = await createSavedDocument()
  const isRed = async () => (await Promise.all([page.toList(), answerDialog(QuestionDialog)]))[1].isDestructive
  expect(await isRed()).toBe(false)
  page.editGood(NEW_LINE, soap)
  expect(await isRed()).toBe(true)
})

test('if the response to an approval is lost, the document is reloaded; an approved document reports no changed products', async () => {
  const page = await createSavedDocument()
  await desk.sendCommand('on', { method: 'POST', path: '/audit', drop: true })
  const approving = page.saveOrder(APPROVE)
  const question = await waitForDialog(QuestionDialog)
  const reply = { content: { exceptionDetails: { stopbuyStates: [{ id: biscuit.goodsId }] } } }
  await desk.sendCommand('on', { path: '/update', reply, merge: true })
  question.close(true)
  await approving
  expect([page.state, page.form.state, overlay.toast, dialogs.length]).toEqual([READ_ONLY, 'AUDIT', '已审核', 0])
})

test('a document counts as not loaded if processing the response throws an error', async () => {
  class Broken extends OtherIn {
    protected override initFormTable() {
      throw new Error('unreadable')
    }
  }
  const page = new Broken(openScreen('/pages/stockManagament/otherIn/add'), family)
  await expect(page.init()).rejects.toThrow('unreadable')
  expect([page.loading, page.readonly]).toEqual(['failed', true])
})

test('a response without lines counts as a failed load, not as an empty document', async () => {
  const page = await createSavedDocument()
  await desk.sendCommand('on', {
    path: '/update',
    reply: { status: 2000, content: { voucher: { id: page.selectId } } },
  })
  await page.init()
  expect([page.loading, overlay.toast, page.tableData.length]).toEqual(['failed', '加载失败', 1])
})

test('a document opened to view stays read-only, but the user can approve, reject and recall it', async () => {
  const { selectId: id } = await createSavedDocument()
  await desk.sendCommand('settings', {
    voucherType: 'SL_OTHER_IN',
    settings: { storeInOrderChangePurchasePrice: 'true' },
  })
  const view = async (id: string) => {
    const page = new OtherIn(openScreen('/pages/stockManagament/otherIn/add', { id, show: '1' }), family)
    await page.init()
    return page
  }
  // a user who only views the document sees no message about a colleague's task, except its own
  for (const result of [{ code: -1, msg: '审核失败' }, { code: 2 }]) {
    overlay.toast = ''
    await desk.sendCommand('on', { path: '/update', reply: { content: { asyncTaskId: 'T' } }, merge: true })
    await desk.sendCommand('on', { path: 'fetchTaskProcess', reply: { status: 2000, content: result } })
    const watched = await view(id)
    expect(watched.getFooterButtons()).toEqual([])
    await vi.waitFor(() => expect([watched.serverTask, watched.state]).toEqual([undefined, READ_ONLY]))
    watched.editGood(0, { ...biscuit, count: '9' })
    expect([watched.state, overlay.toast]).toEqual([READ_ONLY, result.msg ?? ''])
  }

  const { selectId } = await createSavedDocument([biscuit], { merchantId: '100', warehouseId: '1001' })
  const approver = await view(selectId)
  const rights = storage.get('permissions')
  storage.setJson('permissions', ['otherIn:details'])
  expect(approver.getFooterButtons()).toEqual([])
  storage.set('permissions', rights)
  const press = (text: string) =>
    approver
      .getFooterButtons()
      .find(button => button.text === text)
      ?.run()
  const colleague = await open(selectId)
  colleague.editGood(0, { ...biscuit, count: '4' })
  await colleague.saveOrder(SAVE)
  const [told] = await Promise.all([answerQuestion(true), press('审核单据')])
  expect([told, approver.tableData[0]?.count, dialogs.length]).toEqual(['单据在上次保存后有变动', '4', 0])
  // a declined question of the feature stops an approval, but not a rejection
  Object.assign(approver, { confirmSaveOrApproval: async () => false })
  await Promise.all([press('审核单据'), answerDialog(AuditLogs, { state: 1 })])
  expect(await desk.getRequests('/audit')).toEqual([])
  await Promise.all([press('审核单据'), answerDialog(AuditLogs, { state: REJECTED, refuseReason: '数量不对' })])
  expect([approver.state, approver.form.state, approver.getFooterButtons().map(({ text }) => text)]).toEqual([
    READ_ONLY,
    'REJECT',
    ['返回', '召回单据'],
  ])
  storage.setJson('permissions', ['otherIn:details', 'otherIn:audit'])
  expect(approver.getFooterButtons()).toEqual([])
  storage.set('permissions', rights)
  await desk.sendCommand('on', { path: '/callback', refuse: true })
  // the question shows the reason for the last rejection, in whatever order the server lists them
  approver.auditLogs = [
    { auditResult: 2, refuseReason: '价格不对', updateAt: '2026-12-02' },
    { auditResult: '1', refuseReason: '可以', updateAt: '2026-12-03' },
    { auditResult: '2', refuseReason: '数量不对', updateAt: '2026-12-01' },
  ]
  const [, question] = await Promise.all([press('召回单据'), answerQuestion(true)])
  expect([question, approver.state, approver.form.state]).toEqual([
    '驳回原因：价格不对\n是否确认召回该单据?',
    READ_ONLY,
    'REJECT',
  ])
  await desk.sendCommand('on', { path: '/callback', drop: true })
  await Promise.all([press('召回单据'), answerQuestion(true)])
  expect([approver.state, approver.form.state]).toEqual([EDITING, 'NOAUDIT'])
})

test('a rejected save shows the reason and keeps the entered lines', async () => {
  const page = await createFilledDocument()
  await desk.sendCommand('on', {
    method: 'POST',
    path: 'vouchers/create',
    reply: { status: 500, message: '仓库正在盘点' },
  })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.state, page.submitLoading]).toEqual(['仓库正在盘点', EDITING, false])
  expect(page.tableData).toEqual([biscuit])
})

test('a running server task locks the document, even if the user closes the task dialog', async () => {
  const page = await createFilledDocument()
  await desk.sendCommand('task', { polls: 1, code: 2, msg: '处理完成', on: 'save' })
  await desk.sendCommand('on', { path: 'fetchTaskProcess', refuse: true })
  const save = page.saveOrder(SAVE)
  await answerDialog(AuditOrder)
  expect(page.readonly).toBe(true)
  await page.selectGoods()
  await answerDialog(AuditOrder)
  page.getFooterButtons()[1]!.explainDisabled!()
  await answerDialog(AuditOrder)
  await page.saveOrder(SAVE)
  await waitForDialog(AuditOrder)
  await save
  expect([page.state, overlay.toast, dialogs.length]).toEqual([SAVED, '处理完成', 0])
  expect(page.selectId).not.toBe('')
  expect((await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST')).toHaveLength(1)

  await desk.sendCommand('task', { polls: 0, code: -1, msg: '审核失败', on: 'audit' })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.state, overlay.toast]).toEqual([SAVED, '审核失败'])

  page.editGood(NEW_LINE, soap)
  await desk.sendCommand('task', { polls: 0, code: 3, on: 'save' })
  await page.saveOrder(SAVE)
  expect([page.state, page.hasUnsavedChanges, page.tableData.length]).toEqual([EDITING, true, 2])
  // a task can also close the screen; the draft stays if the task has failed
  for (const [code, keepsDraft] of [
    [-1, true],
    [2, false],
  ]) {
    await desk.sendCommand('task', { polls: 0, code, isClose: true, on: 'save' })
    await page.saveOrder(SAVE)
    expect(page.hasUnsavedChanges).toBe(keepsDraft)
  }

  const forgotten = { reply: { content: { asyncTaskId: 'forgotten' } }, merge: true, times: 99 }
  await desk.sendCommand('on', { path: '/update', ...forgotten })
  const reopened = await open(page.selectId)
  const sent = await desk.getRequests('vouchers/create')
  await reopened.saveOrder(SAVE)
  expect([reopened.readonly, await desk.getRequests('vouchers/create')]).toEqual([true, sent])
  await vi.waitFor(() => expect([reopened.readonly, reopened.tableData.length]).toEqual([false, 2]))
})

test('header fields and lines that are missing in the result of a server task stay as they are', async () => {
  const page = await createSavedDocument(undefined, { merchantName: '人民路店' })
  await desk.sendCommand('task', { polls: 0, code: 2, on: 'audit' })
  const leftOut = { content: { order: { merchantName: null }, details: null } }
  await desk.sendCommand('on', { path: 'fetchTaskProcess', reply: leftOut, merge: true })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.state, page.form.merchantName, page.tableData.length]).toEqual([READ_ONLY, '人民路店', 1])
})

test('before an approval, lines without a quantity are removed and the other lines are saved', async () => {
  const page = await createSavedDocument([biscuit, soap, { ...soap, count: '9' }])
  // the other line of the same product stays
  await page.deleteOne(page.tableData[1]!)
  expect([page.state, page.tableData.map(({ count }) => count)]).toEqual([EDITING, ['3', '9']])
  page.tableData = [biscuit, { ...soap, count: 0 }]
  const audit = page.saveOrder(APPROVE)
  expect((await answerDialog(GoodsNoCount, true)).title).toBe('入库')
  expect(await answerQuestion(true)).toContain('确定审核')
  await audit
  expect([page.state, page.tableData.length]).toEqual([READ_ONLY, 1])

  const emptied = await createFilledDocument([{ ...soap, count: 0 }])
  await Promise.all([emptied.saveOrder(SAVE), answerDialog(GoodsNoCount, true)])
  expect([overlay.toast, emptied.tableData.length, emptied.selectId]).toEqual(['清除后商品明细为空', 0, ''])
})

test('in a multi-step approval, users decide in the audit log; a rejected document can be recalled', async () => {
  const page = await createSavedDocument([biscuit], { merchantId: '100', warehouseId: '1001' })
  await desk.sendCommand('task', { on: 'audit', polls: 0 })
  await Promise.all([page.saveOrder(APPROVE), answerDialog(AuditLogs, { state: APPROVED, refuseReason: '' })])
  expect([page.state, page.form.state, page.isNextAudit, page.auditLogs.length]).toEqual([
    READ_ONLY,
    'REVIEW',
    false,
    1,
  ])
  // approvers can open the log to see the progress, but nobody can change the document in the meantime
  const log = page.getFooterButtons()[1]
  const [, { hasAudit }] = await Promise.all([log?.run(), answerDialog(AuditLogs)])
  expect([log?.text, hasAudit, (await open(page.selectId)).state]).toEqual(['审核单据', false, READ_ONLY])

  const rejected = await createSavedDocument([biscuit], { merchantId: '100', warehouseId: '1001' })
  await Promise.all([
    rejected.saveOrder(APPROVE),
    answerDialog(AuditLogs, { state: REJECTED, refuseReason: '数量不对' }),
  ])
  expect([rejected.state, rejected.form.state]).toEqual([READ_ONLY, 'REJECT'])
  expect((await desk.getRequests('/audit')).at(-1)?.body.refuseReason).toBe('数量不对')
  const recall = rejected.saveOrder(APPROVE)
  expect(await answerQuestion(true)).toBe('驳回原因：数量不对\n是否确认召回该单据?')
  await recall
  expect([rejected.state, rejected.form.state, overlay.toast]).toEqual([EDITING, 'NOAUDIT', '未审核'])
})

test('an open document notices that it is now this user’s turn to approve, and that a colleague has recalled it', async () => {
  const { selectId: id } = await createSavedDocument([biscuit], { merchantId: '100', warehouseId: '1001' })
  const view = async () => {
    const page = new OtherIn(openScreen('/pages/stockManagament/otherIn/add', { id, show: '1' }), family)
    await page.init()
    return page
  }
  const press = (page: OtherIn) => page.getFooterButtons()[1]?.run()
  const inReview = { content: { voucher: { state: { key: 'REVIEW', text: '审核中' } }, isNextAudit: false } }
  await desk.sendCommand('on', { path: '/update', reply: inReview, merge: true })
  const third = await view()
  await desk.sendCommand('on', {
    path: '/update',
    reply: { content: { ...inReview.content, isNextAudit: true } },
    merge: true,
  })
  const [, { hasAudit }] = await Promise.all([press(third), answerDialog(AuditLogs)])
  expect(hasAudit).toBe(true)

  await Promise.all([press(await view()), answerDialog(AuditLogs, { state: REJECTED, refuseReason: '数量不对' })])
  const [one, other] = [await view(), await view()]
  await Promise.all([press(one), answerQuestion(true)])
  await Promise.all([press(other), answerQuestion(true)])
  expect([overlay.toast, other.form.state]).toEqual(['只有被驳回的单据可以召回', 'NOAUDIT'])
})

test.each([
  ['never arrived', {}, '请求失败'],
  ['arrived', { isNextAudit: false }, '审核中'],
  ['arrived and the same user decides next', { auditLogs: [{ operatorName: '林晓燕' }] }, '审核中'],
])('if a response in a multi-step approval is lost, the message says that the decision %s', async (_, since, told) => {
  const { selectId: id } = await createSavedDocument([biscuit], { merchantId: '100', warehouseId: '1001' })
  const page = new OtherIn(openScreen('/pages/stockManagament/otherIn/add', { id, show: '1' }), family)
  const content = { voucher: { state: { key: 'REVIEW', text: '审核中' } } }
  await desk.sendCommand('on', { path: '/update', reply: { content }, merge: true, times: 2 })
  await desk.sendCommand('on', { path: '/update', reply: { content: { ...content, ...since } }, merge: true })
  await page.init()
  await desk.sendCommand('on', { path: '/audit', httpStatus: 502, body: '' })
  await Promise.all([page.getFooterButtons()[1]?.run(), answerDialog(AuditLogs, { state: APPROVED, refuseReason: '' })])
  expect(overlay.toast).toBe(told)
})

test('after a save, changed products must be corrected; updating or removing a product affects all of its lines', async () => {
  const page = await createFilledDocument([biscuit, soap, { ...biscuit, count: '7' }])
  await desk.sendCommand('exceptions', { dels: 1 })
  const save = page.saveOrder(SAVE)
  const { changeData, apply } = (await waitForDialog(DkCkOdGoods)).props as never as {
    changeData: { dels: { id: string }[] }
    apply: (rows: object[]) => void
  }
  await save
  expect([page.state, page.selectId === '']).toEqual([EDITING, false])
  // the user is told again when saving again without correcting the products
  const told = dialogs.length
  await desk.sendCommand('exceptions', { dels: 1, onSave: true })
  await page.saveOrder(SAVE)
  expect(dialogs).toHaveLength(told + 1)
  dialogs.at(-1)?.close()
  const invalid = String(changeData.dels[0]?.id)
  apply([{ id: '1001', no: 'G1', name: '苏打饼干', unit: '包' }])
  expect(page.tableData.map(line => line.name)).toEqual(['苏打饼干', '肥皂', '苏打饼干'])
  dialogs[0]?.close({ goods: [invalid], groups: [] })
  await vi.waitFor(() => expect(page.tableData.every(line => line.goodsId !== invalid)).toBe(true))
  expect(page.tableData.length).toBeGreaterThan(0)
  await page.saveOrder(SAVE)
  expect((await desk.getRequests('vouchers/create')).at(-1)?.body.voucher.id).toBe(page.selectId)
})

test('if the load after a save reports changed products, the approval stops so that the user can read about them', async () => {
  const details = [biscuit, { ...soap, count: 0 }]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher: header, details })
  const page = await open(id)
  page.state = '2'
  const audit = page.saveOrder(APPROVE)
  await answerDialog(GoodsNoCount, true)
  const reply = { content: { exceptionDetails: { stopbuyStates: [{ id: biscuit.goodsId }] } } }
  await desk.sendCommand('on', { path: '/update', reply, merge: true, times: 9 })
  await answerQuestion(true)
  await Promise.all([audit, waitForDialog(DkCkOdGoods)])
  expect([page.state, page.tableData.length]).toEqual([SAVED, 1])
  expect(await desk.getRequests('/audit')).toEqual([])
})

test('changed products are also found by the id of their package or line; an unknown id removes nothing', async () => {
  const page = await createFilledDocument([biscuit, { ...soap, id: '77' }])
  const clear = async (id: string) => {
    overlay.toast = ''
    page.state = '1'
    await Promise.all([
      page.exceptions.showChangedProducts({ dels: [{ id }] }),
      answerDialog(DkCkOdGoods, { goods: [id], groups: [] }),
    ])
    return [overlay.toast, page.tableData.map(line => line.no)]
  }
  page.isHeaderShown = true
  expect(await clear('unknown')).toEqual(['', ['G1', 'G2']])
  expect(await clear('1041')).toEqual(['清除成功', ['G2']])
  // the user sees which lines are left
  expect(page.isHeaderShown).toBe(false)
  expect(await clear('77')).toEqual(['清除成功', []])
})

test('invalid products with a quantity are removed only after a question that names them', async () => {
  const page = await createFilledDocument([biscuit, { ...soap, count: 0 }, { ...biscuit, count: 2 }])
  void page.exceptions.showChangedProducts({ dels: [{ id: '1001' }, { id: '1002' }] })
  const { confirmRemoval } = (await waitForDialog(DkCkOdGoods)).props as never as {
    confirmRemoval: (invalid: object) => Promise<boolean>
  }
  const ids = (...goods: string[]) => ({ goods, groups: [] })
  expect(await confirmRemoval(ids(soap.goodsId!))).toBe(true)
  const answers = Promise.all([confirmRemoval(ids(biscuit.goodsId!, soap.goodsId!)), answerDialog(QuestionDialog)])
  expect(await answers).toMatchObject([false, { text: '将删除已录入的明细：饼干，是否继续?', isDestructive: true }])
  expect(page.tableData).toHaveLength(3)
  // free items are lost, too
  page.tableData = [{ ...soap, count: 0, giftCount: 2 }]
  expect(await Promise.all([confirmRemoval(ids(soap.goodsId!)), answerQuestion(false)])).toEqual([
    false,
    '将删除已录入的明细：肥皂，是否继续?',
  ])
})

test('a user who approves a document opened to view is told about changed products, but can’t remove them', async () => {
  const { selectId: id } = await createSavedDocument([biscuit], { merchantId: '100', warehouseId: '1001' })
  const page = new OtherIn(openScreen('/pages/stockManagament/otherIn/add', { id, show: '1' }), family)
  await page.init()
  const reply = { status: 2000, content: { exceptionDetails: { stopbuyStates: [{ id: biscuit.goodsId }] } } }
  await desk.sendCommand('on', { path: '/audit', reply })
  await Promise.all([page.getFooterButtons()[1]?.run(), answerDialog(AuditLogs, { state: APPROVED, refuseReason: '' })])
  expect(await answerDialog(DkCkOdGoods)).toMatchObject({ authorityClean: false })
})

test('another warehouse clears the lines’ locations; a warehouse with moving locations deletes the lines after a question', async () => {
  const page = await createFilledDocument([{ ...biscuit, locationId: 'A1', locationName: 'A1' }])
  const row = page.headerRows.find(row => row.label === '入库仓库')!
  await Promise.all([
    page.selectDkRow(row),
    answerDialog(SelectWarehouse, { id: '1112', name: '货架仓', locationManage: 1 }),
  ])
  expect(page.tableData).toMatchObject([{ name: '饼干', locationId: '' }])
  const pick = page.selectDkRow(row)
  await answerDialog(SelectWarehouse, { id: '1114', name: '周转仓', locationManage: 2, hasBatch: true })
  const question = await answerDialog(QuestionDialog, true)
  expect(question).toMatchObject({ isDestructive: true, text: expect.stringContaining('切换仓库会清空单据明细') })
  await pick
  expect([page.tableData.length, page.form.warehouseId, page.rowHeight]).toEqual([0, '1114', 198])
  // without lines, nothing can be lost
  void page.selectDkRow(row)
  await answerDialog(SelectWarehouse, { id: '1115', name: '另一仓', locationManage: 2 })
  expect((await answerDialog(QuestionDialog)).isDestructive).toBe(false)
})

test('in a warehouse with moving locations, a location holds only one product', async () => {
  // a line without a quantity doesn't occupy its location A2
  const awaited = { goodsId: '1003', goodsItemId: '1043', count: 0, locationId: 'A2' }
  const page = await createFilledDocument([{ ...biscuit, locationId: 'A1' }, awaited], {
    warehouseId: '1114',
    locationManage: 2,
  })
  const storing = page.confirmEdit(soap, NEW_LINE)
  await answerDialog(WarehouseLocation, { ...soap, locationId: 'A1', locationName: '甲一' })
  await waitForDialog(WarehouseLocation)
  expect(overlay.toast).toBe('库位【甲一】已被商品【饼干】选择，请重新选择')
  await answerDialog(WarehouseLocation, { ...soap, locationId: 'A2' })
  expect(await storing).toBe(true)
  expect(page.tableData.map(line => line.locationId)).toEqual(['A1', 'A2', 'A2'])

  const givenUp = page.confirmEdit(soap, NEW_LINE)
  await answerDialog(WarehouseLocation)
  expect([await givenUp, page.tableData.length]).toEqual([false, 3])
})

test('codes scanned in quick succession are handled one by one; the user is asked before a product is added twice', async () => {
  const page = await createFilledDocument([])
  page.goAdd()
  const scans = Promise.all([page.scanGoods('不存在的码'), page.scanGoods('饼干'), page.scanGoods('')])
  const { popup } = (await waitForDialog(ControlGood)).props as never as { popup: { goodMsg: GoodsLine } }
  expect(overlay.toast).toBe('未查询到商品：不存在的码')
  page.editGood(NEW_LINE, { ...popup.goodMsg, count: '1' })
  dialogs[0]?.close()
  await scans
  const found = [soap, { ...page.tableData[0], goodsItemId: Number(page.tableData[0]?.goodsItemId), code: '饼干' }]
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content: found } } })
  const again = page.scanGoods('饼干')
  expect(await answerQuestion(false)).toBe('当前商品已存在,您确定要添加吗?')
  await again
  expect(page.tableData).toHaveLength(1)

  // a failed lookup doesn't mean that the code is unknown
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: false } })
  await page.scanGoods('肥皂')
  expect(overlay.toast).toContain('查询失败：肥皂')
})

test('a typed code of one or two digits only opens a product with exactly that code', async () => {
  const page = await createFilledDocument([])
  page.goAdd()
  await page.scanGoods('43')
  expect([overlay.toast, dialogs]).toEqual(['未查询到商品：43', []])
  const content = [
    { ...biscuit, code: '69043' },
    { ...soap, code: '6901,43' },
  ]
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content } } })
  const scanned = page.scanGoods('43')
  expect((await answerDialog(ControlGood)).popup).toMatchObject({ goodMsg: { no: 'G2' } })
  await scanned
  // a longer code can also be a part of one
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content } } })
  await Promise.all([page.scanGoods('904'), answerDialog(ControlGood)])
})

test('the message lists all codes without a product, each until its display time is over', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const page = await createFilledDocument([])
  page.goAdd()
  const scan = (...codes: string[]) => Promise.all(codes.map(code => page.scanGoods(code)))
  await desk.sendCommand('on', { path: 'selectGoods', drop: true })
  await scan('饼干', '甲码', '乙码', '甲码')
  expect(overlay.toast).toBe('查询失败：饼干；未查询到商品：乙码、甲码')
  // a code that is found at the second attempt is no longer named
  const found = scan('饼干', '乙码')
  ;(await waitForDialog(ControlGood)).close()
  await found
  expect(overlay.toast).toBe('未查询到商品：甲码、乙码')
  // scanning a code again restarts its display time
  for (const code of ['甲码', '丙码']) {
    vi.advanceTimersByTime(2000)
    await scan(code)
  }
  expect(overlay.toast).toBe('未查询到商品：甲码、丙码')
})

test('codes scanned during an open popup or a running save wait; after an approval, they are reported as not entered', async () => {
  const page = await createFilledDocument()
  page.goAdd()
  const line = page.operateGoods({ item: biscuit, type: 'edit', index: 0 })
  await waitForDialog(ControlGood)
  const scan = page.scanGoods('饼干')
  await new Promise(resolve => setTimeout(resolve, 50))
  expect([dialogs.length, (await desk.getRequests('selectGoods')).length, overlay.notices]).toEqual([
    1,
    0,
    [{ text: '待录入：饼干' }],
  ])
  dialogs[0]?.close()
  await line
  await answerQuestion(false)
  expect(overlay.notices).toEqual([])
  await scan

  const save = page.saveOrder(SAVE)
  const reloads = (resolve: () => void) =>
    watch(
      () => page.loading,
      () => resolve(),
      { flush: 'sync', once: true },
    )
  await new Promise<void>(reloads)
  const next = page.scanGoods('饼干')
  await save
  expect(await answerQuestion(false)).toBe('当前商品已存在,您确定要添加吗?')
  await next

  const audit = page.saveOrder(APPROVE)
  const late = ['肥皂', '毛巾'].map(code => page.scanGoods(code))
  await Promise.all([audit, answerQuestion(true), ...late])
  expect([page.state, overlay.toast]).toEqual([READ_ONLY, '单据已不能修改，未录入肥皂、毛巾'])
})

test('waiting codes are reported as not entered if the user goes back to the header or the session ends', async () => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp: () => {} })
  const page = await createFilledDocument()
  page.goAdd()
  const save = page.saveOrder(SAVE)
  const late = page.scanGoods('饼干')
  page.hasEntry = true
  await Promise.all([save, late])
  expect([dialogs, overlay.toast]).toEqual([[], '未录入饼干'])

  page.goAdd()
  await desk.sendCommand('on', { path: 'selectGoods', reply: { status: 4010 } })
  await Promise.all(['饼干', '肥皂'].map(code => page.scanGoods(code)))
  expect(overlay.toast).toBe('登录已失效，请重新登录；未录入饼干、肥皂')
})

test('a header field with a key and a text becomes two fields; other objects stay as they are', () => {
  const header = { batchOut: { key: 'CK', text: '按仓库配置' }, batchOutText: 'old', file: { key: 'a.jpg' } }
  expect(flattenEnums(header)).toEqual({ batchOut: 'CK', batchOutText: '按仓库配置', file: { key: 'a.jpg' } })
})

test('ids of 0 are left out, because some servers send them for missing ids', () => {
  const named = { merchantId: '111', count: '0', batchOut: 'CK' }
  expect(flattenEnums({ id: 0, orderId: '0', purchaseId: 0, ...named })).toEqual(named)
})

test('settings are parsed from strings into numbers, booleans and JSON; empty settings are left out', () => {
  const texts = { a: '+01.50', b: '.5', c: '1e3', d: 'true', e: 'false', f: 'BO', g: '', h: 'null' }
  const coded = { i: '{"auto":"1"}', j: '"false"', k: '[broken' }
  const read = { a: 1.5, b: 0.5, c: 1000, d: true, e: false, f: 'BO', i: { auto: '1' }, j: false }
  expect(parseSettings({ ...texts, ...coded })).toEqual(read)
})
