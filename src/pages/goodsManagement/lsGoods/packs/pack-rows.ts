import { createNumberRow, createTextRow, type FormRow } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import { getPriceKind, type PriceField } from '@/rules/goods-prices'
import { addBarcodeButton, createBarcodeRow } from '../barcode-edit'
import { isSoldByThirdParty } from '../goods-record'
import type { GradeEdit, PackageEdit, PackEdit } from './pack-edit'

type Row<Page = PackEdit> = FormRow<Page>

function createProductNumberRow({ productNumberFieldRules }: PackEdit): Row {
  const { isEditable, maxLength } = productNumberFieldRules
  if (!isEditable)
    return { label: '编号', field: 'no', must: true, placeholder: '自动生成编号', isEnabled: () => false }
  return createTextRow('编号', 'no', { must: true, maxLength })
}
const createPriceRow = (label: string, field: PriceField, properties?: Partial<Row>): Row =>
  createNumberRow(label, field, {
    hasNum: true,
    priceKind: getPriceKind(field),
    getValue: page => page.getShownPrice(field),
    isEnabled: page => !page.arePricesReadOnly,
    ...properties,
  })
/** Creates a row for a price. If the user enters more than the retail price, a message warns them. */
const createPriceRowWithWarning = (label: string, field: PriceField, nameInWarning = label): Row =>
  createPriceRow(label, field, { onLeave: page => page.changevipPrice(field, nameInWarning) })

const firstPriceRows: readonly Row[] = [
  createPriceRow('零售价', 'price'),
  createPriceRowWithWarning('会员价', 'vipPrice'),
  createPriceRowWithWarning('批发价', 'wholesalePrice1'),
]
const lowestAndLevelPriceRows: readonly Row[] = [
  createPriceRow('最低售价', 'lowestPrice'),
  createPriceRowWithWarning('会员价2', 'vipPrice2'),
  createPriceRowWithWarning('会员价3', 'vipPrice3'),
  createPriceRowWithWarning('批发价2', 'wholesalePrice2'),
  createPriceRowWithWarning('批发价3', 'wholesalePrice3'),
]
const deliveryPriceLevelRows: readonly Row[] = [
  createPriceRowWithWarning('配送价2', 'deliveryPrice2'),
  createPriceRowWithWarning('配送价3', 'deliveryPrice3'),
]
const mallPriceRow = createPriceRowWithWarning('商城价', 'wxPrice', '商城零售价')

const packageRows: readonly Row<PackageEdit>[] = [
  {
    ...createTextRow('名称', 'name'),
    must: true,
    placeholder: '请输入商品名称',
    buttons: [{ label: '绑定商品', run: page => page.bindGoods() }],
  },
  { ...createTextRow('单位', 'unit'), must: true, onLeave: page => page.changeUnit() },
  createNumberRow('包含数量', 'ratio', {
    decimals: 2,
    setValue: (page, ratio) => page.changeNum(String(ratio)),
    buttons: [{ icon: 'iconshuaxin', label: '重算价格', run: page => page.initBigPice() }],
  }),
  { ...createTextRow('商品规格', 'goodsSpec'), must: true, maxLength: 20 },
  {
    ...createPriceRow('进货价', 'purchasePrice'),
    must: true,
    isEnabled: page => !page.arePricesReadOnly && !isSoldByThirdParty(page.baseProduct.sellWay),
  },
  createPriceRow('配送价', 'deliveryPrice1', { must: true }),
  ...firstPriceRows,
  createTextRow('货号', 'itemNo'),
]

/** Creates the tabs for a package, such as a box of 24 bottles. */
export function createPackageTabs(page: PackageEdit): readonly FormTab<PackageEdit>[] {
  // further barcodes appear below the button that adds them
  const [firstBarcodeRow, ...otherBarcodeRows] = page.codeList.map((_, index) => createBarcodeRow(index))
  const basicRows = [
    createProductNumberRow(page),
    firstBarcodeRow!,
    ...packageRows,
    addBarcodeButton,
    ...otherBarcodeRows,
  ]

  // combination products aren't delivered to stores, so they need no further delivery prices
  const isCombination = page.baseProduct.goodsType === 'COMBINATION'
  const priceRows = [...lowestAndLevelPriceRows, ...(isCombination ? [] : deliveryPriceLevelRows), mallPriceRow]
  return [
    { text: '基本信息', sections: [{ title: '基本信息', rows: basicRows }] },
    { text: '价格管理', sections: [{ rows: priceRows }] },
  ]
}

const gradeRows: readonly Row<GradeEdit>[] = [
  { ...createTextRow('分级名称', 'name'), must: true },
  createNumberRow('比例', 'ratio', { decimals: 2 }),
  createTextRow('单位', 'unit'),
  {
    label: '商品类型',
    field: 'goodsType',
    options: [
      { text: '称重商品', value: 'WEIGH' },
      { text: '计数商品', value: 'NUMBER' },
    ],
    isEnabled: page => page.baseProduct.goodsType !== 'NUMBER',
  },
  ...firstPriceRows,
]

export const createGradeTabs = (page: GradeEdit): readonly FormTab<GradeEdit>[] => [
  {
    // a form with a single tab shows no tab bar, so the tab needs no title
    text: '',
    sections: [
      { title: '基本信息', rows: [createProductNumberRow(page), ...gradeRows] },
      { title: '价格信息', rows: [...lowestAndLevelPriceRows, mallPriceRow] },
    ],
  },
]
