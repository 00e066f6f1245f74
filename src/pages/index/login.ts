import {
  forgetRememberedAccount,
  formatCurrentDateTime,
  getPrefilledAccount,
  getPrefilledPassword,
  getRememberedPassword,
  type RememberedAccount,
  setSignedInAccount,
} from '@/common/accounts'
import { $http, getContent, loadWithSpinner, showFailure } from '@/common/http'
import { ReactiveObject } from '@/common/reactive-object'
import { beginSession } from '@/common/session'
import { redirect } from '@/platform/navigation'
import { toast } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/** The tabs of the form: one for the administrator of a merchant, and one for its other users. */
export const ADMINISTRATOR_TAB = '1'
export const USER_TAB = '2'
export type LoginTab = typeof ADMINISTRATOR_TAB | typeof USER_TAB

/**
 * Whether a sign-in is running, until the menu is open. Not a field of `Login`, because opening the screen again during the sign-in creates
 * a new `Login`.
 */
let isSigningIn = false

/** Begins the session of a new user, and removes the data of the previous one. */
function replaceSession(accessToken: string): void {
  storage.remove('info')
  storage.remove('permissions')
  beginSession(accessToken)
  storage.set('background', '#52b381')
}

type PasswordInputEvent = Pick<InputEvent, 'inputType' | 'data' | 'isTrusted'>

/** Whether an input may have put a stored password into the field: an undo restores it, and a password manager fills it in. */
function mayInsertStoredPassword({ inputType, isTrusted }: PasswordInputEvent): boolean {
  const isUndo = inputType === 'historyUndo'
  // events that Vue creates at the end of an IME composition have no `inputType` either, but they aren't trusted
  const isFromPasswordManager = isTrusted && !inputType
  return isUndo || isFromPasswordManager
}

export class Login extends ReactiveObject {
  tab: LoginTab = USER_TAB
  merchantNo = ''
  username = ''
  password = ''
  /**
   * Whether the password, or a part of it, comes from the phone's storage. If so, it can't be made visible, because another person may be
   * using the phone.
   */
  hasStoredPassword = false
  agreed = false
  remember = true
  /** Whether the sign-in request is running. The form is then read-only. */
  loading = false

  /** Fills in the account that signed in last. An account that another app has passed on takes precedence, and signs in immediately. */
  async fillInLastAccount(): Promise<void> {
    const account = getPrefilledAccount()
    if (!account) return

    this.tab = account.merchantNo ? USER_TAB : ADMINISTRATOR_TAB
    this.merchantNo = account.merchantNo
    this.username = account.username
    this.agreed = true

    const password = await getPrefilledPassword()
    // Stop if the user has begun to sign in with another account or password.
    if (this.username !== account.username || this.password) return
    this.fillInPassword(password)

    const shouldSignInAtOnce = account.hasSkip
    if (shouldSignInAtOnce) await this.formSubmit()
  }

  changeTab(tab: LoginTab): void {
    this.tab = tab
    this.merchantNo = ''
    this.username = ''
    this.fillInPassword('')
    this.remember = false
  }

  /** Fills in an account that the user has chosen from the remembered ones. */
  async enture(account: RememberedAccount): Promise<void> {
    this.merchantNo = account.merchantNo
    this.username = account.username
    this.fillInPassword('')
    const password = await getRememberedPassword(account.username)
    if (this.username === account.username && !this.password) this.fillInPassword(password)
  }

  /** Deletes a remembered account, and clears the form if it contains this account. */
  forgetAccount(username: string): void {
    forgetRememberedAccount(username)
    if (this.username !== username) return
    this.username = ''
    this.fillInPassword('')
  }

  private fillInPassword(password: string): void {
    this.password = password
    this.hasStoredPassword = password !== ''
  }

  /** Updates `hasStoredPassword` after an input. A stored password counts as stored until the user has deleted or replaced all of it. */
  handlePasswordInput(event: PasswordInputEvent): void {
    if (mayInsertStoredPassword(event)) {
      this.hasStoredPassword = this.password !== ''
      return
    }

    // an event that only deletes text has no `data`
    const insertedText = event.data ?? ''
    const isNothingElseLeft = this.password === insertedText
    if (isNothingElseLeft) this.hasStoredPassword = false
  }

  private findValidationError(): string | undefined {
    if (!this.agreed) return '请同意下方协议后登录'
    if (this.tab === USER_TAB && !this.merchantNo) return '商户号不能为空'
    if (!this.username) return '账号不能为空'
    if (!this.password) return '密码不能为空'
    return undefined
  }

  /** Signs in and opens the menu. If that fails, the user sees why. */
  async formSubmit(): Promise<void> {
    if (isSigningIn) return
    const error = this.findValidationError()
    if (error) return toast(error)

    // stays true until the menu is open, and not only during the request
    isSigningIn = true
    try {
      const isSignedIn = await this.signIn()
      if (isSignedIn) await redirect('/pages/menu/menu')
    } finally {
      isSigningIn = false
    }
  }
  /** Sends the account to the server, and begins the user's session. Returns false if that fails, or if the user cancels the request. */
  private async signIn(): Promise<boolean> {
    // administrators sign in without a merchant number
    const merchantNo = this.tab === USER_TAB ? this.merchantNo : ''
    const { username, password, remember } = this
    this.loading = true
    const reply = await loadWithSpinner('登录中', () =>
      $http.post<{ accessToken?: string | number }>('signin', { merchantNo, username, password }),
    ).finally(() => {
      this.loading = false
    })
    if (!reply) return false

    const accessToken = getContent(reply)?.accessToken
    if (!accessToken) {
      showFailure(reply, '请求失败')
      return false
    }

    replaceSession(String(accessToken))
    setSignedInAccount({ merchantNo, username, password, lastTime: formatCurrentDateTime() }, remember)
    return true
  }
}
