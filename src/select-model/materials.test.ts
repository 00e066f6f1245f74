import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { getUserInfo } from '@/common/session'
import { overlay } from '@/platform/overlay'
import { pictures } from '@/platform/pictures'
import { storage } from '@/platform/storage'
import { answerDialog, answerQuestion, useStandInServer } from '@/testing/desk'
import { MaterialLibrary, MaterialUpload } from './materials'
import SelectCategory from './SelectCategory.vue'

const desk = useStandInServer()
const picture = (name: string, bytes = 10) => new File([new Uint8Array(bytes)], name, { type: 'image/png' })

test('adds uploaded pictures to the library, and keeps those that failed for another attempt', async () => {
  const upload = new MaterialUpload()
  vi.spyOn(pictures, 'choosePictures').mockResolvedValue([
    picture('a.png'),
    picture('b.png'),
    picture('c.png'),
    picture('full.png', 2 ** 20),
  ])
  await upload.chooseImg('album')
  expect([overlay.toast, upload.selImgs.length]).toEqual(['上传图片大小不能大于1MB', 3])
  vi.mocked(pictures.choosePictures).mockResolvedValue([picture('full.png', 2 ** 20)])
  await upload.chooseImg('album')
  expect(upload.selImgs).toHaveLength(3)
  // some photo albums ignore the limit and let the user choose more pictures
  const many = new MaterialUpload()
  vi.mocked(pictures.choosePictures).mockResolvedValue([...'1234567'].map(name => picture(name)))
  await many.chooseImg('album')
  expect([overlay.toast, many.selImgs.length]).toEqual(['每次不得超过5张', 5])
  many.deleteImg(1)
  expect(many.selImgs.map(({ file }) => file.name).join('')).toBe('1345')

  await desk.sendCommand('on', { method: 'POST', path: 'fileupload', drop: true })
  upload.group = { id: '3', name: '饮料' }
  // a second tap doesn't start a second upload
  expect(await Promise.all([upload.confirmUpload(), upload.confirmUpload()])).toEqual([false, false])
  const [saved] = await desk.getRequests('batchSave')
  const paths = ['b.png', 'c.png'].map(name => ({ name, path: expect.any(String) }))
  expect(saved?.body).toEqual({ groupId: '3', paths })
  expect([overlay.toast, upload.selImgs.map(({ file }) => file.name)]).toEqual(['1张图片上传失败', ['a.png']])
  await desk.sendCommand('on', { method: 'POST', path: 'batchSave', reply: { status: 5000 } })
  expect([await upload.confirmUpload(), overlay.toast, upload.selImgs.length]).toEqual([false, '上传失败', 1])
  // the server may have saved the picture, so ask before sending it again
  await desk.sendCommand('on', { method: 'POST', path: 'batchSave', drop: true })
  expect([await upload.confirmUpload(), upload.selImgs.length]).toEqual([false, 1])
  expect(await Promise.all([upload.confirmUpload(), answerQuestion(false)])).toEqual([
    false,
    expect.stringContaining('再次保存'),
  ])

  // the library remembers the last search text, so begin without one
  const library = new MaterialLibrary()
  library.keyword = ''
  await library.list.reload()
  expect(library.list.rows.slice(0, 4).map(({ name }) => name)).toEqual([
    'a.png',
    'b.png',
    'c.png',
    expect.stringContaining('100g'),
  ])
})

test('a group of pictures is chosen from all groups, even if there are none yet, and stays if the user cancels', async () => {
  const library = new MaterialLibrary()
  for (const parentIds of [[], [{ id: 3, name: '饮料' }]]) {
    vi.spyOn($http, 'get').mockResolvedValue({ status: 2000, content: { parentIds } })
    const choice = parentIds[0]
    const [, props] = await Promise.all([library.choosePictureGroup(), answerDialog(SelectCategory, choice)])
    const root = { id: '', name: '全部', hasChildren: true, children: parentIds }
    expect(props).toMatchObject({ categorys: [root], noneSync: true })
    expect(library.group).toMatchObject(choice ?? { id: '', name: '全部' })
  }
  vi.mocked($http.get).mockResolvedValue({ status: 5000, message: '无权限' })
  await library.choosePictureGroup()
  expect([overlay.toast, library.group.name]).toEqual(['无权限', '饮料'])
  vi.mocked($http.get).mockRestore()
})

test('the library remembers the last search, but not for another merchant', async () => {
  const library = new MaterialLibrary()
  library.keyword = '牛奶 '
  await library.list.reload()
  expect(new MaterialLibrary().keyword).toBe('牛奶')
  // a group only applies to the next search
  library.list.status = 'loadmore'
  library.group = { id: '3', name: '饮料' }
  await library.list.loadNextPage()
  await library.list.reload()
  const requests = await desk.getRequests('fetchSourceMaterials')
  expect(requests.map(({ query }) => [query['page.pn'], query.groupId])).toEqual([
    ...[['1'], ['2'], ['1', '3']].map(([page, group]) => [page, group]),
  ])
  storage.setJson('info', { ...getUserInfo(), merchantId: '2' })
  expect(new MaterialLibrary().keyword).toBe('')
})
