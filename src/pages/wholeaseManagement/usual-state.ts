import { getEnumKey } from '@/common/voucher'

/** For each state key that only wholesale documents have, the state that other documents use. */
const usualStates: Record<string, { key: 'AUDIT' | 'NOAUDIT'; text: string }> = {
  CHECKED: { key: 'AUDIT', text: '已审核' },
  COMPLETED: { key: 'AUDIT', text: '已审核' },
  NORMAL: { key: 'NOAUDIT', text: '未审核' },
}

/** Returns a header from the server with the state key that other documents use. */
export const withUsualState = <Header extends { state?: unknown }>(header: Header): Header => ({
  ...header,
  state: usualStates[getEnumKey(header.state)] ?? header.state,
})
