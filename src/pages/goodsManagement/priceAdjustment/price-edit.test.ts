import { beforeEach, expect, test, vi } from 'vitest'
import { getToday } from '@/common/date-helper'
import { $http } from '@/common/http'
import { getUserInfo } from '@/common/session'
import {
  APPROVE,
  type ExceptionDetails,
  type GoodsLine,
  READ_ONLY,
  SAVE,
  SAVED,
  type VoucherHeader,
} from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import ControlGood from '@/documents/goods/ControlGood.vue'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import SyncForm from '@/documents/sync/SyncForm.vue'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { type OrganisationRow, SelectCustomer, SelectGoods, SelectSupplier } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  openEditor,
  openLinePopup,
  pressKeys,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import { type AdjustableField, calculateProfitPercent } from './adjustable-fields'
import { priceGroups, SelectPriceGroups } from './changePrice/price-groups'
import { type LadderGroup, SelectCollections } from './ladder-groups'
import type LadderPriceAdjust from './ladderPriceAdjust/add'
import CollectionProducts from './ladderPriceAdjust/SortIndex.vue'
import type { PriceAdjustment } from './price-edit'
import type { PricePopup } from './price-popup'
import { getExceededPriceIncreaseLimit } from './purchase-popup'

const desk = useStandInServer()
/** Sets whether the user works for one store (1) or for all organisations (2). */
const workFor = (orgRange: 1 | 2) => storage.setJson('info', { ...getUserInfo(), orgRange })
beforeEach(() => workFor(2))

async function open(kind: string, query = {}): Promise<PriceAdjustment> {
  const page = await openEditor<PriceAdjustment>(`goodsManagement/priceAdjustment/${kind}`, query)
  await page.init()
  page.goAdd()
  return page
}
const lookUp = async (type: string, code = '100001') =>
  (await $http.get<{ content: GoodsLine[] }>('goods/goods/selectGoods', { code, type })).content!.content[0]!

/** Opens the popup for a product that is added as a new line. */
async function priced(page: PriceAdjustment, item?: GoodsLine) {
  return openLinePopup(page, item ?? (await lookUp(page.voucherType)))
}

test.each([
  [{ purchasePrice: 8, price: '10' }, 20, 25],
  [{ purchasePrice: 8, price: '', oldPrice: 10 }, 20, 25],
  [{ purchasePrice: 8, price: '0', oldPrice: 10 }, 0, -100],
  [{ purchasePrice: 0, oldPurchasePrice: 10, price: 8 }, -25, -20],
  [{ purchasePrice: 200, price: 175 }, -14, -13],
  [{ purchasePrice: 1.71, price: 2 }, 15, 17],
  [{ price: 9 }, 100, 0],
] satisfies [GoodsLine, number, number][])('%o: the margin is %i percent, the markup %i', (line, margin, markup) => {
  expect([calculateProfitPercent(line, 'price', 'margin'), calculateProfitPercent(line, 'price', 'markup')]).toEqual([
    margin,
    markup,
  ])
})

test.each<[string, AdjustableField, AdjustableField | undefined]>([
  ['retailPriceAdjust', 'price', 'pointVal'],
  ['vipPriceAdjust', 'vipPrice2', 'vipPointVal2'],
  ['wholesalePriceAdjust', 'wholesalePrice1', 'wholesalePointVal3'],
  ['deliveryPriceAdjust', 'deliveryPrice3', undefined],
  ['stairsPriceAdjust', 'ladderPrice1', 'ladderPoint1'],
  ['wxPrice', 'wxPrice', undefined],
  ['points', 'vipPrice', undefined],
])('%s: a typed price is saved, applied by the approval, and shown again', async (kind, price, rate) => {
  const page = await open(kind)
  const goods = await lookUp(page.voucherType)
  const popup = await priced(page, goods)
  await typeIntoField(popup, price, '1234')
  if (rate) await typeIntoField(popup, rate, '150')
  await Promise.all([popup.changeValue('enter'), popup.changeValue('enter')])
  expect(page.tableData).toHaveLength(1)
  const [line] = page.tableData
  const old = `old${price.charAt(0).toUpperCase()}${price.slice(1)}` as keyof GoodsLine
  expect(line).toMatchObject({ [price]: '1234', [old]: goods[price], goodsId: goods.id, ...(rate && { [rate]: 100 }) })
  expect(line).not.toHaveProperty('id')

  await page.saveOrder(SAVE)
  expect([page.state, overlay.toast]).toEqual([SAVED, '保存成功'])
  const [{ body }] = (await desk.getRequests('vouchers/create')).slice(-1) as [{ body: { voucher: object } }]
  expect(body.voucher).toMatchObject({ orgRange: 2, effectiveMode: 'IMMEDIATELY', havePurchasePrice: false })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(page.state).toBe(READ_ONLY)
  expect(Number((await lookUp(page.voucherType))[price])).toBe(1234)
  const again = await open(kind, { id: page.selectId, show: '1' })
  expect(JSON.stringify(again.getExtraColumnTexts(again.tableData[0]!))).toContain('1234.00')
})

test('without a new price, the margin is calculated from the old one, even if the server sends "0.00" as the new price', async () => {
  const page = await open('wholesalePriceAdjust')
  const popup = await priced(page)
  await popup.changeValue('enter')
  await page.saveOrder(SAVE)
  const details = [
    { ...page.tableData[0], purchasePrice: '8.00', wholesalePrice2: '0.00', oldWholesalePrice2: '10.00' },
  ]
  await desk.sendCommand('on', { path: '/update', merge: true, reply: { content: { details } } })
  const again = await open('wholesalePriceAdjust', { id: page.selectId })
  const level = openLinePopup(again, again.tableData[0]!)
  expect(level.getProfitNote('wholesalePrice2')).toBe('（20%）')
  await typeIntoField(level, 'wholesalePrice2', '0')
  expect(level.getProfitNote('wholesalePrice2')).toBe('（0%）')
})

