import { elementTitles } from './label-template'

interface Kind {
  title: string
  /** What the labels are used for. */
  purpose: string
  /** Elements that these labels can't contain. */
  without: readonly string[]
}

const kinds: Record<string, Kind | undefined> = {
  DISCOUNT_CODE: { title: '折扣码打印模板', purpose: '折扣申请', without: [] },
  PRICETAG_CODE: { title: '价签打印模板', purpose: '价签', without: ['discountRate', 'expireAt'] },
  SORT_CODE: { title: '要货分拣打印模板', purpose: '要货分拣', without: ['expireAt'] },
}

const NO_KIND: Kind = { title: '', purpose: '', without: ['expireAt'] }

export const kindOf = (type: unknown): Kind => kinds[String(type)] ?? NO_KIND

/** Returns the elements that a label of this kind can contain, in the order in which the designer offers them. */
export const paletteOf = (type: unknown): string[] =>
  Object.keys(elementTitles).filter(element => !kindOf(type).without.includes(element))

/** Returns the address of the screen that edits templates of this kind. */
export const designerOf = (type = ''): string => `/pages/printTemplate/index?type=${encodeURIComponent(type)}`
