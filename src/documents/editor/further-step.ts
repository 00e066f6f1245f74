import { $http } from '@/common/http'
import type { Action, VoucherSaveBody } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import type { SaveReply, VoucherProtocol } from './voucher-protocol'

/**
 * Sends a further step of an approved document, such as the acceptance of a delivery. One address saves what was entered for the
 * step; another finishes the step, without sending the lines. If the response to the save doesn't name the document, the editor must
 * override `confirmsSave`.
 */
export function postFurtherStep(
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

/** Saves or finishes a step. Unsaved changes are saved first, because the request that finishes the step contains no lines. */
export async function sendWithUnsavedChanges(
  { unsaved }: VoucherProtocol,
  action: Action,
  send: (action: Action) => Promise<boolean>,
): Promise<boolean> {
  return (action === 'NOAUDIT' || !unsaved || (await send('NOAUDIT'))) && send(action)
}

/** Handles a saved or finished step, and takes over the header of a finished one. Nothing is reloaded, so typed values stay. */
export function handleStepResult(
  page: VoucherProtocol,
  { content, message }: SaveReply,
  action: Action,
  successMessage?: string,
): true {
  if (action === 'AUDIT') {
    page.show = true
    if (content?.voucher) page.setHeader(flattenEnums(content.voucher))
  } else void page.serverCopy.refresh()
  page.updateState('saved')
  toastSuccess((action === 'AUDIT' && successMessage) || message || '保存成功')
  return true
}
