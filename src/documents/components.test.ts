// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { APPROVED, type DocumentRow, type GoodsLine, READ_ONLY, REJECTED, SAVE } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { createDateCardRow } from '@/lists/card-rows'
import { overlay } from '@/platform/overlay'
import { answerDialog, answerQuestion, openEditor, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { settle, show } from '@/testing/show'
import AuditDecisionForm from './audit/AuditDecisionForm.vue'
import AuditLogs from './audit/AuditLogs.vue'
import DocumentEditor from './editor/DocumentEditor.vue'
import SelectExpense from './editor/SelectExpense.vue'
import DocumentList from './list/DocumentList.vue'
import { DocumentListMixin } from './list/document-list'
import SyncForm from './sync/SyncForm.vue'

const desk = useStandInServer()
useMemoryTexts()

test('the audit log shows each decision, and keeps a typed reason while the form is closed', async () => {
  openScreen('/')
  // the server sends the result as a number or as a text
  const auditLogs = [1, '1', 2, '2'].map(auditResult => ({ auditResult, operatorName: '林', updateAt: '12-01' }))
  Object.assign(auditLogs[3]!, { refuseReason: '数量不对' })
  const log = show(AuditLogs, { auditLogs, hasAudit: true })
  const entry = '审核人： 林 审核时间： 12-01 意见： '
  const results = ['通过', '通过', '不通过', '不通过 附言： 数量不对']
  expect(log.getTexts('li')).toEqual(results.map(result => entry + result))
  await log.tap('审核')
  const { entered } = await answerDialog(AuditDecisionForm)
  await log.tap('审核')
  expect((await waitForDialog(AuditDecisionForm)).props.entered).toBe(entered)
})

test('a rejection needs a reason, which an approval doesn’t contain', async () => {
  openScreen('/')
  const onSuccess = vi.fn()
  const form = show(AuditDecisionForm, { entered: reactive({ state: APPROVED, refuseReason: '' }), onSuccess })
  await form.tap('不通过')
  await form.type('textarea', '  ')
  await form.tap('审核')
  expect([overlay.toast, onSuccess.mock.calls]).toEqual(['请填写驳回原因', []])
  await form.type('textarea', ' 数量不对 ')
  await form.tap('审核')
  await form.tap('通过')
  await form.tap('审核')
  expect(onSuccess.mock.calls).toEqual([
    [{ state: REJECTED, refuseReason: '数量不对' }],
    [{ state: APPROVED, refuseReason: '' }],
  ])
})

test('the user can only change additional expenses that count towards the cost price', async () => {
  openScreen('/')
  const onSuccess = vi.fn()
  const freight = { name: '运费', amount: '12.5', inputTax: 9, hasCost: true }
  const [loading, office] = [
    { ...freight, name: '装卸费', amount: 0 },
    { ...freight, name: '办公费', hasCost: false },
  ]
  const sheet = show(SelectExpense, { costDetails: [office, freight, loading], costWay: 1, onSuccess })
  expect(sheet.getTexts('tbody tr')).toEqual(['运费 9%', '装卸费 9%'])
  expect(sheet.find<HTMLInputElement>('input').map(({ value }) => value)).toEqual(['12.5', '0.00'])
  await sheet.type('tr:nth-child(2) input', '3.5x')
  await sheet.tap('确定')
  await sheet.tap('按金额')
  await sheet.tap('确定')
  const costList = [office, freight, { ...loading, amount: '3.5' }]
  expect(onSuccess.mock.calls).toMatchObject([[{ costList, costShareWay: 1 }], [{ costList, costShareWay: 0 }]])
})

test('the sheet that sends new prices to the selected kinds of devices shows the progress of each device', async () => {
  openScreen('/')
  const task = { status: 2000, content: 'T' }
  const progress = {
    ...{ code: 1, step: 4, dzjqState: 2, dzcState: -1, deviceCount: 3 },
    clients: [{ clientNo: '01', clientIp: '10.0.0.1', hostName: '收银一' }],
    eleResult: [{ merchantName: '人民路店', status: 1, name: { key: 'a', text: '价签甲' }, goodsCount: 5 }],
    dzcResult: [{ merchantName: '南站店', groupName: '生鲜', status: 2, name: '秤乙', ip: '10.0.0.9', goodsCount: 6 }],
  }
  await desk.sendCommand('on', { path: 'syncPosScale', reply: task, times: 9 })
  await desk.sendCommand('on', { path: 'fetchOrderProcess', reply: { status: 2000, content: progress }, times: 9 })
  const counts = { elecTagCount: 5, elecScaleCount: '6', syncPosCount: 7, merchantCount: 2, scaleGroupCount: 4 }
  const info = { ...counts, hasElecTag: true, hasElecScale: false }
  const sheet = show(SyncForm, { voucherId: '7', mode: 'chooseDevices', info })
  await sheet.tap('同步电子价签')
  await sheet.tap('确定')
  expect([overlay.toast, await desk.getRequests('syncPosScale')]).toEqual(['请选择同步方式', []])
  await sheet.tap('同步电子价签')
  await sheet.tap('同步电子秤')
  await sheet.tap('确定')
  await vi.waitFor(() => expect(overlay.toast).toBe('同步失败'))
  expect((await desk.getRequests('syncPosScale')).map(({ body }) => body)).toEqual([
    { voucherId: '7', hasElecScale: true, hasElecTag: true },
  ])
  expect(sheet.getTexts('h2, .body section')).toEqual([
    '同步下发数据（1）',
    '请在单据列表中点击“同步”下发',
    '同步商品价格 同步商品数量：7 同步结果： 共 [3] 个收银端，已下发 [1] 个，未下发 [2] 个 [01]10.0.0.1 收银一',
    '同步电子价签（同步成功） 同步机构数量：2 同步明细 人民路店 同步成功 价签甲 5',
    '下发电子条码秤（下发失败） 下发机构数量：2 下发分组数量：4 洗发明细 南站店 生鲜 下发失败 秤乙 10.0.0.9 6',
  ])
})

test('a list shows each document with its states and the buttons that the user may use', async () => {
  const row = { no: 'RK1', orderTime: '2026-12-01 00:00:00', operatorTime: '2026-12-02 09:30', count: 1 }
  const rows = ['NOAUDIT', 'AUDIT', 'REVIEW', 'ZUOFEI'].map((key, at) => ({ ...row, id: at + 1, state: { key } }))
  // was voided before it got a number
  rows.push({ ...row, no: '', id: 5, state: { key: 'ZUOFEI' } })
  const reply = { status: 2000, content: { content: rows, totalElements: 5 } }
  await desk.sendCommand('on', { method: 'GET', path: 'voucher/vouchers', reply, times: 9 })
  const stateRow = { label: '验收状态', isBadge: true, getStatusLabels: () => [{ text: '待验收', tone: 'busy' }] }
  const isApproved = ({ state }: DocumentRow) => (state as { key: string }).key === 'AUDIT'
  const page = new DocumentListMixin(openScreen('/pages/stockManagament/otherIn/index'), {
    ...{ title: '其他入库单', voucherType: 'SL_OTHER_IN', priceKind: 'COST_PRICE', fields: [] },
    rows: [createDateCardRow('日期', 'orderTime'), { ...stateRow, isShown: isApproved } as never],
  })
  const list = show(DocumentList, { page })
  await vi.waitFor(() => expect(list.getTexts('article')).toHaveLength(5))
  const details = 'RK1 日期： 2026-12-01 2026-12-02 09:30'
  expect(list.getTexts('article')).toEqual([
    `未审核 ${details} 查看 编辑 删除`,
    `已审核 待验收 ${details} 查看`,
    `审核中 ${details} 查看`,
    `已作废 ${details} 查看`,
    `未审核 已作废 ${details.replace('RK1 ', '')} 查看`,
  ])
  expect([list.getTexts('.next'), list.getTexts('.danger')]).toEqual([['编辑'], ['删除', '已作废', '已作废']])

  const opened = vi.spyOn(page, 'openScreen').mockResolvedValue()
  for (const button of ['查看', '编辑', '新建单据']) await list.tap(button)
  const editor = '/pages/stockManagament/otherIn/add'
  expect(opened.mock.calls).toEqual([
    [editor, 1, { show: '1' }],
    [editor, 1],
    [editor, ''],
  ])
})

test('the lines of a document can be edited and deleted until it is approved', async () => {
  const voucher = { merchantId: '111', warehouseId: '1111', orderTime: '2026-12-01', purchaseId: '1', no: 'RK7' }
  const line = { unit: '箱', ratio: '12.0000', no: 'G1', code: '6901', goodsSpec: '500g' }
  const lineWithoutCode = { ...line, code: '', ratio: '0.0000' }
  const details: GoodsLine[] = [
    { ...line, goodsId: '1001', goodsItemId: '1041', name: '饼干', count: 3, price: 2.5, amount: 7.4, giftCount: 2 },
    { ...lineWithoutCode, goodsId: '1002', goodsItemId: '1042', name: '肥皂', count: 1, price: 4, amount: 4 },
  ]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher, details })
  const page = await openEditor('stockManagament/otherIn', { id })
  await desk.sendCommand('on', { path: '/update', refuse: true })
  const editor = show(DocumentEditor, { page })
  await vi.waitFor(() => expect(editor.getTexts('main')).toEqual(['单据加载失败 重新加载']))
  await editor.tap('重新加载')
  await vi.waitFor(() => expect(page.loading).toBe('done'))
  await settle()
  const [title, lineTitle] = ['其他入库单', '其他入库单明细']
  expect(editor.getTexts('h1, .card, footer')).toEqual([title, `${title} （未审核） RK7`, '下一步：录入单据明细'])

  await editor.tap('下一步：录入单据明细')
  const getScreen = () => editor.getTexts('h1, .line, .totals, footer')
  const biscuits = '饼干 G1 6901 500g 3.000 箱(12)[2.000] 2.5000 7.40'
  const soap = '肥皂 G1 无条码 500g 1.000 箱 4.0000 4.00'
  expect(getScreen()).toEqual([
    ...[lineTitle, `1 ${biscuits}`, `2 ${soap}`],
    ...['未审核 共 2 条商品 数量： 4.000 金额： 11.40', '返回 审核单据 保存单据'],
  ])
  await editor.tap('审核单据')
  expect(overlay.toast).toBe('请先保存单据')
  await editor.tap('更多')
  expect(editor.getTexts('.menu button')).toEqual(['保存单据', '返回单据', '返回列表'])
  await editor.tap('返回单据')
  expect(editor.getTexts('h1')).toEqual([title])
  await editor.tap('下一步：录入单据明细')
  editor.find('.line')[1]!.click()
  const { popup } = (await answerDialog(ControlGood)) as { popup: { goodMsg: GoodsLine } }
  expect(popup.goodMsg.name).toBe('肥皂')

  await editor.tap('删除饼干')
  await page.saveOrder(SAVE)
  await Promise.all([editor.tap('审核单据'), answerQuestion(true)])
  await vi.waitFor(() => expect(page.state).toBe(READ_ONLY))
  await settle()
  expect(getScreen()).toEqual([lineTitle, `1 ${soap}`, '已审核 共 1 条商品 数量： 1.000 金额： 4.00', '返回'])
  expect(editor.find('.scanner, .mark button')).toEqual([])
  await editor.tap('更多')
  expect(editor.getTexts('.menu button')).toEqual(['返回单据', '返回列表'])
})
