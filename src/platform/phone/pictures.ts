import { Camera, CameraResultType, CameraSource, type Photo } from '@capacitor/camera'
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

/** Large enough to read a delivery note by, small enough to be sent from a warehouse. Long screenshots keep their length. */
const size = { width: 1920, quality: 85 }

/** `at` is its place among those that were chosen together: the time alone would give all of them one name. */
async function read({ webPath, format }: Pick<Photo, 'webPath' | 'format'>, at = 0): Promise<File> {
  const picture = await (await fetch(String(webPath))).blob()
  // Latin letters only: the phone's uploads lose all others
  const time = new Date().toISOString().replace(/\D/g, '').slice(0, 14)
  const name = `IMG_${time}${at > 0 ? `_${at + 1}` : ''}.${format}`
  return new File([picture], name, { type: picture.type || `image/${format}` })
}

/** What the camera or the album gives; nothing when the user cancels. */
async function unlessCancelled<T>(photos: () => Promise<T>): Promise<T | undefined> {
  try {
    return await photos()
  } catch (error) {
    if (/cancel/i.test(String(error))) return undefined
    if (/denied access to photos/i.test(String(error))) throw new NotHere('无法访问相册')
    throw /denied/i.test(String(error)) ? new NotHere('无法使用相机') : error
  }
}

const photo = (source: CameraSource) =>
  unlessCancelled(async () =>
    read(
      await Camera.getPhoto({
        ...size,
        source,
        resultType: CameraResultType.Uri,
        promptLabelHeader: '上传附件',
        promptLabelPhoto: '从相册选择',
        promptLabelPicture: '拍照',
        promptLabelCancel: '取消',
      }),
    ),
  )

export const phonePictures: typeof pictures = {
  choose: () => photo(CameraSource.Prompt),
  take: () => photo(CameraSource.Camera),
  async chooseSeveral(limit) {
    const chosen = await unlessCancelled(() => Camera.pickImages({ ...size, limit }))
    // older Androids know no limit: one more says that there were too many, and the others needn't be read
    return Promise.all((chosen?.photos ?? []).slice(0, limit + 1).map(read))
  },

  async save(address, name) {
    const path = await dataUrl(await fetchPicture(address))
    await Media.savePhoto({ path, albumIdentifier: await album(), fileName: name.replace(/[^\p{L}\p{N}_-]/gu, '') })
  },
}
