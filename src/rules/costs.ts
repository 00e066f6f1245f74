import type { CostEntry, VoucherHeader, VoucherSettings } from '@/common/voucher'

/**
 * The costs of a loaded document: every kind that its settings name, with the amount that the document was saved with.
 * A cost whose kind is no longer among the settings stays.
 */
export function costsOf(header: VoucherHeader, settings: VoucherSettings): CostEntry[] {
  const saved = new Map(header.costDetails?.map(cost => [cost.name, cost]))
  const kinds = (settings.costList ?? []).map(kind => ({
    ...kind,
    amount: saved.get(kind.name)?.amount ?? kind.amount,
  }))
  for (const { name } of kinds) saved.delete(name)
  return [...kinds, ...saved.values()]
}
