/** Documents for discounts on products near their expiry date. After the approval, each piece has its own code. */

import { findGoodsByItemId } from '../company/goods.ts'
import type { ServerPart } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { pickInTurn, roundToCents } from '../documents/example-fields.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { addDays, formatDay } from '../protocol/time.ts'

const createDiscountCodes = (line: Row, id: unknown) =>
  Array.from({ length: Number(line.discountCount) || 0 }, (_, at) => ({
    discountCode: `8${String(id).padStart(6, '0').slice(-6)}${line.no}${String(at + 1).padStart(2, '0')}`,
  }))

const discountCodes: DocumentType = {
  prefix: 'ZK',
  getInitialHeader: () => ({ targetType: 'GOODS', discountType: 'DISCOUNT', hasRepeat: false }),
  texts: { targetType: { GOODS: '按商品', CATEGORY: '按类别' }, discountType: { PRICE: '特价', DISCOUNT: '打折' } },
  getExampleHeader: (n, now) => ({
    expireAt: formatDay(addDays(now, n % 3)),
    // the fourth example has no time range, like some older documents
    foundTime:
      n === 3
        ? []
        : pickInTurn(
            [
              ['18:00', '21:30'],
              ['00:00', '23:59'],
            ],
            n,
          ),
    hasRepeat: n % 2 === 0,
  }),
  getExampleLineFields(line, n, voucher) {
    const oldPrice = Number(findGoodsByItemId(line.goodsItemId)?.price ?? 0)
    const discountRate = pickInTurn([85, 50, 70], n)
    const priced = {
      oldPrice,
      discountRate,
      price: roundToCents((oldPrice * discountRate) / 100),
      discountCount: (n % 3) + 1,
    }
    const codeItems = voucher.state === 'AUDIT' ? createDiscountCodes({ ...line, ...priced }, n) : null
    return { ...priced, count: 0, amount: 0, codeItems }
  },
  toStoredHeader({ foundTime, ...voucher }) {
    if (!Array.isArray(foundTime)) return voucher
    const [startTime, endTime] = foundTime
    if (startTime > endTime) throw new RequestError('时间段的结束时间不能早于开始时间')
    return { ...voucher, startTime, endTime }
  },
  beforeApproval(stored) {
    stored.details = stored.details.map(line => ({ ...line, codeItems: createDiscountCodes(line, stored.id) }))
  },
  // the app only receives the codes when it loads the whole document
  getTaskResult: (order, details) => ({ order, details: details.map(line => ({ ...line, codeItems: null })) }),
}

export const marketing: ServerPart = { types: { SL_GOODS_DISCOUNT_CODE: discountCodes } }
