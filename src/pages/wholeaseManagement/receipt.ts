import { DateHelper } from '@/common/date-helper'
import { money, whole } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { moved } from '@/platform/overlay'
import { print_FeedLine, printable, setString, Uint8ArraysToUint8Array } from '@/printing/print'
import { writeData } from '@/printing/print-queue'
import { requirePrinter } from '@/printing/printer-link'
import { lineAmount, sum } from '@/rules/amounts'

/** The texts that differ between the receipts of orders, sales and returns. */
export interface ReceiptWords {
  title: string
  warehouse: string
  /** The label and number of the source document. */
  source: string
  /** An additional line below the document's number. */
  more?: string
}

/** The width of the paper in characters. A Chinese character counts as two. */
const WIDTH = 48
const RULE = '-'.repeat(WIDTH)
const HEADS = '品名/数量     赠送       单价       合计        '
const FEED = 5

/** Returns the printed lines of a product: barcode and name, cut off at the paper's edge, and below them the numbers in columns. */
function goodsLines(line: GoodsLine): string[] {
  const { code, name, count, giftCount, price } = line
  const worth = money(lineAmount(line))
  const [first = ''] = printable(code).split(',')
  const room = Math.floor((WIDTH - first.length - 2) / 2) - 1
  const figures = [whole(count).padEnd(14), whole(giftCount).padEnd(11), whole(price).padEnd(11), worth]
  return [`[${first}]${[...printable(name)].slice(0, Math.max(0, room)).join('')}`, figures.join(''), RULE]
}

/** Returns the printer data for a document's receipt. */
export function receiptOf(words: ReceiptWords, form: VoucherHeader, lines: readonly GoodsLine[]): Uint8Array {
  const texts = [
    '',
    `大客户:${printable(form.customerName)}`,
    `${words.warehouse}:${printable(form.warehouseName)}`,
    printable(words.source),
    `单号:${printable(form.no)}`,
    printable(words.more),
    RULE,
    HEADS,
    RULE,
    ...lines.flatMap(goodsLines),
    `合计金额:${money(sum(lines, lineAmount))}`,
    RULE,
    `业务员:${printable(form.purchaseName)}`,
    `制单人:${printable(form.operatorName)}`,
    `打印日期:${new DateHelper().format('YYYY-MM-DD HH:mm:ss')}`,
    ...Array<string>(FEED).fill(''),
  ]
  const title = setString(`       ${words.title}`, 0, 1, 1)
  const parts = [title, ...texts.map(text => (text ? setString(text) : new Uint8Array()))]
  return Uint8ArraysToUint8Array(parts.flatMap(part => [part, print_FeedLine()]))
}

/** Prints a receipt if a printer is connected or can be connected. */
export async function printReceipt(words: ReceiptWords, form: VoucherHeader, lines: readonly GoodsLine[]) {
  // ignore the second half of a double tap, which would print the receipt again
  moved()
  const printer = await requirePrinter()
  if (printer) writeData(receiptOf(words, form, lines), printer)
}
