import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createDocumentList, type DocumentListMixin, type ListDefinition } from '@/documents/list/document-list'
import { editorFolders, openEditor, openScreen, useStandInServer } from '@/testing/desk'
import { describeEditor } from '@/testing/screens/editor-screen'
import { describeLinePopup, exampleLine, getPopupTexts } from '@/testing/screens/line-popup'
import { describeList } from '@/testing/screens/list-screen'
import { ScreenTable } from '@/testing/screens/screen-table'
import { describeTaskView, describeWorkStates, exampleTask, exampleTaskLines } from '@/testing/screens/task-screen'
import purchaseTasks from './delivery/procurementTasks'
import { PurchaseTask } from './delivery/procurementTasks/purchase-task'
import { RequisitionSorting } from './delivery/requireGoodsHandle/requisition-sorting'
import { PickList } from './delivery/sorting/pick-list'
import { PickPopup } from './delivery/sorting/pick-popup'
import { SortingTask } from './delivery/sorting/sorting-task'
import { CategoryList } from './goodsManagement/category/category-list'
import { PackList } from './goodsManagement/lsGoods/packs/pack-list'
import { grades, packages } from './goodsManagement/lsGoods/packs/packs'
import { collectionTypes } from './goodsManagement/priceAdjustment/ladder-groups'
import { OrderPreparation } from './memberMall/mallOrders/order-preparation'
import wholesaleMallOrders from './wholesaleMall/mallOrders'
import { MallOrderTask } from './wholesaleMall/mallOrders/mall-order'

const desk = useStandInServer()
// the tables contain dates such as the one of a new document
beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-01-15T12:00:00') }))
afterAll(() => void vi.useRealTimers())

const INTRODUCTION = `What users see in the lists and editors of this area, and what the app sends.

- {merchantName} is the text in this field of the document or line, and {count}.000 the formatted number. Products have 10 base units in
  each unit, so the stock is {stockCount}÷10. Other numbers are calculated.
- A "*" marks header rows that are required, and values in the line popup that the user can change.
- Buttons are in parentheses, with a "!" if they are highlighted. States are in brackets, with their colour.
- Lines such as "state NOAUDIT" or "popup without COST_PRICE" only contain what differs from the card or popup above them.
- "query" contains the parameters of a search. Those without a value contain the search field with the same name.
- "new line" contains the fields that the app fills in when the user adds a product. "saved fields" and "saved line" contain those that a
  save changes.
`

const HOW_TO_UPDATE = `What these screens show or send has changed. If the new texts are right, update the table:
npx vitest run src/pages/screens.test.ts -u
`

const lists = import.meta.glob<ListDefinition>('./**/index.ts', { import: 'default' })
const folders = Object.keys(lists).map(path => path.slice('./'.length, -'/index.ts'.length))
const areas = [...new Set(folders.map(folder => folder.split('/')[0]!))]

/** Screens that aren't the list or editor of a feature folder. */
const otherScreens: Readonly<Record<string, (table: ScreenTable) => Promise<void>>> = {
  delivery: describeTasks,
  goodsManagement: describeProductListsAndCollections,
  memberMall: describeOrderPreparation,
  storeAllocation: describeTransferReview,
  wholesaleMall: describeWholesaleOrder,
}

test.each(areas)('the screens in src/pages/%s show the texts in screens.txt', async area => {
  const table = new ScreenTable()
  for (const folder of folders.filter(folder => folder.startsWith(`${area}/`))) {
    table.startScreen(folder)
    const list = createDocumentList(await lists[`./${folder}/index.ts`]!(), openScreen(`/pages/${folder}/index`))
    if (hasOwnList(list)) await describeList(table, list, desk)
    if (editorFolders.includes(folder)) await describeEditor(table, await openEditor(folder))
  }
  await otherScreens[area]?.(table)
  await expect(INTRODUCTION + table, HOW_TO_UPDATE).toMatchFileSnapshot(`${area}/screens.txt`)
})

/** The documents of some editors are in the list of another feature. The definition of their own list is then empty. */
const hasOwnList = ({ kind }: DocumentListMixin) => kind.fields.length > 0

