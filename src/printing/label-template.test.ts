import { expect, test } from 'vitest'
import {
  createLabelCommands,
  createLabelElement,
  defaultPaper,
  type LabelElement,
  parseTemplate,
} from './label-template'

const element = (type: string, more: Partial<LabelElement> = {}): LabelElement => ({
  ...createLabelElement(type),
  ...more,
})
const code = '6901234567892'
const goods = { fields: { name: '样品炸酱面180g*50', code, discountRate: '90' }, barcode: code }
const lines = (details: LabelElement[], paper = {}, record: Parameters<typeof createLabelCommands>[1] = goods) =>
  createLabelCommands({ paperTemp: { ...defaultPaper, ...paper }, details }, record).split('\r\n')

test('a label contains the elements of its template', () => {
  const details = [
    element('name'),
    element('code', { isCode: true, y: 40 }),
    element('discountRate', { x: 150 }),
    element('custom1', { x: 150, y: 100 }),
  ]
  expect(lines(details)).toEqual([
    'SIZE 74mm,42mm',
    'GAP 2mm,0mm',
    'DIRECTION 0',
    'CLS',
    'TEXT 15.98,15.98,"TSS24.BF2",0,1,1,"样品炸酱面180g*50"',
    'BARCODE 15.98,100.56,"EAN128",119.88,1,0,1,2,"6901234567892"',
    'TEXT 333.13,15.98,"TSS24.BF2",0,1,1,"9折"',
    'TEXT 333.13,227.42,"TSS24.BF2",0,1,1,"自定义1"',
    'PRINT 1,1',
    '',
  ])
})

test.each<{ what: string; one: LabelElement; paper?: object; record?: Partial<typeof goods>; part: string }>([
  {
    what: 'a printer with a higher resolution',
    one: element('code', { isCode: true }),
    paper: { dpi: 300 },
    part: 'BARCODE 23.62,23.62,"EAN128",177.17,1,0,1,2,',
  },
  {
    what: 'sizes that the user typed',
    one: element('code', { isCode: true, bcHeight: '20' }),
    paper: { paperWidth: '74.5' },
    part: '"EAN128",159.84,',
  },
  {
    what: 'another type of barcode',
    one: element('code', { isCode: true, codeType: 'CODE_39', angle: 90, dwh: '2:4' }),
    part: '"39",119.88,1,90,2,4,',
  },
  {
    what: 'a barcode without a value',
    one: element('code', { isCode: true }),
    record: { barcode: '' },
    part: 'PRINT 1,1',
  },
  {
    what: 'a barcode as text',
    one: element('code', { rotation: 90, scaleX: 2 }),
    part: `"TSS24.BF2",90,2,1,"${code}"`,
  },
  { what: 'a discount in percent', one: element('discountRate', { hasPercent: true }), part: '"90%"' },
  {
    what: 'a discount with decimals',
    one: element('discountRate'),
    record: { fields: { ...goods.fields, discountRate: '88.8' } },
    part: '"8.88折"',
  },
  ...[true, false].map(hasPercent => ({
    what: `a missing discount, with hasPercent ${hasPercent}`,
    one: element('discountRate', { hasPercent }),
    record: { fields: { ...goods.fields, discountRate: '' } },
    part: ',""',
  })),
  {
    what: 'a field with another name in documents',
    one: element('spec'),
    record: { fields: { ...goods.fields, spec: '', goodsSpec: '5kg' } as typeof goods.fields },
    part: ',"5kg"',
  },
  { what: 'a missing field', one: element('boxedNum'), part: ',""' },
  ...['price', 'vipPrice', 'vipPrice2', 'vipPrice3'].map(type => ({
    what: `a ${type} that nobody has entered`,
    one: element(type),
    record: { fields: { ...goods.fields, [type]: '0.0000' } as typeof goods.fields },
    part: ',""',
  })),
  {
    what: 'a price with its decimals',
    one: element('price'),
    record: { fields: { ...goods.fields, price: '12.00' } as typeof goods.fields },
    part: ',"12.00"',
  },
  { what: 'a position outside the margin', one: element('name', { x: -4, y: -20 }), part: 'TEXT 7.53,-26.30,' },
  {
    what: 'a text that would end the printer command',
    one: element('custom1', { title: '特价"\r\nPRINT 99' }),
    part: '"特价PRINT 99"',
  },
])('creates the right printer command for $what', ({ one, paper, record, part }) => {
  expect(lines([one], paper, { ...goods, ...record })[4]).toContain(part)
})

test('if values of a stored template can’t be printed, defaults replace them', () => {
  const paper = { paperWidth: 0, paperHeight: '30.5', paperGap: '2\r\nFORMAT', dpi: '300' }
  const stored = [
    { type: 'name', x: 12, scaleX: null, rotation: 'CLS' },
    null,
    { x: 3 },
    { type: 'code', dwh: '1:2\r\nPRINT 99', angle: 'x' },
  ]
  const template = parseTemplate({ paperTemp: JSON.stringify(paper), details: JSON.stringify(stored) })
  expect(template.paperTemp).toEqual({ ...defaultPaper, paperHeight: '30.5', dpi: '300' })
  expect(template.details).toEqual([element('name', { x: 12 }), element('code')])
  // labels without a gap
  expect(parseTemplate({ paperTemp: '{"paperGap":0}' }).paperTemp).toEqual({ ...defaultPaper, paperGap: 0 })
  for (const text of ['{"a"', 'null', '{}', undefined]) {
    expect(parseTemplate({ paperTemp: text, details: text })).toEqual({ paperTemp: defaultPaper, details: [] })
  }
})
