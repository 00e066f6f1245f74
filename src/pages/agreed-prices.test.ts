import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { type GoodsLine, NEW_LINE, SAVE } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { dialogs } from '@/platform/dialogs'
import { SelectBatch, SelectDocuments } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  findEditorFolders,
  openEditor,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'

const desk = useStandInServer()

const parties = {
  ...{ merchantId: '111', warehouseId: '1111', centreId: '101', supplierId: '2001', customerId: '5004' },
  ...{ outMerchantId: '112', outWarehouseId: '1121', schemeId: '1', purchaseId: '3001', paymentTime: '2026-12-01' },
}
/** The values of the product in its source document. The price is rounded, as the server does: 3700 ÷ 480 is 7.70833… */
const agreed = {
  ...{ goodsItemId: '1043', count: 480, price: 7.7083, amount: 3700, referPrice: 9, discount: 85.65 },
  ...{ deliveryPrice: 8.3333, deliveryAmount: 4000 },
}
/** The same product in another order, at a higher price. */
const otherOrder = { ...agreed, price: 9, amount: 4320 }
/** The values in a source document that the user has chosen by mistake. */
const mistaken = { ...agreed, price: 2, amount: 960, deliveryPrice: 3, deliveryAmount: 1440 }
/** The current price in the catalogue. */
const currentPrice = 9.9
const goods = {
  ...{ goodsId: '1003', goodsItemId: '1043', no: '100003', name: '饼干', hasSupplierGoods: true, activityPrice: -1 },
  ...{
    price: currentPrice,
    purchasePrice: currentPrice,
    newPurchasePrice: currentPrice,
    stockCost: currentPrice,
    cost: currentPrice,
  },
  ...{ deliveryPrice: currentPrice, wholesalePrice1: currentPrice, salePrice: currentPrice },
} as GoodsLine

/** What can happen to the line from the source document before the user enters the same product again. */
const lineChanges = {
  'its price was changed': async (page: DocumentEditMixin) => {
    const line = page.tableData[0]
    if (line) await enterLine(page, line, { count: '3', price: '2' })
  },
  'it was deleted': async (page: DocumentEditMixin) => {
    const line = page.tableData[0]
    const isGone = () => !page.tableData.includes(line!)
    // some editors ask for confirmation
    if (line) await Promise.race([page.deleteOne(line), answerQuestion(true).then(() => vi.waitUntil(isGone))])
  },
  'the batch method was changed': async (page: DocumentEditMixin) => {
    const change = await page.batches?.createBatchSelectionMethodChange('BO', page.tableData)
    if (change) await page.apply(change)
  },
}
type LineChange = keyof typeof lineChanges

/** An editor that creates documents from others: its folder, the label of the header row for the source documents, and their type. */
type SourceEditor = [folder: string, label: string, voucherType: string]
const sourceEditors: SourceEditor[] = [
  ['pagesStock/stockInOrder', '订货单', 'SL_PURCHASE_ORDER'],
  ['pagesStock/stockOutOrder', '入库单', 'SL_STORE_IN'],
  ['pagesDistribut/requireSupplier', '订货单', 'SL_SUPPLIER_DELIVER_PURCHASE'],
  ['pagesDistribut/refundSupplier', '入库单', 'SL_SUPPLIER_DELIVERY_IN'],
  ['wholeaseManagement/salesOrder', '订货单', 'SL_WHOLESALE_PURCHASE'],
  ['wholeaseManagement/salesReturnOrder', '销售单', 'SL_WHOLESALE_SALE'],
  ['storeAllocation/transfersDeliveryManage', '申请单', 'SL_BRANCH_TRANSFER_APPLY'],
]

test('the table contains all features that take prices from source documents', async () => {
  const takers = await findEditorFolders(
    page => page.agreedPrices && page.headerRows.some(({ loadSourceLines }) => loadSourceLines),
  )
  expect(sourceEditors.map(([folder]) => folder).sort()).toEqual(takers.sort())
})

