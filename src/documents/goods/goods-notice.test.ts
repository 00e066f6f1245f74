// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { Component } from 'vue'
import { dialogs } from '@/platform/dialogs'
import { show } from '@/testing/show'
import GoodsNoCount from './GoodsNoCount.vue'
import SupNoEqGoods from './SupNoEqGoods.vue'

const rice = { name: '大米', no: 'G7', code: '6901' }

test('lines without a quantity are listed, and only removed after another question', async () => {
  document.documentElement.style.fontSize = '50px'
  const [success, close] = [vi.fn(), vi.fn()]
  const tap = async (component: Component, label: string, more: object = {}) => {
    const props = { tableData: [rice], title: '采购', onSuccess: success, onClose: close, ...more }
    const notice = show(component, props)
    await notice.tap(label)
    return notice.getText()
  }
  expect(await tap(GoodsNoCount, '关闭')).toContain('以下1个商品的采购数量为0 大米 编号：G7 条码：6901')
  expect([success.mock.calls.length, close.mock.calls.length]).toEqual([0, 1])
  for (const yes of [undefined, true]) {
    await tap(GoodsNoCount, '确定')
    expect([dialogs[0]!.props.text, success.mock.calls]).toEqual(['确定要清除采购数量为0的商品继续保存?', []])
    dialogs[0]!.close(yes)
  }
  await vi.waitFor(() => expect(success.mock.calls).toEqual([[true]]))
  // these lines stay in the document
  await tap(GoodsNoCount, '确定', { keeps: true })
  await tap(SupNoEqGoods, '确定')
  await vi.waitFor(() => expect(success).toHaveBeenCalledTimes(3))
  expect(dialogs).toEqual([])
})
