import { beforeEach, expect, test, vi } from 'vitest'
import { getToday } from '@/common/date-helper'
import { APPROVE, type GoodsLine, NEW_LINE, READ_ONLY, SAVE, type VoucherHeader } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { overlay } from '@/platform/overlay'
import { type LabelRecord, parseTemplate } from '@/printing/label-template'
import { SelectMerchant } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  pressKeys,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import type GoodsCode from './add'
import PrintTemplate from './PrintTemplate.vue'

const printed = vi.hoisted(() => [] as LabelRecord[])
vi.mock(import('@/printing/label-template'), async original => ({
  ...(await original()),
  printLabels: async (_, records) => void printed.push(...records),
}))
beforeEach(() => void printed.splice(0))

const desk = useStandInServer()

async function opened(query?: Record<string, string>) {
  const page = await openEditor<GoodsCode>('marketing/goodsCode', query)
  await page.init()
  return page
}
const rice: GoodsLine = { goodsId: '1021', goodsItemId: '1021', no: '100021', name: '大米', price: 12.5 }

const lastDay = (page: GoodsCode) => page.headerRows.find(({ field }) => field === 'expireAt')?.getValue?.(page)

test('a new discount that is saved after midnight ends on the new day, unless the user has chosen a date', async () => {
  const sent = async (...chosen: VoucherHeader[]) => {
    vi.setSystemTime('2099-01-02 23:55')
    const page = await opened()
    await page.apply({ header: { merchantId: '111' }, lines: [{ ...rice, discountCount: '1' }] })
    for (const header of chosen) await page.apply({ header })
    vi.setSystemTime('2099-01-03 00:05')
    const shown = lastDay(page)
    await page.saveOrder(SAVE)
    return [shown, page.form.expireAt]
  }
  expect(await sent()).toEqual(['2099-01-03', '2099-01-03'])
  expect(await sent({ expireAt: '2099-01-09' })).toEqual(['2099-01-09', '2099-01-09'])
})

test('the approval creates a discount code for each piece, and each code gets its own label', async () => {
  const page = await opened()
  const { foundTime, targetTypeText, discountTypeText } = page.form
  expect([lastDay(page), foundTime, targetTypeText, discountTypeText]).toEqual([
    ...[getToday(), ['00:00', '23:59'], '商品', '折扣'],
  ])
  // lines need no location, even in a warehouse where products have no fixed one
  await page.apply({ header: { merchantId: '111', merchantName: '人民路店', locationManage: 2 } })
  page.goAdd()
  await enterLine(page, rice, { discountRate: '85', discountCount: '2' })
  // a new document must be saved before it can be approved
  expect(page.getFooterButtons().map(({ text, isDisabled }) => [text, isDisabled])).toEqual([
    ['返回', undefined],
    ['审核', true],
    ['保存', false],
  ])
  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).find(({ method }) => method === 'POST')!
  expect(body.voucher).toMatchObject({ platform: 'XCX', expireAt: getToday(), foundTime: ['00:00', '23:59'] })
  expect(body.details[0]).toMatchObject({ discountRate: '85', discountCount: '2', oldPrice: 12.5, price: '10.63' })

  await desk.sendCommand('task', { polls: 0, on: 'audit' })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  await vi.waitFor(() => expect([page.state, page.tableData[0]?.codeItems?.length]).toEqual([READ_ONLY, 2]))
  const viewed = await opened({ id: page.selectId, show: '1' })
  expect([viewed.form.foundTime, viewed.getFooterButtons().map(({ text }) => text)]).toEqual([
    ['00:00', '23:59'],
    ['返回', '打印'],
  ])
  await Promise.all([viewed.toPrint(), answerDialog(PrintTemplate, parseTemplate(undefined))])
  const codes = page.tableData[0]!.codeItems!.map(({ discountCode }) => discountCode)
  expect(printed.map(({ barcode, fields }) => [barcode, fields.expireAt, fields.price])).toEqual(
    codes.map(code => [code, getToday(), '10.63']),
  )
  expect(new Set(codes).size).toBe(2)
})

test('asks before deleting a line with discount codes whose product was deleted from the catalogue', async () => {
  const page = await opened()
  await page.apply({ header: { merchantId: '111' }, lines: [{ ...rice, discountCount: '5' }] })
  void page.exceptions.showChangedProducts({ dels: [{ id: '1021' }] })
  const { confirmRemoval } = (await waitForDialog(DkCkOdGoods)).props as never as {
    confirmRemoval: (invalid: object) => Promise<boolean>
  }
  void confirmRemoval({ goods: ['1021'], groups: [] })
  expect(await answerQuestion(false)).toContain('大米')
})

