import { signedInAccount } from '@/common/accounts'
import { Behaviour } from '@/common/behaviour'
import { $http, bySuccess, contentOf, reading, tellFailure } from '@/common/http'
import { currentSession, setUser } from '@/common/session'
import { settings } from '@/common/settings'
import { findDrafts } from '@/forms/drafts'
import { failureText } from '@/platform/not-here'
import { toast, toastFailure } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { takeStartAddress } from '@/platform/start-address'
import { storage } from '@/platform/storage'
import { openByAddress } from './by-address'

interface Authorization {
  user?: Record<string, unknown>
  permissions?: { code: string }[]
}

export class Menu extends Behaviour {
  /** The chosen tab: none until the user's rights have been loaded. */
  current: '' | 'menu' | 'my' = ''
  /** The screen that the page's address asked for; it opens over the first menu, and is forgotten with that one's session. */
  private address = takeStartAddress()

  /** Whether an answer, or its failure, has come: until then nobody knows that there is nothing. */
  asked = false
  /** Whether the user's rights are there, if only from an earlier load: without them no function would be his. */
  known = storage.get('permissions') !== ''

  /** Loads who the user is and what he may do, each time the menu shows. */
  async getAuthorization(): Promise<void> {
    // a list that opens with its unsaved work moves nothing under the finger
    void findDrafts()
    const session = currentSession()
    const reply = await reading('加载中', () => bySuccess($http.get<Authorization>('authorizationInfo')))
    this.asked = true
    // an answer for whoever was signed in before
    if (!reply || currentSession() !== session) return
    const { permissions, user } = contentOf(reply) ?? {}
    // an answer that says nothing of him takes no rights away, and shows no price that is hidden from him
    if (!user) return tellFailure(reply, '请求失败')
    // who has none may come without a list
    setUser(user, permissions?.map(({ code }) => code) ?? [])
    this.known = true
    this.current ||= 'menu'
    const { address } = this
    this.address = ''
    if (address) await openByAddress(address)
  }

  setCurrent(tab: 'menu' | 'my'): void {
    this.current = tab
  }

  /** Opens the report app, signed in as the same user. */
  async toOtherApp(): Promise<void> {
    const account = signedInAccount()
    if (!account) return toast('请重新登录')
    const extraData = { ...account, hasSkip: 1 }
    try {
      await runtime.launchApp({
        appId: settings.reportAppId,
        path: 'pages/index/index',
        environment: 'develop',
        extraData,
      })
    } catch (error) {
      toastFailure(failureText(error, '打开失败'))
    }
  }
}
