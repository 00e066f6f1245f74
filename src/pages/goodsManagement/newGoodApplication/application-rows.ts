import { toNumber } from '@/common/number-format'
import { type FormRow, textRow } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import type { ApplicationEdit } from './application-edit'
import { sharesSales } from './suppliers'

type Row = FormRow<ApplicationEdit>

const number = (label: string, field: string, more: Partial<Row> = {}): Row => ({
  label,
  field,
  type: 'num',
  decimals: 2,
  ...more,
})

const asksForNew = ({ form }: ApplicationEdit) => toNumber(form.addSupplierType) !== 0
const known = (page: ApplicationEdit) => !asksForNew(page)

const goods: readonly Row[] = [
  textRow('条码', 'code', {
    isCode: true,
    must: true,
    max: 15,
    buttons: [{ icon: 'iconsaoma', label: '扫描条码', run: page => page.scanGoods() }],
  }),
  textRow('名称', 'name', { must: true }),
  { label: '商品类型', field: 'goodTypeName', pick: page => page.pickType() },
  { label: '类别', field: 'categoryName', hint: '请选择类别', pick: page => page.pickCategory() },
  textRow('规格', 'goodsSpec', { must: true }),
  textRow('单位', 'unit', { must: true }),
  number('保质期', 'qualityPeriod', { decimals: 0, hint: '请输入有效期', mark: () => '天' }),
  number('进货价', 'purchasePrice', { kind: 'PURCHASE_PRICE' }),
  number('零售价', 'price'),
]

const supplier: readonly Row[] = [
  {
    label: '选择方式',
    field: 'addSupplierType',
    value: ({ form }) => toNumber(form.addSupplierType),
    options: [
      { text: '已有供应商', value: 0 },
      { text: '新建供应商', value: 1 },
    ],
  },
  {
    label: '供应商',
    field: 'supplierName',
    hint: '请选择供应商',
    shown: known,
    // a name that was typed for a new one is nobody's
    value: ({ form }) => form.supplierId && form.supplierName,
    pick: page => page.pickSupplier(),
  },
  textRow('供应商名称', 'supplierName', {
    shown: asksForNew,
    write: (page, name) => page.set({ supplierName: String(name), supplierId: '' }),
  }),
  { label: '供应商类型', field: 'supplierTypeText', pick: page => page.pickSupplierType() },
  number('扣点率设置', 'pointVal', {
    hint: '请输入扣点率',
    mark: () => '%',
    shown: ({ form }) => sharesSales(String(form.supplierType)),
  }),
  textRow('联系人', 'supplierLinker'),
  textRow('联系电话', 'supplierPhone'),
  textRow('联系地址', 'supplierAddress'),
]

export const applicationTabs: readonly FormTab<ApplicationEdit>[] = [
  {
    text: '上传图片',
    sections: [
      { title: '新品设置', rows: goods },
      { title: '供应商设置', rows: supplier },
    ],
  },
]
