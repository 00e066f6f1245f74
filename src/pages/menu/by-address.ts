import { getPermissions } from '@/common/session'
import { push } from '@/platform/navigation'

/**
 * The screens that no menu entry or button leads to. Users can only open them with an address after "#" in the browser. Each value is the
 * beginning of a permission code that the user needs. If it is empty, only the server checks permissions.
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
  const requiredPrefix = permissionPrefixes.get(path)
  const isListed = requiredPrefix !== undefined
  if (!isListed) return

  const id = new URLSearchParams(query).get('id')
  // an editor needs the id of its document
  if (path.endsWith('/add') && !id) return

  const isOpenToAll = requiredPrefix === ''
  const hasPermission = isOpenToAll || [...getPermissions()].some(code => code.startsWith(requiredPrefix))
  if (!hasPermission) return push('/pages/explain/explain?type=rule')
  await push(id ? `${path}?id=${encodeURIComponent(id)}` : path)
}
