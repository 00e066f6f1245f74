import { toNumber } from '@/common/number-format'
import { toPrintableText } from './print'

/* Commands for label printers, in the language TSPL. Each command is one line. Lengths are in millimetres or dots. */

/** A position in dots, such as "12.5,40". */
type Position = string

/** Returns the name that printers use for a barcode type such as "CODE_128". */
function getBarcodeType(type = ''): string {
  const [kind, number] = type.split('_')
  if (kind !== 'CODE' || number === undefined) return type
  return number === '128' ? 'EAN128' : '39'
}

export const createTextCommand = (at: Position, text: unknown, rotation = 0, scaleX = 1, scaleY = 1): string =>
  `TEXT ${at},"TSS24.BF2",${rotation},${scaleX},${scaleY},"${toPrintableText(text)}"`

/**
 * Returns the text of a price on a label. A price of 0 means that nobody has entered one, so its text is empty: customers would
 * believe "0.00".
 */
export const formatLabelPrice = (price: unknown, show: (price: unknown) => string = String): string =>
  toNumber(price) === 0 ? '' : show(price)

/**
 * Returns the command for a barcode with its number below the bars. `bars` are the widths of narrow and wide bars. If a product has
 * several codes, prints the first one. Without a code, returns no command.
 */
export function createBarcodeCommand(
  at: Position,
  type: string | undefined,
  height: unknown,
  codes: unknown,
  angle = 0,
  bars = '2,2',
): string[] {
  const code = toPrintableText(codes)
    .split(',')
    .find(one => one.trim())
  return code
    ? [`BARCODE ${at},"${toPrintableText(getBarcodeType(type))}",${height},1,${angle},${bars},"${code.trim()}"`]
    : []
}

type Millimetres = number | string

/** Returns the commands for one complete label. */
export const label = (
  size: readonly [Millimetres, Millimetres],
  gap: Millimetres,
  content: readonly string[],
): string =>
  [`SIZE ${size[0]}mm,${size[1]}mm`, `GAP ${gap}mm,0mm`, 'DIRECTION 0', 'CLS', ...content, 'PRINT 1,1', ''].join('\r\n')
