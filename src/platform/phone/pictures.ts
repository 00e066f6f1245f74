import { Camera, CameraResultType, CameraSource, type Photo } from '@capacitor/camera'
import { Capacitor } from '@capacitor/core'
import { Media } from '@capacitor-community/media'
import { NotAvailableError } from '../not-available'
import { fetchPicture, type pictures } from '../pictures'
import { toDataUrl } from './data-url'

const ALBUM = 'Tolvane助手'

/** Returns the path of the app's own album on Android. On iOS, there is no such album, and pictures are stored with all others. */
async function getAlbumPath(): Promise<string | undefined> {
  if (Capacitor.getPlatform() !== 'android') return undefined
  // fails if the album already exists
  await Media.createAlbum({ name: ALBUM }).catch(() => {})
  return `${(await Media.getAlbumsPath()).path}/${ALBUM}`
}

/**
 * The maximum width and the JPEG quality: enough to read a delivery note, and small enough to upload from a warehouse. The height isn't
 * limited, because of long screenshots.
 */
const pictureSettings = { width: 1920, quality: 85 }

/**
 * Reads a picture as a file. `index` is the position of the picture among those that were chosen together. The file name contains it,
 * because pictures that are read at the same time would otherwise have the same name.
 */
async function readPictureAsFile({ webPath, format }: Pick<Photo, 'webPath' | 'format'>, index = 0): Promise<File> {
  const response = await fetch(String(webPath))
  const picture = await response.blob()
  // the name only contains Latin letters and digits, because uploads from the phone drop other characters
  const time = new Date().toISOString().replace(/\D/g, '').slice(0, 14)
  const number = index > 0 ? `_${index + 1}` : ''
  return new File([picture], `IMG_${time}${number}.${format}`, { type: picture.type || `image/${format}` })
}

/** Waits for pictures from the camera or album. Returns undefined if the user cancels. */
async function getPhotosUnlessCancelled<T>(getPhotos: () => Promise<T>): Promise<T | undefined> {
  try {
    return await getPhotos()
  } catch (error) {
    // the camera plugin's messages are "User cancelled photos app", "User denied access to photos" and "User denied access to camera"
    const reason = String(error)
    if (/cancel/i.test(reason)) return undefined
    if (/denied access to photos/i.test(reason)) throw new NotAvailableError('无法访问相册')
    if (/denied/i.test(reason)) throw new NotAvailableError('无法使用相机')
    throw error
  }
}

const takeOrChoosePhoto = (source: CameraSource) =>
  getPhotosUnlessCancelled(async () => {
    const photo = await Camera.getPhoto({
      ...pictureSettings,
      source,
      resultType: CameraResultType.Uri,
      promptLabelHeader: '上传附件',
      promptLabelPhoto: '从相册选择',
      promptLabelPicture: '拍照',
      promptLabelCancel: '取消',
    })
    return readPictureAsFile(photo)
  })

export const phonePictures: typeof pictures = {
  takeOrChoosePicture: () => takeOrChoosePhoto(CameraSource.Prompt),
  takePhoto: () => takeOrChoosePhoto(CameraSource.Camera),
  async choosePictures(limit) {
    const chosen = await getPhotosUnlessCancelled(() => Camera.pickImages({ ...pictureSettings, limit }))
    // Older Android versions ignore the limit. One extra picture tells the caller that there were too many, so don't read the rest.
    const photos = chosen?.photos ?? []
    return Promise.all(photos.slice(0, limit + 1).map(readPictureAsFile))
  },

  async savePicture(address, name) {
    const path = await toDataUrl(await fetchPicture(address))
    await Media.savePhoto({
      path,
      albumIdentifier: await getAlbumPath(),
      fileName: name.replace(/[^\p{L}\p{N}_-]/gu, ''),
    })
  },
}
