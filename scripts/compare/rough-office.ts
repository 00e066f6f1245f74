// An office as a real one may be: its database knows ids as numbers, tells a goods' figures as texts and its type without a
// name, has a 0 where nobody has entered a figure or there is no other document, and says null of all else that isn't there.

/** Figures that lines have besides their quantity, each in some functions only. */
const figures = [
  ...(['purchaseCount', 'saleCount', 'giftCount', 'totalCount', 'adjustCount', 'confirmCount', 'checkCount'] as const),
  ...(['oldPrice', 'oldCount', 'referPrice', 'deliveryPrice', 'deliveryAmount', 'salePrice2', 'pointVal'] as const),
  ...(['purchaseRatio', 'unitCount', 'grossWeight', 'tareWeight', 'batchStockCost'] as const),
]
/** Others that headers name. */
const others = [
  ...(['orderId', 'storeInVoucherId', 'saleVoucherId', 'applyVoucherId', 'purchaseOrderId', 'originId'] as const),
  ...(['checkVoucherId', 'supplierId', 'customerId', 'purchaseId'] as const),
]
const texts = ['remark', 'batchNo', 'productTime', 'locationName', 'goodsSpec', 'title', 'orderNo', 'attachs'] as const

const isId = (key: string) => /(^i|I)ds?$/.test(key)
const each = (fields: readonly string[], value: unknown) => Object.fromEntries(fields.map(field => [field, value]))
const withoutNulls = (value: object) => Object.fromEntries(Object.entries(value).filter(([, part]) => part !== null))

/** What is told of a goods: quantities to their last decimal. */
function told(key: string, value: unknown): unknown {
  if (key === 'goodsType' || key === 'sellWay') return Object(value).key ?? value
  if (typeof value !== 'number') return value
  if (/(count|ratio)$/i.test(key)) return value.toFixed(5)
  return /(price|amount|cost)$/i.test(key) ? String(value) : value
}
const goods = (value: object) => Object.fromEntries(Object.entries(value).map(([key, part]) => [key, told(key, part)]))

/** What it answers, in place of what the stand-in office does. */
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

/** What it was sent, as the stand-in office takes it. */
export const understood = (body: string): string =>
  /^[[{]/.test(body)
    ? JSON.stringify(JSON.parse(body, (key, value) => (isId(key) && typeof value === 'number' ? `${value}` : value)))
    : body

/** What was sent, the same whether ids are numbers or texts, a 0 is there or nothing, and a choice is named or not. */
export const alike = (sent: unknown): unknown =>
  JSON.parse(JSON.stringify(sent), (_, value) => {
    if (typeof value === 'string' && /^[[{]/.test(value)) return alike(JSON.parse(value))
    if (value?.key && 'text' in value) return value.key
    const plain = typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
    return plain || undefined
  })
