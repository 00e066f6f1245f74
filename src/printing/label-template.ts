import { divide } from '@/common/calculate'
import type { Numeric } from '@/common/number-format'
import { ignoreStaleTaps } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { encodeForPrinter } from './gb18030'
import { printAll } from './print-queue'
import { ensurePrinterConnected } from './printer-link'
import { composeLabel, createBarcodeCommand, createTextCommand, formatLabelPrice } from './tspl'

/** The paper of a label printer. Sizes are in millimetres. Values that the user typed are strings. */
export interface PaperTemp {
  paperWidth: number | string
  paperHeight: number | string
  /** The gap between two labels, also used as the margin inside each label. */
  paperGap: number | string
  paperColumnCount: number | string
  dpi: number | string
}

/** An element of a label: a field of the product, its barcode, or a fixed text of the template ("custom1" to "custom5"). */
export interface LabelElement {
  type: string
  /** The name of the element in the template designer. For a fixed text, also the text that is printed. */
  title: string
  value: string
  /** Whether the element has been added to a label. */
  hasJoin: boolean
  /** The position in the template designer, in pixels from the top left corner inside the margin. */
  x: number
  y: number
  /** Not used for printing, because printers have only one font size. Saved for other programs that read the templates. */
  fontSize: number
  rotation: number
  scaleX: number
  scaleY: number
  /** Whether the barcode is printed as bars. Otherwise it is printed as text. */
  isCode: boolean
  /** The widths of a narrow and a wide bar, such as "1:2". */
  dwh: string
  angle?: number
  codeType?: string
  /** The height of the barcode in millimetres. */
  bcHeight?: Numeric
  /** Whether a discount is printed as "90%" instead of "9折". */
  hasPercent?: boolean
}

export interface LabelTemplate {
  paperTemp: PaperTemp
  details: readonly LabelElement[]
}

/** The data of one label: the product's fields, and the content of the barcode. */
export interface LabelRecord {
  fields: Readonly<Record<string, unknown>>
  barcode: unknown
}

/** The scale of the template designer. */
export const PIXELS_PER_MM = 3.78

export const defaultPaper: PaperTemp = {
  paperWidth: '74',
  paperHeight: '42',
  paperGap: 2,
  paperColumnCount: 1,
  dpi: 203,
}

/** The elements that a label can contain, with their titles. */
export const elementTitles: Readonly<Record<string, string>> = {
  no: '编号',
  code: '条码',
  name: '名称',
  discountRate: '折扣率',
  spec: '规格',
  unit: '单位',
  price: '零售价',
  boxedNum: '箱装规格',
  expireAt: '到期时间',
  qualityPeriod: '保质期',
  vipPrice: '会员价',
  vipPrice2: '会员价2',
  vipPrice3: '会员价3',
  ...Object.fromEntries([1, 2, 3, 4, 5].map(at => [`custom${at}`, `自定义${at}`])),
}

const defaultSettings = {
  hasJoin: false,
  x: 0,
  y: 0,
  fontSize: 3,
  rotation: 0,
  scaleX: 1,
  scaleY: 1,
  isCode: false,
  dwh: '1:1',
}
/** The settings of the product's barcode. It is printed as text until the user chooses bars (`isCode`). */
const defaultBarcodeSettings = { ...defaultSettings, dwh: '1:2', angle: 0, codeType: 'CODE_128', bcHeight: 15 }

/** Creates an element at the top left corner of the label, with default settings. */
export function createLabelElement(type: string): LabelElement {
  const title = elementTitles[type] ?? type
  const settings = type === 'code' ? defaultBarcodeSettings : defaultSettings
  return { type, title, value: title, ...settings }
}

// ---- stored templates ----

const isNumber = (value: unknown) => /^-?\d+(\.\d+)?$/.test(String(value))
const isPositiveNumber = (value: unknown) => isNumber(value) && Number(value) > 0

/** Validators for the fields that become part of printer commands. A command with an invalid value would fail. */
const validators: Record<string, (value: unknown) => boolean> = {
  paperWidth: isPositiveNumber,
  paperHeight: isPositiveNumber,
  paperGap: value => isNumber(value) && Number(value) >= 0,
  dpi: isPositiveNumber,
  x: isNumber,
  y: isNumber,
  fontSize: isPositiveNumber,
  rotation: isNumber,
  scaleX: isPositiveNumber,
  scaleY: isPositiveNumber,
  dwh: value => /^\d+:\d+$/.test(String(value)),
  angle: isNumber,
  bcHeight: isPositiveNumber,
}

