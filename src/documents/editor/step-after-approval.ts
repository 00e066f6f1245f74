import { $http } from '@/common/http'
import type { DocumentAction, VoucherSaveBody } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import type { SaveReply, VoucherProtocol } from './voucher-protocol'

/**
 * Some documents are processed further after their approval: a store accepts a delivery, for example. This function saves such a further
 * step ("NOAUDIT") or finishes it ("AUDIT"). `addresses` has the path for each of the two requests. Only the first one sends the lines. If
 * its response doesn't contain the document's id, the editor must override `isSaveConfirmed`.
 */
export function sendStepAfterApproval(
  { httpPrefix, selectId: id, voucherType }: VoucherProtocol,
  addresses: Readonly<Record<DocumentAction, string>>,
  action: DocumentAction,
  body: VoucherSaveBody,
): Promise<SaveReply> {
  const address = `${httpPrefix}/${addresses[action]}`
  return action === 'NOAUDIT'
    ? $http.postJSON(address, { ...body })
    : $http.post(address, { id, voucherType, status: action })
}

/** Saves or finishes such a step. Before it is finished, saves unsaved changes, because the finishing request contains no lines. */
export async function sendAfterSavingChanges(
  { hasUnsavedChanges: unsaved }: VoucherProtocol,
  action: DocumentAction,
  send: (action: DocumentAction) => Promise<boolean>,
): Promise<boolean> {
  return (action === 'NOAUDIT' || !unsaved || (await send('NOAUDIT'))) && send(action)
}

/**
 * Handles the response after such a step was saved or finished. A finished step makes the document read-only, and the response can contain
 * its new header. The document isn't reloaded, so typed values stay.
 */
export function handleStepResponse(
  page: VoucherProtocol,
  { content, message }: SaveReply,
  action: DocumentAction,
  successMessage?: string,
): true {
  if (action === 'AUDIT') {
    page.show = true
    if (content?.voucher) page.setHeader(flattenEnums(content.voucher))
  } else void page.serverCopy.rememberServerVersion()
  page.updateState('saved')
  toastSuccess((action === 'AUDIT' && successMessage) || message || '保存成功')
  return true
}
