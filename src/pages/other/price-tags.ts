import { roundLikeToFixed } from '@/common/calculate'
import { formatTwoToFourDecimals } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { parseJson } from '@/platform/storage'
import { composeLabel, createBarcodeCommand, createTextCommand, formatLabelPrice } from '@/printing/tspl'

/** The layout of a label, as designed in the back office. Positions and heights are in pixels of the design tool. */
interface TagLayout {
  /** The size of the label in millimetres. */
  pagewidth: number | string
  pageheight: number | string
  details: readonly TagElement[]
}

interface TagElement {
  /** Whether the value is printed as a barcode. */
  isCode?: boolean
  /** The barcode type, such as "CODE_128". */
  codeType?: string
  /** The name of the line's field that is printed. */
  code: string
  pleft: number
  ptop: number
  codeHeight?: number
}

const PIXELS_PER_MM = 3.779676365211229
const DOTS_PER_MM = 8
const px2mm = (pixels: unknown) => Number(pixels ?? 0) / PIXELS_PER_MM
const convertMillimetresToDots = (millimetres: number) => roundLikeToFixed(DOTS_PER_MM * millimetres, 2)
const convertPixelsToDots = (pixels: unknown) => convertMillimetresToDots(roundLikeToFixed(px2mm(pixels), 2))
/** Converts the height of a barcode, which is rounded to whole millimetres, unlike positions. */
const convertBarcodeHeightToDots = (pixels: unknown) => convertMillimetresToDots(roundLikeToFixed(px2mm(pixels), 0))

const priceFieldPattern = /^(price[1-5]?|vipPrice|specialPrice|count[1-5])$/

/** Returns the commands that print one element of a label: a barcode, a price or another text. */
function createElementPrintCommands(element: TagElement, line: GoodsLine): string[] {
  const { code: field, isCode: isBarcode } = element
  const value = line[field as keyof GoodsLine]
  const position = `${convertPixelsToDots(element.pleft)},${convertPixelsToDots(element.ptop)}`

  if (isBarcode) {
    const height = convertBarcodeHeightToDots(element.codeHeight)
    return createBarcodeCommand({ position, type: element.codeType, height, codes: value })
  }

  const isPrice = priceFieldPattern.test(field)
  const text = isPrice ? formatLabelPrice(value, formatTwoToFourDecimals) : value
  return [createTextCommand(position, text)]
}

/** Returns the commands that print one label for a line, even if the line asks for several. */
export const createPriceTagPrintCommands = ({ pagewidth, pageheight, details }: TagLayout, line: GoodsLine): string =>
  composeLabel(
    [Number(pagewidth), Number(pageheight)],
    4,
    details.flatMap(element => createElementPrintCommands(element, line)),
  )

/** Parses the JSON string of a layout. Returns undefined if the string isn't a valid layout, or if the label would be blank. */
export function parseTagLayout(config: string | undefined): TagLayout | undefined {
  const layout = parseJson<TagLayout>(config)
  const isSized = Number(layout?.pagewidth) > 0 && Number(layout?.pageheight) > 0
  return isSized && layout?.details?.length ? layout : undefined
}
