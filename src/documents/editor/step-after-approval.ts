import { $http } from '@/common/http'
import { APPROVE, type DocumentAction, SAVE, type VoucherSaveBody } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import type { SaveReply, VoucherProtocol } from './voucher-protocol'

/** Saves a store's acceptance of a delivery, or the sender's review of it. The action `APPROVE` completes this step. */
export function submitAcceptanceOrReview(
  { httpPrefix, selectId: id, voucherType }: VoucherProtocol,
  addresses: Readonly<Record<DocumentAction, string>>,
  action: DocumentAction,
  body: VoucherSaveBody,
): Promise<SaveReply> {
  const address = `${httpPrefix}/${addresses[action]}`
  if (action === SAVE) return $http.postJSON(address, { ...body })
  // the lines have already been saved
  return $http.post(address, { id, voucherType, status: action })
}

/** Saves an acceptance or review, or completes it if the action is `APPROVE`. */
export async function submitActionAfterSavingChanges(
  { hasUnsavedChanges }: VoucherProtocol,
  action: DocumentAction,
  send: (action: DocumentAction) => Promise<boolean>,
): Promise<boolean> {
  // the request that completes an acceptance or review contains no lines
  const mustSaveFirst = action === APPROVE && hasUnsavedChanges
  if (mustSaveFirst && !(await send(SAVE))) return false
  return send(action)
}

/** Updates the editor after the user has saved or completed an acceptance or a review. The lines on the screen stay as they are. */
export function showAcceptanceOrReviewResult(
  page: VoucherProtocol,
  { content, message }: SaveReply,
  action: DocumentAction,
  completionMessage?: string,
): void {
  const isCompleted = action === APPROVE
  if (isCompleted) {
    // `updateEditorState` then makes the document read-only
    page.isViewingOnly = true
    if (content?.voucher) page.setHeader(flattenEnums(content.voucher))
  } else {
    // only for later comparisons with the server's version
    void page.serverCopy.fetchAndRememberDocument()
  }
  page.updateEditorState('saved')

  toastSuccess((isCompleted && completionMessage) || message || '保存成功')
}
