import { describe, expect, test } from 'vitest'
import type { GoodsLine, VoucherHeader, VoucherSettings } from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { overlay } from '@/platform/overlay'
import { payDate } from '@/rules/pay-date'
import { SelectDocuments, SelectSupplier } from '@/select-model'
import { answer, enterLine, openEditor, openLine, say, type Typed, useDesk } from '@/testing/desk'
import type StockOutOrder from './add'

const desk = useDesk()

const header = {
  supplierId: '2001',
  merchantId: '111',
  warehouseId: '1111',
  purchaseId: '3001',
  paymentTime: '2026-12-31',
}
const coldStore = { warehouseId: '1113', hasBatch: true, warehouseBatchOutWay: 'CK' }
const biscuit: GoodsLine = { goodsId: '1003', goodsItemId: '1043', no: '100003', name: '饼干', supplierIds: '2001' }

async function filled(lines: GoodsLine[] = [], settings: VoucherSettings = {}, more: VoucherHeader = {}) {
  const page = await openEditor<StockOutOrder>('pagesStock/stockOutOrder')
  await page.init()
  await page.apply({ header: { ...header, ...more }, lines, settings })
  return page
}

const choose = (page: StockOutOrder, label: string) =>
  page.selectDkRow(page.headerRows.find(row => row.label === label) as never)

const saveBody = async () =>
  (await desk.requests('vouchers/create')).filter(request => request.method === 'POST').at(-1)?.body

describe('the figures of a returned line', () => {
  const five = { ...biscuit, count: 5, price: 2, amount: 10 }
  test.each<{ what: string; typed: Typed; gives: GoodsLine }>([
    {
      what: 'an emptied quantity comes back',
      typed: { count: ['3', ''] },
      gives: { count: 5, price: '2.0000', amount: 10 },
    },
    {
      what: 'the cents of a quantity make no other price',
      typed: { price: '1.3333' },
      gives: { price: '1.3333', amount: '6.67' },
    },
    { what: 'a typed amount gives the price', typed: { amount: '7' }, gives: { price: '1.4000', amount: '7' } },
  ])('$what', async ({ typed, gives }) => {
    const page = await filled([five])
    await enterLine(page, five, typed)
    expect(page.tableData).toMatchObject([gives])
  })

  test.each([
    ['NEW_PURCHASE_PRICE', 4.2],
    ['STOCK_COST', 5],
    ['', 7],
  ])('a new line starts from %s, never from a promotion', async (supPriceSetting, price) => {
    const page = await filled([], { supPriceSetting, priceSetting: '' })
    const goods = { ...biscuit, activityPrice: 1, newPurchasePrice: 4.2, cost: 0, purchasePrice: 5, price: 7 }
    const { goodMsg, figures } = openLine(page, goods)
    expect(goodMsg).toMatchObject({ price, oldprice: price })
    expect(goodMsg).not.toHaveProperty('goodsType')
    // not knowing how many there are isn't knowing of none
    expect(figures[0]).toMatchObject({ label: '库存数量' })
    expect(figures[0]?.show(undefined)).toBe('--')
    // pieces in stock stand beside boxes that go back
    expect(openLine(page, { ...goods, ratio: 24 }).figures[0]?.show(36)).toBe('1.50')
  })
})

