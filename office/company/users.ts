/** The users who can sign in, with their permissions. */

import { findOrganisation, headOfficeId, organisations } from './master.ts'
import { allPermissions, viewOnlyPermissions } from './permissions.ts'

export interface User {
  who: string
  /** Empty for an administrator. */
  merchantNo: string
  username: string
  password: string
  employeeName: string
  roleName: string
  orgId: string
  permissions: readonly string[]
  excludePrices?: readonly string[]
  countDecimals?: number
  priceDecimals?: number
}

const store = organisations[0]!.id

export const users: readonly User[] = [
  {
    who: '门店店长，拥有全部权限',
    merchantNo: '800001',
    username: 'lin',
    password: '123456',
    employeeName: '林晓燕',
    roleName: '店长',
    orgId: store,
    permissions: allPermissions,
  },
  {
    who: '管理员',
    merchantNo: '',
    username: 'admin',
    password: '123456',
    employeeName: '系统管理员',
    roleName: '管理员',
    orgId: '100',
    permissions: allPermissions,
  },
  {
    who: '第二审核人',
    merchantNo: '800001',
    username: 'wang',
    password: '123456',
    employeeName: '王建国',
    roleName: '财务',
    orgId: '100',
    permissions: allPermissions,
  },
  {
    who: '只能查看',
    merchantNo: '800001',
    username: 'look',
    password: '123456',
    employeeName: '周文静',
    roleName: '稽核',
    orgId: store,
    permissions: viewOnlyPermissions,
  },
  {
    who: '没有任何权限',
    merchantNo: '800001',
    username: 'none',
    password: '123456',
    employeeName: '吴海波',
    roleName: '实习生',
    orgId: store,
    permissions: [],
  },
  {
    who: '看不到进价、批发价、配送价和成本',
    merchantNo: '800001',
    username: 'price',
    password: '123456',
    employeeName: '郑雨桐',
    roleName: '理货员',
    orgId: store,
    permissions: allPermissions,
    excludePrices: ['PURCHASE_PRICE', 'WHOLESALE_PRICE', 'DELIVERY_PRICE', 'COST_PRICE'],
  },
  {
    who: '同名用户，在另一商户',
    merchantNo: '800002',
    username: 'lin',
    password: '654321',
    employeeName: '林志强',
    roleName: '仓管',
    orgId: organisations[1]!.id,
    permissions: allPermissions,
    countDecimals: 2,
    priceDecimals: 2,
  },
]

/** Replaces the signed-in user in requests that need no sign-in. */
export const anonymousUser: User = {
  who: '',
  merchantNo: '',
  username: '',
  password: '',
  employeeName: '',
  roleName: '',
  orgId: '',
  permissions: [],
}

/**
 * Whether a user works for an organisation. Users of the head office work for all organisations, and users of a store also work for its
 * distribution centre.
 */
export function worksFor({ orgId }: User, organisation: unknown): boolean {
  return orgId === headOfficeId || [orgId, findOrganisation(orgId)?.centreId].includes(String(organisation))
}
