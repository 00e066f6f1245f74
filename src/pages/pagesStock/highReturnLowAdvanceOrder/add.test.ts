import { describe, expect, test } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LineField } from '@/documents/goods/line-popup'
import { overlay } from '@/platform/overlay'
import { answer, openEditor, say, typeInto, useDesk } from '@/testing/desk'
import type HighReturnLowAdvanceOrder from './add'

const desk = useDesk()

const header = { title: '厂家调价', merchantId: '111', warehouseId: '1111', supplierId: '2003', purchaseId: '3001' }
const biscuits: GoodsLine = {
  goodsId: '1003',
  goodsItemId: '1043',
  no: '100003',
  name: '饼干',
  ratio: 12,
  supplierIds: '2003',
}
const three = { ...biscuits, count: 3, outPrice: 2.5, outAmount: 7.5, inPrice: 2, inAmount: 6 }

async function filled(lines: readonly GoodsLine[] = []) {
  const page = await openEditor<HighReturnLowAdvanceOrder>('pagesStock/highReturnLowAdvanceOrder')
  await page.init()
  await page.apply({ header, lines })
  return page
}

describe('one quantity at two prices', () => {
  const odd = { ...three, outPrice: 1.2345, outAmount: 3.7 }
  test.each<[string, GoodsLine, LineField, string[], Partial<GoodsLine>]>([
    [
      'both amounts follow the quantity',
      three,
      'count',
      ['4'],
      { totalCount: '48.0000', outAmount: '10.00', inAmount: '8.00' },
    ],
    [
      'a typed price moves its side only',
      three,
      'inPrice',
      ['1.005'],
      { outPrice: 2.5, outAmount: '7.50', inAmount: '3.02' },
    ],
    [
      'a typed amount gives its price',
      three,
      'outAmount',
      ['10'],
      { outPrice: '3.3333', outAmount: '10', inPrice: 2, inAmount: 6 },
    ],
    ["a batch's cost stays", { ...three, price: 1.8, amount: 7.5 }, 'count', ['4'], { price: 1.8 }],
    ['a price that cents cannot show stays', odd, 'outAmount', [], { outPrice: 1.2345, outAmount: 3.7 }],
    ['an emptied price comes back', three, 'outPrice', [''], { outPrice: 2.5, outAmount: '7.50' }],
    [
      'goods for nothing keep their price of 0',
      { ...three, inPrice: 0, inAmount: 0 },
      'count',
      ['2'],
      { inPrice: 0, inAmount: '0.00' },
    ],
  ])('%s', async (_, line, key, texts, figures) => {
    const page = await filled([line])
    const popup = page.control({ item: line, type: 'edit', index: 0 })
    popup.start()
    await typeInto(popup, key, ...texts, 'enter')
    expect(page.tableData).toMatchObject([figures])
  })

  test('a typed amount outlives what is typed on the other side', async () => {
    const popup = (await filled([three])).control({ item: three, type: 'edit', index: 0 })
    await typeInto(popup, 'inAmount', '9')
    await typeInto(popup, 'outPrice', '4', 'enter')
    expect(popup.goodMsg).toMatchObject({ outAmount: '12.00', inPrice: '3.0000', inAmount: '9.00' })
  })

  test.each<[GoodsLine, string, unknown]>([
    [{ activityPrice: -1, cost: 4.2, purchasePrice: 5 }, 'STOCK_COST', 4.2],
    [{ activityPrice: 3.5, cost: 4.2, purchasePrice: 5 }, 'STOCK_COST', 3.5],
    [{ activityPrice: -1, purchasePrice: 5 }, 'NEW_PURCHASE_PRICE', 5],
  ])('both sides of %o start on %s at %s', async (prices, supPriceSetting, price) => {
    const page = await filled()
    await page.apply({ settings: { supPriceSetting } })
    const popup = page.control({ item: { ...biscuits, ...prices }, type: 'add', index: -1 })
    popup.start()
    expect(popup.goodMsg).toMatchObject({ outPrice: price, inPrice: price })
  })
})

test('3 at 2.50 and 2.00 are 7.50 and 6.00: on the screen, in the save, and after the reload', async () => {
  const page = await filled([three, { ...biscuits, count: 0 }])
  const totals = ['3.000', '7.50', '6.00']
  expect(page.totals.map(total => total.text)).toEqual(totals)
  const saved = page.saveOrder('NOAUDIT')
  expect((await answer(GoodsNoCount, true)).title).toBe('退货')
  await saved
  const { body } = (await desk.requests('vouchers/create')).find(request => request.method === 'POST') ?? {}
  expect(body.details).toMatchObject([{ count: 3, outAmount: 7.5, inAmount: 6 }])
  expect(body.voucher).toMatchObject({ platform: 'XCX', state: 'NOAUDIT', batchOut: 'CK' })
  expect([page.state, ...page.totals.map(total => total.text)]).toEqual(['2', ...totals])
})

test("all of a supplier's goods come without prices; a line gets them when it is opened", async () => {
  const page = await filled()
  await page.addTestData()
  expect(page.tableData.length).toBeGreaterThan(10)
  const item = page.tableData[0] ?? {}
  expect([item.count, page.lineFigures(item), page.moreFigures(item)]).toEqual([
    0,
    ['0.000', '0.0000', '0.0000'],
    [['', '0.00', '0.00']],
  ])
  const popup = page.control({ item, type: 'edit', index: 0 })
  popup.start()
  await typeInto(popup, 'count', '2', 'enter')
  expect(Number(page.tableData[0]?.outPrice)).toBeGreaterThan(0)
  expect(Number(page.tableData[0]?.outAmount)).toBeCloseTo(2 * Number(page.tableData[0]?.outPrice), 2)
})

test('once a task has approved the document, its prices may become the usual ones', async () => {
  const page = await filled([three])
  await page.saveOrder('NOAUDIT')
  await desk.order('task', { on: 'audit', polls: 0 })
  const audited = page.saveOrder('AUDIT')
  await say(true)
  await audited
  expect(await say(true)).toBe('是否将本次明细中的商品采购进价调整为默认进货价')
  await expect.poll(() => overlay.toast).toContain('默认进货价')
  expect(page.state).toBe('3')
})
