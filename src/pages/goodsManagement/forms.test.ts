import { expect, test, vi } from 'vitest'
import { getUserInfo, isPriceHidden } from '@/common/session'
import type { FormRow } from '@/forms/form-row'
import { dialogs } from '@/platform/dialogs'
import { storage } from '@/platform/storage'
import type { RecordEdit } from '@/records/record-edit'
import { openScreen, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { CategoryEdit } from './category/category-edit'
import { ProductCollectionEdit } from './goodsGroup/group-edit'
import { GoodsEdit } from './lsGoods/goods-edit'
import { GradeEdit, PackageEdit } from './lsGoods/packs/pack-edit'
import { grades, packages } from './lsGoods/packs/packs'
import { ApplicationEdit } from './newGoodApplication/application-edit'
import { ApplicationGoods } from './newGoodApplication/application-goods'
import { SupplierEdit } from './newGoodApplication/supplier-edit'

const desk = useStandInServer()
useMemoryTexts()

const INTRODUCTION = `The fields of all forms for products, and in which situations users can fill them in:

  +  the user can fill in the field
  -  the field is read-only
  ?  the value is hidden, because the user may not see this kind of price
     without a sign, the field isn't shown

The brackets contain the field's name, its maximum length (≤), the number of decimals (.) and the unit.`

const HOW_TO_UPDATE = `The fields of forms have changed. If the new ones are right, update the table:
npx vitest run src/pages/goodsManagement/forms.test.ts -u`

type Page = RecordEdit<object>
/** A form in one situation, such as a new product that is weighed. `id` is that of a stored record. */
interface Situation {
  name: string
  id?: string
  /** The values that make the difference. */
  form?: object
  /** For a package or grade: values of its base product. */
  baseProduct?: object
  hiddenPrices?: string[]
}

const inState = (name: string, form: object = {}, id = ''): Situation => ({ name, form, id })
/** Stands for the id of a new product that a store has requested. */
const REQUESTED = 'requested'
const productSituations: Situation[] = [
  inState('new', { goodsType: 'NORMAL', sellWay: 'NORMAL', hasManageStock: true }),
  inState('new and weighed, with a shelf life', { goodsType: 'WEIGH', sellWay: 'NORMAL', qualityPeriod: 30 }),
  inState('new, with quantity tiers', { goodsType: 'SPLIT', sellWay: 'CONSIGNMENT', hasLadder1: true }),
  inState('new, from a joint-venture supplier', { sellWay: 'JOINT_VENTURE', hasLadder2: true }),
  inState('new combination', { goodsType: 'COMBINATION', sellWay: 'NORMAL', hasManageStock: true, qualityPeriod: 30 }),
  inState('stored', {}, '1001'),
  inState('stored, from a joint-venture supplier', { sellWay: 'JOINT_VENTURE', hasLadder1: true }, '1001'),
  {
    ...inState('new, for a user who may not see purchase and delivery prices'),
    hiddenPrices: ['PURCHASE_PRICE', 'DELIVERY_PRICE'],
  },
  inState('requested by a store, and split off', { goodsType: 'SPLIT' }, REQUESTED),
]
const packSituations: Situation[] = [
  inState('new'),
  inState('existing product', { id: '1005' }),
  { name: 'new, of a counted joint-venture product', baseProduct: { goodsType: 'NUMBER', sellWay: 'JOINT_VENTURE' } },
  { name: 'new, of a combination', baseProduct: { goodsType: 'COMBINATION', sellWay: 'NORMAL' } },
  { ...inState('new, for a user who may not see wholesale prices'), hiddenPrices: ['WHOLESALE_PRICE'] },
]
const folder = '/pages/goodsManagement'
const openPack = (id: string) => openScreen(`${folder}/lsGoods/bigGoods/bigGoods`, { smallId: '1004', id })
const application = { id: '6001', name: '桃酥', supplierId: '2001', supplierType: 'NORMAL', goodsType: 'NORMAL' }

function openProduct(id: string): unknown {
  if (id !== REQUESTED) return new GoodsEdit(openScreen(`${folder}/lsGoods/add`, { id }))

  const query = { obj: JSON.stringify(application) }
  return new ApplicationGoods(openScreen(`${folder}/newGoodApplication/goodsAdd`, query))
}

const forms: Record<string, { open: (id: string) => unknown; situations: Situation[] }> = {
  product: { open: openProduct, situations: productSituations },
  package: { open: id => new PackageEdit(openPack(id), packages), situations: packSituations },
  grade: { open: id => new GradeEdit(openPack(id), grades), situations: packSituations },
  'product application': {
    open: id => new ApplicationEdit(openScreen(`${folder}/newGoodApplication/add`, { id })),
    situations: [
      inState('with an existing supplier'),
      inState('with a new supplier who gets a share', { addSupplierType: '1', supplierType: 'CONSIGNMENT_POINT' }),
    ],
  },
  supplier: {
    open: () => new SupplierEdit(application, () => {}),
    situations: [
      inState('NORMAL', { type: 'NORMAL', balanceMode: 'WEEK' }),
      inState('CONSIGNMENT, paid on a fixed day', { type: 'CONSIGNMENT', balanceMode: 'DATE' }),
      inState('JOINT_VENTURE, paid after some days', { type: 'JOINT_VENTURE', balanceMode: 'OTHER' }),
      inState('CONSIGNMENT_POINT', { type: 'CONSIGNMENT_POINT' }),
      inState('LEASE', { type: 'LEASE' }),
    ],
  },
  category: {
    open: id => new CategoryEdit(openScreen(`${folder}/category/add`, { id })),
    situations: [inState('new'), inState('stored', {}, '11')],
  },
  'product collection': {
    open: id => new ProductCollectionEdit(openScreen(`${folder}/goodsGroup/add`, { id })),
    situations: [
      inState('new', { hasLadder1: true }),
      inState('new SINGLE_LADDER', { type: 'SINGLE_LADDER', hasLadder2: true }),
      inState('new COUNT_LADDER', { type: 'COUNT_LADDER' }),
      inState('new AMOUNT_LADDER', { type: 'AMOUNT_LADDER', hasLadder3: true }),
      inState('stored COUNT_LADDER', { type: 'COUNT_LADDER', hasLadder1: true }, '1023'),
    ],
  },
}

async function openInSituation(
  open: (id: string) => unknown,
  { id = '', form, baseProduct, hiddenPrices = [] }: Situation,
): Promise<Page> {
  storage.setJson('info', { ...getUserInfo(), excludePrices: hiddenPrices })
  const page = open(id) as Page
  await page.getData()
  expect(page.loading).toBe('done')
  Object.assign(page.form, form)
  if (baseProduct) Object.assign(page, { baseProduct })
  return page
}

function describeField(page: Page, { label, field, maxLength, decimals, getSuffix, options }: FormRow<Page>): string {
  // leave out the profit before the unit, such as "(20.00%)"
  const unit = getSuffix?.(page)
    .replace(/[([].*[)\]]/, '')
    .trim()
  const limits = [maxLength && `≤${maxLength}`, decimals !== undefined && `.${decimals}`, unit]
  const choices = options?.map(({ text, value }) => `${text} = ${JSON.stringify(value)}`).join(', ')
  return `${label} (${[field, ...limits, choices].filter(Boolean).join(' ')})`
}
function describeAccess(page: Page, { isShown, isEnabled, priceKind }: FormRow<Page>): string {
  if (!(isShown?.(page) ?? true)) return ' '
  if (priceKind && isPriceHidden(priceKind)) return '?'
  return (isEnabled?.(page) ?? true) ? '+' : '-'
}

test('the situation decides which fields of a form users see and can fill in', async () => {
  await desk.sendCommand('settings', { voucherType: 'goods', settings: { goodsLadderLevel: '2' } })
  const sections = [INTRODUCTION]

  for (const [name, { open, situations }] of Object.entries(forms)) {
    const accessByField = new Map<string, string[]>()
    for (const [column, situation] of situations.entries()) {
      const page = await openInSituation(open, situation)
      for (const row of page.rows as readonly FormRow<Page>[]) {
        const key = describeField(page, row)
        const columns = accessByField.get(key) ?? situations.map(() => ' ')
        columns[column] = describeAccess(page, row)
        accessByField.set(key, columns)
      }
    }
    const columnTitles = situations.map(({ name }, column) => `${'| '.repeat(column)}${name}`)
    const rows = [...accessByField].map(([field, columns]) => `${columns.join(' ')}  ${field}`)
    sections.push([`## ${name}`, ...columnTitles, ...rows].join('\n'))
  }
  await expect(`${sections.join('\n\n')}\n`, HOW_TO_UPDATE).toMatchFileSnapshot('forms.txt')
})

test('closing a picker without a choice changes nothing', async () => {
  for (const [name, { open }] of Object.entries(forms)) {
    const page = open('') as Page
    await page.getData()
    const before = page.valuesAsTexts
    // the row "codeList" adds a field for a barcode, without a picker
    const rows = (page.rows as readonly FormRow<Page>[]).filter(row => row.openPicker && row.field !== 'codeList')
    for (const row of rows) {
      const picking = page.selectDkRow(row)
      await vi.waitFor(() => expect(dialogs, `${name}: ${row.label}`).toHaveLength(1))
      dialogs[0]!.close()
      await picking
    }
    expect([name, page.valuesAsTexts, page.hasUnsavedChanges]).toEqual([name, before, false])
  }
})
