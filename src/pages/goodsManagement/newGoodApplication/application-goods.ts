import {
  $http,
  catchNoResponseError,
  isSuccess,
  judgeBySuccessField,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
} from '@/common/http'
import { isIdSet } from '@/common/ids'
import { getEnumKey } from '@/common/voucher'
import { type FieldTexts, hasColleagueChange } from '@/forms/colleague-changes'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toast, toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { type ColleagueChanges, NO_CHANGES, type RecordReply } from '@/records/record-edit'
import { calculateCheckDigit, checkEAN13 } from '@/rules/barcodes'
import { normaliseMissingPrices } from '@/rules/goods-prices'
import { getBarcodeFieldName } from '../lsGoods/barcode-edit'
import { GoodsEdit } from '../lsGoods/goods-edit'
import { FIXED_NUMBER_LENGTH, type GoodsRecord } from '../lsGoods/goods-record'
import { chooseAndUploadPicture } from '../upload-picture'
import {
  type GoodsApplication,
  getValuesRequestedByStore,
  hasRequestedSupplierChanged,
  isNewSupplierRequested,
  loadProductApplication,
  warnIfProductApplicationProcessed,
} from './applications'
import { type ChosenSupplier, getOptionText, requestedSuppliers } from './suppliers'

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

  constructor({ path, query, onLeave }: Pick<Screen, 'path' | 'query' | 'onLeave'>) {
    const { obj = '', draft = '' } = query
    const application = parseJson<GoodsApplication>(obj) ?? {}
    super({ query: { isEdit: application.isEdit ? '1' : '', draft }, onLeave })
    this.application = application
    this.initialSourceDocumentId = application.id
    this.draftAddress = `${path}?obj=${encodeURIComponent(obj)}`
  }

  protected override async fetchRecord(): Promise<ResponseEnvelope<RecordReply<GoodsRecord>>> {
    this.lastSeenValues = this.application.asked ?? {}
    // The store may have changed its product application since the draft was stored.
    if (this.hasDraftToRestore) await this.reloadApplication()
    return judgeBySuccessField(super.fetchRecord())
  }
  /** Loads the store's current values into `application`. */
  private async reloadApplication(): Promise<void> {
    const { application: known } = this
    const loaded = await loadProductApplication(known)
    if (!loaded) return

    const { application: current } = loaded
    this.lastSeenValues = getValuesRequestedByStore(current)
    Object.assign(known, { ...current, id: known.id, ...getSupplierForProduct(known, current) })
  }

  /** Fills in the form for a new product with the values that the store has requested. */
  protected override fillForm(content: RecordReply<GoodsRecord>): void {
    super.fillForm(content)
    const { application } = this
    Object.assign(this.form, getRequestedProductFields(application), getRequestedSupplierFields(application))
    // `fillInSupplierType` needs the product type, so set that first
    this.fillInProductType()
    this.fillInSupplierType()

    this.codeList = [application.code ?? '']
    // prefilled fields are checked when the user first leaves them
    this.prefilledFields.add(getBarcodeFieldName(0))
    // unlike for other new products, no groups of stores are preselected
    this.selGroup = []
  }
  private fillInProductType(): void {
    const { application, form } = this
    const goodsType = getEnumKey(application.goodsType)
    if (goodsType) {
      form.goodsType = goodsType
      form.goodTypeName = getOptionText(this.options.goodsType, goodsType)
    }
    // the form compares the product type with `oldGoods` to notice a change, and the requested type isn't one
    this.oldGoods.goodsType = form.goodsType
  }
  /** Sets the fields that depend on the supplier's type. The user can't always do this: for some types, the stock switch is disabled. */
  private fillInSupplierType(): void {
    const sellWay = getEnumKey(this.application.supplierType)
    if (sellWay) Object.assign(this.form, this.goodsTypeChange({ sellWay }))
  }

  // ---- differences from the form for other new products ----

  override get canSearchCloudCatalogue(): boolean {
    return false
  }
  override get productNumberFieldRules() {
    const rules = super.productNumberFieldRules
    const hasFixedLength = rules.minLength === FIXED_NUMBER_LENGTH
    return { ...rules, maxLength: hasFixedLength ? FIXED_NUMBER_LENGTH : 15 }
  }
  protected override get shouldValidateProductNumber(): boolean {
    return false
  }

  /**
   * Whether a typed product number is kept when the user changes the product type. Never if `goodsNo.auto` is 2: users then only type
   * numbers for weighed, counted and split products, and each number is meant for one type.
   */
  protected override shouldKeepTypedProductNumber(goodsType: string | undefined): boolean {
    const isTypedForSomeTypesOnly = Number(this.settings.goodsNo?.auto) === 2
    return !isTypedForSomeTypesOnly && super.shouldKeepTypedProductNumber(goodsType)
  }

  override async chooseImg(): Promise<void> {
    if (this.readonly) return
    const file = await chooseAndUploadPicture<{ accessUrl: string }>('fileupload/qiniu/image', MAX_BYTES)
    if (file) this.setFields({ img: file.accessUrl })
  }

  // ---- barcodes ----

  protected override readonly shouldListInvalidPositions = false
  /** Barcodes here are always EAN-13, whatever the merchant's barcode rule allows. */
  override checkValiData(code: string): boolean {
    return checkEAN13(code)
  }
  override async codeValiData(index: number): Promise<void> {
    this.runningChecks = Promise.all([this.runningChecks, this.removeOrCorrectInvalidBarcode(index)])
    await this.runningChecks
  }
  /** Removes the barcode if another product uses it. Otherwise, also checks its digits if the setting `goodsCodeValid` is on. */
  private async removeOrCorrectInvalidBarcode(index: number): Promise<void> {
    const code = this.codeList[index]
    if (!code) return
    // the product has no id yet, so the server expects that of the application
    const goodsId = this.application.id
    const reply = await catchNoResponseError($http.get('goods/validGoodsCode', { goodsId, code }))
    const hasCodeChanged = this.codeList[index] !== code
    if (!reply || hasCodeChanged) return
    if (!isSuccess(reply)) {
      showFailure(reply, '操作失败', 3000)
      return
    }

    const isUsedByOtherProduct = Boolean(reply.content)
    if (isUsedByOtherProduct) {
      toastFailure('此条码已绑定对应商品')
      this.setBarcode(index, '')
      return
    }

    if (this.settings.goodsCodeValid) await this.correctUnusedBarcode(index, code)
  }
  /** Checks a barcode that no other product uses: offers to correct its last digit, and removes it if a deleted product has it. */
  private async correctUnusedBarcode(index: number, code: string): Promise<void> {
    const hasRightLength = /^\d{13}$/.test(code)
    if (!hasRightLength) {
      toast('请输入13位正确条码')
      return
    }

    await this.offerToCorrectCheckDigit(index, code)
    const correctedCode = this.codeList[index]
    if (correctedCode) await this.removeCodeIfInRecycleBin(correctedCode, '条码')
  }
  /** Asks whether to correct the last digit of a barcode, if it is wrong. */
  private async offerToCorrectCheckDigit(index: number, code: string): Promise<void> {
    const correctCode = code.slice(0, 12) + calculateCheckDigit(code)
    if (code === correctCode) return
    const isAccepted = await ask('条码校验位错误，是否自动改为正确校验码?')
    if (isAccepted && this.codeList[index] === code) this.setBarcode(index, correctCode)
  }
  protected override showRecycleBinMessage(message: string): void {
    void ask(message)
  }

  // ---- saving ----

  /** Looks for changes to the product application. Returns undefined if it was processed or can't be loaded, which prevents the save. */
  protected override async loadColleagueChanges(): Promise<ColleagueChanges | undefined> {
    const loaded = await loadProductApplication(this.application)
    if (!loaded) return undefined
    const { application, isCurrent } = loaded
    if (warnIfProductApplicationProcessed(application)) {
      this.discardDraftIfApproved(application)
      return undefined
    }
    // without the current application, nobody can tell what has changed
    if (!isCurrent) return NO_CHANGES

    // The application is still open. A successful save would have approved it, so no earlier save has created the product.
    this.isCreationUnconfirmed = false
    return this.findChangesOfRequest(application)
  }
  private discardDraftIfApproved({ checkState }: GoodsApplication): void {
    // after the approval, the product exists, so nobody needs the draft anymore
    const isApproved = getEnumKey(checkState) === 'SUCCESS'
    if (isApproved) this.hasUnsavedChanges = false
  }
  /** Finds out whether the store has changed its request since the user last saw it. The form keeps its values in any case. */
  private findChangesOfRequest(currentApplication: GoodsApplication): ColleagueChanges {
    const requestedValues = getValuesRequestedByStore(currentApplication)
    return {
      needsQuestion: hasColleagueChange(Object.keys(requestedValues), requestedValues, [this.lastSeenValues]),
      merge: () => {
        this.lastSeenValues = requestedValues
      },
    }
  }
  protected override createRequestBody(): RequestData {
    const body = super.createRequestBody()
    if (this.filledBarcodes.length === 0) body.code = ''
    return body
  }
  protected override async finishSuccessfulSave(reply: ResponseEnvelope): Promise<void> {
    await super.finishSuccessfulSave(reply)
    if (this.isScreenClosed) requestedSuppliers.removeStoredSupplier(this.application)
  }
}

