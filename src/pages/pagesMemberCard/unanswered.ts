import { DateHelper } from '@/common/date-helper'
import { isFailure, isSuccess, type ResponseEnvelope } from '@/common/http'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { runWithSpinner } from '@/platform/overlay'
import { storage } from '@/platform/storage'

/**
 * The requests for one change, such as a recharge of a card, that got no response. The server may have carried them out, so the user is
 * asked before the same change is sent again. The phone saves the time of each request before it is sent. So the question also appears if
 * the app was closed before the response arrived.
 */
export class UnansweredRequests {
  private constructor(
    private readonly storageKey: string,
    /**
     * When the earlier requests were sent, or an empty string if there are none. The question shows these times, so that the user can see
     * whether a request is from today or from days ago. The request that is being sent now isn't included.
     */
    readonly earlierTimestamps: string,
  ) {}

  /** Reads the unanswered requests for a change from the phone's storage. `requestKey` identifies the change. */
  static async load(requestKey: string): Promise<UnansweredRequests> {
    const storageKey = `unansweredCards/${requestKey}`
    const readTexts = () => keptTexts.read(storageKey)
    // the database sometimes fails to open the first time
    const reading = runWithSpinner('加载中', () => readTexts().catch(readTexts))
    const texts = await reading.catch(() => new Map<string, string>())
    // without the database, `saveTimestamps` writes to `storage`
    return new UnansweredRequests(storageKey, texts.get(storageKey) ?? storage.get(storageKey))
  }

  /** Saves the time of a new request before it is sent. If that fails, the user decides. Returns whether to send the request. */
  async addRequestOrAskToContinue(): Promise<boolean> {
    const now = new DateHelper().format('YYYY-MM-DD HH:mm')
    const timestamps = this.earlierTimestamps ? `${this.earlierTimestamps}、${now}` : now
    const isSaved = await runWithSpinner('加载中', () => this.saveTimestamps(timestamps))
    if (isSaved) return true

    const shouldSend = await ask('本机无法存储数据，如果保存时断网，重新打开后不会提醒您核对。是否继续保存?')
    // the new time is still in memory, so remove it if no request is sent
    if (!shouldSend) this.removeNewRequest()
    return shouldSend
  }

  /**
   * Updates the phone's storage after the response to the new request. A success removes all requests. A rejection only removes the new
   * one, because earlier requests may have been carried out. Without a clear response, all of them stay.
   */
  updateAfterResponse(reply: ResponseEnvelope | undefined): void {
    if (isSuccess(reply)) this.removeAllRequests()
    else if (isFailure(reply)) this.removeNewRequest()
  }

  /** Saves the timestamps on the phone. Returns false if they will be lost when the app is closed. */
  private saveTimestamps(timestamps: string): Promise<boolean> {
    return keptTexts.write([{ key: this.storageKey, text: timestamps }]).then(
      () => true,
      () => storage.set(this.storageKey, timestamps),
    )
  }

  private removeAllRequests(): void {
    storage.remove(this.storageKey)
    void keptTexts.write([], [this.storageKey]).catch(() => {})
  }

  /** Replaces the saved timestamps with the earlier ones. */
  private removeNewRequest(): void {
    if (!this.earlierTimestamps) {
      this.removeAllRequests()
      return
    }
    // if the database wasn't available, the new request was saved in `storage`
    storage.remove(this.storageKey)
    void this.saveTimestamps(this.earlierTimestamps)
  }
}
