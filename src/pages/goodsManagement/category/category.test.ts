import { expect, test, vi } from 'vitest'
import { $http } from '@/common/http'
import { currentScreen } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { SelectCategory } from '@/select-model'
import { type CategoryChoice, fetchCategories } from '@/select-model/category-tree'
import { answerDialog, answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { CategoryEdit } from './category-edit'
import { CategoryList } from './category-list'

const desk = useStandInServer()
const PATH = 'goods/goodsCategorys'

async function openList(): Promise<CategoryList> {
  const page = new CategoryList(openScreen('/pages/goodsManagement/category/index'))
  await vi.waitUntil(() => page.list.status !== 'loading')
  return page
}
const names = (page: CategoryList) => page.list.rows.map(({ name }) => name)
const levels = (page: CategoryList) => page.breadcrumbs.map(({ name }) => name)
const row = (page: CategoryList, name: string) => page.list.rows.find(row => row.name === name)!

async function openEditor(id = ''): Promise<CategoryEdit> {
  const page = new CategoryEdit(openScreen('/pages/goodsManagement/category/add', { id }))
  await page.getData()
  return page
}
const parentRow = (page: CategoryEdit) => page.tabs[0]!.sections![0]!.rows.find(({ field }) => field === 'parentName')!
/** Chooses a parent category and returns the props of the picker. */
const choose = async (page: CategoryEdit, choice: Partial<CategoryChoice> | undefined) =>
  (await Promise.all([answerDialog(SelectCategory, choice), page.selectDkRow(parentRow(page))]))[0]
async function node(name: string, parentId?: string): Promise<CategoryChoice> {
  const reply = await fetchCategories({ parentId })
  return 'rows' in reply ? reply.rows.find(row => row.name === name)! : expect.fail(reply.errorMessage)
}
async function save(page: CategoryEdit): Promise<string> {
  overlay.toast = ''
  await page.saveGoods()
  return overlay.toast
}
const sent = async () => (await desk.getRequests(PATH)).filter(({ method }) => method !== 'GET')

test('the user opens categories level by level, and is still on the same level after a search or a return to the list', async () => {
  const page = await openList()
  await page.openSubcategories(row(page, '食品'))
  await page.openSubcategories(row(page, '休闲零食'))
  expect([levels(page), names(page)]).toEqual([
    ['全部类别', '食品', '休闲零食'],
    ['饼干', '坚果', '糖果', '膨化食品', '蜜饯'],
  ])
  const parent = page.list.rows[0]!.parentId

  page.form.values.keyword = '果'
  expect(levels(page)).toHaveLength(3)
  page.form.applySearchValues()
  await page.search()
  expect([levels(page), names(page)]).toEqual([['全部类别'], ['坚果', '糖果']])
  expect((await desk.getRequests(PATH)).at(-1)?.query).toEqual({
    ...{ 'page.pn': '1', 'page.size': '20' },
    ...{ keyword: '果', 'search.parent_id_eq': parent },
  })
  page.form.restoreInitialValues()
  await page.search()
  expect(levels(page)).toEqual(['全部类别', '食品', '休闲零食'])

  for (const tell of currentScreen()!.onShow) tell()
  await vi.waitUntil(() => page.list.status !== 'loading')
  expect(names(page)).toHaveLength(5)
  await page.returnToCategoryLevel(0)
  expect([levels(page), names(page)]).toEqual([['全部类别'], ['食品', '生鲜', '日化', '百货']])

  page.form.values.keyword = '零食'
  page.form.applySearchValues()
  await page.search()
  await page.openSubcategories(row(page, '休闲零食'))
  expect([levels(page), names(page), page.form.values]).toMatchObject([['全部类别', '休闲零食'], { length: 5 }, {}])
})

test('a level that failed to load can be loaded again, and the user can leave a level that was deleted', async () => {
  const page = await openList()
  await desk.sendCommand('on', { path: PATH, refuse: true })
  await page.openSubcategories(row(page, '食品'))
  expect([page.list.status, levels(page)]).toEqual(['failed', ['全部类别', '食品']])
  await page.list.loadNextPage()
  expect(names(page)).toContain('休闲零食')

  await desk.sendCommand('on', { path: PATH, reply: { status: 5000, message: '类别不存在或已被删除' } })
  await page.openSubcategories(row(page, '休闲零食'))
  expect([page.list.errorMessage, names(page)]).toEqual(['类别不存在或已被删除', []])
  await page.returnToCategoryLevel(1)
  expect(names(page)).toContain('休闲零食')
})

test('a category with subcategories cannot be deleted, and users who may only view categories see no buttons', async () => {
  const page = await openList()
  await Promise.all([page.handleDelete(row(page, '食品')), answerQuestion(true)])
  expect([overlay.toast, names(page)[0]]).toEqual(['该类别存在下级类别，不能删除', '食品'])

  const buttons = () => page.getRowButtons(row(page, '食品')).map(({ text }) => text)
  expect([buttons(), page.canCreate]).toEqual([['编辑', '删除'], true])
  storage.setJson('permissions', ['category:details', 'goodsManagement:category:read'])
  expect([buttons(), page.canCreate]).toEqual([[], false])
})

test.each([
  [undefined, 2],
  [0, 4],
  [1, 6],
  [2, 8],
  [3, 2],
])('below a parent of level %s, the number of a category has %i digits', async (level, length) => {
  const page = await openEditor()
  await choose(page, { id: '7', name: '上级', level })
  // The limit is the same after the draft has been restored.
  Object.assign(page, { nolength: undefined }, { ...page.valuesOutsideForm })
  expect(page.tabs[0]!.sections![0]!.rows[0]).toMatchObject({
    maxLength: length,
    placeholder: `请输入类别编号(限制${length}位)`,
  })
})

test('a new category needs a valid number and an existing parent, and two taps create only one', async () => {
  const page = await openEditor()
  expect(page.form).toEqual({
    ...{ parentId: '-1', parentName: '全部类别', state: 'NORMAL' },
    ...{ hasDiscount: true, hasVipPrice: true, hasPoint: true, hasSale: true },
  })
  page.setFields({ no: '1', name: '宠物' })
  expect(await save(page)).toBe('类别编号必须为2位')
  page.setFields({ no: '11' })
  expect(await save(page)).toContain('已存在')

  await choose(page, { id: '404', name: '宠物用品', level: 0 })
  page.setFields({ no: '1199' })
  expect(await save(page)).toBe('类别不存在或已被删除')
  await choose(page, undefined)
  expect(page.form).toMatchObject({ no: '1199', name: '宠物', parentName: '宠物用品' })

  await choose(page, await node('食品'))
  page.setFields({ hasDiscount: false, hasVipPrice: false, hasPoint: false, hasSale: false })
  const before = (await sent()).length
  await Promise.all([page.saveGoods(), page.saveGoods()])
  const [request, ...more] = (await sent()).slice(before)
  expect([request?.body, more]).toEqual([
    { no: '1199', name: '宠物', parentId: '11', parentName: '食品', state: 'NORMAL' },
    [],
  ])
})

test('a stored category keeps its number and the fields that the form does not show, and cannot become its own parent', async () => {
  const { id } = await node('食品')
  const reply = { content: { formData: { shelfCode: 'A7' } } }
  await desk.sendCommand('on', { method: 'GET', path: `${id}/update`, merge: true, times: 5, reply })
  const page = await openEditor(id)
  expect(page.form).toMatchObject({ parentId: '-1', parentName: '全部类别', state: 'NORMAL' })
  const child = await openEditor((await node('休闲零食', id)).id)
  expect(child.form).toMatchObject({ parentId: id, parentName: '食品' })
  expect(page.tabs[0]!.sections![0]!.rows[0]!.isEnabled!(page as never)).toBe(false)

  expect(await choose(page, await node('生鲜'))).toMatchObject({ excludedId: id, top: { name: '全部类别' } })
  page.setFields({ name: '食品酒水', hasPoint: false, state: 'DISABLED' })
  await desk.sendCommand('on', { method: 'PUT', path: PATH, refuse: true })
  expect([await save(page), page.hasUnsavedChanges]).toEqual(['请求失败', true])
  await desk.sendCommand('on', {
    method: 'PUT',
    path: PATH,
    reply: { status: 2000, success: false, message: '名称重复' },
  })
  expect([await save(page), page.hasUnsavedChanges]).toEqual(['名称重复', true])
  expect(await save(page)).toBe('保存成功')
  const { body, headers } = (await sent()).at(-1)!
  expect(headers['content-type']).toContain('x-www-form-urlencoded')
  expect(body).toMatchObject({ no: '11', name: '食品酒水', parentId: '12', shelfCode: 'A7', state: 'DISABLED' })
  expect(body).not.toHaveProperty('hasPoint')
})

test('a deleted category cannot be opened, and if a category is deleted during editing, the form keeps the typed values', async () => {
  await $http.post(`${PATH}/create`, { no: '77', name: '临时', parentId: '-1', state: 'NORMAL' })
  const { id } = await node('临时')
  const page = await openEditor(id)
  await $http.delete(`${PATH}/${id}`)
  page.setFields({ name: '临时二' })
  expect([await save(page), page.form.name]).toEqual(['类别不存在或已被删除', '临时二'])

  const late = await openEditor(id)
  expect([late.loading, overlay.toast]).toEqual(['failed', '类别不存在或已被删除'])
  expect([await save(late), (await sent()).at(-1)?.method]).toEqual(['', 'DELETE'])
})
