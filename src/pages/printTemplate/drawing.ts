import JsBarcode from 'jsbarcode'
import {
  elementTitles,
  getLabelElementText,
  isBarcode,
  type LabelElement,
  type LabelRecord,
  type PaperTemp,
  PIXELS_PER_MM,
} from '@/printing/label-template'

/** The sample product on the label in the designer and on test prints. Fields without a sample value show their own name. */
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
  barcode: '6901234567892',
}

export interface Point {
  x: number
  y: number
}

/** The height and width of a printed Chinese character in dots. */
const CHARACTER_DOTS = 24
/** Returns how many Chinese characters would be as wide as this text. ASCII characters are half as wide. */
const countCharacterWidths = (text: string) => [...text].reduce((sum, letter) => sum + (letter < '\u0080' ? 0.5 : 1), 0)

/** Returns what is printed for the sample product, with its size in the designer's pixels before the element is rotated. */
export function measureElement(element: LabelElement, { dpi }: PaperTemp) {
  const dotSize = (PIXELS_PER_MM * 25.4) / Number(dpi)
  if (isBarcode(element)) return measureBarcode(element, dotSize)

  const text = getLabelElementText(element, testValue.fields)
  return { ...measureText(text, dotSize, element), dotSize, bars: undefined, barHeight: 0 }
}

/** Returns the bars with their height, the text below them, and the size of both together (`width` and `height`). */
function measureBarcode(element: LabelElement, dotSize: number) {
  const bars = createBarcodeSvgPath(element)
  const barsWidth = (bars?.dots ?? 0) * dotSize
  const barHeight = Number(element.bcHeight) * PIXELS_PER_MM
  // the text below the bars can't be enlarged
  const textBelow = measureText(String(testValue.barcode), dotSize, { scaleX: 1, scaleY: 1 })
  return {
    ...textBelow,
    dotSize,
    bars: bars?.path,
    barHeight,
    width: Math.max(textBelow.width, barsWidth),
    height: barHeight + textBelow.height,
  }
}

/** Returns the size of a text. `textWidth` and `lineHeight` are its size before it is enlarged by `scaleX` and `scaleY`. */
function measureText(text: string, dotSize: number, { scaleX, scaleY }: Pick<LabelElement, 'scaleX' | 'scaleY'>) {
  const lineHeight = CHARACTER_DOTS * dotSize
  const textWidth = countCharacterWidths(text) * lineHeight
  // even an empty text is as wide as one character, so that the user can select it
  const width = Math.max(textWidth * scaleX, lineHeight)
  return { text, textWidth, lineHeight, scaleX, scaleY, width, height: lineHeight * scaleY }
}

export const getRotation = (element: LabelElement): number =>
  Number((isBarcode(element) ? element.angle : element.rotation) ?? 0)

/** Returns the rectangle that an element covers on the label. The element is rotated around its top left corner. */
export function getCoveredArea(element: LabelElement, paper: PaperTemp) {
  const { width, height } = measureElement(element, paper)
  const angle = (getRotation(element) * Math.PI) / 180
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ] as const
  const xs = corners.map(([x, y]) => element.x + x * Math.cos(angle) - y * Math.sin(angle))
  const ys = corners.map(([x, y]) => element.y + x * Math.sin(angle) + y * Math.cos(angle))
  return { left: Math.min(...xs), right: Math.max(...xs), top: Math.min(...ys), bottom: Math.max(...ys) }
}

type CoveredArea = ReturnType<typeof getCoveredArea>

export const doAreasOverlap = (one: CoveredArea, other: CoveredArea): boolean =>
  one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top

/** Returns the distance from a point to the area that an element covers, or 0 if the point is inside. */
export function getDistanceToArea({ left, right, top, bottom }: CoveredArea, { x, y }: Point): number {
  const horizontalDistance = Math.max(left - x, 0, x - right)
  const verticalDistance = Math.max(top - y, 0, y - bottom)
  return Math.hypot(horizontalDistance, verticalDistance)
}

/**
 * Returns the bars of the sample barcode as an SVG path with a height of 1, and their width in printed dots. Returns undefined if this type
 * of barcode can't contain the code.
 */
export function createBarcodeSvgPath(element: LabelElement): { path: string; dots: number } | undefined {
  const { codeType = '', dwh: barWidths } = element
  const barsAndGaps = encodeSampleCode(codeType)
  if (!barsAndGaps) return undefined

  let path = ''
  let dots = 0
  // "1101" consists of the bar "11", the gap "0" and the bar "1"
  for (const [barOrGap] of barsAndGaps.matchAll(/1+|0+/g)) {
    const width = getWidthInDots(barOrGap, codeType, barWidths)
    const isBar = barOrGap.startsWith('1')
    if (isBar) path += `M${dots} 0h${width}v1h${-width}z`
    dots += width
  }
  return dots > 0 ? { path, dots } : undefined
}

/** Returns the width of a bar or gap, such as "11". With the `barWidths` "1:2", narrow ones are one dot wide, and wide ones two dots. */
function getWidthInDots({ length }: string, codeType: string, barWidths: string): number {
  const [narrow = 1, wide = 1] = barWidths.split(':').map(Number)
  // in CODE_39, all are either narrow or wide; in other types, the width is a multiple of the narrow one
  const isWide = codeType === 'CODE_39' && length > 1
  return isWide ? wide : length * narrow
}

/** Returns the bars (1) and gaps (0) of the sample barcode, such as "1101". Empty if this type of barcode can't contain the code. */
function encodeSampleCode(codeType: string): string {
  // JsBarcode writes its result into this object
  const barcode: { encodings?: { data: string }[] } = {}
  try {
    JsBarcode(barcode, String(testValue.barcode), {
      format: codeType.replace('_', ''),
      // printers print the type CODE_128 as EAN128
      ean128: true,
      // all bars have the same height
      flat: true,
    })
  } catch {
    return ''
  }
  return (barcode.encodings ?? []).map(({ data }) => data).join('')
}
