import { beforeEach, expect, test } from 'vitest'
import { storage } from '@/platform/storage'
import { screenTitles } from '@/routes'
import { allPermissions } from '../../office/company/permissions.ts'
import { icons } from './icons'
import { confirmMenu, getFrequentMenuEntries, lsMenuList, type MenuItem } from './menu'

const items = lsMenuList.flatMap(group => group.menuList)

beforeEach(() => storage.remove('lsHideList'))

test('every menu item has a screen, an icon, and a permission that the stand-in server knows', () => {
  const isWhole = ({ url, icon, permission }: MenuItem) =>
    screenTitles.has(url) && icons[icon] !== undefined && allPermissions.includes(permission)
  expect(items.filter(item => !isWhole(item))).toEqual([])
})

test('frequent features keep the order in which they were added', () => {
  const choose = (group: number, index: number, chosen = true) =>
    confirmMenu(group, index, lsMenuList[group]!.menuList[index]!, chosen)
  choose(1, 3)
  choose(9, 0)
  choose(10, 0)
  choose(1, 3, false)
  choose(1, 3)
  expect(getFrequentMenuEntries().map(({ item }) => item.url)).toEqual([
    '/pages/memberMall/mallOrders/index',
    '/pages/wholesaleMall/mallOrders/index',
    '/pages/pagesStock/stockInOrder/index',
  ])
  expect([getFrequentMenuEntries()[0]?.item.hideMenu, items.some(item => item.hideMenu)]).toEqual([true, false])
})

test.each(['[', '{}', '[null,{"parentId":99}]'])('there are no frequent features if the stored text is %s', text => {
  storage.set('lsHideList', text)
  expect(getFrequentMenuEntries()).toEqual([])
})
