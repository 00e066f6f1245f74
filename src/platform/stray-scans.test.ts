// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import './protected-fields'
import { overlay, toast } from './overlay'
import { watchForScansOutsideFields } from './stray-scans'

watchForScansOutsideFields()

let now = 1000
/** Types into an element. Returns whether the final Enter still has its default effect. */
function type(into: Element, code: string, pause: number): boolean {
  let works = true
  for (const key of [...code, 'Enter']) {
    now += pause
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    Object.defineProperty(event, 'timeStamp', { value: now })
    works = into.dispatchEvent(event)
  }
  return works
}

/** Returns the message about a code that no field has accepted. */
const stray = (code: string) => `未录入${code}，请先点击要录入的位置`

test('if no field accepts a scanned code, the user is told, and its Enter presses no button, unlike the Enter of a person', () => {
  const [button, field, readOnlyField] = ['button', 'input', 'input'].map(name =>
    document.body.appendChild(document.createElement(name)),
  )
  readOnlyField!.setAttribute('readonly', '')
  for (const element of [button!, readOnlyField!]) {
    toast('')
    expect(type(element, '6901234', 8)).toBe(false)
    expect(overlay.toast).toBe(stray('6901234'))
  }
  toast('')
  expect(type(button!, '6901234', 400)).toBe(true)
  expect(type(button!, '', 8)).toBe(true)
  expect(type(field!, '6901234', 8)).toBe(true)
  expect(overlay.toast).toBe('')
})

test('text that may be a password never appears on the screen', () => {
  const password = document.body.appendChild(document.createElement('input'))
  password.autocomplete = 'current-password'
  const isVisible = vi.spyOn(password, 'getClientRects')
  overlay.unknownCodes = undefined
  isVisible.mockReturnValue([{}] as never)
  type(document.body, 'secret12', 8)
  expect([overlay.toast, overlay.unknownCodes]).toEqual(['请先点击要录入的位置', undefined])
  // the field belongs to a hidden screen
  isVisible.mockReturnValue([] as never)
  type(document.body, '6901234', 8)
  expect(overlay.toast).toBe(stray('6901234'))
  password.remove()
})

test('a tap on a search field selects its text, unless the user is already typing there', () => {
  const field = document.body.appendChild(document.createElement('input'))
  field.setAttribute('enterkeyhint', 'search')
  field.value = '6901'
  const tap = () => {
    field.setSelectionRange(4, 4)
    field.dispatchEvent(new Event('mousedown', { bubbles: true }))
    field.focus()
    return field.selectionStart
  }
  expect(tap()).toBe(0)
  field.dispatchEvent(new Event('beforeinput', { bubbles: true }))
  expect(tap()).toBe(4)
  // the next focus, such as after a dialog, doesn't select the text either
  field.blur()
  field.focus()
  expect(field.selectionStart).toBe(4)
})

