import {
  $http,
  catchNoResponseError,
  getContent,
  isFailure,
  isSuccess,
  loadWithSpinner,
  showFailure,
} from '@/common/http'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import { getUserInfo } from '@/common/session'
import { PagedList, requestPage, reuseSearchForAllPages } from '@/lists/paged-list'
import { ask, openDialog } from '@/platform/dialogs'
import { getErrorMessage } from '@/platform/not-available'
import { runWithSpinner, toastFailure, toastSuccess } from '@/platform/overlay'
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

interface PictureGroup {
  id: string
  name: string
}
const ALL_GROUPS: PictureGroup = { id: '', name: '全部' }

/** Lets the user choose a group of pictures, or all of them. */
async function openGroupPicker(): Promise<PictureGroup | undefined> {
  const reply = await loadWithSpinner('加载中', () =>
    $http.get<{ parentIds?: CategoryNode[] }>('system/sourceMaterialGroup/optionsData'),
  )
  if (!isSuccess(reply)) {
    showFailure(reply, '加载失败')
    return undefined
  }
  const children = reply?.content?.parentIds ?? []
  const root = { ...ALL_GROUPS, no: '', parentId: '', parentIds: '', level: 0, hasChildren: true, children }
  return openDialog(SelectCategory, { categorys: [root], noneSync: true })
}

/** Each merchant's last search for pictures, with the `merchantId` as key. The picker opens with this search. */
const lastSearches = new Map<string | undefined, { keyword: string; group: PictureGroup }>()

export class MaterialLibrary extends ReactiveObject {
  keyword = ''
  group = ALL_GROUPS
  readonly list = new PagedList<SourceMaterial>(
    reuseSearchForAllPages(
      () => ({ keyword: this.keyword.trim(), group: this.group }),
      (page, size, search) => {
        lastSearches.set(getUserInfo().merchantId, search)
        const query = { 'page.pn': page, 'page.size': size, groupId: search.group.id, keyword: search.keyword }
        return requestPage('system/sourceMaterials/fetchSourceMaterials', query)
      },
    ),
    20,
  )

  constructor() {
    super()
    Object.assign(this, lastSearches.get(getUserInfo().merchantId))
  }

  async choosePictureGroup(): Promise<void> {
    this.group = (await openGroupPicker()) ?? this.group
  }
  async resetSearch(): Promise<void> {
    this.keyword = ''
    this.group = ALL_GROUPS
    await this.list.reload()
  }
}

const UNKNOWN_RESULT = '保存没有收到结果，可能已经生成'

const MAX_PICTURES = 5
const MAX_BYTES = 1024 * 1024 - 1

/** The pictures that the user has chosen for upload. */
export class MaterialUpload extends ReactiveObject {
  group = ALL_GROUPS
  selImgs = shallowField<readonly { file: File; address: string }[]>([])
  private isSaving = false
  /** Whether the server may have saved pictures without confirming it. If so, the next upload asks first. */
  private isUnconfirmed = false

  async choosePictureGroup(): Promise<void> {
    this.group = (await openGroupPicker()) ?? this.group
  }

  /** Lets the user choose pictures, or take one. The new ones replace those that were chosen before. */
  async chooseImg(how: 'album' | 'camera'): Promise<void> {
    const chosen = await (how === 'album'
      ? pictures.choosePictures(MAX_PICTURES)
      : pictures.takePhoto().then(picture => (picture ? [picture] : []))
    ).catch(error => toastFailure(getErrorMessage(error, '选择图片失败'), 3000))
    if (!chosen?.length) return
    const files = await Promise.all(chosen.slice(0, MAX_PICTURES).map(file => shrinkPicture(file, MAX_BYTES)))
    const taken = files.filter(({ size }) => size <= MAX_BYTES)
    const problems = [
      ...(chosen.length > MAX_PICTURES ? [`每次不得超过${MAX_PICTURES}张`] : []),
      ...(taken.length < files.length ? ['上传图片大小不能大于1MB'] : []),
    ]
    if (problems.length > 0) toastFailure(problems.join('，'), 3000)
    if (taken.length === 0) return
    this.clearPictures()
    this.selImgs = taken.map(file => ({ file, address: URL.createObjectURL(file) }))
  }
  deleteImg(index: number): void {
    this.selImgs = this.selImgs.filter((_, at) => at !== index)
  }
  clearPictures(): void {
    for (const { address } of this.selImgs) URL.revokeObjectURL(address)
    this.selImgs = []
    this.isUnconfirmed = false
  }

  /** Uploads the pictures one by one, and then adds the uploaded ones to the library. Returns true if all pictures were added. */
  async confirmUpload(): Promise<boolean> {
    if (this.isSaving || this.selImgs.length === 0) return false
    this.isSaving = true
    try {
      if (this.isUnconfirmed && !(await ask(`上次${UNKNOWN_RESULT}。是否再次保存?`, { danger: true }))) return false
      return await runWithSpinner('上传中...', () => this.uploadPictures())
    } finally {
      this.isSaving = false
    }
  }

  private async uploadPictures(): Promise<boolean> {
    const sent = new Set<File>()
    const paths: { name: string; path: string }[] = []
    for (const { file } of this.selImgs) {
      const address = 'fileupload/qiniu/image'
      const reply = await catchNoResponseError(
        $http.uploadFile<{ name: string; accessUrl: string }>(address, file, file.name),
      )
      const picture = getContent(reply)
      if (!picture) continue
      sent.add(file)
      paths.push({ name: picture.name, path: picture.accessUrl })
    }
    const body = { groupId: this.group.id, paths }
    const savePictures = () =>
      catchNoResponseError($http.postJSON('system/sourceMaterials/batchSaveSourceMaterial', body))
    const reply = paths.length > 0 ? await savePictures() : undefined
    if (!isSuccess(reply)) {
      const isUnknown = paths.length > 0 && !isFailure(reply)
      this.isUnconfirmed ||= isUnknown
      toastFailure(isUnknown ? UNKNOWN_RESULT : '上传失败', 3000)
      return false
    }
    this.isUnconfirmed = false
    this.selImgs = this.selImgs.filter(({ file }) => !sent.has(file))
    if (this.selImgs.length > 0) toastFailure(`${this.selImgs.length}张图片上传失败`, 3000)
    else toastSuccess('上传成功', 3000)
    return this.selImgs.length === 0
  }
}
