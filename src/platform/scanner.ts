import { open } from './dialogs'
import { masked } from './overlay'

/** Reads a barcode or QR code with the camera. Rejects when the user cancels or no camera can be used. */
export const scanner = {
  async scan(): Promise<string> {
    const { default: CameraScanner } = await masked('加载中', () => import('./CameraScanner.vue'))
    const code = await open(CameraScanner, {})
    if (!code) throw new Error('nothing scanned')
    return code
  },
}

export const scanCode = (): Promise<string> => scanner.scan()
