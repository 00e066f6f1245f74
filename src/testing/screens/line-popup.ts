import type { GoodsLine, LineOperation, VoucherSettings } from '@/common/voucher'
import type { LinePopup } from '@/documents/goods/line-popup'
import { EXAMPLE_RATIO, exampleValues } from './example-values'
import { addHiddenPrices, findDifferences, isNotZero, type ScreenTable } from './screen-table'

/** A product with a value in each field. */
export const exampleLine: GoodsLine = {
  ...exampleValues,
  ...{ id: '5', goodsId: '1001', goodsItemId: '1041', ratio: EXAMPLE_RATIO, qualityPeriod: 30 },
  // from the supplier, because users can't change the prices of a distribution centre
  goodsDeliveryMode: 2,
}
export const emptyLine: GoodsLine = { goodsId: '1001', goodsItemId: '1041' }

/** Products whose popup has other fields or other labels. */
export const specialProducts: Readonly<Record<string, GoodsLine>> = {
  'a product that is weighed in crates': { hasWeigh: 1, unit: 'kg', purchaseUnit: '筐' },
  'a product that is weighed': { hasWeigh: 1, unit: 'kg', purchaseUnit: '斤' },
  'a product of a joint-venture supplier': { sellWay: 'JOINT_VENTURE', smallGoodsId: '0' },
  'a product from the distribution centre': { deliveryMode: 3, goodsDeliveryMode: 1 },
  'a piece with its own barcode': { customBar: 1, total: 25 },
}

/** The settings that decide which numbers the user can change, such as `purchaseOrderUpdatePrice`. */
const settingNames = new Set([
  ...Object.keys(exampleValues).filter(name => /update(Price|Amount|ConfirmCount)$/i.test(name)),
  // the code composes these names, so `exampleValues` may lack them
  ...['purchaseCollectUpdatePrice', 'purchaseCollectUpdateAmount'],
  ...['refundCollectUpdatePrice', 'refundCollectUpdateAmount'],
])

/** The editor or task that the line belongs to. */
interface PopupOwner {
  settingForm: VoucherSettings
  control(operation: LineOperation): LinePopup
}

/** Adds what the line popup shows, and how that depends on settings and on the product. */
export function describeLinePopup(table: ScreenTable, page: PopupOwner, line: GoodsLine): void {
  const open = (item: GoodsLine) => page.control({ item, type: 'edit', index: 0 })
  const popup = open(line)
  const texts = getPopupTexts(popup)
  table.add('popup', popup.title, ...texts)

  const settings = page.settingForm
  for (const name of settingNames) {
    for (const value of [true, false]) {
      // receipts ignore the settings for price and amount without `improveNormalEnable`
      page.settingForm = { ...settings, improveNormalEnable: true, [name]: value }
      table.addDifferences(`popup with ${name} ${value}`, getPopupTexts(popup), texts)
    }
  }
  const allSettings = Object.fromEntries([...settingNames].map(name => [name, true]))
  page.settingForm = { ...settings, ...allSettings }
  table.addDifferences('popup with all these settings', getPopupTexts(popup), texts)
  page.settingForm = settings

  addHiddenPrices(table, 'popup', () => getPopupTexts(popup))
  for (const [name, fields] of Object.entries(specialProducts)) {
    table.addDifferences(`popup for ${name}`, getPopupTexts(open({ ...line, ...fields })), texts)
  }
  const differences = findDifferences(getPopupTexts(open(emptyLine)), texts)
  table.add('popup without values', ...differences.filter(isNotZero))
}

/** Returns the texts and numbers in a line popup. A "*" marks those that the user can change. */
export const getPopupTexts = (popup: LinePopup): string[] => [
  ...popup.getLineTexts().map(({ label, text, openPicker }) => `${label}${openPicker ? '*' : ''} ${text}`),
  ...popup.visibleFields.map(({ key, label, format, isEditable, note = '' }) =>
    `${label}${isEditable ? '*' : ''} ${format(popup.goodMsg[key])} ${note}`.trim(),
  ),
]
