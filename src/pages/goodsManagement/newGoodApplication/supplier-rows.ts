import { choiceRow } from '@/forms/choice-row'
import { type FormRow, numberRow, textRow } from '@/forms/form-row'
import type { FormSection, FormTab } from '@/records/record-edit'
import { hasState } from '@/select-model/picker'
import type { SupplierEdit } from './supplier-edit'
import { type Area, isPaidByShare, priceBases } from './suppliers'

type Row = FormRow<SupplierEdit>

const number = (label: string, field: string, unit: string, properties?: Partial<Row>): Row =>
  numberRow(label, field, { hint: `请输入${label}`, mark: () => unit, ...properties })

const isOfType =
  (...types: string[]) =>
  ({ form }: SupplierEdit) =>
    types.includes(form.type ?? '')
const shareRow = (label: string, field: string): Row =>
  number(label, field, '%', { decimals: 2, isShown: ({ form }) => isPaidByShare(form.type) })

const priceBasisRow = (label: string, field: string): Row =>
  choiceRow(label, [field, `${field}Text`], () => priceBases, { title: '订货单价', hint: '点击选择订货单价' })
const prices: FormSection<SupplierEdit> = {
  title: '采购单价配置',
  rows: [
    priceBasisRow('订货单价', 'purchasePrice'),
    priceBasisRow('入库单价', 'storeInPrice'),
    priceBasisRow('退货单价', 'storeOutPrice'),
  ],
}

const isPaidOnFixedDay = ({ form }: SupplierEdit) => form.balanceMode === 'DATE'
const period = (label: string, hint: string, unit: string, isOnFixedDay: boolean): Row =>
  number(label, 'settlePeriod', unit, {
    hint,
    decimals: 0,
    isShown: page => isPaidOnFixedDay(page) === isOnFixedDay,
    isEnabled: ({ form }) => ['OTHER', 'DATE'].includes(form.balanceMode ?? ''),
  })

/** Creates the row for the supplier's number. The row is read-only for merchants whose numbers are assigned by the server. */
const supplierNo = ({ options }: SupplierEdit): Row =>
  options.autoSupplierNo
    ? { label: '编号', field: 'no', hint: '自动生成编号', isEnabled: () => false }
    : textRow('编号', 'no', { max: 8 })

export const supplierTabs = (page: SupplierEdit): readonly FormTab<SupplierEdit>[] => [
  {
    text: '供应商管理',
    sections: [
      {
        title: '基础信息',
        rows: [
          supplierNo(page),
          textRow('名称', 'name', { must: true, hint: '请输入供应商名称' }),
          textRow('快捷码', 'spell', { max: 100 }),
          textRow('简称', 'fullName', { max: 50 }),
          choiceRow('类型', ['type', 'typeText'], page => page.options.types, {
            title: '供应商类型',
            must: true,
            hint: '点击选择供应商类型',
            change: (page, option) => page.changeType(option),
          }),
          shareRow('零售价扣率', 'pointVal'),
          shareRow('活动扣率', 'specialPointVal'),
          shareRow('会员价扣率', 'vipPointVal'),
          shareRow('批发价扣率', 'wholesalePointVal1'),
          choiceRow('结算方式', ['balanceMode', 'balanceModeName'], page => page.options.settleTypes, {
            must: true,
            change: (page, option) => page.changeBalanceMode(option),
          }),
          period('结算周期', '请输入结算周期1-1000/天', '天', false),
          period('结算日期', '请输入结算日期1-28/天', '日/月', true),
          number('送货周期', 'deliveryPeriod', '天', { decimals: 0, isShown: isOfType('NORMAL', 'CONSIGNMENT') }),
          number('租赁金额', 'leaseAmount', '天', { decimals: 2, isShown: isOfType('LEASE') }),
          choiceRow('区域', ['areaId', 'areaName'], page => page.options.areaList, {
            must: true,
            refuses: (_, area: Area) => hasState(area, 'DISABLED'),
          }),
          textRow('开户行', 'bankName', { max: 50 }),
          textRow('银行账号', 'bankNo', { max: 30 }),
          textRow('信用代码', 'creditNo', { max: 30 }),
          textRow('联系人', 'linker', { max: 30 }),
          textRow('联系电话', 'phone', { max: 36 }),
          choiceRow('状态', ['state', 'stateText'], page => page.options.states),
          textRow('联系地址', 'address', { max: 100 }),
          textRow('备注', 'remark', { max: 500 }),
        ],
      },
      ...(isPaidByShare(page.form.type) || page.form.type === 'LEASE' ? [] : [prices]),
    ],
  },
]
