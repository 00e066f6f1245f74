// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createApp, nextTick, ref } from 'vue'
import SearchGoods from './SearchGoods.vue'

test('the keypad for codes shows the typed code, and looks it up on Enter', async () => {
  const code = ref('')
  const search = vi.fn()
  const setCode = (text: string) => Object.assign(code, { value: text })
  const root = document.createElement('div')
  createApp(SearchGoods, { code, setCode, search }).mount(root)
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      for (const name of ['pointerdown', 'pointerup']) {
        const event = new MouseEvent(name, { bubbles: true })
        root.querySelector(`[data-key="${key}"]`)!.dispatchEvent(Object.assign(event, { pointerId: 1 }))
      }
      await nextTick()
    }
    return root.querySelector('output')!.textContent
  }
  expect(await press('enter')).toBe('请输入商品编号或条码')
  expect(await press('6', '9', '8', 'delete', '0')).toBe('690')
  expect(search).not.toHaveBeenCalled()
  await press('enter')
  expect([search.mock.calls, code.value]).toEqual([[['690']], ''])
})
