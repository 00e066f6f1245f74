// Converts the stand-in server's responses to the form that a real server may use:
// - Ids are numbers. Quantities and prices are strings. Options, such as the type of a product, are sent without their display name.
// - Missing values aren't left out: quantities are "0.00000", ids "0", and texts null.

/** The kind of server: the stand-in server as it is, or with responses in this form. */
export type ServerKind = 'stand-in' | 'realistic'

/** The number fields of lines, apart from the quantity. Each feature only uses some of them. */
const lineNumberFields = [
  ...(['purchaseCount', 'saleCount', 'giftCount', 'totalCount', 'adjustCount', 'confirmCount', 'checkCount'] as const),
  ...(['oldPrice', 'oldCount', 'referPrice', 'deliveryPrice', 'deliveryAmount', 'salePrice2', 'pointVal'] as const),
  ...(['totalCheckCount', 'applyTotalCount', 'confirmUnitCount', 'confirmTotalCount'] as const),
  ...(['purchaseRatio', 'unitCount', 'grossWeight', 'tareWeight', 'batchStockCost'] as const),
]
/** The header fields with ids of other documents and records. */
const headerIdFields = [
  ...(['orderId', 'storeInVoucherId', 'saleVoucherId', 'applyVoucherId', 'purchaseOrderId', 'originId'] as const),
  ...(['checkVoucherId', 'supplierId', 'customerId', 'purchaseId'] as const),
]
/** The header fields with quantities and amounts that are only known later. */
const headerNumberFields = ['confirmCount', 'confirmAmount', 'paidAmount'] as const
/** The fields of lines with ids of records that only some lines have. */
const lineIdFields = ['supplierId', 'centreId', 'warehouseId', 'batchId', 'locationId'] as const
const textFields = [
  'remark',
  'batchNo',
  'productTime',
  'locationName',
  'goodsSpec',
  'title',
  'orderNo',
  'attachs',
] as const

const isId = (key: string) => /(^i|I)ds?$/.test(key)
const fillFields = (fields: readonly string[], value: unknown) =>
  Object.fromEntries(fields.map(field => [field, value]))
const withoutNulls = (value: object) => Object.fromEntries(Object.entries(value).filter(([, part]) => part !== null))

/** Converts the value of one field of a product or line. Quantities become strings with five decimals. */
function convertGoodsField(key: string, value: unknown): unknown {
  if (key === 'goodsType' || key === 'sellWay') return Object(value).key ?? value
  if (typeof value !== 'number') return value
  if (/(count|ratio)$/i.test(key)) return value.toFixed(5)
  return /(price|amount|cost)$/i.test(key) ? String(value) : value
}
const convertGoods = (value: object) =>
  Object.fromEntries(Object.entries(value).map(([key, part]) => [key, convertGoodsField(key, part)]))

/** Converts the header of a document. */
const convertHeader = (header: object) => ({
  ...fillFields(textFields, null),
  ...fillFields(headerIdFields, '0'),
  ...fillFields(headerNumberFields, '0.00'),
  ...withoutNulls(header),
})

/** Converts a line of a document. */
const convertLine = (line: object) => ({
  ...fillFields(textFields, null),
  ...fillFields(lineIdFields, '0'),
  ...convertGoods({ ...fillFields(lineNumberFields, 0), ...withoutNulls(line) }),
})

interface ConversionOptions {
  /** Whether ids stay texts. */
  keepsIds?: boolean
  /** Whether all numbers become texts with four decimals, as in some databases, and not only quantities and prices. */
  hasOnlyTexts?: boolean
}

/** Converts the body of a response. */
export function convertResponse(reply: string, { keepsIds, hasOnlyTexts }: ConversionOptions = {}): string {
  const convertValue = (key: string, value: unknown): unknown => {
    const isNumericId = isId(key) && typeof value === 'string' && /^\d{1,15}$/.test(value)
    if (isNumericId && !keepsIds) return Number(value)
    if (typeof value === 'number' && hasOnlyTexts) return value.toFixed(4)
    if (typeof value !== 'object' || value === null) return value

    if (key === 'voucher') return convertHeader(value)
    const isGoods = 'goodsItemId' in value && Boolean(value.goodsItemId)
    if (!isGoods) return value
    return 'count' in value ? convertLine(value) : convertGoods(value)
  }
  return JSON.stringify(JSON.parse(reply, convertValue))
}

/** Converts the ids in a request's body back to strings, which the stand-in server expects. */
export const convertRequest = (body: string): string =>
  /^[[{]/.test(body)
    ? JSON.stringify(JSON.parse(body, (key, value) => (isId(key) && typeof value === 'number' ? `${value}` : value)))
    : body

/**
 * Returns sent data in a form that can be compared. Numbers and strings with the same number become equal, options lose their display name,
 * and empty values, such as 0, are left out.
 */
export const normalizeRequest = (sent: unknown): unknown =>
  JSON.parse(JSON.stringify(sent), (_, value) => {
    if (typeof value === 'string' && /^[[{]/.test(value)) return normalizeRequest(JSON.parse(value))
    if (value?.key && 'text' in value) return value.key
    const plain = typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
    return plain || undefined
  })
