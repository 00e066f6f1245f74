import { beforeEach, vi } from 'vitest'
import type { Component } from 'vue'
import { DateHelper, getToday } from '@/common/date-helper'
import SelectDate from '@/components/SelectDate.vue'
import SelectTime from '@/lists/SelectTime.vue'
import { type Dialog, dialogs } from '@/platform/dialogs'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { SelectCustomer, SelectGoods } from '@/select-model'
import { show } from './show'

interface PickerRecord {
  /** The label of the row that was tapped. If the picker belongs to a search field of another one, also the label of that field. */
  label: string
  /** The requests that the picker has sent, for example "GET base/warehouses?keyword={text}&orgId=111". */
  requests: string[]
}

/** The record that is chosen in pickers. */
export const CHOSEN_RECORD = { id: '{chosen id}', no: '{chosen no}', name: '{chosen name}' }

/** These dialogs send no requests. Showing them would only take time. */
const dialogsWithoutRequests: Component[] = [SelectCustomer, SelectDate, SelectTime]
/** The buttons in a picker that open another one: search fields, the supplier of products, and the location in a warehouse. */
const PICKER_BUTTONS = '[role=search] .choice, .supplier .ellipsis, [aria-label^=选择]'
const SUPPLIER_LABEL = '供应商'

/** The states that matter in some picker. The response to each request contains a record in each of them. */
const recordStates = ['NORMAL', 'NOAUDIT', 'DISABLED', 'STOPBUY', 'STOPSALE', 'DJ_BUSINESS', 'DJ_ACCOUNTS']
const records = recordStates.map(state => {
  const name = `record ${state}`
  // besides the usual fields, the suppliers of a product need `supplierName`, and count plans `planType`
  return { id: state, no: name, name, supplierName: name, planType: 'YY', state: { key: state } }
})
const response = JSON.stringify({ status: 2000, success: true, content: { content: records, records } })

/** Waits until the open picker has received the response, which arrives at once, and shows the records. */
const waitForRecords = () => new Promise(resolve => setImmediate(resolve))

/**
 * Returns a function that taps a row and uses the pickers that open: it fills in their search fields, and searches. The result tells which
 * requests they have sent. Call this after `useStandInServer`, in a test file with the environment happy-dom.
 */
export function usePickerRecorder() {
  /** The requests of the topmost picker, by path. Undefined while no picker is open: requests then go to the stand-in server. */
  let currentRequests: Map<string, string> | undefined
  let closedPickers: PickerRecord[] = []

  beforeEach(() => {
    const fetchFromStandInServer = fetch
    vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
      if (!currentRequests) return fetchFromStandInServer(address, init)

      const request = describeRequest(address, init)
      const [path = ''] = request.split('?')
      // a search repeats the first request with more parameters, so the longest request contains all of them
      const earlierRequest = currentRequests.get(path) ?? ''
      if (request.length > earlierRequest.length) currentRequests.set(path, request)
      return { text: async () => response }
    })
  })

  /** Taps a row or button, and uses the dialogs that open. In the end, chooses a record there, or cancels if `choosesRecord` is false. */
  async function tapAndUseDialogs(label: string, tap: () => unknown, choosesRecord: boolean): Promise<void> {
    const openDialogCount = dialogs.length
    let isFinished = false
    const tapping = (async () => tap())().finally(() => {
      isFinished = true
    })

    while (!isFinished || dialogs.length > openDialogCount) {
      if (dialogs.length > openDialogCount) await useDialog(dialogs.at(-1)!, label, choosesRecord)
      else await Promise.race([tapping, waitForRecords()])
    }
    await tapping
  }

  /** Shows a dialog. If it is a picker, searches in it and records its requests. Then closes it. */
  async function useDialog(dialog: Dialog, label: string, choosesRecord: boolean): Promise<void> {
    if (dialog.component === QuestionDialog) return dialog.close(true)
    if (dialogsWithoutRequests.includes(dialog.component)) return dialog.close()

    const requestsOfPickerBelow = currentRequests
    const requests = new Map<string, string>()
    currentRequests = requests
    const { element, unmount } = show(dialog.component, dialog.props)
    await waitForRecords()

    const rules = describeDisabledRecords(element) + describeMatchingFields(dialog.props)
    const hasCheckboxes = element.querySelector('[role=checkbox]') !== null
    await usePickersInside(element, label)
    await search(element)

    unmount()
    currentRequests = requestsOfPickerBelow
    // only requests for one page return the records to choose from; others return categories, for example
    const describedRequests = [...requests.values()].map(text => (text.includes('page') ? text + rules : text))
    closedPickers.push({ label, requests: describedRequests })

    // With checkboxes, the user chooses several records. A chosen product would open the popup for its quantity.
    const isForOneRecord = requests.size > 0 && !hasCheckboxes && dialog.component !== SelectGoods
    dialog.close(choosesRecord && isForOneRecord ? CHOSEN_RECORD : undefined)
  }

  /** Uses the pickers that open from within another one. If their field is still empty, a record is chosen. */
  async function usePickersInside(element: Element, outerLabel: string): Promise<void> {
    element.querySelector<HTMLElement>('[role=search] .more')?.click()
    await waitForRecords()

    for (const button of element.querySelectorAll<HTMLElement>(PICKER_BUTTONS)) {
      if (button.getAttribute('aria-disabled') === 'true') continue
      const label = `${outerLabel} › ${button.getAttribute('aria-label') ?? SUPPLIER_LABEL}`
      // values from the document look like "{supplierName}"
      const isFilled = button.textContent.includes('{')
      await tapAndUseDialogs(label, () => button.click(), !isFilled)
      await waitForRecords()
    }
  }

  return async function recordPickers(label: string, tapRow: () => unknown): Promise<PickerRecord[]> {
    closedPickers = []
    await tapAndUseDialogs(label, tapRow, true)
    return closedPickers
  }
}

/** Types a text into all search fields, and starts the search. */
async function search(element: Element): Promise<void> {
  for (const field of element.querySelectorAll<HTMLInputElement>('[role=search] input')) {
    field.value = '{text}'
    field.dispatchEvent(new Event('input'))
  }
  element.querySelector('form[role=search]')?.dispatchEvent(new Event('submit'))
  element.querySelector<HTMLElement>('[role=search] .main')?.click()
  await waitForRecords()
}

/** Returns the states of the records that the user can't choose, for example " except DISABLED". */
function describeDisabledRecords(element: Element): string {
  const disabledTexts = [...element.querySelectorAll('button:disabled')].map(({ textContent }) => textContent)
  const states = recordStates.filter(state => disabledTexts.some(text => text.includes(`record ${state}`)))
  return states.length > 0 ? ` except ${states.join(', ')}` : ''
}

/** Returns the fields that must be the same in all chosen records, for example " with the same merchantId, warehouseId". */
function describeMatchingFields({ fieldsToMatch }: Dialog['props']): string {
  return Array.isArray(fieldsToMatch) ? ` with the same ${fieldsToMatch.join(', ')}` : ''
}

/** Returns a request as text. The parameters are sorted, and the dates don't depend on the day. */
function describeRequest(address: string, { method }: RequestInit): string {
  const { pathname, searchParams } = new URL(address, 'http://server')
  searchParams.sort()
  const parameters = [...searchParams].map(([name, value]) => `${name}=${value}`).join('&')
  const lastWeek = new DateHelper().subtract(7, 'day').format()
  const query = parameters.replace(getToday(), '{today}').replace(lastWeek, '{a week ago}')
  return `${method} ${pathname.replace('/management/', '')}?${query}`
}