test('the first key replaces a price, even if the popup was just opened, and all typed decimals are shown', async () => {
  const page = await open('vipPriceAdjust')
  const popup = await priced(page, { ...(await lookUp(page.voucherType)), vipPrice3: null })
  popup.focusInitialField()
  await pressKeys(popup, '5.425')
  const tap = (key: AdjustableField) => popup.bindFocus(popup.visibleFields.find(field => field.key === key)!)
  tap('vipPrice2')
  await pressKeys(popup, '6.5')
  tap('vipPrice3')
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ vipPrice: '5.425', vipPrice2: '6.5' }])
  expect(page.getExtraColumnTexts(page.tableData[0]!).map(({ right }) => right)).toEqual(['5.425', '6.50', '0.00'])
  expect(page.getExtraColumnTexts({ vipPrice: '16.9000' })[0]?.right).toBe('16.90')
})

test('prices of 0 or below the purchase price need a confirmation or are rejected; an approval updates the devices', async () => {
  const page = await open('retailPriceAdjust')
  const goods = await lookUp(page.voucherType)
  page.tableData = [goods, { ...goods, price: '0', purchasePrice: 0 }, { ...goods, price: '5', purchasePrice: 8 }]
  page.form.remark = '春节'
  const message = '第2行商品零售价为0，第3行商品进货价大于零售价'
  const [, question] = await Promise.all([page.saveOrder(SAVE), answerQuestion(false)])
  expect([question, page.form.remark, page.selectId]).toEqual([`${message}，是否继续保存？`, '春节', ''])
  page.settingForm.goodsValidPrice = true
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.selectId]).toEqual(['第3行商品进货价大于零售价', ''])
  page.settingForm.goodsValidPrice = false
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect([page.form.remark, page.state]).toEqual([`${message}，春节`, SAVED])
  // Once the prices are corrected, the app removes its warnings from the remark.
  page.form.remark += '3号店长同意'
  await page.apply({ lines: page.tableData.map(line => ({ ...line, price: '9' })) })
  await page.saveOrder(SAVE)
  expect([page.form.remark, page.state]).toEqual(['春节3号店长同意', SAVED])
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(await answerDialog(SyncForm)).toMatchObject({ voucherId: page.selectId, mode: 'startAtOnce' })

  // If the server approves in a background task, the app doesn't update the devices.
  const asked = (await desk.getRequests('getSyncDatas')).length
  const last = await open('retailPriceAdjust')
  last.tableData = [goods]
  await last.saveOrder(SAVE)
  await desk.sendCommand('task', { polls: 0, on: 'audit' })
  // The task's result has other field names for the organisations.
  const order = { orgRange: 1, merchants: [{ id: '111', merchantNo: '0001', merchantName: '人民路店' }] }
  await desk.sendCommand('on', { path: 'fetchTaskProcess', reply: { content: { order } }, merge: true })
  await Promise.all([last.saveOrder(APPROVE), answerQuestion(true)])
  expect([last.state, (await desk.getRequests('getSyncDatas')).length]).toEqual([READ_ONLY, asked])
  last.form.hasAll = false
  expect(last.headerRows[0]?.getNotes?.(last)).toEqual(['1.人民路店（0001）'])
})

/** Tells the stand-in server to send the document with this state in the next response. */
const still = (state: string, more = {}) => ({
  path: '/update',
  reply: { content: { voucher: { state: { key: state } }, ...more } },
  merge: true,
})
const [noAnswer, noLoad] = [
  { path: '/audit', drop: true },
  { path: '/update', refuse: true },
]
const approve = (page: PriceAdjustment) => Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
test.each<[string, object[], ((page: PriceAdjustment) => Promise<unknown>)?]>([
  ['the response is lost', [noAnswer]],
  ['the document cannot be loaded afterwards', [noLoad], page => page.init()],
  ['the response is lost and the document cannot be loaded', [noAnswer, noLoad], page => page.init()],
  ['the response is lost and the server has not approved yet', [noAnswer, still('NOAUDIT')], approve],
  [
    'the server rejects a second approval because it has carried out the first',
    [noAnswer, still('NOAUDIT'), still('NOAUDIT')],
    page => Promise.all([page.saveOrder(APPROVE), answerQuestion(true).then(() => answerQuestion(true))]),
  ],
  [
    'the server carries out the approval before the user can save another change',
    [noAnswer, still('NOAUDIT')],
    async page => {
      page.editGood(0, { ...page.tableData[0], price: '7' })
      await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
      expect(page.showsReadOnlyDraft).toBe(true)
    },
  ],
])('an approval updates the devices in the stores exactly once, even if %s', async (_, lost, goesOn) => {
  const page = await open('retailPriceAdjust')
  page.tableData = [await lookUp(page.voucherType)]
  await page.saveOrder(SAVE)
  const approved = page.saveOrder(APPROVE)
  const question = await waitForDialog(QuestionDialog)
  for (const answer of lost) await desk.sendCommand('on', answer)
  question.close(true)
  await approved
  const asked = () => desk.getRequests('getSyncDatas')
  if (goesOn) expect(await asked()).toEqual([])
  await goesOn?.(page)
  expect(await answerDialog(SyncForm)).toMatchObject({ voucherId: page.selectId, mode: 'startAtOnce' })
  await page.init()
  expect(await asked()).toHaveLength(1)
})

test.each([{ drop: true }, { refuse: true }])(
  'after an approval, the user is told if the shelf labels were not updated: %o',
  async how => {
    const page = await open('retailPriceAdjust')
    page.tableData = [await lookUp(page.voucherType)]
    await page.saveOrder(SAVE)
    await desk.sendCommand('on', { path: 'getSyncDatas', ...how })
    await approve(page)
    await vi.waitFor(() => expect(overlay.toast).toMatch(/^单据已审核.*未下发.*同步/))
    expect(page.state).toBe(READ_ONLY)
  },
)

