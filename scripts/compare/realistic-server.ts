// Converts the stand-in server's responses to the form that a real server may use:
// - Ids are numbers. Quantities and prices are strings. Options, such as the type of a product, are sent without their display name.
// - Missing values aren't left out: numbers of lines are 0, ids in headers "0", and texts null.

/** The number fields of lines, apart from the quantity. Each feature only uses some of them. */
const lineNumberFields = [
  ...(['purchaseCount', 'saleCount', 'giftCount', 'totalCount', 'adjustCount', 'confirmCount', 'checkCount'] as const),
  ...(['oldPrice', 'oldCount', 'referPrice', 'deliveryPrice', 'deliveryAmount', 'salePrice2', 'pointVal'] as const),
  ...(['purchaseRatio', 'unitCount', 'grossWeight', 'tareWeight', 'batchStockCost'] as const),
]
/** The header fields with ids of other documents and records. */
const headerIdFields = [
  ...(['orderId', 'storeInVoucherId', 'saleVoucherId', 'applyVoucherId', 'purchaseOrderId', 'originId'] as const),
  ...(['checkVoucherId', 'supplierId', 'customerId', 'purchaseId'] as const),
]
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

/** Converts the body of a response. */
export const convertResponse = (reply: string): string =>
  JSON.stringify(
    JSON.parse(reply, (key, value) => {
      if (isId(key) && /^\d{1,15}$/.test(value)) return Number(value)
      if (key === 'voucher' && value)
        return { ...fillFields(textFields, null), ...fillFields(headerIdFields, '0'), ...withoutNulls(value) }
      if (!value?.goodsItemId) return value
      if (value.count === undefined) return convertGoods(value)
      return {
        ...fillFields(textFields, null),
        ...fillFields(lineNumberFields, 0),
        ...convertGoods(withoutNulls(value)),
      }
    }),
  )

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
