import { $http } from '@/common/http'
import { APPROVE, type DocumentAction, SAVE, type VoucherSaveBody } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import type { SaveReply, VoucherProtocol } from './voucher-protocol'

/**
 * Saves or completes a step that follows the approval of a document: a store accepts a delivery, or the sender reviews the accepted
 * quantities. `SAVE` saves this step, and `APPROVE` completes it. `addresses` contains the path for each.
 */
export function submitAcceptanceOrReview(
  { httpPrefix, selectId: id, voucherType }: VoucherProtocol,
  addresses: Readonly<Record<DocumentAction, string>>,
  action: DocumentAction,
  body: VoucherSaveBody,
): Promise<SaveReply> {
  const address = `${httpPrefix}/${addresses[action]}`
  if (action === APPROVE) return $http.post(address, { id, voucherType, status: action })
  // If the response to a save doesn't contain the document's id, the editor must override `isSaveConfirmedByServer`.
  return $http.postJSON(address, { ...body })
}

/**
 * Saves an acceptance or review, or completes it if the action is `APPROVE`. The request that completes it contains no lines, so unsaved
 * changes are saved first.
 */
export async function submitActionAfterSavingChanges(
  { hasUnsavedChanges }: VoucherProtocol,
  action: DocumentAction,
  send: (action: DocumentAction) => Promise<boolean>,
): Promise<boolean> {
  const mustSaveFirst = action === APPROVE && hasUnsavedChanges
  if (mustSaveFirst && !(await send(SAVE))) return false
  return send(action)
}

/** Updates the editor after the user has saved or completed an acceptance or a review. The lines on the screen stay as they are. */
export function showAcceptanceOrReviewResult(
  page: VoucherProtocol,
  { content, message }: SaveReply,
  action: DocumentAction,
  successMessage?: string,
): void {
  const isCompleted = action === APPROVE
  if (isCompleted) {
    page.isViewingOnly = true
    if (content?.voucher) page.setHeader(flattenEnums(content.voucher))
  } else {
    // only for later comparisons with the server's version
    void page.serverCopy.fetchAndRememberDocument()
  }
  page.updateEditorState('saved')

  const completionMessage = isCompleted ? successMessage : undefined
  toastSuccess(completionMessage || message || '保存成功')
}