test('if several users must approve a price, only the last approval updates the devices', async () => {
  const voucherType = 'SL_GOODS_ADJUST_PRICE_SALE_PRICE'
  const details = [await lookUp(voucherType)]
  const view = async (merchantId: string) => {
    const { id } = await desk.sendCommand('document', { voucherType, voucher: { merchantId }, details })
    return open('retailPriceAdjust', { id, show: '1' })
  }
  const decide = (page: PriceAdjustment, state = 1) =>
    Promise.all([page.getFooterButtons().at(-1)!.run(), answerDialog(AuditLogs, { state, refuseReason: '太低' })])
  // Documents of the head office need two approvals.
  const first = await view('100')
  await decide(first)
  expect(first.form.state).toBe('REVIEW')
  await desk.sendCommand('on', still('AUDIT'))
  await first.init()
  expect([first.stateLabel.text, await desk.getRequests('getSyncDatas')]).toEqual(['已审核', []])

  // If a colleague approves a document that this user has rejected, the app of this user doesn't update the devices.
  const turn = { isMultiAudit: true, isNextAudit: true }
  await desk.sendCommand('on', { ...still('REVIEW', turn), times: 2 })
  const rejected = await view('111')
  await desk.sendCommand('on', noAnswer)
  await desk.sendCommand('on', still('AUDIT'))
  await decide(rejected, 2)
  expect([rejected.stateLabel.text, await desk.getRequests('getSyncDatas')]).toEqual(['已审核', []])

  // As long as it is still the user's turn, the server hasn't carried out their approval yet.
  await desk.sendCommand('on', { ...still('REVIEW', turn), times: 3 })
  const last = await view('111')
  await desk.sendCommand('on', noAnswer)
  await decide(last)
  expect([last.isUsersTurnToApprove, await desk.getRequests('getSyncDatas')]).toEqual([true, []])
  await last.init()
  expect(await answerDialog(SyncForm)).toMatchObject({ voucherId: last.selectId, mode: 'startAtOnce' })
})

test.each([
  [{ oldPurchasePrice: 8, purchasePrice: '9.6' }, undefined],
  [{ oldPurchasePrice: 8, purchasePrice: '9.61' }, 20],
  [{ oldPurchasePrice: 9, purchasePrice: '10' }, undefined],
  [{ oldPurchasePrice: 0, purchasePrice: '99' }, undefined],
  [{ oldPurchasePrice: 8, purchasePrice: '99', hasFresh: true }, undefined],
] satisfies [GoodsLine, number | undefined][])('%o exceeds this maximum rise in percent: %s', (line, rise) => {
  expect(getExceededPriceIncreaseLimit(line, { improveNormalAdjustPrice: 20, improveAdjustPrice: 0 })).toBe(rise)
})

test('a typed purchase price can only rise as far as the settings allow; a chosen supplier brings another price', async () => {
  const page = await open('purchasePriceAdjust')
  const popup = await priced(page)
  await typeIntoField(popup, 'purchasePrice', '6', 'enter')
  expect([overlay.toast, popup.goodMsg.purchasePrice]).toEqual(['该商品的采购单价高于进货价调整比例20%', 4.2])
  const supplier = {
    id: '7',
    supplierId: '2003',
    supplierNo: 'G0003',
    supplierName: '金穗日化有限公司',
    supplierType: { key: 'CONSIGNMENT' },
    purchasePrice: 9,
  }
  const choiceOf = (popup: PricePopup) => popup.getLineTexts().find(({ label }) => label === '供应商')!
  const choice = choiceOf(popup)
  /** Chooses a supplier with a price of 50, then one without a price. */
  const change = async (popup: PricePopup) => {
    for (const purchasePrice of [50, null]) {
      await Promise.all([
        popup.openPicker(choiceOf(popup)),
        answerDialog(SelectSupplier, { ...supplier, purchasePrice }),
      ])
    }
    return popup
  }
  // If a typed price is too high, choosing a supplier without a price resets it. It doesn't return with the next supplier either.
  overlay.toast = ''
  await typeIntoField(popup, 'purchasePrice', '6')
  await Promise.all([popup.openPicker(choice), answerDialog(SelectSupplier, { ...supplier, purchasePrice: null })])
  expect([overlay.toast, popup.goodMsg.purchasePrice]).toEqual(['该商品的采购单价高于进货价调整比例20%', 4.2])
  expect((await change(popup)).goodMsg.purchasePrice).toBe(4.2)
  const [, asked] = await Promise.all([popup.openPicker(choice), answerDialog(SelectSupplier, supplier)])
  expect(asked).toEqual({ type: 'tiaojia', orgRange: 2, goodId: '1001', orgId: '' })
  // If the user types the supplier's price once more, it still isn't too high.
  await typeIntoField(popup, 'purchasePrice', '9.0')
  await Promise.all([popup.openPicker(choice), answerDialog(SelectSupplier, supplier)])
  expect(popup.goodMsg.ownPrice).toBe('9.0')
  // The next key replaces the supplier's price.
  await pressKeys(popup, '4.5')
  expect(popup.goodMsg.purchasePrice).toBe('4.5')
  // A supplier without a price leaves the typed one, whether the server sends null or 0.
  for (const purchasePrice of [null, '0.00']) {
    await Promise.all([popup.openPicker(choice), answerDialog(SelectSupplier, { ...supplier, purchasePrice })])
    expect(popup.goodMsg).toMatchObject({ supplierId: '2003', purchasePrice: '4.5' })
  }
  // This is also true if the previous supplier had a price.
  expect((await change(popup)).goodMsg.purchasePrice).toBe('4.5')
  await Promise.all([popup.openPicker(choice), answerDialog(SelectSupplier, supplier)])
  // If the user clears the field, the supplier's price returns.
  for (const text of ['', 'enter']) await popup.changeValue(text)
  const { id: _, ...fields } = supplier
  expect(page.tableData).toMatchObject([{ ...fields, supplierType: 'CONSIGNMENT', oldPurchasePrice: 4.2 }])
  const again = openLinePopup(page, page.tableData[0]!)
  await Promise.all([
    again.openPicker(choiceOf(again)),
    answerDialog(SelectSupplier, { ...supplier, purchasePrice: null }),
  ])
  expect(again.goodMsg.purchasePrice).toBe('4.5')
  const leased = await priced(page, { ...(await lookUp(page.voucherType)), sellWay: 'LEASE' })
  expect(choiceOf(leased).openPicker).toBeUndefined()
  const unpriced = await change(await priced(page, { ...(await lookUp(page.voucherType)), purchasePrice: null }))
  expect(unpriced.goodMsg.purchasePrice).toBe(0)
  // The price of a loaded line doesn't count as typed, so the maximum rise doesn't apply.
  page.tableData = page.tableData.map(({ ownPrice, ...line }) => line)
  for (const purchasePrice of [50, null]) {
    const loaded = openLinePopup(page, page.tableData[0]!)
    await Promise.all([
      loaded.openPicker(choiceOf(loaded)),
      answerDialog(SelectSupplier, { ...supplier, purchasePrice }),
    ])
    await loaded.changeValue('enter')
  }
  expect(page.tableData).toMatchObject([{ purchasePrice: 9 }])
  const [, question] = await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect([question, page.state]).toEqual(['第1行商品进货价大于零售价，是否继续保存？', SAVED])
  expect(page.getExtraColumnTexts(page.tableData[0]!)).toEqual([
    { left: '金穗日化有限公司' },
    { left: '进货价：', middle: '4.20', right: '9.00' },
  ])
})