test('a number field keeps its value if a barcode is scanned into it, or if pasted text is not a single number', () => {
  const price = document.body.appendChild(document.createElement('input'))
  price.inputMode = 'decimal'
  /** The field's component reads the value after each key and cuts it to two decimals. */
  const read: string[] = []
  price.addEventListener('input', () => {
    price.value = price.value.replace(/(\.\d\d).*/, '$1')
    read.push(price.value)
  })
  const key = (text: string, pause: number, inputType = 'insertText') => {
    now += pause
    const [start, end] = [price.selectionStart ?? 0, price.selectionEnd ?? 0]
    const event = (name: string) =>
      Object.defineProperty(
        Object.assign(new Event(name, { bubbles: true }), { data: text || null, inputType }),
        'timeStamp',
        {
          value: now,
        },
      )
    price.dispatchEvent(event('beforeinput'))
    price.value = price.value.slice(0, start) + text + price.value.slice(end)
    price.setSelectionRange(start + text.length, start + text.length)
    price.dispatchEvent(event('input'))
  }
  for (const digit of '6.5') key(digit, 150)
  // the field rejects the start of a long code, so the last digits of the code must not become a price either
  for (const code of ['1234567890.12', '6901100000003']) {
    now += 400
    for (const digit of code) key(digit, 8)
    expect([price.value, read.at(-1), overlay.toast]).toEqual(['6.5', '6.5', stray(code)])
  }
  // a field for whole numbers is protected, too
  price.inputMode = 'numeric'
  // a whole code at once, as from an input method
  for (const end of ['', '\r\n']) {
    toast('')
    key(`69011000${end}`, 400)
    expect([price.value, overlay.toast]).toEqual(['6.5', stray('69011000')])
  }
  const enter = (pause: number) => {
    now += pause
    const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })
    price.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: now }))
  }
  // codes with letters, and short codes, are recognized by the fast Enter after them
  for (const code of ['https://a.cn/?id=77', '100003', 'A12']) {
    now += 400
    for (const sign of code) key(sign, 8)
    enter(8)
    expect([price.value, overlay.toast]).toEqual(['6.5', stray(code)])
  }
  for (const way of ['insertText', 'insertFromPaste']) {
    // text with several numbers, such as two cells of a table, isn't an amount, and neither are numbers with other units
    for (const text of [
      '1280\t50',
      '5元3个',
      '2.5 3.0',
      '3×12.5',
      '①12.5',
      'No.12',
      '1.2万',
      '1.2w',
      '6901100000003',
    ]) {
      toast('')
      key(text, 400, way)
      expect([price.value, overlay.toast]).toEqual(['6.5', stray(text)])
    }
    // but a copied amount is accepted
    for (const [amount, left] of [
      ['¥1,280.00', '¥1,280.00'],
      ['1280.00元', '1280.00'],
      ['1280', '1280'],
      ['1 280', '1 280'],
      ['33.3333333333', '33.33'],
    ]) {
      price.select()
      key(amount!, 400, way)
      enter(150)
      expect(price.value).toBe(left)
      price.value = '6.5'
    }
  }
  // composed text is checked when it is complete, and text without digits is accepted
  for (const [word, left] of [
    ['充500送50', '6.5'],
    ['12元', '12元'],
    ['元', '元'],
  ] as const) {
    price.value = '6.5'
    now += 400
    const compose = (name: string) =>
      price.dispatchEvent(Object.assign(new Event(name, { bubbles: true }), { data: word, isComposing: true }))
    compose('compositionstart')
    compose('beforeinput')
    price.value = word
    compose('compositionend')
    expect(price.value).toBe(left)
  }
  // an input method sends the whole number again with each digit, also after a pause
  price.value = ''
  for (const [at, text] of ['1', '12', '128', '1280', '12805'].entries()) {
    now += at === 3 ? 900 : 150
    const event = Object.assign(new Event('beforeinput', { bubbles: true }), { data: text, isComposing: true })
    price.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: now }))
    price.value = text
    price.dispatchEvent(new Event('input', { bubbles: true }))
  }
  expect(price.value).toBe('12805')
  // a pasted amount may be long, have a unit, or end in the line break of its table cell
  for (const amount of ['128000000\n', '12.5千克']) {
    price.select()
    key(amount, 400, 'insertFromPaste')
    expect(price.value).toBe(amount.trim())
  }
  // an amount is also accepted if its first digits were typed quickly
  for (const amount of ['12500', '12500.50']) {
    price.select()
    now += 400
    for (const [at, digit] of [...amount].entries()) key(digit, at < 3 ? 60 : 130)
    enter(180)
    expect(price.value).toBe(amount)
  }
  price.select()
  now += 400
  for (const digit of '12.33333333') key(digit, 100)
  expect(price.value).toBe('12.33')
  // an amount that was corrected has no more digits than others
  price.select()
  now += 400
  for (const digit of '12345') key(digit, 150)
  key('', 150, 'deleteContentBackward')
  for (const digit of '678') key(digit, 150)
  expect(price.value).toBe('12345678')
})

test('a number that the phone’s keyboard inserts at once stays in a remark, unless Enter follows as fast as from a scanner', () => {
  const remark = document.body
    .appendChild(document.createElement('div'))
    .appendChild(document.createElement('textarea'))
  remark.parentElement!.className = 'popup'
  const come = (event: Event, pause: number) => {
    now += pause
    remark.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: now }))
  }
  for (const [data, pause, left] of [
    ['13800138000', 8, ''],
    ['13800138000', 200, '13800138000'],
    ['加急送货', 8, '加急送货'],
  ] as const) {
    remark.value = ''
    come(new InputEvent('beforeinput', { inputType: 'insertText', data, bubbles: true }), 400)
    remark.value = data
    come(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }), pause)
    expect(remark.value).toBe(left)
  }
})

test('if a code arrives as one text with a line break, a search field gets exactly one Enter', async () => {
  const [form, panel] = ['form', 'div'].map(name => document.body.appendChild(document.createElement(name)))
  const searched: string[] = []
  form!.addEventListener('submit', event => event.preventDefault())
  form!.addEventListener('submit', () => searched.push('form'))
  panel!.addEventListener('keydown', ({ key }) => searched.push(key))
  for (const [place, hint] of [
    [form, 'search'],
    [panel, 'search'],
    [panel, 'done'],
  ] as const) {
    const field = place!.appendChild(document.createElement('input'))
    field.setAttribute('enterkeyhint', hint)
    const come = (name: string, data: string, more = {}) =>
      field.dispatchEvent(Object.assign(new Event(name, { bubbles: true }), { data, ...more }))
    come('beforeinput', '100003\n')
    come('beforeinput', '100003')
    // composed text comes again when the composition ends
    come('beforeinput', '100004\n', { isComposing: true })
    come('compositionend', '100004\n')
  }
  await new Promise(resolve => setTimeout(resolve))
  expect(searched).toEqual(['form', 'form', 'Enter', 'Enter'])
})
