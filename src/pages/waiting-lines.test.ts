import { expect, test } from 'vitest'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { SelectGoods } from '@/select-model'
import { answer, folders, foldersWhere, openEditor, press, shown, useDesk } from '@/testing/desk'

const desk = useDesk()

const goods = { goodsId: '1003', goodsItemId: '1043', no: '100003', code: '6901', name: '饼干' }
/** The same goods by the box, which may bear the same number. */
const box = { ...goods, goodsItemId: '1051', code: '6902' }

test('scanned or picked, goods give the line its quantity that waits for one, wherever lines may', async () => {
  for (const folder of await foldersWhere(page => page.zeroTitle && !page.hasGivenLines)) {
    const page = await openEditor(folder)
    await page.init()
    const full = { ...goods, count: 2, discountCount: 2 }
    await page.apply({ lines: [full, { ...box, count: 0 }, { ...goods, count: 0 }] })
    page.hasEntry = false
    const reply = { status: 2000, success: true, content: { content: [goods] } }
    await desk.order('on', { path: 'selectGoods', reply })
    const scan = page.scanGoods(goods.code)
    expect([folder, (await answer(ControlGood)).popup]).toMatchObject([folder, { operation: { index: 2 } }])
    await scan

    if (page.hidesPicker) continue
    const pick = page.selectGoods()
    const picker = await shown(SelectGoods)
    // nothing is asked
    expect(await (picker.props.accept as (row: object) => unknown)(goods)).toBe(true)
    picker.end(goods)
    expect([folder, (await answer(ControlGood)).popup]).toMatchObject([folder, { operation: { index: 2 } }])
    await pick
  }
})

test('where a code leads back to a line, what a second pallet holds takes no place of what the first one held', async () => {
  const tried: string[] = []
  for (const folder of folders) {
    const page = await openEditor(folder)
    if (!(page instanceof GoodsEntry)) continue
    await page.init()
    page.form.orderInfos = JSON.stringify([{ id: '1', no: 'DH1' }])
    if (!page.inDocument) continue
    tried.push(folder)
    page.hasEntry = false
    const line = { ...goods, purchaseCount: 10, count: 6, confirmUnitCount: 6 }
    page.tableData = [{ ...box, count: 0 }, line]
    const scanned = page.scanGoods(goods.code)
    const popup = (await shown(ControlGood)).props.popup as LinePopup
    popup.start()
    popup.focusFirst()
    await press(popup, '4')
    expect([folder, popup.goodMsg]).toMatchObject([folder, { goodsItemId: '1043', count: 6, confirmUnitCount: 6 }])
    await answer(ControlGood)
    await scanned
  }
  expect(tried).toHaveLength(3)
})
