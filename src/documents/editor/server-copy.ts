import { contentOf, type ResponseEnvelope, settled } from '@/common/http'
import type { GoodsLine, VoucherLoadReply } from '@/common/voucher'

/** What the server was last known to hold of a document, so that nobody's later changes are written over unasked. */
export class ServerCopy {
  /** Its fingerprint; empty when it isn't known. */
  base = ''
  /** A save has gone out of which nobody knows the outcome: the server may hold what was entered by now. */
  saving = false
  private reads = 0

  constructor(
    private readonly page: { readonly setsPrices: boolean },
    private readonly fetch: () => Promise<ResponseEnvelope<VoucherLoadReply>>,
  ) {}

  /** The document has just been loaded. */
  take(content: VoucherLoadReply): void {
    this.reads++
    this.base = fingerprint(content, this.page.setsPrices)
    this.saving = false
  }

  /** Asks for it after a save that no load follows. */
  async read(): Promise<void> {
    this.base = ''
    const read = ++this.reads
    const content = contentOf(await settled(this.fetch()))
    if (content && read === this.reads) this.base = fingerprint(content, this.page.setsPrices)
  }

  isSame(content: VoucherLoadReply): boolean {
    return this.base === fingerprint(content, this.page.setsPrices)
  }
}

/** What users change in a line, whatever the document is. The rest, such as the stock, changes by itself. */
const FIGURES: readonly (keyof GoodsLine)[] = [
  ...(['id', 'goodsItemId', 'count', 'giftCount', 'barCount', 'limitCount', 'vipLimitCount'] as const),
  ...(['price', 'amount', 'realAmount', 'avgPrice', 'outPrice', 'inPrice', 'specialPrice', 'discount'] as const),
  ...(['confirmCount', 'confirmAmount', 'confirmUnitCount', 'totalCheckCount', 'unitCount', 'unitPrice'] as const),
  // what goods are bought in, and what that weighs
  ...(['purchaseUnit', 'purchaseRatio', 'grossWeight', 'tareWeight'] as const),
  ...(['confirmUnitPrice', 'confirmPurchaseRatio', 'confirmGrossWeight', 'confirmTareWeight'] as const),
  ...(['supplierId', 'goodsDeliveryMode', 'productTime', 'remark', 'warehouseId'] as const),
  ...(['batchId', 'centreBatchId', 'outBatchId'] as const),
  ...(['locationId', 'centreLocationId', 'inLocationId', 'outLocationId'] as const),
]

/**
 * Tells whether a document lies on the server as it did before: a sum over its header and over what its lines say.
 * `wholeLines` where all that a line says is what the document gives its goods.
 */
function fingerprint({ voucher, details }: VoucherLoadReply, wholeLines: boolean): string {
  const lines = details ?? []
  let sum = 0
  const mix = (code: number) => {
    sum = (Math.imul(sum, 31) + code) | 0
  }
  const add = (text: string) => {
    for (let at = 0; at < text.length; at++) mix(text.charCodeAt(at))
  }
  const addFigures = (line: GoodsLine) =>
    FIGURES.forEach((field, at) => {
      const value = line[field]
      if (value == null) return
      mix(at)
      add(String(value))
    })
  add(JSON.stringify(voucher ?? {}))
  for (const line of lines) {
    if (wholeLines) add(JSON.stringify(line))
    else addFigures(line)
  }
  return `${lines.length}/${sum}`
}

/** What the user is told when the server no longer holds what his work began from. */
export function clashText({ base, saving }: { base: string; saving: boolean }): string {
  if (!base) return '单据可能已被他人修改'
  return saving ? '单据在上次保存后有变动' : '单据已被他人修改'
}

/** Whether the server tells a value as it was entered: 3 for "3.00", and nothing for 0. */
export const isAlike = (entered: unknown, told: unknown): boolean =>
  Number(entered ?? 0) === Number(told ?? 0) || JSON.stringify(entered ?? '') === JSON.stringify(told ?? '')

/** Whether lines that were entered lie on the server already. It has given new ones their ids. */
export const areStored = (entered: readonly GoodsLine[], told: readonly GoodsLine[], wholeLines: boolean): boolean =>
  entered.length === told.length &&
  entered.every((line, at) =>
    (wholeLines ? (Object.keys(line) as (keyof GoodsLine)[]) : FIGURES).every(
      field => field === 'id' || isAlike(line[field], told[at]?.[field]),
    ),
  )
