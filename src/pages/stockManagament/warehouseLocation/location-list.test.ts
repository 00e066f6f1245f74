import { expect, test } from 'vitest'
import { SearchForm } from '@/lists/search-form'
import { SelectGoods } from '@/select-model'
import { answerDialog, useStandInServer } from '@/testing/desk'
import { productSearchField } from './location-list'

useStandInServer()

test('locations are searched by the chosen product, and by the text that replaces it', async () => {
  const form = new SearchForm([productSearchField])
  const choose = (product?: object) =>
    Promise.all([productSearchField.buttons?.[1]?.run(form, productSearchField), answerDialog(SelectGoods, product)])
  // the id of the product differs from that of its package
  const [hasStarted] = await choose({ id: '1043', goodsId: '1003', no: '100003', name: '饼干' })
  expect([hasStarted, form.appliedSearch.values]).toEqual([true, { goodsId: '1003', goodsName: '100003' }])
  expect((await choose())[0]).toBe(false)
  form.setFieldValue(productSearchField, '牛奶')
  form.startSearch()
  expect(form.appliedSearch.values).toEqual({ goodsName: '牛奶' })
})
