import { keyOf } from '@/common/voucher'

/** Wholesale documents have further names for their states. */
const usualStates: Record<string, { key: 'AUDIT' | 'NOAUDIT'; text: string }> = {
  CHECKED: { key: 'AUDIT', text: '已审核' },
  COMPLETED: { key: 'AUDIT', text: '已审核' },
  NORMAL: { key: 'NOAUDIT', text: '未审核' },
}

/** A header as the server sends it, with its state as other documents call it. */
export const withUsualState = <Header extends { state?: unknown }>(header: Header): Header => ({
  ...header,
  state: usualStates[keyOf(header.state)] ?? header.state,
})
