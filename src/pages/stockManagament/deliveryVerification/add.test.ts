import { expect, test } from 'vitest'
import { APPROVE, EDITING, type GoodsLine, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import { overlay } from '@/platform/overlay'
import { scanner } from '@/platform/scanner'
import { SelectWarehouse } from '@/select-model'
import { answerDialog, answerQuestion, openEditor, typeIntoField, useStandInServer } from '@/testing/desk'
import type SalePickUp from './add'

const desk = useStandInServer()

/** Creates two sales in the store 人民路店 and opens a new document. Some products of the first sale have already been picked up. */
async function opened() {
  const merchantId = '111'
  const sale = (takeCode: string, details: GoodsLine[]) =>
    desk.sendCommand('document', { voucherType: 'SL_SALE', voucher: { merchantId, takeCode, state: 'AUDIT' }, details })
  const { id } = await sale('A1', [
    { goodsItemId: '1043', count: 5, totalCount: 60 },
    { goodsItemId: '1044', count: 2 },
  ])
  await sale('B2', [{ goodsItemId: '1045', count: 1 }])
  const fetched = [{ goodsItemId: '1043', count: 3 }]
  const voucher = { merchantId, saleVoucherId: id, state: 'AUDIT' }
  await desk.sendCommand('document', { voucherType: 'SL_SALE_TAKE_VOUCHER', voucher, details: fetched })

  const page = await openEditor<SalePickUp>('stockManagament/deliveryVerification')
  await page.init()
  await page.apply({ header: { merchantId, warehouseId: '1111', purchaseId: '3001' } })
  return page
}

const field = (page: SalePickUp) => page.headerRows.find(row => row.label === '核销码')!
const counts = (page: SalePickUp) => page.tableData.map(line => [line.saleCount, line.count])

test('going to the lines loads the products of a typed code, with the quantities that can still be picked up', async () => {
  const page = await opened()
  field(page).setValue?.(page, 'A1 ')
  expect([page.state, page.form.takeCode]).toEqual([EDITING, undefined])
  const order = { billNo: 'XS77', saleTime: '2026-12-01 08:05' }
  await desk.sendCommand('on', { path: 'queryOrderByTakeCode', merge: true, reply: { content: { order } } })
  await page.goAdd()
  expect([page.hasEntry, counts(page)]).toEqual([
    false,
    [
      [5, 2],
      [2, 2],
    ],
  ])
  // the sale's quantity in base units is removed, because it includes the products that were already picked up
  expect(page.tableData[0]?.totalCount).toBeUndefined()

  const popup = page.control({ item: page.tableData[0]!, type: 'edit', index: 0 })
  await typeIntoField(popup, 'count', '0', 'enter')
  expect([overlay.toast, counts(page)[0]]).toEqual(['提货数量不能为0!', [5, 2]])
  await typeIntoField(popup, 'count', '1', 'enter')
  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).find(({ method }) => method === 'POST') ?? {}
  expect(body.voucher).toMatchObject({
    ...{ takeCode: 'A1', saleVoucherType: 'SL_SALE', platform: 'XCX', saleTime: '2026-12-01 08:05:00' },
    ...{ saleVoucherNo: 'XS77', orderNo: 'XS77' },
  })
  // looking up an empty code changes nothing
  field(page).setValue?.(page, '')
  await field(page).buttons?.[0]?.run(page)
  expect([page.state, page.hasUnsavedChanges]).toEqual([SAVED, false])
  // the products of the next customer need a new document
  field(page).setValue?.(page, 'B2')
  const next = field(page).buttons?.[0]?.run(page)
  expect(await answerQuestion(false)).toBe(`单据${page.form.no}会保留上次保存的内容，并另建新单据，是否继续?`)
  await next
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.state, counts(page)[0]]).toEqual([READ_ONLY, [5, '1']])
})

