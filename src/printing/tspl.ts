import { toNumber } from '@/common/number-format'
import { removeUnprintableCharacters } from './print'

/* Commands for label printers, in the printer language TSPL. Each command is one line. Lengths are in millimetres or dots. */

/** A position in dots, such as "12.5,40". */
type Position = string

/** Returns the name that printers use for a barcode type such as "CODE_128". */
function toPrinterBarcodeType(type = ''): string {
  const [prefix, number] = type.split('_')
  if (prefix !== 'CODE' || number === undefined) return type
  return number === '128' ? 'EAN128' : '39'
}

export const createTextCommand = (position: Position, text: unknown, rotation = 0, scaleX = 1, scaleY = 1): string =>
  `TEXT ${position},"TSS24.BF2",${rotation},${scaleX},${scaleY},"${removeUnprintableCharacters(text)}"`

/**
 * Returns the text of a price on a label. A price of 0 means that nobody has entered one, so the text is empty: customers would take "0.00"
 * for the real price.
 */
export const formatLabelPrice = (price: unknown, show: (price: unknown) => string = String): string =>
  toNumber(price) === 0 ? '' : show(price)

interface Barcode {
  position: Position
  /** The type, such as "CODE_128". */
  type: string | undefined
  /** The height of the bars in dots. */
  height: unknown
  /** The product's codes, separated by commas. Only the first one is printed. */
  codes: unknown
  angle?: number
  /** The widths of a narrow and a wide bar in dots. */
  barWidths?: string
}

/** Returns the command for a barcode with its number below the bars. Returns an empty list if there is no code. */
export function createBarcodeCommand({
  position,
  type,
  height,
  codes,
  angle = 0,
  barWidths = '2,2',
}: Barcode): string[] {
  // a product can have several codes, separated by commas: print the first one
  const trimmedCodes = removeUnprintableCharacters(codes)
    .split(',')
    .map(code => code.trim())
  const firstCode = trimmedCodes.find(code => code !== '')
  if (!firstCode) return []

  const printerType = removeUnprintableCharacters(toPrinterBarcodeType(type))
  const showNumberBelowBars = 1
  return [`BARCODE ${position},"${printerType}",${height},${showNumberBelowBars},${angle},${barWidths},"${firstCode}"`]
}

type Millimetres = number | string

/** Returns all commands for one label with this content. */
export const composeLabel = (
  size: readonly [Millimetres, Millimetres],
  gap: Millimetres,
  content: readonly string[],
): string =>
  [`SIZE ${size[0]}mm,${size[1]}mm`, `GAP ${gap}mm,0mm`, 'DIRECTION 0', 'CLS', ...content, 'PRINT 1,1', ''].join('\r\n')
