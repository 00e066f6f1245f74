import { expect, test, vi } from 'vitest'
import { APPROVE, NEW_LINE, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { bluetooth } from '@/platform/bluetooth'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { setChosenPrinter } from '@/printing/printer-link'
import { SelectGoods, SelectMerchant } from '@/select-model'
import { GoodsPicker, type GoodsPickerProps } from '@/select-model/goods-picker'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import { createPriceTagPrintCommands, parseTagLayout } from './price-tags'
import type TabEntry from './tabEntry/add'
import PrintPage from './tabEntry/PrintPage.vue'

const desk = useStandInServer()

const element = { isCode: false, pleft: 10 }
const layout = {
  pagewidth: 60,
  pageheight: 40,
  details: [
    { ...element, code: 'name', ptop: 10 },
    { ...element, code: 'price', ptop: 50 },
    { ...element, code: 'code', ptop: 100, isCode: true, codeType: 'CODE_128', codeHeight: 50 },
  ],
}

test('a label contains the fields of its layout, and typed text can’t become a printer command', () => {
  const line = { name: '样品炸酱面180g*50', price: 12, code: '6901234567892' }
  expect(createPriceTagPrintCommands(layout, line)).toBe(
    [
      ...['SIZE 60mm,40mm', 'GAP 4mm,0mm', 'DIRECTION 0', 'CLS'],
      'TEXT 21.2,21.2,"TSS24.BF2",0,1,1,"样品炸酱面180g*50"',
      'TEXT 21.2,105.84,"TSS24.BF2",0,1,1,"12.00"',
      'BARCODE 21.2,211.68,"EAN128",104,1,0,2,2,"6901234567892"',
      'PRINT 1,1\r\n',
    ].join('\r\n'),
  )
  expect(createPriceTagPrintCommands(layout, { ...line, price: 0.0045 })).toContain('"0.0045"')
  for (const code of ['price1', 'price5', 'vipPrice', 'specialPrice', 'count1', 'count5']) {
    const details = [{ ...element, code, ptop: 10 }]
    expect(createPriceTagPrintCommands({ ...layout, details }, { [code]: 7 })).toContain('"7.00"')
  }
  // a missing price isn't printed as 0.00
  for (const price of [undefined, null, '0.0000'])
    expect(createPriceTagPrintCommands(layout, { ...line, price })).not.toContain('0.00')
  expect(createPriceTagPrintCommands(layout, { name: '面包"\r\nPRINT 99\r\n"' })).toContain('"面包PRINT 99"')
  const barcodes = (code?: string) => createPriceTagPrintCommands(layout, { ...line, code }).match(/BARCODE.*/g)?.length
  expect([barcodes(), barcodes(''), createPriceTagPrintCommands(layout, { ...line, code: ' ,6901,6902' })]).toEqual([
    undefined,
    undefined,
    expect.stringContaining(',"6901"\r\n'),
  ])
  const codes = ['CODE_39', 'EAN13'].map(codeType => ({ ...layout.details[2]!, codeType }))
  expect(createPriceTagPrintCommands({ ...layout, details: codes }, line).match(/"(39|EAN13)"/g)).toEqual([
    '"39"',
    '"EAN13"',
  ])
  const unsized = JSON.stringify({ ...layout, pagewidth: 0 })
  expect([parseTagLayout(unsized), parseTagLayout('nonsense')]).toEqual([undefined, undefined])
  // a layout without elements would print a blank label for each line
  const stored = (details: unknown) => parseTagLayout(JSON.stringify({ ...layout, details }))
  expect([stored(layout.details), stored([]), stored(null)]).toEqual([layout, undefined, undefined])
})

async function filled(folder: string) {
  const page = await openEditor<TabEntry>(`other/${folder}`)
  await page.init()
  page.goAdd()
  expect(overlay.toast).toBe('请填写单据标题')
  await page.apply({ header: { title: '新价签', merchantId: '111', merchantName: '人民路店', purchaseId: '3001' } })
  page.goAdd()
  const item = { goodsId: '1001', goodsItemId: '1041', no: '100001', name: '苏打饼干', price: 5.7, ratio: 1 }
  const operation = { item, type: 'add', index: NEW_LINE } as const
  const popup = page.control({ ...operation, item: folder === 'popEntry' ? { ...item, specialPrice: 5.7 } : item })
  popup.setInitialValues()
  return { page, popup }
}

test.each(['tabEntry', 'popEntry'])(
  '%s: the line of a chosen product has its retail price, and needs no location',
  async folder => {
    const { page } = await filled(folder)
    await Promise.all([page.getScanGoods('100001'), answerDialog(ControlGood)])
    expect((await desk.getRequests('selectGoods')).at(-1)?.query).toMatchObject({ orgId: '111' })
    void page.selectGoods()
    const dialog = await waitForDialog(SelectGoods)
    const picker = new GoodsPicker(dialog.props as GoodsPickerProps)
    picker.keyword = '100003'
    await picker.list.reload()
    dialog.close(picker.list.rows[0])
    const { popup } = (await waitForDialog(ControlGood)).props as { popup: LinePopup }
    popup.setInitialValues()
    await page.apply({ header: { locationManage: 2 } })
    await popup.changeValue('enter')
    const prices = folder === 'popEntry' && { retailPrice: 10.8, specialPrice: 10.8 }
    expect(page.tableData).toMatchObject([{ no: '100003', price: 10.8, ...prices }])
  },
)

test('the number of price tags is validated, saved and added up; labels are printed if a printer can be connected', async () => {
  const { page, popup } = await filled('tabEntry')
  await page.toPrint()
  expect(overlay.toast).toBe('请录入商品')
  await typeIntoField(popup, 'count', '0', 'enter')
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('商品[苏打饼干],调整数量不能为0')
  page.editGood(0, { ...page.tableData[0], count: '2', barCount: 1 })
  await page.saveOrder(SAVE)
  expect([page.state, ...page.totals.map(({ text }) => text)]).toEqual([SAVED, '2.000', '1.000'])
  expect(page.getColumnTexts(page.tableData[0]!)).toEqual({ left: '5.70', middle: '2.000', right: '1.000' })
  expect(page.getFooterButtons().map(({ text }) => text)).toEqual(['返回', '打印', '审核', '保存'])
  page.getFooterButtons()[0]!.run()
  expect(page.hasEntry).toBe(true)

  await page.toPrint()
  expect(overlay.toast).toBe('请连接蓝牙打印机后打印')
  // a printer that was connected earlier, but isn't any more
  setChosenPrinter({ deviceId: 'P1', name: 'Label', serviceIds: 's', characteristicId: 'c' })
  vi.spyOn(bluetooth, 'getConnectedDeviceIds').mockResolvedValue([])
  const connect = vi.spyOn(bluetooth, 'connect').mockResolvedValue()
  vi.useFakeTimers()
  const printing = Promise.all([page.toPrint(), answerDialog(PrintPage)])
  // a printer needs some time after connecting before it responds
  await vi.advanceTimersByTimeAsync(1400)
  expect(dialogs).toEqual([])
  await vi.advanceTimersByTimeAsync(100)
  vi.useRealTimers()
  const [, { lines }] = await printing
  expect([connect.mock.calls, lines]).toEqual([[['P1']], page.tableData])
  expect(page.getColumnTexts({ price: 0.0123 }).left).toBe('0.0123')
})

test.each([undefined, 0, '0.0000'])('a new line with a tag quantity of %s gets one tag', async count => {
  const page = await openEditor<TabEntry>('other/tabEntry')
  const popup = page.control({ item: { count }, type: 'add', index: NEW_LINE })
  popup.setInitialValues()
  expect(popup.goodMsg.count).toBe(1)
})

test('posters have a special price, which can be 0', async () => {
  const { page, popup } = await filled('popEntry')
  await typeIntoField(popup, 'specialPrice', '0')
  await typeIntoField(popup, 'limitCount', '3', 'enter')
  expect(page.tableData).toMatchObject([{ specialPrice: '0', limitCount: '3', vipLimitCount: 0 }])
  await page.saveOrder(SAVE)
  const reopened = page.control({ item: { ...page.tableData[0]!, specialPrice: 0 }, type: 'edit', index: 0 })
  reopened.setInitialValues()
  expect(Number(reopened.goodMsg.specialPrice)).toBe(0)
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(page.state).toBe(READ_ONLY)
})

const product = {
  ...{ goodsId: '1001', goodsItemId: '1041', no: '100001', code: '6901100000003', name: '苏打饼干', goodsSpec: '100g' },
  ...{ unit: '盒', brandName: '云杉', price: 11, vipPrice: 12, purchaseCount: 13, ratio: 1 },
}
const filledHeader = {
  ...{ title: '新价签', merchantId: '111', merchantName: '人民路店', purchaseId: '3001', purchaseName: '林晓燕' },
  ...{ priceType: '2', priceText: '促销价', paperSize: 'A5', remark: '备注' },
}

async function openFilled(folder: string) {
  const page = await openEditor<TabEntry>(`other/${folder}`)
  await page.init()
  await page.apply({ header: filledHeader })
  return page
}

test.each([
  ['tabEntry', { count: '2', barCount: '3' }],
  ['popEntry', { specialPrice: '9', limitCount: '2', vipLimitCount: '3' }],
])('%s: a save sends all values of the header and the lines', async (folder, typed) => {
  const page = await openFilled(folder)
  await enterLine(page, product, typed)
  await page.saveOrder(SAVE)
  expect((await desk.getRequests('vouchers/create')).at(-1)!.body).toMatchObject({
    voucher: filledHeader,
    details: [{ ...product, ...typed }],
  })
})

test('the type of the price is shown, even if the server sends it as a number', async () => {
  const page = await openFilled('tabEntry')
  await enterLine(page, product)
  await page.saveOrder(SAVE)
  const reply = { content: { voucher: { priceType: 2, priceText: '' } } }
  await desk.sendCommand('on', { path: `${page.selectId}/update`, merge: true, reply })
  const saved = await openEditor<TabEntry>('other/tabEntry', { id: page.selectId })
  await saved.init()
  expect(saved.form.priceText).toBe('促销价')
})

test('choosing another organisation removes the employee, who belongs to the former one', async () => {
  const page = await openFilled('tabEntry')
  const organisationRow = page.headerRows.find(({ label }) => label === '组织机构')!
  const choosing = page.selectDkRow(organisationRow)
  await answerDialog(SelectMerchant, { id: '112', name: '解放路店' })
  await Promise.all([choosing, answerQuestion(true)])
  expect(page.form).toMatchObject({ merchantId: '112', purchaseId: '', purchaseName: '' })
})