async function describeTransferReview(table: ScreenTable): Promise<void> {
  table.startScreen('the review of a transfer')
  await describeEditor(table, await openEditor('storeAllocation/transfersDeliveryManage', { confirm: 'true' }))
}

async function describeProductListsAndCollections(table: ScreenTable): Promise<void> {
  const screen = openScreen('/pages/goodsManagement/lsGoods/index', { id: '1001' })
  const otherLists = {
    categories: new CategoryList(screen),
    'packages of a product': new PackList(screen, packages),
    'grades of a product': new PackList(screen, grades),
  }
  for (const [name, list] of Object.entries(otherLists)) {
    table.startScreen(name)
    await describeList(table, list, desk)
  }

  for (const { value, text } of collectionTypes) {
    table.startScreen(`price adjustment for collections of the type ${text}`)
    const page = await openEditor('goodsManagement/priceAdjustment/ladderPriceAdjust')
    page.form.ladderGroupType = value
    table.add('line', ...page.getExtraColumnTexts(exampleLine).map(row => Object.values(row).join(' ')))
    describeLinePopup(table, page, exampleLine)
  }
}

// ---- tasks ----

async function describeTasks(table: ScreenTable): Promise<void> {
  table.startScreen('a sorting task')
  await describeSorting(table, SortingTask)
  table.startScreen('sorting for a single request')
  await describeSorting(table, RequisitionSorting)

  table.startScreen('a purchase task')
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_PURCHASE_TASK', voucher: exampleTask })
  const page = new PurchaseTask(openScreen('/pages/delivery/procurementTasks/add', { id }), purchaseTasks)
  await page.init()
  Object.assign(page.form, exampleTask, { handleState: 'PICKING' })
  page.tableData = exampleTaskLines
  describeWorkStates(table, page)
  describeTaskView(table, page)
  describeLinePopup(table, page, exampleLine)
}

/** Describes a sorting task, first with a row for each product, and then with a row for each store. */
async function describeSorting(table: ScreenTable, Task: typeof SortingTask): Promise<void> {
  const rows = [{ ...exampleLine, details: exampleTaskLines }]
  const voucher = { ...exampleTask, goodsDetails: rows, branchDetails: rows }
  const loadRequest = /update|getNormalDetails/
  for (const method of ['GOODS', 'BRANCH'] as const) {
    const settings = { settingBatchOut: method === 'GOODS' ? 'XZ' : 'BO' }
    const reply = { status: 2000, content: { voucher, settings } }
    await desk.sendCommand('on', { path: loadRequest.toString(), reply })
    const page = new Task(openScreen('/pages/delivery/sortingTask/add', { id: '1' }))
    page.summaryMethod = method
    await page.init()

    const requests = await desk.getRequests('voucher/')
    const { path, query, body } = requests.filter(request => loadRequest.test(request.path)).at(-1)!
    table.add('request', path, JSON.stringify({ ...query, ...body }))
    describeWorkStates(table, page)
    describeTaskView(table, page)
    const list = new PickList(page, page.rows[0]!)
    describeTaskView(table, list)
    const popups = list.lines.map(item => getPopupTexts(new PickPopup(list, { item, type: 'edit', index: 0 })))
    for (const popup of new Set(popups.map(texts => texts.join(' | ')))) table.add('popup', popup)
  }
}

async function describeOrderPreparation(table: ScreenTable): Promise<void> {
  table.startScreen("the preparation of a member's order")
  const page = new OrderPreparation(openScreen('/pages/memberMall/mallOrders/add', { id: '8801' }))
  Object.assign(page.form, exampleTask)
  page.lines = exampleTaskLines
  describeTaskView(table, page)
}

async function describeWholesaleOrder(table: ScreenTable): Promise<void> {
  table.startScreen("a wholesale customer's order")
  const page = new MallOrderTask(openScreen('/pages/wholesaleMall/mallOrders/add', { id: '8801' }), wholesaleMallOrders)
  await page.init()
  Object.assign(page.form, exampleTask)
  page.tableData = exampleTaskLines
  describeTaskView(table, page)
  describeLinePopup(table, page, exampleLine)
}
