import { open } from './dialogs'
import { failureText, NOT_LOADED, NotHere } from './not-here'
import { masked, toastFailure } from './overlay'

/** Reads a barcode or QR code with the camera. Returns an empty text if the user cancels or the camera can't be used. */
export const scanner = {
  async scan(): Promise<string> {
    const loaded = await masked('加载中', () => import('./CameraScanner.vue').catch(() => undefined))
    if (!loaded) throw new NotHere(NOT_LOADED)
    return (await open(loaded.default, {})) ?? ''
  },
}

/** Reads a code with the camera. If there is none, shows an error message and returns an empty text. */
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