test('a document for several kinds of prices only shows and checks the chosen kinds', async () => {
  await desk.sendCommand('on', { path: 'create', merge: true, reply: { content: { voucher: { haveVipPrice: true } } } })
  const page = await open('changePrice')
  expect([page.hasEntry, overlay.toast]).toEqual([true, '请选择调价范围'])
  const range = page.headerRows.find(({ label }) => label === '调价范围')!
  const choose = (...names: string[]) =>
    Promise.all([
      page.selectDkRow(range),
      answerDialog(
        SelectPriceGroups,
        priceGroups.filter(({ name }) => names.includes(name)),
      ),
    ])
  await choose('调整零售价', '调整积分')
  expect(range.getNotes?.(page)).toEqual(['1.调整零售价', '2.调整积分'])
  page.goAdd()
  const popup = await priced(page)
  expect(popup.visibleFields.map(({ key }) => key)).toEqual([
    ...['purchasePrice', 'price', 'pointVal', 'specialPointVal'],
    ...['vipPoint', 'vipPoint2', 'vipPoint3'],
  ])
  const typed = (range: (typeof priceGroups)[number]) => range.popupFields.map(row => row(popup).key)
  const untyped = priceGroups.filter(
    range => range.popupFields.length > 0 && range.pricesInLineList.some(({ field }) => !typed(range).includes(field)),
  )
  expect(untyped).toEqual([])
  popup.focusInitialField()
  await pressKeys(popup, '0')
  await popup.changeValue('enter')
  await Promise.all([page.saveOrder(SAVE), answerQuestion(false)])
  // If the user chooses other kinds, the lines keep the values of the previous ones.
  await choose('调整会员价')
  expect([page.tableData[0]?.price, page.getExtraColumnTexts(page.tableData[0]!).length]).toEqual(['0', 3])
  await page.saveOrder(SAVE)
  expect(page.state).toBe(SAVED)
  const again = await open('changePrice', { id: page.selectId })
  expect(again.form).toMatchObject({ haveVipPrice: true, haveSalePrice: false })
  // These values are sent with the lines, but the approval doesn't apply them.
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.state, (await lookUp(page.voucherType)).price]).toEqual([READ_ONLY, 5.7])
})

test.each<[changes: string[], sellWay: string, typesCosts: boolean, AdjustableField | '']>([
  [['havePurchasePrice', 'haveSalePrice'], 'NORMAL', true, 'purchasePrice'],
  [['havePurchasePrice', 'haveSalePrice'], 'LEASE', true, ''],
  [['havePurchasePrice', 'haveSalePrice'], 'NORMAL', false, 'price'],
  [['haveSalePrice'], 'NORMAL', true, 'price'],
  [['haveLadderPrice'], 'NORMAL', true, 'ladderPrice1'],
])('changing %j of a %s product (purchase prices editable: %s) starts in the field %j', async (...one) => {
  const [changes, sellWay, typesCosts, figure] = one
  const page = await open('changePrice')
  Object.assign(page.form, Object.fromEntries(changes.map(kind => [kind, true])))
  Object.assign(page.settingForm, { improveAdjustEnable: false, improveNormalAdjustEnable: typesCosts })
  const popup = await priced(page, { ...(await lookUp(page.voucherType)), sellWay })
  popup.focusInitialField()
  await pressKeys(popup, '3')
  // If the user has typed while no field had the focus, Enter doesn't confirm the line yet.
  expect([popup.focusKey, (await popup.changeValue('enter')) !== undefined]).toEqual([figure, figure !== ''])
})

test('chosen organisations are sent, cannot be changed once there are lines, and decide which rates are shown', async () => {
  const page = await open('vipPriceAdjust')
  const popup = await priced(page)
  const rates = () => popup.visibleFields.find(({ key }) => key === 'vipPointVal')?.format(10)
  expect(rates()).toBe('10%')
  const shop = { id: '111', merchantId: '111', no: '0001', name: '人民路店' } as OrganisationRow
  await page.apply({ header: { hasAll: false, merchants: [] } })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.hasEntry, page.fieldToHighlight]).toEqual(['请选择调价机构', true, 'hasAll'])
  await page.apply({ header: { merchants: [shop] } })
  // If the document applies to all organisations, products are looked up without an organisation, even if some were chosen before.
  const asked = [true, false].map(
    hasAll => Object.assign(page.form, { hasAll }) && page.getProductPickerFilters().orgId,
  )
  expect(asked).toEqual([undefined, '111'])
  page.goAdd()
  expect(rates()).toBe('--')
  page.form.merchants = [shop, { ...shop, merchantId: '112' }]
  expect(rates()).toBe('10%')
  page.form.merchants = [shop]
  const [range] = page.headerRows
  expect([range?.isEnabled?.(page), range?.getNotes?.(page)]).toEqual([true, ['1.人民路店（0001）']])
  await popup.changeValue('enter')
  expect(range?.isEnabled?.(page)).toBe(false)

  // A product can be picked from the catalogue only once. If it is scanned again, the user is asked, because it would have two prices.
  const goods = await lookUp(page.voucherType)
  expect([await page.confirmAddingFromPicker(goods), overlay.toast]).toEqual([false, `${goods.name},当前商品已存在`])
  void page.getScanGoods('100001')
  expect(await answerQuestion(false)).toBe('当前商品已存在,您确定要添加吗?')
  // After a save, the server may return the organisation with other field names and another id. The next save must still send the same one.
  const merchants = [{ id: '90071', merchantId: '111', merchantNo: '0001', merchantName: '人民路店' }]
  await desk.sendCommand('on', {
    path: '/update',
    times: 2,
    merge: true,
    reply: { content: { voucher: { merchants } } },
  })
  await page.saveOrder(SAVE)
  await page.saveOrder(SAVE)
  const again = await open('vipPriceAdjust', { id: page.selectId })
  expect(again.form).toMatchObject({ hasAll: false, orgRange: 1, orderInfos: [{ id: '111', no: '0001' }] })
  expect(again.form.merchants).toMatchObject([shop])
})

