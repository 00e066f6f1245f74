import { Behaviour, shallow } from '@/common/behaviour'
import { $http, contentOf, isDone, isRefused, reading, settled, tellFailure } from '@/common/http'
import { userInfo } from '@/common/session'
import { asSearched, PagedList, requestPage } from '@/lists/paged-list'
import { ask, open } from '@/platform/dialogs'
import { failureText } from '@/platform/not-here'
import { masked, toastFailure, toastSuccess } from '@/platform/overlay'
import { pictures } from '@/platform/pictures'
import { shrinkPicture } from '@/platform/shrink-picture'
import type { CategoryNode } from './rows'
import SelectCategory from './SelectCategory.vue'

/** A picture that the merchant has saved on the server. */
export interface SourceMaterial {
  name: string
  path: string
  size?: number | null
}

interface Group {
  id: string
  name: string
}
const ALL: Group = { id: '', name: '全部' }

/** Lets the user choose a group of pictures, or all of them. */
async function pickGroup(): Promise<Group | undefined> {
  const reply = await reading('加载中', () =>
    $http.get<{ parentIds?: CategoryNode[] }>('system/sourceMaterialGroup/optionsData'),
  )
  if (!isDone(reply)) {
    tellFailure(reply, '加载失败')
    return undefined
  }
  const children = reply?.content?.parentIds ?? []
  const root = { ...ALL, no: '', parentId: '', parentIds: '', level: 0, hasChildren: true, children }
  return open(SelectCategory, { categorys: [root], noneSync: true })
}

/** The last search for pictures by merchant. The picker continues with it when it is opened again. */
const searches = new Map<string | undefined, { keyword: string; group: Group }>()

export class MaterialLibrary extends Behaviour {
  keyword = ''
  group = ALL
  readonly list = new PagedList<SourceMaterial>(
    asSearched(
      () => ({ keyword: this.keyword.trim(), group: this.group }),
      (page, size, search) => {
        searches.set(userInfo().merchantId, search)
        const query = { 'page.pn': page, 'page.size': size, groupId: search.group.id, keyword: search.keyword }
        return requestPage('system/sourceMaterials/fetchSourceMaterials', query)
      },
    ),
    20,
  )

  constructor() {
    super()
    Object.assign(this, searches.get(userInfo().merchantId))
  }

  async pickGroup(): Promise<void> {
    this.group = (await pickGroup()) ?? this.group
  }
  async reset(): Promise<void> {
    this.keyword = ''
    this.group = ALL
    await this.list.reload()
  }
}

const UNKNOWN = '保存没有收到结果，可能已经生成'

const MOST = 5
const MOST_BYTES = 1024 * 1024 - 1

/** The pictures that the user has chosen for upload. */
export class MaterialUpload extends Behaviour {
  group = ALL
  selImgs = shallow<readonly { file: File; address: string }[]>([])
  private saving = false
  /** Whether the pictures may already be in the library, because the server's reply was lost or unclear. */
  private unconfirmed = false

  async pickGroup(): Promise<void> {
    this.group = (await pickGroup()) ?? this.group
  }

  /** Lets the user choose or take pictures. They replace those that were chosen before. */
  async chooseImg(how: 'album' | 'camera'): Promise<void> {
    const chosen = await (how === 'album'
      ? pictures.chooseSeveral(MOST)
      : pictures.take().then(one => (one ? [one] : []))
    ).catch(error => toastFailure(failureText(error, '选择图片失败'), 3000))
    if (!chosen?.length) return
    const files = await Promise.all(chosen.slice(0, MOST).map(file => shrinkPicture(file, MOST_BYTES)))
    const taken = files.filter(({ size }) => size <= MOST_BYTES)
    const refusals = [
      ...(chosen.length > MOST ? [`每次不得超过${MOST}张`] : []),
      ...(taken.length < files.length ? ['上传图片大小不能大于1MB'] : []),
    ]
    if (refusals.length > 0) toastFailure(refusals.join('，'), 3000)
    if (taken.length === 0) return
    this.forget()
    this.selImgs = taken.map(file => ({ file, address: URL.createObjectURL(file) }))
  }
  deleteImg(at: number): void {
    this.selImgs = this.selImgs.filter((_, place) => place !== at)
  }
  forget(): void {
    for (const { address } of this.selImgs) URL.revokeObjectURL(address)
    this.selImgs = []
    this.unconfirmed = false
  }

  /** Uploads the pictures one by one, and adds those that arrived to the library. Returns true if none is left to upload. */
  async confirmUpload(): Promise<boolean> {
    if (this.saving || this.selImgs.length === 0) return false
    this.saving = true
    try {
      if (this.unconfirmed && !(await ask(`上次${UNKNOWN}。是否再次保存?`, { danger: true }))) return false
      return await masked('上传中...', () => this.upload())
    } finally {
      this.saving = false
    }
  }

  private async upload(): Promise<boolean> {
    const sent = new Set<File>()
    const paths: { name: string; path: string }[] = []
    for (const { file } of this.selImgs) {
      const address = 'fileupload/qiniu/image'
      const reply = await settled($http.uploadFile<{ name: string; accessUrl: string }>(address, file, file.name))
      const picture = contentOf(reply)
      if (!picture) continue
      sent.add(file)
      paths.push({ name: picture.name, path: picture.accessUrl })
    }
    const body = { groupId: this.group.id, paths }
    const file = () => settled($http.postJSON('system/sourceMaterials/batchSaveSourceMaterial', body))
    const reply = paths.length > 0 ? await file() : undefined
    if (!isDone(reply)) {
      const isUnknown = paths.length > 0 && !isRefused(reply)
      this.unconfirmed ||= isUnknown
      toastFailure(isUnknown ? UNKNOWN : '上传失败', 3000)
      return false
    }
    this.unconfirmed = false
    this.selImgs = this.selImgs.filter(({ file }) => !sent.has(file))
    if (this.selImgs.length > 0) toastFailure(`${this.selImgs.length}张图片上传失败`, 3000)
    else toastSuccess('上传成功', 3000)
    return this.selImgs.length === 0
  }
}
