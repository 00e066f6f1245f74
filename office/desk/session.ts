/** Endpoints for signing in and out, for the user's data and permissions, and for the app's logo and updates. */

import { organisations } from '../company/master.ts'
import { type User, users } from '../company/users.ts'
import { FileReply, RequestError, type Row } from '../protocol/http.ts'
import { formatTime } from '../protocol/time.ts'
import { type Routes, type ServerPart, withSuccessStatus } from './desk.ts'

/**
 * Whether a path can be requested without a token: before the sign-in, or when the browser or phone itself loads a picture or file, because
 * these requests have no headers.
 */
export const isPublicPath = (path: string) => /^(signin$|share\/|uploadAliyun\/|fileupload\/)/.test(path)

const logo = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 80 80"><circle cx="40" cy="40" r="40" fill="#52b381"/><path d="M40 14 60 52H20zM36 52h8v14h-8z" fill="#fff"/></svg>',
)}`

function createUserInfo(user: User, now: Date): Row {
  const merchant = organisations.find(one => one.id === user.orgId)!
  const own = { merchantId: merchant.id, merchantNo: merchant.no, merchantName: merchant.name }
  const chosen = user.orgId !== '100'
  return {
    id: `u-${user.merchantNo}-${user.username}`,
    username: user.username,
    employeeId: '3001',
    employeeName: user.employeeName,
    roleName: user.roleName,
    ...own,
    currentTime: formatTime(now),
    createAt: '2024-03-18 09:26:40',
    loginCount: 128,
    lastLoginDate: formatTime(new Date(now.getTime() - 14 * 3_600_000)),
    excludePrices: user.excludePrices ?? [],
    orgRange: chosen ? 1 : 2,
    orgList: chosen ? [own] : [],
    permissions: user.permissions,
    settings: {
      ORDER_COUNT_ACCURACY: String(user.countDecimals ?? 3),
      ORDER_PRICE_ACCURACY: String(user.priceDecimals ?? 4),
    },
  }
}

/**
 * Draws a number as a barcode of the type "interleaved 2 of 5", which scanners can read. Each pair of digits becomes five bars and five
 * gaps.
 */
function drawBarcode(code: string): string {
  const wide = ['00110', '10001', '01001', '11000', '00101', '10100', '01100', '00011', '10010', '01010']
  const digits = code.length % 2 ? `0${code}` : code
  let widths = '0000'
  for (let i = 0; i < digits.length; i += 2) {
    const bars = wide[Number(digits[i])]!
    const gaps = wide[Number(digits[i + 1])]!
    for (let n = 0; n < 5; n++) widths += bars[n]! + gaps[n]!
  }
  let x = 10
  let path = ''
  for (const [i, isWide] of [...widths, '1', '0', '0'].entries()) {
    const width = isWide === '1' ? 3 : 1
    if (i % 2 === 0) path += `M${x} 5h${width}v50h-${width}z`
    x += width
  }
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${x + 10} 60"><path fill="#fff" d="M0 0h${x + 10}v60H0z"/><path d="${path}"/></svg>`
}

const createBarcodeReply = (code: unknown) => {
  if (!/^\d+$/.test(String(code ?? ''))) throw new RequestError('授权码不正确')
  return new FileReply('image/svg+xml', drawBarcode(String(code)))
}

const routes: Routes = {
  'GET share/fetchOem': () => ({
    name: '云杉里信息技术',
    servicePhone: '400-000-0000',
    ppName: 'Tolvane助手',
    ppNameEn: 'Tolvane Assistant',
    loginLogo: logo,
    xcxLogo: logo,
  }),
  'GET share/fetchAppVersion': ({ call }) => ({
    versionName: '6.0.5',
    versionRemark: '日常维护',
    forceUpdates: 0,
    filePath: `http://${call.headers.host}/management/share/package.apk`,
  }),
  'GET share/package.apk': () => new FileReply('application/vnd.android.package-archive', Buffer.alloc(100_000)),
  'GET share/barcode': ({ call }) => createBarcodeReply(call.query.code),
  'GET share/downloadBarCode': ({ call }) => createBarcodeReply(call.query.code),

  'POST signin': ({ call, desk }) => {
    const { merchantNo = '', username, password } = call.params
    const user = users.find(
      one => one.merchantNo === merchantNo && one.username === username && one.password === password,
    )
    if (!user) throw new RequestError('账号或密码错误')
    const accessToken = desk.createId(`token-${username}-`)
    desk.tokens.set(accessToken, user)
    return { accessToken }
  },
  ...withSuccessStatus(200, {
    'GET authorizationInfo': ({ user, desk }) => ({
      user: createUserInfo(user, desk.now()),
      permissions: user.permissions.map(code => ({ code })),
    }),
    'GET logout': ({ call, desk }) => {
      desk.tokens.delete(String(call.headers['x-access-token']))
      return null
    },
  }),
  'GET base/employees/auth/getAuthCode': ({ desk }) => String(desk.authCode),
  'GET base/employees/auth/refreshAuthCode': ({ desk }) => {
    desk.authCode += 7_919
    return String(desk.authCode)
  },
}

export const session: ServerPart = { routes }