const kinds = [
  ...['changePrice', 'deliveryPriceAdjust', 'ladderPriceAdjust', 'points', 'purchasePriceAdjust', 'retailPriceAdjust'],
  ...['stairsPriceAdjust', 'vipPriceAdjust', 'wholesalePriceAdjust', 'wxPrice'],
]
test.each(kinds)('%s: a new document only starts with all organisations if the user may choose them', async kind => {
  const begins = async (orgRange: 1 | 2) => {
    workFor(orgRange)
    const page = await openEditor<PriceAdjustment>(`goodsManagement/priceAdjustment/${kind}`)
    await page.init()
    page.goAdd()
    return [page.form.hasAll, overlay.toast === '请选择调价机构']
  }
  expect([await begins(2), await begins(1)]).toEqual([
    [true, false],
    [false, true],
  ])
  // A stored document for all organisations stays one, whoever opens it.
  const { voucherType } = await openEditor<PriceAdjustment>(`goodsManagement/priceAdjustment/${kind}`)
  const { id } = await desk.sendCommand('document', { voucherType, voucher: { orgRange: 2 }, details: [] })
  expect((await open(kind, { id })).form.hasAll).toBe(true)
})

test('the user is asked before prices that were looked up for one organisation apply to others', async () => {
  const page = await open('wxPrice')
  const goods = await lookUp(page.voucherType)
  const [one, other, third] = ['111', '112', '113'].map(id => ({ id: `s${id}`, merchantId: id })) as OrganisationRow[]
  /** Changes the organisations of the document. Returns whether the app asked a question. */
  async function choose(header: VoucherHeader, agrees = true, doubts = '未修改的价格仍为原机构的价格') {
    const applied = page.apply({ header })
    await Promise.resolve()
    const asks = dialogs.length > 0
    if (asks) expect(await answerQuestion(agrees)).toBe(`${doubts}，是否继续?`)
    expect(await applied).toBe(!asks || agrees)
    return asks
  }
  async function enter(find: () => Promise<void>, ...keys: string[]) {
    const found = find()
    const popup = (await answerDialog(ControlGood)).popup as PricePopup
    await found
    popup.setInitialValues()
    await typeIntoField(popup, 'wxPrice', ...keys, 'enter')
  }
  const pick = async () => void (await Promise.all([page.selectGoods(), answerDialog(SelectGoods, goods)]))

  expect(await choose({ hasAll: false, merchants: [one!] })).toBe(false)
  await enter(pick)
  expect(await choose({ merchants: [other!] }, false)).toBe(true)
  expect(page.form.merchants).toEqual([one])
  expect(await choose({ merchants: [{ ...one!, id: 'of a saved document' }] })).toBe(false)
  expect(await choose({ merchants: [other!, one!] })).toBe(true)
  expect(await choose({ merchants: [other!] })).toBe(true)
  expect(await choose({ merchants: [one!] })).toBe(false)
  // A single wrong tap can switch from chosen organisations to all of them, so there is a question.
  const widens = '已选择的1个机构将改为所有机构'
  expect(await choose({ hasAll: true }, true, `${widens}，未修改的价格仍为原机构的价格`)).toBe(true)
  expect(await choose({ hasAll: false })).toBe(false)

  // A typed price is meant for all organisations of the document, so there is no question.
  page.tableData = []
  await enter(pick, '9')
  expect(await choose({ merchants: [other!, third!] })).toBe(false)
  // If several organisations are chosen, a scan loads the general prices.
  await enter(() => page.getScanGoods('100002'))
  expect(await choose({ merchants: [other!] })).toBe(true)
  expect(await choose({ hasAll: true }, true, widens)).toBe(true)

  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).at(-1)!
  expect(body.details[1]).not.toHaveProperty('pricedFor')
  expect(body.voucher).toMatchObject({ orgRange: 2, orderInfos: [{ id: '112' }] })
  expect(await choose({ hasAll: false })).toBe(true)

  // In a stored document for several organisations, nobody knows which one the prices were looked up for.
  const voucher = { orgRange: 1, merchants: [one, other] }
  const details = [{ ...goods, oldWxPrice: goods.wxPrice }]
  const { id } = await desk.sendCommand('document', { voucherType: page.voucherType, voucher, details })
  const stored = await open('wxPrice', { id })
  const applied = stored.apply({ header: { merchants: [one!] } })
  expect(await answerQuestion(true)).toBe('未修改的价格仍为原机构的价格，是否继续?')
  await applied
})

