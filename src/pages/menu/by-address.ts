import { getPermissions } from '@/common/session'
import { push } from '@/platform/navigation'

/**
 * The screens that can only be opened with an address after "#" in the browser, because no menu entry or button leads to them. Each value
 * is a prefix: the user needs a permission whose code starts with it. If the prefix is empty, only the server checks permissions.
 */
const permissionPrefixes = new Map([
  ['/pages/stockManagament/stockAdjust/index', 'mobile:stocks:stockAdjust:'],
  ['/pages/goodsManagement/businessScope/index', ''],
  ['/pages/wholeaseManagement/clienteleSettle/index', 'mobile:wholesales:wholesaleSettlement:'],
  ['/pages/pagesMemberCard/memberCard/index', 'mobile:members:memberCard:'],
  ['/pages/marketing/marketingList/index', ''],
  ['/pages/delivery/requireGoodsHandle/add', 'requireGoodsHandle:handle'],
])

/** Opens the screen with this address if it is listed in `permissionPrefixes`. Users without permission see an explanation instead. */
export async function openScreenByAddress(address: string): Promise<void> {
  const [path = '', query] = address.split('?', 2)
  const prefix = permissionPrefixes.get(path)
  if (prefix === undefined) return
  const id = new URLSearchParams(query).get('id')
  // an editor needs the id of its document
  if (path.endsWith('/add') && !id) return
  const allowed = prefix === '' || [...getPermissions()].some(code => code.startsWith(prefix))
  if (!allowed) return push('/pages/explain/explain?type=rule')
  await push(id ? `${path}?id=${encodeURIComponent(id)}` : path)
}
