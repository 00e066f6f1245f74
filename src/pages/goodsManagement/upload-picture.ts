import { $http, getContent, judgeBySuccessField, sendWithSpinner } from '@/common/http'
import { getErrorMessage } from '@/platform/not-available'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { choosePicture } from '@/platform/pictures'
import { shrinkPicture } from '@/platform/shrink-picture'

/** Uploads a picture that the user chooses. Returns the response, which says where it is stored, or undefined after an error message. */
export async function chooseAndUploadPicture<T>(path: string, maxBytes: number): Promise<T | undefined> {
  const chosen = await choosePictureOrShowError()
  if (!chosen) return undefined

  const picture = await shrinkPicture(chosen, maxBytes)
  if (picture.size > maxBytes) {
    toastFailure(`上传图片大小不能大于${Math.floor(maxBytes / 1024)}KB`, 3000)
    return undefined
  }

  const reply = await sendWithSpinner('上传中...', () =>
    judgeBySuccessField($http.uploadFile<T>(path, picture, picture.name)),
  )
  // without a response, the user has already seen a message
  if (!reply) return undefined

  const stored = getContent(reply)
  if (stored) toastSuccess('上传成功!', 3000)
  else toastFailure('上传失败!', 3000)
  return stored
}

const NO_PICTURE = '选择图片失败'

/** Lets the user choose a picture. If they choose none, or another kind of file, an error message appears and the result is undefined. */
async function choosePictureOrShowError(): Promise<File | undefined> {
  try {
    const file = await choosePicture()
    // a file of an unknown type may be a picture
    const isPicture = file && (!file.type || file.type.startsWith('image/'))
    if (isPicture) return file
    toastFailure(NO_PICTURE, 3000)
  } catch (error) {
    toastFailure(getErrorMessage(error, NO_PICTURE), 3000)
  }
  return undefined
}
