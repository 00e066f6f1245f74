import { expect, test } from 'vitest'
import { type GoodsLine, SAVE, SAVED, type VoucherHeader } from '@/common/voucher'
import SelectExpense from '@/documents/editor/SelectExpense.vue'
import ControlGood from '@/documents/goods/ControlGood.vue'
import WarehouseLocation from '@/documents/goods/WarehouseLocation.vue'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import type WarehouseTransfer from './add'
import type { WarehouseTransferPopup } from './controlGood'

const desk = useStandInServer()

const header: VoucherHeader = {
  ...{ merchantId: '111', purchaseId: '3001', orderTime: '2026-12-01' },
  ...{ transferOutId: '1111', transferOutName: '门店仓', transferInId: '1112', transferInName: '货架仓' },
}
const moving: VoucherHeader = { transferOutId: '1114', outLocationManage: 2, transferInId: '1124', inLocationManage: 2 }
const biscuit: GoodsLine = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', count: '3', price: '1.2346' }

async function createFilledDocument(more: VoucherHeader = {}, lines: GoodsLine[] = []): Promise<WarehouseTransfer> {
  const page = await openEditor<WarehouseTransfer>('stockManagament/transfersOrders')
  await page.init()
  await page.apply({ header: { ...header, ...more }, lines })
  return page
}

const pick = (page: WarehouseTransfer, label: string) =>
  page.selectDkRow(page.headerRows.find(row => row.label === label)!)

test('the two warehouses must be different; changing one clears the lines after a question', async () => {
  const page = await createFilledDocument({ orderId: '7', orderName: 'SQ7' }, [biscuit])
  await Promise.all([pick(page, '调入仓库'), answerDialog(SelectWarehouse, { id: 1111, name: '门店仓' })])
  expect([overlay.toast, page.form.transferInId, page.form.transferOutId]).toEqual([
    '调出和调入仓库不能一致',
    '1112',
    '1111',
  ])
  expect(page.tableData).toHaveLength(1)

  const cold = { id: '1113', name: '冷藏仓', locationManage: 0, hasBatch: true, batchOutWay: { key: 'BO' } }
  const out = pick(page, '调出仓库')
  await answerDialog(SelectWarehouse, cold)
  expect(await answerQuestion(true)).toBe('切换仓库会清空单据明细以及所选择的单据，是否确认切换？')
  await out
  await Promise.all([
    pick(page, '调入仓库'),
    answerDialog(SelectWarehouse, { ...cold, id: '1112', hasBatch: false }),
    answerQuestion(true),
  ])
  expect(page.form).toMatchObject({ transferOutId: '1113', hasBatch: true, transferInId: '1112', orderId: '' })
  expect([page.tableData.length, page.batches.canUserChooseBatch()]).toEqual([0, true])
})

test('the two warehouses can be swapped while there are no lines', async () => {
  const page = await createFilledDocument()
  const choose = (label: string, id: string) => Promise.all([pick(page, label), answerDialog(SelectWarehouse, { id })])
  await choose('调入仓库', '1111')
  expect([overlay.toast, page.form.transferInId, page.form.transferInName]).toEqual(['调出和调入仓库不能一致', '', ''])
  await Promise.all([choose('调出仓库', '1112'), answerQuestion(true)])
  await Promise.all([choose('调入仓库', '1111'), answerQuestion(true)])
  expect(page.form).toMatchObject({ transferOutId: '1112', transferInId: '1111' })
})

