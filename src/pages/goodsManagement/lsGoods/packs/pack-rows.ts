import { type FormRow, numberRow, textRow } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import { getPriceKind, type PriceField } from '@/rules/goods-prices'
import { barcode, newBarcodeRow } from '../barcode-edit'
import { isSoldByThirdParty } from '../goods-record'
import type { LevelEdit, PackageEdit, PackEdit } from './pack-edit'

type Row<Page = PackEdit> = FormRow<Page>

const getNumberRow = ({ numbering: { typed, most } }: PackEdit): Row => {
  const row = { ...textRow('编号', 'no'), must: true }
  return typed ? { ...row, max: most } : { ...row, type: undefined, hint: '自动生成编号', isEnabled: () => false }
}
const plainPriceRow = (label: string, field: PriceField, properties?: Partial<Row>): Row =>
  numberRow(label, field, {
    hasNum: true,
    kind: getPriceKind(field),
    value: page => page.getPrice(field),
    isEnabled: page => !page.isChangePrice,
    ...properties,
  })
/** Creates a row for a price. If the user enters more than the retail price, a message warns them. */
const price = (label: string, field: PriceField, nameInWarning = label): Row =>
  plainPriceRow(label, field, { onLeave: page => page.changevipPrice(field, nameInWarning) })

const firstPrices: readonly Row[] = [
  plainPriceRow('零售价', 'price'),
  price('会员价', 'vipPrice'),
  price('批发价', 'wholesalePrice1'),
]
const furtherPrices: readonly Row[] = [
  plainPriceRow('最低售价', 'lowestPrice'),
  price('会员价2', 'vipPrice2'),
  price('会员价3', 'vipPrice3'),
  price('批发价2', 'wholesalePrice2'),
  price('批发价3', 'wholesalePrice3'),
]
const mallPrice = price('商城价', 'wxPrice', '商城零售价')

const packageRows: readonly Row<PackageEdit>[] = [
  {
    ...textRow('名称', 'name'),
    must: true,
    hint: '请输入商品名称',
    buttons: [{ label: '绑定商品', run: page => page.bindGoods() }],
  },
  { ...textRow('单位', 'unit'), must: true, onLeave: page => page.changeUnit() },
  numberRow('包含数量', 'ratio', {
    decimals: 2,
    setValue: (page, ratio) => page.changeNum(String(ratio)),
    buttons: [{ icon: 'iconshuaxin', label: '重算价格', run: page => page.initBigPice() }],
  }),
  { ...textRow('商品规格', 'goodsSpec'), must: true, max: 20 },
  {
    ...plainPriceRow('进货价', 'purchasePrice'),
    must: true,
    isEnabled: page => !page.isChangePrice && !isSoldByThirdParty(page.baseProduct.sellWay),
  },
  plainPriceRow('配送价', 'deliveryPrice1', { must: true }),
  ...firstPrices,
  textRow('货号', 'itemNo'),
]

export function packageTabs(page: PackageEdit): readonly FormTab<PackageEdit>[] {
  const [first, ...others] = page.codeList.map((_, index) => barcode(index))
  const deliveryRows = [price('配送价2', 'deliveryPrice2'), price('配送价3', 'deliveryPrice3')]
  const shownDeliveryRows = page.baseProduct.goodsType === 'COMBINATION' ? [] : deliveryRows
  return [
    {
      text: '基本信息',
      sections: [{ title: '基本信息', rows: [getNumberRow(page), first!, ...packageRows, newBarcodeRow, ...others] }],
    },
    { text: '价格管理', sections: [{ rows: [...furtherPrices, ...shownDeliveryRows, mallPrice] }] },
  ]
}

const levelRows: readonly Row<LevelEdit>[] = [
  { ...textRow('分级名称', 'name'), must: true },
  numberRow('比例', 'ratio', { decimals: 2 }),
  textRow('单位', 'unit'),
  {
    label: '商品类型',
    field: 'goodsType',
    options: [
      { text: '称重商品', value: 'WEIGH' },
      { text: '计数商品', value: 'NUMBER' },
    ],
    isEnabled: page => page.baseProduct.goodsType !== 'NUMBER',
  },
  ...firstPrices,
]

export const levelTabs = (page: LevelEdit): readonly FormTab<LevelEdit>[] => [
  {
    text: '',
    sections: [
      { title: '基本信息', rows: [getNumberRow(page), ...levelRows] },
      { title: '价格信息', rows: [...furtherPrices, mallPrice] },
    ],
  },
]
