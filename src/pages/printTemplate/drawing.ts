import JsBarcode from 'jsbarcode'
import {
  elementTitles,
  type LabelElement,
  type LabelRecord,
  type PaperTemp,
  PIXELS_PER_MM,
  printedText,
} from '@/printing/label-template'

/** What the designer shows and its test label says. A field that the goods lacks says its own name. */
export const testValue: LabelRecord = {
  fields: {
    ...elementTitles,
    code: '6901234567892',
    name: '样品炸酱面180g*50',
    no: 'A0000002',
    unit: '箱',
    spec: '50/箱',
    price: '12.00',
    discountRate: '90',
    vipPrice: '11.00',
    vipPrice2: '11.00',
    vipPrice3: '11.00',
  },
  symbol: '6901234567892',
}

export interface Point {
  x: number
  y: number
}

export const isBarcode = ({ type, isCode }: LabelElement): boolean => type === 'code' && isCode

/** The printer's letters are so many dots high, and as wide; plain ones take half the place. */
const LETTER = 24
const length = (text: string) => [...text].reduce((sum, letter) => sum + (letter < '\u0080' ? 0.5 : 1), 0)

/** An element as it is printed for the sample, in the designer's pixels and before it is turned: bars, and text beneath them. */
export function drawn(element: LabelElement, { dpi }: PaperTemp) {
  const dot = (PIXELS_PER_MM * 25.4) / Number(dpi)
  const line = LETTER * dot
  const isCode = isBarcode(element)
  const text = isCode ? String(testValue.symbol) : printedText(element, testValue.fields)
  const textWidth = length(text) * line
  const { scaleX, scaleY } = isCode ? { scaleX: 1, scaleY: 1 } : element
  const bars = isCode ? barsOf(element) : undefined
  const barHeight = isCode ? Number(element.bcHeight) * PIXELS_PER_MM : 0
  return {
    text,
    textWidth,
    line,
    scaleX,
    scaleY,
    dot,
    bars: bars?.path,
    barHeight,
    width: Math.max(textWidth * scaleX, (bars?.dots ?? 0) * dot, line),
    height: barHeight + line * scaleY,
  }
}

export const turnOf = (element: LabelElement): number =>
  Number((isBarcode(element) ? element.angle : element.rotation) ?? 0)

/** The place that an element takes up on the label, turned about its own corner. */
export function boxOf(element: LabelElement, paper: PaperTemp) {
  const { width, height } = drawn(element, paper)
  const turn = (turnOf(element) * Math.PI) / 180
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ] as const
  const xs = corners.map(([x, y]) => element.x + x * Math.cos(turn) - y * Math.sin(turn))
  const ys = corners.map(([x, y]) => element.y + x * Math.sin(turn) + y * Math.cos(turn))
  return { left: Math.min(...xs), right: Math.max(...xs), top: Math.min(...ys), bottom: Math.max(...ys) }
}

type Box = ReturnType<typeof boxOf>

/** How far a point is from an element; 0 on it. */
export function distance({ left, right, top, bottom }: Box, { x, y }: Point): number {
  return Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom))
}

/** The sample's bars, 1 high and as many dots wide as they are printed. Nothing when this kind of barcode can't hold it. */
export function barsOf({ codeType = '', dwh }: LabelElement): { path: string; dots: number } | undefined {
  const code: { encodings?: { data: string }[] } = {}
  try {
    JsBarcode(code, String(testValue.symbol), { format: codeType.replace('_', ''), ean128: true, flat: true })
  } catch {
    return undefined
  }
  const [narrow = 1, wide = 1] = dwh.split(':').map(Number)
  let path = ''
  let dots = 0
  for (const [run] of (code.encodings ?? [])
    .map(({ data }) => data)
    .join('')
    .matchAll(/1+|0+/g)) {
    // this kind has bars of two widths; those of the others are so many narrow ones wide
    const width = codeType === 'CODE_39' && run.length > 1 ? wide : run.length * narrow
    if (run.startsWith('1')) path += `M${dots} 0h${width}v1h${-width}z`
    dots += width
  }
  return dots > 0 ? { path, dots } : undefined
}
