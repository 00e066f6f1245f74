import { expect, test, vi } from 'vitest'
import { type DocumentRow, SAVE } from '@/common/voucher'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { createDocumentList, type ListDefinition } from '@/documents/list/document-list'
import { getCurrentUserKey, getEditorDrafts, saveDraft } from '@/forms/drafts'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { screenTitles } from '@/routes'
import { openEditor, openScreen, useStandInServer } from '@/testing/desk'
import { endSession, useMemoryTexts } from '@/testing/kept-texts'

const desk = useStandInServer()
useMemoryTexts()

const lists = import.meta.glob<{ default: ListDefinition }>('./**/index.ts')

test('the drafts of each editor are offered by a list', { timeout: 180_000 }, async () => {
  // the list of categories has its own component, so it isn't tested here
  const editors = [...screenTitles.keys()].filter(path => /(?<!\/category)\/add$/.test(path))
  const draft = { documentId: '', no: '', at: '', unconfirmed: false, owner: getCurrentUserKey() }
  for (const path of editors) await saveDraft({ ...draft, id: path, path })
  const offered = new Set<string>()
  for (const path of screenTitles.keys()) {
    const list = await lists[`${path.replace('/pages', '.')}.ts`]?.()
    for (const { id } of list ? createDocumentList(list.default, openScreen(path)).drafts : []) offered.add(id)
  }
  expect(editors.filter(path => !offered.has(path))).toEqual([])
})

const parties = { merchantId: '111', warehouseId: '1111', centreId: '101', purchaseId: '3001' }
const sender = { outMerchantId: '112', outWarehouseId: '1122', schemeId: '1' }
const stored = (voucherType: string, more: object = {}) => {
  const voucher = { ...parties, ...sender, state: 'AUDIT', deliveryState: 'NO', hasNoDelivery: true, ...more }
  const details = [{ goodsItemId: '1053', count: 3, price: 2 }]
  return async (): Promise<{ id: string; no: string }> => {
    const { id, no } = await desk.sendCommand('document', { voucherType, voucher, details })
    return { ...voucher, id, no }
  }
}
/** Creates a store's request for a transfer. Its delivery has been saved, but not approved. */
const begun = async () => {
  const { id: deliverVoucherId } = await stored('SL_BRANCH_TRANSFER_DELIVERY', { state: 'NOAUDIT' })()
  return { ...(await stored('SL_BRANCH_TRANSFER_APPLY')()), deliverVoucherId }
}
const promotion = (id: string, state: string) => async () => ({ id, state, type: 'PZJZK' })

test.each([
  ['stockManagament/otherIn', '编辑', stored('SL_OTHER_IN', { state: 'NOAUDIT' })],
  ['storeAllocation/transfersHandle', '处理', stored('SL_BRANCH_TRANSFER_APPLY')],
  ['storeAllocation/transfersHandle', '处理', begun],
  [
    'storeAllocation/transfersDeliveryManage',
    '复审',
    stored('SL_BRANCH_TRANSFER_DELIVERY', { confirmState: 'RECHECK' }),
  ],
  ['delivery/requireGoodsHandle', '处理', stored('SL_REQUIRE_APPLY')],
  ['delivery/backRequireGoodsHandle', '处理', stored('SL_REFUND_APPLY')],
  ['marketing/marketingList', '编辑', promotion('9003', 'NOAUDIT')],
  ['marketing/marketingList', '修订', promotion('9001', 'ENABLED')],
])('%s: %s and 继续 restore the draft; 查看 and 复制 don’t', async (folder, text, put) => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
  const states = (field: string) => /[sS]tate$|^type$/.test(field)
  const keyed = Object.entries(await put()).map(([field, value]) => [field, states(field) ? { key: value } : value])
  const row: DocumentRow = Object.fromEntries(keyed)
  const { default: list } = await lists[`./${folder}/index.ts`]!()
  const page = createDocumentList(list, openScreen(`/pages/${folder}/index`))
  const press = async (text: string) => {
    screens.splice(0)
    const button = page.getRowButtons(row).find(button => button.text === text)
    if (!button) return undefined
    void button.run(page, row)
    await vi.waitFor(() => expect(screens).toHaveLength(1))
    const { path, query } = screens[0]!
    const editor = await openEditor(path.split('/').slice(2, -1).join('/'), query)
    new DraftKeeper(editor, screens[1]!)
    await editor.init()
    return editor
  }
  const editor = await press(text)
  const { path } = screens[1]!
  const { permission: code = '' } = page.getRowButtons(row).find(button => button.text === text) ?? {}
  await editor?.apply({ header: { remark: '盒' }, lines: [{ ...editor.tableData[0]!, count: '2' }] })
  await vi.waitFor(() => expect(getEditorDrafts(path)).toHaveLength(1))
  // a store may have sent several requests, so the draft shows the number of the request that it answers
  const [draft] = getEditorDrafts(path)
  if (draft?.answers?.length) expect(draft.no).toBe(row.no)
  await endSession()

  const rights = storage.getJson<string[]>('permissions')!
  const opened = vi.spyOn(page, 'openScreen').mockResolvedValue()
  for (const held of [rights.filter(right => !right.endsWith(`:${code}`)), rights]) {
    storage.setJson('permissions', held)
    page.resumeDraft(page.drafts[0]!)
  }
  // if no permission is needed, the draft opens both times
  expect(opened).toHaveBeenCalledTimes(code ? 1 : 2)
  opened.mockRestore()

  const again = await press(text)
  await vi.waitFor(() => expect(overlay.toast).toBe('已恢复未保存的内容'))
  expect(again?.tableData).toMatchObject([{ count: '2' }])
  await endSession()
  for (const other of ['查看', '复制']) expect((await press(other))?.hasDraftToRestore ?? false).toBe(false)
})

test('a user who may only create documents can continue their own draft, even after the first save', async () => {
  const folder = 'stockManagament/otherIn'
  const { default: list } = await lists[`./${folder}/index.ts`]!()
  storage.setJson('permissions', ['otherIn:create'])
  let query = {}
  for (const remark of ['盒', '箱', '袋']) {
    const editor = await openEditor(folder, query)
    new DraftKeeper(editor, screens.at(-1)!)
    await editor.init()
    if (editor.hasDraftToRestore) await vi.waitFor(() => expect(overlay.toast).toBe('已恢复未保存的内容'))
    else {
      await editor.apply({ header: parties, lines: [{ goodsItemId: '1053', count: 3, price: 2 }] })
      await editor.saveOrder(SAVE)
    }
    await editor.apply({ header: { remark } })
    await endSession()

    const page = createDocumentList(list, openScreen(`/pages/${folder}/index`))
    const opened = vi.spyOn(page, 'openScreen').mockResolvedValue()
    page.resumeDraft(page.drafts[0]!)
    const [[, id, more] = []] = opened.mock.calls
    expect(id).toBeTruthy()
    query = { id, ...more }
    overlay.toast = ''
  }
})

test('the draft that answers a transfer request belongs to the delivery once that has been saved', async () => {
  const { id: applyVoucherId, no: applyVoucherNo } = await stored('SL_BRANCH_TRANSFER_APPLY')()
  const page = await openEditor('storeAllocation/transfersDeliveryManage', { applyVoucherId, applyVoucherNo })
  const { path } = screens[0]!
  new DraftKeeper(page, screens[0]!)
  await page.init()
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ documentId: '', answers: [applyVoucherId] }]))
  await page.saveOrder(SAVE)
  await page.apply({ header: { remark: '盒' } })
  await vi.waitFor(() => expect(getEditorDrafts(path)).toMatchObject([{ documentId: page.form.id, path }]))
})
