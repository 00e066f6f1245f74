import { toNumber } from '@/common/number-format'
import { choiceRow } from '@/forms/choice-row'
import { type FormRow, numberRow, textRow } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import { isTypeExcluded } from '../lsGoods/goods-edit'
import type { ApplicationEdit } from './application-edit'
import { isPaidByShare } from './suppliers'

type Row = FormRow<ApplicationEdit>

const hasNewSupplier = ({ form }: ApplicationEdit) => toNumber(form.addSupplierType) !== 0
const hasExistingSupplier = (page: ApplicationEdit) => !hasNewSupplier(page)

const goods: readonly Row[] = [
  textRow('条码', 'code', {
    isCode: true,
    must: true,
    max: 15,
    buttons: [{ icon: 'iconsaoma', label: '扫描条码', run: page => page.scanGoods() }],
  }),
  textRow('名称', 'name', { must: true }),
  choiceRow('商品类型', ['goodsType', 'goodTypeName'], page => page.options.goodsTypes, {
    refuses: (_, { key }) => isTypeExcluded(key),
  }),
  { label: '类别', field: 'categoryName', hint: '请选择类别', openPicker: page => page.pickCategory() },
  textRow('规格', 'goodsSpec', { must: true }),
  textRow('单位', 'unit', { must: true }),
  numberRow('保质期', 'qualityPeriod', { decimals: 0, hint: '请输入有效期', mark: () => '天' }),
  numberRow('进货价', 'purchasePrice', { kind: 'PURCHASE_PRICE' }),
  numberRow('零售价', 'price'),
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
    idField: 'supplierId',
    hint: '请选择供应商',
    isShown: hasExistingSupplier,
    // Without an id, the name is that of a supplier who doesn't exist yet, so don't show it as a chosen supplier.
    value: ({ form }) => (form.supplierId ? form.supplierName : ''),
    openPicker: page => page.pickSupplier(),
  },
  textRow('供应商名称', 'supplierName', {
    isShown: hasNewSupplier,
    setValue: (page, name) => page.set({ supplierName: String(name), supplierId: '' }),
  }),
  choiceRow('供应商类型', ['supplierType', 'supplierTypeText'], page => page.options.supplierType),
  numberRow('扣点率设置', 'pointVal', {
    decimals: 2,
    hint: '请输入扣点率',
    mark: () => '%',
    isShown: ({ form }) => isPaidByShare(String(form.supplierType)),
  }),
  textRow('联系人', 'supplierLinker'),
  textRow('联系电话', 'supplierPhone'),
  textRow('联系地址', 'supplierAddress'),
]

export const applicationTabs: readonly FormTab<ApplicationEdit>[] = [
  {
    text: '上传图片',
    fields: ['img'],
    sections: [
      { title: '新品设置', rows: goods },
      { title: '供应商设置', rows: supplier },
    ],
  },
]
