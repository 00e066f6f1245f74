/** What was asked cannot be done here. The message is for the user. */
export class NotHere extends Error {
  constructor(message = '当前设备不支持此功能') {
    super(message)
  }
}

/** Said when a part of the app didn't come: the link is down, or another version is served by now. */
export const NOT_LOADED = '功能加载失败，请检查网络或重新打开应用'

/** What to tell the user of a failure: why it can't be done here at all, or else `text`. */
export function failureText(error: unknown, text: string): string {
  return error instanceof NotHere ? error.message : text
}