test('a scanned product gets its stock cost as price and a location in each warehouse; two products cannot share a location', async () => {
  const page = await createFilledDocument(moving, [{ ...biscuit, inLocationId: '112410', inLocationName: 'A10' }])
  page.goAdd()
  const scanned = page.scanGoods('6901100000034')
  const { popup } = (await waitForDialog(ControlGood)).props as unknown as { popup: WarehouseTransferPopup }
  popup.setInitialValues()
  const { stockCost, inLocationId = '', locationId = '' } = popup.goodMsg
  const { inLocationName, inLocationNo, locationName, locationNo } = popup.goodMsg
  expect([inLocationName, inLocationNo, locationName, locationNo]).toEqual(['A19', 'KW119', 'A26', 'KW126'])
  expect([popup.goodMsg.price, inLocationId.slice(0, 4), locationId.slice(0, 4)]).toEqual([stockCost, '1124', '1114'])
  const [{ query } = {}] = await desk.getRequests('goods/selectGoods')
  expect(query).toMatchObject({
    code: '6901100000034',
    type: 'SL_TRANSFER',
    warehouseId: '1114',
    warehouseInId: '1124',
  })
  expect(page.getProductPickerFilters()).toMatchObject({ warehouseId: '1114', warehouseInId: '1124' })

  const typed = typeIntoField(popup, 'count', '2', 'enter')
  const taken = { ...popup.goodMsg, count: '2', inLocationId: '112410', inLocationName: 'A10' }
  await answerDialog(WarehouseLocation, taken)
  const { warehouses } = (await waitForDialog(WarehouseLocation)).props as { warehouses: object[] }
  expect(overlay.toast).toBe('库位【A10】已被商品【饼干】选择，请重新选择')
  expect(warehouses).toMatchObject([
    { label: '调入仓库库位', warehouseId: '1124' },
    { label: '调出仓库库位', warehouseId: '1114' },
  ])
  await answerDialog(WarehouseLocation, { ...taken, inLocationId: '112411' })
  await typed
  dialogs[0]?.close()
  await scanned
  expect(page.tableData[1]).toMatchObject({ count: '2', inLocationId: '112411', locationId })
})

test('a line keeps its price although the amount is rounded', async () => {
  const page = await createFilledDocument({}, [{ ...biscuit, stockCost: 9 }])
  await enterLine(page, page.tableData[0]!, { count: '3' })
  expect(page.tableData).toMatchObject([{ count: '3', price: '1.2346', amount: '3.70' }])
})

test('all expenses are sent, with the method by which they are distributed, and shown again after the save', async () => {
  const page = await createFilledDocument({}, [biscuit])
  const choice = pick(page, '相关费用')
  const { costDetails } = (await waitForDialog(SelectExpense)).props as { costDetails: { name: string }[] }
  const costList = costDetails.map((cost, at) => ({ ...cost, amount: ['12.3', ''][at] ?? '0.00' }))
  await answerDialog(SelectExpense, { costList, costShareWay: 1 })
  await choice
  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).find(request => request.method === 'POST') ?? {}
  expect(body.voucher).toMatchObject({ costShareWay: 1, batchOutWay: '', state: 'NOAUDIT' })
  expect(body.voucher.costDetails.map((cost: { amount: unknown }) => cost.amount)).toEqual([12.3, 0, 0])
  const shownCosts = () => page.headerRows.find(row => row.label === '相关费用')?.getValue?.(page)
  expect([page.state, shownCosts(), page.form.costShareWay]).toEqual([SAVED, 12.3, 1])
  // some servers send the method as a string
  page.form.costShareWay = '1'
  const [, { costWay }] = await Promise.all([pick(page, '相关费用'), answerDialog(SelectExpense)])
  expect(costWay).toBe(1)
  const names = costDetails.map(({ name }) => ({ name, amount: 5 }))
  await desk.sendCommand('settings', { voucherType: 'SL_TRANSFER', settings: { costList: JSON.stringify(names) } })
  await page.init()
  expect(shownCosts()).toBe(12.3)
  // the company has deleted all kinds of expenses
  for (const costList of [null, '', '0']) {
    await desk.sendCommand('settings', { voucherType: 'SL_TRANSFER', settings: { costList } })
    await page.init()
    expect(shownCosts()).toBe(12.3)
  }
})
