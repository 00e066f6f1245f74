import { expect, test } from 'vitest'
import { APPROVE, EDITING, type GoodsLine, NEW_LINE, SAVE, SAVED } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import ControlGood from '@/documents/goods/ControlGood.vue'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { overlay } from '@/platform/overlay'
import { SelectDocuments, SelectMerchant, SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  type TypedValues,
  useStandInServer,
} from '@/testing/desk'
import { createPaymentRow, reconciliationRow } from './delivery-list'

const desk = useStandInServer()

const store = { centreId: '101', merchantId: '111', warehouseId: '1111' }
const line: GoodsLine = { goodsItemId: '1053', count: 3 }
const request = async (voucherType = 'SL_REQUIRE_APPLY', voucher = {}) => {
  const kept = { ...store, state: 'AUDIT', hasNoDelivery: true, ...voucher }
  const { id, no } = await desk.sendCommand('document', { voucherType, voucher: kept, details: [line] })
  return { ...store, id: String(id), no: String(no), centreName: '城北配送中心' }
}
const choose = (page: DocumentEditMixin, label: string) =>
  page.selectDkRow(page.headerRows.find(row => row.label === label)!)

async function openWithRequests(...requests: object[]): Promise<DocumentEditMixin> {
  const page = await openEditor('pagesDistribut/distributionOrders')
  await page.init()
  await Promise.all([choose(page, '要货单'), answerDialog(SelectDocuments, requests)])
  return page
}

test('requests fill in the header, and the lines with their total quantities; a delivered request changes nothing', async () => {
  const [first, second] = [await request(), await request()]
  const page = await openWithRequests(first, second)
  expect(page.form).toMatchObject({ centreId: '101', merchantId: '111', warehouseId: '1111' })
  expect(page.tableData).toMatchObject([{ count: 6, applyCount: 6 }])
  // stock and prices depend on the centre and the store
  expect((await desk.getRequests('getSummaryGoods')).at(-1)?.query).toMatchObject(store)
  const before = { ...page.form }

  const taken = await request('SL_REQUIRE_APPLY', { hasNoDelivery: false })
  await Promise.all([choose(page, '要货单'), answerDialog(SelectDocuments, [taken])])
  expect([overlay.toast, page.form, page.tableData.length]).toEqual([`申请单【${taken.no}】已被处理`, before, 1])
})

test('a request to another centre isn’t delivered from the warehouse of the previous one', async () => {
  const page = await openWithRequests(await request())
  await page.apply({ header: { centreWarehouseId: '1011', centreWarehouseName: '中心仓' } })
  const elsewhere = { ...(await request()), centreId: '102' }
  const choosing = choose(page, '要货单')
  await answerDialog(SelectDocuments, [elsewhere])
  expect(await answerQuestion(true)).toBe('切换要货单会清空单据明细，是否确认切换？')
  await choosing
  expect(page.form).toMatchObject({ centreId: '102', centreWarehouseId: '', centreWarehouseName: '' })
})

test.each([0, null])('the amount of a requested product is calculated if the server sends %o', async amount => {
  const content = [{ ...line, goodsId: '1013', price: 2.5, amount }]
  await desk.sendCommand('on', { path: 'getSummaryGoods', reply: { success: true, content } })
  const page = await openWithRequests(await request())
  expect(page.totals.map(({ text }) => text)).toEqual(['3.000', '7.50'])
  await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3001' } })
  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).find(({ method }) => method === 'POST')!
  expect(body.details).toMatchObject([{ price: 2.5, amount: 7.5 }])
})

test('an added product shows the stock of the centre, as requested products do', async () => {
  const page = await openWithRequests(await request())
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, { id: '1011', name: '中心仓' })])
  page.hasEntry = false
  const [, { popup }] = await Promise.all([
    page.scanGoods('100013'),
    answerQuestion(true).then(() => answerDialog(ControlGood)),
  ])
  const { stockCount, merchantStockCount } = page.tableData[0]!
  expect(stockCount).not.toBe(merchantStockCount)
  const { goodMsg, visibleFields } = popup as LinePopup
  expect(goodMsg).toMatchObject({ goodsItemId: '1053', stockCount, merchantStockCount })
  // the other line of the product already has the requested quantity
  expect(goodMsg.applyCount).toBeUndefined()
  const told = visibleFields.find(({ key }) => key === 'stockCount')!
  expect([told.format(3), told.format(undefined)]).toEqual(['3.00', '--'])
})

