import { openDialog } from './dialogs'
import { getErrorMessage, NOT_LOADED, NotAvailableError } from './not-available'
import { runWithSpinner, toastFailure } from './overlay'

/** Reads a barcode or QR code with the camera. Returns an empty string if the user cancels or the camera can't be used. */
export const scanner = {
  async scan(): Promise<string> {
    const loaded = await runWithSpinner('加载中', () => import('./CameraScanner.vue').catch(() => undefined))
    if (!loaded) throw new NotAvailableError(NOT_LOADED)
    return (await openDialog(loaded.default, {})) ?? ''
  },
}

/**
 * Reads a code with the camera. An error message appears if the user cancels or something fails, and the result is then an empty string.
 */
export async function scanCode(failureMessage = '扫描失败'): Promise<string> {
  try {
    const code = await scanner.scan()
    if (!code) toastFailure(failureMessage)
    return code
  } catch (error) {
    toastFailure(getErrorMessage(error, failureMessage))
    return ''
  }
}
