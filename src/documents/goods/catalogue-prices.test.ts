import { expect, test } from 'vitest'
import type { GoodsLine } from '@/common/voucher'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { editorFolders, enterLine, openEditor, useStandInServer } from '@/testing/desk'

useStandInServer()

/** All prices that the catalogue can have for a product, each with a different value. */
const prices: GoodsLine = {
  ...{ price: 2, purchasePrice: 3, newPurchasePrice: 4, stockCost: 5, cost: 6, deliveryPrice: 7, salePrice: 8 },
  ...{ outPrice: 9, inPrice: 10 },
}
const given = ['price', 'outPrice', 'inPrice', 'deliveryPrice', 'amount', 'outAmount', 'inAmount'] as const

test('in all features, a price of 0 in the catalogue is treated like a missing price', async () => {
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    if (!(page instanceof GoodsEntry)) continue
    await page.init()
    Object.assign(page.settingForm, { supPriceSetting: 'STOCK_COST' })
    const entered = async (told: GoodsLine) => {
      const goods = { ...prices, goodsItemId: '1', name: '饼干', ratio: 1, activityPrice: -1, ...told }
      const { line } = await enterLine(page, goods, { count: '2' })
      return given.map(figure => Number(line[figure] ?? 0))
    }
    for (const field of Object.keys(prices)) {
      const none = await entered({ [field]: null })
      for (const zero of [0, '0.0000'])
        expect(await entered({ [field]: zero }), `${folder}: ${field} ${zero}`).toEqual(none)
    }
  }
}, 60_000)
