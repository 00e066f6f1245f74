import type { Numeric } from '@/common/number-format'
import { choiceRow } from '@/forms/choice-row'
import { type FormRow, numberRow, type RowOption, textRow, yesNoOptions } from '@/forms/form-row'
import type { FormSection, FormTab } from '@/records/record-edit'
import { getPriceKind, type PriceField } from '@/rules/goods-prices'
import { barcode, newBarcodeRow } from './barcode-edit'
import { type GoodsEdit, isTypeExcluded } from './goods-edit'
import { isPurchased, isScaleType } from './goods-record'

type Row = FormRow<GoodsEdit>

const onOffOptions: RowOption[] = [
  { text: '停用', value: false, no: true },
  { text: '启用', value: true },
]

const flag = (label: string, field: string, options: readonly RowOption[], isEnabled?: Row['isEnabled']): Row => ({
  label,
  field,
  options,
  isEnabled,
  value: page => Boolean(page.form[field]),
})
/** Creates a row for a number with up to two decimals. The unit is shown after the number. */
const decimalRow = (label: string, field: string, unit = '', properties?: Partial<Row>): Row =>
  numberRow(label, field, { hasNum: true, decimals: 2, mark: () => unit, ...properties })

const isCombined = ({ form }: GoodsEdit) => form.goodsType === 'COMBINATION'
const isNotCombined = (page: GoodsEdit) => !isCombined(page)
const arePricesEditable = (page: GoodsEdit) => !page.isChangePrice
const isPurchaseEditable = (page: GoodsEdit) => arePricesEditable(page) && isPurchased(page.form)

/** Creates a row for a price, with the profit in percent after it. Both are hidden from users who may not see this kind of price. */
const price = (label: string, field: PriceField, unit = '', properties: Partial<Row> = {}): Row =>
  decimalRow(label, field, unit, {
    kind: getPriceKind(field),
    value: page => page.getPrice(field),
    mark: page => `${page.getLiRun(field)} ${unit}`.trim(),
    isEnabled: arePricesEditable,
    ...properties,
  })
/** Creates a row for a deduction rate. Only products of joint-venture suppliers have such rates. */
const deductionRow = (label: string, field: string, unit = ''): Row =>
  decimalRow(label, field, unit, {
    isEnabled: page => arePricesEditable(page) && page.form.sellWay === 'JOINT_VENTURE',
  })

const goodsCode = (index: number): Row => ({
  ...barcode(index),
  isEnabled: page => !page.isCodeLocked(index),
})

const cloud: FormSection<GoodsEdit> = {
  title: '搜云库',
  rows: [
    {
      label: '搜条码',
      field: 'searchCloundCode',
      type: 'ipt',
      must: true,
      max: 20,
      hint: '请输入商品条码',
      value: page => page.searchCloundCode,
      setValue: (page, code) => {
        page.searchCloundCode = String(code)
      },
      onEnter: page => page.cloudMethod(),
      buttons: [
        { icon: 'iconsaoma', label: '扫描云库条码', run: page => page.scanCloundGoods() },
        { icon: 'iconsousuo', label: '查云库', run: page => page.cloudMethod() },
      ],
    },
  ],
}

function getNumberRows({ numbering: { shown, typed, tested, most } }: GoodsEdit): Row[] {
  if (!shown) return []
  const row: Row = { label: '编号', field: 'no', must: tested, isEnabled: () => typed }
  if (!typed) return [{ ...row, hint: '编号自动生成' }]
  return [{ ...row, type: 'ipt', max: most, onLeave: page => page.checkHasRecycle(page.form.no, '编号') }]
}

const names: readonly Row[] = [
  textRow('名称', 'name', { must: true, max: 32, hint: '请输入商品名称', onLeave: page => page.changePy() }),
  { label: '类别', field: 'categoryName', must: true, hint: '请选择类别', openPicker: page => page.pickCategory() },
  textRow('单位', 'unit', { must: true }),
  {
    label: '品牌',
    field: 'brandName',
    must: true,
    hint: '请选择品牌',
    isEnabled: isNotCombined,
    openPicker: page => page.pickBrand(),
  },
  choiceRow('商品类型', ['goodsType', 'goodTypeName'], page => page.options.goodsType, {
    must: true,
    hint: '请选择商品类型',
    isEnabled: page => !page.isTypeLocked,
    refuses: ({ form }, { key }) => isTypeExcluded(key, form.sellWay),
    change: (page, { key, text }) => page.goodsTypeChange({ goodsType: key, goodTypeName: text }),
  }),
  textRow('规格', 'goodsSpec', { max: 15 }),
  flag('生鲜商品', 'hasFresh', yesNoOptions, page => !page.neverFreshTypes.includes(page.form.goodsType ?? '')),
]