test('the price always matches the discount rate, whatever the user types', async () => {
  const page = await opened()
  const popup = openLinePopup(page, rice)
  const line = () => [popup.goodMsg.discountRate, popup.goodMsg.price, popup.goodMsg.discountCount]
  popup.focusInitialField()
  expect(line()).toEqual([0, 12.5, 1])
  await popup.changeValue('enter')
  expect([overlay.toast, page.tableData]).toEqual(['折扣必须大于0', []])

  await typeIntoField(popup, 'discountRate', '150')
  const { moveCount } = overlay
  await typeIntoField(popup, 'discountCount', 'enter')
  expect([overlay.toast, ...line()]).toEqual(['折扣率不能大于100%', 100, '12.50', 1])
  // the rate was reset to 100, so the second half of a double tap on Enter must not confirm it
  expect(overlay.moveCount).toBe(moveCount + 1)
  await typeIntoField(popup, 'discountRate', '85', '8', '')
  await typeIntoField(popup, 'discountCount', '')
  await pressKeys(popup, '.')
  await popup.changeValue('enter')
  expect(page.tableData[0]).toMatchObject({ discountRate: 100, price: '12.50', discountCount: 1 })

  const again = openLinePopup(page, page.tableData[0]!)
  await typeIntoField(again, 'discountRate', '85', 'enter')
  const third = openLinePopup(page, page.tableData[0]!)
  await typeIntoField(third, 'discountRate', '8', '', 'enter')
  expect(page.tableData[0]).toMatchObject({ discountRate: '85', price: '10.63' })
  await enterLine(page, page.tableData[0]!, { discountRate: '12.5' })
  expect(page.tableData[0]?.price).toBe('1.56')
  for (const [rate, price] of [
    ['30', '0.0037'],
    ['50', '0.0062'],
    ['100', '0.01'],
  ]) {
    const cheap = await enterLine(page, { ...rice, goodsItemId: '1022', price: 0.0123 }, { discountRate: rate! })
    expect(cheap.line.price).toBe(price)
  }
})

test('asks about lines without discount codes, and shows the server’s error if the hours end before they start', async () => {
  const page = await opened()
  await page.apply({ header: { merchantId: '111', foundTime: ['20:00', '08:00'] } })
  page.goAdd()
  await enterLine(page, rice, { discountRate: '50', discountCount: '0' })
  await enterLine(page, { ...rice, goodsItemId: '1022' }, { discountRate: '50' })
  await Promise.all([page.saveOrder(SAVE), answerDialog(GoodsNoCount, true)])
  expect([overlay.toast, page.tableData.length, page.hasUnsavedChanges]).toEqual([
    '时间段的结束时间不能早于开始时间',
    1,
    true,
  ])
})

test('each piece that was weighed on the store’s scales gets its own line, because the weights differ', async () => {
  const page = await opened()
  await page.apply({ header: { merchantId: '111' }, lines: [{ ...rice, customBar: 1, total: 20, discountCount: '0' }] })
  page.hasEntry = false
  const content = [{ ...rice, customBar: 1, total: 25 }]
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content } } })
  const scan = page.scanGoods('2100021025009')
  expect(await answerQuestion(true)).toContain('当前商品已存在')
  expect((await answerDialog(ControlGood)).popup).toMatchObject({
    operation: { index: NEW_LINE },
    goodMsg: { total: 25 },
  })
  await scan
})

test('asks before the organisation is changed, even if there are no lines to lose', async () => {
  const page = await opened()
  const row = page.headerRows[0]!
  await page.apply({ header: { merchantId: '111', merchantName: '人民路店' } })
  const [, , question] = await Promise.all([
    page.selectDkRow(row),
    answerDialog(SelectMerchant, { id: '112', name: '解放路店' }),
    answerQuestion(false),
  ])
  expect([question, page.form.merchantId]).toEqual(['切换组织机构会清空单据明细，是否确认切换？', '111'])
})

test('a save sends everything, with keys instead of the texts from the server', async () => {
  const page = await opened()
  const header = {
    ...{ merchantId: '111', merchantName: '人民路店', expireAt: '2099-01-09', hasRepeat: true, remark: '备注' },
    foundTime: ['08:00', '20:30'],
  }
  await page.apply({ header })
  const weighed = { ...rice, code: '', goodsSpec: '散装', unit: 'kg', customBar: 1, count: 1.25, total: 15.63 }
  const product = { ...weighed, sellWay: { key: 'NORMAL', text: '购销' }, state: { key: 'SALE', text: '正常' } }
  const typed = { discountRate: '85', discountCount: '2' }
  await enterLine(page, product, typed)
  await page.saveOrder(SAVE)
  expect((await desk.getRequests('vouchers/create')).at(-1)!.body).toMatchObject({
    voucher: { ...header, platform: 'XCX' },
    details: [{ ...weighed, ...typed, sellWay: 'NORMAL', state: 'SALE', oldPrice: 12.5, price: '10.63' }],
  })
})
