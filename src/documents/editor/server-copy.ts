import { catchNoResponseError, getContent, type ResponseEnvelope } from '@/common/http'
import { toComparableString } from '@/common/values'
import type { GoodsLine, VoucherLoadReply } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { parseJson } from '@/platform/storage'
import type { VoucherProtocol } from './voucher-protocol'

/**
 * Tells the user that the server's version of a document differs from the version that they saw last. Usually, a colleague has changed the
 * document. The reason can also be the user's own last save, if its response was lost.
 */
export const DOCUMENT_CHANGED = '单据在上次保存后有变动'

/** The `checksums` while no version is known. The server's version then counts as unchanged, so the user can save without a question. */
const ACCEPT_ANY_VERSION = ''
/** The `checksums` after a failed load. They differ from those of all versions, so the user must confirm the next save. */
const ACCEPT_NO_VERSION = 'unread'

type ComparedFields = Pick<VoucherProtocol, 'headerRows' | 'editableLineFields'>

/**
 * Remembers the version of a document that the user saw last, as one checksum per field. The editor compares it with the server's current
 * version, so that nobody overwrites or approves changes that they haven't seen.
 */
export class ServerCopy {
  /** The checksums of all fields that users can change, as JSON. Also `ACCEPT_ANY_VERSION` or `ACCEPT_NO_VERSION`. */
  checksums = ACCEPT_ANY_VERSION
  /** Increases whenever the remembered version changes. So a response that arrives too late can be recognised. */
  private versionNumber = 0

  constructor(
    private readonly page: ComparedFields,
    private readonly fetchDocument: () => Promise<ResponseEnvelope<VoucherLoadReply>>,
  ) {}

  /** Remembers a loaded version, which the user has now seen. */
  rememberVersion(content: VoucherLoadReply): void {
    this.versionNumber++
    this.checksums = calculateDocumentChecksums(content, this.page)
  }

  /** Loads the server's version and remembers it. Runs after a save if the editor doesn't reload the document. */
  async fetchAndRememberDocument(): Promise<void> {
    // until the response arrives, a save isn't compared with any version
    this.checksums = ACCEPT_ANY_VERSION
    const requestedVersion = ++this.versionNumber
    const content = getContent(await catchNoResponseError(this.fetchDocument()))

    // another load or save has raised the number in the meantime
    const hasLoadedOrSavedAgain = requestedVersion !== this.versionNumber
    if (hasLoadedOrSavedAgain) return

    // after a failure, the user must confirm the next save
    if (content) this.rememberVersion(content)
    else this.checksums = ACCEPT_NO_VERSION
  }

  /** Whether a loaded version is the same as the remembered one. Also true if no version is known. */
  isRememberedVersion(content: VoucherLoadReply): boolean {
    if (this.checksums === ACCEPT_ANY_VERSION) return true
    return this.hasSameChecksums(calculateDocumentChecksums(content, this.page))
  }

  /**
   * Whether `checksums` match those of the remembered version. Ignores fields that only one of the two versions has, because a draft from
   * an earlier release of the app can contain checksums of other fields.
   */
  hasSameChecksums(checksums: string): boolean {
    if (checksums === this.checksums) return true

    const remembered = parseJson<Record<string, number>>(this.checksums)
    const compared = parseJson<Record<string, number>>(checksums)
    // if one of the versions is unknown, it has no checksums to compare
    if (!remembered || !compared) return false

    const commonFields = Object.keys(remembered).filter(field => compared[field] !== undefined)
    return commonFields.every(field => remembered[field] === compared[field])
  }
}

/** The line fields that users can type or choose in most documents. */
export const EDITABLE_LINE_FIELDS: readonly (keyof GoodsLine)[] = [
  ...(['count', 'giftCount', 'barCount', 'limitCount', 'vipLimitCount'] as const),
  ...(['price', 'amount', 'realAmount', 'avgPrice', 'specialPrice', 'salePrice2'] as const),
  ...(['outPrice', 'outAmount', 'inPrice', 'inAmount'] as const),
  ...(['discount', 'discountRate', 'discountCount', 'pointVal', 'currentAmount', 'currentGiftAmount'] as const),
  ...(['confirmCount', 'confirmAmount', 'confirmUnitCount', 'totalCheckCount', 'unitCount', 'unitPrice'] as const),
  // the unit in which a product is purchased, such as a crate, and what the unit weighs
  ...(['purchaseUnit', 'purchaseRatio', 'grossWeight', 'tareWeight'] as const),
  ...(['confirmUnitPrice', 'confirmPurchaseRatio', 'confirmGrossWeight', 'confirmTareWeight'] as const),
  ...(['supplierId', 'centreId', 'goodsDeliveryMode', 'productTime', 'remark', 'warehouseId', 'hasStockUp'] as const),
  ...(['batchId', 'centreBatchId', 'outBatchId'] as const),
  ...(['locationId', 'centreLocationId', 'inLocationId', 'outLocationId'] as const),
]

/**
 * The factor between two characters of a checksum. It must be large: with a small one, the checksum could stay the same when 10 pieces move
 * from one line to the next, so that the quantities 14 and 1 become 4 and 11.
 */
const CHECKSUM_FACTOR = 0x9e3779b1

/** Returns a checksum of one field in all records. It changes if a value changes, or if a value moves to another record. */
function calculateFieldChecksum(field: string, records: readonly object[]): number {
  let sum = 0
  const addToChecksum = (code: number) => {
    sum = (Math.imul(sum, CHECKSUM_FACTOR) + code) | 0
  }
  records.forEach((record, position) => {
    const text = toComparableString(record[field as keyof typeof record])
    if (!text) return
    // a negative number can't be mistaken for a character code
    addToChecksum(-1 - position)
    for (let index = 0; index < text.length; index++) addToChecksum(text.charCodeAt(index))
  })
  return sum
}

/** Returns the line and, if it is a collection of products, also these products, which have their own quantities and prices. */
function getLineWithItsProducts(line: GoodsLine & { details?: unknown }): object[] {
  return Array.isArray(line.details) ? [line, ...line.details] : [line]
}

/** Returns the fields to compare for a header row. A part of a field, such as `rules.discount`, stands for the whole field `rules`. */
const getFieldsOfHeaderRow = ({ field, otherChangedFields = [] }: ComparedFields['headerRows'][number]) => [
  field.split('.')[0]!,
  ...otherChangedFields,
]

/** Returns the checksums of all fields that users can change in a document, as JSON. Reordering the lines changes the checksums, too. */
function calculateDocumentChecksums(
  { voucher, details }: VoucherLoadReply,
  { headerRows, editableLineFields }: ComparedFields,
): string {
  const checksums: Record<string, number> = {}

  const header = flattenEnums(voucher ?? {})
  const headerFields = ['state', 'confirmState', ...headerRows.flatMap(getFieldsOfHeaderRow)]
  for (const field of headerFields) checksums[field] = calculateFieldChecksum(field, [header])

  // a line can be a collection of products
  const lines = (details ?? []).flatMap(getLineWithItsProducts)
  const lineFields = ['id', 'goodsItemId', ...editableLineFields]
  for (const field of lineFields) checksums[`lines.${field}`] = calculateFieldChecksum(field, lines)

  return JSON.stringify(checksums)
}
