// An office as a real one may be: its database knows ids as numbers, and has a 0 where nobody has entered a figure.

/** Figures that lines have besides their quantity, each in some functions only. */
const figures = [
  ...(['purchaseCount', 'saleCount', 'giftCount', 'totalCount', 'adjustCount', 'confirmCount', 'checkCount'] as const),
  ...(['oldPrice', 'oldCount', 'referPrice', 'deliveryPrice', 'deliveryAmount', 'salePrice2', 'pointVal'] as const),
  ...(['purchaseRatio', 'unitCount', 'grossWeight', 'tareWeight', 'batchStockCost'] as const),
]
const isId = (key: string) => /(^i|I)ds?$/.test(key)

/** What it answers, in place of what the stand-in office does. */
export const roughened = (reply: string): string =>
  JSON.stringify(
    JSON.parse(reply, (key, value) => {
      if (isId(key) && /^\d{1,15}$/.test(value)) return Number(value)
      if (!value?.goodsItemId || value.count === undefined) return value
      return { ...Object.fromEntries(figures.map(figure => [figure, 0])), ...withoutNulls(value) }
    }),
  )
const withoutNulls = (value: object) => Object.fromEntries(Object.entries(value).filter(([, part]) => part !== null))

/** What it was sent, as the stand-in office takes it. */
export const understood = (body: string): string =>
  /^[[{]/.test(body)
    ? JSON.stringify(JSON.parse(body, (key, value) => (isId(key) && typeof value === 'number' ? `${value}` : value)))
    : body

/** What was sent, the same whether ids are numbers or texts, and a 0 is there or nothing. */
export const alike = (sent: unknown): unknown =>
  JSON.parse(JSON.stringify(sent), (_, value) => {
    if (typeof value === 'string' && /^[[{]/.test(value)) return alike(JSON.parse(value))
    const plain = typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
    return plain || undefined
  })