/**
 * Returns the supplier's fields for the product. If a new supplier was created for the application, and the store still wants it, they come
 * from the known application, because the server doesn't store them in the current one.
 */
function getSupplierForProduct(known: GoodsApplication, current: GoodsApplication): ChosenSupplier {
  const wantsCreatedSupplier =
    isNewSupplierRequested(current) && !hasRequestedSupplierChanged(known.askedSupplier, current)
  if (!wantsCreatedSupplier) return { supplierId: current.supplierId }

  const { supplierId, supplierName, supplierType } = known
  return { supplierId, supplierName, supplierType }
}

/** Returns the fields that describe the requested product itself, except its type. */
function getRequestedProductFields(application: GoodsApplication): Partial<GoodsRecord> {
  const { code, name, categoryId, categoryName, goodsSpec, unit, qualityPeriod } = application
  const { purchasePrice, price } = normaliseMissingPrices(application, ['purchasePrice', 'price'])
  return { code, name, categoryId, categoryName, goodsSpec, unit, qualityPeriod, purchasePrice, price }
}

/** Returns the fields for the application and its supplier. A supplier without an id doesn't exist yet, so its name isn't filled in. */
function getRequestedSupplierFields(application: GoodsApplication): Partial<GoodsRecord> {
  const { id, supplierId, supplierName, pointVal } = application
  return { applyGoodsId: id, supplierId, supplierName: isIdSet(supplierId) ? supplierName : '', pointVal }
}
