/** The device cannot do what was asked. The message is for the user. */
export class NotHere extends Error {
  constructor(message = '当前设备不支持此功能') {
    super(message)
  }
}

/** What to tell the user of a failure: why the device can't do it at all, or else `text`. */
export function failureText(error: unknown, text: string): string {
  return error instanceof NotHere ? error.message : text
}
