import { watch } from 'vue'
import { $http, type PagedContent } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import { type Dialog, dialogs } from '@/platform/dialogs'
import QuestionDialog from '@/platform/QuestionDialog.vue'

type Fields = Record<string, unknown>

/**
 * Runs `action`, and closes each dialog that it opens: a picker with the result of `choose`, and a question with yes. Returns the pickers
 * that have opened and the questions that the app has asked.
 */
export async function answerDialogsDuring(action: () => unknown, choose: (picker: Dialog) => unknown) {
  const opened: Dialog[] = []
  const asked: unknown[] = []
  const stop = watch(
    () => dialogs.at(-1),
    async top => {
      if (!top) return
      const isQuestion = top.component === QuestionDialog
      if (isQuestion) asked.push(top.props.text)
      else opened.push(top)
      top.close(isQuestion || (await choose(top)))
    },
    { flush: 'sync' },
  )
  await action()
  stop()
  return { opened, asked }
}

/** Returns the documents that the user can choose in a `SelectDocuments` picker with these props. */
export async function findDocumentsToChoose({ voucherType, query, isDisabled }: Fields): Promise<DocumentRow[]> {
  const offered = { voucherType: String(voucherType), ...(query as object), 'page.pn': 1, 'page.size': 50 }
  const { content } = await $http.get<PagedContent<DocumentRow>>('voucher/vouchers', offered)
  const isOpen = (row: DocumentRow) => !(isDisabled as ((row: DocumentRow) => boolean) | undefined)?.(row)
  return content?.content?.filter(isOpen) ?? []
}
