import { byStatus, read, reading } from '@/common/http'
import type { GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import { attachments, type HeaderRow, handler, remark, shownOnly, text } from '@/documents/editor/header-rows'
import { organisation, type Party, warehouse } from '@/documents/editor/place-rows'
import { open } from '@/platform/dialogs'
import { orderedTone } from '@/rules/amounts'
import { withoutPlace } from '@/rules/locations'
import { SelectCustomer } from '@/select-model'
import { TransferEdit, TransferLine } from './transfer-edit'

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

const sender: Party = {
  id: 'outMerchantId',
  name: 'outMerchantName',
  offered: ({ merchantId }) => ({ superiorOrg: 2, searchable: { orgId: merchantId, hasTransfer: true } }),
}

interface TransferScheme {
  id: string
  name: string
}

/** The row for the transfer scheme. The schemes that both stores share are loaded each time the user opens the picker. */
const scheme: HeaderRow = {
  label: '调拨分组',
  field: 'schemeName',
  must: true,
  enabled: ({ form }) => Boolean(form.merchantId),
  async pick({ form: { merchantId: inOrgId, outMerchantId: outOrgId, schemeName: chosen } }) {
    const path = 'delivery/deliveryTransferSchemes/getMerchantSchemes'
    const request = () => read<TransferScheme[]>(path, { inOrgId, outOrgId }, byStatus, [])
    const schemes = inOrgId && outOrgId ? await reading('加载中', request) : []
    const valueList = schemes?.map(({ id, name }) => ({ value: id, text: name }))
    const option = valueList && (await open(SelectCustomer, { title: '调拨分组', valueList, chosen }))
    return option && { header: { schemeId: option.value, schemeName: option.text } }
  },
}

/** Creates the header rows of an application. The row for the receiving store is passed in, because it differs between the editors. */
export const requestRows = (receiver: HeaderRow): readonly HeaderRow[] => [
  receiver,
  warehouse('调入仓库', { fields: inWarehouseFields, clearsLines: 'never', marked: false }),
  organisation('调出机构', { party: sender, clears: [...outWarehouseFields, ...schemeFields] }),
  warehouse('调出仓库', {
    owner: 'outMerchantId',
    fields: outWarehouseFields,
    clearsLines: 'never',
    marked: false,
  }),
  scheme,
  handler(),
  shownOnly('处理人', 'confirmName', { shown: ({ form }) => Boolean(form.confirmName) }),
  shownOnly('处理日期', 'confirmTime', { shown: ({ form }) => Boolean(form.confirmTime) }),
  text('联系信息', 'linker'),
  remark,
  attachments,
]

/** Editor in which a store applies for products of another store. */
export class TransferRequest extends TransferEdit {
  override readonly zeroTitle: string = '申请'
  readonly headerRows = requestRows(
    organisation('调入机构', { clears: [...inWarehouseFields, ...schemeFields, ...senderFields] }),
  )

  override readonly pickerType: string = 'BRANCH_TRANSFER'

  /**
   * An application has no locations. The sending store chooses its locations in the delivery, and the receiving store in the acceptance.
   */
  override readonly hasLocations = false
  protected override controlGoodBefore({ item }: LineOperation) {
    return withoutPlace(withoutPlace(item), 'out')
  }

  override lineTone(line: GoodsLine) {
    return this.form.orderId ? orderedTone(line) : ''
  }

  control(operation: LineOperation) {
    return new RequestedLine(this, operation)
  }
}

class RequestedLine extends TransferLine {
  readonly word = '申请'
  protected readonly typesAmount = false
}
