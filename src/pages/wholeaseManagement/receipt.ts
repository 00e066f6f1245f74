import { DateHelper } from '@/common/date-helper'
import { formatTwoToFourDecimals, money } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { ignoreStaleTaps } from '@/platform/overlay'
import {
  print_FeedLine as createLineFeed,
  setString as encodeText,
  Uint8ArraysToUint8Array as joinBytes,
  removeUnprintableCharacters,
} from '@/printing/print'
import { writeData } from '@/printing/print-queue'
import { ensurePrinterConnected } from '@/printing/printer-link'
import { getLineAmount, sum } from '@/rules/amounts'

/** The texts that differ between the receipts of orders, sales and returns. */
export interface ReceiptTexts {
  title: string
  warehouse: string
  /** The label and number of the source document. */
  source: string
  /** An additional line below the document's number. */
  additionalLine?: string
}

/** The width of the paper in characters. A Chinese character counts as two. */
const WIDTH = 48
const SEPARATOR = '-'.repeat(WIDTH)
const COLUMN_TITLES = '品名/数量     赠送       单价       合计        '
/** The columns that stay free after a product's name. */
const RIGHT_MARGIN = 2
const FEED_LINES = 5
const NO_INDENT = 0
const DOUBLE_SIZE = 1

/** Returns the printed lines of a product: the barcode with the name, which may be shortened, and below them the numbers in columns. */
function createPrintedProductLines(line: GoodsLine): string[] {
  const { code, name, count, giftCount, price } = line
  const [barcode = ''] = removeUnprintableCharacters(code).split(',')
  const barcodeInBrackets = `[${barcode}]`
  const columnsForName = WIDTH - barcodeInBrackets.length - RIGHT_MARGIN
  // a Chinese character is two columns wide
  const maxNameLength = Math.max(0, Math.floor(columnsForName / 2))
  const shortName = [...removeUnprintableCharacters(name)].slice(0, maxNameLength).join('')

  const columns = [
    formatTwoToFourDecimals(count).padEnd(14),
    formatTwoToFourDecimals(giftCount).padEnd(11),
    formatTwoToFourDecimals(price).padEnd(11),
    money(getLineAmount(line)),
  ]
  return [barcodeInBrackets + shortName, columns.join(''), SEPARATOR]
}

const createLabelledLine = (label: string, text: unknown) => `${label}:${removeUnprintableCharacters(text)}`

/** Returns the text lines below the title. An empty text is a blank line. */
function createPrintedLines(texts: ReceiptTexts, form: VoucherHeader, lines: readonly GoodsLine[]): string[] {
  return [
    '',
    createLabelledLine('大客户', form.customerName),
    createLabelledLine(texts.warehouse, form.warehouseName),
    removeUnprintableCharacters(texts.source),
    createLabelledLine('单号', form.no),
    removeUnprintableCharacters(texts.additionalLine),
    SEPARATOR,
    COLUMN_TITLES,
    SEPARATOR,
    ...lines.flatMap(createPrintedProductLines),
    `合计金额:${money(sum(lines, getLineAmount))}`,
    SEPARATOR,
    createLabelledLine('业务员', form.purchaseName),
    createLabelledLine('制单人', form.operatorName),
    `打印日期:${new DateHelper().format('YYYY-MM-DD HH:mm:ss')}`,
    ...Array<string>(FEED_LINES).fill(''),
  ]
}

/** Returns the data that a printer needs to print the receipt of a document. */
export function createReceiptBytes(texts: ReceiptTexts, form: VoucherHeader, lines: readonly GoodsLine[]): Uint8Array {
  const title = encodeText(`       ${texts.title}`, NO_INDENT, DOUBLE_SIZE, DOUBLE_SIZE)
  const blankLine = new Uint8Array()
  const otherLines = createPrintedLines(texts, form, lines).map(text => (text ? encodeText(text) : blankLine))
  return joinBytes([title, ...otherLines].flatMap(line => [line, createLineFeed()]))
}

/** Prints a receipt, or tells the user that no printer is connected. */
export async function printReceipt(texts: ReceiptTexts, form: VoucherHeader, lines: readonly GoodsLine[]) {
  // ignore the second tap of a double tap, which would print the receipt again
  ignoreStaleTaps()
  const printer = await ensurePrinterConnected()
  if (printer) writeData(createReceiptBytes(texts, form, lines), printer)
}
