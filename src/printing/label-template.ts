import { $calculate } from '@/common/calculate'
import type { Numeric } from '@/common/number-format'
import { moved } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { encode } from './gb18030'
import { printAll } from './print-queue'
import { requirePrinter } from './printer-link'
import { barcodeAt, label, textAt, toldPrice } from './tspl'

/** The paper, in millimetres. What the user types stays the text that he typed. */
export interface PaperTemp {
  paperWidth: number | string
  paperHeight: number | string
  /** Between two labels, and at the same time the margin inside each. */
  paperGap: number | string
  paperColumnCount: number | string
  dpi: number | string
}

/** What stands on a label: a field of the goods, its barcode, or a text of the template's own ("custom1" …). */
export interface LabelElement {
  type: string
  /** How the designer shows it; a text of the template's own prints it. */
  title: string
  value: string
  hasJoin: boolean
  /** The designer's pixels, from the margin's corner. */
  x: number
  y: number
  /** Kept for others that read templates: printers have letters of one height. */
  fontSize: number
  rotation: number
  scaleX: number
  scaleY: number
  /** The goods barcode as bars; else as text. */
  isCode: boolean
  /** How wide a narrow and a wide bar are: "1:2". */
  dwh: string
  angle?: number
  codeType?: string
  /** In millimetres. */
  bcHeight?: Numeric
  /** "90%" in place of "9折". */
  hasPercent?: boolean
}

export interface LabelTemplate {
  paperTemp: PaperTemp
  details: readonly LabelElement[]
}

/** What one label says: the goods' fields, and what its barcode holds. */
export interface LabelRecord {
  fields: Readonly<Record<string, unknown>>
  symbol: unknown
}

/** How long a millimetre is in the designer. */
export const PIXELS_PER_MM = 3.78

export const usualPaper: PaperTemp = { paperWidth: '74', paperHeight: '42', paperGap: 2, paperColumnCount: 1, dpi: 203 }

/** What can stand on a label, by its name. */
export const elementTitles: Readonly<Record<string, string>> = {
  no: '编号',
  code: '条码',
  name: '名称',
  discountRate: '折扣率',
  spec: '规格',
  unit: '单位',
  price: '零售价',
  boxedNum: '箱装规格',
  expireAt: '到期时间',
  qualityPeriod: '保质期',
  vipPrice: '会员价',
  vipPrice2: '会员价2',
  vipPrice3: '会员价3',
  ...Object.fromEntries([1, 2, 3, 4, 5].map(at => [`custom${at}`, `自定义${at}`])),
}

export function newElement(type: string): LabelElement {
  const title = elementTitles[type] ?? type
  const usual = {
    type,
    title,
    value: title,
    hasJoin: false,
    x: 0,
    y: 0,
    fontSize: 3,
    rotation: 0,
    scaleX: 1,
    scaleY: 1,
  }
  return type === 'code'
    ? { ...usual, isCode: false, dwh: '1:2', angle: 0, codeType: 'CODE_128', bcHeight: 15 }
    : { ...usual, isCode: false, dwh: '1:1' }
}

// ---- what the server keeps ----

const isNumber = (value: unknown) => /^-?\d+(\.\d+)?$/.test(String(value))
const isSize = (value: unknown) => isNumber(value) && Number(value) > 0

/** What a printer's command can't do without. */
const sound: Record<string, (value: unknown) => boolean> = {
  ...Object.fromEntries(
    ['paperWidth', 'paperHeight', 'dpi', 'fontSize', 'scaleX', 'scaleY', 'bcHeight'].map(key => [key, isSize]),
  ),
  ...Object.fromEntries(['x', 'y', 'rotation', 'angle'].map(key => [key, isNumber])),
  paperGap: value => isNumber(value) && Number(value) >= 0,
  dwh: value => /^\d+:\d+$/.test(String(value)),
}

/** A stored record; what it lacks, or holds in a form that can't be printed, is as usual. */
function completed<T extends object>(usual: T, stored: unknown): T {
  const fields = Object.entries(Object(stored)).filter(
    ([key, value]) => value !== undefined && (sound[key]?.(value) ?? true),
  )
  return { ...usual, ...Object.fromEntries(fields) }
}

/** A template out of its two JSON texts. Of broken ones the usual paper remains, and nothing on it. */
export function templateIn(stored: { paperTemp?: string; details?: string } | undefined): LabelTemplate {
  const details = parseJson<Partial<LabelElement>[]>(stored?.details)
  return {
    paperTemp: completed(usualPaper, parseJson(stored?.paperTemp)),
    details: (Array.isArray(details) ? details : []).flatMap(element =>
      typeof element?.type === 'string' ? [completed(newElement(element.type), element)] : [],
    ),
  }
}

// ---- printing ----

const prices = /^(price|vipPrice[23]?)$/

/** The text that an element prints. */
export function printedText({ type, title, hasPercent }: LabelElement, fields: LabelRecord['fields']): string {
  if (/^custom[1-5]$/.test(type)) return title
  // a document's lines have another name for it
  const told = type === 'spec' ? fields.spec || fields.goodsSpec : fields[type]
  if (prices.test(type)) return toldPrice(told)
  const value = String(told ?? '')
  if (type !== 'discountRate' || value === '') return value
  return hasPercent ? `${value}%` : `${$calculate.chu(value, 10)}折`
}

/** The printer's commands for one label. */
export function labelOf({ paperTemp, details }: LabelTemplate, { fields, symbol }: LabelRecord): string {
  const { paperWidth, paperHeight, paperGap, dpi } = paperTemp
  const dotsPerMm = Number(dpi) / 25.4
  const margin = Number(paperGap) * dotsPerMm
  const place = (pixels: number) => (margin + (pixels / PIXELS_PER_MM) * dotsPerMm).toFixed(2)

  const content = details.flatMap(element => {
    const { type, x, y, isCode, codeType, bcHeight, angle, dwh, rotation, scaleX, scaleY } = element
    const at = `${place(x)},${place(y)}`
    if (type !== 'code' || !isCode) return [textAt(at, printedText(element, fields), rotation, scaleX, scaleY)]
    const height = (Number(bcHeight) * dotsPerMm).toFixed(2)
    return barcodeAt(at, codeType, height, symbol, angle, dwh.replace(':', ','))
  })
  return label([paperWidth, paperHeight], paperGap, content)
}

/** Prints one label for each record, once a printer is there. */
export async function printLabels(template: LabelTemplate, records: readonly LabelRecord[]): Promise<void> {
  // the second half of a double tap would print all of them again
  moved()
  const printer = await requirePrinter()
  if (printer)
    void printAll(
      records.map(record => encode(labelOf(template, record))),
      printer,
    )
}
