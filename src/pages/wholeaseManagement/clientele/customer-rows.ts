import { choiceRow } from '@/forms/choice-row'
import { type FormRow, numberedNames, numberRow, textRow } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import type { FormTab } from '@/records/record-edit'
import { type Option, SelectCustomer, SelectSalesmans } from '@/select-model'
import type { CustomerEdit, CustomerForm, CustomerOptions } from './customer-edit'

type Row = FormRow<CustomerEdit>

/** Creates a form row whose options come with the record, such as the customer types. The row stores the id and shows the name. */
const recordOptionRow = (
  label: string,
  fieldPrefix: string,
  optionList: keyof CustomerOptions,
  hint = `请选择${label}`,
): Row =>
  choiceRow(label, [`${fieldPrefix}Id`, `${fieldPrefix}Name`], ({ options }) => options[optionList] as Option[], {
    must: true,
    hint,
  })

/**
 * Creates a form row that stores one of a few keys, such as "NORMAL". `texts` contains the text for each key. For any other key, the row
 * looks empty. `getDependentFields` returns other fields that change with the key.
 */
const keyOptionRow = (
  label: string,
  field: keyof CustomerForm,
  texts: Readonly<Record<string, string>>,
  getOptions: (page: CustomerEdit) => readonly Option[] | undefined,
  properties: Partial<Row> & { getDependentFields?: (key: string) => Partial<CustomerForm> } = {},
): Row => {
  const { getDependentFields, ...row } = properties
  return {
    label,
    field,
    idField: field,
    hint: `请选择${label}`,
    value: ({ form }) => texts[String(form[field])],
    async openPicker(page) {
      const valueList = getOptions(page)
      const chosen = valueList?.find(({ key }) => key === String(page.form[field]))?.text
      const option = await open(SelectCustomer, { title: label, valueList, chosen })
      return option && { [field]: option.key, ...getDependentFields?.(option.key ?? '') }
    },
    ...row,
  }
}

/** The number of days for each settlement method with a fixed period, such as 7 for weekly payment. The user can't change it. */
const fixedPeriods: Record<string, number> = { CASH: 0, WEEK: 7, MONTH: 30 }

const hasSettlementDate = ({ form }: CustomerEdit) => form.balanceMode === 'DATE'
const isPrepaid = ({ form }: CustomerEdit) => form.balanceMode === 'YCK'
const period = (label: string, unit: string, isForDate: boolean): Row =>
  numberRow(label, 'settlePeriod', {
    max: 5,
    hint: '请输入结算周期',
    mark: () => unit,
    isShown: page => hasSettlementDate(page) === isForDate,
    isEnabled: page => !isPrepaid(page) && !((page.form.balanceMode ?? '') in fixedPeriods),
  })

const payTypes = { STORE: '储值付款', MIX: '混合付款' }
const payOptions = Object.entries(payTypes).map(([key, text]) => ({ key, text }))

const customerNo = ({ autoNo }: CustomerEdit): Row =>
  autoNo
    ? { label: '客户编号', field: 'no', must: true, hint: '自动生成编号', isEnabled: () => false }
    : textRow('客户编号', 'no', { max: 10, must: true, hint: '请输入编号' })

export const customerTabs = (page: CustomerEdit): readonly FormTab<CustomerEdit>[] => [
  {
    text: '大客户管理',
    sections: [
      {
        title: '基本信息',
        rows: [
          customerNo(page),
          textRow('客户名称', 'name', { max: 20, must: true }),
          recordOptionRow('客户类别', 'type', 'typeList'),
          recordOptionRow('客户区域', 'area', 'areaList'),
          {
            label: '业务员',
            field: 'employeeName',
            hint: '请选择业务员',
            async openPicker({ form: { orgId: merchantId } }) {
              const row = await open(SelectSalesmans, { merchantId, queryForm: { state: 'NORMAL' } })
              return row && { employeeId: row.id, employeeName: row.name }
            },
          },
          textRow('联系人', 'linker', { max: 10 }),
          textRow('联系电话', 'phone', { max: 12, isPhone: true }),
          {
            label: '定位锁定',
            field: 'locationLock',
            options: [
              { text: '否', value: 'false', no: true },
              { text: '是', value: 'true' },
            ],
            value: ({ form }) => String(String(form.locationLock) === 'true'),
          },
          keyOptionRow(
            '状态',
            'state',
            { NORMAL: '正常状态', DJ_BUSINESS: '冻结业务', DJ_ACCOUNTS: '冻结账款', DISABLED: '停用状态' },
            page => page.options.state,
            { must: true },
          ),
          textRow('备注信息', 'positionName', { max: 200, hint: '请输入备注' }),
        ],
      },
      {
        title: '批发机构',
        rows: [
          {
            label: '批发机构',
            field: 'orgRange',
            must: true,
            options: [
              { text: '所有机构', value: true },
              { text: '部分机构', value: false },
            ],
            value: page => page.hasAll,
            setValue: (page, hasAll) => page.setRange(Boolean(hasAll)),
            async openPicker(page) {
              if (!page.hasAll) await page.selectOrganisations()
              return undefined
            },
            notes: ({ hasAll, merchants }) => (hasAll ? [] : numberedNames(merchants)),
            buttons: [
              {
                icon: 'icongengduo2',
                label: '选择组织机构',
                isShown: page => !page.hasAll,
                run: page => page.selectOrganisations(),
              },
            ],
          },
        ],
      },
      {
        title: '账号相关',
        rows: [
          textRow('账号', 'account', { max: 20, isEnabled: page => !page.hasAccount }),
          { label: '密码', field: 'password', type: 'secret', max: 30 },
        ],
      },
      {
        title: '结算相关',
        rows: [
          recordOptionRow('价格方案', 'plan', 'planList', '请输入价格方案'),
          keyOptionRow(
            '结算方式',
            'balanceMode',
            { OTHER: '指定周期', CASH: '现结', WEEK: '周结', MONTH: '月结', DATE: '指定日期', YCK: '预存款' },
            page => page.options.settleTypes,
            { must: true, getDependentFields: key => (key in fixedPeriods ? { settlePeriod: fixedPeriods[key] } : {}) },
          ),
          period('结算日期', '号/月', true),
          period('结算周期', '天', false),
          numberRow('付款比例', 'limitAmount', { max: 3, mark: () => '%', isEnabled: page => !isPrepaid(page) }),
          keyOptionRow('付款方式', 'payType', payTypes, () => payOptions),
        ],
      },
      { title: '地址信息', rows: [textRow('详细地址', 'address', { max: 100 })] },
      {
        title: '公司信息',
        rows: [
          textRow('公司名称', 'companyName', { max: 30 }),
          textRow('信用代码', 'creditCode', { max: 30 }),
          textRow('开户银行', 'bankName', { max: 30 }),
          textRow('银行账号', 'bankNo', { max: 30 }),
          textRow('座机电话', 'telPhone', { type: 'tel', isPhone: true }),
        ],
      },
    ],
  },
]
