import type { Parameters } from '@/common/http'
import type { SearchField, SearchValues } from '@/lists/search-form'
import { open } from '@/platform/dialogs'
import {
  buyFrom,
  type Option,
  SelectCategory,
  SelectCustomer,
  SelectMerchant,
  SelectSupplier,
  SelectWarehouse,
} from '.'

/** The document's number, under the name by which the list searches for it. */
export const documentNo = (key: 'no' | 'keyword' | 'orderNo' = 'no'): SearchField => ({
  key,
  placeholder: '请输入单据编号',
})

interface Names {
  placeholder?: string
  /** The picker's title, where it isn't the label. */
  title?: string
  /** The fields that take the id and the name: "org" stands for `orgId` and `orgName`. */
  name?: string
  folded?: boolean
  enabled?: SearchField['enabled']
  /** The state whose records can't be searched by, such as "DISABLED". */
  errorState?: string
}

interface OrganisationQuery {
  superiorOrg?: number
  orgType?: string
  searchable?: Parameters
}

/** An organisation; what its picker is asked for may follow from the fields before. */
export function organisationField(
  label: string,
  { placeholder = `请选择${label}`, title = label, name = 'org', folded, enabled, errorState }: Names = {},
  query: OrganisationQuery | ((values: SearchValues) => OrganisationQuery & { centreId?: string }) = { superiorOrg: 2 },
): SearchField {
  return {
    key: `${name}Name`,
    id: `${name}Id`,
    placeholder,
    icon: 'iconcangkumianji',
    folded,
    enabled,
    async pick(values) {
      const row = await open(SelectMerchant, {
        title,
        errorState,
        ...(typeof query === 'function' ? query(values) : query),
      })
      return row && [row.id, row.name]
    },
  }
}

/** A warehouse of the organisation that was chosen in the field before. */
export function warehouseField(
  label: string,
  { placeholder = `请选择${label}`, title, name = 'warehouse', folded = true, enabled, errorState }: Names = {},
  organisation = 'orgId',
): SearchField {
  return {
    key: `${name}Name`,
    id: `${name}Id`,
    placeholder,
    icon: 'iconkucun1',
    folded,
    within: organisation,
    enabled: values => Boolean(values[organisation]) && (enabled?.(values) ?? true),
    async pick(values) {
      const row = await open(SelectWarehouse, { title, errorState, merchantId: values[organisation] })
      return row && [row.id, row.name]
    },
  }
}

/** Lists of what goes between a centre and its stores are searched by the centre first, then by a store that it serves. */
export const centreField = organisationField('配送中心', { name: 'centre' }, { orgType: '2' })

/** `any` offers the stores of every centre. */
export const storeField = (label: string, any = false, errorState?: string): SearchField => ({
  ...organisationField(
    label,
    { folded: true, enabled: values => Boolean(values.centreId), errorState },
    ({ centreId }) => ({ orgType: '1', centreId: any ? undefined : centreId }),
  ),
  within: any ? undefined : 'centreId',
})

/** Some lists can be searched by open places only. */
export const openPlaces: Names = { title: '配送机构', errorState: 'DISABLED' }

/** What deliveries between a centre and its stores are searched by; "要货" or "退货" names the store's part. */
export const deliveryFields = (word: string, { title, errorState }: Names = {}): SearchField[] => [
  documentNo(),
  {
    ...organisationField('配送中心', { title, name: 'centre', folded: true, errorState }, { orgType: '2' }),
    key: 'centerName',
  },
  warehouseField('配送仓库', { name: 'centreWarehouse', errorState }, 'centreId'),
  storeField(`${word}门店`, false, errorState),
  warehouseField(`${word}仓库`, { errorState }),
]

export const categoryField: SearchField = {
  key: 'categoryName',
  id: 'categoryId',
  placeholder: '请选择类别',
  icon: 'iconleibie',
  async pick() {
    const category = await open(SelectCategory, {})
    return category && [category.id, category.name]
  },
}

export function supplierField({
  types = buyFrom.types,
  errorState,
}: {
  types?: string
  errorState?: string
} = {}): SearchField {
  return {
    key: 'supplierName',
    id: 'supplierId',
    placeholder: '请选择供应商',
    icon: 'iconkehu2',
    folded: true,
    async pick() {
      const row = await open(SelectSupplier, { types, errorState })
      return row && [row.id, row.name]
    },
  }
}

/** One of a few options, "state" standing for `state` and `stateText`. The list may be filled later on. */
export function optionField(
  title: string,
  valueList: readonly Option[],
  { placeholder = `请选择${title}`, name = 'state', folded = true }: Names = {},
): SearchField {
  return {
    key: `${name}Text`,
    id: name,
    placeholder,
    icon: 'icondingdan',
    folded,
    hasClear: true,
    async pick(values) {
      const option = await open(SelectCustomer, { title, valueList, chosen: values[`${name}Text`] })
      return option && [option.value ?? option.key, option.text]
    },
  }
}

/**
 * The search of pickers that list documents of every organisation: the fields that `searchKey` names among "showInput",
 * "showWarehouse", "showSupplier" and "showTime", all of them when it names none.
 */
export function orderSearch(searchKey = ''): { fields: SearchField[]; noDates: boolean } {
  const shows = (name: string) => !searchKey || searchKey.split(',').includes(name)
  const fields: [name: string, field: SearchField][] = [
    ['showInput', { key: 'keyword', placeholder: '请输入单据号' }],
    ['showWarehouse', { ...warehouseField('仓库', { folded: false }), enabled: undefined }],
    ['showSupplier', { ...supplierField({ types: '' }), folded: false }],
  ]
  return { fields: fields.filter(([name]) => shows(name)).map(([, field]) => field), noDates: !shows('showTime') }
}
