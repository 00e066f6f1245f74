/** The states of a product: new, normal, no longer purchased, no longer sold, and discontinued. */
export const goodsStates = [
  { text: '新品', key: 'NEW_PRODUCT' },
  { text: '正常', key: 'NORMAL' },
  { text: '停购', key: 'STOPBUY' },
  { text: '停售', key: 'STOPSALE' },
  { text: '淘汰', key: 'DISABLED' },
]
