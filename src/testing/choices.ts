import { type Component, watch } from 'vue'
import { $http, type PagedContent } from '@/common/http'
import type { DocumentRow, GoodsLine, LocationWarehouse } from '@/common/voucher'
import WarehouseLocation from '@/documents/goods/WarehouseLocation.vue'
import { SelectSchedule } from '@/pages/marketing/marketingList/schedule'
import { type Dialog, dialogs } from '@/platform/dialogs'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { getLocationFieldName } from '@/rules/locations'
import { type Option, SelectClientele, SelectCustomer, SelectDocuments } from '@/select-model'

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

// ---- replaced choices ----

/** What a test chooses: first A, and then B in its place. In all other rows, it chooses "other". */
export type Choice = 'A' | 'B' | 'other'

/** Runs `action`, and chooses a record in each picker that it opens. `label` is that of the row. Returns whether a picker has opened. */
export async function chooseDuring(action: () => unknown, label: string, choice: Choice): Promise<boolean> {
  const { opened } = await answerDialogsDuring(action, ({ component, props }) => {
    const chooseSpecial = specialChoices.get(component)
    if (chooseSpecial) return chooseSpecial(props, choice)

    const record = createRecord(props, label, choice)
    const hasCheckboxes = Array.isArray(props.chosen)
    return hasCheckboxes ? [record] : record
  })
  return opened.length > 0
}

/** The fields that B lacks, unlike all other records. If B replaces A, these values must disappear. */
const fieldsMissingInB = {
  ...{ type: 'NORMAL', balanceMode: 'DATE', settlePeriod: 5, deliveryPeriod: 30, end: '2027-03-31', costShareWay: 1 },
  ...{ purchasePrice: 'STOCK_COST', storeInPrice: 'STOCK_COST', storeOutPrice: 'STOCK_COST', price: 7 },
  ...{ locationManage: 2, hasBatch: true, batchOutWay: 'BO', productTime: '2026-12-01' },
  ...{ linker: '张三', phone: '13800000001', address: '人民路1号', code: '6901234567892', spec: '500g', unit: '箱' },
}

/**
 * Returns a record that fits most pickers. The id of an "other" record contains the ids in the picker's query. So if a warehouse of A stays
 * after B has replaced A, the test sees a different warehouse than expected.
 */
function createRecord(query: Fields, label: string, choice: Choice): Fields {
  const queriedIds = choice === 'other' ? new Set(findIds(query)) : []
  const id = [choice, label, ...queriedIds].join(' ')
  const record = {
    ...{ id, no: id, name: id, goodsId: id, goodsItemId: id, batchNo: id, supplierId: id, supplierName: id },
    // for the pickers of dates, kinds of prices, and expenses
    start: choice === 'A' ? '2027-02-01' : '2027-03-01',
    value: choice === 'A' ? 'haveVipPrice' : 'havePurchasePrice',
    costList: choice === 'B' ? [] : [{ id: '1', name: '运输费', amount: 5 }],
  }
  if (choice === 'B') return record

  // usually the basis for prices, but a supplier of one product has a price for it
  const purchasePrice = query.goodId ? 4.5 : fieldsMissingInB.purchasePrice
  return { ...fieldsMissingInB, ...record, purchasePrice }
}
const findIds = (query: unknown): unknown[] =>
  Object.entries(query ?? {}).flatMap(([key, value]) => {
    if (typeof value === 'object') return findIds(value)
    return key.endsWith('Id') && value ? [value] : []
  })

const specialChoices = new Map<Component, (picker: Fields, choice: Choice) => unknown>([
  // the app loads these records from the server, so they must exist there
  [SelectClientele, chooseCustomer],
  [SelectSchedule, (_, choice) => ({ id: choice === 'A' ? '702' : '701', name: choice })],
  [SelectDocuments, chooseSourceDocument],
  [SelectCustomer, ({ valueList }, choice) => (valueList as Option[]).at(choice === 'A' ? 0 : -1)],
  [WarehouseLocation, chooseLocations],
])

/** Returns a customer. B has neither a price plan nor a salesman. */
async function chooseCustomer(_: Fields, choice: Choice): Promise<Fields> {
  const reply = { content: { plan: null, customer: null } }
  if (choice === 'B') await $http.postJSON('__office/on', { path: 'fetchCustomerPlan', merge: true, reply })
  return { id: choice === 'A' ? '5001' : '5004', name: choice }
}

const sourceDocuments = new Map<unknown, { A: DocumentRow; B: DocumentRow }>()
/** Returns a source document. B belongs to the same organisation as A, but has other lines and fewer header fields. */
async function chooseSourceDocument(picker: Fields, choice: Choice): Promise<DocumentRow[] | undefined> {
  const { voucherType } = picker
  if (!sourceDocuments.has(voucherType)) {
    const [A] = await findDocumentsToChoose(picker)
    if (!A) return undefined
    sourceDocuments.set(voucherType, { A, B: await createSimilarDocument(A, voucherType) })
  }
  return [sourceDocuments.get(voucherType)![choice === 'A' ? 'A' : 'B']]
}
async function createSimilarDocument(original: DocumentRow, voucherType: unknown): Promise<DocumentRow> {
  const { remark, purchaseId, purchaseName, salesmanId, salesmanName, planId, planName, ...voucher } = original
  const content = {
    voucherType,
    voucher: { ...voucher, id: undefined, no: undefined },
    details: [{ goodsItemId: '1053', count: 7 }],
  }
  const reply = await $http.postJSON<Pick<DocumentRow, 'id' | 'no'>>('__office/document', content)
  return { ...voucher, ...reply.content! }
}

/** Returns the line with a location in each of the warehouses. */
function chooseLocations({ line, warehouses }: Fields): GoodsLine {
  const lineWithLocations = { ...(line as GoodsLine) }
  for (const { fieldPrefix, warehouseId } of warehouses as LocationWarehouse[]) {
    lineWithLocations[getLocationFieldName(fieldPrefix, 'locationId')] = `location in ${warehouseId}`
  }
  return lineWithLocations
}
