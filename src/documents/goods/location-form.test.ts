import { beforeEach, expect, test, vi } from 'vitest'
import { HttpClient } from '@/common/http'
import type { GoodsLine, LocationWarehouse } from '@/common/voucher'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { confirmLocation } from './confirm-location'
import { LocationForm } from './location-form'

const rows = ['A-10', 'A-1', 'B-2'].map((no, at) => ({ id: `l${at}`, no, name: `${no}架` }))
const get = vi.spyOn(HttpClient, 'get')
beforeEach(() => {
  overlay.toast = ''
  get.mockImplementation(async (_path, { code } = {}) => ({
    success: true,
    content: { content: rows.filter(row => row.no.includes(String(code).toUpperCase())) as never[] },
  }))
})

const one: LocationWarehouse[] = [{ label: '', warehouseId: 'w', fieldPrefix: '' }]
const line: GoodsLine = { goodsId: 'g', count: 2 }
const placed: GoodsLine = { ...line, locationId: 'l2', locationName: 'B-2架', locationNo: 'B-2' }

test.each(['A-1', 'a-1'])('a typed code finds the location with exactly this code: %s', async code => {
  const form = new LocationForm(placed, one)
  form.entries[0]!.text = code
  expect(await form.addLocationsToLine()).toEqual({
    ...line,
    locationId: 'l1',
    locationName: 'A-1架',
    locationNo: 'A-1',
  })
  expect(placed.locationId).toBe('l2')
  // the request names the product, because each product has its own location in warehouses with fixed locations
  expect(get.mock.lastCall?.[1]).toMatchObject({ code, warehouseId: 'w', goodsId: 'g' })
})

test('the lookup reads further pages until one has the exact location or there are no more', async () => {
  const others = Array.from({ length: 25 }, (_, at) => ({ id: `o${at}`, no: `A-1${at + 100}`, name: '' }))
  let all = [...others, { id: 'l1', no: 'A-1', name: '' }]
  // this server returns at most ten rows, whatever page size is requested, and repeats the last page for higher page numbers
  get.mockImplementation(async (_path, query = {}) => {
    const from = Math.min((Number(query['page.pn']) - 1) * 10, 20)
    return { success: true, content: { content: all.slice(from, from + 10) as never[] } }
  })
  const form = new LocationForm({ goodsId: 'g' }, one)
  form.entries[0]!.text = 'A-1'
  // a location without a name is shown with its number
  expect(await form.addLocationsToLine()).toMatchObject({ locationId: 'l1', locationName: 'A-1' })
  expect(get).toHaveBeenCalledTimes(3)

  all = others
  const lost = new LocationForm({ goodsId: 'g' }, one)
  lost.entries[0]!.text = 'A-1'
  expect([await lost.addLocationsToLine(), overlay.toast]).toEqual([undefined, '未查询到库位：A-1'])
})

test('a line that already has its location is returned unchanged, without a request', async () => {
  expect(await new LocationForm(placed, one).addLocationsToLine()).toEqual(placed)
  expect(get).not.toHaveBeenCalled()
})

test('after an unknown code or a failed lookup, the form keeps the typed text and shows a message', async () => {
  const form = new LocationForm(placed, one)
  form.entries[0]!.text = 'Z'
  expect(await form.addLocationsToLine()).toBeUndefined()
  expect([overlay.toast, form.entries[0]!.text]).toEqual(['未查询到库位：Z', 'Z'])
  get.mockResolvedValue({ success: false, message: '仓库已停用' })
  expect(await form.addLocationsToLine()).toBeUndefined()
  expect(overlay.toast).toBe('仓库已停用')
})

test('a transfer needs the locations of both warehouses, in any order', async () => {
  const form = new LocationForm(line, [
    { label: '调入仓库库位', warehouseId: 'in', fieldPrefix: 'in' },
    { label: '调出仓库库位', warehouseId: 'out', fieldPrefix: '' },
  ])
  form.setLocation(form.entries[0]!, rows[0]!)
  expect(await form.addLocationsToLine()).toBeUndefined()
  expect(overlay.toast).toBe('请选择调出仓库库位')
  form.entries[1]!.text = 'Z'
  expect(await form.findAndSetMissingLocation(form.entries[1]!)).toBe(false)
  expect(form.findIncompleteEntry()).toBe(form.entries[1])
  form.setLocation(form.entries[1]!, rows[2]!)
  expect(await form.addLocationsToLine()).toMatchObject({ inLocationId: 'l0', locationId: 'l2' })
})

test('a location can be read from one set of fields and saved to another', async () => {
  const side: LocationWarehouse = { label: '', warehouseId: 'w', fieldPrefix: 'centre', suggestedFieldPrefix: 'out' }
  const suggested = { outLocationId: 'l0', outLocationName: 'A-10架', outLocationNo: 'A-10' }
  const own = { centreLocationId: 'l0', centreLocationName: 'A-10架', centreLocationNo: 'A-10' }
  expect(await new LocationForm(suggested, [side]).addLocationsToLine()).toEqual({ ...suggested, ...own })
  // the line already has a location of its own
  const other = { centreLocationId: 'l1', centreLocationName: 'A-1架', centreLocationNo: 'A-1' }
  const line = { ...suggested, ...other }
  expect(await new LocationForm(line, [side]).addLocationsToLine()).toEqual(line)
})

test('if another product already has the chosen location, the user is asked again for that warehouse', async () => {
  const warehouses: LocationWarehouse[] = [
    { label: '调出', warehouseId: 'out', fieldPrefix: '' },
    { label: '调入', warehouseId: 'in', fieldPrefix: 'in' },
  ]
  const rice = { goodsId: 'r', name: '大米', locationId: 'l0', inLocationId: 'l1', inLocationName: 'A-1架' }
  const lines = [
    { ...rice, count: 9 },
    { goodsId: 's', name: '盐', locationId: 'l5', inLocationId: 'l2' },
  ]
  expect(await confirmLocation(lines, line, [])).toBe(line)

  const answer = async (newLine?: GoodsLine) => {
    const { props, close } = dialogs.at(-1)!
    close(newLine)
    // the next dialog opens after the answer
    await new Promise(resolve => setTimeout(resolve))
    return props
  }
  const asked = confirmLocation(lines, rice, warehouses)
  const taken = { ...rice, inLocationId: 'l2', inLocationName: 'B-2架' }
  expect(await answer(taken)).toMatchObject({ line: rice, warehouses, rejectedWarehouse: undefined })
  expect(overlay.toast).toBe('库位【B-2架】已被商品【盐】选择，请重新选择')
  const other = { ...rice, locationId: 'l5', locationName: 'C-3架' }
  expect(await answer(other)).toMatchObject({ line: taken, rejectedWarehouse: warehouses[1] })
  // the same product may be in several lines
  expect(await answer(rice)).toMatchObject({ line: other, rejectedWarehouse: warehouses[0] })
  expect([await asked, dialogs.length]).toEqual([rice, 0])

  const cancelled = confirmLocation(lines, rice, warehouses)
  await answer()
  expect(await cancelled).toBeUndefined()
})
