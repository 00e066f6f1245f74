import { toNumber } from '@/common/number-format'
import { printable } from './print'

/** The commands of label printers. Lengths are millimetres or dots; each command ends its line. */

/** Where something stands: "12.5,40". */
type Place = string

/** What printers call a kind of barcode such as "CODE_128". */
function symbology(type = ''): string {
  const [kind, number] = type.split('_')
  if (kind !== 'CODE' || number === undefined) return type
  return number === '128' ? 'EAN128' : '39'
}

export const textAt = (at: Place, text: unknown, rotation = 0, scaleX = 1, scaleY = 1): string =>
  `TEXT ${at},"TSS24.BF2",${rotation},${scaleX},${scaleY},"${printable(text)}"`

/** A price as a label tells it. One that nobody has entered is left out: customers would take "0.00" at its word. */
export const toldPrice = (price: unknown, show: (price: unknown) => string = String): string =>
  toNumber(price) === 0 ? '' : show(price)

/**
 * A barcode with its number beneath the bars; `bars` are the widths of a narrow and a wide one. Of a goods' several codes it
 * is the first, and nothing where there is none.
 */
export function barcodeAt(
  at: Place,
  type: string | undefined,
  height: unknown,
  codes: unknown,
  angle = 0,
  bars = '2,2',
): string[] {
  const code = printable(codes)
    .split(',')
    .find(one => one.trim())
  return code ? [`BARCODE ${at},"${printable(symbology(type))}",${height},1,${angle},${bars},"${code.trim()}"`] : []
}

type Millimetres = number | string

/** One whole label. */
export const label = (
  size: readonly [Millimetres, Millimetres],
  gap: Millimetres,
  content: readonly string[],
): string =>
  [`SIZE ${size[0]}mm,${size[1]}mm`, `GAP ${gap}mm,0mm`, 'DIRECTION 0', 'CLS', ...content, 'PRINT 1,1', ''].join('\r\n')
