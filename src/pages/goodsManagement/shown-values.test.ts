import { expect, test } from 'vitest'
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin, getListKind } from '@/documents/list/document-list'
import { storage } from '@/platform/storage'
import { openScreen, useStandInServer } from '@/testing/desk'
import { CategoryList } from './category/category-list'
import deductionRateChange from './deductionRateChange'
import { detailTabs, goodsFlags } from './goodsDetail/detail-tabs'
import goodsGroup from './goodsGroup'
import lsGoods from './lsGoods'
import GoodsCard from './lsGoods/GoodsCard.vue'
import { PackList } from './lsGoods/packs/pack-list'
import { grades, packages } from './lsGoods/packs/packs'
import newGoodApplication from './newGoodApplication'
import changePrice from './priceAdjustment/changePrice'
import retailPriceAdjust from './priceAdjustment/retailPriceAdjust'

const desk = useStandInServer()

const INTRODUCTION = `The texts that lists and the details of a product show. The brackets contain the fields with the values.

In these examples, each field contains 1234.5678. Texts from the server, such as names, would be there in the same place.`

const HOW_TO_UPDATE = `The texts in lists or in the details of a product have changed. If the new ones are right, update them:
npx vitest run src/pages/goodsManagement/shown-values.test.ts -u`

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

test('each text in a list and in the details of a product shows its own field', async () => {
  const sections = [INTRODUCTION]
  const screen = openScreen('/pages/goodsManagement/lsGoods/index', { id: '1001' })
  const lists = {
    ...{ changePrice, retailPriceAdjust, deductionRateChange, goodsGroup, newGoodApplication },
    ...{
      category: new CategoryList(screen),
      packages: new PackList(screen, packages),
      grades: new PackList(screen, grades),
    },
  }
  for (const [name, list] of Object.entries(lists)) {
    const { getCardTitle, rows } = list instanceof DocumentListMixin ? list.kind : getListKind(list)
    const texts = rows.map(({ label, text }) => describeText(label, row => text?.(row, null)))
    sections.push([`## the list ${name}`, describeText('title', getCardTitle), ...texts].filter(Boolean).join('\n'))
  }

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
  await expect(`${sections.join('\n\n')}\n`, HOW_TO_UPDATE).toMatchFileSnapshot('shown-values.txt')
})

test('the card of a product shows its barcodes, unit, type, category and prices', async () => {
  const row = {
    ...{ id: '7', name: '苏打饼干', no: '100001', code: '6901100000010,6901100000027', unit: '盒', goodsSpec: '120g' },
    ...{ goodsType: 'NORMAL', goodsTypeText: '普通商品', categoryName: '饼干', price: 5.7, vipPrice: '5.4321' },
  }
  const html = await renderToString(createSSRApp(GoodsCard, { page: {}, row }))
  expect(
    html
      .replace(/<[^>]*>/g, ' ')
      .replace(/\s+/g, ' ')
      .trim(),
  ).toMatchInlineSnapshot(
    `"苏打饼干（100001） 6901100000010, 6901100000027 单位：盒 规格：120g 商品类型：普通商品 饼干 5.70 / 5.4321"`,
  )
})

test('the type and the state of a row decide which buttons it has', () => {
  const screen = openScreen('/pages/goodsManagement/lsGoods/index')
  const getButtons = (definition: Parameters<typeof getListKind>[0], row: object) => {
    const kind = getListKind(definition)
    const permissions = kind.buttons?.map(({ permission }) => permission)
    storage.setJson('permissions', permissions)
    const page = new DocumentListMixin(screen, { ...kind, permissionPrefix: '' })
    return page.getRowButtons(row as DocumentRow).map(({ text }) => text)
  }
  const types = ['NORMAL', 'WEIGH', 'NUMBER', 'COMBINATION', 'SPLIT', 'MIXED', 'CODE']
  expect(types.map(key => `${key}: ${getButtons(lsGoods, { goodsType: key }).join(' ')}`)).toMatchInlineSnapshot(`
    [
      "NORMAL: 详情 编辑 删除 包装管理",
      "WEIGH: 详情 编辑 删除 包装管理 价格分级",
      "NUMBER: 详情 编辑 删除 包装管理 价格分级",
      "COMBINATION: 详情 编辑 删除",
      "SPLIT: 详情 编辑 删除",
      "MIXED: 详情 编辑 删除",
      "CODE: 详情 编辑 删除",
    ]
  `)
  const checkStates = ['NO', 'SUCCESS', 'FAIL']
  expect(
    checkStates.map(key => `${key}: ${getButtons(newGoodApplication, { checkState: { key } }).join(' ')}`),
  ).toMatchInlineSnapshot(`
    [
      "NO: 编辑 处理 驳回 删除",
      "SUCCESS: 查看",
      "FAIL: 编辑 删除",
    ]
  `)
  const states = ['NOAUDIT', 'REVIEW', 'AUDIT']
  expect(states.map(key => `${key}: ${getButtons(changePrice, { state: { key } }).join(' ')}`)).toMatchInlineSnapshot(`
    [
      "NOAUDIT: 查看 编辑 删除",
      "REVIEW: 查看",
      "AUDIT: 查看 同步",
    ]
  `)
})