test.each([
  ['distributionOrders', 'SL_REQUIRE_APPLY', '要货单', 'applyCount'],
  ['backDistributionOrders', 'SL_REFUND_APPLY', '退货申请单', 'requireCount'],
] as const)('%s: a product that is deleted and scanned again gets its requested quantity back', async (...one) => {
  const [folder, type, label, asked] = one
  const edit = async (id = '') => {
    const page = await openEditor(`pagesDistribut/${folder}`, { id })
    await page.init()
    page.hasEntry = false
    return page
  }
  const scan = async (page: DocumentEditMixin, code: string) => {
    const [, { popup }] = await Promise.all([page.scanGoods(code), answerDialog(ControlGood)])
    return (popup as LinePopup).goodMsg[asked]
  }
  const page = await edit()
  const requests = [await request(type), await request(type)]
  await Promise.all([choose(page, label), answerDialog(SelectDocuments, requests)])
  await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3001' } })
  expect(page.canDeleteLine(page.tableData[0]!)).toBe(true)
  expect(await enterLine(page, page.tableData[0]!, { count: '0' })).toMatchObject({ stored: false })
  expect(overlay.toast).toMatch(/^(配送|退货)数量不能为0!$/)
  await page.deleteOne(page.tableData[0]!)
  expect([await scan(page, '100013'), await scan(page, '100003')]).toEqual([6, undefined])
  // also after the document is opened again
  await enterLine(page, { goodsItemId: '1043', goodsId: '1003', count: 0, price: 3 }, { count: '1' })
  await page.saveOrder(SAVE)
  expect(await scan(await edit(page.selectId), '100013')).toBe(6)
})

test('if the lines of other requests can’t be loaded, an added product doesn’t show the quantity of the earlier ones', async () => {
  const page = await openWithRequests(await request())
  const deleteAndScan = async () => {
    await page.deleteOne(page.tableData[0]!)
    page.hasEntry = false
    const [, { popup }] = await Promise.all([page.scanGoods('100013'), answerDialog(ControlGood)])
    return (popup as LinePopup).goodMsg.applyCount
  }
  expect(await deleteAndScan()).toBe(3)
  await Promise.all([choose(page, '要货单'), answerDialog(SelectDocuments, [await request()])])
  await desk.sendCommand('on', { path: 'getSummaryGoods', refuse: true })
  expect(await deleteAndScan()).toBeUndefined()
})

test('if a delivery has no employee in charge, the user can choose one, and must do so before going to the lines', async () => {
  const applyVouchers = '[{"id":"1","no":"YH1"}]'
  const voucher = { ...store, centreWarehouseId: '1011', applyVouchers, purchaseId: null, hasBatch: false }
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_DELIVERY', voucher, details: [line] })
  const page = await openEditor('pagesDistribut/distributionOrders', { id })
  await page.init()
  // a loaded delivery says in `hasBatch` whether the centre's warehouse has batches
  expect(page.getWarehouse()).toMatchObject({ merchantId: '101', warehouseId: '1011', hasBatch: false })
  page.goAdd()
  expect([overlay.toast, page.hasEntry]).toEqual(['请选择经手人', true])
  const open = () =>
    page.headerRows.filter(({ openPicker, isEnabled }) => openPicker && isEnabled?.(page)).map(({ label }) => label)
  expect(open()).toEqual(['经手人'])
  await page.apply({ header: { purchaseId: '3001' } })
  page.goAdd()
  expect(page.hasEntry).toBe(false)
  const [saved] = page.tableData
  page.editGood(0, { ...saved, count: 0 })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请检查单据第1行，直配数量不能为0！')
  page.editGood(0, saved!)
  await page.saveOrder(SAVE)
  expect([overlay.toast, open()]).toEqual(['保存成功', []])
})

