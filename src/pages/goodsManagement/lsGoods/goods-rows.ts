import type { Numeric } from '@/common/number-format'
import { createChoiceRow } from '@/forms/choice-row'
import { createNumberRow, createTextRow, type FormRow, type RowOption, yesNoOptions } from '@/forms/form-row'
import type { FormSection, FormTab } from '@/records/record-edit'
import { getPriceKind, type PriceField } from '@/rules/goods-prices'
import { STORES_TAB } from '../store-groups'
import { addBarcodeButton, createBarcodeRow } from './barcode-edit'
import { type GoodsEdit, isProductTypeExcluded } from './goods-edit'
import { hasPurchaseAndDeliveryPrices, isWeighedOrCountedType } from './goods-record'

type Row = FormRow<GoodsEdit>

const onOffOptions: RowOption[] = [
  { text: '停用', value: false, isNo: true },
  { text: '启用', value: true },
]

/** Creates a row with two options for a boolean field, such as 启用 (on) and 停用 (off). */
const createSwitchRow = (
  label: string,
  field: string,
  options: readonly RowOption[],
  isEnabled?: Row['isEnabled'],
): Row => ({
  label,
  field,
  options,
  isEnabled,
  getValue: page => Boolean(page.form[field]),
})
/** Creates a row for a number with up to two decimals. The unit is shown after the number. */
const createDecimalRow = (label: string, field: string, unit = '', properties?: Partial<Row>): Row =>
  createNumberRow(label, field, { hasNum: true, decimals: 2, getSuffix: () => unit, ...properties })

const isCombinationProduct = ({ form }: GoodsEdit) => form.goodsType === 'COMBINATION'
const isNotCombinationProduct = (page: GoodsEdit) => !isCombinationProduct(page)
const arePricesEditable = (page: GoodsEdit) => !page.arePricesReadOnly
const arePurchasePricesEditable = (page: GoodsEdit) =>
  arePricesEditable(page) && hasPurchaseAndDeliveryPrices(page.form)

/** Creates a row for a price, followed by its profit and unit, such as "(20.00%) 元". */
const createPriceRow = (label: string, field: PriceField, unit = '', properties: Partial<Row> = {}): Row =>
  createDecimalRow(label, field, unit, {
    priceKind: getPriceKind(field),
    getValue: page => page.getShownPrice(field),
    getSuffix: page => {
      const profit = page.getLiRun(field)
      return `${profit} ${unit}`.trim()
    },
    isEnabled: arePricesEditable,
    ...properties,
  })
/** Creates a row for a deduction rate. Only products of joint-venture suppliers have such rates. */
const createDeductionRateRow = (label: string, field: string, unit = ''): Row =>
  createDecimalRow(label, field, unit, {
    isEnabled: page => arePricesEditable(page) && page.form.sellWay === 'JOINT_VENTURE',
  })

const createProductBarcodeRow = (index: number): Row => ({
  ...createBarcodeRow(index),
  isEnabled: page => !page.isBarcodeLocked(index),
})

