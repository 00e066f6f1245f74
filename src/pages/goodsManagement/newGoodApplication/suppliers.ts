import { $http, isSuccess, loadWithSpinner, type PagedContent, showFailure } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import type { EnumValue } from '@/common/voucher'
import { getCurrentUserKey } from '@/forms/drafts'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { runWithSpinner } from '@/platform/overlay'
import { parseJson, storage } from '@/platform/storage'
import type { Option, SupplierRow } from '@/select-model'
import { hasOneOfStates } from '@/select-model/picker'
import { type GoodsApplication, hasRequestedSupplierChanged } from './applications'

/** A supplier in the server's format. Fields that the form doesn't show are sent back unchanged. */
export interface SupplierRecord {
  name?: string
  type?: string
  typeText?: string
  balanceMode?: string
  balanceModeName?: string
  settlePeriod?: Numeric
  areaId?: string
  [field: string]: unknown
}

export interface SupplierArea extends Option {
  id?: string
  state?: EnumValue
}

export const priceBases: readonly Option[] = [
  { key: 'NEW_PURCHASE_PRICE', text: '最后采购单价' },
  { key: 'STOCK_COST', text: '库存成本均价' },
  { key: 'GOODS_FUTURE_PRICE', text: '供应商约定价' },
]
/** Whether suppliers of this type get a share of the sales instead of a fixed price. */
export const isPaidBySalesShare = (supplierType = ''): boolean =>
  ['JOINT_VENTURE', 'CONSIGNMENT_POINT'].includes(supplierType)

export const getOptionText = (options: readonly Option[] | undefined, key: unknown) =>
  options?.find(option => option.key === key)?.text ?? ''

/** The supplier's fields that the form for the new product uses. */
export type ChosenSupplier = Pick<GoodsApplication, 'supplierId' | 'supplierName' | 'supplierType'>

export const toChosenSupplier = ({ id, name, type }: SupplierRow): ChosenSupplier => ({
  supplierId: id,
  supplierName: name,
  supplierType: type,
})

/** What the phone remembers about the new supplier that a store has requested in a product application. */
interface RequestedSupplier {
  /** Missing until the server has confirmed that it has created the supplier. */
  id?: string
  /** The name under which the supplier was last sent to the server. */
  name?: string
  /** Values that the user has entered but not saved yet. */
  typed?: Partial<SupplierRecord>
  /** The supplier name that the product application contained when this entry was last changed. See `hasRequestedSupplierChanged`. */
  asked?: string
}
const STORAGE_KEY = 'applicationSuppliers'
const getApplicationKeyForUser = ({ id }: GoodsApplication) => `${getCurrentUserKey()}/${id}`
const getStorageKey = (application: GoodsApplication) => `${STORAGE_KEY}/${getApplicationKeyForUser(application)}`
/** Returns the entries of earlier app versions, which stored all of them under one key in `storage`. */
const getSuppliersStoredByOlderApp = () => storage.getJson<Record<string, RequestedSupplier>>(STORAGE_KEY)
const getSupplierStoredByOlderApp = (application: GoodsApplication) =>
  getSuppliersStoredByOlderApp()?.[getApplicationKeyForUser(application)]
function removeSupplierStoredByOlderApp(application: GoodsApplication): void {
  const suppliers = getSuppliersStoredByOlderApp()
  if (suppliers) storage.setJson(STORAGE_KEY, { ...suppliers, [getApplicationKeyForUser(application)]: undefined })
}
/** The entries that have been read or changed since the app was started. */
const loadedSuppliers = new Map<string, RequestedSupplier>()

/** Reads what the phone remembers about the supplier for a product application. Returns undefined if the phone's storage can't be read. */
async function readSupplierFromPhone(application: GoodsApplication): Promise<RequestedSupplier | undefined> {
  const storageKey = getStorageKey(application)
  const storedTexts = await runWithSpinner('加载中', () => keptTexts.read(storageKey)).catch(() => undefined)
  if (!storedTexts) return undefined

  const storedSupplier = parseJson<RequestedSupplier>(storedTexts.get(storageKey))
  return storedSupplier ?? getSupplierStoredByOlderApp(application) ?? {}
}

/**
 * Remembers on the phone which suppliers the user has entered or created for product applications, because the server doesn't store these
 * suppliers with the applications. An entry is deleted once the requested product has been created. Every user has their own entries.
 */
export const requestedSuppliers = {
  /**
   * Loads what the phone remembers about the supplier for a product application, so that the other methods can use it. If the store
   * requests another supplier by now, the old one is forgotten.
   */
  async loadStoredSupplier(application: GoodsApplication): Promise<RequestedSupplier> {
    const storedSupplier = await readSupplierFromPhone(application)
    if (storedSupplier) loadedSuppliers.set(getStorageKey(application), storedSupplier)

    const supplier = this.getStoredSupplier(application)
    if (!hasRequestedSupplierChanged(supplier.asked, application)) return supplier
    this.removeStoredSupplier(application)
    return {}
  },
  getStoredSupplier: (application: GoodsApplication): RequestedSupplier =>
    loadedSuppliers.get(getStorageKey(application)) ?? {},
  updateStoredSupplier(application: GoodsApplication, changed: RequestedSupplier): void {
    const storageKey = getStorageKey(application)
    const updated = { ...this.getStoredSupplier(application), ...changed, asked: application.supplierName }
    loadedSuppliers.set(storageKey, updated)
    void keptTexts.write([{ key: storageKey, value: JSON.stringify(updated) }]).catch(() => {})
  },
  removeStoredSupplier(application: GoodsApplication): void {
    const storageKey = getStorageKey(application)
    loadedSuppliers.delete(storageKey)
    removeSupplierStoredByOlderApp(application)
    void keptTexts.write([], [storageKey]).catch(() => {})
  },
}

/** Returns the suppliers with exactly this name, except disabled and frozen ones. Returns undefined if the request fails. */
export async function findSuppliersWithNameOrShowError(name: string): Promise<SupplierRow[] | undefined> {
  const query = { keyword: name, 'page.pn': 1, 'page.size': 100 }
  const address = 'base/suppliers/querySupplierList'
  const reply = await loadWithSpinner('加载中', () => $http.get<PagedContent<SupplierRow>>(address, query))
  if (!isSuccess(reply)) {
    showFailure(reply, '加载失败')
    return undefined
  }
  const rows = reply?.content?.content ?? []
  return rows.filter(row => row.name === name && !hasOneOfStates(row, 'DISABLED', 'DJ_BUSINESS'))
}

export const askToUseExistingSupplier = (name: string): Promise<boolean> =>
  ask(`供应商“${name}”已存在，是否使用该供应商?`)
