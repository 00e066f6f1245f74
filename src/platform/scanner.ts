import { open } from './dialogs'
import { masked, toastFailure } from './overlay'

/** Reads a barcode or QR code with the camera. Rejects when the user cancels or no camera can be used. */
export const scanner = {
  async scan(): Promise<string> {
    const { default: CameraScanner } = await masked('加载中', () => import('./CameraScanner.vue'))
    const code = await open(CameraScanner, {})
    if (!code) throw new Error('nothing scanned')
    return code
  },
}

/** The code that the camera reads; an empty text once the user has been told that there is none. */
export async function scanCode(failure = '扫描失败'): Promise<string> {
  const code = await scanner.scan().catch(() => '')
  if (!code) toastFailure(failure)
  return code
}
