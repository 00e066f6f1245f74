import JsBarcode from 'jsbarcode'
import {
  elementTitles,
  type LabelElement,
  type LabelRecord,
  PIXELS_PER_MM,
  printedText,
} from '@/printing/label-template'

/** What the designer shows and its test label says. A field that the goods lacks says its own name. */
export const testValue: LabelRecord = {
  fields: {
    ...elementTitles,
    ...{ code: '6901234567892', name: '样品炸酱面180g*50', no: 'A0000002', unit: '箱', spec: '50/箱' },
    ...{ price: '12.00', discountRate: '90', vipPrice: '11.00', vipPrice2: '11.00', vipPrice3: '11.00' },
  },
  symbol: '6901234567892',
}

export interface Point {
  x: number
  y: number
}

export const isBarcode = ({ type, isCode }: LabelElement): boolean => type === 'code' && isCode

/** The height of an element's letters, in the designer's pixels. */
export const letters = ({ fontSize }: LabelElement): number => fontSize * PIXELS_PER_MM
/** The height of its bars; they are drawn twice as wide. */
export const barHeight = ({ bcHeight }: LabelElement): number => Number(bcHeight) * PIXELS_PER_MM

/** How long a text is printed, in letters: the plain ones take half the place of a Chinese one. */
const length = (text: string) => [...text].reduce((sum, letter) => sum + (letter < '\u0100' ? 0.5 : 1), 0)

/** The place that an element takes up before it is turned, with the sample's text in it. */
export function sizeOf(element: LabelElement): { width: number; height: number } {
  const line = letters(element)
  if (isBarcode(element)) return { width: 2 * barHeight(element), height: barHeight(element) + line }
  const { title, scaleX, scaleY } = element
  const longest = Math.max(length(title), length(printedText(element, testValue.fields)), 1)
  return { width: longest * line * scaleX, height: line * scaleY }
}

export const turnOf = (element: LabelElement): number =>
  Number((isBarcode(element) ? element.angle : element.rotation) ?? 0)

/** The place that an element takes up on the label, turned about its own corner. */
export function boxOf(element: LabelElement) {
  const { width, height } = sizeOf(element)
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

/** How far a point is from an element; 0 on it. */
export function distance(element: LabelElement, { x, y }: Point): number {
  const { left, right, top, bottom } = boxOf(element)
  return Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom))
}

/** The bars of a code, in a box of 1 by 1. Nothing when this kind of barcode can't hold it. */
export function barsOf({ codeType = '' }: LabelElement, code = String(testValue.symbol)): string | undefined {
  const drawn: { encodings?: { data: string }[] } = {}
  try {
    JsBarcode(drawn, code, { format: codeType.replace('_', ''), flat: true })
  } catch {
    return undefined
  }
  const modules = (drawn.encodings ?? []).map(({ data }) => data).join('')
  const bars = [...modules.matchAll(/1+/g)].map(({ 0: { length }, index = 0 }) => {
    const width = length / modules.length
    return `M${index / modules.length} 0h${width}v1h${-width}z`
  })
  return bars.join('') || undefined
}