test.each([
  ['distributionOrders', 'SL_REQUIRE_APPLY', '要货单', '单据审核后不可编辑，确定审核此单据吗?'],
  ['backDistributionOrders', 'SL_REFUND_APPLY', '退货申请单', '审核后单据不可编辑,确定继续吗?'],
])('%s: before an approval, the user is asked for confirmation', async (folder, type, label, question) => {
  const page = await openEditor(`pagesDistribut/${folder}`)
  await page.init()
  await Promise.all([choose(page, label), answerDialog(SelectDocuments, [await request(type)])])
  await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3001' } })
  await page.saveOrder(SAVE)
  expect(await Promise.all([answerQuestion(false), page.saveOrder(APPROVE)])).toEqual([question, undefined])
})

test.each([
  ['distributionOrders', 'SL_REQUIRE_APPLY', '要货单', '配送单'],
  ['backDistributionOrders', 'SL_REFUND_APPLY', '退货申请单', '配退单'],
])(
  '%s: asks once if another document, from a colleague or from an earlier save, has already fulfilled a request',
  async (folder, type, label, title) => {
    const [row, other] = [await request(type), await request(type)]
    const begin = async (...requests: object[]) => {
      const page = await openEditor(`pagesDistribut/${folder}`)
      await page.init()
      await Promise.all([choose(page, label), answerDialog(SelectDocuments, requests)])
      await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3001' } })
      return page
    }
    const [page, colleague] = [await begin(other, row), await begin(row)]
    await colleague.saveOrder(SAVE)
    const question = `${label}【${row.no}】已有${title}，是否以未保存的内容继续?`
    expect(await Promise.all([answerQuestion(false), page.saveOrder(SAVE)])).toEqual([question, undefined])
    expect([page.selectId, page.hasUnsavedChanges, page.tableData.length]).toEqual(['', true, 1])
    await Promise.all([answerQuestion(true), page.saveOrder(SAVE)])
    // further saves of the same document need no question
    await page.saveOrder(SAVE)
    expect([overlay.toast, page.state]).toEqual(['保存成功', SAVED])

    const unanswered = await begin(await request(type))
    await desk.sendCommand('on', { path: 'vouchers/create', method: 'POST', drop: true })
    await unanswered.saveOrder(SAVE)
    expect(await Promise.all([answerQuestion(false), unanswered.saveOrder(SAVE)])).toEqual([
      expect.stringContaining(`已有${title}`),
      undefined,
    ])
    // the save may still be on its way
    const uncertain = await begin(await request(type))
    await desk.sendCommand('on', { path: 'vouchers/create', method: 'POST', httpStatus: 502, body: '<html>' })
    await uncertain.saveOrder(SAVE)
    expect(await Promise.all([answerQuestion(false), uncertain.saveOrder(SAVE)])).toEqual([
      expect.stringContaining('未收到保存结果'),
      undefined,
    ])
  },
)

