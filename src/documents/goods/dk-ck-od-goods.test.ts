// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createApp, nextTick } from 'vue'
import type { ExceptionDetails } from '@/common/voucher'
import DkCkOdGoods from './DkCkOdGoods.vue'

function show(changeData: ExceptionDetails, authorityClean = true) {
  const heard = { apply: vi.fn(), confirmRemoval: vi.fn().mockResolvedValue(true), success: vi.fn(), close: vi.fn() }
  const root = document.createElement('div')
  const { apply, confirmRemoval, success: onSuccess, close: onClose } = heard
  createApp(DkCkOdGoods, { changeData, authorityClean, apply, confirmRemoval, onSuccess, onClose }).mount(root)
  const button = (text: string) => [...root.querySelectorAll('button')].find(one => one.textContent?.trim() === text)
  return { ...heard, button }
}

const changed = { id: 'c', name: '酱油', detailName: '老抽' }

test('clearing returns invalid products and groups separately, and changed products unless their changes were applied', async () => {
  const details = { dels: [{ id: 'd' }], mDels: [{ id: 'm' }], baseInfo: [changed], ladderGroups: [{ id: 'd' }] }
  const sheet = show(details)
  sheet.confirmRemoval.mockResolvedValueOnce(false)
  sheet.button('一键清除无效商品')!.click()
  await nextTick()
  expect(sheet.success).not.toHaveBeenCalled()
  sheet.button('一键清除无效商品')!.click()
  await nextTick()
  expect(sheet.success).toHaveBeenLastCalledWith({ goods: ['d', 'm', 'c'], groups: ['d'] })
  sheet.button('应用至单据')!.click()
  await nextTick()
  expect(sheet.apply).toHaveBeenCalledWith([changed])
  expect(sheet.close).not.toHaveBeenCalled()
  sheet.button('一键清除无效商品')!.click()
  await nextTick()
  expect(sheet.success).toHaveBeenLastCalledWith({ goods: ['d', 'm'], groups: ['d'] })
})

test('if only master data has changed, applying the changes closes the sheet', () => {
  const sheet = show({ dels: [], baseInfo: [changed] })
  sheet.button('应用至单据')!.click()
  expect(sheet.close).toHaveBeenCalledOnce()
})

test('without the permission to clear products, the user can only go back', () => {
  const sheet = show({ dels: [{ id: 'd' }], baseInfo: [changed] }, false)
  expect([sheet.button('应用至单据'), sheet.button('一键清除无效商品')]).toEqual([undefined, undefined])
  sheet.button('返回')!.click()
  expect(sheet.close).toHaveBeenCalledOnce()
})
