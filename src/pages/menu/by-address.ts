import { permissions } from '@/common/session'
import { push } from '@/platform/navigation'

/**
 * The screens that only open by the page's address, each with a prefix. The user needs a permission whose code starts with it. If it is
 * empty, only the server checks the permission.
 */
const permissionPrefixes = new Map([
  ['/pages/stockManagament/stockAdjust/index', 'mobile:stocks:stockAdjust:'],
  ['/pages/goodsManagement/businessScope/index', ''],
  ['/pages/wholeaseManagement/clienteleSettle/index', 'mobile:wholesales:wholesaleSettlement:'],
  ['/pages/pagesMemberCard/memberCard/index', 'mobile:members:memberCard:'],
  ['/pages/marketing/marketingList/index', ''],
  ['/pages/delivery/requireGoodsHandle/add', 'requireGoodsHandle:handle'],
])

/** Opens the screen at this address, if it is one of the above. */
export async function openByAddress(address: string): Promise<void> {
  const [path = '', query] = address.split('?', 2)
  const prefix = permissionPrefixes.get(path)
  if (prefix === undefined) return
  const id = new URLSearchParams(query).get('id')
  // an editor can't open here without the id of its document
  if (path.endsWith('/add') && !id) return
  const allowed = prefix === '' || [...permissions()].some(code => code.startsWith(prefix))
  if (!allowed) return push('/pages/explain/explain?type=rule')
  await push(id ? `${path}?id=${encodeURIComponent(id)}` : path)
}
