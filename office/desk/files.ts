/** Uploaded files, stored until the server stops. All desks share them, because browsers load pictures without the desk's header. */

import { FileReply, Refusal } from '../protocol/http.ts'
import { answering, type Context, type Part, type Routes } from './desk.ts'

const stored = new Map<string, FileReply>()

function keep({ call }: Context) {
  if (!call.upload) throw new Refusal('没有收到文件')
  const { name, type, bytes } = call.upload
  const id = String(stored.size + 1)
  stored.set(id, new FileReply(type, bytes))
  const path = `http://${call.headers.host}/management/fileupload/${id}/${encodeURIComponent(name)}`
  return { name, size: bytes.length, path, accessUrl: path }
}

const MOST = 1024 * 1024

/** Stores a product picture. Rejects other files, and pictures of 1 MB or more: the app has to shrink them before the upload. */
function keepPicture(context: Context) {
  const { type = '', bytes } = context.call.upload ?? {}
  if (!type.startsWith('image/')) throw new Refusal('只能上传图片')
  if (bytes && bytes.length >= MOST) throw new Refusal('图片大小不能超过1MB')
  return keep(context)
}

const idIn = (path: unknown) => /fileupload\/(\d+)\//.exec(String(path))?.[1]
export const sizeOf = (path: unknown): number => stored.get(String(idIn(path)))?.bytes.length ?? 0

const fetch = (id: string | undefined) => {
  const file = stored.get(String(id))
  if (!file) throw new Refusal('文件不存在')
  return file
}

const routes: Routes = {
  ...answering(200, { 'POST uploadAliyun/uploadFile': keep }),
  'POST fileupload/qiniu/image': keepPicture,
  'GET fileupload/:id/:name': (_, id) => fetch(id),
  'GET uploadAliyun/showImage': ({ call }) => fetch(idIn(call.query.filePath)),
}

export const files: Part = { routes }
