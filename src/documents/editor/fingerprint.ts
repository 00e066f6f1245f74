import type { GoodsLine, VoucherLoadReply } from '@/common/voucher'

/** What users change in a line, whatever the document is. The rest, such as the stock, changes by itself. */
const FIGURES: readonly (keyof GoodsLine)[] = [
  ...(['id', 'goodsItemId', 'count', 'giftCount', 'barCount', 'limitCount', 'vipLimitCount'] as const),
  ...(['price', 'amount', 'realAmount', 'avgPrice', 'outPrice', 'inPrice', 'specialPrice'] as const),
  ...(['confirmCount', 'confirmAmount', 'confirmUnitCount', 'unitCount', 'unitPrice'] as const),
]

/**
 * Tells whether a document lies on the server as it did before: a sum over its header and over what its lines say.
 * `wholeLines` where all that a line says is what the document gives its goods.
 */
export function fingerprint({ voucher, details }: VoucherLoadReply, wholeLines: boolean): string {
  const lines = details ?? []
  let sum = 0
  const add = (text: string) => {
    for (let at = 0; at < text.length; at++) sum = (Math.imul(sum, 31) + text.charCodeAt(at)) | 0
  }
  add(JSON.stringify(voucher ?? {}))
  for (const line of lines) add(wholeLines ? JSON.stringify(line) : FIGURES.map(field => line[field]).join('|'))
  return `${lines.length}/${sum}`
}
