import {
  accountSignedIn,
  currentAccount,
  currentPassword,
  forgetAccount,
  passwordOf,
  type RememberedAccount,
  thisMinute,
} from '@/common/accounts'
import { Behaviour } from '@/common/behaviour'
import { $http, contentOf, reading, tellFailure } from '@/common/http'
import { beginSession } from '@/common/session'
import { redirect } from '@/platform/navigation'
import { toast } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/** "1" the merchant's administrator, "2" a user of a merchant. */
export type LoginTab = '1' | '2'

/** One sign-in at a time, also when the login screen was built anew meanwhile. */
let submitting = false

export class Login extends Behaviour {
  tab: LoginTab = '2'
  merchantNo = ''
  username = ''
  password = ''
  /** The password, or what it began with, came from the phone's store: it isn't shown to whoever holds the phone now. */
  recalled = false
  agreed = false
  remember = true
  loading = false

  /** Fills the form from the account that signed in last, or that another app has handed over. */
  async fill(): Promise<void> {
    const account = currentAccount()
    if (!account) return
    this.tab = account.merchantNo ? '2' : '1'
    this.merchantNo = account.merchantNo
    this.username = account.username
    this.agreed = true
    const password = await currentPassword()
    if (this.username !== account.username || this.password) return
    this.recall(password)
    if (account.hasSkip) await this.formSubmit()
  }

  changeTab(tab: LoginTab): void {
    this.tab = tab
    this.merchantNo = ''
    this.username = ''
    this.recall('')
    this.remember = false
  }

  /** Takes an account from the list of the remembered ones. */
  async enture(account: RememberedAccount): Promise<void> {
    this.merchantNo = account.merchantNo
    this.username = account.username
    this.recall('')
    const password = await passwordOf(account.username)
    if (this.username === account.username && !this.password) this.recall(password)
  }

  /** Forgets one of them, also where the form begins with him. */
  forget(username: string): void {
    forgetAccount(username)
    if (this.username !== username) return
    this.username = ''
    this.recall('')
  }

  private recall(password: string): void {
    this.password = password
    this.recalled = password !== ''
  }

  /** The user has typed into the password's field, or taken back what he typed: that can bring the stored one again. */
  typed({ inputType, data, isTrusted }: Pick<InputEvent, 'inputType' | 'data' | 'isTrusted'>): void {
    // from the browser's own store; the end of a composed word has no type either, but there the event is Vue's
    const isFilledIn = isTrusted && !inputType
    if (isFilledIn || inputType === 'historyUndo') this.recalled = this.password !== ''
    // nothing stands there but what has just come
    else if (this.password === (data ?? '')) this.recalled = false
  }

  private missing(): string | undefined {
    if (!this.agreed) return '请同意下方协议后登录'
    if (this.tab === '2' && !this.merchantNo) return '商户号不能为空'
    if (!this.username) return '账号不能为空'
    if (!this.password) return '密码不能为空'
    return undefined
  }

  async formSubmit(): Promise<void> {
    if (submitting) return
    const missing = this.missing()
    if (missing) return toast(missing)
    const merchantNo = this.tab === '2' ? this.merchantNo : ''
    const { username, password, remember } = this
    submitting = true
    this.loading = true
    try {
      // nobody changes the account meanwhile; who sees that it is another's gives the wait up
      const reply = await reading('登录中', () =>
        $http.post<{ accessToken?: string | number }>('signin', { merchantNo, username, password }),
      )
      if (!reply) return
      const accessToken = contentOf(reply)?.accessToken
      if (!accessToken) return tellFailure(reply, '请求失败')
      // nothing of the user before may be shown to this one
      storage.remove('info')
      storage.remove('permissions')
      beginSession(String(accessToken))
      storage.set('background', '#52b381')
      const lastTime = thisMinute()
      accountSignedIn({ merchantNo, username, password, lastTime }, remember)
      this.loading = false
      await redirect('/pages/menu/menu')
    } finally {
      this.loading = false
      submitting = false
    }
  }
}
