import { describe, expect, test } from 'vitest'
import { type GoodsLine, SAVE, type VoucherHeader, type VoucherSettings } from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { overlay } from '@/platform/overlay'
import { getPaymentDate } from '@/rules/pay-date'
import { SelectDocuments, SelectSupplier } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  type TypedValues,
  useStandInServer,
} from '@/testing/desk'
import type StockOutOrder from './add'

const desk = useStandInServer()

const header = {
  supplierId: '2001',
  merchantId: '111',
  warehouseId: '1111',
  purchaseId: '3001',
  paymentTime: '2026-12-31',
}
const coldStore = { warehouseId: '1113', hasBatch: true, warehouseBatchOutWay: 'CK' }
const biscuit: GoodsLine = { goodsId: '1003', goodsItemId: '1043', no: '100003', name: '饼干', supplierIds: '2001' }

async function createFilledDocument(lines: GoodsLine[] = [], settings: VoucherSettings = {}, more: VoucherHeader = {}) {
  const page = await openEditor<StockOutOrder>('pagesStock/stockOutOrder')
  await page.init()
  await page.apply({ header: { ...header, ...more }, lines, settings })
  return page
}

const choose = (page: StockOutOrder, label: string) =>
  page.selectDkRow(page.headerRows.find(row => row.label === label) as never)

const saveBody = async () =>
  (await desk.getRequests('vouchers/create')).filter(request => request.method === 'POST').at(-1)?.body

describe('quantity, price and amount of a returned line', () => {
  const five = { ...biscuit, count: 5, price: 2, amount: 10 }
  test.each<{ what: string; typed: TypedValues; expectedLine: GoodsLine }>([
    {
      what: 'the old quantity returns if the field is left empty',
      typed: { count: ['3', ''], price: [] },
      expectedLine: { count: 5, price: '2.0000', amount: 10 },
    },
    {
      what: 'a typed price stays although the amount is rounded',
      typed: { price: '1.3333' },
      expectedLine: { price: '1.3333', amount: '6.67' },
    },
    {
      what: 'a typed amount changes the price',
      typed: { amount: '7' },
      expectedLine: { price: '1.4000', amount: '7' },
    },
  ])('$what', async ({ typed, expectedLine }) => {
    const page = await createFilledDocument([five])
    await enterLine(page, five, typed)
    expect(page.tableData).toMatchObject([expectedLine])
  })

  test.each([
    ['NEW_PURCHASE_PRICE', 4.2],
    ['STOCK_COST', 5],
    ['', 7],
  ])(
    'a new line starts at the price for the price basis "%s", never at a promotion price',
    async (supPriceSetting, price) => {
      const page = await createFilledDocument([], { supPriceSetting, priceSetting: '' })
      const goods = { ...biscuit, activityPrice: 1, newPurchasePrice: 4.2, cost: 0, purchasePrice: 5, price: 7 }
      const { goodMsg, visibleFields } = openLinePopup(page, goods)
      expect(goodMsg).toMatchObject({ price, oldprice: price })
      expect(goodMsg).not.toHaveProperty('goodsType')
      // an unknown stock isn't shown as 0
      expect(visibleFields[0]).toMatchObject({ label: '库存数量' })
      expect(visibleFields[0]?.format(undefined)).toBe('--')
      // the stock in base units is converted to the unit of the line
      expect(openLinePopup(page, { ...goods, ratio: 24 }).visibleFields[0]?.format(36)).toBe('1.50')
    },
  )
})

