import { DateHelper } from '@/common/date-helper'
import { formatExact, money } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { ignoreStaleTaps } from '@/platform/overlay'
import { print_FeedLine, setString, toPrintableText, Uint8ArraysToUint8Array } from '@/printing/print'
import { writeData } from '@/printing/print-queue'
import { requirePrinter } from '@/printing/printer-link'
import { getLineAmount, sum } from '@/rules/amounts'

/** The texts that differ between the receipts of orders, sales and returns. */
export interface ReceiptTexts {
  title: string
  warehouse: string
  /** The label and number of the source document. */
  source: string
  /** An additional line below the document's number. */
  more?: string
}

/** The width of the paper in characters. A Chinese character counts as two. */
const WIDTH = 48
const SEPARATOR = '-'.repeat(WIDTH)
const COLUMN_TITLES = '品名/数量     赠送       单价       合计        '
const FEED_LINES = 5

/** Returns the printed lines of a product: barcode and name, cut off at the paper's edge, and below them the numbers in columns. */
function createProductLines(line: GoodsLine): string[] {
  const { code, name, count, giftCount, price } = line
  const worth = money(getLineAmount(line))
  const [first = ''] = toPrintableText(code).split(',')
  const maxNameLength = Math.floor((WIDTH - first.length - 2) / 2) - 1
  const figures = [
    formatExact(count).padEnd(14),
    formatExact(giftCount).padEnd(11),
    formatExact(price).padEnd(11),
    worth,
  ]
  return [
    `[${first}]${[...toPrintableText(name)].slice(0, Math.max(0, maxNameLength)).join('')}`,
    figures.join(''),
    SEPARATOR,
  ]
}

/** Returns the printer data for a document's receipt. */
export function createReceipt(words: ReceiptTexts, form: VoucherHeader, lines: readonly GoodsLine[]): Uint8Array {
  const texts = [
    '',
    `大客户:${toPrintableText(form.customerName)}`,
    `${words.warehouse}:${toPrintableText(form.warehouseName)}`,
    toPrintableText(words.source),
    `单号:${toPrintableText(form.no)}`,
    toPrintableText(words.more),
    SEPARATOR,
    COLUMN_TITLES,
    SEPARATOR,
    ...lines.flatMap(createProductLines),
    `合计金额:${money(sum(lines, getLineAmount))}`,
    SEPARATOR,
    `业务员:${toPrintableText(form.purchaseName)}`,
    `制单人:${toPrintableText(form.operatorName)}`,
    `打印日期:${new DateHelper().format('YYYY-MM-DD HH:mm:ss')}`,
    ...Array<string>(FEED_LINES).fill(''),
  ]
  const title = setString(`       ${words.title}`, 0, 1, 1)
  const parts = [title, ...texts.map(text => (text ? setString(text) : new Uint8Array()))]
  return Uint8ArraysToUint8Array(parts.flatMap(part => [part, print_FeedLine()]))
}

/** Prints a receipt if a printer is connected or can be connected. */
export async function printReceipt(words: ReceiptTexts, form: VoucherHeader, lines: readonly GoodsLine[]) {
  // ignore the second half of a double tap, which would print the receipt again
  ignoreStaleTaps()
  const printer = await requirePrinter()
  if (printer) writeData(createReceipt(words, form, lines), printer)
}
