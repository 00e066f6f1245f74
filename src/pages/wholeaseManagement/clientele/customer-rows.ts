import { createChoiceRow } from '@/forms/choice-row'
import { createNumberRow, createTextRow, type FormRow, formatNumberedList } from '@/forms/form-row'
import { openDialog } from '@/platform/dialogs'
import type { FormTab } from '@/records/record-edit'
import { chooseOption, type Option, SelectSalesmans } from '@/select-model'
import type { CustomerEdit, CustomerForm } from './customer-edit'

type CustomerFormRow = FormRow<CustomerEdit>

/** Creates a form row whose options come with the record, such as the customer types. The row stores the id and shows the name. */
const createRecordOptionRow = (
  label: string,
  fieldPrefix: string,
  optionsKey: 'typeList' | 'areaList' | 'planList',
  placeholder = `请选择${label}`,
): CustomerFormRow =>
  createChoiceRow(label, [`${fieldPrefix}Id`, `${fieldPrefix}Name`], ({ options }) => options[optionsKey], {
    must: true,
    placeholder,
  })

interface KeyOptionRowProperties {
  must?: boolean
  /** The text to show for each key. For any other key, the row looks empty. */
  texts: Readonly<Record<string, string>>
  /** Returns the options that the user can choose from. */
  getOptions: (page: CustomerEdit) => readonly Option[] | undefined
  /** Returns other fields that change with the key. For example, weekly payment sets the settlement period to 7 days. */
  getDependentFields?: (key: string) => Partial<CustomerForm>
}

/** Creates a form row that stores one of a few keys, such as "NORMAL", and shows its text. A choice can also set other fields. */
const createKeyOptionRow = (
  label: string,
  field: keyof CustomerForm,
  { must, texts, getOptions, getDependentFields }: KeyOptionRowProperties,
): CustomerFormRow => ({
  label,
  field,
  // the form stores only the key, so there is no other field for an id
  idField: field,
  must,
  placeholder: `请选择${label}`,
  getValue: ({ form }) => texts[String(form[field])],
  async openPicker(page) {
    const valueList = getOptions(page)
    const chosen = valueList?.find(({ key }) => key === String(page.form[field]))?.text
    const option = await chooseOption({ title: label, valueList, chosen })
    if (!option) return undefined
    return { [field]: option.key, ...getDependentFields?.(option.key ?? '') }
  },
})

/** The number of days for each settlement method that prescribes one, such as 7 for weekly payment. The user can't change it. */
const prescribedPeriods: Record<string, number> = { CASH: 0, WEEK: 7, MONTH: 30 }

const isSettledOnFixedDay = ({ form }: CustomerEdit) => form.balanceMode === 'DATE'
const isPrepaid = ({ form }: CustomerEdit) => form.balanceMode === 'YCK'
const isPeriodPrescribed = ({ form }: CustomerEdit) => (form.balanceMode ?? '') in prescribedPeriods
/** Creates the row for the payment day of each month or, without `isForFixedDay`, for the number of days until payment. */
const createSettlementPeriodRow = (
  label: string,
  unit: string,
  { isForFixedDay }: { isForFixedDay: boolean },
): CustomerFormRow =>
  createNumberRow(label, 'settlePeriod', {
    maxLength: 5,
    placeholder: '请输入结算周期',
    getSuffix: () => unit,
    // both rows edit the same field, so only one of them is shown
    isShown: page => isSettledOnFixedDay(page) === isForFixedDay,
    isEnabled: page => !isPrepaid(page) && !isPeriodPrescribed(page),
  })

const payTypes = { STORE: '储值付款', MIX: '混合付款' }
const payOptions = Object.entries(payTypes).map(([key, text]) => ({ key, text }))

const createCustomerNumberRow = ({ autoNo }: CustomerEdit): CustomerFormRow =>
  autoNo
    ? { label: '客户编号', field: 'no', must: true, placeholder: '自动生成编号', isEnabled: () => false }
    : createTextRow('客户编号', 'no', { maxLength: 10, must: true, placeholder: '请输入编号' })

