import { elementTitles } from './label-template'

interface Kind {
  title: string
  /** What its labels are for. */
  purpose: string
  /** What can't stand on them. */
  without: readonly string[]
}

const kinds: Record<string, Kind | undefined> = {
  DISCOUNT_CODE: { title: '折扣码打印模板', purpose: '折扣申请', without: [] },
  PRICETAG_CODE: { title: '价签打印模板', purpose: '价签', without: ['discountRate', 'expireAt'] },
  SORT_CODE: { title: '要货分拣打印模板', purpose: '要货分拣', without: ['expireAt'] },
}

const NO_KIND: Kind = { title: '', purpose: '', without: ['expireAt'] }

export const kindOf = (type: unknown): Kind => kinds[String(type)] ?? NO_KIND

/** What can stand on a label of this kind, in the order in which it is offered. */
export const paletteOf = (type: unknown): string[] =>
  Object.keys(elementTitles).filter(element => !kindOf(type).without.includes(element))

/** Where templates of this kind are made and changed. */
export const designerOf = (type = ''): string => `/pages/printTemplate/index?type=${encodeURIComponent(type)}`
