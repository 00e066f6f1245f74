/** Thrown when something isn't possible on this device. The message is shown to the user. */
export class NotAvailableError extends Error {
  constructor(message = '当前设备不支持此功能') {
    super(message)
  }
}

/** Shown when a part of the app can't be loaded: the connection is down, or the server has a newer version by now. */
export const NOT_LOADED = '功能加载失败，请检查网络或重新打开应用'

/** Returns the error's own message if it is meant for the user, or else `text`. */
export function getErrorMessage(error: unknown, text: string): string {
  return error instanceof NotAvailableError ? error.message : text
}