describe('from a receipt', () => {
  async function from(settings: VoucherSettings = {}) {
    const { id, no } = await desk.sendCommand('document', {
      voucherType: 'SL_STORE_IN',
      voucher: { supplierId: '2005', merchantId: '111', warehouseId: '1113', state: 'AUDIT' },
      details: [{ goodsItemId: '1043', count: 10, giftCount: 2, totalCount: 120, price: 4 }],
    })
    const page = await createFilledDocument([{ ...biscuit, count: '1' }], settings)
    const pick = async () => {
      const picked = choose(page, '入库单')
      await answerDialog(SelectDocuments, [{ id, no }])
      return picked
    }
    return { page, pick, no }
  }

  test('header, prices and lines are taken from the receipt together, or not at all', async () => {
    const { page, pick, no } = await from()
    await desk.sendCommand('on', { path: 'update', reply: { status: 500, message: '单据已作废' } })
    await pick()
    expect([overlay.toast, page.form.storeInVoucherId, page.form.warehouseId]).toEqual([
      '单据已作废',
      undefined,
      '1111',
    ])

    const picked = pick()
    expect(await answerQuestion(true)).toBe('切换入库单会清空单据明细，是否确认切换？')
    await picked
    expect(page.form).toMatchObject({
      ...{ storeInVoucherNo: no, supplierId: '2005', paymentTime: getPaymentDate('DATE', 5) },
      ...{ warehouseName: '冷藏仓', hasBatch: true },
    })
    expect(page.tableData).toMatchObject([{ count: 10, saleCount: 10, giftCount: 0, price: 4 }])
    // the quantity in base units included the free items
    expect(page.tableData[0]?.totalCount).toBeUndefined()
    expect([page.isProductPickerHidden, page.isLookupLimitedToLines]).toEqual([true, false])
    expect([page.canDeleteLine(page.tableData[0]!), page.canDeleteLine(biscuit)]).toEqual([true, true])
    await page.apply({ settings: { storeOutOrderInGoodsDelete: false, storeOutOrderInGoodsAdd: true } })
    expect([page.canDeleteLine(page.tableData[0]!), page.canDeleteLine(biscuit), page.isProductPickerHidden]).toEqual([
      false,
      true,
      false,
    ])
  })

  test('the full quantity costs the amount of the receipt, even if another quantity was typed before', async () => {
    const { id, no } = await desk.sendCommand('document', {
      voucherType: 'SL_STORE_IN',
      voucher: { ...header, state: 'AUDIT' },
      details: [
        { goodsItemId: '1043', count: 480, price: 7.7083, amount: 3700 },
        { goodsItemId: '1041', count: 400, price: 0.0123, amount: 4.92 },
      ],
    })
    const page = await createFilledDocument()
    await Promise.all([choose(page, '入库单'), answerDialog(SelectDocuments, [{ id, no }])])
    for (const count of ['1', '480']) await enterLine(page, page.tableData[0]!, { count })
    for (const count of ['1', '400']) await enterLine(page, page.tableData[1]!, { count })
    expect(page.tableData.map(line => page.getColumnTexts(line))).toMatchObject([
      { middle: '7.7083', right: '3700.00' },
      { middle: '0.0123', right: '4.92' },
    ])
    // a typed price replaces the price of the receipt
    await enterLine(page, page.tableData[1]!, { price: '0.02' })
    expect(page.tableData[1]).toMatchObject({ price: '0.0200', amount: '8.00' })
  })

  test('a receipt id of 0, which some servers send, means that there is no receipt', async () => {
    const voucher = { ...header, storeInVoucherId: '0', state: 'NOAUDIT' }
    const { id } = await desk.sendCommand('document', { voucherType: 'SL_STORE_OUT', voucher, details: [biscuit] })
    const page = await openEditor<StockOutOrder>('pagesStock/stockOutOrder', { id })
    await page.init()
    expect(page.isProductPickerHidden).toBe(false)
  })

  test('without permission to read the supplier, the lines are still loaded, but payment date and price basis stay empty', async () => {
    const { page, pick } = await from()
    await page.apply({ header: { paymentTime: '2026-01-01' }, settings: { supPriceSetting: 'STOCK_COST' } })
    // if there is no response, the permission is unknown, so nothing changes
    for (const lost of [{ refuse: true }, { body: '<html>Bad Gateway</html>' }]) {
      await desk.sendCommand('on', { path: 'base/suppliers', ...lost })
      await pick()
      expect([page.form.paymentTime, page.settingForm.supPriceSetting]).toEqual(['2026-01-01', 'STOCK_COST'])
      expect([overlay.toast, page.form.storeInVoucherId]).toEqual(['请求失败', undefined])
    }
    await desk.sendCommand('on', { path: 'base/suppliers', reply: { status: 500, message: '没有权限' } })
    await Promise.all([pick(), answerQuestion(true)])
    expect(page.form).toMatchObject({ supplierId: '2005', supplierName: '青禾百货有限公司', paymentTime: '' })
    expect([page.tableData.length, page.settingForm.supPriceSetting]).toEqual([1, ''])
  })

  test.each([
    [false, 1],
    [true, 0],
  ])(
    "another supplier removes the receipt, and also the lines if only the supplier's own products are allowed (%s)",
    async (storeoutLockSupplierGoods, left) => {
      const { page, pick } = await from({ storeoutLockSupplierGoods })
      await Promise.all([pick(), answerQuestion(true)])
      const row = {
        id: '2001',
        name: '云岭',
        balanceMode: 'OTHER',
        settlePeriod: 12,
        storeOutPrice: 'GOODS_FUTURE_PRICE',
      }
      // choosing the same supplier again changes nothing, even if the id is a number
      await Promise.all([choose(page, '供应商'), answerDialog(SelectSupplier, { ...row, id: 2005 })])
      expect([page.tableData.length, page.form.storeInVoucherId]).toEqual([1, expect.stringMatching(/./)])
      const { storeInVoucherNo } = page.form
      for (const isConfirmed of [false, true]) {
        expect(page.form).toMatchObject({ supplierId: '2005', storeInVoucherNo })
        const picked = choose(page, '供应商')
        await answerDialog(SelectSupplier, row)
        expect(await answerQuestion(isConfirmed)).toBe(
          storeoutLockSupplierGoods
            ? '切换供应商会清空单据明细，是否确认切换？'
            : `将解除与入库单【${storeInVoucherNo}】的关联，商品明细会保留，是否继续?`,
        )
        await picked
      }
      expect([page.tableData.length, page.form.storeInVoucherId, page.form.supplierId]).toEqual([left, '', '2001'])
      expect(page.form.paymentTime).toBe(getPaymentDate('OTHER', 12))
      expect(page.settingForm.supPriceSetting).toBe('GOODS_FUTURE_PRICE')
      // choosing the former supplier again doesn't restore the receipt
      const back = choose(page, '供应商')
      await answerDialog(SelectSupplier, { ...row, id: '2005' })
      await back
      expect(page.form.storeInVoucherNo).toBe('')
    },
  )
})

