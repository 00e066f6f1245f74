import { permissions } from '@/common/session'
import { push } from '@/platform/navigation'

/**
 * The screens that neither the menu nor another screen opens, each with how the permission codes begin of which a user must
 * hold one. Where the server alone decides, there is none.
 */
const screens = new Map([
  ['/pages/stockManagament/stockAdjust/index', 'mobile:stocks:stockAdjust:'],
  ['/pages/goodsManagement/businessScope/index', ''],
  ['/pages/wholeaseManagement/clienteleSettle/index', 'mobile:wholesales:wholesaleSettlement:'],
  ['/pages/pagesMemberCard/memberCard/index', 'mobile:members:memberCard:'],
  ['/pages/marketing/marketingList/index', ''],
  ['/pages/delivery/requireGoodsHandle/add', 'requireGoodsHandle:handle'],
])

/** Opens the screen that the page's address named, if it is one of these. */
export async function openByAddress(address: string): Promise<void> {
  const [path = '', query] = address.split('?', 2)
  const prefix = screens.get(path)
  if (prefix === undefined) return
  const id = new URLSearchParams(query).get('id')
  // a task is nothing without its document
  if (path.endsWith('/add') && !id) return
  const allowed = prefix === '' || [...permissions()].some(code => code.startsWith(prefix))
  if (!allowed) return push('/pages/explain/explain?type=rule')
  await push(id ? `${path}?id=${encodeURIComponent(id)}` : path)
}
