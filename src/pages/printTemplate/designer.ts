import {
  $http,
  catchNoResponseError,
  getContent,
  isSuccess,
  loadWithSpinner,
  type RequestData,
  type ResponseEnvelope,
  treatContentAsSuccess,
} from '@/common/http'
import { idToString } from '@/common/ids'
import { openDialog } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { ignoreStaleTaps, toast, toastSuccess } from '@/platform/overlay'
import { getAllowedLabelElements, getLabelKind } from '@/printing/label-kinds'
import {
  createLabelElement,
  defaultPaper,
  type LabelElement,
  type PaperTemp,
  PIXELS_PER_MM,
  parseTemplate,
  printLabels,
  type StoredLabel,
} from '@/printing/label-template'
import { RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import { doAreasOverlap, getCoveredArea, getDistanceToArea, type Point, testValue } from './drawing'
import SettingSheet from './SettingSheet.vue'
import { codeSetting, pageSetting, textSetting } from './settings'

/** A template in the server's format. */
interface StoredTemplate extends StoredLabel {
  title?: string
  type?: string
}

interface TemplateForm {
  title: string
  type: string
  paperTemp: PaperTemp
  details: readonly LabelElement[]
}

/**
 * The distance in pixels up to which a touch selects an element. Also how much of an element stays on the label when the user drags the
 * element over the edge.
 */
const TOUCH_TOLERANCE = 12

const clamp = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most))

/** How far an element reaches from its position, horizontally or vertically. */
interface Extent {
  start: number
  end: number
}

/** Limits an element's position so that a part of the element stays on the label. */
function keepPartlyOnLabel(position: number, { start, end }: Extent, labelSize: number): number {
  const minVisibleSize = Math.min(TOUCH_TOLERANCE, (end - start) / 2)
  const smallestPosition = Math.ceil(minVisibleSize - end)
  const largestPosition = Math.floor(labelSize - minVisibleSize - start)
  return clamp(smallestPosition, position, largestPosition)
}

/** The value of `selectIndex` while no element is selected. */
const NO_SELECTION = -1

/** The kinds of settings that `editDetail` can open. */
export const BARCODE_SETTINGS = 0
export const TEXT_SETTINGS = 1

/** The editor for a label template. The positions of the elements are in pixels (see `PIXELS_PER_MM`), not in printed dots. */
export class LabelDesigner extends RecordEdit<TemplateForm> {
  protected readonly recordsPath = 'app/print'
  readonly tabs = [{ text: '', fields: ['paperTemp', 'details'] }]
  override form: TemplateForm
  /** The index of the selected element in `modules`. */
  selectIndex = NO_SELECTION
  /** Where the current drag started, and the position of the dragged element at that time. */
  private startPos = { x: 0, y: 0, moduleX: 0, moduleY: 0 }
  /**
   * Where the user has put each element. If the element was moved to fit on smaller paper, it returns there on larger paper. Undefined for
   * elements that are still where the user has put them.
   */
  private chosenPositions: readonly (Point | undefined)[] = []

  constructor(screen: Screen) {
    super(screen)
    this.form = { title: '', type: screen.query.type ?? '', paperTemp: defaultPaper, details: [] }
  }

  get titleName(): string {
    return getLabelKind(this.form.type).title
  }
  get paperForm(): PaperTemp {
    return this.form.paperTemp
  }
  /** The label's elements. */
  get modules(): readonly LabelElement[] {
    return this.form.details
  }

  /** Loads the template. A new one starts as a copy of the default template for its kind of label. */
  override async getData(): Promise<void> {
    if (this.isNew) {
      await this.loadDefaultTemplate()
      return
    }
    await super.getData()
    const hasNoElements = this.modules.length === 0
    if (this.loading === 'done' && hasNoElements) toast('打印模板没有内容')
  }

  /** Fills the label with the default template, or leaves it empty if there is none or the request fails. */
  private async loadDefaultTemplate(): Promise<void> {
    this.loading = 'running'
    const query = { type: this.form.type }
    const request = () =>
      treatContentAsSuccess($http.get<StoredTemplate>(`${this.recordsPath}/getDefaultTemplate`, query))
    const reply = await loadWithSpinner('加载中', request)
    this.applyTemplate(getContent(reply) ?? {})
    // also sets `loading` to "done"
    this.rememberLoadedValues()
  }

  protected fillForm({ formData }: RecordReply<object>): void {
    this.applyTemplate(formData as StoredTemplate)
  }

  private applyTemplate(stored: StoredTemplate): void {
    this.chosenPositions = []
    const { paperTemp, details } = parseTemplate(stored)
    this.form = { title: stored.title ?? '', type: this.form.type || (stored.type ?? ''), paperTemp, details: [] }
    this.form.details = details.map(element => this.moveOntoLabel({ ...element, hasJoin: true }))
  }