const openRestoredDraft = async (row: object) => {
  const [page, { form, tableData }] = [
    await openEditor('pagesDistribut/distributionOrders'),
    await openWithRequests(row),
  ]
  await page.init()
  page.restoreDraft(form, tableData, false)
  return page
}
const openPassedOnRequest = async (row: object) => {
  const page = await openEditor('pagesDistribut/distributionOrders', { data: JSON.stringify(row) })
  await page.init()
  return page
}
test.each([
  ['asks if picking has begun since the choice', openWithRequests, {}, { hasPickVoucher: true }, '已安排分拣'],
  [
    'asks if picking has begun since the choice, although the request was already combined with others',
    openWithRequests,
    { summaryVoucherId: 9 },
    { hasPickVoucher: 1 },
    '已安排分拣',
  ],
  [
    'asks if the user came from the list of requests, and the request was combined with others since',
    openPassedOnRequest,
    {},
    { summaryVoucherId: '9', hasPickVoucher: null },
    '已汇总',
  ],
  [
    'asks if the request comes from a draft, even if picking had begun before',
    openRestoredDraft,
    { hasPickVoucher: true },
    { hasPickVoucher: true },
    '已安排分拣',
  ],
  [
    'doesn’t ask if picking had begun before the choice',
    openWithRequests,
    { hasPickVoucher: true },
    { hasPickVoucher: true },
    '',
  ],
  [
    'doesn’t ask if nobody is processing the request',
    openPassedOnRequest,
    {},
    { summaryVoucherId: '0', hasPickVoucher: '0' },
    '',
  ],
])('the first save %s', async (_, open, before, now, progress) => {
  const row = await request()
  // the server may send ids as numbers
  const page = await open({ ...row, id: Number(row.id), ...before })
  await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3101' } })
  await desk.sendCommand('on', {
    path: `${row.id}/update`,
    merge: true,
    reply: { content: { voucher: now } },
    times: 2,
  })
  if (progress) {
    const question = `要货单【${row.no}】${progress}，是否以未保存的内容继续?`
    expect(await Promise.all([answerQuestion(false), page.saveOrder(SAVE)])).toEqual([question, undefined])
    expect([page.selectId, page.hasUnsavedChanges]).toEqual(['', true])
  }
  await Promise.all([progress && answerQuestion(true), page.saveOrder(SAVE)])
  expect(overlay.toast).toBe('保存成功')
})

test('the first save fails if its requests can’t be checked, but not if they are deleted or the user may not read them', async () => {
  const row = await request()
  const save = async (reply: object) => {
    const page = await openWithRequests(row)
    await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3001' } })
    await desk.sendCommand('on', { path: `${row.id}/update`, ...reply })
    await page.saveOrder(SAVE)
    return [overlay.toast, page.hasUnsavedChanges]
  }
  expect(await save({ drop: true })).toEqual(['请求失败', true])
  expect(await desk.getRequests('vouchers/create')).not.toContainEqual(expect.objectContaining({ method: 'POST' }))
  expect(await save({ reply: { status: 4030, message: '没有权限' } })).toEqual(['保存成功', false])
  expect(await save({ reply: { status: 2000, content: null } })).toEqual(['保存成功', false])
})

test('another centre clears store, warehouses, lines and requests; another warehouse of the same centre reloads the lines', async () => {
  const page = await openWithRequests(await request())
  const warehouse = { id: '1014', name: '周转仓', locationManage: 2, hasBatch: true, batchOutWay: { key: 'BO' } }
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, warehouse)])
  expect([page.batches?.canUserChooseBatch(), page.getWarehousesRequiringLocation().length]).toEqual([true, 1])
  expect((await desk.getRequests('getSummaryGoods')).at(-1)?.query.centreWarehouseId).toBe('1014')
  page.editGood(0, { ...page.tableData[0], count: '2' })
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, warehouse), answerQuestion(false)])
  expect(page.tableData[0]?.count).toBe('2')
  for (const answer of [{ reply: { success: true, content: [] } }, { refuse: true }]) {
    await desk.sendCommand('on', { path: 'getSummaryGoods', ...answer })
    await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, { id: '1011', name: '中心仓' })])
    expect([page.tableData[0]?.count, page.form.centreWarehouseId]).toEqual(['2', '1014'])
  }

  await Promise.all([
    choose(page, '配送中心'),
    answerDialog(SelectMerchant, { id: '102', name: '城南配送中心' }),
    answerQuestion(true),
  ])
  const { centreId, centreWarehouseId, merchantId, warehouseId, applyVouchers } = page.form
  expect([centreId, centreWarehouseId, merchantId, warehouseId, applyVouchers]).toEqual(['102', '', '', '', ''])
  expect(page.tableData).toEqual([])
  // without requests, there are no lines to load
  await page.apply({ lines: [line] })
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, { id: '1021', name: '南仓' })])
  expect([page.form.centreWarehouseId, page.tableData]).toMatchObject(['1021', [line]])
})

