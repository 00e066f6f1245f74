import { createChoiceRow } from '@/forms/choice-row'
import { createNumberRow, createTextRow, type FormRow } from '@/forms/form-row'
import type { FormSection, FormTab } from '@/records/record-edit'
import { hasOneOfStates } from '@/select-model/picker'
import type { SupplierEdit } from './supplier-edit'
import { isPaidBySalesShare, priceBases, type SupplierArea } from './suppliers'

type Row = FormRow<SupplierEdit>

const createNumberRowWithUnit = (label: string, field: string, unit: string, properties?: Partial<Row>): Row =>
  createNumberRow(label, field, { placeholder: `请输入${label}`, getSuffix: () => unit, ...properties })

const hasSupplierType =
  (...types: string[]) =>
  ({ form }: SupplierEdit) =>
    types.includes(form.type ?? '')
const createSalesShareRow = (label: string, field: string): Row =>
  createNumberRowWithUnit(label, field, '%', { decimals: 2, isShown: ({ form }) => isPaidBySalesShare(form.type) })

const createPriceBasisRow = (label: string, field: string): Row =>
  createChoiceRow(label, [field, `${field}Text`], () => priceBases, {
    title: '订货单价',
    placeholder: '点击选择订货单价',
  })
const priceBasisSection: FormSection<SupplierEdit> = {
  title: '采购单价配置',
  rows: [
    createPriceBasisRow('订货单价', 'purchasePrice'),
    createPriceBasisRow('入库单价', 'storeInPrice'),
    createPriceBasisRow('退货单价', 'storeOutPrice'),
  ],
}

const isPaidOnFixedDay = ({ form }: SupplierEdit) => form.balanceMode === 'DATE'
/** Whether the user enters the period or day of payment. All other modes have a fixed period, such as a week. */
const isPaymentPeriodEditable = ({ form }: SupplierEdit) => ['OTHER', 'DATE'].includes(form.balanceMode ?? '')
/**
 * Creates a row for `settlePeriod`. If the supplier is paid on a fixed day, this field contains the day of the month, otherwise the number
 * of days between payments.
 */
const createPaymentPeriodRow = (
  label: string,
  placeholder: string,
  unit: string,
  { isForFixedDay }: { isForFixedDay: boolean },
): Row =>
  createNumberRowWithUnit(label, 'settlePeriod', unit, {
    placeholder,
    decimals: 0,
    isShown: page => isPaidOnFixedDay(page) === isForFixedDay,
    isEnabled: isPaymentPeriodEditable,
  })

/** Creates the row for the supplier's number. The row is read-only if the server assigns the numbers of suppliers. */
const createSupplierNumberRow = ({ options }: SupplierEdit): Row =>
  options.autoSupplierNo
    ? { label: '编号', field: 'no', placeholder: '自动生成编号', isEnabled: () => false }
    : createTextRow('编号', 'no', { maxLength: 8 })

const supplierRows: readonly Row[] = [
  createTextRow('名称', 'name', { must: true, placeholder: '请输入供应商名称' }),
  createTextRow('快捷码', 'spell', { maxLength: 100 }),
  createTextRow('简称', 'fullName', { maxLength: 50 }),
  createChoiceRow('类型', ['type', 'typeText'], page => page.options.types, {
    title: '供应商类型',
    must: true,
    placeholder: '点击选择供应商类型',
    handleChoice: (page, option) => page.changeType(option),
  }),
  createSalesShareRow('零售价扣率', 'pointVal'),
  createSalesShareRow('活动扣率', 'specialPointVal'),
  createSalesShareRow('会员价扣率', 'vipPointVal'),
  createSalesShareRow('批发价扣率', 'wholesalePointVal1'),
  createChoiceRow('结算方式', ['balanceMode', 'balanceModeName'], page => page.options.settleTypes, {
    must: true,
    handleChoice: (page, option) => page.changeBalanceMode(option),
  }),
  createPaymentPeriodRow('结算周期', '请输入结算周期1-1000/天', '天', { isForFixedDay: false }),
  createPaymentPeriodRow('结算日期', '请输入结算日期1-28/天', '日/月', { isForFixedDay: true }),
  createNumberRowWithUnit('送货周期', 'deliveryPeriod', '天', {
    decimals: 0,
    isShown: hasSupplierType('NORMAL', 'CONSIGNMENT'),
  }),
  createNumberRowWithUnit('租赁金额', 'leaseAmount', '天', { decimals: 2, isShown: hasSupplierType('LEASE') }),
  createChoiceRow('区域', ['areaId', 'areaName'], page => page.options.areaList, {
    must: true,
    isOptionDisabled: (_, area: SupplierArea) => hasOneOfStates(area, 'DISABLED'),
  }),
  createTextRow('开户行', 'bankName', { maxLength: 50 }),
  createTextRow('银行账号', 'bankNo', { maxLength: 30 }),
  createTextRow('信用代码', 'creditNo', { maxLength: 30 }),
  createTextRow('联系人', 'linker', { maxLength: 30 }),
  createTextRow('联系电话', 'phone', { maxLength: 36 }),
  createChoiceRow('状态', ['state', 'stateText'], page => page.options.states),
  createTextRow('联系地址', 'address', { maxLength: 100 }),
  createTextRow('备注', 'remark', { maxLength: 500 }),
]

export function createSupplierTabs(page: SupplierEdit): readonly FormTab<SupplierEdit>[] {
  const { type } = page.form
  const sections: FormSection<SupplierEdit>[] = [
    { title: '基础信息', rows: [createSupplierNumberRow(page), ...supplierRows] },
  ]
  const hasFixedPurchasePrices = !isPaidBySalesShare(type) && type !== 'LEASE'
  if (hasFixedPurchasePrices) sections.push(priceBasisSection)
  return [{ text: '供应商管理', sections }]
}
