import { signedInAccount } from '@/common/accounts'
import { ReactiveObject } from '@/common/behaviour'
import { $http, getContent, loadWithMask, showFailure, successByFlag } from '@/common/http'
import { getSessionKey, storeUser } from '@/common/session'
import { settings } from '@/common/settings'
import { reloadDrafts } from '@/forms/drafts'
import { getErrorMessage } from '@/platform/not-here'
import { toast, toastFailure } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { takeStartAddress } from '@/platform/start-address'
import { storage } from '@/platform/storage'
import { openByAddress } from './by-address'

interface Authorization {
  user?: Record<string, unknown>
  permissions?: { code: string }[]
}

export class Menu extends ReactiveObject {
  /** The selected tab. Empty until the user's permissions have been loaded. */
  current: '' | 'menu' | 'my' = ''
  /** The screen that the page's address asks for. It opens after the first successful load. */
  private address = takeStartAddress()

  /** Whether the first request has finished, successfully or not. Only then can the screen say that there is nothing to show. */
  hasFinishedLoading = false
  /** Whether the user's permissions are known, at least from an earlier load. Without them, the menu would be empty. */
  hasLoadedPermissions = storage.get('permissions') !== ''

  /** Loads the user's data and permissions. Called each time the menu appears. */
  async getAuthorization(): Promise<void> {
    // load the drafts now: a list that gets them later would move its content under the user's finger
    void reloadDrafts()
    const session = getSessionKey()
    const reply = await loadWithMask('加载中', () => successByFlag($http.get<Authorization>('authorizationInfo')))
    this.hasFinishedLoading = true
    // the response belongs to the user who was signed in before
    if (!reply || getSessionKey() !== session) return
    const { permissions, user } = getContent(reply) ?? {}
    // if the response has no user data, keep the stored data: it contains the permissions and the kinds of prices that are hidden
    if (!user) return showFailure(reply, '请求失败')
    // the server may leave out the list if the user has no permissions
    storeUser(user, permissions?.map(({ code }) => code) ?? [])
    this.hasLoadedPermissions = true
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
      toastFailure(getErrorMessage(error, '打开失败'))
    }
  }
}