export const createCustomerTabs = (page: CustomerEdit): readonly FormTab<CustomerEdit>[] => [
  {
    text: '大客户管理',
    sections: [
      {
        title: '基本信息',
        rows: [
          createCustomerNumberRow(page),
          createTextRow('客户名称', 'name', { maxLength: 20, must: true }),
          createRecordOptionRow('客户类别', 'type', 'typeList'),
          createRecordOptionRow('客户区域', 'area', 'areaList'),
          {
            label: '业务员',
            field: 'employeeName',
            placeholder: '请选择业务员',
            async openPicker({ form: { orgId: merchantId } }) {
              const row = await openDialog(SelectSalesmans, { merchantId, queryForm: { state: 'NORMAL' } })
              return row && { employeeId: row.id, employeeName: row.name }
            },
          },
          createTextRow('联系人', 'linker', { maxLength: 10 }),
          createTextRow('联系电话', 'phone', { maxLength: 12, isPhone: true }),
          {
            label: '定位锁定',
            field: 'locationLock',
            options: [
              { text: '否', value: 'false', isNo: true },
              { text: '是', value: 'true' },
            ],
            // a missing value means "false"
            getValue: ({ form }) => (String(form.locationLock) === 'true' ? 'true' : 'false'),
          },
          createKeyOptionRow('状态', 'state', {
            must: true,
            texts: { NORMAL: '正常状态', DJ_BUSINESS: '冻结业务', DJ_ACCOUNTS: '冻结账款', DISABLED: '停用状态' },
            getOptions: page => page.options.state,
          }),
          createTextRow('备注信息', 'positionName', { maxLength: 200, placeholder: '请输入备注' }),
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
            getValue: page => page.hasAll,
            setValue: (page, hasAll) => page.setHasAllOrganisations(Boolean(hasAll)),
            async openPicker(page) {
              if (!page.hasAll) await page.selectOrganisations()
              return undefined
            },
            getNotes: ({ hasAll, merchants }) => (hasAll ? [] : formatNumberedList(merchants)),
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
          createTextRow('账号', 'account', { maxLength: 20, isEnabled: page => !page.hasAccount }),
          { label: '密码', field: 'password', type: 'secret', maxLength: 30 },
        ],
      },
      {
        title: '结算相关',
        rows: [
          createRecordOptionRow('价格方案', 'plan', 'planList', '请输入价格方案'),
          createKeyOptionRow('结算方式', 'balanceMode', {
            must: true,
            texts: { OTHER: '指定周期', CASH: '现结', WEEK: '周结', MONTH: '月结', DATE: '指定日期', YCK: '预存款' },
            getOptions: page => page.options.settleTypes,
            getDependentFields: key => (key in prescribedPeriods ? { settlePeriod: prescribedPeriods[key] } : {}),
          }),
          createSettlementPeriodRow('结算日期', '号/月', { isForFixedDay: true }),
          createSettlementPeriodRow('结算周期', '天', { isForFixedDay: false }),
          createNumberRow('付款比例', 'limitAmount', {
            maxLength: 3,
            getSuffix: () => '%',
            isEnabled: page => !isPrepaid(page),
          }),
          createKeyOptionRow('付款方式', 'payType', { texts: payTypes, getOptions: () => payOptions }),
        ],
      },
      { title: '地址信息', rows: [createTextRow('详细地址', 'address', { maxLength: 100 })] },
      {
        title: '公司信息',
        rows: [
          createTextRow('公司名称', 'companyName', { maxLength: 30 }),
          createTextRow('信用代码', 'creditCode', { maxLength: 30 }),
          createTextRow('开户银行', 'bankName', { maxLength: 30 }),
          createTextRow('银行账号', 'bankNo', { maxLength: 30 }),
          createTextRow('座机电话', 'telPhone', { type: 'tel', isPhone: true }),
        ],
      },
    ],
  },
]
