import type { RequestData } from '@/common/http'
import type { SearchField, SearchValues } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import {
  ALL_SUPPLIER_TYPES,
  chooseOption,
  DISTRIBUTION_CENTRE,
  enabledRecordsOnly,
  type Option,
  purchaseSupplierOptions,
  SelectCategory,
  SelectMerchant,
  SelectSupplier,
  SelectWarehouse,
  STORE,
} from '.'

/** Returns a search field for the number of a document. `textKey` is the name of the query parameter. */
export const createDocumentNumberField = (textKey: 'no' | 'keyword' | 'orderNo' = 'no'): SearchField => ({
  textKey,
  placeholder: '请输入单据编号',
})

interface FieldOptions {
  placeholder?: string
  /** The title of the picker. */
  title?: string
  /** The prefix of the query parameters for id and name: "org" stands for `orgId` and `orgName`. */
  keyPrefix?: string
  isHiddenWhenCollapsed?: boolean
  isEnabled?: SearchField['isEnabled']
  /** Whether disabled records can't be chosen. */
  enabledOnly?: boolean
}

interface OrganisationQuery {
  superiorOrg?: number
  orgType?: typeof STORE | typeof DISTRIBUTION_CENTRE
  /** The id of a distribution centre. Restricts the list to the stores that it serves. */
  centreId?: string
  searchable?: RequestData
}
/** What pickers send unless they are for a certain type of organisation. Only the server knows what the 2 means. */
export const GENERAL_QUERY: OrganisationQuery = { superiorOrg: 2 }

/** Returns a search field for an organisation. The `query` of its picker can depend on the values of other fields. */
export function createOrganisationField(
  label: string,
  options: FieldOptions = {},
  query: OrganisationQuery | ((values: SearchValues) => OrganisationQuery) = GENERAL_QUERY,
): SearchField {
  const { title = label, keyPrefix = 'org', enabledOnly } = options
  return {
    textKey: `${keyPrefix}Name`,
    idKey: `${keyPrefix}Id`,
    placeholder: options.placeholder ?? `请选择${label}`,
    icon: 'iconcangkumianji',
    isHiddenWhenCollapsed: options.isHiddenWhenCollapsed,
    isEnabled: options.isEnabled,
    async openPicker(values) {
      const pickerQuery = typeof query === 'function' ? query(values) : query
      const row = await openDialog(SelectMerchant, { title, ...(enabledOnly && enabledRecordsOnly), ...pickerQuery })
      return row ? { id: row.id, text: row.name } : undefined
    },
  }
}

interface WarehouseFieldOptions extends FieldOptions {
  /** The `idKey` of the field for the warehouse's organisation. The user must fill in this field first. */
  organisationKey?: string
}

/** Returns a search field for a warehouse. */
export function createWarehouseField(label: string, options: WarehouseFieldOptions = {}): SearchField {
  const { title, keyPrefix = 'warehouse', enabledOnly, organisationKey = 'orgId' } = options
  return {
    textKey: `${keyPrefix}Name`,
    idKey: `${keyPrefix}Id`,
    placeholder: options.placeholder ?? `请选择${label}`,
    icon: 'iconkucun1',
    isHiddenWhenCollapsed: options.isHiddenWhenCollapsed ?? true,
    dependsOn: organisationKey,
    isEnabled: values => Boolean(values[organisationKey]) && (options.isEnabled?.(values) ?? true),
    async openPicker(values) {
      const row = await openDialog(SelectWarehouse, {
        title,
        merchantId: values[organisationKey],
        ...(enabledOnly && enabledRecordsOnly),
      })
      return row ? { id: row.id, text: row.name } : undefined
    },
  }
}

/** The search field for a distribution centre. */
export const centreField = createOrganisationField(
  '配送中心',
  { keyPrefix: 'centre' },
  { orgType: DISTRIBUTION_CENTRE },
)

/**
 * Returns a search field for a store, which is disabled until the user has chosen a distribution centre. It offers the stores of this
 * centre, or with `offersAllStores` those of all centres.
 */
export function createStoreField(
  label: string,
  { offersAllStores = false, enabledOnly }: { offersAllStores?: boolean; enabledOnly?: boolean } = {},
): SearchField {
  const options: FieldOptions = {
    isHiddenWhenCollapsed: true,
    isEnabled: values => Boolean(values.centreId),
    enabledOnly,
  }
  if (offersAllStores) return createOrganisationField(label, options, { orgType: STORE })

  const storeField = createOrganisationField(label, options, ({ centreId }) => ({ orgType: STORE, centreId }))
  // another centre has other stores, so the chosen store is cleared
  return { ...storeField, dependsOn: 'centreId' }
}