describe('from a receipt', () => {
  async function from(settings: VoucherSettings = {}) {
    const { id, no } = await desk.order('document', {
      voucherType: 'SL_STORE_IN',
      voucher: { supplierId: '2005', merchantId: '111', warehouseId: '1113', state: 'AUDIT' },
      details: [{ goodsItemId: '1043', count: 10, price: 4 }],
    })
    const page = await filled([{ ...biscuit, count: '1' }], settings)
    const pick = async () => {
      const picked = choose(page, '入库单')
      await answer(SelectDocuments, [{ id, no }])
      return picked
    }
    return { page, pick, no }
  }

  test('header, prices and lines come with it, or nothing does', async () => {
    const { page, pick, no } = await from()
    await desk.order('on', { path: 'update', reply: { status: 500, message: '单据已作废' } })
    await pick()
    expect([overlay.toast, page.form.storeInVoucherId, page.form.warehouseId]).toEqual([
      '单据已作废',
      undefined,
      '1111',
    ])

    const picked = pick()
    expect(await say(true)).toBe('切换入库单会清空单据明细，是否确认切换？')
    await picked
    expect(page.form).toMatchObject({
      ...{ storeInVoucherNo: no, supplierId: '2005', paymentTime: payDate('DATE', 5) },
      ...{ warehouseName: '冷藏仓', hasBatch: true },
    })
    expect(page.tableData).toMatchObject([{ count: 10, saleCount: 10, price: 4 }])
    expect([page.hidesPicker, page.inDocument]).toEqual([true, false])
    expect([page.mayDelete(page.tableData[0]!), page.mayDelete(biscuit)]).toEqual([true, true])
    await page.apply({ settings: { storeOutOrderInGoodsDelete: false, storeOutOrderInGoodsAdd: true } })
    expect([page.mayDelete(page.tableData[0]!), page.mayDelete(biscuit), page.hidesPicker]).toEqual([
      false,
      true,
      false,
    ])
  })

  test('all that came costs what the receipt says, also once the quantity was put right', async () => {
    const { id, no } = await desk.order('document', {
      voucherType: 'SL_STORE_IN',
      voucher: { ...header, state: 'AUDIT' },
      details: [
        { goodsItemId: '1043', count: 480, price: 7.7083, amount: 3700 },
        { goodsItemId: '1041', count: 400, price: 0.0123, amount: 4.92 },
      ],
    })
    const page = await filled()
    await Promise.all([choose(page, '入库单'), answer(SelectDocuments, [{ id, no }])])
    for (const count of ['1', '480']) await enterLine(page, page.tableData[0]!, { count })
    for (const count of ['1', '400']) await enterLine(page, page.tableData[1]!, { count })
    expect(page.tableData.map(line => page.lineFigures(line).slice(1))).toEqual([
      ['7.7083', '3700.00'],
      ['0.0123', '4.92'],
    ])
    // a price that the user has typed is his
    await enterLine(page, page.tableData[1]!, { price: '0.02' })
    expect(page.tableData[1]).toMatchObject({ price: '0.0200', amount: '8.00' })
  })

  test('a return of none, which some servers say with a 0, takes whatever the catalogue has', async () => {
    const voucher = { ...header, storeInVoucherId: '0', state: 'NOAUDIT' }
    const { id } = await desk.order('document', { voucherType: 'SL_STORE_OUT', voucher, details: [biscuit] })
    const page = await openEditor<StockOutOrder>('pagesStock/stockOutOrder', { id })
    await page.init()
    expect(page.hidesPicker).toBe(false)
  })

  test("without leave to read the supplier's record the goods come all the same, and his terms are left open", async () => {
    const { page, pick } = await from()
    await page.apply({ header: { paymentTime: '2026-01-01' }, settings: { supPriceSetting: 'STOCK_COST' } })
    // without an answer nobody knows that: all stays as it was
    for (const lost of [{ refuse: true }, { body: '<html>Bad Gateway</html>' }]) {
      await desk.order('on', { path: 'base/suppliers', ...lost })
      await pick()
      expect([page.form.paymentTime, page.settingForm.supPriceSetting]).toEqual(['2026-01-01', 'STOCK_COST'])
      expect([overlay.toast, page.form.storeInVoucherId]).toEqual(['请求失败', undefined])
    }
    await desk.order('on', { path: 'base/suppliers', reply: { status: 500, message: '没有权限' } })
    await Promise.all([pick(), say(true)])
    expect(page.form).toMatchObject({ supplierId: '2005', supplierName: '青禾百货有限公司', paymentTime: '' })
    expect([page.tableData.length, page.settingForm.supPriceSetting]).toEqual([1, ''])
  })

  test.each([
    [false, 1],
    [true, 0],
  ])(
    "another supplier takes the receipt's name away; with the goods locked to him (%s) its lines too",
    async (storeoutLockSupplierGoods, left) => {
      const { page, pick } = await from({ storeoutLockSupplierGoods })
      await Promise.all([pick(), say(true)])
      const row = {
        id: '2001',
        name: '云岭',
        balanceMode: 'OTHER',
        settlePeriod: 12,
        storeOutPrice: 'GOODS_FUTURE_PRICE',
      }
      // the same one again changes nothing, in whatever form his id comes
      await Promise.all([choose(page, '供应商'), answer(SelectSupplier, { ...row, id: 2005 })])
      expect([page.tableData.length, page.form.storeInVoucherId]).toEqual([1, expect.stringMatching(/./)])
      const { storeInVoucherNo } = page.form
      for (const sure of [false, true]) {
        expect(page.form).toMatchObject({ supplierId: '2005', storeInVoucherNo })
        const picked = choose(page, '供应商')
        await answer(SelectSupplier, row)
        expect(await say(sure)).toBe(
          storeoutLockSupplierGoods
            ? '切换供应商会清空单据明细，是否确认切换？'
            : `将解除与入库单【${storeInVoucherNo}】的关联，商品明细会保留，是否继续?`,
        )
        await picked
      }
      expect([page.tableData.length, page.form.storeInVoucherId, page.form.supplierId]).toEqual([left, '', '2001'])
      expect(page.form.paymentTime).toBe(payDate('OTHER', 12))
      expect(page.settingForm.supPriceSetting).toBe('GOODS_FUTURE_PRICE')
      // for good: the former one doesn't bring it back
      const back = choose(page, '供应商')
      await answer(SelectSupplier, { ...row, id: '2005' })
      await back
      expect(page.form.storeInVoucherNo).toBe('')
    },
  )
})

