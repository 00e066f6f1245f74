// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test } from 'vitest'
import type { DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import { confirmLocation } from '@/documents/goods/confirm-location'
import { getListKind, type ListDefinition } from '@/documents/list/document-list'
import type { FormRow } from '@/forms/form-row'
import { type SearchField, SearchForm } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import { editorFolders, openEditor, openLinePopup, openScreen, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { CHOSEN_RECORD, usePickerRecorder } from '@/testing/picker-recorder'
import purchaseTasks from './delivery/procurementTasks'
import { PurchaseTask } from './delivery/procurementTasks/purchase-task'
import { CategoryEdit } from './goodsManagement/category/category-edit'
import GoodsDetail from './goodsManagement/goodsDetail/index.vue'
import { ProductCollectionEdit } from './goodsManagement/goodsGroup/group-edit'
import { GoodsEdit } from './goodsManagement/lsGoods/goods-edit'
import { PackageEdit } from './goodsManagement/lsGoods/packs/pack-edit'
import { packages } from './goodsManagement/lsGoods/packs/packs'
import { ApplicationEdit } from './goodsManagement/newGoodApplication/application-edit'
import LocationSearch from './goodsManagement/warehouseLocation/index.vue'
import { NewCardForm } from './pagesMemberCard/memberCard/open-card'
import { CustomerEdit } from './wholeaseManagement/clientele/customer-edit'
import mallOrders from './wholesaleMall/mallOrders'
import { MallOrderTask } from './wholesaleMall/mallOrders/mall-order'

const desk = useStandInServer()
useMemoryTexts()
const recordPickers = usePickerRecorder()

// ---- the table ----

const INTRODUCTION = `The requests of all pickers. Below each request are the features that send it, with the rows that open the picker.

- {merchantId} is the value of this field in the document or in the search panel.
- {text} is what the user searches for, and {chosen id} the record that they choose in a search field of the picker.
- "except DISABLED" means that the picker lists disabled records, but the user can't choose them.
- "with the same merchantId" means that all chosen records must have the same value in this field.`

const HOW_TO_UPDATE = `The requests of pickers have changed. If the new ones are right, update the table:
npx vitest run src/pages/picker-requests.test.ts -u`

/** The labels of the rows in one feature that send the same request. The keys are the folders of the features. */
type LabelsByFeature = Map<string, Set<string>>
/** The rows that send each request. The keys are the requests. */
const table = new Map<string, LabelsByFeature>()

function addToTable(request: string, feature: string, label: string): void {
  const labelsByFeature: LabelsByFeature = table.get(request) ?? new Map()
  const labels = labelsByFeature.get(feature) ?? new Set()
  labelsByFeature.set(feature, labels.add(label))
  table.set(request, labelsByFeature)
}

function formatTable(): string {
  const entries = [...table].map(([request, labelsByFeature]) => {
    const senders = [...labelsByFeature].map(([feature, labels]) => `    ${feature}: ${[...labels].join(', ')}`)
    return [request, ...senders.sort()].join('\n')
  })
  return `${[INTRODUCTION, ...entries.sort()].join('\n\n')}\n`
}

/** Taps a row, and adds the requests of all pickers that open to the table. */
async function tap(feature: string, rowLabel: string, tapRow: () => unknown): Promise<void> {
  for (const { label, requests } of await recordPickers(rowLabel, tapRow)) {
    for (const request of requests) addToTable(request, feature, label)
  }
}

/** Taps all rows of a form that open a picker, and the buttons after their fields. */
async function tapRows<Page>(feature: string, page: Page, rows: readonly FormRow<Page>[]): Promise<void> {
  for (const { label, openPicker, buttons = [] } of rows) {
    await tap(feature, label, async () => checkChosenFields(`${feature}: ${label}`, await openPicker?.(page)))
    for (const button of buttons) if (opensPicker(button)) await tap(feature, label, () => button.run(page))
  }
}
/** Checks the fields that a chosen record fills in: if its name is in `supplierName`, for example, its id must be in `supplierId`. */
function checkChosenFields(row: string, change: unknown): void {
  const fields = (change as DocumentChange | undefined)?.header ?? change ?? {}
  const nameFields = Object.entries(fields).filter(([, value]) => value === CHOSEN_RECORD.name)
  for (const [nameField] of nameFields) {
    const idField = nameField.replace(/Name$/, 'Id')
    // payment methods have a number instead of an id
    if (idField === 'payId') expect.soft(fields, row).toHaveProperty('payNo', CHOSEN_RECORD.no)
    else expect.soft(fields, row).toHaveProperty(idField, CHOSEN_RECORD.id)
  }
}
/** Whether a button lets the user choose something. Others scan a code, for example. */
const opensPicker = ({ label }: { label: string }) => label.startsWith('选择')

// ---- documents ----

/** Header fields that no row mentions. The warehouses have batches and dynamic locations, so that the user must choose them in each line. */
const otherHeaderFields = {
  ...{ merchantId: '{merchantId}', checkVoucherId: '{checkVoucherId}', havePurchasePrice: true },
  ...{ hasBatch: true, outHasBatch: true, centreHasBatch: true },
  ...{ locationManage: 2, outLocationManage: 2, inLocationManage: 2, centreLocationManage: 2 },
}

/** Fills in the ids and names in a document's header. `merchantId` becomes "{merchantId}", so that the requests show where it is used. */
function fillInHeader({ headerRows, form, settingForm }: DocumentEditMixin): void {
  for (const { field, idField = field, otherChangedFields = [] } of headerRows) {
    const idsAndNames = [field, field.replace(/Name$/, 'Id'), idField, ...otherChangedFields].filter(isIdOrName)
    for (const name of idsAndNames) Object.assign(form, { [name]: `{${name}}` })
  }
  Object.assign(form, otherHeaderFields)
  // "BO" means that the user chooses the batches
  settingForm.settingBatchOut = 'BO'
}

const isIdOrName = (field: string) => /(Id|Name)$/.test(field)

/** Opens the picker for products, those in the popup of a line, and the one for its storage location. */
async function tapLineRows(feature: string, page: DocumentEditMixin): Promise<void> {
  const isProductPickerShown = page.pickerButtonText || !(page.isScanFieldHidden || page.isProductPickerHidden)
  if (isProductPickerShown) await tap(feature, '选择商品', () => page.selectGoods())

  const line = { goodsId: '{goodsId}', goodsItemId: '{goodsItemId}', sellWay: 'NORMAL', hasWeigh: 1 }
  for (const { label, openPicker } of openLinePopup(page, line).getLineTexts()) {
    await tap(feature, label, () => openPicker?.())
  }
  const warehouses = page.getWarehousesRequiringLocation(line).filter(({ warehouseId }) => warehouseId)
  await tap(feature, '库位', () => confirmLocation([], line, warehouses))
}

async function tapRowsOfEditors(): Promise<void> {
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    await page.init()
    fillInHeader(page)
    await tapRows(folder, page, page.headerRows)
    await tapLineRows(folder, page)
  }
}

// ---- other screens ----

async function tapSearchFieldsOfLists(): Promise<void> {
  const lists = import.meta.glob<ListDefinition>('./**/index.ts', { import: 'default' })
  for (const [path, loadList] of Object.entries(lists)) {
    const folder = path.slice('./'.length, -'/index.ts'.length)
    const form = new SearchForm(getListKind(await loadList()).fields)
    for (const { idKey } of form.fields) if (idKey) form.values[idKey] = `{${idKey}}`
    for (const field of form.fields) await tapSearchField(folder, form, field)
  }
}

async function tapSearchField(feature: string, form: SearchForm, field: SearchField): Promise<void> {
  const { placeholder, openPicker, buttons } = field
  await tap(feature, placeholder, async () => {
    const choice = await openPicker?.(form.values)
    const { id, name: text } = CHOSEN_RECORD
    if (choice) expect.soft(choice, `${feature}: ${placeholder}`).toEqual({ id, text })
  })
  await tap(feature, placeholder, () => buttons?.find(opensPicker)?.run(form, field))
}

async function tapRowsOfRecords(): Promise<void> {
  const screen = openScreen('/pages/x/add')
  const records = {
    'goodsManagement/category': new CategoryEdit(screen),
    'goodsManagement/lsGoods': new GoodsEdit(screen),
    'goodsManagement/newGoodApplication': new ApplicationEdit(screen),
    'pagesMemberCard/memberCard': new NewCardForm(screen),
    'wholeaseManagement/clientele': new CustomerEdit(screen),
  }
  for (const [folder, page] of Object.entries(records)) {
    await page.getData()
    await tapRows(folder, page, page.rows as readonly FormRow<typeof page>[])
  }
  await tap('goodsManagement/lsGoods', '商品图片', () => records['goodsManagement/lsGoods'].chooseImg())
  await tap('pagesMemberCard/memberCard', '会员卡', () => records['pagesMemberCard/memberCard'].chooseCardFromStock())
}

async function tapButtonsOfOtherScreens(): Promise<void> {
  const collection = new ProductCollectionEdit(openScreen('/pages/x/add'))
  await collection.getData()
  collection.setFields({ merchantId: '{merchantId}', hasLadder1: true })
  await tap('goodsManagement/goodsGroup', '选择商品', () => collection.toSelectGood())

  const pack = new PackageEdit(openScreen('/pages/x/add', { smallId: '1041' }), packages)
  await pack.getData()
  await tap('goodsManagement/lsGoods/bigGoods', '绑定商品', () => pack.bindGoods())

  const fields = { merchantId: '{merchantId}', warehouseId: '{warehouseId}', pickGroupId: '{pickGroupId}' }
  const voucher = { state: 'AUDIT', handleState: 'PICKING', ...fields }
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_PURCHASE_TASK', voucher })
  const task = new PurchaseTask(openScreen('/pages/x/add', { id }), purchaseTasks)
  await task.init()
  await tapLineRows('delivery/procurementTasks', task)

  const order = new MallOrderTask(openScreen('/pages/x/add', { id: '8801' }), mallOrders)
  await order.init()
  await tap('wholesaleMall/mallOrders', '添加商品', () => order.selectGoods())

  await tap('goodsManagement/goodsDetail', '商品详情', () => openDialog(GoodsDetail, {}))
  await tap('goodsManagement/warehouseLocation', '商品库位查询', () => openDialog(LocationSearch, {}))
}

test('all pickers send the requests in picker-requests.txt', async () => {
  await tapRowsOfEditors()
  await tapSearchFieldsOfLists()
  await tapRowsOfRecords()
  await tapButtonsOfOtherScreens()
  await expect(formatTable(), HOW_TO_UPDATE).toMatchFileSnapshot('picker-requests.txt')
}, 60_000)