const cloudSearchSection: FormSection<GoodsEdit> = {
  title: '搜云库',
  rows: [
    {
      label: '搜条码',
      field: 'searchCloundCode',
      type: 'ipt',
      must: true,
      maxLength: 20,
      placeholder: '请输入商品条码',
      getValue: page => page.searchCloundCode,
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

/** Creates the row for the product number, or none if the settings hide it. */
function createProductNumberRows({ productNumberFieldRules }: GoodsEdit): Row[] {
  const { isShown, isEditable, isValidated, maxLength } = productNumberFieldRules
  if (!isShown) return []
  const row: Row = { label: '编号', field: 'no', must: isValidated, isEnabled: () => isEditable }
  if (!isEditable) return [{ ...row, placeholder: '编号自动生成' }]
  return [{ ...row, type: 'ipt', maxLength, onLeave: page => page.checkHasRecycle(page.form.no, '编号') }]
}

const nameAndTypeRows: readonly Row[] = [
  createTextRow('名称', 'name', {
    must: true,
    maxLength: 32,
    placeholder: '请输入商品名称',
    onLeave: page => page.changePy(),
  }),
  {
    label: '类别',
    field: 'categoryName',
    must: true,
    placeholder: '请选择类别',
    openPicker: page => page.pickCategory(),
  },
  createTextRow('单位', 'unit', { must: true }),
  {
    label: '品牌',
    field: 'brandName',
    must: true,
    placeholder: '请选择品牌',
    isEnabled: isNotCombinationProduct,
    openPicker: page => page.pickBrand(),
  },
  createChoiceRow('商品类型', ['goodsType', 'goodTypeName'], page => page.options.goodsType, {
    must: true,
    placeholder: '请选择商品类型',
    isEnabled: page => !page.isProductTypeLocked,
    isOptionDisabled: ({ form }, { key }) => isProductTypeExcluded(key, form.sellWay),
    handleChoice: (page, { key, text }) => page.goodsTypeChange({ goodsType: key, goodTypeName: text }),
  }),
  createTextRow('规格', 'goodsSpec', { maxLength: 15 }),
  createSwitchRow(
    '生鲜商品',
    'hasFresh',
    yesNoOptions,
    page => !page.neverFreshTypes.includes(page.form.goodsType ?? ''),
  ),
]

const firstPriceRows: readonly Row[] = [
  createDecimalRow('进货价', 'purchasePrice', '', {
    priceKind: 'PURCHASE_PRICE',
    isEnabled: arePurchasePricesEditable,
  }),
  createPriceRow('零售价', 'price'),
  createPriceRow('会员价', 'vipPrice', '', { onLeave: page => page.changeOtherPrice('vipPrice') }),
  createPriceRow('批发价', 'wholesalePrice1', '', { onLeave: page => page.changeOtherPrice('wholesalePrice1') }),
  createPriceRow('配送价', 'deliveryPrice1', '', {
    isEnabled: arePurchasePricesEditable,
    onLeave: page => page.changeOtherPrice('deliveryPrice1'),
  }),
  {
    label: '供应商',
    field: 'supplierName',
    placeholder: '请选择供应商',
    isEnabled: isNotCombinationProduct,
    openPicker: page => page.pickSupplier(),
  },
  createDeductionRateRow('零售扣率', 'pointVal', '%'),
  createDeductionRateRow('会员扣率', 'vipPointVal', '%'),
  createDeductionRateRow('批发扣率', 'wholesalePointVal1', '%'),
  createDeductionRateRow('活动扣率', 'specialPointVal', '%'),
  createChoiceRow('商品状态', ['state', 'stateText'], page => page.options.states, { placeholder: '' }),
]

const isKeptInStock = (page: GoodsEdit) => isNotCombinationProduct(page) && Boolean(page.form.hasManageStock)
const stockSection: FormSection<GoodsEdit> = {
  title: '库存管理',
  rows: [
    createSwitchRow('库存管理', 'hasManageStock', onOffOptions, page => !page.checkStock),
    createDecimalRow('最低库存', 'minStock', '', { isEnabled: isKeptInStock }),
    createDecimalRow('最高库存', 'maxStock', '', { isEnabled: isKeptInStock }),
  ],
}

/** Creates a row for level 2 or 3 of a price, such as 会员价2 (member price 2). */
const createPriceLevelRow = (
  priceName: string,
  field: PriceField,
  levelNumber: number,
  properties: Partial<Row> = {},
): Row => {
  const label = `${priceName}${levelNumber}`
  const warnIfAboveRetailPrice = (page: GoodsEdit) => page.validateAmount(field, label)
  return createPriceRow(label, field, '元', { onLeave: warnIfAboveRetailPrice, ...properties })
}
const deliveryRowProperties = { isShown: isNotCombinationProduct, isEnabled: arePurchasePricesEditable }

const priceLevelSection: FormSection<GoodsEdit> = {
  rows: [
    createDecimalRow('最低售价', 'lowestPrice', '', { isEnabled: arePricesEditable }),
    createPriceLevelRow('会员价', 'vipPrice2', 2),
    createDeductionRateRow('会员扣率2', 'vipPointVal2'),
    createPriceLevelRow('会员价', 'vipPrice3', 3),
    createDeductionRateRow('会员扣率3', 'vipPointVal3'),
    createPriceLevelRow('批发价', 'wholesalePrice2', 2),
    createDeductionRateRow('批发扣率2', 'wholesalePointVal2'),
    createPriceLevelRow('批发价', 'wholesalePrice3', 3),
    createDeductionRateRow('批发扣率3', 'wholesalePointVal3'),
    createPriceLevelRow('配送价', 'deliveryPrice2', 2, deliveryRowProperties),
    createPriceLevelRow('配送价', 'deliveryPrice3', 3, deliveryRowProperties),
    createPriceRow('商城价', 'wxPrice', '元'),
  ],
}

const MAX_QUANTITY_TIERS = 3

/** Creates the section for quantity tiers: prices that apply from a minimum quantity. There is none if the settings allow no tiers. */
function createQuantityTierSections(levelCount: Numeric): FormSection<GoodsEdit>[] {
  const tierCount = Math.min(Number(levelCount) || 0, MAX_QUANTITY_TIERS)
  if (tierCount <= 0) return []
  const tierNumbers = Array.from({ length: tierCount }, (_, index) => index + 1)
  return [{ title: '阶梯价设置', rows: tierNumbers.flatMap(createQuantityTierRows) }]
}
/** Creates the rows for a quantity tier. It can only be switched on or off while the prices are editable. */
function createQuantityTierRows(tier: number): Row[] {
  const isTierEnabled = ({ form }: GoodsEdit) => Boolean(form[`hasLadder${tier}`])
  const createValueRow = (name: string, field: string, unit = '') =>
    createDecimalRow(`${name}-${tier}`, field, unit, { placeholder: `请输入${name}${tier}`, isEnabled: isTierEnabled })
  return [
    createSwitchRow(`阶梯价-${tier}`, `hasLadder${tier}`, yesNoOptions, arePricesEditable),
    createValueRow('阶梯数量', `ladderCount${tier}`),
    createValueRow('阶梯价格', `ladderPrice${tier}`),
    {
      ...createValueRow('阶梯扣率', `ladderPoint${tier}`, '%'),
      isEnabled: page => isTierEnabled(page) && page.form.sellWay === 'JOINT_VENTURE',
    },
  ]
}

const exchangePointsSection: FormSection<GoodsEdit> = {
  title: '积分兑换设置',
  note: '（请设置各种价格购买商品时所需要的积分）',
  rows: ['vipPoint', 'vipPoint2', 'vipPoint3'].map((field, index) =>
    createDecimalRow(`会员价兑换${index + 1}`, field, '分', {
      isEnabled: arePricesEditable,
      placeholder: '请输入零售价兑换',
    }),
  ),
  foot: '例：某商品零售价为5元，零售价所需的兑换积分为100分，会员购买此商品时，需要支付5元，同时会扣除该会员100积分',
}

const isWeighed = ({ form }: GoodsEdit) => form.goodsType === 'WEIGH'
const switchSection: FormSection<GoodsEdit> = {
  title: '控制开关',
  rows: [
    createSwitchRow('启用折扣', 'hasDiscount', onOffOptions),
    createSwitchRow('启用会员价', 'hasVipPrice', onOffOptions),
    createSwitchRow('启用积分', 'hasPoint', onOffOptions),
    createSwitchRow('启用寄存', 'hasDeposit', onOffOptions),
    createSwitchRow('启用改价', 'hasChangePrice', onOffOptions),
    createSwitchRow('启用促销', 'hasPromotion', onOffOptions),
    createSwitchRow('启用赠送', 'hasGift', onOffOptions),
    createSwitchRow('前台议价', 'season', onOffOptions),
    createSwitchRow('前台改价', 'hasUpdatePrice', onOffOptions),
    createSwitchRow('日清商品', 'hasNissin', onOffOptions),
    createSwitchRow('启用凑整', 'hasRound', onOffOptions, isWeighed),
    createSwitchRow('启用去皮', 'hasSkin', onOffOptions, isWeighed),
  ],
}

const createDaysRow = (label: string, field: string, placeholder: string, properties: Partial<Row>): Row =>
  createNumberRow(label, field, { placeholder, decimals: 0, getSuffix: () => '天', ...properties })
const manufacturerSection: FormSection<GoodsEdit> = {
  title: '厂商信息',
  rows: [
    createTextRow('厂商名称', 'manufacturerName'),
    createTextRow('厂商地址', 'manufacturerAddress'),
    createTextRow('商品产地', 'placeOrigin', { placeholder: '请输入产地', isEnabled: isNotCombinationProduct }),
    createTextRow('商品等级', 'level', { isEnabled: isNotCombinationProduct }),
    createTextRow('生产许可', 'productionLicense'),
    createTextRow('服务电话', 'servicePhone'),
    createDaysRow('保质期', 'qualityPeriod', '请输入有效期', {
      isEnabled: isNotCombinationProduct,
      onLeave: page => page.changeQualityPeriod(),
    }),
    createDaysRow('提醒天数', 'expireDay', '提醒天数必须小于有效期', {
      isEnabled: page => isNotCombinationProduct(page) && Number(page.form.qualityPeriod) > 0,
      onLeave: page => page.changeQualityPeriod(),
    }),
  ],
}

const taxSection: FormSection<GoodsEdit> = {
  title: '税收信息',
  rows: [
    createDecimalRow('进项税率', 'inputTax', '%', { isEnabled: isNotCombinationProduct }),
    createDecimalRow('销项税率', 'outputTax', '%', { isEnabled: isNotCombinationProduct }),
    createTextRow('税编编号', 'taxCode', { maxLength: 50 }),
    createTextRow('税编名称', 'taxName', { maxLength: 100 }),
    createDecimalRow('税编税率', 'taxRate', '%', { placeholder: '请输入销项税率' }),
  ],
}

const descriptionRows: readonly Row[] = [
  createTextRow('货号', 'itemNo', { maxLength: 22, placeholder: '请输入商品货号' }),
  createNumberRow('排序编号', 'weight', { decimals: 0 }),
  createTextRow('快捷码', 'spell', { must: true }),
  createTextRow('箱装规格', 'boxedNum'),
  createTextRow('商品属性', 'attribute'),
]
const createRemarkRow = (key: string): Row =>
  createTextRow(key, `attachRemark.${key}`, {
    placeholder: `请输入附加${key}`,
    getValue: ({ form }) => form.attachRemark?.find(other => other.key === key)?.remark,
    setValue: (page, value) => page.setAdditionalRemark(key, String(value)),
  })
const weightRow: Row = createNumberRow('重量', 'goodsWeight', {
  getSuffix: () => 'KG',
  isShown: ({ form }) => !isWeighedOrCountedType(form.goodsType) || form.goodsType === 'SPLIT',
})

export function createGoodsTabs(page: GoodsEdit): readonly FormTab<GoodsEdit>[] {
  const { settings, isNew } = page
  const basicSections = [createBasicSection(page), stockSection]
  if (page.canSearchCloudCatalogue) basicSections.unshift(cloudSearchSection)
  const quantityTierSections = createQuantityTierSections(settings.goodsLadderLevel)

  // `GoodsForm.vue` contains the tabs without sections; `fields` tells which fields the user fills in there
  const tabs: FormTab<GoodsEdit>[] = [
    { text: '基本信息', sections: basicSections },
    { text: '价格管理', sections: [priceLevelSection, ...quantityTierSections, exchangePointsSection] },
    { text: '其他信息', sections: [switchSection, manufacturerSection, taxSection, createDescriptionSection(page)] },
    { text: '商品图片', fields: ['img'] },
  ]

  if (isNew) tabs.push({ text: STORES_TAB })
  return tabs
}
/** Creates the section with the number, the barcodes, the name, the type and the first prices. Only the first barcode is at the top. */
function createBasicSection(page: GoodsEdit): FormSection<GoodsEdit> {
  const [firstBarcodeRow, ...otherBarcodeRows] = page.codeList.map((_, index) => createProductBarcodeRow(index))
  return {
    title: '基本信息',
    rows: [
      ...createProductNumberRows(page),
      firstBarcodeRow!,
      ...nameAndTypeRows,
      ...firstPriceRows,
      addBarcodeButton,
      ...otherBarcodeRows,
    ],
  }
}
/** The server stores the remark in one of its spare fields. */
const REMARK_FIELD = 'spare4'
function createDescriptionSection({ settings, form }: GoodsEdit): FormSection<GoodsEdit> {
  const additionalRemarks = settings.goodsAttachRemark ? (form.attachRemark ?? []) : []
  return {
    title: '其他信息',
    rows: [
      ...descriptionRows,
      ...additionalRemarks.map(({ key }) => createRemarkRow(key)),
      weightRow,
      createTextRow('备注', REMARK_FIELD, { maxLength: 100, placeholder: '请输入商品备注' }),
    ],
  }
}
