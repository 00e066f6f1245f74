/**
 * Uploaded files, stored until the server stops. All developers and tests share them, because browsers load pictures without the
 * X-Office-Desk header, which separates other data.
 */

import { FileReply, RequestError } from '../protocol/http.ts'
import { type RequestContext, type Routes, type ServerPart, withSuccessStatus } from './desk.ts'

const storedFiles = new Map<string, FileReply>()

function storeFile({ call }: RequestContext) {
  if (!call.upload) throw new RequestError('没有收到文件')
  const { name, type, bytes } = call.upload
  const id = String(storedFiles.size + 1)
  storedFiles.set(id, new FileReply(type, bytes))
  const path = `http://${call.headers.host}/management/fileupload/${id}/${encodeURIComponent(name)}`
  return { name, size: bytes.length, path, accessUrl: path }
}

const MAX_PICTURE_SIZE = 1024 * 1024

/**
 * Stores a product picture. Rejects pictures of 1 MB or more, because the app has to shrink them before the upload, and all other files.
 */
function storePicture(context: RequestContext) {
  const { type = '', bytes } = context.call.upload ?? {}
  if (!type.startsWith('image/')) throw new RequestError('只能上传图片')
  if (bytes && bytes.length >= MAX_PICTURE_SIZE) throw new RequestError('图片大小不能超过1MB')
  return storeFile(context)
}

const parseFileId = (path: unknown) => /fileupload\/(\d+)\//.exec(String(path))?.[1]
export const getFileSize = (path: unknown): number => storedFiles.get(String(parseFileId(path)))?.bytes.length ?? 0

const getFile = (id: string | undefined) => {
  const file = storedFiles.get(String(id))
  if (!file) throw new RequestError('文件不存在')
  return file
}

const routes: Routes = {
  ...withSuccessStatus(200, { 'POST uploadAliyun/uploadFile': storeFile }),
  'POST fileupload/qiniu/image': storePicture,
  'GET fileupload/:id/:name': (_, id) => getFile(id),
  'GET uploadAliyun/showImage': ({ call }) => getFile(parseFileId(call.query.filePath)),
}

export const files: ServerPart = { routes }
