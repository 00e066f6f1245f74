import { contentOf, type ResponseEnvelope, settled } from '@/common/http'
import type { GoodsLine, VoucherLoadReply } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import type { VoucherProtocol } from './voucher-protocol'

/** What is said of a document that no longer lies on the server as the user has seen it last, be it by his own lost save. */
export const CHANGED = '单据在上次保存后有变动'

type Page = Pick<VoucherProtocol, 'headerRows' | 'setsPrices'>

/** What the server was last known to hold of a document, so that nobody writes over, or approves, what he hasn't seen. */
export class ServerCopy {
  /** Its fingerprint; empty when it isn't known. */
  base = ''

  constructor(
    private readonly page: Page,
    private readonly fetch: () => Promise<ResponseEnvelope<VoucherLoadReply>>,
  ) {}

  /** The user has seen it like this. */
  take(content: VoucherLoadReply): void {
    this.base = fingerprint(content, this.page)
  }

  /** Asks for it after a save that no load follows. */
  async read(): Promise<void> {
    this.base = ''
    const content = contentOf(await settled(this.fetch()))
    // it may have been loaded meanwhile
    if (content && !this.base) this.take(content)
  }

  isSame(content: VoucherLoadReply): boolean {
    return !this.base || this.base === fingerprint(content, this.page)
  }
}

/** What users change in a line, whatever the document is. The rest, such as the stock, changes by itself. */
const FIGURES: readonly (keyof GoodsLine)[] = [
  ...(['id', 'goodsItemId', 'count', 'giftCount', 'barCount', 'limitCount', 'vipLimitCount'] as const),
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

/** Where a document gives goods their prices, all that a line says is its own, but for the stock. */
const isOwn = (field: string) => !/stock/i.test(field)
/** The same holds for the goods of a line that is a collection. */
const ownPart = (field: string, value: unknown) => (isOwn(field) ? value : undefined)

/** Tells whether a document lies on the server as it did before: a sum over what users can change of it, as texts. */
function fingerprint({ voucher, details }: VoucherLoadReply, { headerRows, setsPrices }: Page): string {
  const lines = details ?? []
  let sum = 0
  const mix = (code: number) => {
    sum = (Math.imul(sum, 31) + code) | 0
  }
  const add = (record: object, fields: Iterable<string>) => {
    let at = 0
    for (const field of fields) {
      at++
      const value = record[field as keyof typeof record] as unknown
      if (value == null) continue
      mix(at)
      const text = typeof value === 'object' ? JSON.stringify(value, ownPart) : String(value)
      for (let sign = 0; sign < text.length; sign++) mix(text.charCodeAt(sign))
    }
  }
  // a row may show a part of its field only
  const fields = headerRows.flatMap(({ field, beside = [] }) => [field.split('.')[0]!, ...beside])
  add(flattenEnums(voucher ?? {}), new Set(['state', 'confirmState', ...fields]))
  for (const line of lines) add(line, setsPrices ? Object.keys(line).filter(isOwn) : FIGURES)
  return `${lines.length}/${sum}`
}