test.each<[string, GoodsLine, boolean]>([
  ['retailPriceAdjust', {}, false],
  ['retailPriceAdjust', { sellWay: 'JOINT_VENTURE' }, true],
  ['retailPriceAdjust', { sellWay: 'CONSIGNMENT_POINT', pointVal: 12 }, true],
  ['retailPriceAdjust', { sellWay: 'JOINT_VENTURE', smallGoodsId: '9' }, false],
  ['retailPriceAdjust', { sellWay: 'JOINT_VENTURE', pointVal: 0, specialPointVal: '0.00' }, false],
  ['wxPrice', { wxPrice: undefined }, false],
])('%s with %o: after a typed price, choosing other organisations needs a question: %s', async (kind, more, asks) => {
  const page = await open(kind)
  const popup = await priced(page, { ...(await lookUp(page.voucherType)), ...more })
  await typeIntoField(popup, page.editableLineFields[0]!, '9', 'enter')
  const applied = page.apply({ header: { hasAll: false, merchants: [{ id: '111' }] as OrganisationRow[] } })
  await Promise.resolve()
  expect(dialogs).toHaveLength(asks ? 1 : 0)
  if (asks) await answerQuestion(true)
  await applied
})

test.each(['priceAdjustment/retailPriceAdjust', 'priceAdjustment/wxPrice', 'deductionRateChange'])(
  '%s: a document saved with immediate effect can still get a later date, which is final after the next save',
  async folder => {
    const page = await openEditor<PriceAdjustment>(`goodsManagement/${folder}`)
    await page.init()
    await (await priced(page)).changeValue('enter')
    const isOpen = () => page.headerRows.find(({ label }) => label === '生效日期')?.isEnabled?.(page)
    await page.saveOrder(SAVE)
    const atOnce = isOpen()
    await page.apply({ header: { effectiveMode: 'DELAYED' } })
    const later = isOpen()
    await page.saveOrder(SAVE)
    expect([page.state, atOnce, later, isOpen()]).toEqual([SAVED, false, true, false])
  },
)

test.each([...kinds.map(kind => `priceAdjustment/${kind}`), 'deductionRateChange'])(
  '%s: immediate prices need no effective date, and for delayed prices, a missing or past date can be replaced, in some documents also a later one',
  async name => {
    const folder = `goodsManagement/${name}`
    const { voucherType } = await openEditor(folder)
    const details = [{ goodsId: '1001', goodsItemId: '1001' }]
    for (const saved of ['IMMEDIATELY', 'DELAYED']) {
      for (const effectiveTime of [null, '2020-01-01', getToday()]) {
        const voucher = { orgRange: 2, effectiveMode: saved, effectiveTime, havePoint: true }
        const { id } = await desk.sendCommand('document', { voucherType, voucher, details })
        const page = await openEditor<PriceAdjustment>(folder, { id })
        await page.init()
        await page.apply({ header: { effectiveMode: 'DELAYED' } })
        const isOpen = page.headerRows.find(({ field }) => field === 'effectiveTime')?.isEnabled?.(page)
        await page.apply({ header: { effectiveMode: 'IMMEDIATELY' } })
        page.goAdd()
        const isDateFinal = /wxPrice|retail|deduction/.test(name) && saved === 'DELAYED' && effectiveTime === getToday()
        expect([saved, effectiveTime, isOpen, page.hasEntry]).toEqual([saved, effectiveTime, !isDateFinal, false])
      }
    }
  },
)

test('delayed prices need a new date if the old one has passed, for example in a draft from yesterday', async () => {
  const page = await openEditor<PriceAdjustment>('goodsManagement/priceAdjustment/vipPriceAdjust')
  await page.init()
  const asks = async (effectiveMode: string) => {
    await page.apply({ header: { effectiveMode } })
    page.goAdd()
    const shown = page.headerRows.find(({ field }) => field === 'effectiveTime')?.getValue?.(page)
    return page.hasEntry && shown === ''
  }
  const asked = []
  for (const effectiveTime of ['2020-01-01', getToday()]) {
    page.restoreDraft({ ...page.form, effectiveMode: 'IMMEDIATELY', effectiveTime }, [{ goodsId: '1001' }], false)
    asked.push([page.hasEntry, await asks('DELAYED'), await asks('IMMEDIATELY')])
  }
  expect(asked).toEqual([
    [false, true, false],
    [false, false, false],
  ])
})

test('immediate deduction rates need no date, scans only search the lines once organisations are chosen, and saved rates are final', async () => {
  const page = await openEditor<PriceAdjustment>('goodsManagement/deductionRateChange')
  await page.init()
  await page.apply({ header: { effectiveTime: '' } })
  page.goAdd()
  void page.getScanGoods('100001')
  const popup = (await answerDialog(ControlGood)).popup as PricePopup
  popup.setInitialValues()
  await typeIntoField(popup, 'pointVal', '150', 'enter')
  expect(page.tableData[0]).toMatchObject({ pointVal: '150', oldPointVal: 12, updateMasterWay: 0 })
  await page.apply({ header: { hasAll: false } })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请选择变更机构')
  await page.apply({ header: { merchants: [{ id: '111', no: '0001', name: '人民路店' }] as OrganisationRow[] } })
  void page.getScanGoods('0001')
  await vi.waitFor(() => expect(dialogs).toHaveLength(1))
  dialogs[0]?.close()
  await page.saveOrder(SAVE)
  expect([page.state, page.isProductPickerHidden]).toEqual([SAVED, true])
  const saved = page.control({ item: page.tableData[0]!, type: 'edit', index: 0 })
  expect(saved.visibleFields.filter(({ isEditable }) => isEditable)).toEqual([])
  // If the rates were saved with immediate effect and are now delayed, the user can choose the date, whatever date was saved.
  await desk.sendCommand('on', {
    path: '/update',
    merge: true,
    reply: { content: { voucher: { effectiveTime: getToday() } } },
  })
  const later = await openEditor<PriceAdjustment>('goodsManagement/deductionRateChange', { id: page.selectId })
  await later.init()
  await later.apply({ header: { effectiveMode: 'DELAYED' } })
  const date = later.headerRows.find(({ label }) => label === '生效日期')
  expect([date?.isEnabled?.(later), later.headerRows[0]?.options?.[0]?.isDisabled]).toEqual([true, false])
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect((await lookUp(page.voucherType)).pointVal).toBe(150)
})

