import { bySuccess, read } from '@/common/http'
import { sameId } from '@/common/ids'
import { type DocumentRow, type GoodsLine, keyOf, type VoucherHeader } from '@/common/voucher'
import { linesMoved, lostPlaces } from '@/documents/editor/place-rows'
import { placeSearch, sourceOf, sources, sourcesIn, sourcesText } from '@/documents/editor/source-documents'
import { takeWarehouse } from '@/documents/goods/warehouses'
import { flattenEnums } from '@/forms/reply-fields'
import { field, madeBy } from '@/lists/card-rows'
import { open } from '@/platform/dialogs'
import { SelectDocuments } from '@/select-model'
import { documentNo } from '@/select-model/search-fields'

/**
 * Returns the search panel for count plans and pre-counts. Organisation and warehouse are mostly enough, so the document number is
 * collapsed.
 */
function search(header: VoucherHeader, fixesWarehouse = false) {
  const { fields, values } = placeSearch(header, '盘点', 'merchant', fixesWarehouse)
  return { fields: [...fields.map(field => ({ ...field, folded: false })), { ...documentNo(), folded: true }], values }
}

const places = [field('盘点机构', 'merchantName'), field('盘点仓库', 'warehouseName'), { ...madeBy, label: '创建' }]

/** Whether the user can count for a plan. It must be open. If the shop closes for the count (TY), its stock must also be locked. */
const isOpen = ({ state, planType, hasLock }: DocumentRow): boolean =>
  keyOf(state) === 'NOAUDIT' && (keyOf(planType) === 'YY' || (keyOf(planType) === 'TY' && Boolean(hasLock)))

/** The header row for the count plan. Choosing a plan also sets its organisation and warehouse. Lines that are already counted stay. */
export const plan = sources({
  label: '盘点批号',
  field: 'checkVoucherNo',
  chosen: ({ checkVoucherId, checkVoucherNo }) => sourceOf(checkVoucherId, checkVoucherNo),
  must: true,
  choose: ({ form }) =>
    open(SelectDocuments, {
      title: '请选择盘点批号',
      voucherType: 'SL_CHECK_PLAN',
      priceKind: null,
      judged: bySuccess,
      ...search(form),
      rows: [...places, { label: '盘点类型', text: ({ planType }) => (planType as { text?: string })?.text }],
      atOnce: true,
      refuses: row => !isOpen(row),
    }),
  async take([row], page) {
    const { id, no, merchantId, merchantName, warehouseId = '', warehouseName = '', planType, planRange } = row
    const { locationManage, hasBatch, batchOutWay } = row
    const isElsewhere = Boolean(page.form.warehouseId) && !sameId(page.form.warehouseId, warehouseId)
    const lines = linesMoved(page, page.form.warehouseId, warehouseId)
    const lost = lostPlaces(page, lines)
    const loses = lost && `，已选择的${lost}会清除`
    const question = `已录入的商品将计入${merchantName}的${warehouseName}${loses}，是否继续?`
    return {
      ask: isElsewhere && page.tableData.length > 0 && question,
      danger: lost !== '',
      header: {
        checkVoucherId: id,
        checkVoucherNo: no,
        merchantId,
        merchantName,
        ...flattenEnums({ planType, planRange }),
        ...takeWarehouse({ id: warehouseId, no: '', name: warehouseName, locationManage, hasBatch, batchOutWay }),
      },
      lines,
    }
  },
})

/** The header row for the pre-counts that colleagues have made for the plan. Their lines replace those of the document. */
export const preCounts = sources({
  label: '预盘单',
  field: 'preVoucherInfos',
  chosen: ({ preVoucherInfos }) => sourcesIn(preVoucherInfos),
  choose: ({ form }) =>
    open(SelectDocuments, {
      title: '点击选择预盘单',
      voucherType: 'SL_CHECK_PRE',
      priceKind: null,
      judged: bySuccess,
      query: { noCheckVoucher: true, checkVoucherId: form.checkVoucherId, state: 'AUDIT' },
      ...search(form, true),
      // a plan has only a few pre-counts, and old ones are needed, too
      noDates: true,
      rows: places,
      many: true,
      chosen: sourcesIn(form.preVoucherInfos),
      none: '请选择预盘单',
    }),
  async take(chosen, { form }) {
    const query = { voucherId: form.checkVoucherId, perIds: chosen.map(({ id }) => id).join(',') }
    const lines = await read<GoodsLine[]>('voucher/checkPlanVouchers/selectCheckPreGoods', query)
    return lines && { header: { preVoucherInfos: sourcesText(chosen) }, lines }
  },
})
