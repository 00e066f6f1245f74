// @vitest-environment happy-dom
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { choosePicture } from './pictures'

setFlagsFromString('--expose-gc')
const [collectGarbage, Weak] = runInNewContext('[gc, WeakRef]')

test('the file input is kept until the user has chosen: WebKit would delete it, and the picture with it', async () => {
  let weak: { deref(): HTMLInputElement | undefined } | undefined
  HTMLInputElement.prototype.click = function () {
    weak = new Weak(this)
  }
  const chosen = choosePicture()
  await new Promise(resolve => setTimeout(resolve))
  collectGarbage()
  const field = weak?.deref()
  expect(field).toBeDefined()
  const photo = new File(['jpg'], 'photo.jpg')
  Object.defineProperty(field, 'files', { value: [photo] })
  field?.dispatchEvent(new Event('change'))
  expect(await chosen).toBe(photo)
})