  // ---- elements of the label ----

  get selectItem(): LabelElement | undefined {
    return this.modules[this.selectIndex]
  }

  /** The printable area of the paper, in pixels. */
  get printableArea(): { width: number; height: number; margin: number } {
    const { paperWidth, paperHeight, paperGap } = this.paperForm
    const getPrintableLength = (paperLength: unknown) =>
      Math.max(0, (Number(paperLength) - 2 * Number(paperGap)) * PIXELS_PER_MM)
    return {
      width: getPrintableLength(paperWidth),
      height: getPrintableLength(paperHeight),
      margin: Number(paperGap) * PIXELS_PER_MM,
    }
  }

  get codeList(): { type: string; title: string; hasJoin: boolean }[] {
    return getAllowedLabelElements(this.form.type).map(type => {
      const { title } = createLabelElement(type)
      return { type, title, hasJoin: this.modules.some(element => element.type === type) }
    })
  }

  /** Returns the element, moved so that at least a part of it is on the label. The user couldn't select an element far outside. */
  private moveOntoLabel(element: LabelElement): LabelElement {
    const { width, height } = this.printableArea
    // The edges are relative to the element's position. A rotated element can also reach to the left of it, or above it.
    const edges = getCoveredArea({ ...element, x: 0, y: 0 }, this.paperForm)
    return {
      ...element,
      x: keepPartlyOnLabel(element.x, { start: edges.left, end: edges.right }, width),
      y: keepPartlyOnLabel(element.y, { start: edges.top, end: edges.bottom }, height),
    }
  }

  /** Replaces the label's elements. Those that are outside the label are moved. */
  private placeElementsOnLabel(elements: readonly LabelElement[]): void {
    this.setFields({ details: elements.map(element => this.moveOntoLabel(element)) })
  }

  private replaceSelectedElement(element: LabelElement): void {
    this.placeElementsOnLabel(this.modules.map((other, at) => (at === this.selectIndex ? element : other)))
  }

  /** Returns the topmost position at the label's left edge where a new element doesn't cover another one, or 0 if there is no room. */
  private findFreeVerticalPosition(newElement: LabelElement): number {
    const usedAreas = this.modules.map(element => getCoveredArea(element, this.paperForm))
    const isFreePosition = (y: number) => {
      const newArea = getCoveredArea({ ...newElement, y }, this.paperForm)
      const coversOther = usedAreas.some(usedArea => doAreasOverlap(usedArea, newArea))
      return !coversOther && newArea.bottom <= this.printableArea.height
    }

    // try the top edge first, and then the positions one millimetre below each element
    const positionsBelow = usedAreas.map(area => Math.ceil(area.bottom + PIXELS_PER_MM)).sort((a, b) => a - b)
    return [0, ...positionsBelow].find(isFreePosition) ?? 0
  }

  addModules(type: string): void {
    if (this.modules.some(element => element.type === type)) return
    const element = { ...createLabelElement(type), hasJoin: true }
    this.placeElementsOnLabel([...this.modules, { ...element, y: this.findFreeVerticalPosition(element) }])
  }

  deleteOne(): void {
    if (!this.selectItem) return
    const isNotSelected = (_: unknown, at: number) => at !== this.selectIndex
    this.chosenPositions = this.chosenPositions.filter(isNotSelected)
    this.placeElementsOnLabel(this.modules.filter(isNotSelected))
    this.selectIndex = NO_SELECTION
    ignoreStaleTaps()
  }

  /** Selects the element near a touch, or none. A touch outside the label that hits no element changes nothing, and returns false. */
  selectElementAt(point: Point): boolean {
    const index = this.findIndexNear(point)
    if (index === NO_SELECTION && this.isOutsideLabel(point)) return false

    this.selectIndex = index
    this.rememberDragStart(point)
    return true
  }

  private isOutsideLabel({ x, y }: Point): boolean {
    const { width, height } = this.printableArea
    return x < 0 || y < 0 || x > width || y > height
  }

  /** Remembers where a touch started, because the user may go on to drag the selected element. */
  private rememberDragStart({ x, y }: Point): void {
    const { x: moduleX = 0, y: moduleY = 0 } = this.selectItem ?? {}
    this.startPos = { x, y, moduleX, moduleY }
  }

  /** Returns the index of the element that a touch selects, or `NO_SELECTION`. */
  private findIndexNear(point: Point): number {
    const nearest = this.findNearestElement(point)
    if (!nearest) return NO_SELECTION
    // of several elements at the same position, a touch always selects the first
    return this.modules.findIndex(({ x, y }) => x === nearest.x && y === nearest.y)
  }

