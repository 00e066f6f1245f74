import { expect, test, vi } from 'vitest'
import { HttpClient } from '@/common/http'
import { loadWarehouse } from './warehouses'

test('the settings of a warehouse come from the server or, if its list lacks the warehouse, from the document', async () => {
  const get = vi.spyOn(HttpClient, 'get')
  const row = { id: 7, name: '冷库', locationManage: 2, hasBatch: true, batchOutWay: { key: 'BO' }, other: 1 }
  get.mockResolvedValue({ status: 2000, content: { content: [{ ...row, id: 6 }, row] } } as never)
  const document = { merchantId: '111', warehouseId: '7', warehouseName: '冷库', hasBatch: false, batchOutWay: 'XJXC' }
  expect(await loadWarehouse(document)).toEqual({
    ...{ warehouseId: 7, warehouseName: '冷库', locationManage: 2, hasBatch: true, warehouseBatchOutWay: 'BO' },
  })
  const query = { orgId: '111', keyword: '冷库', 'page.pn': 1, 'page.size': 50 }
  expect(get.mock.lastCall?.slice(0, 2)).toEqual(['base/warehouses', query])

  const other = { ...document, warehouseId: '8', locationManage: 1 }
  const settings = { warehouseId: '8', warehouseName: '冷库', locationManage: 1, hasBatch: false }
  expect(await loadWarehouse(other)).toEqual({ ...settings, warehouseBatchOutWay: 'XJXC' })
  expect(await loadWarehouse({ ...other, warehouseBatchOutWay: 'BO' })).toEqual({
    ...{ ...settings, warehouseBatchOutWay: 'BO' },
  })
  get.mockResolvedValue({ status: 5000 })
  expect(await loadWarehouse(document)).toBeUndefined()
})
