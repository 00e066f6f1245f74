import { $http, isDone, type PagedContent, reading, tellFailure } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import type { Enumerated } from '@/common/voucher'
import { currentOwner } from '@/forms/drafts'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { masked } from '@/platform/overlay'
import { parseJson, storage } from '@/platform/storage'
import type { Option, SupplierRow } from '@/select-model'
import { inState } from '@/select-model/picker'
import type { Application } from './applications'

/** A supplier in the server's format. Fields that the form doesn't show are sent back unchanged. */
export interface SupplierForm {
  name?: string
  type?: string
  typeText?: string
  balanceMode?: string
  balanceModeName?: string
  settlePeriod?: Numeric
  areaId?: string
  [field: string]: unknown
}

export interface Area extends Option {
  id?: string
  state?: Enumerated
}

export const priceBases: readonly Option[] = [
  { key: 'NEW_PURCHASE_PRICE', text: '最后采购单价' },
  { key: 'STOCK_COST', text: '库存成本均价' },
  { key: 'GOODS_FUTURE_PRICE', text: '供应商约定价' },
]
/** Whether suppliers of this type are paid by a share of the sales. */
export const sharesSales = (type = ''): boolean => ['JOINT_VENTURE', 'CONSIGNMENT_POINT'].includes(type)

export const textOf = (options: readonly Option[] | undefined, key: unknown) =>
  options?.find(option => option.key === key)?.text ?? ''

/** The fields of a supplier that the form for the new product takes over. */
export type ChosenSupplier = Pick<Application, 'supplierId' | 'supplierName' | 'supplierType'>

export const chosen = ({ id, name, type }: SupplierRow): ChosenSupplier => ({
  supplierId: id,
  supplierName: name,
  supplierType: type,
})

interface AskedSupplier {
  /** Missing until the server has confirmed that the supplier exists. */
  id?: string
  /** The name under which the supplier was last sent to the server. */
  name?: string
  /** Values that the user has entered and not saved yet. */
  typed?: Partial<SupplierForm>
  /** The supplier name in the application at that time. If the application names another supplier now, this entry is outdated. */
  asked?: string
}
const KEY = 'applicationSuppliers'
const place = ({ id }: Application) => `${currentOwner()}/${id}`
const entryOf = (application: Application) => `${KEY}/${place(application)}`
/** Returns the entries of earlier app versions, which stored all of them under one key in `storage`. */
const earlier = () => storage.getJson<Record<string, AskedSupplier>>(KEY)
/** The entries that have been read or changed since the app was opened. */
const found = new Map<string, AskedSupplier>()

/**
 * Remembers on the phone which suppliers the user has entered or created for applications, because the applications themselves don't
 * contain this. An entry is deleted when the product has been created. Every user has their own entries.
 */
export const askedSuppliers = {
  /** Reads an application's entry from the phone. Call this before `get` and `update`, which only know the entries that have been read. */
  async find(application: Application): Promise<AskedSupplier> {
    const entry = entryOf(application)
    const kept = await masked('加载中', () => keptTexts.read(entry)).catch(() => undefined)
    if (kept) found.set(entry, parseJson<AskedSupplier>(kept.get(entry)) ?? earlier()?.[place(application)] ?? {})
    const { asked = application.supplierName } = this.of(application)
    if (asked !== application.supplierName) this.drop(application)
    return this.of(application)
  },
  of: (application: Application): AskedSupplier => found.get(entryOf(application)) ?? {},
  keep(application: Application, changed: AskedSupplier): void {
    const entry = entryOf(application)
    const now = { ...this.of(application), ...changed, asked: application.supplierName }
    found.set(entry, now)
    void keptTexts.write([[entry, JSON.stringify(now)]]).catch(() => {})
  },
  drop(application: Application): void {
    const entry = entryOf(application)
    found.delete(entry)
    if (earlier()) storage.setJson(KEY, { ...earlier(), [place(application)]: undefined })
    void keptTexts.write([], [entry]).catch(() => {})
  },
}

/**
 * Returns the suppliers with exactly this name from whom products can be bought. If the request fails, shows a message and returns
 * undefined.
 */
export async function suppliersNamed(keyword: string): Promise<SupplierRow[] | undefined> {
  const query = { keyword, 'page.pn': 1, 'page.size': 100 }
  const address = 'base/suppliers/querySupplierList'
  const reply = await reading('加载中', () => $http.get<PagedContent<SupplierRow>>(address, query))
  if (!isDone(reply)) {
    tellFailure(reply, '加载失败')
    return undefined
  }
  const rows = reply?.content?.content ?? []
  return rows.filter(row => row.name === keyword && !inState(row, 'DISABLED', 'DJ_BUSINESS'))
}

export const agreesToExisting = (name: string): Promise<boolean> => ask(`供应商“${name}”已存在，是否使用该供应商?`)
