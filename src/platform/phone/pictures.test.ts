// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { standInPhone } from '@/testing/phone'
import { NotHere } from '../not-here'

const getPhoto = vi.fn()
const photos = ['a', 'b', 'c'].map(webPath => ({ webPath, format: 'jpeg' }))
const createAlbum = vi.fn()
const internalGetItem = vi.fn()
const phone = standInPhone({
  Camera: { getPhoto, pickImages: () => ({ photos }) },
  Media: { createAlbum, getAlbumsPath: () => ({ path: '/media' }), savePhoto: () => ({}) },
  SecureStorage: { internalGetItem },
})
const { phonePictures } = await import('./pictures')
const { phoneCredentials } = await import('./credentials')

test('a cancelled choice is none; a refused camera and a lost picture are failures', async () => {
  getPhoto.mockRejectedValueOnce(new Error('User cancelled photos app'))
  expect(await phonePictures.choose()).toBeUndefined()
  // of a hundred
  expect(getPhoto.mock.lastCall?.[0].quality).toBeGreaterThan(50)
  getPhoto.mockRejectedValueOnce(new Error('User denied access to camera'))
  await expect(phonePictures.choose()).rejects.toEqual(new NotHere('无法使用相机'))
  getPhoto.mockRejectedValueOnce(new Error('User denied access to photos'))
  await expect(phonePictures.choose()).rejects.toEqual(new NotHere('无法访问相册'))
  getPhoto.mockRejectedValueOnce(new Error('Unable to process image'))
  await expect(phonePictures.choose()).rejects.toThrow('Unable')
})

test('pictures that are chosen together have names of their own', async () => {
  vi.stubGlobal('fetch', async () => new Response('jpg'))
  const names = (await phonePictures.chooseSeveral(5)).map(({ name }) => name)
  expect(new Set(names).size).toBe(3)
  expect(names.filter(name => /^\w+\.jpeg$/.test(name))).toEqual(names)
})

test('a picture goes into the app’s album, which may be there already; an error page does not', async () => {
  createAlbum.mockRejectedValue(new Error('Album already exists'))
  const reply = vi.fn(async () => new Response('png', { headers: { 'content-type': 'image/png' } }))
  vi.stubGlobal('fetch', reply)
  await phonePictures.save('https://x.example/code', '授权码../1')
  expect(phone.calls.at(-1)).toEqual([
    'Media.savePhoto',
    { path: 'data:image/png;base64,cG5n', albumIdentifier: '/media/Tolvane助手', fileName: '授权码1' },
  ])
  reply.mockResolvedValue(new Response('<html>', { headers: { 'content-type': 'text/html' } }))
  await expect(phonePictures.save('https://x.example/code', 'x')).rejects.toThrow('no picture')
})

test('a store of passwords that can’t be read holds none', async () => {
  internalGetItem.mockRejectedValueOnce(new Error('osError'))
  expect(await phoneCredentials.get('nowAccount')).toBeUndefined()
})
