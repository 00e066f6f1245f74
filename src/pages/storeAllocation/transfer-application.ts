import { loadContentOrShowError, loadWithSpinner } from '@/common/http'
import type { GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import {
  attachmentsRow,
  createEmployeeRow,
  createReadOnlyRow,
  createTextHeaderRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow, type OrganisationRole } from '@/documents/editor/organisation-rows'
import { compareWithOrderedQuantity } from '@/rules/amounts'
import { removeLocationAndBatch } from '@/rules/locations'
import { chooseOption } from '@/select-model'
import { TransferEdit, TransferLinePopup } from './transfer-edit'

type HeaderFields = readonly (keyof VoucherHeader)[]

export const receivingWarehouseFields: HeaderFields = ['warehouseId', 'warehouseName', 'locationManage']
const sendingWarehouseFields: HeaderFields = [
  'outWarehouseId',
  'outWarehouseName',
  'outLocationManage',
  'outHasBatch',
  'outWarehouseBatchOutWay',
]
export const transferSchemeFields: HeaderFields = ['schemeId', 'schemeName']
const sendingStoreFields: HeaderFields = ['outMerchantId', 'outMerchantName', ...sendingWarehouseFields]

const sendingStoreRole: OrganisationRole = {
  idField: 'outMerchantId',
  nameField: 'outMerchantName',
  getPickerProps: ({ merchantId }) => ({ superiorOrg: 2, searchable: { orgId: merchantId, hasTransfer: true } }),
}

interface TransferScheme {
  id: string
  name: string
}

/** The row for the transfer scheme (调拨分组), an agreement between the two stores. Each time the picker opens, the schemes are loaded. */
const transferSchemeRow: HeaderRow = {
  label: '调拨分组',
  field: 'schemeName',
  must: true,
  isEnabled: ({ form }) => Boolean(form.merchantId),
  async openPicker({ form }) {
    const { merchantId, outMerchantId, schemeName: chosen } = form
    // without both stores, the user sees an empty list
    const areBothStoresChosen = merchantId && outMerchantId
    const schemes = areBothStoresChosen ? await loadTransferSchemes(merchantId, outMerchantId) : []
    if (!schemes) return undefined

    const valueList = schemes.map(({ id, name }) => ({ value: id, text: name }))
    const option = await chooseOption({ title: '调拨分组', valueList, chosen })
    return option && { header: { schemeId: option.value, schemeName: option.text } }
  },
}

const loadTransferSchemes = (receivingStoreId: string, sendingStoreId: string) =>
  loadWithSpinner('加载中', () =>
    loadContentOrShowError<TransferScheme[]>(
      'delivery/deliveryTransferSchemes/getMerchantSchemes',
      { inOrgId: receivingStoreId, outOrgId: sendingStoreId },
      { defaultContent: [] },
    ),
  )

/** Creates the header rows of a transfer application. The row for the receiving store differs between the editors. */
export const createTransferApplicationHeaderRows = (receivingStoreRow: HeaderRow): readonly HeaderRow[] => [
  receivingStoreRow,
  createWarehouseRow('调入仓库', {
    fields: receivingWarehouseFields,
    whenToDeleteLines: 'never',
    shouldShowLocationKind: false,
  }),
  createOrganisationRow('调出机构', {
    role: sendingStoreRole,
    fieldsToClear: [...sendingWarehouseFields, ...transferSchemeFields],
  }),
  createWarehouseRow('调出仓库', {
    ownerIdField: 'outMerchantId',
    fields: sendingWarehouseFields,
    whenToDeleteLines: 'never',
    shouldShowLocationKind: false,
  }),
  transferSchemeRow,
  createEmployeeRow(),
  createReadOnlyRow('处理人', 'confirmName', { isShown: ({ form }) => Boolean(form.confirmName) }),
  createReadOnlyRow('处理日期', 'confirmTime', { isShown: ({ form }) => Boolean(form.confirmTime) }),
  createTextHeaderRow('联系信息', 'linker'),
  remarkRow,
  attachmentsRow,
]

/** The editor for transfer applications, in which a store asks another store for products. */
export class TransferApplication extends TransferEdit {
  override readonly quantityWord: string = '申请'
  readonly headerRows = createTransferApplicationHeaderRows(
    createOrganisationRow('调入机构', {
      fieldsToClear: [...receivingWarehouseFields, ...transferSchemeFields, ...sendingStoreFields],
    }),
  )

  override readonly pickerDocumentType: string = 'BRANCH_TRANSFER'

  /**
   * A transfer application has no locations. The sending store chooses its locations later, in the delivery, and the receiving store when
   * it accepts the delivery.
   */
  override readonly hasLocations = false
  protected override controlGoodBefore({ item }: LineOperation) {
    return removeLocationAndBatch(removeLocationAndBatch(item), 'out')
  }

  override getLineColourClass(line: GoodsLine) {
    return this.form.orderId ? compareWithOrderedQuantity(line) : ''
  }

  control(operation: LineOperation) {
    return new ApplicationLinePopup(this, operation)
  }
}

class ApplicationLinePopup extends TransferLinePopup {
  readonly quantityLabelPrefix = '申请'
  protected readonly canTypeAmount = false
}
