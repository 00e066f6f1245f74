import { $http, getContent, isFailure, loadWithSpinner, showFailure } from '@/common/http'
import { type Numeric, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import { type EnumValue, getEnumKey } from '@/common/voucher'
import type { ListState } from '@/documents/list/list-kind'
import { convertFieldsToTexts, type FieldTexts } from '@/forms/colleague-changes'
import { toast } from '@/platform/overlay'

/**
 * A product application: a store's request to add a new product to the master data. In the list, fields such as `goodsType` are objects
 * with a key and a text. In the form, they are only the key.
 */
export interface GoodsApplication {
  id?: string
  code?: string
  name?: string
  goodsType?: EnumValue | string
  categoryId?: string
  categoryName?: string
  goodsSpec?: string
  unit?: string
  qualityPeriod?: Numeric
  purchasePrice?: Numeric
  price?: Numeric
  /** `EXISTING_SUPPLIER` or `NEW_SUPPLIER`. */
  addSupplierType?: Numeric
  supplierId?: string
  supplierName?: string
  supplierType?: EnumValue | string
  pointVal?: Numeric
  supplierLinker?: string
  supplierPhone?: string
  supplierAddress?: string
  /**
   * The supplier name that the product application contained when the product form was opened. See `hasRequestedSupplierChanged`. Missing
   * in drafts from earlier app versions.
   */
  askedSupplier?: string
  /**
   * The values that the product application contained when the product form was opened. The supplier name is the one that the store
   * entered, even if the supplier was then created under another name.
   */
  asked?: FieldTexts
  img?: string
  checkState?: EnumValue | string
  [field: string]: unknown
}

export const APPLICATIONS_PATH = 'goods/applyGoods'

export const EXISTING_SUPPLIER = 0
export const NEW_SUPPLIER = 1
/** Whether the store wants a supplier that must still be created. */
export const isNewSupplierRequested = ({ addSupplierType }: GoodsApplication): boolean =>
  toNumber(addSupplierType) !== EXISTING_SUPPLIER
/**
 * Whether the store has changed the name of the requested supplier. The supplier that was created under the old name isn't used then.
 * Without a known `previousName`, the request counts as unchanged.
 */
export const hasRequestedSupplierChanged = (previousName: string | undefined, application: GoodsApplication): boolean =>
  previousName !== undefined && previousName !== application.supplierName

export const applicationStates: readonly ListState[] = [
  { value: 'NO', text: '未处理', tone: 'faint' },
  { value: 'SUCCESS', text: '已通过', tone: 'good' },
  { value: 'FAIL', text: '已驳回', tone: 'danger' },
]

/**
 * Loads a product application again, because a colleague may have processed it. For users who may not open product applications, returns
 * the known one with `isCurrent: false`. After other errors, the user sees the reason, and the result is undefined.
 */
export async function loadProductApplication(
  knownApplication: GoodsApplication,
): Promise<{ application: GoodsApplication; isCurrent: boolean } | undefined> {
  const address = `${APPLICATIONS_PATH}/${encodeURIComponent(String(knownApplication.id))}/update`
  const reply = await loadWithSpinner('加载中', () => $http.get<{ formData?: GoodsApplication }>(address))
  const currentApplication = getContent(reply)?.formData
  if (currentApplication) return { application: currentApplication, isCurrent: true }

  // without this permission, the server refuses the request, but users can still approve and reject product applications
  const mayOpenApplications = hasPermission('newGoodApplication:update')
  if (isFailure(reply) && !mayOpenApplications) return { application: knownApplication, isCurrent: false }

  showFailure(reply, '加载失败')
  return undefined
}

/** Returns the values that the store has requested, so that the app can tell whether the store has changed them. */
export function getValuesRequestedByStore(application: GoodsApplication): FieldTexts {
  return convertFieldsToTexts({
    code: application.code,
    name: application.name,
    categoryId: application.categoryId,
    goodsSpec: application.goodsSpec,
    unit: application.unit,
    qualityPeriod: application.qualityPeriod,
    purchasePrice: application.purchasePrice,
    price: application.price,
    supplierName: application.supplierName,
    pointVal: application.pointVal,
    goodsType: getEnumKey(application.goodsType),
    supplierType: getEnumKey(application.supplierType),
  })
}

/** Returns whether a store's request to add a product was already approved or rejected. If so, the user sees a message. */
export function warnIfProductApplicationProcessed({ checkState }: GoodsApplication): boolean {
  const decision = applicationStates.find(({ value }) => value !== 'NO' && value === getEnumKey(checkState))
  if (decision) toast(`该新品${decision.text}`, 3000)
  return decision !== undefined
}
