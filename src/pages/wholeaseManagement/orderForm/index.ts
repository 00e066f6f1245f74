import { createWholesaleListDefinition } from '../wholesale-list'

export default createWholesaleListDefinition({
  title: '批发订货单',
  voucherType: 'SL_WHOLESALE_PURCHASE',
  documentWord: '订货',
  organisationPlaceholder: '请选择批发机构',
  warehousePlaceholder: '请选择出库仓库',
})
