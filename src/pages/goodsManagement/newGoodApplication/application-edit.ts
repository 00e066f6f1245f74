import { createServerUrl, judgeBySuccessField, type RequestData, type ResponseEnvelope } from '@/common/http'
import { getEnumKey } from '@/common/voucher'
import { flattenEnums } from '@/forms/reply-fields'
import { ask, openDialog } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { type FormTab, RecordEdit, type RecordReply } from '@/records/record-edit'
import { checkEAN13 } from '@/rules/barcodes'
import { type Option, SelectCategory, SelectSupplier } from '@/select-model'
import { chooseAndUploadPicture } from '../upload-picture'
import { applicationTabs } from './application-rows'
import { APPLICATIONS_PATH, EXISTING_SUPPLIER, type GoodsApplication } from './applications'
import { getOptionText } from './suppliers'

const MAX_BYTES = 500 * 1024

/** The form in which a store asks for a new product to be added to the master data. */
export class ApplicationEdit extends RecordEdit<GoodsApplication> {
  protected readonly recordsPath = APPLICATIONS_PATH
  readonly tabs: readonly FormTab<ApplicationEdit>[] = applicationTabs
  options: { goodsTypes?: Option[]; supplierType?: Option[] } = {}
  override readonly rejectionFields = ['rejectReason']

  protected fillForm({ formData, optionData }: RecordReply<GoodsApplication>): void {
    this.options = (optionData ?? {}) as typeof this.options
    this.form = this.isNew ? { addSupplierType: EXISTING_SUPPLIER } : this.convertRecordToForm(formData)
  }
  /** Splits choices, such as the product type, into a field for the key and one for the text. The form's options provide the texts. */
  private convertRecordToForm(record: GoodsApplication | undefined): GoodsApplication {
    const { goodsTypes, supplierType: supplierTypes } = this.options
    // the form has no fields for these two texts from the server
    const { goodsTypeText, checkStateText, ...fields } = flattenEnums({ ...record }) as GoodsApplication
    return {
      ...fields,
      goodTypeName: getOptionText(goodsTypes, fields.goodsType) || goodsTypeText,
      supplierTypeText: getOptionText(supplierTypes, fields.supplierType) || fields.supplierTypeText,
    }
  }

  // ---- values that are scanned or chosen ----

  async scanGoods(): Promise<void> {
    const code = await scanCode('扫码失败')
    if (code) this.setFields({ code })
  }

  async pickCategory(): Promise<Partial<GoodsApplication> | undefined> {
    const row = await openDialog(SelectCategory, {})
    return row && { categoryId: row.id, categoryName: row.name }
  }
  async pickSupplier(): Promise<Partial<GoodsApplication> | undefined> {
    // "DJ_BUSINESS": suppliers whose business is frozen can't be chosen
    const supplier = await openDialog(SelectSupplier, { errorState: 'DJ_BUSINESS' })
    if (!supplier) return undefined

    // the server sends the type as an option with a key and a text, or only as a key
    const supplierType = getEnumKey(supplier.type)
    const typeTextFromServer = (supplier.type as Option | undefined)?.text
    return {
      supplierId: supplier.id,
      supplierName: supplier.name,
      supplierType,
      supplierTypeText: typeTextFromServer ?? getOptionText(this.options.supplierType, supplierType),
    }
  }

  get pictureUrl(): string {
    return this.form.img ? createServerUrl('uploadAliyun/showImage', { filePath: this.form.img }) : ''
  }
  async chooseImg(): Promise<void> {
    if (this.readonly) return
    const file = await chooseAndUploadPicture<{ path: string }>('uploadAliyun/uploadFile', MAX_BYTES)
    if (file) this.setFields({ img: file.path })
  }
  deleteImg(): void {
    this.setFields({ img: '' })
  }

  // ---- saving ----

  protected override async ensureReadyToSave(): Promise<boolean> {
    const { code } = this.form
    if (!code || checkEAN13(code)) return true
    return ask(`条码${code}校验失败,是否继续保存`)
  }

  protected override sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    return judgeBySuccessField(super.sendRecord(body))
  }
  protected override async finishSuccessfulSave({ message }: ResponseEnvelope): Promise<void> {
    toastSuccess(message || '保存成功', 3000)
    this.closeAndDeleteDraft()
  }
}
