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

/** A supplier as the server takes it. Fields that the form doesn't know go back as they came. */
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
/** Suppliers who are paid by a share of what they sell. */
export const sharesSales = (type = ''): boolean => ['JOINT_VENTURE', 'CONSIGNMENT_POINT'].includes(type)

export const textOf = (options: readonly Option[] | undefined, key: unknown) =>
  options?.find(option => option.key === key)?.text ?? ''

/** The supplier of an application, as its goods takes it over. */
export type ChosenSupplier = Pick<Application, 'supplierId' | 'supplierName' | 'supplierType'>

export const chosen = ({ id, name, type }: SupplierRow): ChosenSupplier => ({
  supplierId: id,
  supplierName: name,
  supplierType: type,
})

interface AskedSupplier {
  /** Missing as long as the server hasn't said that the supplier exists. */
  id?: string
  /** The name that it was sent with. */
  name?: string
  /** What was entered of it and no save has taken. */
  typed?: Partial<SupplierForm>
  /** Whom the application asked for then: asked for another one, it says nothing any more. */
  asked?: string
}
const KEY = 'applicationSuppliers'
const place = ({ id }: Application) => `${currentOwner()}/${id}`
const entryOf = (application: Application) => `${KEY}/${place(application)}`
/** Earlier versions of the app have kept them all in the plain storage. */
const earlier = () => storage.getJson<Record<string, AskedSupplier>>(KEY)
/** What is known of those that have been looked for in this visit. */
const found = new Map<string, AskedSupplier>()

/**
 * What has become of the suppliers that applications ask for, as long as their goods don't exist: the applications
 * themselves know nothing of it. It belongs to the user who typed it, and outlives the app.
 */
export const askedSuppliers = {
  /** Looks for what an earlier visit has left, before anything else is asked or told of it. */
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

/** The suppliers of exactly this name that goods can be bought from; nothing when the server doesn't tell, as the user learns. */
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
