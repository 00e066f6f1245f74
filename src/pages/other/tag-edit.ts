import type { Numeric } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  createEmployeeRow,
  createOptionRow,
  createTextHeaderRow,
  employeeFields,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow } from '@/documents/editor/organisation-rows'
import { LinePopup } from '@/documents/goods/line-popup'
import type { Option } from '@/select-model'
import { priceTypes } from './price-types'

const paperSizes: readonly Option[] = ['A4', 'A5', '其他'].map(text => ({ text }))

const title = createTextHeaderRow('单据标题', 'title', { must: true })
const organisationRow = createOrganisationRow('组织机构', { fieldsToClear: employeeFields })
const printRows = [
  createOptionRow('价格类型', priceTypes, { textField: 'priceText', valueField: 'priceType' }),
  createOptionRow('纸张类型', paperSizes, { textField: 'paperSize' }),
  remarkRow,
]

declare module '@/common/voucher' {
  interface VoucherHeader {
    priceType?: string
    priceText?: string
    paperSize?: string
  }
  interface GoodsLine {
    brandName?: string
    barCount?: Numeric
    retailPrice?: Numeric
    specialPrice?: Numeric
    limitCount?: Numeric
    vipLimitCount?: Numeric
  }
}

/** Base class of the line popups in price tag documents. */
export abstract class TagPopup extends LinePopup {
  readonly title = '设定打印数量'
  override readonly canClearToZero = false
}

/** Base class of the editors for price tag documents, which list the products that need price tags or posters. */
export abstract class TagDocumentEdit extends DocumentEditMixin {
  readonly headerRows = this.isOrganisationShownBeforeEmployee
    ? [title, organisationRow, createEmployeeRow(), ...printRows]
    : [title, createEmployeeRow(), organisationRow, ...printRows]
  protected get isOrganisationShownBeforeEmployee(): boolean {
    return true
  }
  readonly headerChecks: readonly Check[] = [
    requireField('title', '请填写单据标题'),
    requireField('merchantId', '请选择组织机构'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks = []
  override readonly saveAndApproveLabels = ['保存', '审核'] as const

  /** Whoever can edit the document can also approve it, because there is no separate permission for approving. */
  override hasPermissionFor(action: string): boolean {
    return action === this.approvalPermission || super.hasPermissionFor(action)
  }

  override readonly shouldReturnToHeader = true

  protected override initFormTable(): void {
    const { form } = this
    form.priceText = priceTypes.find(({ value }) => value === String(form.priceType))?.text ?? form.priceText
  }

  /** The lines need no location, because a tag doesn't show one. */
  override readonly hasLocations = false
  protected override getProductLookupQuery(code: string) {
    return { code, orgId: this.form.merchantId, 'page.pn': 1, 'page.size': 10 }
  }

  /** The first part of the text for a missing value, as in "无条码" (no barcode). */
  protected readonly missingPrefix: string = '无'
  override getProductDetails({ no = '', code, goodsSpec, unit = '', brandName }: GoodsLine) {
    const barcode = code || `${this.missingPrefix}条码`
    const specification = goodsSpec || `${this.missingPrefix}规格`
    return [`（${no}）`, barcode, `${specification}/${unit}/${brandName || '-'}`]
  }
  override getUnitText(_line: GoodsLine) {
    return ''
  }
}