test('looking up the same code again subtracts what a colleague has handed out in the meantime', async () => {
  const page = await opened()
  field(page).setValue?.(page, 'A1')
  await page.goAdd()
  await page.saveOrder(SAVE)
  const { id, no, saleVoucherId } = page.form
  await page.apply({ header: { remark: '代领' } })
  const voucher = { merchantId: '111', saleVoucherId, state: 'AUDIT' }
  await desk.sendCommand('document', {
    voucherType: 'SL_SALE_TAKE_VOUCHER',
    voucher,
    details: [{ goodsItemId: '1043', count: 2 }],
  })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(overlay.toast).toContain('提货数量大于可提数量')
  await Promise.all([field(page).buttons?.[0]?.run(page), answerQuestion(true)])
  expect([counts(page)[0], page.form]).toMatchObject([[5, 0], { id, no, remark: '代领' }])
})

test('code and lines only change together', async () => {
  const page = await opened()
  const look = (code: string) => {
    scanner.scan = async () => code
    return field(page).buttons?.[1]?.run(page)
  }
  const held = () => [field(page).getValue?.(page), page.form.takeCode, page.tableData.length]
  // the user can correct a mistyped code
  await look('C3')
  expect([overlay.toast, ...held()]).toEqual(['核销码不存在', 'C3', undefined, 0])
  await look('A1')
  await look('C3')
  expect([overlay.toast, ...held()]).toEqual(['核销码不存在', 'A1', 'A1', 2])
  await Promise.all([look('B2'), answerQuestion(false)])
  expect(held()).toEqual(['A1', 'A1', 2])
  await Promise.all([look('B2'), answerQuestion(true)])
  expect(held()).toEqual(['B2', 'B2', 1])

  // a mistyped code does not open the lines of the previous code
  field(page).setValue?.(page, 'C3')
  await page.goAdd()
  expect([page.hasEntry, ...held()]).toEqual([true, 'B2', 'B2', 1])
  // neither does an empty code
  field(page).setValue?.(page, '')
  await page.goAdd()
  expect([page.hasEntry, overlay.toast]).toEqual([true, '请输入核销码'])
})

test('a remark that was typed before the first lookup stays; the next code brings the remark of its sale', async () => {
  const page = await opened()
  const remarks = async (code: string, typed?: string) => {
    const reply = { content: { order: { remark: `${code}的备注` } } }
    await desk.sendCommand('on', { path: 'queryOrderByTakeCode', merge: true, reply })
    field(page).setValue?.(page, code)
    if (typed) await page.apply({ header: { remark: typed } })
    await Promise.all([page.goAdd(), page.tableData.length > 0 && answerQuestion(true)])
    return page.form.remark
  }
  expect(await remarks('A1', '代领')).toBe('代领')
  expect(await remarks('B2')).toBe('B2的备注')
})

test('if choosing another warehouse has removed the lines, the button for the lines loads them again', async () => {
  const page = await opened()
  field(page).setValue?.(page, 'B2')
  await page.goAdd()
  await page.goBack()
  const row = page.headerRows.find(row => row.label === '提货仓库')!
  await Promise.all([
    page.selectDkRow(row),
    answerDialog(SelectWarehouse, { id: '1114', locationManage: 2 }),
    answerQuestion(true),
  ])
  expect([page.tableData.length, page.form.takeCode]).toEqual([0, 'B2'])
  // until the lines are loaded, a message tells why they are missing
  for (const [reply, said] of [
    [{ success: false, message: '核销码已过期' }, '核销码已过期'],
    [{ success: true, content: { order: {}, details: [] } }, '未查询到商品：B2'],
  ] as const) {
    await desk.sendCommand('on', { path: 'queryOrderByTakeCode', reply })
    await page.goAdd()
    expect([overlay.toast, page.hasEntry]).toEqual([said, true])
  }
  await page.goAdd()
  expect([page.hasEntry, counts(page)]).toEqual([false, [[1, 1]]])
})

test('a code that the server sends as a number opens its lines', async () => {
  const voucher = { merchantId: '111', warehouseId: '1111', purchaseId: '3001', takeCode: 123456 }
  const details = [{ goodsItemId: '1043', count: 3 }]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_SALE_TAKE_VOUCHER', voucher, details })
  const page = await openEditor<SalePickUp>('stockManagament/deliveryVerification', { id })
  await page.init()
  await page.goAdd()
  expect(page.hasEntry).toBe(false)
})
