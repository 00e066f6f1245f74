import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { APPROVE, type GoodsLine, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import ChangedProductsDialog from '@/documents/goods/DkCkOdGoods.vue'
import { overlay } from '@/platform/overlay'
import { SelectCustomer, SelectWarehouse } from '@/select-model'
import { answerDialog, answerQuestion, enterLine, openEditor, useStandInServer } from '@/testing/desk'
import type StockAdjustment from './add'

const desk = useStandInServer()

test('adjustments use their own server path, and cannot take more than the stock', async () => {
  const page = await openEditor<StockAdjustment>('stockManagament/stockAdjust')
  await page.init()
  await page.apply({ header: { warehouseId: '1111', warehouseName: '门店仓', purchaseId: '3001' } })
  page.goAdd()
  expect(overlay.toast).toBe('请选择调整类型')
  const type = page.headerRows[1]!
  const row = (type: string) => ({ type, text: type, orderType: 2, storeType: 1 })
  await Promise.all([page.selectDkRow(type), answerDialog(SelectCustomer, row('MINUSSTORE'))])
  page.goAdd()

  const query = { keyword: '100001', warehouseId: '1111' }
  const goods = (await $http.get<{ content: GoodsLine[] }>('goods/getOutGoodss', query)).content!.content[0]!
  const item = { ...goods, price: undefined, sysStockCount: goods.stockCount }
  // a typed price stays although the amount is rounded; a typed amount changes the price
  await enterLine(page, item, { price: '1.2346', count: '3' })
  expect(page.tableData).toMatchObject([{ count: '3', price: '1.2346', amount: '3.70', stockCount: 3 }])
  await enterLine(page, page.tableData[0]!, { amount: '6' })
  expect(Number(page.tableData[0]?.price)).toBe(2)

  page.editGood(0, { ...page.tableData[0], count: '9999' })
  expect(page.getLineColourClass(page.tableData[0]!)).toBe('missing')
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请检查单据第1个商品,调整数量不能大于库存数量!')
  page.editGood(0, { ...page.tableData[0], count: '3' })
  await page.saveOrder(SAVE)
  expect([page.state, page.tableData[0]?.price, page.form.state]).toEqual([SAVED, '2.00', 'NOAUDIT'])
  const sent = (await desk.getRequests('storeAdjustOrders/create')).filter(request => request.method === 'POST')
  expect(sent[0]?.body).toMatchObject({
    state: 'NOAUDIT',
    ...{ type: 'MINUSSTORE', orderType: 2, storeType: 1 },
    detailList: [{ priceYuan: '2.00', count: '3' }],
  })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.state, page.form.state, Number(page.tableData[0]?.price)]).toEqual([READ_ONLY, 'AUDIT', 2])
})

test('opening and confirming a saved line keeps its exact price', async () => {
  const page = await openEditor<StockAdjustment>('stockManagament/stockAdjust')
  await page.init()
  page.tableData = [{ goodsItemId: '1041', count: 480, giftCount: 2, ratio: 12, price: 7.7083, amount: 3700 }]
  await enterLine(page, page.tableData[0]!)
  await enterLine(page, page.tableData[0]!, { count: '240' })
  // the stock changes by 242 boxes of 12 pieces
  expect(page.tableData).toMatchObject([{ price: '7.70833333', amount: '1850.00', stockCount: 2904 }])
})

test('the stock of the old warehouse no longer limits a line after a change of warehouse', async () => {
  const page = await openEditor<StockAdjustment>('stockManagament/stockAdjust')
  await page.init()
  const lines = [{ goodsItemId: '1041', locationId: 'A1', count: 3, sysStockCount: 2, giftCount: 1, unit: '盒' }]
  await page.apply({ header: { warehouseId: '1111', type: 'GIFTOUT' }, lines })
  const choose = (id: string) =>
    Promise.all([page.selectDkRow(page.headerRows[0]!), answerDialog(SelectWarehouse, { id, name: '' })])
  const shown = () => page.tableData.map(line => [page.getLineColourClass(line), page.getUnitText(line)])
  await choose('1111')
  expect([shown(), page.tableData[0]?.locationId]).toEqual([[['missing', '盒[1.000]']], 'A1'])
  await choose('1112')
  expect([shown(), page.tableData[0]?.locationId]).toEqual([[['', '盒[1.000]']], ''])
})

