import {
  $http,
  catchNoResponseError,
  isSuccess,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
  successByFlag,
} from '@/common/http'
import { isIdSet } from '@/common/ids'
import { toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { type FieldTexts, hasColleagueChange } from '@/forms/colleague-changes'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toast, toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import type { ColleagueChanges, RecordReply } from '@/records/record-edit'
import { calculateCheckDigit, checkEAN13 } from '@/rules/barcodes'
import { normaliseMissingPrices } from '@/rules/goods-prices'
import { getBarcodeFieldName } from '../lsGoods/barcode-edit'
import { GoodsEdit } from '../lsGoods/goods-edit'
import type { GoodsRecord } from '../lsGoods/goods-record'
import { chooseAndUploadPicture } from '../upload-picture'
import {
  type GoodsApplication,
  getValuesRequestedByStore,
  loadProductApplication,
  warnIfProductApplicationProcessed,
} from './applications'
import { getOptionText, requestedSuppliers } from './suppliers'

/** The largest size that rounds to 500 KB. */
const MAX_BYTES = 500 * 1024 + 511

/**
 * The form for creating a product that a store has requested in a product application. The form starts with the requested values. Saving
 * the product approves the application.
 */
export class ApplicationGoods extends GoodsEdit {
  private readonly application: GoodsApplication
  /** The values that the store has requested, as the user last saw them. */
  private lastSeenValues: FieldTexts = {}
  override readonly draftAddress: string
  override readonly initialSourceDocumentId: string | undefined
  override readonly neverFreshTypes = ['COMBINATION', 'MIXED', 'CODE', 'SPLIT']
  protected override readonly shouldFillPricesWithoutMarkup = true

  constructor({ path, query: { obj = '', draft = '' }, onLeave }: Pick<Screen, 'path' | 'query' | 'onLeave'>) {
    const application = parseJson<GoodsApplication>(obj) ?? {}
    super({ query: { isEdit: application.isEdit ? '1' : '', draft }, onLeave })
    this.application = application
    this.initialSourceDocumentId = application.id
    this.draftAddress = `${path}?obj=${encodeURIComponent(obj)}`
  }

  /**
   * Loads the data for the form. When the user continues a draft, the store's request to add the product is also loaded again, because the
   * store may have changed it. The supplier that was created for this request stays, unless the store has changed the supplier.
   */
  protected override async fetchRecord(): Promise<ResponseEnvelope<RecordReply<GoodsRecord>>> {
    const { application } = this
    const now = this.hasDraftToRestore ? await loadProductApplication(application) : undefined
    // Without permission to open product applications, the user only has the data from the list: `now` is then `application` itself.
    if (now && now !== application) {
      const { id, supplierId, supplierName, supplierType, askedSupplier = now.supplierName } = application
      const isSameSupplier = toNumber(now.addSupplierType) !== 0 && askedSupplier === now.supplierName
      const supplier = isSameSupplier ? { supplierId, supplierName, supplierType } : { supplierId: now.supplierId }
      Object.assign(application, now, { id }, supplier)
    }
    this.lastSeenValues = now ? getValuesRequestedByStore(now) : (application.asked ?? {})
    return successByFlag(super.fetchRecord())
  }

  protected override fillForm(content: RecordReply<GoodsRecord>): void {
    super.fillForm(content)
    const { application, form } = this
    const { id, code } = application
    const [goodsType, sellWay] = [getEnumKey(application.goodsType), getEnumKey(application.supplierType)]
    this.codeList = [code ?? '']
    this.selGroup = []
    const { name, categoryId, categoryName, goodsSpec, unit, qualityPeriod } = application
    const { purchasePrice, price } = normaliseMissingPrices(application, ['purchasePrice', 'price'])
    Object.assign(form, { code, name, categoryId, categoryName, goodsSpec, unit, qualityPeriod, purchasePrice, price })
    const { supplierId, supplierName, pointVal } = application
    Object.assign(form, {
      applyGoodsId: id,
      supplierId,
      supplierName: isIdSet(supplierId) ? supplierName : '',
      pointVal,
    })
    if (goodsType) Object.assign(form, { goodsType, goodTypeName: getOptionText(this.options.goodsType, goodsType) })
    // Treat the requested product type as the loaded one. Without this, some fields would not be restored when the user switches to another
    // type and back.
    this.oldGoods.goodsType = form.goodsType
    this.prefilledFields.add(getBarcodeFieldName(0))
    // Set the fields that depend on the supplier's type. The user can't always do this: for some types, the stock switch is disabled.
    if (sellWay) Object.assign(form, this.goodsTypeChange({ sellWay }))
  }

  // ---- differences from the form for other new products ----

  override get canSearchCloudCatalogue(): boolean {
    return false
  }
  override get productNumberFieldRules() {
    const given = super.productNumberFieldRules
    return { ...given, maxLength: given.minLength === 5 ? 5 : 15 }
  }
  protected override get shouldValidateProductNumber(): boolean {
    return false
  }

  /**
   * Whether a typed product number is kept when the user changes the product type. Never if `goodsNo.auto` is 2: users then only type
   * numbers for weighed, counted and split products, and each number is meant for one type.
   */
  protected override shouldKeepTypedProductNumber(goodsType: string | undefined): boolean {
    return Number(this.settings.goodsNo?.auto) !== 2 && super.shouldKeepTypedProductNumber(goodsType)
  }

  override async chooseImg(): Promise<void> {
    const address = 'fileupload/qiniu/image'
    const file = this.readonly ? undefined : await chooseAndUploadPicture<{ accessUrl: string }>(address, MAX_BYTES)
    if (file) this.setFields({ img: file.accessUrl })
  }

  // ---- barcodes ----

  protected override readonly shouldListInvalidPositions = false
  /** Barcodes here are always EAN-13, whatever the merchant's barcode rule allows. */
  override checkValiData(code: string): boolean {
    return checkEAN13(code)
  }
  override async codeValiData(at: number): Promise<void> {
    this.runningChecks = Promise.all([this.runningChecks, this.validateBarcode(at)])
    await this.runningChecks
  }
  /**
   * Removes the barcode if another product uses it. If the barcode is free and the setting `goodsCodeValid` is on, the app offers to
   * correct a wrong check digit.
   */
  private async validateBarcode(at: number): Promise<void> {
    const code = this.codeList[at]
    if (!code) return
    const reply = await catchNoResponseError($http.get('goods/validGoodsCode', { goodsId: this.application.id, code }))
    if (!reply || this.codeList[at] !== code) return
    if (!isSuccess(reply)) showFailure(reply, '操作失败', 3000)
    else if (reply.content) {
      toastFailure('此条码已绑定对应商品')
      this.setBarcode(at, '')
    } else if (this.settings.goodsCodeValid) await this.offerBarcodeCorrection(at, code)
  }
  private async offerBarcodeCorrection(at: number, code: string): Promise<void> {
    if (!/^\d{13}$/.test(code)) {
      toast('请输入13位正确条码')
      return
    }
    const correctCode = code.slice(0, 12) + calculateCheckDigit(code)
    const isAccepted = code !== correctCode && (await ask('条码校验位错误，是否自动改为正确校验码?'))
    if (isAccepted && this.codeList[at] === code) this.setBarcode(at, correctCode)
    await this.checkHasRecycle(this.codeList[at], '条码')
  }
  protected override showRecycleBinMessage(message: string): void {
    void ask(message)
  }

  // ---- saving ----

  /**
   * Loads the product application again before a save, because a colleague may have changed, approved or rejected it. An earlier save whose
   * response was lost may also have approved it.
   */
  protected override async findColleagueChanges(): Promise<ColleagueChanges | undefined> {
    const now = await loadProductApplication(this.application)
    if (!now) return undefined
    const isHandled = warnIfProductApplicationProcessed(now)
    // If the product application is approved, its product already exists, so the draft is no longer needed.
    if (isHandled && getEnumKey(now.checkState) === 'SUCCESS') this.hasUnsavedChanges = false
    if (isHandled) return undefined
    // Without permission to open product applications, the user only has the data from the list, so there is nothing to compare.
    if (now === this.application) return {}
    // The product application isn't approved yet, so an earlier save whose response was lost can't have created the product.
    this.isCreationUnconfirmed = false
    const asked = getValuesRequestedByStore(now)
    const updateLastSeenValues = () => {
      this.lastSeenValues = asked
    }
    return {
      needsQuestion: hasColleagueChange(Object.keys(asked), asked, [this.lastSeenValues]),
      applyToForm: updateLastSeenValues,
    }
  }
  protected override createRequestBody(): RequestData {
    return { ...super.createRequestBody(), ...(this.filledBarcodes.length === 0 && { code: '' }) }
  }
  protected override async finishSuccessfulSave(reply: ResponseEnvelope): Promise<void> {
    await super.finishSuccessfulSave(reply)
    if (this.isScreenClosed) requestedSuppliers.removeStoredSupplier(this.application)
  }
}
