import { contentOf, type ResponseEnvelope, settled } from '@/common/http'
import { valueKey } from '@/common/values'
import type { GoodsLine, VoucherLoadReply } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { parseJson } from '@/platform/storage'
import type { VoucherProtocol } from './voucher-protocol'

/** What is said of a document that no longer lies on the server as the user has seen it last, be it by his own lost save. */
export const CHANGED = '单据在上次保存后有变动'

type Page = Pick<VoucherProtocol, 'headerRows' | 'lineFields'>

/** What the server was last known to hold of a document, so that nobody writes over, or approves, what he hasn't seen. */
export class ServerCopy {
  /** What users can change of it, field by field, as sums over the values; empty when it isn't known. */
  base = ''
  private readings = 0

  constructor(
    private readonly page: Page,
    private readonly fetch: () => Promise<ResponseEnvelope<VoucherLoadReply>>,
  ) {}

  /** The user has seen it like this. */
  take(content: VoucherLoadReply): void {
    this.base = sumsOf(content, this.page)
  }

  /** Asks for it after a save that no load follows. Without an answer the next save asks, rather than writes over unseen. */
  async read(): Promise<void> {
    this.base = ''
    const reading = ++this.readings
    const content = contentOf(await settled(this.fetch()))
    // it may have been loaded meanwhile, or saved once more
    if (this.base || reading !== this.readings) return
    if (content) this.take(content)
    // no document is like this
    else this.base = 'unread'
  }

  isSame(content: VoucherLoadReply): boolean {
    return !this.base || this.isLike(sumsOf(content, this.page))
  }

  /**
   * Whether it was the same at another time, by what was counted at both: unsaved work outlives an update of the app, which may
   * count other fields.
   */
  isLike(base: string): boolean {
    const [one, other] = [this.base, base].map(text => parseJson<Record<string, number>>(text))
    if (!one || !other) return this.base === base
    return Object.entries(one).every(([field, sum]) => (other[field] ?? sum) === sum)
  }
}

/** What users type or choose in the lines of most documents. */
export const FIGURES: readonly (keyof GoodsLine)[] = [
  ...(['count', 'giftCount', 'barCount', 'limitCount', 'vipLimitCount'] as const),
  ...(['price', 'amount', 'realAmount', 'avgPrice', 'specialPrice', 'salePrice2'] as const),
  ...(['outPrice', 'outAmount', 'inPrice', 'inAmount'] as const),
  ...(['discount', 'discountRate', 'discountCount', 'pointVal', 'currentAmount', 'currentGiftAmount'] as const),
  ...(['confirmCount', 'confirmAmount', 'confirmUnitCount', 'totalCheckCount', 'unitCount', 'unitPrice'] as const),
  // what goods are bought in, and what that weighs
  ...(['purchaseUnit', 'purchaseRatio', 'grossWeight', 'tareWeight'] as const),
  ...(['confirmUnitPrice', 'confirmPurchaseRatio', 'confirmGrossWeight', 'confirmTareWeight'] as const),
  ...(['supplierId', 'centreId', 'goodsDeliveryMode', 'productTime', 'remark', 'warehouseId', 'hasStockUp'] as const),
  ...(['batchId', 'centreBatchId', 'outBatchId'] as const),
  ...(['locationId', 'centreLocationId', 'inLocationId', 'outLocationId'] as const),
]

/** A sum over what the records say in one field, and over which of them say it. */
function sumOf(field: string, records: readonly object[]): number {
  let sum = 0
  const mix = (code: number) => {
    // by a small factor, ten pieces that move from one line to the next could leave the sum as it was
    sum = (Math.imul(sum, 0x9e3779b1) + code) | 0
  }
  records.forEach((record, at) => {
    const text = valueKey(record[field as keyof typeof record])
    if (!text) return
    // below 0, where no character is
    mix(~at)
    for (let sign = 0; sign < text.length; sign++) mix(text.charCodeAt(sign))
  })
  return sum
}

/** What users can change of a document, by its value: the fields of its header, and those of its lines from first to last. */
function sumsOf({ voucher, details }: VoucherLoadReply, { headerRows, lineFields }: Page): string {
  const header = [flattenEnums(voucher ?? {})]
  // a row may show a part of its field only
  const fields = headerRows.flatMap(({ field, beside = [] }) => [field.split('.')[0]!, ...beside])
  // a line may be a collection, whose goods have figures of their own
  const lines = (details ?? []).flatMap((line: object) => {
    const goods = 'details' in line && line.details
    return Array.isArray(goods) ? [line, ...goods] : [line]
  })
  const sums: Record<string, number> = {}
  for (const field of ['state', 'confirmState', ...fields]) sums[field] = sumOf(field, header)
  for (const field of ['id', 'goodsItemId', ...lineFields]) sums[`lines.${field}`] = sumOf(field, lines)
  return JSON.stringify(sums)
}
