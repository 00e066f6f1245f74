import { expect, test } from 'vitest'
import type { Component } from 'vue'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { FormRow } from '@/forms/form-row'
import type { Dialog } from '@/platform/dialogs'
import type { RecordEdit } from '@/records/record-edit'
import {
  type Option,
  SelectClientele,
  SelectCustomer,
  SelectDocuments,
  SelectGoods,
  SelectMerchant,
  SelectSupplier,
} from '@/select-model'
import { answerDialogsDuring, findDocumentsToChoose } from '@/testing/choices'
import { editorFolders, openEditor, openScreen, useStandInServer } from '@/testing/desk'
import { CategoryEdit } from './goodsManagement/category/category-edit'
import { ProductCollectionEdit } from './goodsManagement/goodsGroup/group-edit'
import { GoodsEdit } from './goodsManagement/lsGoods/goods-edit'
import { ApplicationEdit } from './goodsManagement/newGoodApplication/application-edit'
import { SupplierEdit } from './goodsManagement/newGoodApplication/supplier-edit'
import { CustomerEdit } from './wholeaseManagement/clientele/customer-edit'

useStandInServer()

/** A supplier with a fixed payment day and price bases of its own. */
const supplier = {
  id: '2001',
  name: '云岭食品',
  balanceMode: 'DATE',
  settlePeriod: 5,
  purchasePrice: 'STOCK_COST',
  storeInPrice: 'STOCK_COST',
  storeOutPrice: 'STOCK_COST',
}

/** What the test chooses in each picker, every time. Warehouses and price bases are left out: the app may ask a question each time. */
const pickerChoices = new Map<Component, (given: Dialog['props']) => unknown>([
  [SelectSupplier, () => supplier],
  [
    SelectMerchant,
    ({ orgType }) => (orgType === '2' ? { id: '102', name: '配送中心' } : { id: '111', name: '人民路店' }),
  ],
  [SelectClientele, () => ({ id: '5001', name: '云杉食堂' })],
  [SelectGoods, () => ({ goodsId: '1159', name: '礼盒' })],
  [
    SelectCustomer,
    ({ title, valueList }) => (String(title).endsWith('单价') ? undefined : (valueList as Option[]).slice(0, 2).at(-1)),
  ],
  [SelectDocuments, async props => (await findDocumentsToChoose(props)).slice(0, 1)],
])

/** Chooses a value for a row. Returns the pickers that have opened and the questions that the app has asked. */
const choose = <Row>(page: { selectDkRow(row: Row): Promise<void> }, row: Row) =>
  answerDialogsDuring(
    () => page.selectDkRow(row),
    ({ component, props }) => pickerChoices.get(component)?.(props),
  )

test('in all editors, choosing the same value again asks no question and changes nothing', async () => {
  const tried = new Set<Component>()
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    if (!(page instanceof DocumentEditMixin)) continue
    await page.init()
    for (const row of page.headerRows) {
      page.tableData = []
      const { opened } = await choose(page, row)
      const picker = opened.find(({ component }) => pickerChoices.has(component))
      if (!picker) continue
      tried.add(picker.component)
      if (page.tableData.length === 0) page.tableData = [{ goodsItemId: '1041', name: '饼干', count: 1, price: 1 }]
      // the user changes values that the choice has filled in, such as the payment date
      const { form, settingForm } = page
      for (const term of ['paymentTime', 'validityTime'] as const) if (form[term]) form[term] = '2027-03-04'
      if (settingForm.supPriceSetting) settingForm.supPriceSetting = 'GOODS_FUTURE_PRICE'
      const state = () => [page.tableData, { ...page.form }, { ...page.settingForm }]
      const before = state()
      const again = await choose(page, row)
      expect.soft(again.asked, `${folder}: ${row.label}`).toEqual([])
      expect.soft(state(), `${folder}: ${row.label}`).toEqual(before)
      // a picker that stays open after a tap must show the earlier choice as ticked
      const ticks = again.opened.filter(({ component, props }) => component === SelectDocuments && !props.closesOnTap)
      for (const { props } of ticks) expect(props.chosen, `${folder}: ${row.label}, ticked`).toBeDefined()
      // choosing the same supplier again fills in a missing payment date
      if (picker.component !== SelectSupplier || !form.paymentTime) continue
      form.paymentTime = ''
      await choose(page, row)
      expect(form.paymentTime, folder).not.toBe('')
    }
  }
  expect(tried.size).toBe(pickerChoices.size)
}, 60_000)

const screen = openScreen('/pages/x/add')
const records = [ApplicationEdit, CategoryEdit, CustomerEdit, GoodsEdit, ProductCollectionEdit].map(
  Edit => [Edit.name, () => new Edit(screen)] as const,
)
test.each([...records, ['SupplierEdit', () => new SupplierEdit({ id: '6001' }, () => {})] as const])(
  '%s keeps typed values when the same value is chosen again',
  async (_, open) => {
    const page: RecordEdit<object> = open()
    await page.getData()
    for (const row of page.rows as readonly FormRow<typeof page>[]) {
      await choose(page, row)
      // change the values of other rows, to notice if the choice resets them
      const others = page.rows.filter(({ label, type, idField }) => label !== row.label && (type === 'num' || idField))
      for (const value of ['3', 0]) {
        for (const { field, idField = field } of others) page.setFields({ [field]: value, [idField]: value })
        const before = { ...page.form }
        const { asked } = await choose(page, row)
        expect.soft([asked, page.form], row.label).toEqual([[], before])
      }
    }
  },
)
