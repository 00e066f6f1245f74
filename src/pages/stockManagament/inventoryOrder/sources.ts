import { judgeBySuccessField, loadContentOrShowError } from '@/common/http'
import { isSameId } from '@/common/ids'
import { type DocumentRow, type GoodsLine, getEnumKey, type VoucherHeader } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { describeLostLocationsAndBatches, removeLocationsInOldWarehouse } from '@/documents/editor/organisation-rows'
import {
  createOrganisationSearchFields,
  createSourceDocumentList,
  createSourceDocumentsRow,
  parseSourceDocuments,
  stringifySourceDocuments,
} from '@/documents/editor/source-documents'
import { toWarehouseFields } from '@/documents/goods/warehouses'
import { flattenEnums } from '@/forms/reply-fields'
import { createTextCardRow, creatorRow } from '@/lists/card-rows'
import { openDialog } from '@/platform/dialogs'
import { SelectDocuments } from '@/select-model'
import { createDocumentNumberField } from '@/select-model/search-fields'

/** Returns the search fields for count plans and pre-counts. The document number is rarely needed, so it's hidden at first. */
function createCountPlanSearchOptions(header: VoucherHeader, { isWarehouseFixed = false } = {}) {
  const { fields, values } = createOrganisationSearchFields(header, {
    labelPrefix: '盘点',
    parameterPrefix: 'merchant',
    isWarehouseFixed,
  })
  const visibleFields = fields.map(field => ({ ...field, isHiddenWhenCollapsed: false }))
  const numberField = { ...createDocumentNumberField(), isHiddenWhenCollapsed: true }
  return { fields: [...visibleFields, numberField], values }
}

const commonCardRows = [
  createTextCardRow('盘点机构', 'merchantName'),
  createTextCardRow('盘点仓库', 'warehouseName'),
  { ...creatorRow, label: '创建' },
]

/** Whether a count plan can be chosen. The plan must be open. If the shop closes for the count ("TY"), the stock must also be locked. */
function canChooseCountPlan({ state, planType, hasLock }: DocumentRow): boolean {
  const isOpen = getEnumKey(state) === 'NOAUDIT'
  if (!isOpen) return false

  const type = getEnumKey(planType)
  return type === 'YY' || (type === 'TY' && Boolean(hasLock))
}

/** The header row for the count plan. Choosing a plan also sets the organisation and the warehouse. The lines stay. */
export const countPlanRow = createSourceDocumentsRow({
  label: '盘点批号',
  field: 'checkVoucherNo',
  getSources: ({ checkVoucherId, checkVoucherNo }) => createSourceDocumentList(checkVoucherId, checkVoucherNo),
  must: true,
  chooseSourceDocuments: ({ form }) =>
    openDialog(SelectDocuments, {
      title: '请选择盘点批号',
      voucherType: 'SL_CHECK_PLAN',
      priceKind: null,
      successRule: judgeBySuccessField,
      ...createCountPlanSearchOptions(form),
      rows: [...commonCardRows, { label: '盘点类型', text: ({ planType }) => (planType as { text?: string })?.text }],
      closesOnTap: true,
      isDisabled: row => !canChooseCountPlan(row),
    }),
  /** Returns the plan's header fields, and the document's lines. In another warehouse, the lines lose their locations and batches. */
  async loadContentFromSourceDocuments([plan], page) {
    const lines = removeLocationsInOldWarehouse(page, page.form.warehouseId, plan.warehouseId ?? '')
    // for example "库位" (locations), or an empty text
    const lostValues = describeLostLocationsAndBatches(page, lines)
    return {
      question: createWarehouseQuestion(page, plan, lostValues),
      losesData: lostValues !== '',
      header: createHeaderFromCountPlan(plan),
      lines,
    }
  },
})

/**
 * Returns the question whether to move the lines to the plan's warehouse, where they lose `lostValues`. False if there are no lines, or if
 * they weren't entered for another warehouse.
 */
function createWarehouseQuestion({ form, tableData }: DocumentEditMixin, plan: DocumentRow, lostValues: string) {
  const { merchantName, warehouseId = '', warehouseName = '' } = plan
  const isOtherWarehouse = Boolean(form.warehouseId) && !isSameId(form.warehouseId, warehouseId)
  if (!isOtherWarehouse || tableData.length === 0) return false

  const lossWarning = lostValues && `，已选择的${lostValues}会清除`
  return `已录入的商品将计入${merchantName}的${warehouseName}${lossWarning}，是否继续?`
}

/** Returns the header fields that a document gets from its count plan. */
function createHeaderFromCountPlan(plan: DocumentRow): Partial<VoucherHeader> {
  const { planType, planRange, warehouseId = '', warehouseName = '', locationManage, hasBatch, batchOutWay } = plan
  return {
    checkVoucherId: plan.id,
    checkVoucherNo: plan.no,
    merchantId: plan.merchantId,
    merchantName: plan.merchantName,
    // also adds the texts `planTypeText` and `planRangeText`
    ...flattenEnums({ planType, planRange }),
    ...toWarehouseFields({ id: warehouseId, no: '', name: warehouseName, locationManage, hasBatch, batchOutWay }),
  }
}

/** The header row for pre-counts (预盘单), which colleagues have made for the count plan. Their lines replace the document's own lines. */
export const preCountsRow = createSourceDocumentsRow({
  label: '预盘单',
  field: 'preVoucherInfos',
  getSources: ({ preVoucherInfos }) => parseSourceDocuments(preVoucherInfos),
  chooseSourceDocuments: ({ form }) =>
    openDialog(SelectDocuments, {
      title: '点击选择预盘单',
      voucherType: 'SL_CHECK_PRE',
      priceKind: null,
      successRule: judgeBySuccessField,
      query: { noCheckVoucher: true, checkVoucherId: form.checkVoucherId, state: 'AUDIT' },
      ...createCountPlanSearchOptions(form, { isWarehouseFixed: true }),
      // no search by date: a plan has only a few pre-counts, and older ones are still relevant
      noDates: true,
      rows: commonCardRows,
      allowsMultiple: true,
      chosen: parseSourceDocuments(form.preVoucherInfos),
      emptyMessage: '请选择预盘单',
    }),
  async loadContentFromSourceDocuments(chosen, { form }) {
    const query = { voucherId: form.checkVoucherId, perIds: chosen.map(({ id }) => id).join(',') }
    const lines = await loadContentOrShowError<GoodsLine[]>('voucher/checkPlanVouchers/selectCheckPreGoods', query)
    return lines && { header: { preVoucherInfos: stringifySourceDocuments(chosen) }, lines }
  },
})
