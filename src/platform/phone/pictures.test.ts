// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { simulatePhone } from '@/testing/phone'
import { NotAvailableError } from '../not-available'

const getPhoto = vi.fn()
const photos = ['a', 'b', 'c'].map(webPath => ({ webPath, format: 'jpeg' }))
const createAlbum = vi.fn()
const internalGetItem = vi.fn()
const phone = simulatePhone({
  Camera: { getPhoto, pickImages: () => ({ photos }) },
  Media: { createAlbum, getAlbumsPath: () => ({ path: '/media' }), savePhoto: () => ({}) },
  SecureStorage: { internalGetItem },
})
const { phonePictures } = await import('./pictures')
const { phoneCredentials } = await import('./credentials')

test('cancelling returns no picture, but missing permissions and unreadable pictures are errors', async () => {
  getPhoto.mockRejectedValueOnce(new Error('User cancelled photos app'))
  expect(await phonePictures.takeOrChoosePicture()).toBeUndefined()
  // in percent
  expect(getPhoto.mock.lastCall?.[0].quality).toBeGreaterThan(50)
  getPhoto.mockRejectedValueOnce(new Error('User cancelled photos app'))
  expect(await phonePictures.takePhoto()).toBeUndefined()
  expect(getPhoto.mock.calls.map(([{ source }]) => source)).toEqual(['PROMPT', 'CAMERA'])
  getPhoto.mockRejectedValueOnce(new Error('User denied access to camera'))
  await expect(phonePictures.takeOrChoosePicture()).rejects.toEqual(new NotAvailableError('无法使用相机'))
  getPhoto.mockRejectedValueOnce(new Error('User denied access to photos'))
  await expect(phonePictures.takeOrChoosePicture()).rejects.toEqual(new NotAvailableError('无法访问相册'))
  getPhoto.mockRejectedValueOnce(new Error('Unable to process image'))
  await expect(phonePictures.takeOrChoosePicture()).rejects.toThrow('Unable')
})

test('pictures that are chosen together get different names', async () => {
  // some phones don't tell the type
  vi.stubGlobal('fetch', async () => ({ blob: async () => new Blob(['jpg']) }))
  // one picture more than the limit tells the caller that there were too many
  expect((await phonePictures.choosePictures(1)).map(({ type }) => type)).toEqual(['image/jpeg', 'image/jpeg'])
  const names = (await phonePictures.choosePictures(5)).map(({ name }) => name)
  expect(new Set(names).size).toBe(3)
  expect(names.filter(name => /^\w+\.jpeg$/.test(name))).toEqual(names)
})

test('a picture is saved to the app’s album, even if that already exists, but an error page is not', async () => {
  createAlbum.mockRejectedValue(new Error('Album already exists'))
  const reply = vi.fn(async () => new Response('png', { headers: { 'content-type': 'image/png' } }))
  vi.stubGlobal('fetch', reply)
  await phonePictures.savePicture('https://x.example/code', '授权码../1')
  expect(phone.calls.at(-1)).toEqual([
    'Media.savePhoto',
    { path: 'data:image/png;base64,cG5n', albumIdentifier: '/media/Tolvane助手', fileName: '授权码1' },
  ])
  reply.mockResolvedValue(new Response('<html>', { headers: { 'content-type': 'text/html' } }))
  await expect(phonePictures.savePicture('https://x.example/code', 'x')).rejects.toThrow('no picture')
})

test('if the password storage can’t be read, no password is returned', async () => {
  internalGetItem.mockRejectedValueOnce(new Error('osError'))
  expect(await phoneCredentials.get('nowAccount')).toBeUndefined()
})