test('a search for products or applications sends all values of the search panel, and deleting a product sends its row', async () => {
  const deleted = { id: '404', name: '桃酥' } as unknown as DocumentRow
  await lsGoods.deleteRow(deleted)
  expect((await desk.getRequests('logicDelGoods'))[0]?.body).toEqual({ goods: [deleted] })

  const values = { supplierId: '1', categoryId: '2', goodsType: '3', state: '4', keyword: '5', timeType: '6' }
  await lsGoods.fetchPage(7, 20, values)
  await newGoodApplication.fetchPage(7, 20, {
    startTime: '2027-01-01',
    endTime: '2027-01-02',
    orgId: '1',
    keyword: '5',
  })
  const requests = [
    ...(await desk.getRequests('goods/goods')).slice(1),
    ...(await desk.getRequests('goods/applyGoods')),
  ]
  expect(requests.map(({ query }) => query)).toEqual([
    { 'page.pn': '7', 'page.size': '20', ...values },
    {
      ...{ 'page.pn': '7', 'page.size': '20', 'search.create_at_gte': '2027-01-01' },
      ...{ 'search.create_at_lte': '2027-01-02', orgId: '1', keyword: '5' },
    },
  ])
})

test('texts in lists name the state, the type and the organisations of a row', () => {
  const getTexts = (definition: Parameters<typeof getListKind>[0], row: object) => {
    const { getCardTitle, rows } = getListKind(definition)
    const shownRows = rows.filter(({ isShown }) => isShown?.(row as DocumentRow) ?? true)
    const texts = shownRows.map(({ text, getStatusLabels }) =>
      getStatusLabels
        ? getStatusLabels(row as DocumentRow).map(label => label?.text)
        : text?.(row as DocumentRow, null),
    )
    return [getCardTitle?.(row as DocumentRow), ...texts.flat()].filter(Boolean).join(' ')
  }
  const some = { orgRange: '1', merchantNames: '人民路店' }
  expect([
    getTexts(changePrice, { ...some, effectiveMode: { key: 'DELAYED' }, effectStatus: 0 }),
    getTexts(changePrice, { orgRange: 2, effectiveMode: 'IMMEDIATELY', effectStatus: '1' }),
    getTexts(deductionRateChange, {
      orgRange: { key: '1' },
      merchantName: '人民路店',
      supplierType: { text: '联营商' },
    }),
    getTexts(goodsGroup, { name: '饼干', no: 'JH1', type: { key: 'COUNT_LADDER' }, state: { key: 'DISABLED' } }),
    getTexts(newGoodApplication, { name: '桃酥', checkState: { key: 'NO' }, rejectReason: '太甜', checkName: '王' }),
    getTexts(newGoodApplication, { name: '桃酥', checkState: { key: 'FAIL' }, rejectReason: '太甜', checkName: '王' }),
  ]).toMatchInlineSnapshot(`
    [
      "人民路店 延时生效（未生效）",
      "全部机构 立即生效（已生效）",
      "联营商 人民路店",
      "饼干（JH1） 禁用 件数阶梯价格 -",
      "桃酥 暂无条码 -　规格：- 　0.00/0.00  / ",
      "桃酥 暂无条码 -　规格：- 　0.00/0.00 太甜  /  王 / ",
    ]
  `)
})
