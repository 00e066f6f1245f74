import { expect, test, vi } from 'vitest'
import { toNumber } from '@/common/number-format'
import { APPROVE, SAVE } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { createDocumentList, type ListDefinition } from '@/documents/list/document-list'
import { type Draft, getEditorDrafts, reloadDrafts } from '@/forms/drafts'
import { screens } from '@/platform/navigation'
import { startStoringRecordDraft } from '@/records/record-draft-keeper'
import type { RecordEdit } from '@/records/record-edit'
import { editorFolders, openEditor, openScreen, useStandInServer } from '@/testing/desk'
import { endSession, useMemoryTexts } from '@/testing/kept-texts'
import { normalizeRequest, type ServerKind } from '@/testing/realistic-server'
import { SimulatedUser } from '@/testing/simulated-user'
import { CategoryEdit } from './goodsManagement/category/category-edit'
import { GoodsEdit } from './goodsManagement/lsGoods/goods-edit'
import { ApplicationEdit } from './goodsManagement/newGoodApplication/application-edit'
import { CustomerEdit } from './wholeaseManagement/clientele/customer-edit'

/** Milliseconds to wait for drafts that are written without a delay. */
const SHORT_PAUSE = 2

vi.setSystemTime('2027-01-04 10:00')
const desk = useStandInServer()
const { stored } = useMemoryTexts(SHORT_PAUSE)

// The app asks once a second whether a server task has ended. Here, it needn't wait. Only Node's own timers have further arguments.
const { setTimeout } = globalThis
vi.stubGlobal('setTimeout', (callback: (...args: unknown[]) => void, milliseconds?: number, ...args: unknown[]) => {
  const isTaskTimer = milliseconds === 1000 && args.length === 0
  return setTimeout(callback, isTaskTimer ? 0 : milliseconds, ...args)
})

/** What has happened while a simulated user was working. */
interface Result {
  /** The requests that change something on the server. */
  requests: { path: string; body: unknown }[]
  /** The questions and messages that the user has seen. */
  seenTexts: string[]
  /** The lines and totals at the end, as the user sees them. */
  lines?: unknown
}

async function createResult(user: SimulatedUser, page?: DocumentEditMixin): Promise<Result> {
  const requests = await desk.getRequests('')
  const changes = requests.filter(({ method, path }) => method !== 'GET' && path !== 'signin')
  return {
    requests: changes.map(({ path, body }) => ({ path, body: removeServerTotals(body) })),
    seenTexts: user.seenTexts.filter(text => text !== '已恢复未保存的内容'),
    lines: page && [
      page.tableData.map(line => [page.getUnitText(line), page.getColumnTexts(line), page.getExtraColumnTexts(line)]),
      page.totals,
    ],
  }
}

/**
 * Removes the totals of a delivery from its header. The server calculates them, and the app only sends them back if it has loaded the
 * delivery after the first save.
 */
function removeServerTotals({ voucher, ...body }: Record<string, unknown>) {
  const totals = { confirmCount: undefined, confirmAmount: undefined, deliveryAmount: undefined }
  return { ...body, voucher: voucher && { ...voucher, ...totals } }
}

function getStoredDraft(path: string): Draft {
  const [draft] = getEditorDrafts(path)
  if (!draft) throw new Error('no draft was stored')
  return draft
}

/** Deletes all drafts and everything that the earlier user has changed on the server. */
async function startAgain(serverKind?: ServerKind): Promise<void> {
  await endSession(SHORT_PAUSE)
  stored.clear()
  await reloadDrafts()
  await desk.startAgain(serverKind)
}

// ---- documents ----

const lists = import.meta.glob<{ default: ListDefinition }>('./**/index.ts')
/** The features in which a new document needs too many matching choices. There, the user continues with a document from the list. */
const featuresWithoutNewDocuments = [
  'delivery/procurementTasksAccept',
  'pagesDistribut/backDistributionOrders',
  'pagesDistribut/distributionOrders',
  'pagesDistribut/requireAccept',
  'stockManagament/deliveryVerification',
  'stockManagament/inventoryOrder',
  'storeAllocation/transfersCheckManage',
  'wholeaseManagement/clienteleSettle',
]
/** A mall order from which a sale can be created. */
const mallOrderId = '8801'

/** Returns the id of a document that the list offers for editing, if possible with several lines. */
async function findEditableDocument(folder: string): Promise<string> {
  const { default: definition } = await lists[`./${folder}/index.ts`]!()
  const page = createDocumentList(definition, openScreen(`/pages/${folder}/index`))
  await vi.waitUntil(() => page.list.status !== 'loading')
  const editableRows = page.list.rows.filter(row => page.getRowButtons(row).some(({ text }) => /编辑|验收/.test(text)))
  const row = editableRows.find(({ detailCount }) => toNumber(detailCount) > 1) ?? editableRows[0]
  return String(row?.id)
}

