import { beforeEach, expect, test, vi } from 'vitest'
import type { GoodsLine, VoucherHeader, VoucherSettings } from '@/common/voucher'
import type { LineField, LinePopup, LineText } from '@/documents/goods/line-popup'
import { priceGroups } from '@/pages/goodsManagement/priceAdjustment/changePrice/price-groups'
import { dialogs } from '@/platform/dialogs'
import { editorFolders, openEditor, openLinePopup, useStandInServer } from '@/testing/desk'

const desk = useStandInServer()
beforeEach(async () => {
  const centres = [{ centreId: '101', centreName: '配送中心' }]
  await desk.sendCommand('on', { path: 'selectGoodsCentres', reply: { status: 2000, content: centres }, times: 1000 })
})

/** Settings that let the user edit every field and choose the batches ("BO"). All other settings are "3", which also stands for true. */
const settings = new Proxy<VoucherSettings>(
  { settingBatchOut: 'BO' },
  { get: (known, name: string) => known[name] ?? '3' },
)

const allPriceGroups = Object.fromEntries(priceGroups.map(({ value }) => [value, true]))
/** The header fields with which every warehouse has batches and locations, so that lines have them, too. */
const batchesAndLocations: VoucherHeader = {
  ...{ hasBatch: true, centreHasBatch: true },
  ...{ locationManage: 2, centreLocationManage: 2, inLocationManage: 2, outLocationManage: 2 },
}

const product: GoodsLine = {
  ...{ id: '1', goodsId: '1001', goodsItemId: '1041', name: '饼干', ratio: 12, qualityPeriod: 30, batchNo: 'P1' },
  ...{ count: 1, confirmCount: 1, price: 3, purchasePrice: 3 },
}
/** An ordinary product from a distribution centre, and a weighed product whose supplier gets a share of the sales. */
const lines: readonly GoodsLine[] = [
  { ...product, sellWay: 'NORMAL', goodsDeliveryMode: 1, centreId: '9' },
  { ...product, sellWay: 'CONSIGNMENT_POINT', goodsDeliveryMode: 2, supplierId: '9', hasFresh: true, hasWeigh: 1 },
]

async function openDocument(folder: string, header: VoucherHeader) {
  const page = await openEditor(folder)
  await page.init()
  Object.assign(page.form, allPriceGroups, header)
  Object.assign(page, { settingForm: settings, tableData: lines })
  return page
}

/**
 * Chooses or types another value in a field of the popup. Returns the changed fields of the line. After a choice, these are only the fields
 * that identify what was chosen, such as `supplierId`.
 */
async function changeChoice(popup: LinePopup, choice: LineText): Promise<LineField[]> {
  const before = { ...popup.goodMsg }
  choice.setText?.('new text')
  if (choice.openPicker) {
    const picked = popup.openPicker(choice)
    await vi.waitUntil(() => dialogs.length > 0)
    dialogs[0]?.close({ id: '1112', value: '0', name: 'another one', batchNo: 'P2' })
    await picked
  }
  const changedFields = (Object.keys(popup.goodMsg) as LineField[]).filter(key => popup.goodMsg[key] !== before[key])
  if (choice.setText) return changedFields
  return changedFields.filter(key => /(Id|Mode)$/.test(key) && key !== 'batchVoucherId')
}

/** Returns the fields of a line that the user can change in its popup. */
async function findFieldsEditableInPopup(popup: LinePopup): Promise<LineField[]> {
  const fields = popup.visibleFields.filter(({ isEditable }) => isEditable).map(({ key }) => key)
  if (popup.hasProductionDate && !popup.hasFixedProductionDate) fields.push('productTime')
  for (const choice of popup.getLineTexts()) fields.push(...(await changeChoice(popup, choice)))
  // a change of the quantity in base units also changes `count`, which is compared
  return fields.filter(key => key !== popup.baseUnitField)
}

test('in all features, `editableLineFields` contains all fields that the line popup can change', async () => {
  const checked: string[] = []
  const missing: string[] = []
  for (const folder of editorFolders) {
    const page = await openDocument(folder, batchesAndLocations)
    for (const line of lines) {
      for (const field of await findFieldsEditableInPopup(openLinePopup(page, line))) {
        checked.push(`${folder} ${field}`)
        if (!page.editableLineFields.includes(field)) missing.push(`${folder} ${field}`)
      }
    }
  }
  // without these fields, the next save would overwrite a colleague's change without a question
  expect(missing).toEqual([])
  expect(checked).toEqual(
    expect.arrayContaining([
      'delivery/directTransfer centreBatchId',
      'goodsManagement/priceAdjustment/changePrice supplierId',
      'pagesStock/stockBookingSumOrder centreId',
      'pagesStock/stockBookingSumOrder goodsDeliveryMode',
      'pagesStock/stockInOrder productTime',
      'stockManagament/processOrders warehouseId',
    ]),
  )
}, 60_000)

test.each([
  ['without locations and batches', {}],
  ['with locations and batches', batchesAndLocations],
])(
  'in all features, lines are as high as their rows: %s',
  async (_, header) => {
    // the heights of the rows in GoodsLineRow.vue, in design units
    const [nameAndIds, columns, extraRow, notes] = [90, 50, 38, 36]
    const wrong: string[] = []
    for (const folder of editorFolders) {
      const page = await openDocument(folder, header)
      const heights = lines.map(line => {
        const hasColumns = Object.values(page.getColumnTexts(line)).some(Boolean)
        const extraHeight = page.getExtraColumnTexts(line).length * extraRow + page.getLineNotes(line).length * notes
        return nameAndIds + (hasColumns ? columns : 0) + extraHeight
      })
      const freeSpace = page.rowHeight - Math.max(...heights)
      if (freeSpace < 0 || freeSpace >= notes) wrong.push(`${folder}: ${freeSpace}`)
    }
    expect(wrong).toEqual([])
  },
  60_000,
)
