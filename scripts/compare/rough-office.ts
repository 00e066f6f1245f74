// Makes the stand-in server answer as a real back office may: ids are numbers. A product's numbers are texts, and its type has no name.
// Numbers that nobody has entered, and missing links to other documents, are 0. Everything else that is missing is null.

/** The number fields of lines, apart from the quantity. Each feature only uses some of them. */
const lineNumberFields = [
  ...(['purchaseCount', 'saleCount', 'giftCount', 'totalCount', 'adjustCount', 'confirmCount', 'checkCount'] as const),
  ...(['oldPrice', 'oldCount', 'referPrice', 'deliveryPrice', 'deliveryAmount', 'salePrice2', 'pointVal'] as const),
  ...(['purchaseRatio', 'unitCount', 'grossWeight', 'tareWeight', 'batchStockCost'] as const),
]
/** The header fields for ids of other documents and records. */
const headerIdFields = [
  ...(['orderId', 'storeInVoucherId', 'saleVoucherId', 'applyVoucherId', 'purchaseOrderId', 'originId'] as const),
  ...(['checkVoucherId', 'supplierId', 'customerId', 'purchaseId'] as const),
]
const texts = ['remark', 'batchNo', 'productTime', 'locationName', 'goodsSpec', 'title', 'orderNo', 'attachs'] as const

const isId = (key: string) => /(^i|I)ds?$/.test(key)
const fillFields = (fields: readonly string[], value: unknown) =>
  Object.fromEntries(fields.map(field => [field, value]))
const withoutNulls = (value: object) => Object.fromEntries(Object.entries(value).filter(([, part]) => part !== null))

/** Returns a product's value as a real server may send it. Quantities are texts with all decimals. */
function convertValue(key: string, value: unknown): unknown {
  if (key === 'goodsType' || key === 'sellWay') return Object(value).key ?? value
  if (typeof value !== 'number') return value
  if (/(count|ratio)$/i.test(key)) return value.toFixed(5)
  return /(price|amount|cost)$/i.test(key) ? String(value) : value
}
const goods = (value: object) =>
  Object.fromEntries(Object.entries(value).map(([key, part]) => [key, convertValue(key, part)]))

/** Converts a response of the stand-in server to that of a real one. */
export const convertResponse = (reply: string): string =>
  JSON.stringify(
    JSON.parse(reply, (key, value) => {
      if (isId(key) && /^\d{1,15}$/.test(value)) return Number(value)
      if (key === 'voucher' && value)
        return { ...fillFields(texts, null), ...fillFields(headerIdFields, '0'), ...withoutNulls(value) }
      if (!value?.goodsItemId) return value
      if (value.count === undefined) return goods(value)
      return { ...fillFields(texts, null), ...fillFields(lineNumberFields, 0), ...goods(withoutNulls(value)) }
    }),
  )

/** Converts the ids in a request back to texts, which the stand-in server expects. */
export const convertRequest = (body: string): string =>
  /^[[{]/.test(body)
    ? JSON.stringify(JSON.parse(body, (key, value) => (isId(key) && typeof value === 'number' ? `${value}` : value)))
    : body

/**
 * Returns the sent data in a form that can be compared: it doesn't matter whether ids are numbers or texts, whether a 0 is sent or left
 * out, and whether an option is sent with its name.
 */
export const normalizeRequest = (sent: unknown): unknown =>
  JSON.parse(JSON.stringify(sent), (_, value) => {
    if (typeof value === 'string' && /^[[{]/.test(value)) return normalizeRequest(JSON.parse(value))
    if (value?.key && 'text' in value) return value.key
    const plain = typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
    return plain || undefined
  })
