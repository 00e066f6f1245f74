/** A category as the server stores it. A save also sends back the fields that the form doesn't show. */
export interface CategoryRecord {
  no?: string
  name?: string
  parentId?: string | number
  parentName?: string
  hasDiscount?: boolean
  hasVipPrice?: boolean
  hasPoint?: boolean
  hasSale?: boolean
  state?: string
  [field: string]: unknown
}

/** Switches that enable discounts, member prices, points and sales for the products of a category. */
export const categorySwitches = [
  { field: 'hasDiscount', label: '启用折扣' },
  { field: 'hasVipPrice', label: '启用会员价' },
  { field: 'hasPoint', label: '启用积分' },
  { field: 'hasSale', label: '启用销售' },
] as const

export const ROOT_NAME = '全部类别'
/** The `parentId` of top-level categories. */
export const ROOT_ID = '-1'
