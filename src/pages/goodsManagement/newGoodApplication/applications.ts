import { $http, contentOf, isRefused, reading, tellFailure } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import { type Enumerated, keyOf } from '@/common/voucher'
import type { ListState } from '@/documents/list/list-kind'
import { type Said, saidBy } from '@/forms/said'
import { toast } from '@/platform/overlay'

/** A goods that somebody asks for. Lists give its choices as records, its form holds their keys. */
export interface Application {
  id?: string
  code?: string
  name?: string
  goodsType?: Enumerated | string
  categoryId?: string
  categoryName?: string
  goodsSpec?: string
  unit?: string
  qualityPeriod?: Numeric
  purchasePrice?: Numeric
  price?: Numeric
  /** 0 names a supplier that is known, 1 one that is still to be made. */
  addSupplierType?: Numeric
  supplierId?: string
  supplierName?: string
  supplierType?: Enumerated | string
  pointVal?: Numeric
  supplierLinker?: string
  supplierPhone?: string
  supplierAddress?: string
  /** Whom it asked for when its supplier was made: only for him the one that was made stands. */
  askedSupplier?: string
  /** All that it asked for then, before the supplier that was made took the place of the one asked for. */
  asked?: Said
  img?: string
  checkState?: Enumerated | string
  [field: string]: unknown
}

export const APPLICATIONS = 'goods/applyGoods'

export const checkStates: readonly ListState[] = [
  { value: 'NO', text: '未处理', tone: 'faint' },
  { value: 'SUCCESS', text: '已通过', tone: 'good' },
  { value: 'FAIL', text: '已驳回', tone: 'danger' },
]

/**
 * The application as it stands now; somebody else may have decided on it since it was listed. Who handles applications may
 * not be allowed to open them: then it counts as it was listed. What is kept from anybody else is gone.
 */
export async function loadApplication(listed: Application): Promise<Application | undefined> {
  const address = `${APPLICATIONS}/${encodeURIComponent(String(listed.id))}/update`
  const reply = await reading('加载中', () => $http.get<{ formData?: Application }>(address))
  if (isRefused(reply) && !hasPermission('newGoodApplication:update')) return listed
  const application = contentOf(reply)?.formData
  if (!application) tellFailure(reply, '加载失败')
  return application
}

/** What an application asks for, to compare. */
export function askedFor({ goodsType, supplierType, ...application }: Application): Said {
  const { code, name, categoryId, goodsSpec, unit, qualityPeriod, purchasePrice, price } = application
  const { supplierName, pointVal } = application
  const goods = { code, name, categoryId, goodsSpec, unit, qualityPeriod, purchasePrice, price }
  return saidBy({ ...goods, supplierName, pointVal, goodsType: keyOf(goodsType), supplierType: keyOf(supplierType) })
}

/** Whether there is nothing left to decide on, which the user is told. */
export function isDecided({ checkState }: Application): boolean {
  const decision = checkStates.find(({ value }) => value !== 'NO' && value === keyOf(checkState))
  if (decision) toast(`该新品${decision.text}`, 3000)
  return decision !== undefined
}
