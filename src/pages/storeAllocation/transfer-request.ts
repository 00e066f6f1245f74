import { loadContent, loadWithMask, successByStatus } from '@/common/http'
import type { GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import { attachments, type HeaderRow, handlerRow, readOnlyRow, remark, text } from '@/documents/editor/header-rows'
import { type OrganisationRole, organisation, warehouse } from '@/documents/editor/place-rows'
import { open } from '@/platform/dialogs'
import { getQuantityStatus } from '@/rules/amounts'
import { removeLocationAndBatch } from '@/rules/locations'
import { SelectCustomer } from '@/select-model'
import { TransferEdit, TransferLinePopup } from './transfer-edit'

type Fields = readonly (keyof VoucherHeader)[]

export const inWarehouseFields: Fields = ['warehouseId', 'warehouseName', 'locationManage']
const outWarehouseFields: Fields = [
  'outWarehouseId',
  'outWarehouseName',
  'outLocationManage',
  'outHasBatch',
  'outWarehouseBatchOutWay',
]
export const schemeFields: Fields = ['schemeId', 'schemeName']
const senderFields: Fields = ['outMerchantId', 'outMerchantName', ...outWarehouseFields]

const sender: OrganisationRole = {
  id: 'outMerchantId',
  name: 'outMerchantName',
  getPickerProps: ({ merchantId }) => ({ superiorOrg: 2, searchable: { orgId: merchantId, hasTransfer: true } }),
}

interface TransferScheme {
  id: string
  name: string
}

/** The row for the transfer scheme. Each time the user opens the picker, the schemes between the two stores are loaded. */
const scheme: HeaderRow = {
  label: '调拨分组',
  field: 'schemeName',
  must: true,
  isEnabled: ({ form }) => Boolean(form.merchantId),
  async openPicker({ form: { merchantId: inOrgId, outMerchantId: outOrgId, schemeName: chosen } }) {
    const path = 'delivery/deliveryTransferSchemes/getMerchantSchemes'
    const request = () => loadContent<TransferScheme[]>(path, { inOrgId, outOrgId }, successByStatus, [])
    const schemes = inOrgId && outOrgId ? await loadWithMask('加载中', request) : []
    const valueList = schemes?.map(({ id, name }) => ({ value: id, text: name }))
    const option = valueList && (await open(SelectCustomer, { title: '调拨分组', valueList, chosen }))
    return option && { header: { schemeId: option.value, schemeName: option.text } }
  },
}

/** Creates the header rows of an application. The row for the receiving store differs between the editors. */
export const requestRows = (receivingStoreRow: HeaderRow): readonly HeaderRow[] => [
  receivingStoreRow,
  warehouse('调入仓库', { fields: inWarehouseFields, clearsLines: 'never', showsLocationKind: false }),
  organisation('调出机构', { role: sender, dependentFields: [...outWarehouseFields, ...schemeFields] }),
  warehouse('调出仓库', {
    owner: 'outMerchantId',
    fields: outWarehouseFields,
    clearsLines: 'never',
    showsLocationKind: false,
  }),
  scheme,
  handlerRow(),
  readOnlyRow('处理人', 'confirmName', { isShown: ({ form }) => Boolean(form.confirmName) }),
  readOnlyRow('处理日期', 'confirmTime', { isShown: ({ form }) => Boolean(form.confirmTime) }),
  text('联系信息', 'linker'),
  remark,
  attachments,
]

/** The editor for applications, in which a store asks another store for products. */
export class TransferRequest extends TransferEdit {
  override readonly quantityWord: string = '申请'
  readonly headerRows = requestRows(
    organisation('调入机构', { dependentFields: [...inWarehouseFields, ...schemeFields, ...senderFields] }),
  )

  override readonly pickerType: string = 'BRANCH_TRANSFER'

  /**
   * An application has no locations. The sending store chooses its locations in the delivery, and the receiving store in the acceptance.
   */
  override readonly hasLocations = false
  protected override controlGoodBefore({ item }: LineOperation) {
    return removeLocationAndBatch(removeLocationAndBatch(item), 'out')
  }

  override getLineTone(line: GoodsLine) {
    return this.form.orderId ? getQuantityStatus(line) : ''
  }

  control(operation: LineOperation) {
    return new ApplicationLinePopup(this, operation)
  }
}

class ApplicationLinePopup extends TransferLinePopup {
  readonly word = '申请'
  protected readonly canTypeAmount = false
}
