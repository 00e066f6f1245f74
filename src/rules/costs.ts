import type { CostEntry, VoucherHeader, VoucherSettings } from '@/common/voucher'

/**
 * The costs of a loaded document: every kind that its settings name, with the amount that the document was saved with.
 * A cost whose kind is no longer among the settings stays. Who has no kinds of costs may call that "0" or "false".
 */
export function costsOf({ costDetails = [] }: VoucherHeader, { costList }: VoucherSettings): CostEntry[] | undefined {
  const named = Array.isArray(costList) ? costList : undefined
  if (!named && costDetails.length === 0) return undefined
  const saved = new Map(costDetails.map(cost => [cost.name, cost]))
  const kinds = (named ?? []).map(kind => ({
    ...kind,
    amount: saved.get(kind.name)?.amount ?? kind.amount,
  }))
  for (const { name } of kinds) saved.delete(name)
  return [...kinds, ...saved.values()]
}