/** Returns the stored record. Defaults replace fields that are missing or don't pass their validator. */
function replaceInvalidFields<T extends object>(stored: unknown, defaults: T): T {
  const validFields = Object.entries(Object(stored)).filter(([key, value]) => {
    const isInvalid = validators[key]?.(value) === false
    return value !== undefined && !isInvalid
  })
  return { ...defaults, ...Object.fromEntries(validFields) }
}

/** The paper settings and the elements of a template as the server stores them: as JSON strings. */
export interface StoredLabel {
  paperTemp?: string
  details?: string
}

/** Parses the two JSON strings of a stored template. Invalid strings are replaced by the default paper and an empty list of elements. */
export function parseTemplate(stored: StoredLabel | undefined): LabelTemplate {
  const paperTemp = replaceInvalidFields(parseJson(stored?.paperTemp), defaultPaper)
  const details: LabelElement[] = []

  const storedElements = parseJson<Partial<LabelElement>[]>(stored?.details)
  if (!Array.isArray(storedElements)) return { paperTemp, details }

  for (const element of storedElements) {
    const type = element?.type
    if (typeof type === 'string') details.push(replaceInvalidFields(element, createLabelElement(type)))
  }
  return { paperTemp, details }
}

// ---- printing ----

const priceFieldPattern = /^(price|vipPrice[23]?)$/

/** Returns the text of an element for a product. `fields` are the product's fields. */
export function getLabelElementText({ type, title, hasPercent }: LabelElement, fields: LabelRecord['fields']): string {
  const isCustomText = /^custom[1-5]$/.test(type)
  if (isCustomText) return title

  // `type` is the name of the product's field. In document lines, `spec` is called `goodsSpec`
  const fieldValue = type === 'spec' ? fields.spec || fields.goodsSpec : fields[type]
  if (priceFieldPattern.test(type)) return formatLabelPrice(fieldValue)

  const text = String(fieldValue ?? '')
  const isDiscountRate = type === 'discountRate' && text !== ''
  if (!isDiscountRate) return text
  // a discount rate of 90 becomes "90%" or "9折"
  return hasPercent ? `${text}%` : `${divide(text, 10)}折`
}

/** Whether an element is printed as bars. The product's barcode ("code") can also be printed as text. */
export const isBarcode = ({ type, isCode }: LabelElement): boolean => type === 'code' && isCode

const getDotsPerMm = ({ dpi }: PaperTemp): number => Number(dpi) / 25.4

/** Returns an element's position in printed dots. The template designer measures it in pixels, without the margin. */
function getPrintPosition({ x, y }: LabelElement, paper: PaperTemp): string {
  const dotsPerMm = getDotsPerMm(paper)
  const margin = Number(paper.paperGap) * dotsPerMm
  const toDots = (pixels: number) => (margin + (pixels / PIXELS_PER_MM) * dotsPerMm).toFixed(2)
  return `${toDots(x)},${toDots(y)}`
}

/** Returns the printer commands for one label. */
export function createLabelCommands({ paperTemp, details }: LabelTemplate, record: LabelRecord): string {
  const { paperWidth, paperHeight, paperGap } = paperTemp
  const content = details.flatMap(element => createElementCommands(element, record, paperTemp))
  return composeLabel([paperWidth, paperHeight], paperGap, content)
}

/** Returns the commands that print one element of a label, as a text or as a barcode. */
function createElementCommands(element: LabelElement, { fields, barcode }: LabelRecord, paper: PaperTemp) {
  const position = getPrintPosition(element, paper)
  if (!isBarcode(element)) {
    const text = getLabelElementText(element, fields)
    return createTextCommand(position, text, element.rotation, element.scaleX, element.scaleY)
  }

  const { codeType: type, bcHeight: heightInMm, dwh: barWidths, angle } = element
  const height = (Number(heightInMm) * getDotsPerMm(paper)).toFixed(2)
  // the printer expects the widths "1:2" as "1,2"
  return createBarcodeCommand({ position, type, height, codes: barcode, angle, barWidths: barWidths.replace(':', ',') })
}

/** Prints one label for each record. Connects to the printer first if necessary. */
export async function printLabels(template: LabelTemplate, records: readonly LabelRecord[]): Promise<void> {
  // ignore the second tap of a double tap, which would print all labels again
  ignoreStaleTaps()
  const printer = await ensurePrinterConnected()
  if (!printer) return
  const labels = records.map(record => encodeForPrinter(createLabelCommands(template, record)))
  // the user can go on working while the labels are printed
  void printAll(labels, printer)
}
