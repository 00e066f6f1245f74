import { expect, test } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import { overlay } from '@/platform/overlay'
import { scanner } from '@/platform/scanner'
import { SelectWarehouse } from '@/select-model'
import { answer, openEditor, say, typeInto, useDesk } from '@/testing/desk'
import type PickUp from './add'

const desk = useDesk()

/** Two sales of 人民路店, and what of the first one was fetched before. */
async function opened() {
  const merchantId = '111'
  const sale = (takeCode: string, details: GoodsLine[]) =>
    desk.order('document', { voucherType: 'SL_SALE', voucher: { merchantId, takeCode, state: 'AUDIT' }, details })
  const { id } = await sale('A1', [
    { goodsItemId: '1043', count: 5 },
    { goodsItemId: '1044', count: 2 },
  ])
  await sale('B2', [{ goodsItemId: '1045', count: 1 }])
  const fetched = [{ goodsItemId: '1043', count: 3 }]
  const voucher = { merchantId, saleVoucherId: id, state: 'AUDIT' }
  await desk.order('document', { voucherType: 'SL_SALE_TAKE_VOUCHER', voucher, details: fetched })

  const page = await openEditor<PickUp>('stockManagament/deliveryVerification')
  await page.init()
  await page.apply({ header: { merchantId, warehouseId: '1111', purchaseId: '3001' } })
  return page
}

const field = (page: PickUp) => page.headerRows.find(row => row.label === '核销码')!
const counts = (page: PickUp) => page.tableData.map(line => [line.saleCount, line.count])

test('a typed code brings its goods on the way to them, as many as it still allows', async () => {
  const page = await opened()
  field(page).write?.(page, 'A1 ')
  expect([page.state, page.form.takeCode]).toEqual(['1', undefined])
  await page.goAdd()
  expect([page.hasEntry, counts(page)]).toEqual([
    false,
    [
      [5, 2],
      [2, 2],
    ],
  ])

  const popup = page.control({ item: page.tableData[0]!, type: 'edit', index: 0 })
  await typeInto(popup, 'count', '0', 'enter')
  expect([overlay.toast, counts(page)[0]]).toEqual(['提货数量不能为0!', [5, 2]])
  await typeInto(popup, 'count', '1', 'enter')
  await page.saveOrder('NOAUDIT')
  const { body } = (await desk.requests('vouchers/create')).find(({ method }) => method === 'POST') ?? {}
  expect(body.voucher).toMatchObject({ takeCode: 'A1', saleVoucherType: 'SL_SALE', platform: 'XCX' })
  // a look for no code at all changes nothing
  field(page).write?.(page, '')
  await field(page).buttons?.[0]?.run(page)
  expect([page.state, page.unsaved]).toEqual(['2', false])
  await Promise.all([page.saveOrder('AUDIT'), say(true)])
  expect([page.state, counts(page)[0]]).toEqual(['3', [5, '1']])
})

test('goods and code change together, or not at all', async () => {
  const page = await opened()
  const look = (code: string) => {
    scanner.scan = async () => code
    return field(page).buttons?.[1]?.run(page)
  }
  const held = () => [field(page).value?.(page), page.form.takeCode, page.tableData.length]
  await look('A1')
  await look('C3')
  expect([overlay.toast, ...held()]).toEqual(['核销码不存在', 'A1', 'A1', 2])
  await Promise.all([look('B2'), say(false)])
  expect(held()).toEqual(['A1', 'A1', 2])
  await Promise.all([look('B2'), say(true)])
  expect(held()).toEqual(['B2', 'B2', 1])

  // a mistyped code does not lead to the goods of the last one
  field(page).write?.(page, 'C3')
  await page.goAdd()
  expect([page.hasEntry, ...held()]).toEqual([true, 'B2', 'B2', 1])
  // nor does an emptied one
  field(page).write?.(page, '')
  await page.goAdd()
  expect([page.hasEntry, overlay.toast]).toEqual([true, '请输入核销码'])
})

test('goods that went with their warehouse come back with the next step', async () => {
  const page = await opened()
  field(page).write?.(page, 'B2')
  await page.goAdd()
  const row = page.headerRows.find(row => row.label === '提货仓库')!
  await Promise.all([page.selectDkRow(row), answer(SelectWarehouse, { id: '1114', locationManage: 2 }), say(true)])
  expect([page.tableData.length, page.form.takeCode]).toEqual([0, 'B2'])
  await page.goAdd()
  expect(counts(page)).toEqual([[1, 1]])
})