test.each<{ what: string; batch?: GoodsLine; batchOut?: string; errorMessage?: string }>([
  { what: 'no batch', errorMessage: '商品[饼干],未选择批次号' },
  {
    what: 'more than the batch contains',
    batch: { batchNo: 'P1', batchStockCount: '9' },
    errorMessage: '商品[饼干],退货数量不能大于批次库存量',
  },
  {
    what: 'an empty batch',
    batch: { batchNo: 'P1', batchStockCount: 0 },
    errorMessage: '商品[饼干],退货数量不能大于批次库存量',
  },
  { what: 'a batch of unknown stock', batch: { batchNo: 'P1' } },
  { what: 'the warehouse chooses the batch', batchOut: 'CK' },
])('a return from a warehouse with batches: $what', async ({ batch, batchOut = 'BO', errorMessage }) => {
  const page = await createFilledDocument(
    [{ ...biscuit, count: '10', price: 2, ...batch }],
    {},
    { ...coldStore, batchOut },
  )
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe(errorMessage ?? '保存成功')
  if (!errorMessage) expect((await saveBody()).voucher).toMatchObject({ batchOutWay: batchOut, platform: 'XCX' })
})

test('lines with a quantity of 0 need no batch and are removed by a save after a question', async () => {
  const line = { ...biscuit, count: 10, saleCount: 10, price: 2 }
  const page = await createFilledDocument([line, { ...line, batchNo: 'P1' }], {}, { ...coldStore, batchOut: 'BO' })
  expect((await enterLine(page, line, { count: '0' })).stored).toBe(true)
  await Promise.all([page.saveOrder(SAVE), answerDialog(GoodsNoCount, true)])
  expect((await saveBody()).details).toMatchObject([{ batchNo: 'P1', count: 10 }])
})

test('lines from a receipt stay separate, but equal lines that were added later are merged into them', async () => {
  const line = { ...biscuit, price: 5, count: '2', amount: '10.00' }
  const page = await createFilledDocument([{ ...line, saleCount: 2 }, { ...line, saleCount: 2 }, line], {
    storeOutOrderMerge: true,
  })
  await page.saveOrder(SAVE)
  expect((await saveBody()).details).toMatchObject([
    { count: '2', amount: '10.00' },
    { count: 4, amount: 20 },
  ])
})

test('loading all products of the supplier replaces typed lines only after a question', async () => {
  const page = await createFilledDocument([{ ...biscuit, count: '1' }], {}, { supplierId: '' })
  await page.addTestData()
  expect(overlay.toast).toBe('请选择供应商和退货仓库后操作')

  await page.apply({ header: { supplierId: '2001' } })
  await Promise.all([page.addTestData(), answerQuestion(false)])
  expect(page.tableData).toHaveLength(1)
  await Promise.all([page.addTestData(), answerQuestion(true)])
  expect(page.tableData.length).toBeGreaterThan(20)
  expect(page.tableData.every(goods => goods.count === 0 && Number(goods.price) > 0)).toBe(true)
  const { query } = (await desk.getRequests('selectGoods')).at(-1)!
  expect(query).toMatchObject({ source: '4', showType: '1', noState: 'DISABLED,STOPSALE', bigType: '0' })

  // an amount from the catalogue is ignored
  const content = [{ ...biscuit, price: 5, stockCost: 5, purchasePrice: 5, amount: 50 }]
  await desk.sendCommand('on', { path: 'selectGoods', reply: { status: 2000, success: true, content: { content } } })
  await page.addTestData()
  await enterLine(page, page.tableData[0]!, { count: '2' })
  expect(page.tableData).toMatchObject([{ count: '2', amount: '10.00' }])
})
