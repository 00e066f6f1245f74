import { expect, test, vi } from 'vitest'
import { DateHelper } from '@/common/date-helper'
import { APPROVE, NEW_LINE, SAVE } from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { DraftKeeper } from '@/documents/editor/draft-keeper'
import { getEditorDrafts } from '@/forms/drafts'
import { screens } from '@/platform/navigation'
import {
  answerDialog,
  answerQuestion,
  editorFolders,
  findEditorFolders,
  openEditor,
  useStandInServer,
} from '@/testing/desk'
import { endSession, useMemoryTexts } from '@/testing/kept-texts'

const desk = useStandInServer()
useMemoryTexts()

const goods = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干' }

test.each(editorFolders)(
  "%s: a new document has today's date, unless the user has chosen another one",
  async folder => {
    const on = (day: string) => vi.setSystemTime(`2099-01-0${day} 12:00`)
    const open = async (query?: Record<string, string>) => {
      const page = await openEditor(folder, query)
      if (page instanceof DocumentEditMixin) new DraftKeeper(page, screens.at(-1)!)
      await page.init()
      return page
    }
    const dayOf = (page: DocumentEditMixin) => new DateHelper(page.form.orderTime).format('D')
    const path = `/pages/${folder}/add`
    const kept = () => vi.waitFor(() => getEditorDrafts(path)[0] ?? Promise.reject(new Error('nothing is kept')))
    const again = async () => {
      const { id: draft } = await kept()
      await endSession()
      const page = await open({ draft })
      await vi.waitFor(() => expect(page.hasUnsavedChanges).toBe(true))
      return page
    }

    on('1')
    let page = await open()
    // some documents have no date, and some can't be created without another document
    if (!(page instanceof DocumentEditMixin) || page.loading !== 'done' || !page.form.orderTime) return
    // the editor has been open since the day before
    on('2')
    await page.apply({ header: { remark: '盒' } })
    expect(dayOf(page)).toBe('2')
    // once a document has been edited, its date stays the same after midnight
    on('3')
    page.editGood(NEW_LINE, goods)
    expect(dayOf(page)).toBe('2')
    // a restored draft gets the new date, even if an earlier save may have succeeded: the next save creates another document
    page.isCreationUnconfirmed = true
    page = await again()
    expect(dayOf(page)).toBe('3')

    await page.apply({ header: { orderTime: '2099-01-01' } })
    await kept()
    on('4')
    page = await again()
    expect(dayOf(page)).toBe('1')

    page.setHeader({ id: '7', no: 'N7', state: 'NOAUDIT', orderTime: '2099-01-01', operatorTime: '2099-01-01 09:00' })
    page.selectId = '7'
    await Promise.all([page.apply({ header: { id: '' } }), answerQuestion(true)])
    expect([page.selectId, dayOf(page), page.form.operatorTime]).toEqual(['', '4', undefined])
  },
)

test('a document that has expired since its last save is only approved after a question', async () => {
  const ending = await findEditorFolders(page => page.expiryField)
  expect(ending).toHaveLength(6)
  const parties = { merchantId: '111', warehouseId: '1111', centreId: '101', purchaseId: '3001', supplierId: '2001' }
  const line = { ...goods, supplierIds: '2001', count: 1, price: 2, amount: 2, discountRate: '85', discountCount: '1' }
  const turn = { isMultiAudit: true, isNextAudit: true }
  for (const folder of ending) {
    vi.setSystemTime('2099-01-01 23:59')
    const page = await openEditor(folder)
    await page.init()
    await page.apply({ header: { ...parties, customerId: '1', [page.expiryField!]: '2099-01-01' }, lines: [line] })
    await page.saveOrder(SAVE)
    const asked = async () => (await Promise.all([answerQuestion(false), page.saveOrder(APPROVE)]))[0]
    const inTime = await asked()
    vi.setSystemTime('2099-01-02 00:00')
    const late = '单据已于2099-01-01到期，是否继续审核?'
    expect([folder, page.state, inTime, await asked()]).toEqual([
      ...[folder, '2', '单据审核后不可编辑，确定审核此单据吗?', late],
    ])
    // the app asks the same question when the user approves a document that was opened only to view it
    await desk.sendCommand('on', { path: `${page.selectId}/update`, merge: true, reply: { content: turn } })
    const viewed = await openEditor(folder, { id: page.selectId, show: '1' })
    await viewed.init()
    void viewed.getFooterButtons().at(-1)!.run()
    await answerDialog(AuditLogs, { state: 1 })
    expect([folder, await answerQuestion(false)]).toEqual([folder, late])
  }
  expect(await desk.getRequests('/audit')).toEqual([])
})
