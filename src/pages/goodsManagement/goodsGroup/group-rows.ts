import { createChoiceRow } from '@/forms/choice-row'
import { createNumberRow, createTextRow, type FormRow, yesNoOptions } from '@/forms/form-row'
import type { FormSection, FormTab } from '@/records/record-edit'
import type { Option } from '@/select-model'
import type { TierNumber } from '../priceAdjustment/ladder-groups'
import { STORES_TAB } from '../store-groups'
import type { ProductCollectionEdit } from './group-edit'
import { getTierCaptions, type TierField } from './levels'

/** The title of the tab with the products of the collection. The form fills the slot with this name. */
export const PRODUCTS_TAB = '集合明细'

type Row = FormRow<ProductCollectionEdit>

const stateOptions: Option[] = [
  { key: 'NORMAL', text: '正常' },
  { key: 'DISABLED', text: '禁用' },
]
const weightUnitOptions: Option[] = [
  { key: '0', text: '斤' },
  { key: '1', text: '公斤' },
]

/** Enables fields that can only be edited until the first save, such as the prices. After that, only documents can change prices. */
const isNewProductCollection = (page: ProductCollectionEdit) => page.isNew
const isOfType =
  (...types: string[]) =>
  ({ form }: ProductCollectionEdit) =>
    types.includes(form.type ?? '')

const basicRows: readonly Row[] = [
  createTextRow('编号', 'no', { must: true, maxLength: 15, isEnabled: isNewProductCollection }),
  createTextRow('集合名称', 'name', { must: true, maxLength: 20 }),
  createChoiceRow('集合类型', ['type', 'typeText'], page => page.options.goodsType, {
    must: true,
    isEnabled: isNewProductCollection,
    handleChoice: (page, option) => page.changeType(option),
  }),
  {
    label: '集合颜色',
    field: 'themeColor',
    type: 'colour',
    placeholder: '请选择集合颜色',
    isShown: isOfType('COUNT_LADDER', 'AMOUNT_LADDER'),
  },
  createChoiceRow('集合状态', ['state', 'stateText'], () => stateOptions, {
    must: true,
    isEnabled: isNewProductCollection,
  }),
  createNumberRow('最低起购量', 'minCount', { isShown: isOfType('COUNT_LADDER'), isEnabled: isNewProductCollection }),
  createChoiceRow('称重商品起购单位', ['valueUnit', 'valueUnitText'], () => weightUnitOptions, {
    isShown: isOfType('COUNT_LADDER'),
    isEnabled: isNewProductCollection,
    handleChoice: (_, { key, text }) => ({ valueUnit: Number(key), valueUnitText: text }),
  }),
  createTextRow('备注', 'remark', { maxLength: 200 }),
]

/** Creates the rows for a quantity tier: a switch, the minimum quantity, and the price and deduction rate if this type of tier has them. */
function createTierRows(tier: TierNumber, type: string | undefined): Row[] {
  const captions = getTierCaptions(type)
  const rows: Row[] = [
    {
      label: `${captions.tier}-${tier}`,
      field: `hasLadder${tier}`,
      options: yesNoOptions,
      isEnabled: isNewProductCollection,
      getValue: ({ form }) => Boolean(form[`hasLadder${tier}`]),
    },
    createTierValueRow(tier, `ladderCount${tier}`, captions.minimum),
  ]
  if (captions.price) rows.push(createTierValueRow(tier, `ladderPrice${tier}`, captions.price))
  if (captions.deductionRate) rows.push(createTierValueRow(tier, `ladderPoint${tier}`, captions.deductionRate))
  return rows
}
const createTierValueRow = (tier: TierNumber, field: TierField, caption: string): Row =>
  createNumberRow(`${caption}-${tier}`, field, {
    decimals: 2,
    isEnabled: ({ isNew, form }) => isNew && Boolean(form[`hasLadder${tier}`]),
    onLeave: page => page.markFieldAsVisited(field),
    getValidationError: page => page.findVisibleTierError(field),
  })

export function createProductCollectionTabs(page: ProductCollectionEdit): FormTab<ProductCollectionEdit>[] {
  const { isNew, tiers, form } = page
  const sections: FormSection<ProductCollectionEdit>[] = [{ rows: basicRows }]
  if (tiers.length > 0) {
    sections.push({
      title: getTierCaptions(form.type).heading,
      rows: tiers.flatMap(tier => createTierRows(tier, form.type)),
    })
  }

  // `add.vue` contains the tabs without sections
  const tabs: FormTab<ProductCollectionEdit>[] = [{ text: '基础信息', sections }, { text: PRODUCTS_TAB }]
  if (isNew) tabs.push({ text: STORES_TAB })
  return tabs
}
