/** A category as the server keeps it. Fields that the form doesn't know go back as they came. */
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

/** What a category takes part in. */
export const flags = [
  { field: 'hasDiscount', label: '启用折扣' },
  { field: 'hasVipPrice', label: '启用会员价' },
  { field: 'hasPoint', label: '启用积分' },
  { field: 'hasSale', label: '启用销售' },
] as const

/** What stands above the first level. */
export const WHOLE_TREE = '全部类别'
/** The parent of a category of the first level. */
export const NO_PARENT = '-1'
