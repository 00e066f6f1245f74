// Makes the stand-in server answer as a real back office may: ids are numbers. A product's numbers are texts, and its type has no name.
// Numbers that nobody has entered, and missing links to other documents, are 0. Everything else that is missing is null.

/** The number fields of lines, apart from the quantity. Each feature only uses some of them. */
const figures = [
  ...(['purchaseCount', 'saleCount', 'giftCount', 'totalCount', 'adjustCount', 'confirmCount', 'checkCount'] as const),
  ...(['oldPrice', 'oldCount', 'referPrice', 'deliveryPrice', 'deliveryAmount', 'salePrice2', 'pointVal'] as const),
  ...(['purchaseRatio', 'unitCount', 'grossWeight', 'tareWeight', 'batchStockCost'] as const),
]
/** The header fields for ids of other documents and records. */
const others = [
  ...(['orderId', 'storeInVoucherId', 'saleVoucherId', 'applyVoucherId', 'purchaseOrderId', 'originId'] as const),
  ...(['checkVoucherId', 'supplierId', 'customerId', 'purchaseId'] as const),
]
const texts = ['remark', 'batchNo', 'productTime', 'locationName', 'goodsSpec', 'title', 'orderNo', 'attachs'] as const

const isId = (key: string) => /(^i|I)ds?$/.test(key)
const each = (fields: readonly string[], value: unknown) => Object.fromEntries(fields.map(field => [field, value]))
const withoutNulls = (value: object) => Object.fromEntries(Object.entries(value).filter(([, part]) => part !== null))

/** Returns a product's value as a real server may send it. Quantities are texts with all decimals. */
function told(key: string, value: unknown): unknown {
  if (key === 'goodsType' || key === 'sellWay') return Object(value).key ?? value
  if (typeof value !== 'number') return value
  if (/(count|ratio)$/i.test(key)) return value.toFixed(5)
  return /(price|amount|cost)$/i.test(key) ? String(value) : value
}
const goods = (value: object) => Object.fromEntries(Object.entries(value).map(([key, part]) => [key, told(key, part)]))

/** Converts a response of the stand-in server to that of a real one. */
export const roughened = (reply: string): string =>
  JSON.stringify(
    JSON.parse(reply, (key, value) => {
      if (isId(key) && /^\d{1,15}$/.test(value)) return Number(value)
      if (key === 'voucher' && value) return { ...each(texts, null), ...each(others, '0'), ...withoutNulls(value) }
      if (!value?.goodsItemId) return value
      if (value.count === undefined) return goods(value)
      return { ...each(texts, null), ...each(figures, 0), ...goods(withoutNulls(value)) }
    }),
  )

/** Converts the ids in a request back to texts, which the stand-in server expects. */
export const understood = (body: string): string =>
  /^[[{]/.test(body)
    ? JSON.stringify(JSON.parse(body, (key, value) => (isId(key) && typeof value === 'number' ? `${value}` : value)))
    : body

/**
 * Returns the sent data in a form that can be compared: it doesn't matter whether ids are numbers or texts, whether a 0 is sent or left
 * out, and whether an option is sent with its name.
 */
export const alike = (sent: unknown): unknown =>
  JSON.parse(JSON.stringify(sent), (_, value) => {
    if (typeof value === 'string' && /^[[{]/.test(value)) return alike(JSON.parse(value))
    if (value?.key && 'text' in value) return value.key
    const plain = typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
    return plain || undefined
  })