test('deduction rates saved for all organisations can still be limited to some, which are final after the next save', async () => {
  const page = await openEditor<PriceAdjustment>('goodsManagement/deductionRateChange')
  await page.init()
  await (await priced(page)).changeValue('enter')
  await page.saveOrder(SAVE)
  const [range] = page.headerRows
  const canChoose = () => range?.buttons?.[0]?.isShown?.(page)
  expect(canChoose()).toBe(false)
  await page.apply({ header: { hasAll: false } })
  const before = canChoose()
  await page.apply({ header: { merchants: [{ id: '111', no: '0001', name: '人民路店' }] as OrganisationRow[] } })
  await page.saveOrder(SAVE)
  expect([before, page.state, canChoose()]).toEqual([true, SAVED, false])
})

test('a user who can only view a document sees all of its rates, but cannot change them', async () => {
  const page = await openEditor<PriceAdjustment>('goodsManagement/deductionRateChange')
  await page.init()
  const choose = (id: string) =>
    page.selectDkRow(page.headerRows.find(({ label }) => label === '供应商')!).then(() => page.form.supplierId === id)
  await Promise.all([choose('2001'), answerDialog(SelectSupplier, { id: '2001', name: '云岭' })])
  page.goAdd()
  await typeIntoField(await priced(page), 'vipPointVal3', '33', 'enter')
  // Another supplier has other products, so the lines would be removed.
  const [, , question] = await Promise.all([
    choose('2002'),
    answerDialog(SelectSupplier, { id: '2002', name: '粮油' }),
    answerQuestion(false),
  ])
  expect([question, page.form.supplierId]).toEqual(['切换供应商会清空单据明细，是否确认切换?', '2001'])
  await page.saveOrder(SAVE)

  const reader = await openEditor<PriceAdjustment>('goodsManagement/deductionRateChange', {
    id: page.selectId,
    show: '1',
  })
  await reader.init()
  const { tableData } = reader
  void reader.operateGoods({ item: tableData[0]!, type: 'edit', index: 0 })
  const popup = (await waitForDialog(ControlGood)).props.popup as PricePopup
  const rate = popup.visibleFields.find(({ key }) => key === 'vipPointVal3')
  expect([rate?.format(popup.goodMsg.vipPointVal3), rate?.isEditable]).toEqual(['33', false])
  expect(await popup.changeValue('enter')).toBeDefined()
  expect([reader.tableData, reader.state]).toEqual([tableData, READ_ONLY])
})

test('a product shows its package size, its unit, and the kind of contract with its supplier', async () => {
  const page = await open('vipPriceAdjust')
  const goods = { goodsId: '1', no: 'G1', code: '6901', unit: '箱', ratio: '12.0000' }
  const getLastDetail = (key: string) => page.getProductDetails({ ...goods, sellWay: { key } as never }).at(-1)
  expect(['JOINT_VENTURE', 'LEASE', 'NORMAL'].map(getLastDetail)).toEqual(['(12)箱(联)', '(12)箱(联)', '(12)箱(购)'])
})

test('users who may not see purchase prices see neither these nor margins, but do see the price that the document changes', async () => {
  const page = await open('vipPriceAdjust')
  const popup = await priced(page)
  const shown = () => [
    popup.getLineTexts().map(({ text }) => text),
    popup.visibleFields[0]?.note,
    popup.visibleFields[0]?.format(5),
  ]
  expect(shown()).toEqual([['4.28', '4.20', '4.137'], '（23%）', '5.00'])
  storage.setJson('info', { ...getUserInfo(), excludePrices: ['COST_PRICE', 'PURCHASE_PRICE'] })
  expect(shown()).toEqual([['--', '--', '--'], '（--）', '5.00'])

  const several = await openEditor<PriceAdjustment>('goodsManagement/priceAdjustment/changePrice')
  await several.init()
  const cost = async (havePurchasePrice: boolean) => {
    await several.apply({ header: { havePurchasePrice } })
    const figure = (await priced(several)).visibleFields[0]
    return [figure?.label, figure?.format(4.2), figure?.isEditable]
  }
  expect(await cost(false)).toEqual(['现进货价', '--', false])
  expect(await cost(true)).toEqual(['现进货价（  4.20）', '4.20', true])
})

test.each(['purchasePriceAdjust', 'changePrice'])('%s rejects purchase prices above the retail price', async kind => {
  const settings = { goodsValidPrice: 'true', improveNormalAdjustPrice: '0', hasUpdateGoodsDef: 'false' }
  const page = await openEditor<PriceAdjustment>(`goodsManagement/priceAdjustment/${kind}`)
  await desk.sendCommand('settings', { voucherType: page.voucherType, settings })
  await page.init()
  await page.apply({ header: { havePurchasePrice: true } })
  page.goAdd()
  await typeIntoField(await priced(page), 'purchasePrice', '99', 'enter')
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.form.updateGoods]).toEqual(['第1行商品进货价大于零售价', false])
})

test.each([
  ['purchasePriceAdjust', 0],
  ['changePrice', 1],
])(
  '%s: after a switch to all organisations, the document still contains this number of chosen ones: %i',
  async (kind, count) => {
    const page = await open(kind)
    await page.apply({ header: { hasAll: false, merchants: [{ id: '111' }] as OrganisationRow[] } })
    await Promise.all([page.apply({ header: { hasAll: true } }), answerQuestion(true)])
    expect(page.form.merchants).toHaveLength(count)
  },
)

test('each price is next to its deduction rate, whatever else the document changes', async () => {
  const page = await openEditor<PriceAdjustment>('goodsManagement/priceAdjustment/changePrice')
  await page.init()
  await page.apply({ header: Object.fromEntries(priceGroups.map(({ value }) => [value, true])) })
  const popup = await priced(page)
  // Each row has space for two fields. Fields with `first` start a new row.
  const rows: string[][] = []
  for (const { key, isFirstInRow } of popup.visibleFields) {
    const row = rows.at(-1)
    if (!row || isFirstInRow || row.length === 2) rows.push([key])
    else row.push(key)
  }
  expect(rows).toEqual(
    expect.arrayContaining([
      ['price', 'pointVal'],
      ['vipPrice2', 'vipPointVal2'],
      ['wholesalePrice3', 'wholesalePointVal3'],
      ['ladderPoint3'],
    ]),
  )
})

