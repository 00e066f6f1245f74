import { describe, expect, test } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LineField } from '@/documents/goods/line-popup'
import { overlay } from '@/platform/overlay'
import { startDelivery } from '@/rules/delivery-mode'
import { SelectCustomer, SelectSupplier, SelectWarehouse } from '@/select-model'
import { answer, openEditor, say, typeInto, useDesk } from '@/testing/desk'
import type { CollectEdit } from './collect-edit'

const desk = useDesk()

const header = { title: '周末备货', merchantId: '111', warehouseId: '1111', purchaseId: '3001' }
const goods: GoodsLine = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', deliveryMode: 3 }
const delivered: GoodsLine = { ...goods, goodsDeliveryMode: 1, centreName: '城北配送中心' }
const bought: GoodsLine = { ...goods, goodsDeliveryMode: 2, supplierId: '1', supplierName: '青禾' }

const families = { 订货采集: 'stockBookingSumOrder', 退货采集: 'stockOutSumOrder' }

async function filled(family: keyof typeof families, lines: GoodsLine[] = []) {
  const page = await openEditor<CollectEdit>(`pagesStock/${families[family]}`)
  await page.init()
  await page.apply({ header, lines })
  return page
}

async function popupOf(family: keyof typeof families, item: GoodsLine, index = 0) {
  const page = await filled(family, index < 0 ? [] : [item])
  const popup = page.control({ item, type: index < 0 ? 'add' : 'edit', index })
  popup.start()
  const type = (key: LineField, ...texts: string[]) => typeInto(popup, key, ...texts)
  const choose = (label: string) =>
    popup
      .choices()
      .find(choice => choice.label === label)
      ?.pick?.()
  return { page, popup, type, choose }
}

test.each<[GoodsLine, unknown, number | undefined, string]>([
  [{ deliveryMode: 1, deliveryPrice: 4.4, purchasePrice: 4 }, 2, 1, '4.4000'],
  [{ deliveryMode: 2, deliveryPrice: 4.4, purchasePrice: 4 }, 1, 2, '4.0000'],
  [{ deliveryMode: 3, deliveryPrice: 4.4, purchasePrice: 4 }, 1, 1, '4.4000'],
  [{ deliveryMode: 3, deliveryPrice: 4.4, purchasePrice: 4.12345 }, 2, 2, '4.1235'],
  [{ deliveryMode: 3, deliveryPrice: 4.4, purchasePrice: 4 }, '', undefined, '4.0000'],
  [{ deliveryMode: 1 }, 2, 1, '0.0000'],
])('goods %o start, usually %s, in mode %s at %s', (goods, usual, goodsDeliveryMode, price) =>
  expect(startDelivery(goods, usual)).toEqual({ goodsDeliveryMode, price }),
)

describe('the figures of a line', () => {
  const four = { ...bought, count: '4', price: '2.5000', amount: '10.00' }
  test.each<[string, GoodsLine, LineField, string[], Partial<GoodsLine>]>([
    [
      'the price follows the rounded amount',
      { ...four, price: '1.2345' },
      'count',
      ['3'],
      { price: '1.2333', amount: '3.70' },
    ],
    ['decimals stay as typed', four, 'count', ['1', '1.', '1.5'], { count: '1.5', price: '2.5000', amount: '3.75' }],
    ['an amount gives the price', four, 'amount', ['', '2', '20'], { count: '4', price: '5.0000', amount: '20' }],
    ['an amount for nothing makes it free', four, 'amount', ['0'], { price: 0, amount: '0' }],
    [
      'an amount gives a missing quantity',
      { ...four, count: 0 },
      'amount',
      ['7', '7.', '7.5'],
      { count: '3.0000', price: '2.5000' },
    ],
    ['an emptied quantity comes back', four, 'count', [''], { count: '4', price: '2.5000', amount: '10.00' }],
    [
      'a typed 0 is a quantity, and the price stays',
      four,
      'count',
      ['0'],
      { count: '0', price: '2.5000', amount: '0.00' },
    ],
  ])('%s', async (_, line, key, texts, figures) => {
    for (const family of ['订货采集', '退货采集'] as const) {
      const { page, type } = await popupOf(family, line)
      await type(key, ...texts, 'enter')
      expect(page.tableData).toMatchObject([figures])
    }
  })

  test('an emptied amount stays empty for what is typed next', async () => {
    const { popup, type } = await popupOf('订货采集', four)
    await type('amount', '')
    expect(popup.typing).toBe('')
  })

  test.each<[keyof typeof families, number, string, string]>([
    ['订货采集', 4.125, '8.25', '4.1250'],
    ['退货采集', 4.125, '8.26', '4.1300'],
    ['退货采集', 2.35, '4.70', '2.3500'],
  ])('%s: two of a supplier who asks %s cost %s', async (family, purchasePrice, amount, price) => {
    const { page, popup, choose } = await popupOf(family, { ...four, count: '2' })
    await Promise.all([
      choose('供货机构'),
      answer(SelectSupplier, { supplierId: '7', supplierName: '金穗', purchasePrice }),
    ])
    expect(popup.goodMsg).toMatchObject({ price: purchasePrice, amount })
    await popup.changeValue('enter')
    expect(page.tableData).toMatchObject([{ supplierId: '7', supplierName: '金穗', price, amount }])
  })
})