/** Creates a source document, and opens an editor in which it has been chosen. */
async function openWithSource([folder, label, voucherType]: SourceEditor, details: GoodsLine[], id = '') {
  const source = await desk.sendCommand('document', { voucherType, voucher: { ...parties, state: 'AUDIT' }, details })
  const page = await openEditor(folder, { id })
  await page.init()
  const picked = page.selectDkRow(page.headerRows.find(row => row.label === label)!)
  await answerDialog(SelectDocuments, [{ ...parties, id: source.id, no: source.no }])
  // in a saved document, most editors ask a question now, but one asks in the picker's `submitChoice`, which isn't called here
  if (id) await Promise.race([picked, answerQuestion(true)])
  await picked
  await page.apply({ header: { purchaseId: '3001', paymentTime: '2026-12-01' } })
  return page
}

/** Opens the popup for a line of the document or for a new product, calls `act` with the popup, and returns the resulting line. */
async function enterInPopup(page: DocumentEditMixin, item: GoodsLine, act: (popup: LinePopup) => Promise<unknown>) {
  const index = page.tableData.indexOf(item)
  const opened = page.toControl({ item, type: index === NEW_LINE ? 'add' : 'edit', index })
  const dialog = await waitForDialog(ControlGood)
  const popup = dialog.props.popup as LinePopup
  popup.setInitialValues()
  await act(popup)
  dialog.close()
  await opened
  return popup.goodMsg
}

test.each(sourceEditors)(
  '%s: if a product is entered again, the agreed quantity still costs the agreed amount',
  async (...one) => {
    const [folder] = one
    const begin = async (details = [agreed, otherOrder], id = '') => {
      const page = await openWithSource(one, details, id)
      Object.assign(page.settingForm, { voucherQualityPeriod: false })
      page.hasEntry = false
      // the prices that the lines get when their batch is removed
      const prices = details.map(({ price }) => price.toFixed(2))
      expect(page.tableData.map(line => Number(page.calculateInitialPrice(line)).toFixed(2))).toEqual(prices)
      return page
    }
    const save = async (page: DocumentEditMixin, price?: string) => {
      for (const line of page.tableData) await enterLine(page, line, { count: '480', ...(price && { price }) })
      await page.saveOrder(SAVE)
      expect(page.selectId).not.toBe('')
      return page.selectId
    }
    const open = async (id: string) => {
      const page = await openEditor(folder, { id })
      await page.init()
      return page
    }
    const [saved, wrong] = [await save(await begin()), await save(await begin([mistaken]))]
    const cheaper = await save(await begin(), '2')
    const ways = {
      begun: begin,
      'opened again': () => open(saved),
      'opened again after the price was changed': () => open(cheaper),
      'opened again after the lines were removed': async () => {
        await desk.sendCommand('on', { path: `${saved}/update`, reply: { content: { details: [] } }, merge: true })
        return open(saved)
      },
      'corrected, and restored as a draft': async () => {
        const { selectId, form, tableData } = await begin(undefined, wrong)
        const page = await open(selectId)
        page.restoreDraft(form, tableData, false)
        return page
      },
    }
    type Way = keyof typeof ways

    const before = fc.uniqueArray(fc.constantFrom(...(Object.keys(lineChanges) as LineChange[])))
    await fc.assert(
      fc.asyncProperty(fc.constantFrom(...(Object.keys(ways) as Way[])), before, async (way, happened) => {
        const page = await ways[way]()
        for (const one of happened) await lineChanges[one](page)
        const { amount, deliveryAmount } = await enterInPopup(page, goods, popup =>
          typeIntoField(popup, 'count', '480'),
        )
        expect([Number(amount), Number(deliveryAmount ?? 4000)]).toEqual([3700, 4000])
      }),
      { seed: 1, numRuns: 12 },
    )
  },
)

test.each(sourceEditors)('%s: a missing amount is calculated from quantity and price', async (...one) => {
  const { tableData } = await openWithSource(one, [{ ...agreed, amount: 0 }])
  const [{ count, amount } = {}] = tableData
  expect(Number(amount)).toBe(Number(count) && 3699.98)
})

