/**
 * Maps the icon names of this app to icons of the Tabler set. The names come from an icon font, and most are pinyin. All Tabler icons are
 * listed in node_modules/@iconify-json/tabler/icons.json. The build puts only the icons in this table into the module
 * "virtual:icon-pictures".
 */
export const icons: Record<string, string> = {
  // screen headers, fields and dialogs
  iconback: 'chevron-left',
  iconright: 'chevron-right',
  iconxiayibu1: 'chevron-right',
  iconzhankai1: 'chevron-down',
  icongengduo2: 'dots',
  iconguanbi: 'x',
  iconwancheng: 'check',
  iconjinzhi: 'ban',
  iconxinzeng: 'plus',
  iconsousuo: 'search',
  iconzhongzhi: 'arrow-back-up',
  iconriqi: 'calendar',
  icondingdanhao: 'hash',
  iconzanwushuju2: 'inbox',
  iconsaoma: 'scan',
  icontiaoma: 'barcode',
  iconshanchu: 'trash',
  iconshuaxin: 'refresh',
  icondingdan: 'file-text',
  iconlanya: 'bluetooth',
  iconpaizhao: 'camera',

  // the menu screen and its tabs
  icontongjibaobiao: 'chart-bar',
  iconwode: 'user',
  iconyonghu: 'user-circle',
  iconduizhangguanli: 'info-circle',
  iconshouquan: 'id-badge-2',
  iconxitongguanli: 'settings',
  iconkefu: 'headset',

  // products
  iconleibie: 'category',
  iconshangpin: 'package',
  iconfeiyong: 'coin-yuan',
  iconpandianmingxi: 'list-details',
  iconzhangdan: 'tags',
  iconxingzhuangjiehe: 'ad-2',
  iconkuweiguanli: 'archive',
  iconzhekouquan: 'rosette-discount',

  // purchasing
  iconpihaoguanli: 'clipboard-list',
  icondinghuodan: 'shopping-cart',
  icondinghuodan1: 'calendar-repeat',
  iconxinruku: 'package-import',
  iconxinchuku: 'package-export',
  iconyingfuzhangdan: 'clipboard-text',

  // stock
  iconkucun1: 'packages',
  iconkucunchushihua: 'box-multiple',
  iconkucuntiaobo2: 'arrows-exchange',
  iconbaosun1: 'package-off',
  iconbaoyi: 'stack-push',
  iconlingyongchuku: 'file-export',
  iconqitachuku: 'upload',
  iconqitaruku: 'download',
  iconkuaisupandian: 'bolt',
  iconpandianluru: 'clipboard-data',
  iconcangkumianji: 'building-warehouse',
  icontihuohexiao: 'shopping-bag-check',

  // wholesale, members and malls
  iconkehu2: 'users',
  iconfangxingpifadan: 'file-invoice',
  'iconxiaoshoudan-': 'receipt-2',
  icontuihuodanhao: 'receipt-refund',
  iconhequanjilu: 'ticket',
  iconshangchengdingdanxiaotubiao: 'shopping-bag',

  // stores, the distribution centre and transfers
  iconyaohuojianhuo: 'basket',
  'iconcangchuguanli-yanshouguanli-caigouyanshou': 'checklist',
  iconyaohuoshenqing: 'basket-minus',
  iconyaohuoshenqing1: 'file-check',
  iconruku: 'transfer-in',
  iconchuku: 'transfer-out',
  icontabletbeifen: 'truck-delivery',
  icontuihuodingdan: 'truck-return',
  'iconcebianlan-peisongtongzhidanicons': 'truck',
  'icona-SLH_tuihuituihuijilupiliangtuihui': 'rotate-2',
  icontuihuo: 'shopping-cart-plus',
  icontuihuoshenqingchuli: 'file-x',
  iconpeisongdan: 'arrows-split-2',
  iconcaigourenwu: 'list-check',
}
