import { expect, test } from 'vitest'
import { APPROVE, type DocumentAction, type GoodsLine, SAVE, SAVED } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { SelectGoods } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  editorFolders,
  findEditorFolders,
  openEditor,
  pressKeys,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'

const desk = useStandInServer()

const goods = { goodsId: '1003', goodsItemId: '1043', no: '100003', code: '6901', name: '饼干' }
/** The same product in a box, which can have the same product number. */
const box = { ...goods, goodsItemId: '1051', code: '6902' }

test('scanning or choosing a product opens its line that still lacks a quantity, in all features with such lines', async () => {
  for (const folder of await findEditorFolders(page => page.quantityWord && !page.hasFixedLines)) {
    const page = await openEditor(folder)
    await page.init()
    const full = { ...goods, count: 2, discountCount: 2 }
    await page.apply({ lines: [full, { ...box, count: 0 }, { ...goods, count: 0 }] })
    page.hasEntry = false
    const reply = { status: 2000, success: true, content: { content: [goods] } }
    await desk.sendCommand('on', { path: 'selectGoods', reply })
    const scan = page.scanGoods(goods.code)
    expect([folder, (await answerDialog(ControlGood)).popup]).toMatchObject([folder, { operation: { index: 2 } }])
    await scan

    if (page.isProductPickerHidden) continue
    const pick = page.selectGoods()
    const picker = await waitForDialog(SelectGoods)
    // no question is asked
    expect(await (picker.props.submitChoice as (row: object) => unknown)(goods)).toBe(true)
    picker.close(goods)
    expect([folder, (await answerDialog(ControlGood)).popup]).toMatchObject([folder, { operation: { index: 2 } }])
    await pick
  }
})

test('if a scan opens a line that already has a quantity, typing does not replace that quantity', async () => {
  const tried: string[] = []
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    if (!(page instanceof GoodsEntry)) continue
    await page.init()
    page.form.orderInfos = JSON.stringify([{ id: '1', no: 'DH1' }])
    if (!page.isLookupLimitedToLines) continue
    tried.push(folder)
    page.hasEntry = false
    const line = { ...goods, purchaseCount: 10, count: 6, confirmUnitCount: 6 }
    page.tableData = [{ ...box, count: 0 }, line]
    const scanned = page.scanGoods(goods.code)
    const popup = (await waitForDialog(ControlGood)).props.popup as LinePopup
    popup.setInitialValues()
    popup.focusInitialField()
    await pressKeys(popup, '4')
    expect([folder, popup.goodMsg]).toMatchObject([folder, { goodsItemId: '1043', count: 6, confirmUnitCount: 6 }])
    await answerDialog(ControlGood)
    await scanned
    // both lines have the typed product number, so the one without a quantity opens
    page.tableData = [line, { ...box, count: 0 }]
    const typed = page.scanGoods(goods.no)
    expect([folder, (await answerDialog(ControlGood)).popup]).toMatchObject([folder, { operation: { index: 1 } }])
    await typed
  }
  expect(tried).toHaveLength(3)
})

test('cancelling an approval at its last question keeps the lines without a quantity, on the screen and on the server', async () => {
  const waits = { ...goods, count: 0, purchaseCount: 5 }
  const zeroLines = (page: DocumentEditMixin, action: DocumentAction) =>
    (
      page as unknown as { getZeroQuantityLines(lines: GoodsLine[], action: DocumentAction): GoodsLine[] }
    ).getZeroQuantityLines([waits], action).length
  // in other features, a save removes such lines
  const found = await findEditorFolders(page => zeroLines(page, APPROVE) > zeroLines(page, SAVE))
  expect(found).toHaveLength(4)
  for (const folder of found) {
    const page = await openEditor(folder)
    const { id } = await desk.sendCommand('document', {
      voucherType: page.voucherType,
      voucher: { merchantId: '111', warehouseId: '1111', supplierId: '2001', centreId: '101', purchaseId: '3001' },
      details: [{ goodsItemId: '1044', count: 3 }, waits],
    })
    const saved = await openEditor(folder, { id })
    await saved.init()
    Object.assign(saved, { saveChecks: [], headerChecks: [], state: SAVED })
    const audit = saved.saveOrder(APPROVE)
    const asked = await Promise.race([waitForDialog(GoodsNoCount), waitForDialog(QuestionDialog)])
    asked.close(true)
    expect([folder, await answerQuestion(false)]).toEqual([folder, '单据审核后不可编辑，确定审核此单据吗?'])
    await audit
    expect([folder, saved.tableData.length, saved.state, overlay.toast]).toEqual([folder, 2, SAVED, ''])
    expect(await desk.getRequests('vouchers/create')).not.toContainEqual(expect.objectContaining({ method: 'POST' }))
  }
})
