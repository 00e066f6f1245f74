import { expect, test } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import { enterLine, openEditor, useDesk } from '@/testing/desk'

useDesk()

const goods: GoodsLine = {
  ...{ goodsId: '1', goodsItemId: '1', no: '1', ratio: 24, deliveryPrice: 2 },
  ...{ deliveryMode: 2, supplierId: '9', supplierName: '云杉' },
}

test.each([
  'pagesStock/stockInOrder',
  'pagesStock/stockBookingSumOrder',
  'delivery/purchaseSupplier',
  'delivery/directTransfer',
  'pagesDistribut/distributionOrders',
  'pagesDistribut/backDistributionOrders',
  'storeAllocation/transfersDeliveryManage',
  'stockManagament/initializationOrders',
  'stockManagament/stockAdjust',
  'wholeaseManagement/salesOrder',
])(
  '%s: an amount that its price is only rounded from is the same on the line, in the total and when it is reopened',
  async folder => {
    const page = await openEditor(folder)
    await page.init()
    Object.assign(page.settingForm, { deliveryOrderUpdateAmount: true, purchaseCollectUpdateAmount: true })
    const shown = () => [page.lineFigures(page.tableData[0]!)[2], page.totalAmount, Number(page.tableData[0]?.amount)]
    const typed = ['123.45', 123.45, 123.45]

    await enterLine(page, goods, { count: '1000', amount: '123.45' })
    expect(shown()).toEqual(typed)
    // as another server writes it
    page.tableData = page.tableData.map(line => ({ ...line, count: '1000.0000', amount: 123.45 }))
    await enterLine(page, page.tableData[0]!, { count: ['1', '1000'] })
    expect(shown()).toEqual(typed)
    page.tableData = page.tableData.map(line => ({ ...line, count: 3, price: '5.0000', amount: undefined }))
    expect(shown().slice(0, 2)).toEqual(['15.00', 15])
    await enterLine(page, page.tableData[0]!, { count: ['1', '3'] })
    expect(shown().slice(0, 2)).toEqual(['15.00', 15])
  },
)