const firstPrices: readonly Row[] = [
  decimalRow('进货价', 'purchasePrice', '', { kind: 'PURCHASE_PRICE', isEnabled: isPurchaseEditable }),
  price('零售价', 'price'),
  price('会员价', 'vipPrice', '', { onLeave: page => page.changeOtherPrice('vipPrice') }),
  price('批发价', 'wholesalePrice1', '', { onLeave: page => page.changeOtherPrice('wholesalePrice1') }),
  price('配送价', 'deliveryPrice1', '', {
    isEnabled: isPurchaseEditable,
    onLeave: page => page.changeOtherPrice('deliveryPrice1'),
  }),
  {
    label: '供应商',
    field: 'supplierName',
    hint: '请选择供应商',
    isEnabled: isNotCombined,
    openPicker: page => page.pickSupplier(),
  },
  deductionRow('零售扣率', 'pointVal', '%'),
  deductionRow('会员扣率', 'vipPointVal', '%'),
  deductionRow('批发扣率', 'wholesalePointVal1', '%'),
  deductionRow('活动扣率', 'specialPointVal', '%'),
  choiceRow('商品状态', ['state', 'stateText'], page => page.options.states, { hint: '' }),
]

const hasStock = (page: GoodsEdit) => isNotCombined(page) && Boolean(page.form.hasManageStock)
const stock: FormSection<GoodsEdit> = {
  title: '库存管理',
  rows: [
    flag('库存管理', 'hasManageStock', onOffOptions, page => !page.checkStock),
    decimalRow('最低库存', 'minStock', '', { isEnabled: hasStock }),
    decimalRow('最高库存', 'maxStock', '', { isEnabled: hasStock }),
  ],
}

/** Creates a row for level 2 or 3 of a price. If the user enters more than the retail price, a message advises against it. */
const level = (priceName: string, field: PriceField, levelNumber: number, properties: Partial<Row> = {}): Row => {
  const label = `${priceName}${levelNumber}`
  return price(label, field, '元', { onLeave: page => page.validateAmount(field, label), ...properties })
}
const delivery = { isShown: isNotCombined, isEnabled: isPurchaseEditable }

const prices: FormSection<GoodsEdit> = {
  rows: [
    decimalRow('最低售价', 'lowestPrice', '', { isEnabled: arePricesEditable }),
    level('会员价', 'vipPrice2', 2),
    deductionRow('会员扣率2', 'vipPointVal2'),
    level('会员价', 'vipPrice3', 3),
    deductionRow('会员扣率3', 'vipPointVal3'),
    level('批发价', 'wholesalePrice2', 2),
    deductionRow('批发扣率2', 'wholesalePointVal2'),
    level('批发价', 'wholesalePrice3', 3),
    deductionRow('批发扣率3', 'wholesalePointVal3'),
    level('配送价', 'deliveryPrice2', 2, delivery),
    level('配送价', 'deliveryPrice3', 3, delivery),
    price('商城价', 'wxPrice', '元'),
  ],
}

/**
 * Creates the section for quantity tiers: prices that apply from a certain purchased quantity. A tier can only be switched on or off for a
 * new product.
 */
function createLadderSections(levelCount: Numeric): FormSection<GoodsEdit>[] {
  const count = Math.min(Number(levelCount) || 0, 3)
  if (count <= 0) return []
  const rows = Array.from({ length: count }, (_, i) => i + 1).flatMap((levelNumber): Row[] => {
    const isUsed = ({ form }: GoodsEdit) => Boolean(form[`hasLadder${levelNumber}`])
    const getProperties = (name: string) => ({ hint: `请输入${name}${levelNumber}`, isEnabled: isUsed })
    return [
      flag(`阶梯价-${levelNumber}`, `hasLadder${levelNumber}`, yesNoOptions, arePricesEditable),
      decimalRow(`阶梯数量-${levelNumber}`, `ladderCount${levelNumber}`, '', getProperties('阶梯数量')),
      decimalRow(`阶梯价格-${levelNumber}`, `ladderPrice${levelNumber}`, '', getProperties('阶梯价格')),
      decimalRow(`阶梯扣率-${levelNumber}`, `ladderPoint${levelNumber}`, '%', {
        ...getProperties('阶梯扣率'),
        isEnabled: page => isUsed(page) && page.form.sellWay === 'JOINT_VENTURE',
      }),
    ]
  })
  return [{ title: '阶梯价设置', rows }]
}

const points: FormSection<GoodsEdit> = {
  title: '积分兑换设置',
  note: '（请设置各种价格购买商品时所需要的积分）',
  rows: ['vipPoint', 'vipPoint2', 'vipPoint3'].map((field, index) =>
    decimalRow(`会员价兑换${index + 1}`, field, '分', { isEnabled: arePricesEditable, hint: '请输入零售价兑换' }),
  ),
  foot: '例：某商品零售价为5元，零售价所需的兑换积分为100分，会员购买此商品时，需要支付5元，同时会扣除该会员100积分',
}