/** Opens an editor that stores its drafts without a delay. */
async function openDocument(folder: string, query: Record<string, string>): Promise<DocumentEditMixin> {
  const page = await openEditor(folder, query)
  Object.assign(new DraftKeeper(page, screens.at(-1)!), { writeDelay: 0 })
  await page.init()
  return page
}

/** Closes the app, and continues with the draft of the document. */
async function restoreDocument(folder: string): Promise<DocumentEditMixin> {
  await endSession(SHORT_PAUSE)
  const draft = getStoredDraft(`/pages/${folder}/add`)
  const page = await openDocument(folder, { id: draft.documentId, draft: draft.id })
  await vi.waitFor(() => expect(page.hasUnsavedChanges, 'the draft is restored').toBe(true), 3000)
  return page
}

/** Changes and saves a document as a colleague, while the user has it open. */
async function changeAsColleague(user: SimulatedUser, folder: string, id: string): Promise<void> {
  const page = await openEditor(folder, { id })
  await page.init()
  await user.changeDocument(page)
  await page.saveOrder(SAVE)
  screens.pop()
}

/** Fills in a document, saves it twice, and approves it. With `isInterrupted`, the app is closed before each save. */
async function processDocument(folder: string, { isInterrupted }: WorkOptions = {}) {
  const user = new SimulatedUser()
  const isNew = !featuresWithoutNewDocuments.includes(folder)
  const id = folder === 'wholesaleMall/mallOrders/salesOrder' ? mallOrderId : ''
  let page = await openDocument(folder, { id: isNew ? id : await findEditableDocument(folder) })
  if (isNew) await user.fillInHeader(page)
  await page.goAdd()
  if (isNew) await user.enterLines(page)
  else await user.changeDocument(page)

  if (isInterrupted) page = await restoreDocument(folder)
  await user.changeDocument(page)
  await page.saveOrder(SAVE)

  // some editors close after the first save
  const canContinue = page.selectId !== '' && !page.readonly
  if (canContinue) {
    await user.changeDocument(page)
    if (isInterrupted) page = await restoreDocument(folder)
    await changeAsColleague(user, folder, page.selectId)
    await page.saveOrder(SAVE)
    await page.saveOrder(APPROVE)
  }
  user.leave()
  return createResult(user, page)
}

// ---- records ----

const recordEditors = [ApplicationEdit, CategoryEdit, CustomerEdit, GoodsEdit]

/** Fills in a new record, and saves it. With `isInterrupted`, the app is closed before the save. */
async function processRecord(Edit: (typeof recordEditors)[number], { isInterrupted }: WorkOptions = {}) {
  const open = async (query: Record<string, string>) => {
    const screen = openScreen('/pages/record/add', query)
    const page: RecordEdit<object> = new Edit(screen)
    startStoringRecordDraft(page, screen)
    await page.getData()
    return page
  }

  const user = new SimulatedUser()
  let page = await open({})
  await user.fillInRecord(page)
  if (isInterrupted) {
    await endSession(350)
    page = await open({ draft: getStoredDraft('/pages/record/add').id })
    await vi.waitFor(() => expect(page.hasUnsavedChanges, 'the draft is restored').toBe(true), 3000)
  }
  await page.saveGoods()
  user.leave()
  return createResult(user)
}

// ---- tests ----

interface WorkOptions {
  /** Whether the app is closed before each save, so that the user continues with a restored draft. */
  isInterrupted?: boolean
}
type Work = (options?: WorkOptions) => Promise<Result>

const documents = editorFolders.map((folder): [string, Work] => [folder, options => processDocument(folder, options)])
const records = recordEditors.map((Edit): [string, Work] => [Edit.name, options => processRecord(Edit, options)])

const usualResults = new Map<string, Result>()
/** Returns the result of the same work with an open app and the stand-in server. */
async function getUsualResult(name: string, work: Work): Promise<Result> {
  const result = usualResults.get(name) ?? (await work())
  expect(result.requests, `nothing was saved; the user has seen: ${result.seenTexts.join('; ')}`).not.toEqual([])
  usualResults.set(name, result)
  return result
}

test.each([...documents, ...records])(
  '%s: a restored draft leads to the same requests as a form that was never closed',
  async (name, work) => {
    const usualResult = await getUsualResult(name, work)
    await startAgain()
    expect(await work({ isInterrupted: true })).toEqual(usualResult)
  },
)

test.each([...documents, ...records])(
  '%s: if the server sends ids as numbers and quantities as texts, the requests stay the same',
  async (name, work) => {
    const usualResult = await getUsualResult(name, work)
    await startAgain('realistic')
    expect(normalizeRequest(await work())).toEqual(normalizeRequest(usualResult))
  },
)
