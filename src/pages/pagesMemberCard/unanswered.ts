import { DateHelper } from '@/common/date-helper'
import { isFailure, isSuccess, type ResponseEnvelope } from '@/common/http'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { runWithSpinner } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/** Returns a text from the phone's database. Undefined if there is none, or if the database can't be used. */
async function readFromDatabase(key: string): Promise<string | undefined> {
  const read = () => keptTexts.read(key)
  // the database sometimes fails to open the first time, so try again
  const texts = await read()
    .catch(read)
    .catch(() => undefined)
  return texts?.get(key)
}

/**
 * The requests for one change, such as a recharge of a card, that got no response. The server may have carried them out, so the user is
 * asked before the same change is sent again. The phone saves the time of each request before it is sent. So the question also appears if
 * the app was closed before the response arrived.
 */
export class UnansweredRequests {
  private constructor(
    private readonly storageKey: string,
    /**
     * When the earlier requests were sent, such as "2026-12-01 09:30、2026-12-01 09:32". The question shows these times, so that the user can
     * see whether a request is from today or from days ago. The request that is being sent now isn't included.
     */
    readonly earlierTimes: string,
  ) {}

  get hasEarlierRequests(): boolean {
    return this.earlierTimes !== ''
  }

  /** Reads the times of the unanswered requests for a change from the phone. `requestKey` identifies the change. */
  static async load(requestKey: string): Promise<UnansweredRequests> {
    const storageKey = `unansweredCards/${requestKey}`
    const timesInDatabase = await runWithSpinner('加载中', () => readFromDatabase(storageKey))
    // while the database can't be used, the times are saved in `storage`
    return new UnansweredRequests(storageKey, timesInDatabase ?? storage.get(storageKey))
  }

  /** Saves the time of a new request before it is sent. If that fails, asks whether to send the request anyway. */
  async saveNewRequestOrAskToContinue(): Promise<boolean> {
    const now = new DateHelper().format('YYYY-MM-DD HH:mm')
    const allTimes = this.hasEarlierRequests ? `${this.earlierTimes}、${now}` : now
    const isSaved = await runWithSpinner('加载中', () => this.saveTimes(allTimes))
    if (isSaved) return true

    const shouldSend = await ask('本机无法存储数据，如果保存时断网，重新打开后不会提醒您核对。是否继续保存?')
    // until the app is closed, `storage` still contains the new time, so remove it if no request is sent
    if (!shouldSend) this.forgetNewRequest()
    return shouldSend
  }

  /** Forgets the new request once it is answered. A success also makes the earlier ones irrelevant. */
  forgetAnsweredRequest(reply: ResponseEnvelope | undefined): void {
    if (isSuccess(reply)) this.forgetAllRequests()
    else if (isFailure(reply)) this.forgetNewRequest()
  }

  /** Saves the times of the requests on the phone. Returns false if they will be lost when the app is closed. */
  private saveTimes(times: string): Promise<boolean> {
    return keptTexts.write([{ key: this.storageKey, value: times }]).then(
      () => true,
      () => storage.set(this.storageKey, times),
    )
  }

  private forgetAllRequests(): void {
    storage.remove(this.storageKey)
    void keptTexts.write([], [this.storageKey]).catch(() => {})
  }

  /** Removes the time of the new request from the phone, and keeps those of earlier requests. */
  private forgetNewRequest(): void {
    if (!this.hasEarlierRequests) {
      this.forgetAllRequests()
      return
    }
    // `saveTimes` only writes to `storage` if the database can't be used, so the old times there must be removed first
    storage.remove(this.storageKey)
    void this.saveTimes(this.earlierTimes)
  }
}