test('a delivery or return starts with the request that the user has opened; requested lines of a return can’t be deleted', async () => {
  const row = await request('SL_REFUND_APPLY', { warehouseId: '1114' })
  const data = JSON.stringify({ ...row, warehouseId: '1114', warehouseName: '周转仓' })
  const page = await openEditor('pagesDistribut/backDistributionOrders', { data })
  await page.init()
  expect(page.form).toMatchObject({ merchantId: '111', warehouseId: '1114', locationManage: 2, hasBatch: true })
  // the requested lines stay locked, even if the user has added another product before the lines are loaded again
  page.editGood(NEW_LINE, { goodsItemId: '1041', count: 1 })
  const centre = { id: '1014', name: '周转仓', locationManage: 2 }
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, centre), answerQuestion(true)])
  expect([page.tableData.length, page.canDeleteLine(page.tableData[0]!)]).toEqual([1, false])
  expect(page.canDeleteLine({ ...page.tableData[0], merchantStockCount: '0.0000' })).toBe(true)
  // the document's title doesn't replace the field prefixes of the locations, which are also called `title`
  Object.assign(page.form, { title: '退货', purchaseId: '3001' })
  expect(page.getWarehousesRequiringLocation().map(({ fieldPrefix }) => fieldPrefix)).toEqual(['centre', ''])
  for (const merchantStockCount of [1, '0.0000']) {
    overlay.toast = ''
    page.editGood(0, { ...page.tableData[0], merchantStockCount })
    await page.saveOrder(SAVE)
    expect(overlay.toast).toBe('请检查单据第1行，退货数量不能大于库存数量！')
  }
  // the whole stock can be returned: only the batch is still missing
  page.editGood(0, { ...page.tableData[0], merchantStockCount: 3 })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toMatch(/未选择批次号$/)

  const order = { ...(await request()), goodsManage: 'ALL', hasOpenLocation: true }
  const delivery = await openEditor('pagesDistribut/distributionOrders', { data: JSON.stringify(order) })
  await delivery.init()
  expect(delivery.form).toMatchObject({ centreId: '101', goodsManage: 'ALL', hasOpenLocation: true })

  const place = { warehouseId: '9', warehouseName: '旧仓', locationManage: 2, hasBatch: true }
  const unlisted = JSON.stringify({ ...row, ...place, batchOutWay: { key: 'BO' } })
  const old = await openEditor('pagesDistribut/backDistributionOrders', { data: unlisted })
  await old.init()
  expect(old.form).toMatchObject({ ...place, warehouseBatchOutWay: 'BO' })

  const broken = await openEditor('pagesDistribut/backDistributionOrders', { data: '{"id":' })
  expect([await broken.init(), broken.tableData]).toEqual([true, []])
})

test('an acceptance doesn’t change the quantity that was sent, and keeps an accepted quantity of 0', async () => {
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_DELIVERY',
    voucher: { ...store, centreWarehouseId: '1011', state: 'AUDIT', confirmState: 'NO', purchaseId: '3001' },
    details: [{ ...line, price: 2, amount: 6, productTime: '2026-12-01', totalCheckCount: 3 }],
  })
  const page = await openEditor('pagesDistribut/requireAccept', { id: String(id) })
  await page.init()
  for (const [typed, shown] of [
    ['0', '0'],
    ['', '0'],
  ] as const) {
    await enterLine(page, page.tableData[0]!, { confirmCount: typed })
    expect(page.tableData[0]).toMatchObject({ count: 3, confirmCount: shown, price: 2, amount: 6 })
    // the server recalculates the accepted quantity in base units
    expect(page.tableData[0]?.totalCheckCount).toBeUndefined()
  }
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect([page.state, page.tableData[0]?.confirmCount]).toEqual([SAVED, '0'])
  await page.apply({ header: { purchaseId: '3002' } })
  expect(page.state).toBe(EDITING)

  await desk.sendCommand('on', { path: '/confirm', method: 'POST', drop: true, times: 2 })
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect(page.state).toBe(EDITING)
})

const createSentDelivery = async (line: GoodsLine) => {
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_DELIVERY',
    voucher: { ...store, centreWarehouseId: '1011', state: 'AUDIT', confirmState: 'NO', purchaseId: '3001' },
    details: [{ goodsItemId: '1053', price: 2, count: 3, amount: 6, ...line }],
  })
  return async () => {
    const page = await openEditor('pagesDistribut/requireAccept', { id: String(id) })
    await page.init()
    return page
  }
}

