import { $http, bySuccess, contentOf, sending } from '@/common/http'
import { failureText } from '@/platform/not-here'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { choosePicture } from '@/platform/pictures'
import { shrinkPicture } from '@/platform/shrink-picture'

/**
 * Lets the user choose a picture and sends it to the server, which says where it is. A photo is made small enough first;
 * one that can't be is refused.
 */
export async function uploadPicture<T>(path: string, most: number): Promise<T | undefined> {
  let failure = '选择图片失败'
  const chosen = await choosePicture().catch(error => {
    failure = failureText(error, failure)
  })
  if (!chosen || (chosen.type && !chosen.type.startsWith('image/'))) {
    toastFailure(failure, 3000)
    return undefined
  }
  const picture = await shrinkPicture(chosen, most)
  if (picture.size > most) {
    toastFailure('上传图片大小不能大于500KB', 3000)
    return undefined
  }
  const reply = await sending('上传中...', () => bySuccess($http.uploadFile<T>(path, picture, picture.name)))
  const stored = contentOf(reply)
  if (stored) toastSuccess('上传成功!', 3000)
  else if (reply) toastFailure('上传失败!', 3000)
  return stored
}