const weighed = ({ form }: GoodsEdit) => form.goodsType === 'WEIGH'
const switches: FormSection<GoodsEdit> = {
  title: '控制开关',
  rows: [
    flag('启用折扣', 'hasDiscount', onOffOptions),
    flag('启用会员价', 'hasVipPrice', onOffOptions),
    flag('启用积分', 'hasPoint', onOffOptions),
    flag('启用寄存', 'hasDeposit', onOffOptions),
    flag('启用改价', 'hasChangePrice', onOffOptions),
    flag('启用促销', 'hasPromotion', onOffOptions),
    flag('启用赠送', 'hasGift', onOffOptions),
    flag('前台议价', 'season', onOffOptions),
    flag('前台改价', 'hasUpdatePrice', onOffOptions),
    flag('日清商品', 'hasNissin', onOffOptions),
    flag('启用凑整', 'hasRound', onOffOptions, weighed),
    flag('启用去皮', 'hasSkin', onOffOptions, weighed),
  ],
}

const days = (label: string, field: string, hint: string, properties: Partial<Row>): Row =>
  numberRow(label, field, { hint, decimals: 0, mark: () => '天', ...properties })
const manufacturerSection: FormSection<GoodsEdit> = {
  title: '厂商信息',
  rows: [
    textRow('厂商名称', 'manufacturerName'),
    textRow('厂商地址', 'manufacturerAddress'),
    textRow('商品产地', 'placeOrigin', { hint: '请输入产地', isEnabled: isNotCombined }),
    textRow('商品等级', 'level', { isEnabled: isNotCombined }),
    textRow('生产许可', 'productionLicense'),
    textRow('服务电话', 'servicePhone'),
    days('保质期', 'qualityPeriod', '请输入有效期', {
      isEnabled: isNotCombined,
      onLeave: page => page.changeQualityPeriod(),
    }),
    days('提醒天数', 'expireDay', '提醒天数必须小于有效期', {
      isEnabled: page => isNotCombined(page) && Number(page.form.qualityPeriod) > 0,
      onLeave: page => page.changeQualityPeriod(),
    }),
  ],
}

const taxes: FormSection<GoodsEdit> = {
  title: '税收信息',
  rows: [
    decimalRow('进项税率', 'inputTax', '%', { isEnabled: isNotCombined }),
    decimalRow('销项税率', 'outputTax', '%', { isEnabled: isNotCombined }),
    textRow('税编编号', 'taxCode', { max: 50 }),
    textRow('税编名称', 'taxName', { max: 100 }),
    decimalRow('税编税率', 'taxRate', '%', { hint: '请输入销项税率' }),
  ],
}

const descriptions: readonly Row[] = [
  textRow('货号', 'itemNo', { max: 22, hint: '请输入商品货号' }),
  numberRow('排序编号', 'weight', { decimals: 0 }),
  textRow('快捷码', 'spell', { must: true }),
  textRow('箱装规格', 'boxedNum'),
  textRow('商品属性', 'attribute'),
]
const remark = (key: string): Row =>
  textRow(key, `attachRemark.${key}`, {
    hint: `请输入附加${key}`,
    value: ({ form }) => form.attachRemark?.find(other => other.key === key)?.remark,
    setValue: (page, value) => page.setRemark(key, String(value)),
  })
const weight: Row = numberRow('重量', 'goodsWeight', {
  mark: () => 'KG',
  isShown: ({ form }) => !isScaleType(form.goodsType) || form.goodsType === 'SPLIT',
})

export function goodsTabs(page: GoodsEdit): readonly FormTab<GoodsEdit>[] {
  const { settings, codeList, form, isNew } = page
  const [first, ...others] = codeList.map((_, index) => goodsCode(index))
  const remarks = settings.goodsAttachRemark ? (form.attachRemark ?? []).map(({ key }) => remark(key)) : []
  const basics = [...getNumberRows(page), first!, ...names, ...firstPrices, newBarcodeRow, ...others]
  return [
    {
      text: '基本信息',
      sections: [...(page.canSearchCloud ? [cloud] : []), { title: '基本信息', rows: basics }, stock],
    },
    { text: '价格管理', sections: [prices, ...createLadderSections(settings.goodsLadderLevel), points] },
    {
      text: '其他信息',
      sections: [
        switches,
        manufacturerSection,
        taxes,
        {
          title: '其他信息',
          rows: [...descriptions, ...remarks, weight, textRow('备注', 'spare4', { max: 100, hint: '请输入商品备注' })],
        },
      ],
    },
    { text: '商品图片', fields: ['img'] },
    ...(isNew ? [{ text: '经营范围' }] : []),
  ]
}
