import { toNumber } from '@/common/number-format'
import { createChoiceRow } from '@/forms/choice-row'
import { createNumberRow, createTextRow, type FormRow } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import { isProductTypeExcluded } from '../lsGoods/goods-edit'
import type { ApplicationEdit } from './application-edit'
import { EXISTING_SUPPLIER, isNewSupplierRequested, NEW_SUPPLIER } from './applications'
import { isPaidBySalesShare } from './suppliers'

type Row = FormRow<ApplicationEdit>

const isExistingSupplierChosen = ({ form }: ApplicationEdit) => !isNewSupplierRequested(form)

const productRows: readonly Row[] = [
  createTextRow('条码', 'code', {
    isCode: true,
    must: true,
    maxLength: 15,
    buttons: [{ icon: 'iconsaoma', label: '扫描条码', run: page => page.scanGoods() }],
  }),
  createTextRow('名称', 'name', { must: true }),
  createChoiceRow('商品类型', ['goodsType', 'goodTypeName'], page => page.options.goodsTypes, {
    isOptionDisabled: (_, { key }) => isProductTypeExcluded(key),
  }),
  { label: '类别', field: 'categoryName', placeholder: '请选择类别', openPicker: page => page.pickCategory() },
  createTextRow('规格', 'goodsSpec', { must: true }),
  createTextRow('单位', 'unit', { must: true }),
  createNumberRow('保质期', 'qualityPeriod', { decimals: 0, placeholder: '请输入有效期', getSuffix: () => '天' }),
  createNumberRow('进货价', 'purchasePrice', { priceKind: 'PURCHASE_PRICE' }),
  createNumberRow('零售价', 'price'),
]

const supplierRows: readonly Row[] = [
  {
    label: '选择方式',
    field: 'addSupplierType',
    getValue: ({ form }) => toNumber(form.addSupplierType),
    options: [
      { text: '已有供应商', value: EXISTING_SUPPLIER },
      { text: '新建供应商', value: NEW_SUPPLIER },
    ],
  },
  {
    label: '供应商',
    field: 'supplierName',
    idField: 'supplierId',
    placeholder: '请选择供应商',
    isShown: isExistingSupplierChosen,
    // Without a `supplierId`, `supplierName` belongs to a new supplier, so don't show it in this row for existing suppliers.
    getValue: ({ form }) => (form.supplierId ? form.supplierName : ''),
    openPicker: page => page.pickSupplier(),
  },
  createTextRow('供应商名称', 'supplierName', {
    isShown: ({ form }) => isNewSupplierRequested(form),
    setValue: (page, name) => page.setFields({ supplierName: String(name), supplierId: '' }),
  }),
  createChoiceRow('供应商类型', ['supplierType', 'supplierTypeText'], page => page.options.supplierType),
  createNumberRow('扣点率设置', 'pointVal', {
    decimals: 2,
    placeholder: '请输入扣点率',
    getSuffix: () => '%',
    isShown: ({ form }) => isPaidBySalesShare(String(form.supplierType)),
  }),
  createTextRow('联系人', 'supplierLinker'),
  createTextRow('联系电话', 'supplierPhone'),
  createTextRow('联系地址', 'supplierAddress'),
]

export const applicationTabs: readonly FormTab<ApplicationEdit>[] = [
  {
    text: '上传图片',
    fields: ['img'],
    sections: [
      { title: '新品设置', rows: productRows },
      { title: '供应商设置', rows: supplierRows },
    ],
  },
]
