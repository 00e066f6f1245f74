import { getEnumKey } from '@/common/voucher'

/** The beginning of the number that a new wholesale document shows until it is saved: PX000000000000000. */
export const PLACEHOLDER_NUMBER_PREFIX = 'PX'

/** Maps the state keys that only wholesale documents have to the states of other documents. */
const standardStates: Record<string, { key: 'AUDIT' | 'NOAUDIT'; text: string }> = {
  CHECKED: { key: 'AUDIT', text: '已审核' },
  COMPLETED: { key: 'AUDIT', text: '已审核' },
  NORMAL: { key: 'NOAUDIT', text: '未审核' },
}

/** Returns the header with a state that the document editors know, because wholesale documents have their own states. */
export const standardiseHeaderState = <Header extends { state?: unknown }>(header: Header): Header => ({
  ...header,
  state: standardStates[getEnumKey(header.state)] ?? header.state,
})
