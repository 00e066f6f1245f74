import { expect, test } from 'vitest'
import { $http } from '@/common/http'
import type { Screen } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import type { RecordEdit } from '@/records/record-edit'
import { openScreen, say, useDesk } from '@/testing/desk'
import { GroupEdit } from './goodsManagement/goodsGroup/group-edit'
import { GoodsEdit } from './goodsManagement/lsGoods/goods-edit'
import { ApplicationEdit } from './goodsManagement/newGoodApplication/application-edit'
import { LabelDesigner } from './printTemplate/designer'
import { CustomerEdit } from './wholeaseManagement/clientele/customer-edit'

const desk = useDesk()

type Fields = Record<string, unknown>
/** A collection's goods, each with this changed. */
const goods = async (id: string, changed: Fields) => {
  const { content } = await $http.get<{ formData: { details: Fields[] } }>(`goods/goodsLadderGroups/${id}/update`)
  return { details: content!.formData.details.map(line => ({ ...line, ...changed })) }
}
const label = JSON.stringify([{ type: 'unit', title: '单位', x: 9, y: 9 }])
const store = [{ merchantId: '112', merchantName: '解放路店' }]

type Changed = Fields | Promise<Fields>
test.each<[what: string, new (screen: Screen) => RecordEdit<object>, id: string, () => Changed, () => Changed]>([
  ['a picture', GoodsEdit, '1001', () => ({ shelfFace: 9 }), () => ({ img: 'new.png' })],
  ['barcodes', GoodsEdit, '1001', () => ({ price: '5.700' }), () => ({ code: '6901234567892' })],
  ['an application', ApplicationEdit, '6001', () => ({ checkTime: 'now' }), () => ({ img: 'new.png' })],
  ['own ladders', GroupEdit, '1022', () => goods('1022', { stockCost: 9 }), () => goods('1022', { ladderPrice1: 9 })],
  ['a label', LabelDesigner, 'label-1', () => ({ hasDef: false }), () => ({ details: label })],
  [
    'organisations',
    CustomerEdit,
    '5003',
    () => ({ allAmount: 9 }),
    () => ({ orgRange: 1, organizationRelations: store }),
  ],
])(
  '%s that a colleague has changed are asked about before a save, and what changes by itself is not',
  async (...kind) => {
    const [, Edit, id, byItself, byColleague] = kind
    const save = async (changed: Changed, ...answers: Promise<unknown>[]) => {
      const page = new Edit(openScreen('/pages/x/add', { id }))
      await page.getData()
      const reply = { content: { formData: await changed } }
      await desk.order('on', { method: 'GET', path: `${id}/update`, merge: true, reply })
      await Promise.all([page.saveGoods(), ...answers])
      return overlay.toast
    }
    expect(await save(byColleague(), say(false))).toBe('')
    expect(await save(byItself())).toMatch('成功')
  },
)