test('collections have two quantity tiers unless the server sends another number', async () => {
  for (const [goodsLadderLevel, levels] of [
    ['0', 2],
    [0, 2],
    ['', 2],
    [null, 2],
    ['1', 1],
  ] as const) {
    const settings = { goodsLadderLevel }
    await desk.sendCommand('on', { path: 'vouchers/create', reply: { content: { settings } }, merge: true })
    const page = await openEditor<LadderPriceAdjust>('goodsManagement/priceAdjustment/ladderPriceAdjust')
    await page.init()
    expect([goodsLadderLevel, page.popupFields.length]).toEqual([goodsLadderLevel, 3 * levels])
  }
})

test('collections: prices are changed by tier, own prices by product, and deleted collections and products are removed', async () => {
  const page = await openEditor<LadderPriceAdjust>('goodsManagement/priceAdjustment/ladderPriceAdjust')
  await page.init()
  page.goAdd()
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('请录入商品集合')
  const groups = async (type: string) =>
    (await $http.get<{ content: LadderGroup[] }>('goods/goodsLadderGroups/selectLadderGroups', { type })).content!
      .content
  const [first, second] = await groups('LADDER')
  await Promise.all([page.selectGoods(), answerDialog(SelectCollections, [first])])
  // Removing a tick needs a confirmation, like deleting a line. Newly ticked collections are added even if the user declines.
  const leave = (group: LadderGroup | undefined, sure: boolean) =>
    Promise.all([
      page.selectGoods(),
      answerDialog(SelectCollections, [{ ...group, id: Number(group?.id) }]).then(() => answerQuestion(sure)),
    ])
  await leave(second, false)
  expect(page.tableData.map(({ no }) => no)).toEqual(['JH001', 'JH005'])
  await leave(first, true)
  expect(page.tableData.map(({ no }) => no)).toEqual(['JH001'])
  await Promise.all([page.selectGoods(), answerDialog(SelectCollections, [first, second])])
  expect(page.tableData.map(({ no }) => no)).toEqual(['JH001', 'JH005'])
  // The user can return to the header, for example to correct the date, and the chosen collections stay.
  void page.getFooterButtons()[0]?.run()
  expect(page.hasEntry).toBe(true)
  page.goAdd()
  // Looking up a product by its number opens the collection that contains it.
  const held = (second!.details ?? []).find(({ no }) => !first!.details?.some(other => other.no === no))!
  // The server sends the same id sometimes as a number, sometimes as a string.
  page.tableData = page.transformProducts(goods =>
    goods.map(line => ({ ...line, goodsItemId: Number(line.goodsItemId) as unknown as string })),
  )
  void page.scanGoods(held.no)
  expect((await answerDialog(ControlGood)).popup).toMatchObject({ operation: { index: 1 } })
  const popup = openLinePopup(page, page.tableData[0]!)
  expect(popup.visibleFields).toHaveLength(9)
  await typeIntoField(popup, 'ladderPrice2', '8.8', 'enter')
  expect(page.getExtraColumnTexts(page.tableData[0]!)[4]).toEqual({ left: '阶梯价2', middle: '9.00', right: '8.80' })
  await desk.sendCommand('exceptions', { ladderGroups: 1 })
  await page.saveOrder(SAVE)
  const notice = await waitForDialog(DkCkOdGoods)
  const confirmRemoval = notice.props.confirmRemoval as (invalid: object) => Promise<boolean>
  const invalid = { goods: [], groups: [String(second?.id)] }
  // the user would lose the new prices, although the line has no quantity
  void confirmRemoval(invalid)
  expect(await answerQuestion(false)).toContain(second?.name)
  notice.close(invalid)
  await vi.waitFor(() => expect(page.tableData).toHaveLength(1))
  // Deleted products are removed from their collection.
  await desk.sendCommand('exceptions', { ladderGoods: 1, onSave: true })
  await page.saveOrder(SAVE)
  const { changeData } = (await waitForDialog(DkCkOdGoods)).props as { changeData: ExceptionDetails }
  await answerDialog(DkCkOdGoods, { goods: changeData.ladderGoods?.map(({ id }) => id), groups: [] })
  await vi.waitFor(() => expect((page.tableData[0] as LadderGroup).details).toHaveLength(2))
  await page.saveOrder(SAVE)
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.state, Number((await groups('LADDER'))[0]?.ladderPrice2)]).toEqual([READ_ONLY, 8.8])

  const other = await openEditor<LadderPriceAdjust>('goodsManagement/priceAdjustment/ladderPriceAdjust')
  await other.init()
  const type = other.headerRows.find(({ label }) => label === '集合类型')!
  void other.selectDkRow(type)
  await answerDialog(SelectCustomer, { value: 'SINGLE_LADDER', text: '独立阶梯价格' })
  await answerQuestion(true)
  other.goAdd()
  await Promise.all([other.selectGoods(), answerDialog(SelectCollections, await groups('SINGLE_LADDER'))])
  expect(other.initiallyFocusedField).toBeUndefined()
  void other.getLineButton(other.tableData[0]!)?.run()
  const { storeProducts, group } = (await answerDialog(CollectionProducts)) as {
    storeProducts: (details: GoodsLine[]) => void
    group: LadderGroup
  }
  for (const goods of group.details!) expect(goods).toMatchObject({ oldLadderPrice1: goods.ladderPrice1 })
  storeProducts(group.details!.map(goods => ({ ...goods, ladderPrice1: '7' })))
  expect((other.tableData[0] as LadderGroup).details?.[2]?.ladderPrice1).toBe('7')
  // In a read-only document, the products can still be viewed, for example before an approval.
  other.show = true
  void other.getLineButton(other.tableData[0]!)?.run()
  expect((await answerDialog(CollectionProducts)).storeProducts).toBeUndefined()
  other.show = false
  const ladder = { value: 'LADDER', text: '统一阶梯价格' }
  await Promise.all([other.selectDkRow(type), answerDialog(SelectCustomer, ladder), answerQuestion(true)])
  expect(other.tableData).toEqual([])
})
