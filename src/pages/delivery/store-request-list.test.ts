import { expect, test, vi } from 'vitest'
import { getToday } from '@/common/date-helper'
import { type DocumentRow, getEnumKey, SAVE } from '@/common/voucher'
import { createDocumentList } from '@/documents/list/document-list'
import { SearchForm } from '@/lists/search-form'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { SelectMerchant } from '@/select-model'
import { answerDialog, openEditor, openScreen, useStandInServer } from '@/testing/desk'
import returns from './backRequireGoodsHandle/index'
import orders from './purchaseSupplier/index'
import requests from './requireGoodsHandle/index'

const desk = useStandInServer()

test.each([
  ['requireGoodsHandle', requests, ['查看']],
  ['backRequireGoodsHandle', returns, ['查看', '处理']],
])('%s: only requests that nobody has processed yet have the button 处理', async (folder, kind, whenPicked) => {
  const list = createDocumentList(kind, openScreen(`/pages/delivery/${folder}/index`))
  const offered = (more: object) => {
    const state = { key: 'AUDIT', text: '已审核' }
    const row: DocumentRow = { id: '1', no: 'YH1', state, deliveryState: { key: 'NO' }, ...more }
    return list.getRowButtons(row).map(({ text }) => text)
  }
  expect(offered({ summaryVoucherId: '0', hasPickVoucher: '0' })).toEqual(['查看', '处理'])
  expect(offered({ deliveryState: { key: 'EXPIRE' } })).toEqual(['查看', '处理'])
  for (const taken of [
    { deliveryState: { key: 'DELIVERY' } },
    { summaryVoucherId: '7' },
    { deliveryVouchers: 'PS1' },
  ]) {
    expect(offered(taken)).toEqual(['查看'])
  }
  expect(offered({ hasPickVoucher: true })).toEqual(whenPicked)
  const centre = kind.fields.find(({ idKey }) => idKey === 'centreId')
  const [, asked] = await Promise.all([centre?.openPicker?.({}), answerDialog(SelectMerchant)])
  expect(asked).toMatchObject({ orgType: '2', errorState: 'DISABLED' })
  storage.setJson('permissions', [`${folder}:details`, `${folder}:handle`])
  expect(offered({}).length).toBe(folder === 'requireGoodsHandle' ? 2 : 0)
})

test.each([requests, returns, orders])(
  '$title: the chosen store stays when the user chooses another centre',
  ({ fields }) => {
    const form = new SearchForm(fields, { initialValues: { centreId: '101', orgId: '111', warehouseId: '1111' } })
    form.setFieldValue(fields.find(({ idKey }) => idKey === 'centreId')!, '', '102')
    expect(form.values).toMatchObject({ centreId: '102', orgId: '111', warehouseId: '1111' })
  },
)

test('only one distribution order can be created from a request', async () => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
  const checkTime = `${getToday()} 00:00:01`
  const parties = { centreId: '101', merchantId: '111', warehouseId: '1111' }
  const voucher = { ...parties, state: 'AUDIT', hasNoDelivery: true, checkTime }
  const details = [{ goodsItemId: '1053', count: 3 }]
  const { id } = await desk.sendCommand('document', { voucherType: 'SL_REQUIRE_APPLY', voucher, details })
  const list = createDocumentList(requests, openScreen('/pages/delivery/requireGoodsHandle/index'))
  await vi.waitFor(() => expect(list.list.rows.length).toBeGreaterThan(0))
  expect((await desk.getRequests('voucher/vouchers')).at(-1)?.query).toMatchObject({
    ...{ timeType: 'check', type: 'DELIVERY', state: 'AUDIT' },
  })
  expect(list.list.rows.every(({ state }) => getEnumKey(state) === 'AUDIT')).toBe(true)
  const find = () => list.list.rows.find(row => String(row.id) === String(id))!
  const [view, handle] = list.getRowButtons(find())
  await view?.run(list, find())
  expect(screens.at(-1)).toMatchObject({ path: '/pages/pagesDistribut/LSrequireGood/add', query: { show: '1' } })
  await handle?.run(list, find())
  const { path, query } = screens.at(-1)!
  expect(path).toBe('/pages/pagesDistribut/distributionOrders/add')
  const page = await openEditor('pagesDistribut/distributionOrders', query)
  await page.init()
  expect(page.form).toMatchObject(parties)
  expect(page.tableData).toMatchObject([{ count: 3 }])
  await page.apply({ header: { centreWarehouseId: '1011', purchaseId: '3001' } })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('保存成功')
  await list.list.reload()
  expect(list.getRowButtons(find()).map(({ text }) => text)).toEqual(['查看'])
})
