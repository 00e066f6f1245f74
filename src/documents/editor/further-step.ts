import { $http } from '@/common/http'
import type { Action, VoucherSaveBody } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import type { SaveReply, VoucherProtocol } from './voucher-protocol'

/**
 * An approved document takes a further step, such as its acceptance: what was entered for it is saved at one address, and
 * the step itself is finished at another, which sends no lines. Where the answer to the save names no document, `isNamed`
 * says so.
 */
export function sendStep(
  { httpPrefix, selectId: id, voucherType }: VoucherProtocol,
  addresses: Readonly<Record<Action, string>>,
  action: Action,
  body: VoucherSaveBody,
): Promise<SaveReply> {
  const address = `${httpPrefix}/${addresses[action]}`
  return action === 'NOAUDIT'
    ? $http.postJSON(address, { ...body })
    : $http.post(address, { id, voucherType, status: action })
}

/** What no save has taken yet goes first: the step itself sends no lines. */
export async function sendWhole(
  { unsaved }: VoucherProtocol,
  action: Action,
  send: (action: Action) => Promise<boolean>,
): Promise<boolean> {
  return (action === 'NOAUDIT' || !unsaved || (await send('NOAUDIT'))) && send(action)
}

/** Takes over the header that a finished step answers with. Nothing is loaded: what was typed stays as it is. */
export function takeStep(page: VoucherProtocol, { content, message }: SaveReply, action: Action, done?: string): true {
  if (action === 'AUDIT') {
    page.show = true
    if (content?.voucher) page.takeHeader(flattenEnums(content.voucher))
  } else void page.serverCopy.read()
  page.happened('saved')
  toastSuccess((action === 'AUDIT' && done) || message || '保存成功')
  return true
}
