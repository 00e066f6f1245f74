import { fixed } from '@/common/calculate'
import { money } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { parseJson } from '@/platform/storage'
import { printable } from '@/printing/print'

/** A label as the office has laid it out; lengths are in pixels of its designer. */
export interface TagLayout {
  /** In millimetres. */
  pagewidth: number | string
  pageheight: number | string
  details?: readonly TagElement[]
}

interface TagElement {
  isCode?: boolean
  /** "CODE_128" */
  codeType?: string
  /** Which of the line's fields is printed. */
  code: string
  pleft: number
  ptop: number
  codeHeight?: number
}

const PIXELS_PER_MM = 3.779676365211229
const DOTS_PER_MM = 8
const px2mm = (pixels: unknown) => Number(pixels ?? 0) / PIXELS_PER_MM
const dots = (pixels: unknown, decimals: number) => fixed(DOTS_PER_MM * fixed(px2mm(pixels), decimals), 2)

const prices = /^(price[1-5]?|vipPrice|specialPrice|count[1-5])$/

function symbology(type = ''): string {
  const [kind, number] = type.split('_')
  if (kind !== 'CODE' || number === undefined) return type
  return number === '128' ? 'EAN128' : '39'
}

function elementOf(element: TagElement, line: GoodsLine): string {
  const { isCode, codeType, code, pleft, ptop, codeHeight } = element
  const at = `${dots(pleft, 2)},${dots(ptop, 2)}`
  const value = line[code as keyof GoodsLine]
  if (isCode)
    return `BARCODE ${at},"${printable(symbology(codeType))}",${dots(codeHeight, 0)},1,0,2,2,"${printable(value)}"`
  return `TEXT ${at},"TSS24.BF2",0,1,1,"${printable(prices.test(code) ? money(value) : value)}"`
}

/** The printer's commands for a line's label: one, however many tags the line asks for. */
export const tagOf = ({ pagewidth, pageheight, details = [] }: TagLayout, line: GoodsLine): string =>
  [
    `SIZE ${Number(pagewidth)}mm,${Number(pageheight)}mm`,
    ...['GAP 4mm,0mm', 'DIRECTION 0', 'CLS'],
    ...details.map(element => elementOf(element, line)),
    'PRINT 1,1',
    '',
  ].join('\r\n')

/** A layout out of its JSON text; nothing if it is none. */
export function layoutIn(config: string | undefined): TagLayout | undefined {
  const layout = parseJson<TagLayout>(config)
  return layout && Number(layout.pagewidth) > 0 && Number(layout.pageheight) > 0 ? layout : undefined
}