/** Options for search fields in which disabled organisations and warehouses can't be chosen. */
export const enabledOnlyOptions: FieldOptions = { title: '配送机构', enabledOnly: true }

/** Returns the search field for the distribution centre of a delivery. These searches send its name as `centerName`, its id as `centreId`. */
export function createDeliveringCentreField(options: FieldOptions): SearchField {
  const field = createOrganisationField(
    '配送中心',
    { ...options, keyPrefix: 'centre' },
    { orgType: DISTRIBUTION_CENTRE },
  )
  return { ...field, textKey: 'centerName' }
}

/** Returns the search fields for documents between a distribution centre and its stores. `labelPrefix` is, for example, "要货". */
export function createDeliverySearchFields(
  labelPrefix: string,
  { title, enabledOnly }: FieldOptions = {},
): SearchField[] {
  return [
    createDocumentNumberField(),
    createDeliveringCentreField({ title, enabledOnly, isHiddenWhenCollapsed: true }),
    createWarehouseField('配送仓库', { keyPrefix: 'centreWarehouse', organisationKey: 'centreId', enabledOnly }),
    createStoreField(`${labelPrefix}门店`, { enabledOnly }),
    createWarehouseField(`${labelPrefix}仓库`, { enabledOnly }),
  ]
}

export const categoryField: SearchField = {
  textKey: 'categoryName',
  idKey: 'categoryId',
  placeholder: '请选择类别',
  icon: 'iconleibie',
  async openPicker() {
    const category = await openDialog(SelectCategory, {})
    return category ? { id: category.id, text: category.name } : undefined
  },
}

/** Returns a search field for a supplier. */
export function createSupplierField({
  types = purchaseSupplierOptions.types,
  errorState,
  isHiddenWhenCollapsed = true,
}: {
  /** The types of supplier to choose from, separated by commas. */
  types?: string
  /** Suppliers in this state can't be chosen, for example "DJ_BUSINESS" (business frozen). */
  errorState?: string
  isHiddenWhenCollapsed?: boolean
} = {}): SearchField {
  return {
    textKey: 'supplierName',
    idKey: 'supplierId',
    placeholder: '请选择供应商',
    icon: 'iconkehu2',
    isHiddenWhenCollapsed,
    async openPicker() {
      const row = await openDialog(SelectSupplier, { types, errorState })
      return row ? { id: row.id, text: row.name } : undefined
    },
  }
}

/** Returns a search field for one of a few options. Some lists only fill `valueList` later, when the server has sent the options. */
export function createOptionField(
  title: string,
  valueList: readonly Option[],
  { placeholder = `请选择${title}`, keyPrefix = 'state', isHiddenWhenCollapsed = true }: FieldOptions = {},
): SearchField {
  return {
    textKey: `${keyPrefix}Text`,
    idKey: keyPrefix,
    placeholder,
    icon: 'icondingdan',
    isHiddenWhenCollapsed,
    hasClear: true,
    async openPicker(values) {
      const option = await chooseOption({ title, valueList, chosen: values[`${keyPrefix}Text`] })
      if (!option) return undefined
      // options from the server have a `key` instead of a `value`
      return { id: option.value ?? option.key, text: option.text }
    },
  }
}

/** Returns the search fields of a picker for documents: all of them, or those in `searchKey`, such as "showInput,showTime". */
export function orderSearch(searchKey = ''): { fields: SearchField[]; noDates: boolean } {
  const numberField = { textKey: 'keyword', placeholder: '请输入单据号' }
  // usually, the user must choose an organisation first, but this panel has no field for it
  const warehouseField = { ...createWarehouseField('仓库', { isHiddenWhenCollapsed: false }), isEnabled: () => true }
  const supplierField = createSupplierField({ types: ALL_SUPPLIER_TYPES, isHiddenWhenCollapsed: false })

  const isShown = (name: string) => !searchKey || searchKey.split(',').includes(name)
  const fields: SearchField[] = []
  if (isShown('showInput')) fields.push(numberField)
  if (isShown('showWarehouse')) fields.push(warehouseField)
  if (isShown('showSupplier')) fields.push(supplierField)
  return { fields, noDates: !isShown('showTime') }
}