/** Opens a saved adjustment. The server's response, which comes when the editor loads it, also contains `reply`. */
async function openWithReply(reply: object) {
  const details = [{ goodsId: '1001', goodsItemId: '1041', name: '饼干', count: 1 }]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_STORE_ADJUST', voucher: {}, details })
  await desk.sendCommand('on', { path: 'storeAdjustOrders/create', reply, merge: true })
  return openEditor<StockAdjustment>('stockManagament/stockAdjust', { id })
}

test('a response without lines counts as a failed load, because a save would delete the lines', async () => {
  const page = await openWithReply({ content: { detailList: null } })
  expect([await page.init(), page.loading, await page.init(), page.loading]).toEqual([false, 'failed', true, 'done'])
})

test('an opened adjustment shows which products have changed', async () => {
  const reply = { content: { changeData: { dels: [{ id: '1001' }] } } }
  const page = await openWithReply(reply)
  const [shown] = await Promise.all([answerDialog(ChangedProductsDialog), page.init()])
  expect(shown).toMatchObject(reply.content)
})

test('if a server task is still saving an opened adjustment, the user sees its result', async () => {
  const page = await openWithReply({ content: { taskId: '55' } })
  const failure = { status: 2000, content: { code: -1, msg: '库存不足' } }
  await desk.sendCommand('on', { path: 'fetchTaskProcess', reply: failure })
  await page.init()
  await vi.waitFor(() => expect(overlay.toast).toBe('库存不足'))
})

test('quantities in boxes are compared with the stock in base units; an unknown stock is no limit', async () => {
  const voucher = { merchantId: '111', warehouseId: '1111', purchaseId: '1', type: 'MINUSSTORE' }
  const details = [{ goodsItemId: '1046', ratio: 24, count: 2, sysStockCount: 47 }]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_STORE_ADJUST', voucher, details })
  const page = await openEditor<StockAdjustment>('stockManagament/stockAdjust', { id })
  await page.init()
  const [line] = page.tableData as [GoodsLine]
  expect(
    [line, { ...line, sysStockCount: 48 }, { ...line, sysStockCount: null }].map(one => page.getLineColourClass(one)),
  ).toEqual(['missing', '', ''])
  // only some types of adjustments reduce the stock
  const colours = ['YICHUOUT', 'LINGYONGOUT', 'MINUSSTORE', 'GIFTOUT', 'ADDSTORE'].map(type => {
    page.form.type = type
    return page.getLineColourClass(line)
  })
  expect(colours).toEqual(['missing', 'missing', 'missing', 'missing', ''])
})

test.each([
  [SAVE, '4'],
  [APPROVE, 1],
] as const)(
  '%s: if a colleague approves the document during the server task, the user is told and keeps their changes',
  async (action, count) => {
    const voucher = { merchantId: '111', warehouseId: '1111', purchaseId: '1', type: 'ADDSTORE' }
    const details = [{ goodsItemId: '1041', count: 1 }]
    const { id } = await desk.sendCommand('document', { voucherType: 'SL_STORE_ADJUST', voucher, details })
    const page = await openEditor<StockAdjustment>('stockManagament/stockAdjust', { id })
    await page.init()
    if (action === SAVE) page.editGood(0, { ...page.tableData[0], count })
    const failed = { status: 2000, content: { code: -1, msg: '单据已审核，不能修改' } }
    await desk.sendCommand('on', { path: 'fetchTaskProcess', reply: failed, delay: 300 })
    const sent = page.saveOrder(action)
    if (action === APPROVE) await answerQuestion(true)
    await vi.waitFor(() => expect(page.serverTask).toBeDefined())
    const reply = { content: { storeOutInOrder: { state: { key: 'AUDIT' } } } }
    await desk.sendCommand('on', { path: 'storeAdjustOrders/create', reply, merge: true, times: 2 })
    expect(await answerQuestion(true)).toBe(
      action === SAVE ? '单据已审核，未保存的内容仅供查看' : '单据在上次保存后有变动',
    )
    await sent
    expect([page.state, page.tableData[0]?.count, overlay.toast]).toEqual([READ_ONLY, count, failed.content.msg])
  },
)
