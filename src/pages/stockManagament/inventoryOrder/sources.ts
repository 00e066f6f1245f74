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

/** The number is asked for last: mostly the place says enough. */
function search(header: VoucherHeader, fixesWarehouse = false) {
  const { fields, values } = placeSearch(header, '盘点', 'merchant', fixesWarehouse)
  return { fields: [...fields.map(field => ({ ...field, folded: false })), { ...documentNo(), folded: true }], values }
}

const places = [field('盘点机构', 'merchantName'), field('盘点仓库', 'warehouseName'), { ...madeBy, label: '创建' }]

/** A plan can be counted while it is open; one for a closed shop, only once the stock has been locked for it. */
const isOpen = ({ state, planType, hasLock }: DocumentRow): boolean =>
  keyOf(state) === 'NOAUDIT' && (keyOf(planType) === 'YY' || (keyOf(planType) === 'TY' && Boolean(hasLock)))

/** The plan that is counted for. It brings its place; what has been counted stays, and its user knows where it goes. */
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

/** What others have counted for the plan already: their goods take the place of the lines. */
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
      // a plan's pre-counts are few, however old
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
