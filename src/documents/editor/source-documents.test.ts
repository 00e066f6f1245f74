import { expect, test } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import { overlay } from '@/platform/overlay'
import { answerQuestion, editorFolders, openEditor, useStandInServer } from '@/testing/desk'
import { createSourceDocumentsRow } from './source-documents'
import { SupplierDocumentEdit } from './supplier-edit'

const desk = useStandInServer()
const typed: GoodsLine[] = [{ goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', count: '3' }]

test.each(editorFolders)('%s: fetched products replace lines and sources, but only if there are any', async folder => {
  const page = await openEditor(folder)
  if (!(page instanceof SupplierDocumentEdit)) return
  await page.init()
  await page.apply({ header: { supplierId: '2001', supplierName: '金穗', warehouseId: '1111' }, lines: typed })
  for (const content of [[], null]) {
    await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content } } })
    await Promise.all([page.addTestData(), answerQuestion(true)])
    expect([page.tableData, overlay.toast]).toEqual([typed, '未查询到商品：金穗'])
    overlay.toast = ''
  }

  for (const field of page.sourceFields) Object.assign(page.form, { [field]: '7' })
  await Promise.all([page.addTestData(), answerQuestion(true)])
  expect(page.tableData.length).toBeGreaterThan(1)
  expect(page.form).toMatchObject(page.createEmptySourceDocumentFields())
})

test('lines stay if the chosen source document has no products', async () => {
  const page = await openEditor('stockManagament/otherIn')
  await page.init()
  await page.apply({ lines: typed })
  const row = createSourceDocumentsRow({
    label: '订货单',
    field: 'orderId',
    getSources: () => [],
    chooseSourceDocuments: async () => [{ id: '7', no: 'DH7' }],
    loadContentFromSourceDocuments: async () => ({ header: { orderId: '7' }, lines: [] }),
  })
  await page.selectDkRow(row)
  expect([page.tableData, page.form.orderId, overlay.toast]).toEqual([typed, undefined, '未查询到商品：DH7'])
  // Without lines that could get lost, the source document is accepted.
  page.tableData = []
  await page.selectDkRow(row)
  expect(page.form.orderId).toBe('7')
})

test('choosing the same source document again restores deleted lines, but keeps the id, number and state', async () => {
  let chosen = { id: '7', no: 'DH7' }
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_OTHER_IN', voucher: { no: 'RK1' }, details: [] })
  const page = await openEditor('stockManagament/otherIn', { id })
  await page.init()
  const row = createSourceDocumentsRow({
    label: '订货单',
    field: 'orderId',
    // the server may send ids as numbers
    getSources: () => [{ id: 7 as never, no: 'DH7' }],
    chooseSourceDocuments: async () => [chosen],
    loadContentFromSourceDocuments: async () => ({
      header: { id: '', no: '', state: 'AUDIT', remark: '盒' },
      lines: typed,
    }),
  })
  const { state } = page.form
  await page.selectDkRow(row)
  expect([page.selectId, page.form, page.tableData]).toMatchObject([id, { id, no: 'RK1', state, remark: '盒' }, typed])
  // while there are lines, the same choice changes nothing
  page.tableData = [{ ...typed[0], count: '9' }]
  await page.selectDkRow(row)
  expect(page.tableData).toMatchObject([{ count: '9' }])
  // another source document replaces them, after a question
  chosen = { id: '8', no: 'DH8' }
  await Promise.all([page.selectDkRow(row), answerQuestion(true), answerQuestion(true)])
  expect(page.tableData).toMatchObject(typed)
})
