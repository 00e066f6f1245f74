import { getSignedInAccount } from '@/common/accounts'
import { $http, getContent, judgeBySuccessField, loadWithSpinner, showFailure } from '@/common/http'
import { ReactiveObject } from '@/common/reactive-object'
import { getSessionId, saveUserAndPermissions } from '@/common/session'
import { settings } from '@/common/settings'
import { reloadDrafts } from '@/forms/drafts'
import { getErrorMessage } from '@/platform/not-available'
import { toast, toastFailure } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { takeStartScreenAddress } from '@/platform/start-address'
import { storage } from '@/platform/storage'
import { openScreenByAddress } from './by-address'

interface Authorization {
  user: Record<string, unknown>
  permissions?: { code: string }[]
}

export class Menu extends ReactiveObject {
  /** The selected tab. Empty until the user's permissions have been loaded. */
  current: '' | 'menu' | 'my' = ''
  /** The screen that was named in the browser's address when the app started, if any. It opens after the first successful load. */
  private startAddress = takeStartScreenAddress()

  /** Whether the first request has finished, successfully or not. Only then can the screen say that there is nothing to show. */
  hasFinishedLoading = false
  /** Whether the user's permissions are available: from the server, or from the phone's storage. Without them, the menu would be empty. */
  hasLoadedPermissions = storage.get('permissions') !== ''

  /** Loads the user's data and permissions, then shows the menu and, once, the `startAddress`. Called each time the menu appears. */
  async getAuthorization(): Promise<void> {
    // load the drafts now: if they arrived after a list has opened, its rows would move under the user's finger
    void reloadDrafts()

    const authorization = await this.loadAuthorizationOrShowError()
    this.hasFinishedLoading = true
    // the data and permissions that are stored on the phone still apply
    if (!authorization) return

    this.storeAuthorization(authorization)
    // a tab that the user has selected stays
    this.current ||= 'menu'
    await this.openStartScreen()
  }
  private storeAuthorization({ user, permissions }: Authorization): void {
    const permissionCodes = permissions?.map(({ code }) => code) ?? []
    saveUserAndPermissions(user, permissionCodes)
    this.hasLoadedPermissions = true
  }
  /** Loads the user's data and permissions. Returns undefined if that fails, or if another user has signed in in the meantime. */
  private async loadAuthorizationOrShowError(): Promise<Authorization | undefined> {
    const session = getSessionId()
    const reply = await loadWithSpinner('加载中', () =>
      judgeBySuccessField($http.get<Partial<Authorization>>('authorizationInfo')),
    )
    const hasUserChanged = getSessionId() !== session
    if (hasUserChanged) return undefined

    const { user, permissions } = getContent(reply) ?? {}
    if (user) return { user, permissions }
    showFailure(reply, '请求失败')
    return undefined
  }
  /** Opens the screen in `startAddress`, but only once. */
  private async openStartScreen(): Promise<void> {
    const { startAddress } = this
    this.startAddress = ''
    if (startAddress) await openScreenByAddress(startAddress)
  }

  setCurrent(tab: 'menu' | 'my'): void {
    this.current = tab
  }

  /** Opens the report app, and passes on the account so that the user doesn't have to sign in there. */
  async toOtherApp(): Promise<void> {
    const account = getSignedInAccount()
    if (!account) return toast('请重新登录')
    // with `hasSkip`, the other app signs in at once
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
