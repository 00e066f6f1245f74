/** Thrown if something isn't possible on this device. Its message is meant for the user. */
export class NotAvailableError extends Error {
  constructor(message = '当前设备不支持此功能') {
    super(message)
  }
}

/** Shown if a part of the app can't be loaded, because the connection is down or the server has a newer version of the app by now. */
export const NOT_LOADED = '功能加载失败，请检查网络或重新打开应用'

/** Returns the error's own message if that is meant for the user, or else `fallback`. */
export function getErrorMessage(error: unknown, fallback: string): string {
  return error instanceof NotAvailableError ? error.message : fallback
}