  /** Returns the element nearest to a touch, if one is close enough. */
  private findNearestElement(point: Point): LabelElement | undefined {
    let nearest: LabelElement | undefined
    let shortestDistance = TOUCH_TOLERANCE
    for (const element of this.modules) {
      const distance = getDistanceToArea(getCoveredArea(element, this.paperForm), point)
      // of several elements with the same distance, the last one counts, because it covers the others
      if (distance > shortestDistance) continue
      shortestDistance = distance
      nearest = element
    }
    return nearest
  }

  /** Moves the selected element with the user's finger, which is now at `point`. */
  dragSelectedElement(point: Point): void {
    const { selectItem: element, startPos: dragStart } = this
    if (!element) return

    const x = dragStart.moduleX + Math.round(point.x - dragStart.x)
    const y = dragStart.moduleY + Math.round(point.y - dragStart.y)
    const hasMoved = x !== element.x || y !== element.y
    if (!hasMoved) return

    // on larger paper, the element must stay here instead of returning to an earlier position
    this.forgetChosenPosition()
    this.replaceSelectedElement({ ...element, x, y })
  }

  /** Forgets the earlier position of the selected element. From now on, its current position is the chosen one. */
  private forgetChosenPosition(): void {
    this.chosenPositions = this.chosenPositions.map((position, at) => (at === this.selectIndex ? undefined : position))
  }

  // ---- settings ----

  /** Opens the settings of the selected element: those for barcodes or those for texts. */
  async editDetail(settingKind: typeof BARCODE_SETTINGS | typeof TEXT_SETTINGS): Promise<void> {
    const { selectItem } = this
    if (!selectItem) return

    const isForBarcode = settingKind === BARCODE_SETTINGS
    // text settings open for all elements, because a product's barcode can also be printed as text
    if (isForBarcode && selectItem.type !== 'code') return

    const setting = isForBarcode ? codeSetting : textSetting
    const edited = await openDialog(SettingSheet, { setting, value: selectItem })
    if (edited) this.replaceSelectedElement({ ...selectItem, ...edited })
  }

  /** Opens the paper settings. On the new paper, all elements return to where the user has put them, if they fit there. */
  async editPaperSettings(): Promise<void> {
    const edited = await openDialog(SettingSheet, { setting: pageSetting, value: this.paperForm })
    if (!edited) return

    const elementsAtChosenPositions = this.modules.map((element, at) => ({ ...element, ...this.chosenPositions[at] }))
    // the new paper may be smaller, so remember the positions before the elements are moved to fit
    this.chosenPositions = elementsAtChosenPositions.map(({ x, y }) => ({ x, y }))
    this.setFields({ paperTemp: { ...this.paperForm, ...edited } })
    this.placeElementsOnLabel(elementsAtChosenPositions)
  }

  // ---- printing and saving ----

  printTest(): Promise<void> {
    return printLabels(this.form, [testValue])
  }

  protected override findFormError(): ValidationError | undefined {
    return this.modules.length === 0 ? { message: '请添加模板内容' } : undefined
  }

  /** Saves the template. The response doesn't contain the id of a new template, so the ids before and after the save are compared. */
  protected override async sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    const idsBefore = this.isNew ? await this.loadTemplateIds() : undefined
    const reply = await $http.postJSON(this.requestPath, body)
    if (!idsBefore || !isSuccess(reply)) return reply

    const idsAfter = (await this.loadTemplateIds()) ?? []
    const newIds = idsAfter.filter(id => !idsBefore.includes(id))
    // With several new ids, a colleague has created a template at the same time.
    if (newIds.length === 1) this.selectId = newIds[0]!
    return reply
  }
  private async loadTemplateIds(): Promise<string[] | undefined> {
    const reply = await catchNoResponseError(treatContentAsSuccess($http.get<{ id: string }[]>('app/print/queryList')))
    return getContent(reply, [])?.map(({ id }) => idToString(id))
  }

  /** Keeps the designer open if possible, because a test print may show that the template needs another change. */
  protected override async finishSuccessfulSave(): Promise<void> {
    this.hasUnsavedChanges = false
    // `sendRecord` can't always find out the id of a new template. Without the id, another save would create a duplicate.
    const isIdUnknown = this.isNew
    if (!isIdUnknown) await this.reloadSavedTemplate()

    toastSuccess('保存成功')
    if (isIdUnknown) this.closeAndDeleteDraft()
  }

  /** Loads the saved template again. If that fails, the user can continue with the values that were just saved. */
  private async reloadSavedTemplate(): Promise<void> {
    const { chosenPositions, modules: savedElements } = this
    await this.getData()
    const isReloaded = this.loading === 'done'
    if (!isReloaded) {
      this.loading = 'done'
      return
    }

    // keep the chosen positions, which the server doesn't store, unless a colleague has changed the elements that they belong to
    const hasSameElements = this.modules.every(({ type }, at) => type === savedElements[at]?.type)
    if (hasSameElements) this.chosenPositions = chosenPositions
  }
}
