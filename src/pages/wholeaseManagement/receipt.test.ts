import { expect, test } from 'vitest'
import { createReceiptBytes } from './receipt'

const hex = (bytes: Uint8Array) =>
  [...bytes]
    .map(byte => byte.toString(16).padStart(2, '0'))
    .join(' ')
    .toUpperCase()
const words = { title: '批发销售单', warehouse: '出货仓库', source: '订货单:' }

test('a receipt starts and ends with the exact printer commands', () => {
  const start = hex(createReceiptBytes(words, { customerName: '人民路饭店' }, []))
  const modes = '1B 4D 00 1B 45 00 1B 2D 00 1C 2D 00 1B 7B 00 1D 42 00 1B 56 00 1C 26 1B 39 00'
  expect(start).toMatch(
    new RegExp(
      `^1B 61 00 1B 24 00 00 1D 21 11 ${modes} 20 20 20 20 20 20 20 C5 FA B7 A2 CF FA CA DB B5 A5 0D 0A 0D 0A ` +
        `1B 61 00 1B 24 00 00 1D 21 00 ${modes} B4 F3 BF CD BB A7 3A C8 CB`,
    ),
  )
  expect(start).toMatch(/0D 0A 0D 0A 0D 0A 0D 0A 0D 0A 0D 0A$/)
})

test('the text fits into 48 columns, even with long names and barcodes', () => {
  const form = { no: 'PFX1', warehouseName: '门店仓', purchaseName: '陈文静', operatorName: '林晓燕' }
  const long = '一二三四五六七八九十甲乙丙丁戊己庚辛𠮷'
  const lines = [
    { code: '6901100000027,2,3', name: `"${long}`, count: '12.5', price: 3.2, amount: 0.1 },
    { code: null as never, name: long + long, count: 0.385, giftCount: 2, price: 8.125 },
    { code: '1'.repeat(46), name: long, count: 123456789012, amount: 0 },
  ]
  const bytes = createReceiptBytes({ ...words, additionalLine: '有效日期:2026-12-31' }, form, lines)
  const texts = new TextDecoder('gb18030')
    .decode(bytes)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the printer's commands
    .replace(/\u001ba.*?\u001b9\u0000/gs, '')
    .split('\r\n')
  const rule = '-'.repeat(48)
  expect(texts.slice(2, 7)).toEqual(['大客户:', '出货仓库:门店仓', '订货单:', '单号:PFX1', '有效日期:2026-12-31'])
  expect(texts.slice(7, 21)).toEqual([
    ...[rule, '品名/数量     赠送       单价       合计        ', rule],
    ...['[6901100000027]一二三四五六七八九十甲乙丙丁戊', '12.50         0.00       3.20       0.10', rule],
    ...[`[]${long}一二三`, '0.385         2.00       8.125      3.13', rule],
    ...[`[${'1'.repeat(46)}]`, '123456789012.000.00       0.00       0.00', rule],
    ...['合计金额:3.23', rule],
  ])
  expect(texts[21]).toBe('业务员:陈文静')
  expect(texts[22]).toBe('制单人:林晓燕')
  expect(texts[23]).toMatch(/^打印日期:\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/)
})
