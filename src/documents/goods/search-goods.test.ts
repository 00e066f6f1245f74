// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { settle, show } from '@/testing/show'
import SearchGoods from './SearchGoods.vue'

test('the keypad for codes shows the typed code, and looks it up on Enter', async () => {
  const code = ref('')
  const search = vi.fn()
  const setCode = (text: string) => Object.assign(code, { value: text })
  const { find, getTexts } = show(SearchGoods, { code, setCode, search })
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      for (const name of ['pointerdown', 'pointerup']) {
        const event = new MouseEvent(name, { bubbles: true })
        find(`[data-key="${key}"]`)[0]!.dispatchEvent(Object.assign(event, { pointerId: 1 }))
      }
      await settle()
    }
    return getTexts('output')[0]
  }
  expect(await press('enter')).toBe('请输入商品编号或条码')
  expect(await press('6', '9', '8', 'delete', '0')).toBe('690')
  expect(search).not.toHaveBeenCalled()
  await press('enter')
  expect([search.mock.calls, code.value]).toEqual([[['690']], ''])
})
