/**
 * Product exceptions. They tell the user which products of a document have changed since it was saved, for example because they were
 * deleted.
 */

import type { Row } from '../protocol/http.ts'

const exceptionKinds =
  'dels logicDels ladderGoods bigRatios bindBig unBindBig bigChange disabledStates stopbuyStates stopsaleStates mDels baseInfo ladderGroups'

export const createEmptyExceptions = (): Row => ({
  ...Object.fromEntries(exceptionKinds.split(' ').map(kind => [kind, []])),
  hasException: false,
})

/**
 * Creates the exceptions that a test has prepared. `counts` contains the number of products for each kind of exception. Each product has
 * only one kind.
 */
export function createExceptions(counts: Record<string, number>, details: readonly Row[]): Row {
  const groups = details.filter(line => line.details)
  const unusedLines = groups.length > 0 ? groups.flatMap(group => group.details as Row[]) : [...details]
  const rows = Object.entries(counts).map(([kind, count]) => {
    if (kind === 'ladderGroups')
      return [
        kind,
        Array.from({ length: count }, (_, i) => {
          // in documents about product collections, each line is a collection
          const { id = `g${i + 1}`, no = `JT00${i + 1}`, name = `阶梯分组${i + 1}` } = groups[i] ?? {}
          return { id, no, name }
        }),
      ]
    return [
      kind,
      unusedLines.splice(0, count).map(({ goodsId, no, code, name, goodsSpec, unit }) => {
        const known = { id: goodsId, no, code, goodsSpec, unit }
        return kind === 'baseInfo' ? { ...known, name: `${name}（新）`, detailName: name } : { ...known, name }
      }),
    ]
  })
  return { ...createEmptyExceptions(), ...Object.fromEntries(rows), hasException: true }
}
