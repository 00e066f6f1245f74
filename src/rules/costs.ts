import type { CostEntry, VoucherHeader, VoucherSettings } from '@/common/voucher'

/**
 * Returns the additional costs of a loaded document, such as freight: first the kinds in the settings, then other saved costs. Undefined if
 * there are neither.
 */
export function getAdditionalCosts(
  { costDetails = [] }: VoucherHeader,
  { costList }: VoucherSettings,
): CostEntry[] | undefined {
  // if the settings contain no kinds, the server can send "0" or "false"
  const configuredKinds = Array.isArray(costList) ? costList : undefined
  if (!configuredKinds && costDetails.length === 0) return undefined

  const savedCosts = new Map(costDetails.map(cost => [cost.name, cost]))
  const configuredCosts: CostEntry[] = []
  for (const kind of configuredKinds ?? []) {
    configuredCosts.push({ ...kind, amount: savedCosts.get(kind.name)?.amount ?? kind.amount })
  }

  const configuredNames = configuredCosts.map(({ name }) => name)
  const otherSavedCosts = [...savedCosts.values()].filter(({ name }) => !configuredNames.includes(name))
  return [...configuredCosts, ...otherSavedCosts]
}
