import { expect, test } from 'vitest'
import type { DocumentRow } from '@/common/voucher'
import { useStandInServer } from '@/testing/desk'
import { renderLines } from '@/testing/rendered-lines'
import { detailTabs, goodsFlags } from './goodsDetail/detail-tabs'
import lsGoods from './lsGoods'
import GoodsCard from './lsGoods/GoodsCard.vue'

const desk = useStandInServer()

const INTRODUCTION = `The texts that the details of a product show. The brackets contain the fields with the values.

In these examples, each field contains 1234.5678. Texts from the server, such as names, would be there in the same place.`

const HOW_TO_UPDATE = `The details of a product have changed. If the new ones are right, update them:
npx vitest run src/pages/goodsManagement/product-details.test.ts -u`

/** Returns the text that a row with the same value in each field results in, followed by the names of the fields. */
function describeText(label: string, getText: ((row: DocumentRow) => unknown) | undefined): string {
  const fields = new Set<string>()
  const row = new Proxy({} as DocumentRow, {
    get(_, field) {
      fields.add(String(field))
      return 1234.5678
    },
  })
  // the time depends on the time zone
  const text = String(getText?.(row) ?? '').replace(/[\d-]+ [\d:]+$|（[\d-]+ [\d:]+）/, '{time}')
  return fields.size > 0 ? `${label}: ${text} (${[...fields].join(' ')})` : ''
}

test('each text in the details of a product shows its own field', async () => {
  const sections = [INTRODUCTION]
  for (const { text: tab, getTitle, mainInfo, sections: tabSections } of detailTabs) {
    const facts = tabSections.flatMap(({ title = '', infos }) => [
      title && `  ${title}`,
      ...infos.map(({ label, text, isTrue }) => describeText(label, text ?? isTrue)),
    ])
    const texts = [describeText('title', getTitle), describeText(mainInfo?.label ?? '', mainInfo?.text), ...facts]
    sections.push([`## details: ${tab}`, ...texts].filter(Boolean).join('\n'))
  }
  const deliveryMode = detailTabs[0]!.sections[0]!.infos.find(({ label }) => label === '配送模式')
  expect(deliveryMode?.text?.({ deliveryMode: '3' })).toBe('配送+自采')

  const flags = goodsFlags.flat().map(({ label, isTrue }) => describeText(label, isTrue))
  sections.push(['## details: the product itself', ...flags].filter(Boolean).join('\n'))
  await expect(`${sections.join('\n\n')}\n`, HOW_TO_UPDATE).toMatchFileSnapshot('product-details.txt')
})

test('the card of a product shows its barcodes, unit, type, category and prices', async () => {
  const row = {
    ...{ id: '7', name: '苏打饼干', no: '100001', code: '6901100000010,6901100000027', unit: '盒', goodsSpec: '120g' },
    ...{ goodsType: 'NORMAL', goodsTypeText: '普通商品', categoryName: '饼干', price: 5.7, vipPrice: '5.4321' },
  }
  expect(await renderLines(GoodsCard, { page: {}, row })).toMatchInlineSnapshot(`
    [
      "[苏打饼干（100001） 6901100000010, 6901100000027 单位：盒 规格：120g 商品类型：普通商品 饼干 5.70 / 5.4321]",
    ]
  `)
})

test('deleting a product sends its row', async () => {
  const deleted = { id: '404', name: '桃酥' } as unknown as DocumentRow
  await lsGoods.deleteRow(deleted)
  expect((await desk.getRequests('logicDelGoods'))[0]?.body).toEqual({ goods: [deleted] })
})
