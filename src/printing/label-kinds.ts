import { elementTitles } from './label-template'

interface LabelKind {
  title: string
  purpose: string
  excludedElements: readonly string[]
}

const labelKinds: Record<string, LabelKind | undefined> = {
  DISCOUNT_CODE: { title: '折扣码打印模板', purpose: '折扣申请', excludedElements: [] },
  PRICETAG_CODE: { title: '价签打印模板', purpose: '价签', excludedElements: ['discountRate', 'expireAt'] },
  SORT_CODE: { title: '要货分拣打印模板', purpose: '要货分拣', excludedElements: ['expireAt'] },
}

const DEFAULT_KIND: LabelKind = { title: '', purpose: '', excludedElements: ['expireAt'] }

export const getLabelKind = (type: unknown): LabelKind => labelKinds[String(type)] ?? DEFAULT_KIND

/** Returns the elements that a label of this kind can contain, in the order in which the template designer lists them. */
export const getAllowedLabelElements = (type: unknown): string[] =>
  Object.keys(elementTitles).filter(element => !getLabelKind(type).excludedElements.includes(element))

/** Returns the address of the screen that edits templates of this kind. */
export const getLabelDesignerPath = (type = ''): string => `/pages/printTemplate/index?type=${encodeURIComponent(type)}`
