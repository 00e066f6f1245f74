import { Camera, CameraResultType } from '@capacitor/camera'
import { Capacitor } from '@capacitor/core'
import { Media } from '@capacitor-community/media'
import { NotHere } from '../not-here'
import { fetchPicture, type pictures } from '../pictures'
import { dataUrl } from './data-url'

const ALBUM = 'Tolvane助手'

/** The place of the app's own album. iOS puts pictures among all others. */
async function album(): Promise<string | undefined> {
  if (Capacitor.getPlatform() !== 'android') return undefined
  // refused when it is there already
  await Media.createAlbum({ name: ALBUM }).catch(() => {})
  return `${(await Media.getAlbumsPath()).path}/${ALBUM}`
}

export const phonePictures: typeof pictures = {
  async choose() {
    try {
      // large enough to read a delivery note by, small enough to be sent from a warehouse
      const { webPath, format } = await Camera.getPhoto({
        resultType: CameraResultType.Uri,
        width: 2560,
        height: 2560,
        quality: 85,
        promptLabelHeader: '上传附件',
        promptLabelPhoto: '从相册选择',
        promptLabelPicture: '拍照',
        promptLabelCancel: '取消',
      })
      const picture = await (await fetch(String(webPath))).blob()
      // Latin letters only: the phone's uploads lose all others
      const name = `IMG_${new Date().toISOString().replace(/\D/g, '').slice(0, 14)}.${format}`
      return new File([picture], name, { type: picture.type || `image/${format}` })
    } catch (error) {
      if (/cancel/i.test(String(error))) return undefined
      throw /denied/i.test(String(error)) ? new NotHere('无法使用相机') : error
    }
  },

  async save(address, name) {
    const path = await dataUrl(await fetchPicture(address))
    await Media.savePhoto({ path, albumIdentifier: await album(), fileName: name.replace(/[^\p{L}\p{N}_-]/gu, '') })
  },
}
