/** Uploaded files, kept as long as the server runs. All desks share them: pictures are asked for without headers. */

import type { Context, Routes } from './desk.ts'
import { FileReply, Refusal } from './http.ts'

const files = new Map<string, FileReply>()

function keep({ call }: Context) {
  if (!call.upload) throw new Refusal('没有收到文件')
  const { name, type, bytes } = call.upload
  const id = String(files.size + 1)
  files.set(id, new FileReply(type, bytes))
  const path = `http://${call.headers.host}/management/fileupload/${id}/${encodeURIComponent(name)}`
  return { name, size: bytes.length, path, accessUrl: path }
}

const fetch = (id: string | undefined) => {
  const file = files.get(String(id))
  if (!file) throw new Refusal('文件不存在')
  return file
}

export const fileRoutes: Routes = {
  'POST uploadAliyun/uploadFile': keep,
  'POST fileupload/qiniu/image': keep,
  'GET fileupload/:id/:name': (_, id) => fetch(id),
  'GET uploadAliyun/showImage': ({ call }) => fetch(/fileupload\/(\d+)\//.exec(call.query.filePath ?? '')?.[1]),
}
