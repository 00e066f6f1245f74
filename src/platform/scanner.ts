import { open } from './dialogs'
import { failureText, NOT_LOADED, NotHere } from './not-here'
import { masked, toastFailure } from './overlay'

/** Reads a barcode or QR code with the camera; an empty text when the user cancels or no camera can be used. */
export const scanner = {
  async scan(): Promise<string> {
    const loaded = await masked('加载中', () => import('./CameraScanner.vue').catch(() => undefined))
    if (!loaded) throw new NotHere(NOT_LOADED)
    return (await open(loaded.default, {})) ?? ''
  },
}

/** The code that the camera reads; an empty text once the user has been told that there is none. */
export async function scanCode(failure = '扫描失败'): Promise<string> {
  try {
    const code = await scanner.scan()
    if (!code) toastFailure(failure)
    return code
  } catch (error) {
    toastFailure(failureText(error, failure))
    return ''
  }
}
