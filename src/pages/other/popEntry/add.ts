import { countFormat, formatTwoToFourDecimals, formatWithPriceDecimals, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { isMissing } from '@/rules/amounts'
import { TagDocumentEdit, TagPopup } from '../tag-edit'

class PosterLinePopup extends TagPopup {
  override setInitialValues(): void {
    const { goodMsg: line } = this
    if (isMissing(line.specialPrice)) line.specialPrice = line.price
    line.limitCount ||= 0
    line.vipLimitCount ||= 0
  }
  getNumberFields() {
    return [
      createPriceField('特价', 'specialPrice', { priceKind: null }),
      createQuantityField('每单限量', 'limitCount'),
      createQuantityField('会员限量', 'vipLimitCount'),
    ]
  }
  override getLineTexts() {
    const { price, purchaseCount } = this.goodMsg
    const fields = [{ label: '零售价', text: `${formatWithPriceDecimals(price)}元` }]
    if (toNumber(purchaseCount)) fields.push({ label: '订货数量', text: countFormat(purchaseCount) })
    return fields
  }
}

/** The editor for a list of products that need posters with a special price. The posters are printed in the back office. */
export default class PopEntry extends TagDocumentEdit {
  protected override get isOrganisationShownBeforeEmployee() {
    return false
  }
  override readonly titleList = ['商品信息', '每单限量', '会员限量'] as const
  override readonly searchForm = { returnStock: false }
  protected override readonly missingPrefix = '暂无'

  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    return { ...item, retailPrice: item.price, specialPrice: item.price }
  }
  control(operation: LineOperation) {
    return new PosterLinePopup(this, operation)
  }

  override getColumnTexts({ specialPrice, limitCount, vipLimitCount }: GoodsLine) {
    return {
      left: formatTwoToFourDecimals(specialPrice),
      middle: countFormat(limitCount),
      right: countFormat(vipLimitCount),
    }
  }
  override getUnitText(line: GoodsLine) {
    return `（${formatWithPriceDecimals(line.price)}）`
  }
  override readonly totalLabels = [] as const
}