test.each<{ what: string; batch?: GoodsLine; batchOut?: string; refusal?: string }>([
  { what: 'no batch', refusal: '商品[饼干],未选择批次号' },
  {
    what: 'more than the batch holds',
    batch: { batchNo: 'P1', batchStockCount: '9' },
    refusal: '商品[饼干],退货数量不能大于批次库存量',
  },
  {
    what: 'an empty batch',
    batch: { batchNo: 'P1', batchStockCount: 0 },
    refusal: '商品[饼干],退货数量不能大于批次库存量',
  },
  { what: 'a batch of unknown stock', batch: { batchNo: 'P1' } },
  { what: 'the warehouse chooses', batchOut: 'CK' },
])('a return out of a cold store: $what', async ({ batch, batchOut = 'BO', refusal }) => {
  const page = await filled([{ ...biscuit, count: '10', price: 2, ...batch }], {}, { ...coldStore, batchOut })
  await page.saveOrder('NOAUDIT')
  expect(overlay.toast).toBe(refusal ?? '保存成功')
  if (!refusal) expect((await saveBody()).voucher).toMatchObject({ batchOutWay: batchOut, platform: 'XCX' })
})

test('goods of a receipt that are all sold are left out of a return, whose other goods name their batch', async () => {
  const line = { ...biscuit, count: 10, saleCount: 10, price: 2 }
  const page = await filled([line, { ...line, batchNo: 'P1' }], {}, { ...coldStore, batchOut: 'BO' })
  expect((await enterLine(page, line, { count: '0' })).stored).toBe(true)
  await Promise.all([page.saveOrder('NOAUDIT'), answer(GoodsNoCount, true)])
  expect((await saveBody()).details).toMatchObject([{ batchNo: 'P1', count: 10 }])
})

test('goods of a receipt keep their line, which takes up the same goods added later', async () => {
  const line = { ...biscuit, price: 5, count: '2', amount: '10.00' }
  const page = await filled([{ ...line, saleCount: 2 }, { ...line, saleCount: 2 }, line], { storeOutOrderMerge: true })
  await page.saveOrder('NOAUDIT')
  expect((await saveBody()).details).toMatchObject([
    { count: '2', amount: '10.00' },
    { count: 4, amount: 20 },
  ])
})

test("all of a supplier's goods replace typed lines only after a question", async () => {
  const page = await filled([{ ...biscuit, count: '1' }], {}, { supplierId: '' })
  await page.addTestData()
  expect(overlay.toast).toBe('请选择供应商和退货仓库后操作')

  await page.apply({ header: { supplierId: '2001' } })
  await Promise.all([page.addTestData(), say(false)])
  expect(page.tableData).toHaveLength(1)
  await Promise.all([page.addTestData(), say(true)])
  expect(page.tableData.length).toBeGreaterThan(20)
  expect(page.tableData.every(goods => goods.count === 0 && Number(goods.price) > 0)).toBe(true)
  const { query } = (await desk.requests('selectGoods')).at(-1)!
  expect(query).toMatchObject({ source: '4', showType: '1', noState: 'DISABLED,STOPSALE', bigType: '0' })

  // an amount that comes with the goods is no price of theirs
  const content = [{ ...biscuit, price: 5, stockCost: 5, purchasePrice: 5, amount: 50 }]
  await desk.order('on', { path: 'selectGoods', reply: { status: 2000, success: true, content: { content } } })
  await page.addTestData()
  await enterLine(page, page.tableData[0]!, { count: '2' })
  expect(page.tableData).toMatchObject([{ count: '2', amount: '10.00' }])
})
