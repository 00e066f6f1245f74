import { expect, test } from 'vitest'
import type { GoodsLine, GoodsPlace, VoucherHeader } from '@/common/voucher'
import { SelectBatch } from '@/select-model'
import { answer } from '@/testing/desk'
import { Batches } from './batches'

const cold: GoodsPlace = { warehouseId: '1113', hasBatch: true, warehouseBatchOutWay: 'BO' }
const holder = (setting?: string, form: VoucherHeader = {}, place: GoodsPlace = cold) => ({
  form,
  settingForm: { settingBatchOut: setting },
  placeOf: () => place,
})

test.each([
  { setting: 'BO', document: '', warehouse: '', needed: true, sent: { batchOut: 'BO', batchOutWay: 'BO' } },
  { setting: 'CK', document: '', warehouse: 'BO', needed: true, sent: { batchOut: 'CK', batchOutWay: 'BO' } },
  { setting: 'CK', document: 'BO', warehouse: 'XJXC', needed: false, sent: { batchOut: 'CK', batchOutWay: 'XJXC' } },
  {
    setting: 'XZ',
    document: 'BO',
    warehouse: '',
    needed: true,
    sent: { batchOut: 'BO', batchOutText: '按指定批次自由选择', batchOutWay: 'BO' },
  },
  { setting: 'XZ', document: 'CK', warehouse: 'BO', needed: true, sent: { batchOut: 'CK', batchOutWay: 'BO' } },
  {
    setting: 'XZ',
    document: '',
    warehouse: '',
    needed: false,
    sent: { batchOut: 'CK', batchOutText: '按仓库配置', batchOutWay: '' },
  },
  { setting: undefined, document: 'BO', warehouse: 'BO', needed: false, sent: {} },
])(
  'setting $setting, document $document, warehouse $warehouse: $needed',
  ({ setting, document: batchOut, warehouse: warehouseBatchOutWay, needed, sent }) => {
    const batches = new Batches(holder(setting, { batchOut }, { ...cold, warehouseBatchOutWay }))
    expect([batches.has(), batches.sent()]).toMatchObject([needed, sent])
  },
)

test('the batches are those of the side that the goods leave, and stand under its names', async () => {
  const centre: GoodsPlace = { ...cold, side: 'centre', merchantId: '101' }
  const batches = new Batches(holder('XZ', { merchantId: '111', centreBatchOut: 'BO' }, centre), {
    choice: 'centreBatchOut',
    limit: { popup: '多了', save: '多了' },
  })
  const line: GoodsLine = { name: '饼干', goodsItemId: '1041', count: '5', price: 1 }
  expect(batches.refuse(line)).toBe('请选择批次号')
  const picked = batches
    .choices(line, () => {})
    .at(-1)
    ?.pick?.()
  const asked = await answer(SelectBatch, { id: '7', batchNo: 'PC7', count: 4, price: 2.4 })
  await picked
  expect(asked).toMatchObject({ merchantId: '101', warehouseId: '1113' })
  expect(line).toMatchObject({ centreBatchNo: 'PC7', price: 2.4 })
  expect([line.batchNo, batches.refuse(line), batches.refuseSave(line)]).toEqual([undefined, '多了', '商品[饼干],多了'])
})

test('goods that come in again name their batch; its stock is no limit', () => {
  const batches = new Batches(holder('BO'))
  const line = { batchNo: 'PC7', batchStockCount: 1, count: 5 }
  expect([batches.refuse({}), batches.refuse(line), batches.refuseSave(line)]).toEqual([
    '请选择批次号',
    undefined,
    undefined,
  ])
})
