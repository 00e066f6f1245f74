import { type FormRow, textRow } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import type { FormSection, FormTab } from '@/records/record-edit'
import { type Option, SelectCustomer } from '@/select-model'
import { inState } from '@/select-model/picker'
import type { SupplierEdit } from './supplier-edit'
import { type Area, priceBases, type SupplierForm, sharesSales } from './suppliers'

type Row = FormRow<SupplierEdit>

const number = (label: string, field: string, unit: string, more: Partial<Row> = {}): Row => ({
  label,
  field,
  type: 'num',
  hint: `请输入${label}`,
  mark: () => unit,
  ...more,
})

const isOfType =
  (...types: string[]) =>
  ({ form }: SupplierEdit) =>
    types.includes(form.type ?? '')
const share = (label: string, field: string): Row =>
  number(label, field, '%', { decimals: 2, shown: ({ form }) => sharesSales(form.type) })

/** A row whose value is chosen from a short list; what else follows from the choice is the page's affair. */
const choice = (
  label: string,
  field: string,
  options: (page: SupplierEdit) => readonly Option[] | undefined,
  change: (page: SupplierEdit, option: Option) => Partial<SupplierForm>,
  title = label,
): Row => ({
  label,
  field,
  hint: `点击选择${title}`,
  async pick(page) {
    const option = await open(SelectCustomer, {
      title,
      valueList: options(page),
      chosen: (page.form as Record<string, unknown>)[field],
    })
    return option && change(page, option)
  },
})

const basis = (label: string, field: string): Row =>
  choice(
    label,
    `${field}Text`,
    () => priceBases,
    (_, { key, text }) => ({ [field]: key, [`${field}Text`]: text }),
    '订货单价',
  )
const prices: FormSection<SupplierEdit> = {
  title: '采购单价配置',
  rows: [basis('订货单价', 'purchasePrice'), basis('入库单价', 'storeInPrice'), basis('退货单价', 'storeOutPrice')],
}

const isDated = ({ form }: SupplierEdit) => form.balanceMode === 'DATE'
const period = (label: string, hint: string, unit: string, dated: boolean): Row =>
  number(label, 'settlePeriod', unit, {
    hint,
    decimals: 0,
    shown: page => isDated(page) === dated,
    enabled: ({ form }) => ['OTHER', 'DATE'].includes(form.balanceMode ?? ''),
  })

/** Some merchants let the server number their suppliers. */
const supplierNo = ({ options }: SupplierEdit): Row =>
  options.autoSupplierNo
    ? { label: '编号', field: 'no', hint: '自动生成编号', enabled: () => false }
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
          {
            ...choice(
              '类型',
              'typeText',
              page => page.options.types,
              (page, option) => page.changeType(option),
              '供应商类型',
            ),
            must: true,
          },
          share('零售价扣率', 'pointVal'),
          share('活动扣率', 'specialPointVal'),
          share('会员价扣率', 'vipPointVal'),
          share('批发价扣率', 'wholesalePointVal1'),
          {
            ...choice(
              '结算方式',
              'balanceModeName',
              page => page.options.settleTypes,
              (page, option) => page.changeBalanceMode(option),
            ),
            must: true,
          },
          period('结算周期', '请输入结算周期1-1000/天', '天', false),
          period('结算日期', '请输入结算日期1-28/天', '日/月', true),
          number('送货周期', 'deliveryPeriod', '天', { decimals: 0, shown: isOfType('NORMAL', 'CONSIGNMENT') }),
          number('租赁金额', 'leaseAmount', '天', { decimals: 2, shown: isOfType('LEASE') }),
          {
            label: '区域',
            field: 'areaName',
            must: true,
            async pick({ options, form }) {
              const area: Area | undefined = await open(SelectCustomer, {
                title: '区域',
                valueList: options.areaList,
                labelProp: 'name',
                chosen: form.areaName,
                refuses: (option: Area) => inState(option, 'DISABLED'),
              })
              return area && { areaId: area.id, areaName: area.name }
            },
          },
          textRow('开户行', 'bankName', { max: 50 }),
          textRow('银行账号', 'bankNo', { max: 30 }),
          textRow('信用代码', 'creditNo', { max: 30 }),
          textRow('联系人', 'linker', { max: 30 }),
          textRow('联系电话', 'phone', { max: 36 }),
          choice(
            '状态',
            'stateText',
            page => page.options.states,
            (_, { key, text }) => ({ state: key, stateText: text }),
          ),
          textRow('联系地址', 'address', { max: 100 }),
          textRow('备注', 'remark', { max: 500 }),
        ],
      },
      ...(sharesSales(page.form.type) || page.form.type === 'LEASE' ? [] : [prices]),
    ],
  },
]
