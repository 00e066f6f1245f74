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

/** Loads the tree of all groups. Shows an error and returns undefined if that fails. */
async function loadGroupsOrShowError(): Promise<CategoryNode[] | undefined> {
  const reply = await loadWithSpinner('加载中', () =>
    // despite its name, `parentIds` contains the groups
    $http.get<{ parentIds?: CategoryNode[] }>('system/sourceMaterialGroup/optionsData'),
  )
  if (!isSuccess(reply)) {
    showFailure(reply, '加载失败')
    return undefined
  }
  return reply?.content?.parentIds ?? []
}

/** Lets the user choose a group of pictures, or all of them. */
async function openGroupPicker(): Promise<PictureGroup | undefined> {
  const groups = await loadGroupsOrShowError()
  if (!groups) return undefined
  // the tree is complete, so `noneSync` keeps the picker from loading subgroups
  return openDialog(SelectCategory, { categorys: [createRootGroup(groups)], noneSync: true })
}

/** Returns the group that stands for all pictures, and contains the others. */
const createRootGroup = (groups: CategoryNode[]) => ({
  ...ALL_GROUPS,
  no: '',
  parentId: '',
  parentIds: '',
  level: 0,
  hasChildren: true,
  children: groups,
})

interface PictureSearch {
  keyword: string
  group: PictureGroup
}
/** Each merchant's last search for pictures, with the `merchantId` as key. The picker opens with this search. */
const lastSearches = new Map<string | undefined, PictureSearch>()

/** The merchant's pictures, from which the user chooses one. */
export class MaterialLibrary extends ReactiveObject {
  keyword = ''
  group = ALL_GROUPS
  readonly list = new PagedList<SourceMaterial>(
    reuseSearchForAllPages(
      () => ({ keyword: this.keyword.trim(), group: this.group }),
      (page, size, search) => this.rememberSearchAndFetchPage(page, size, search),
    ),
    20,
  )

  constructor() {
    super()
    Object.assign(this, lastSearches.get(getUserInfo().merchantId))
  }

  private rememberSearchAndFetchPage(page: number, size: number, search: PictureSearch) {
    lastSearches.set(getUserInfo().merchantId, search)
    const query = { 'page.pn': page, 'page.size': size, groupId: search.group.id, keyword: search.keyword }
    return requestPage<SourceMaterial>('system/sourceMaterials/fetchSourceMaterials', query)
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

const UNKNOWN_RESULT = '未收到保存结果，可能已保存成功'

const MAX_PICTURES = 5
const MAX_BYTES = 1024 * 1024 - 1

/** Lets the user choose pictures, or take one. The result is empty if they cancel, or if that fails. */
async function choosePictureFiles(source: 'album' | 'camera'): Promise<readonly File[]> {
  try {
    if (source === 'album') return await pictures.choosePictures(MAX_PICTURES)
    const photo = await pictures.takePhoto()
    return photo ? [photo] : []
  } catch (error) {
    toastFailure(getErrorMessage(error, '选择图片失败'), 3000)
    return []
  }
}

/** The pictures that the user has chosen for upload. */
export class MaterialUpload extends ReactiveObject {
  group = ALL_GROUPS
  selImgs = shallowField<readonly { file: File; address: string }[]>([])
  private isSaving = false
  /** Whether the server may have saved pictures without confirming it. If so, the next upload asks first. */
  private mayAlreadyBeSaved = false

  async choosePictureGroup(): Promise<void> {
    this.group = (await openGroupPicker()) ?? this.group
  }

  /** Lets the user choose pictures, or take one. The new ones replace those that were chosen before. */
  async chooseImg(source: 'album' | 'camera'): Promise<void> {
    const chosenFiles = await choosePictureFiles(source)
    if (chosenFiles.length === 0) return

    const files = await Promise.all(chosenFiles.slice(0, MAX_PICTURES).map(file => shrinkPicture(file, MAX_BYTES)))
    const smallFiles = files.filter(({ size }) => size <= MAX_BYTES)

    const problems: string[] = []
    if (chosenFiles.length > MAX_PICTURES) problems.push(`每次不得超过${MAX_PICTURES}张`)
    if (smallFiles.length < files.length) problems.push('上传图片大小不能大于1MB')
    if (problems.length > 0) toastFailure(problems.join('，'), 3000)
    if (smallFiles.length === 0) return

    this.clearPictures()
    this.selImgs = smallFiles.map(file => ({ file, address: URL.createObjectURL(file) }))
  }
  deleteImg(index: number): void {
    this.selImgs = this.selImgs.filter((_, at) => at !== index)
  }
  clearPictures(): void {
    for (const { address } of this.selImgs) URL.revokeObjectURL(address)
    this.selImgs = []
    this.mayAlreadyBeSaved = false
  }

  /** Uploads the pictures one by one, and then adds the uploaded ones to the library. Returns true if all pictures were added. */
  async confirmUpload(): Promise<boolean> {
    if (this.isSaving || this.selImgs.length === 0) return false
    this.isSaving = true
    try {
      if (!(await this.askAboutPossibleDuplicates())) return false
      return await runWithSpinner('上传中...', () => this.uploadPictures())
    } finally {
      this.isSaving = false
    }
  }

  /**
   * Returns whether to continue. If an earlier upload may have succeeded, the user decides, because another one could create duplicates.
   */
  private async askAboutPossibleDuplicates(): Promise<boolean> {
    if (!this.mayAlreadyBeSaved) return true
    return ask(`上次${UNKNOWN_RESULT}。是否再次保存?`, { isDestructive: true })
  }

  private async uploadPictures(): Promise<boolean> {
    const successfulUploads = await this.uploadFiles()
    if (successfulUploads.length === 0) {
      toastFailure('上传失败', 3000)
      return false
    }

    const areSaved = await this.addToLibrary(successfulUploads.map(({ picture }) => picture))
    if (!areSaved) return false

    // pictures that couldn't be uploaded stay on the screen
    const uploadedFiles = successfulUploads.map(({ file }) => file)
    this.selImgs = this.selImgs.filter(({ file }) => !uploadedFiles.includes(file))
    const failedCount = this.selImgs.length
    if (failedCount > 0) toastFailure(`${failedCount}张图片上传失败`, 3000)
    else toastSuccess('上传成功', 3000)
    return failedCount === 0
  }

  /** Uploads the chosen files one by one. The result only contains those that the server has accepted. */
  private async uploadFiles(): Promise<{ file: File; picture: SourceMaterial }[]> {
    const uploads: { file: File; picture: SourceMaterial }[] = []
    for (const { file } of this.selImgs) {
      const request = $http.uploadFile<{ name: string; accessUrl: string }>('fileupload/qiniu/image', file, file.name)
      const uploaded = getContent(await catchNoResponseError(request))
      if (uploaded) uploads.push({ file, picture: { name: uploaded.name, path: uploaded.accessUrl } })
    }
    return uploads
  }

  /** Adds uploaded pictures to the merchant's library. If that fails or the outcome is unknown, the user sees a message. */
  private async addToLibrary(pictures: readonly SourceMaterial[]): Promise<boolean> {
    const body = { groupId: this.group.id, paths: pictures }
    const reply = await catchNoResponseError($http.postJSON('system/sourceMaterials/batchSaveSourceMaterial', body))
    if (isSuccess(reply)) {
      this.mayAlreadyBeSaved = false
      return true
    }

    if (isFailure(reply)) {
      toastFailure('上传失败', 3000)
    } else {
      this.mayAlreadyBeSaved = true
      toastFailure(UNKNOWN_RESULT, 3000)
    }
    return false
  }
}