test('an accepted quantity of 0 is still 0 after the delivery is opened again', async () => {
  const open = await createSentDelivery({})
  const page = await open()
  page.editGood(0, { ...page.tableData[0], confirmCount: '0' })
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect((await open()).tableData).toMatchObject([{ count: 3, confirmCount: '0' }])
})

test('the user is told about products that the centre has deleted, and can still accept them', async () => {
  const open = await createSentDelivery({})
  await desk.sendCommand('exceptions', { dels: 1 })
  const page = await open()
  expect(await answerDialog(DkCkOdGoods)).toMatchObject({ authorityClean: false })
  expect([page.state, page.show]).toEqual([EDITING, false])
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([overlay.toast, page.form.confirmState]).toEqual(['验收成功', 'FINISH'])
})

test('a delivery that has been reconciled can still be unpaid', () => {
  const row = { id: '', no: '', statementState: 'SETTLED', settleState: 'NORMAL' }
  const told = [reconciliationRow, createPaymentRow('已结清')].flatMap(({ getStatusLabels }) => getStatusLabels?.(row))
  expect(told).toMatchObject([{ text: '全部对账' }, { text: '未结算' }])
})

test('after a lost response, the message shows the state of the acceptance, not that of the delivery', async () => {
  const page = await (await createSentDelivery({}))()
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  for (const [lost, told] of [
    ['refuse', ['等待验收', '2']],
    ['drop', ['已验收', '3']],
  ] as const) {
    await desk.sendCommand('on', { path: '/confirm', method: 'POST', [lost]: true })
    await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
    expect([overlay.toast, page.state]).toEqual(told)
  }
})

test('the price from the centre or the batch stays until the user types an amount', async () => {
  const page = await openWithRequests(await request())
  page.settingForm.deliveryOrderUpdateAmount = true
  expect(openLinePopup(page, { price: 3, deliveryPrice: '0.0000' }).goodMsg.price).toBe(3)
  const enter = (typed: TypedValues) => enterLine(page, page.tableData[0]!, typed)
  page.editGood(0, { ...page.tableData[0], price: 1.2346, count: 1, amount: '1.23' })
  await enter({ count: '3' })
  expect(page.tableData[0]).toMatchObject({ price: '1.2346', amount: '3.70' })
  await enter({ amount: ['1', ''] })
  expect(page.tableData[0]).toMatchObject({ price: '1.2346', amount: '3.70' })
  await enter({ amount: '10' })
  expect(page.tableData[0]).toMatchObject({ price: '3.3333', amount: '10' })
  await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3001' } })
  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).find(({ method }) => method === 'POST')!
  expect(body.details).toMatchObject([{ price: 3.3333, amount: 10 }])
})

test('a delivery still belongs to its requests after its last line is deleted', async () => {
  const page = await openWithRequests(await request())
  const { applyVouchers } = page.form
  await page.deleteOne(page.tableData[0]!)
  expect([page.tableData.length, page.form.applyVouchers]).toEqual([0, applyVouchers])
  // another warehouse loads its requested lines again
  await Promise.all([
    choose(page, '配送仓库'),
    answerDialog(SelectWarehouse, { id: '1011', name: '中心仓' }),
    answerQuestion(true),
  ])
  expect(page.tableData).toMatchObject([{ goodsItemId: '1053', count: 3 }])
})

test('asks before loading the lines again if the user has changed anything, even if it is only a price', async () => {
  const page = await openWithRequests(await request())
  const warehouse = { id: '1014', name: '周转仓', locationManage: 2, hasBatch: true, batchOutWay: { key: 'BO' } }
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, warehouse)])
  const entered = { ...page.tableData[0], price: '9', centreBatchNo: 'P1', centreLocationId: '7' }
  page.editGood(0, entered)
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, warehouse), answerQuestion(false)])
  await Promise.all([choose(page, '要货仓库'), answerDialog(SelectWarehouse, { id: '1111', name: '门店仓' })])
  expect(page.tableData).toEqual([entered])
})
