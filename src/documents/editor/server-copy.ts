import { catchNoResponse, getContent, type ResponseEnvelope } from '@/common/http'
import { normaliseValue } from '@/common/values'
import type { GoodsLine, VoucherLoadReply } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { parseJson } from '@/platform/storage'
import type { VoucherProtocol } from './voucher-protocol'

/**
 * The message that the server's version of a document differs from the one that the user saw last. The reason can also be the user's
 * own save whose response was lost.
 */
export const DOCUMENT_CHANGED = '单据在上次保存后有变动'

type ComparedFields = Pick<VoucherProtocol, 'headerRows' | 'lineFields'>

/**
 * Remembers the version of a document that the user saw last, as one checksum per field. Comparing it with the server's current
 * version makes sure that nobody overwrites or approves changes that they haven't seen.
 */
export class ServerCopy {
  /** The checksums of all fields that users can change, as JSON; empty if the version isn't known. */
  checksums = ''
  private readings = 0

  constructor(
    private readonly page: ComparedFields,
    private readonly fetch: () => Promise<ResponseEnvelope<VoucherLoadReply>>,
  ) {}

  /** Remembers a version that the user has seen. */
  remember(content: VoucherLoadReply): void {
    this.checksums = checksumDocument(content, this.page)
  }

  /**
   * Reads the version on the server after a save that no load follows. If there is no response, the next save asks the user, because
   * it might overwrite changes that they haven't seen.
   */
  async refresh(): Promise<void> {
    this.checksums = ''
    const reading = ++this.readings
    const content = getContent(await catchNoResponse(this.fetch()))
    // the document has been loaded or saved again in the meantime, so this response is out of date
    if (this.checksums || reading !== this.readings) return
    if (content) this.remember(content)
    // this value matches no version, so the next save asks the user
    else this.checksums = 'unread'
  }

  isUnchanged(content: VoucherLoadReply): boolean {
    return !this.checksums || this.hasSameChecksums(checksumDocument(content, this.page))
  }

  /**
   * Whether two versions are equal in the fields that both contain. A draft may come from an earlier release of the app, which
   * compared other fields.
   */
  hasSameChecksums(base: string): boolean {
    const [one, other] = [this.checksums, base].map(text => parseJson<Record<string, number>>(text))
    if (!one || !other) return this.checksums === base
    return Object.entries(one).every(([field, sum]) => (other[field] ?? sum) === sum)
  }
}

/** The line fields that users can type or choose in most documents. */
export const EDITABLE_LINE_FIELDS: readonly (keyof GoodsLine)[] = [
  ...(['count', 'giftCount', 'barCount', 'limitCount', 'vipLimitCount'] as const),
  ...(['price', 'amount', 'realAmount', 'avgPrice', 'specialPrice', 'salePrice2'] as const),
  ...(['outPrice', 'outAmount', 'inPrice', 'inAmount'] as const),
  ...(['discount', 'discountRate', 'discountCount', 'pointVal', 'currentAmount', 'currentGiftAmount'] as const),
  ...(['confirmCount', 'confirmAmount', 'confirmUnitCount', 'totalCheckCount', 'unitCount', 'unitPrice'] as const),
  // the unit in which products are purchased, and its weight
  ...(['purchaseUnit', 'purchaseRatio', 'grossWeight', 'tareWeight'] as const),
  ...(['confirmUnitPrice', 'confirmPurchaseRatio', 'confirmGrossWeight', 'confirmTareWeight'] as const),
  ...(['supplierId', 'centreId', 'goodsDeliveryMode', 'productTime', 'remark', 'warehouseId', 'hasStockUp'] as const),
  ...(['batchId', 'centreBatchId', 'outBatchId'] as const),
  ...(['locationId', 'centreLocationId', 'inLocationId', 'outLocationId'] as const),
]

/** Returns a checksum of one field over all records: of its values, and of which records have one. */
function checksumField(field: string, records: readonly object[]): number {
  let sum = 0
  const mix = (code: number) => {
    // with a small factor, the checksum could stay the same when ten pieces move from one line to the next
    sum = (Math.imul(sum, 0x9e3779b1) + code) | 0
  }
  records.forEach((record, at) => {
    const text = normaliseValue(record[field as keyof typeof record])
    if (!text) return
    // the record's position as a negative number, which can't be mistaken for a character code
    mix(~at)
    for (let sign = 0; sign < text.length; sign++) mix(text.charCodeAt(sign))
  })
  return sum
}

/** Returns the checksums of all fields that users can change in a document, as JSON. The order of the lines matters, too. */
function checksumDocument({ voucher, details }: VoucherLoadReply, { headerRows, lineFields }: ComparedFields): string {
  const header = [flattenEnums(voucher ?? {})]
  // a header row can show just a part of its field, as `rules.discount` does
  const fields = headerRows.flatMap(({ field, beside = [] }) => [field.split('.')[0]!, ...beside])
  // a line can be a collection, whose products have their own quantities and prices
  const lines = (details ?? []).flatMap((line: object) => {
    const goods = 'details' in line && line.details
    return Array.isArray(goods) ? [line, ...goods] : [line]
  })
  const sums: Record<string, number> = {}
  for (const field of ['state', 'confirmState', ...fields]) sums[field] = checksumField(field, header)
  for (const field of ['id', 'goodsItemId', ...lineFields]) sums[`lines.${field}`] = checksumField(field, lines)
  return JSON.stringify(sums)
}
