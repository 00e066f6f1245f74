import { expect, test } from 'vitest'
import type { LineWarehouse } from '@/common/voucher'
import OtherIn from '@/pages/stockManagament/otherIn/add'
import family from '@/pages/stockManagament/otherIn/index'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { SelectMerchant, SelectPurchase, SelectWarehouse } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { createEmployeeRow } from './header-rows'
import { createOrganisationRow, createStoreRoleInDocument, createWarehouseRow } from './organisation-rows'

useStandInServer()

const LOCATIONS_GO = '切换仓库会清除已选择的库位，是否确认切换？'

/** A document that moves products from a distribution centre's warehouse to a store's. */
class Sent extends OtherIn {
  override readonly headerRows = [
    createWarehouseRow('配送仓库', {
      ownerIdField: 'centreId',
      fields: [
        'centreWarehouseId',
        'centreWarehouseName',
        'centreLocationManage',
        'centreHasBatch',
        'warehouseBatchOutWay',
      ],
      whenToDeleteLines: 'never',
    }),
    createWarehouseRow('直配仓库', {
      fields: ['warehouseId', 'warehouseName', 'locationManage', 'hasBatch'],
      whenToDeleteLines: 'never',
    }),
    createEmployeeRow({ type: 'DELIVERY', hasCentre: true }),
  ]
  override getWarehouse(): LineWarehouse {
    const { centreWarehouseId: warehouseId, centreLocationManage: locationManage } = this.form
    return { fieldPrefix: 'centre', warehouseId, locationManage }
  }
  protected override getLocationWarehouses() {
    const { warehouseId, locationManage } = this.form
    return [
      ...super.getLocationWarehouses(),
      { label: '门店库位', fieldPrefix: '' as const, warehouseId, locationManage },
    ]
  }
}

test('replacing one of two warehouses keeps the locations in the other one; the sending warehouse decides how batches are chosen', async () => {
  const page = new Sent(openScreen('/pages/stockManagament/otherIn/add'), family)
  await page.init()
  const [sending, receiving] = page.headerRows
  const choose = async (row: typeof sending, id: string, batchOutWay: string) => {
    const chosen = { id, name: `仓${id}`, locationManage: 2, hasBatch: true, batchOutWay: { key: batchOutWay } }
    const [, asked] = await Promise.all([page.selectDkRow(row!), answerDialog(SelectWarehouse, chosen)])
    return asked.merchantId
  }
  await page.apply({ header: { centreId: '9', merchantId: '111' } })
  expect(await choose(sending, '11', 'BO')).toBe('9')
  expect(await choose(receiving, '21', 'CK')).toBe('111')
  expect(page.form).toMatchObject({ centreWarehouseId: '11', warehouseId: '21', warehouseBatchOutWay: 'BO' })

  const line = { goodsId: '1', centreLocationId: 'c', centreBatchNo: 'b', locationId: 's' }
  // The server may send ids as numbers.
  await page.apply({ header: { warehouseId: 21 as never }, lines: [line] })
  await choose(receiving, '21', 'CK')
  expect(page.tableData).toEqual([line])
  // The user is asked, because they would have to choose the locations again line by line.
  const question = { text: LOCATIONS_GO, isDestructive: true }
  await Promise.all([
    choose(receiving, '22', 'CK'),
    expect(answerDialog(QuestionDialog)).resolves.toMatchObject(question),
  ])
  expect(page.tableData).toEqual([line])
  await Promise.all([choose(receiving, '22', 'CK'), answerQuestion(true)])
  expect(page.tableData).toMatchObject([{ ...line, locationId: '' }])
  // Without locations to lose, no question is asked.
  await choose(receiving, '23', 'CK')
  await Promise.all([choose(sending, '12', 'CK'), expect(answerQuestion(true)).resolves.toBe(LOCATIONS_GO)])
  expect(page.tableData).toMatchObject([{ centreLocationId: '', centreBatchNo: '' }])
})

test('warehouse and lines stay if the user picks an organisation that is rejected, or the same one again', async () => {
  const page = new Sent(openScreen('/pages/stockManagament/otherIn/add'), family)
  await page.init()
  await page.apply({ header: { merchantId: 111 as never, warehouseId: '1111' }, lines: [{ goodsId: '1' }] })
  const refuses = async ({ id }: { id: string }) => (id === '112' ? '该门店未设置配送方案' : undefined)
  const store = createOrganisationRow('直配门店', {
    role: createStoreRoleInDocument('直配门店'),
    findChoiceError: refuses,
  })
  await Promise.all([page.selectDkRow(store), answerDialog(SelectMerchant, { id: '112', name: '南站店' })])
  expect([overlay.toast, page.form.merchantId, page.form.warehouseId, page.tableData.length]).toEqual([
    '该门店未设置配送方案',
    111,
    '1111',
    1,
  ])
  await Promise.all([page.selectDkRow(store), answerDialog(SelectMerchant, { id: '111', name: '人民路店' })])
  expect([page.form.merchantName, page.form.warehouseId, page.tableData.length]).toEqual(['人民路店', '1111', 1])
})

test('a choice that takes long to load is ignored if the user has opened another picker in the meantime', async () => {
  const page = new OtherIn(openScreen('/pages/stockManagament/otherIn/add'), family)
  await page.init()
  let finishLoading = (_: object) => {}
  const slow = { label: '单据', field: 'orderNo', openPicker: () => new Promise(resolve => (finishLoading = resolve)) }
  const late = page.selectDkRow(slow as never)
  await Promise.all([page.selectDkRow(createEmployeeRow()), answerDialog(SelectPurchase, { id: '3', name: '王强' })])
  finishLoading({ header: { orderNo: 'DH1', purchaseName: '' } })
  await late
  expect([page.form.orderNo, page.form.purchaseName]).toEqual([undefined, '王强'])
})