test('a line ends with a way and, if the store deals for itself, a supplier; a centre brings its own price', async () => {
  const { page, popup, type, choose } = await popupOf('退货采集', { ...goods, purchasePrice: 4 }, -1)
  popup.goodMsg.goodsDeliveryMode = undefined
  await type('count', '3', 'enter')
  expect(overlay.toast).toBe('请选择采集配送模式')
  await Promise.all([choose('本次模式'), answer(SelectCustomer, { value: '1' })])
  await type('price', 'enter')
  expect(overlay.toast).toBe('请选择供应商')
  await Promise.all([choose('本次模式'), answer(SelectCustomer, { value: '0' })])
  expect([popup.focusKey, popup.figures[1]?.typed]).toEqual(['count', false])

  const centres = choose('供货机构')
  const { valueList } = (await answer(SelectCustomer, { value: '0' })) as { valueList: { text: string }[] }
  await centres
  expect(valueList[0]?.text).toBe(popup.goodMsg.centreName)
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ goodsDeliveryMode: 1, centreName: valueList[0]?.text, count: '3' }])
  expect(Number(page.tableData[0]?.price)).not.toBe(4)
})

test('what a centre delivers counts, but costs nothing: on the screen, in the save, and after the reload', async () => {
  const page = await filled('退货采集', [
    { ...delivered, count: '3', price: '2', amount: '6.00' },
    { ...bought, count: '2', price: '5', amount: '10.00' },
    { ...bought, count: '0.3', price: '0.1', amount: '0.03' },
  ])
  const totals = [
    { label: '数量合计', text: '5.300' },
    { label: '金额合计', text: '10.03' },
  ]
  expect(page.totals).toEqual(totals)
  await page.saveOrder('NOAUDIT')
  const { voucher } = (await desk.requests('vouchers/create')).find(request => request.method === 'POST')?.body ?? {}
  expect(voucher).toMatchObject({ count: 5.3, amount: 10.03, platform: 'XCX', state: 'NOAUDIT' })
  expect([page.state, page.totals]).toEqual(['2', totals])
  expect(page.form).toMatchObject({ count: 5.3, amount: 10.03 })
})

test('an order is saved with lines without a quantity and asks at its audit; a return asks at its save', async () => {
  const lines = [
    { ...bought, count: '1', price: '5', amount: '5.00' },
    { ...delivered, count: 0 },
  ]
  const order = await filled('订货采集', lines)
  await order.saveOrder('NOAUDIT')
  expect([order.state, order.tableData.length]).toEqual(['2', 2])
  const audit = order.saveOrder('AUDIT')
  expect((await answer(GoodsNoCount, true)).title).toBe('订货')
  expect(await say(true)).toContain('确定审核')
  await audit
  expect([order.state, order.tableData.length]).toEqual(['3', 1])

  const back = await filled('退货采集', lines)
  await Promise.all([back.saveOrder('NOAUDIT'), answer(GoodsNoCount)])
  expect([back.state, back.selectId]).toEqual(['1', ''])
})

test('another warehouse clears an order after a question, and leaves a return as it is', async () => {
  const pick = async (page: CollectEdit, id: string) => {
    const row = page.headerRows.find(row => row.label === '采集仓库')
    if (row) await Promise.all([page.selectDkRow(row), answer(SelectWarehouse, { id, name: '仓', locationManage: 2 })])
  }
  const order = await filled('订货采集', [bought])
  await pick(order, '1111')
  expect(order.tableData).toHaveLength(1)
  await Promise.all([pick(order, '1114'), say(true)])
  expect([order.tableData.length, order.form.warehouseId]).toEqual([0, '1114'])

  const back = await filled('退货采集', [bought])
  await pick(back, '1114')
  expect([back.tableData.length, back.form.warehouseId, back.locationSides()]).toEqual([1, '1114', []])
})
