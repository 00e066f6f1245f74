import type { CostEntry, VoucherHeader, VoucherSettings } from '@/common/voucher'

/**
 * Returns the additional costs of a loaded document: every kind of cost from the settings, with the amount that was saved. Saved costs
 * are kept even if the settings no longer contain their kind. If there are no kinds, the server can send "0" or "false" as `costList`.
 */
export function getDocumentCosts(
  { costDetails = [] }: VoucherHeader,
  { costList }: VoucherSettings,
): CostEntry[] | undefined {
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