test('if the agreed price cannot be loaded, adding the product at the current price needs a confirmation', async () => {
  const [receipt] = sourceEditors as [SourceEditor]
  const { form, tableData } = await openWithSource(receipt, [agreed])
  const page = await openEditor(receipt[0])
  await page.init()
  page.restoreDraft(form, [], false)
  for (const lost of [{ refuse: true }, { reply: { success: true, content: [] } }]) {
    await desk.sendCommand('on', { path: 'getPurchaseDetailByIds', ...lost })
    const added = page.toControl({ item: goods, type: 'add', index: NEW_LINE })
    await answerQuestion(false)
    await added
    expect(dialogs).toEqual([])
  }
  // an existing line keeps its price, so its popup opens without a question
  const opened = page.toControl({ item: goods, type: 'edit', index: 0 })
  await answerDialog(ControlGood)
  await opened
  const [taken, ...again] = (await desk.getRequests('getPurchaseDetailByIds')).map(({ query }) => query)
  expect(again).toEqual([taken, taken])

  // no question is asked if another line has the agreed price
  const restored = await openEditor(receipt[0])
  await restored.init()
  restored.restoreDraft(form, tableData, false)
  await desk.sendCommand('on', { path: 'getPurchaseDetailByIds', refuse: true })
  const addedAgain = restored.toControl({ item: goods, type: 'add', index: NEW_LINE })
  await answerDialog(ControlGood)
  await addedAgain
})

test('in a reopened document, a product that was added again keeps its agreed price, whatever the quantity', async () => {
  const line = {
    goodsItemId: '1043',
    count: 4,
    price: 4,
    amount: 16,
    wholesalePrice1: currentPrice,
    wholesalePrice2: 7,
  }
  const sale = await desk.sendCommand('document', {
    voucherType: 'SL_WHOLESALE_SALE',
    voucher: parties,
    details: [line],
  })
  const voucher = { ...parties, saleVoucherId: sale.id, saleVoucherNo: sale.no }
  const details = [{ ...line, goodsItemId: '1051', saleCount: 4 }, line]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_WHOLESALE_REFUND', voucher, details })
  const page = await openEditor('wholeaseManagement/salesReturnOrder', { id })
  await page.init()
  const { amount } = await enterInPopup(page, page.tableData[1]!, popup => typeIntoField(popup, 'count', '500'))
  expect(Number(amount)).toBe(2000)
})

test('in a reopened document, a product that was added again gets the agreed price if its new batch has no cost', async () => {
  const line = { goodsItemId: '1043', count: 4, price: 4, amount: 16, purchasePrice: currentPrice }
  const stock = { ...parties, warehouseId: '1113' }
  const receipt = await desk.sendCommand('document', { voucherType: 'SL_STORE_IN', voucher: stock, details: [line] })
  const voucher = { ...stock, storeInVoucherId: receipt.id, hasBatch: true, warehouseBatchOutWay: 'BO' }
  const details = [{ ...line, price: 7, amount: 28, batchNo: 'B1', batchStockCost: 7 }]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_STORE_OUT', voucher, details })
  const page = await openEditor('pagesStock/stockOutOrder', { id })
  await page.init()
  // even if the agreed prices can't be loaded, the popup opens without a question, because the line already has a price
  await desk.sendCommand('on', { path: `${receipt.id}/update`, refuse: true })
  await enterInPopup(page, page.tableData[0]!, async () => {})
  const entered = await enterInPopup(page, page.tableData[0]!, async popup => {
    const batch = popup.getLineTexts().find(({ label }) => label === '批次号')!
    await Promise.all([popup.openPicker(batch), answerDialog(SelectBatch, { id: '2', batchNo: 'B2', price: 0 })])
  })
  expect(entered).toMatchObject({ batchNo: 'B2', price: 4, amount: '16.00' })
})
