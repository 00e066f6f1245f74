import { $http, bySuccess, isDone, type Parameters, type ResponseEnvelope, settled, tellFailure } from '@/common/http'
import { isId } from '@/common/ids'
import { toNumber } from '@/common/number-format'
import { keyOf } from '@/common/voucher'
import { isOvertaken, type Said } from '@/forms/said'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toast, toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import type { RecordReply, Since } from '@/records/record-edit'
import { checkDigit, checkEAN13 } from '@/rules/barcodes'
import { plainZeros } from '@/rules/goods-prices'
import { barcodeField } from '../lsGoods/barcode-edit'
import { GoodsEdit } from '../lsGoods/goods-edit'
import type { GoodsRecord } from '../lsGoods/goods-record'
import { uploadPicture } from '../upload-picture'
import { type Application, askedFor, isDecided, loadApplication } from './applications'
import { askedSuppliers, textOf } from './suppliers'

const MOST_BYTES = 500 * 1024 + 511

/**
 * The form for the product that an application asks for. It starts with the application's values, and saving it approves the application.
 */
export class ApplicationGoods extends GoodsEdit {
  private readonly application: Application
  /** The application's values when the user last saw them. */
  private seen: Said = {}
  override readonly keptAt: string
  override readonly handed: string | undefined
  override readonly staysDry = ['COMBINATION', 'MIXED', 'CODE', 'SPLIT']
  protected override readonly followsAlways = true

  constructor({ path, query: { obj = '', draft = '' }, onLeave }: Pick<Screen, 'path' | 'query' | 'onLeave'>) {
    const application = parseJson<Application>(obj) ?? {}
    super({ query: { isEdit: application.isEdit ? '1' : '', draft }, onLeave })
    this.application = application
    this.handed = application.id
    this.keptAt = `${path}?obj=${encodeURIComponent(obj)}`
  }

  /**
   * Also loads the current version of the application if the user continues a draft. The supplier that was created for the application
   * stays, unless the application names another one now.
   */
  protected override async load(): Promise<ResponseEnvelope<RecordReply<GoodsRecord>>> {
    const { application } = this
    const now = this.resumes ? await loadApplication(application) : undefined
    // Users who may not open the application continue with the version from the list.
    if (now && now !== application) {
      const { id, supplierId, supplierName, supplierType, askedSupplier = now.supplierName } = application
      const isHis = toNumber(now.addSupplierType) !== 0 && askedSupplier === now.supplierName
      const supplier = isHis ? { supplierId, supplierName, supplierType } : { supplierId: now.supplierId }
      Object.assign(application, now, { id }, supplier)
    }
    this.seen = now ? askedFor(now) : (application.asked ?? {})
    return bySuccess(super.load())
  }

  protected override take(content: RecordReply<GoodsRecord>): void {
    super.take(content)
    const { application, form } = this
    const { id, code } = application
    const [goodsType, sellWay] = [keyOf(application.goodsType), keyOf(application.supplierType)]
    this.codeList = [code ?? '']
    this.selGroup = []
    const { name, categoryId, categoryName, goodsSpec, unit, qualityPeriod } = application
    const { purchasePrice, price } = plainZeros(application, ['purchasePrice', 'price'])
    Object.assign(form, { code, name, categoryId, categoryName, goodsSpec, unit, qualityPeriod, purchasePrice, price })
    const { supplierId, supplierName, pointVal } = application
    Object.assign(form, {
      applyGoodsId: id,
      supplierId,
      supplierName: isId(supplierId) ? supplierName : '',
      pointVal,
    })
    if (goodsType) Object.assign(form, { goodsType, goodTypeName: textOf(this.options.goodsType, goodsType) })
    // Treat the requested type as the loaded one, so that all fields are restored if the user chooses another type and then returns to it.
    this.oldGoods.goodsType = form.goodsType
    this.given.add(barcodeField(0))
    // For some supplier types, users can't change whether the product is kept in stock, so this must be right from the start.
    if (sellWay) Object.assign(form, this.goodsTypeChange({ sellWay }))
  }

  // ---- differences from the form for other new products ----

  override get searchesCloud(): boolean {
    return false
  }
  override get numbering() {
    const given = super.numbering
    return { ...given, most: given.least === 5 ? 5 : 15 }
  }
  protected override get testsNumber(): boolean {
    return false
  }

  /**
   * Whether a typed number stays if the user changes the product type. It never does if users enter numbers only for products that are
   * weighed or counted: then each number is for one type.
   */
  protected override keepsNumber(goodsType: string | undefined): boolean {
    return Number(this.settings.goodsNo?.auto) !== 2 && super.keepsNumber(goodsType)
  }

  override async chooseImg(): Promise<void> {
    const address = 'fileupload/qiniu/image'
    const file = this.readonly ? undefined : await uploadPicture<{ accessUrl: string }>(address, MOST_BYTES)
    if (file) this.set({ img: file.accessUrl })
  }

  // ---- barcodes ----

  protected override readonly namesPlaces = false
  /** Barcodes here are always EAN-13, whatever the merchant's barcode rule allows. */
  override checkValiData(code: string): boolean {
    return checkEAN13(code)
  }
  override async codeValiData(at: number): Promise<void> {
    this.tests = Promise.all([this.tests, this.testCode(at)])
    await this.tests
  }
  /** Removes a barcode that another product uses. If the check digit is wrong, offers to correct it. */
  private async testCode(at: number): Promise<void> {
    const code = this.codeList[at]
    if (!code) return
    const reply = await settled($http.get('goods/validGoodsCode', { goodsId: this.application.id, code }))
    if (!reply || this.codeList[at] !== code) return
    if (!isDone(reply)) tellFailure(reply, '操作失败', 3000)
    else if (reply.content) {
      toastFailure('此条码已绑定对应商品')
      this.setCode(at, '')
    } else if (this.settings.goodsCodeValid) await this.checkCode(at, code)
  }
  private async checkCode(at: number, code: string): Promise<void> {
    if (!/^\d{13}$/.test(code)) {
      toast('请输入13位正确条码')
      return
    }
    const right = code.slice(0, 12) + checkDigit(code)
    const mends = code !== right && (await ask('条码校验位错误，是否自动改为正确校验码?'))
    if (mends && this.codeList[at] === code) this.setCode(at, right)
    await this.checkHasRecycle(this.codeList[at], '条码')
  }
  protected override recycled(message: string): void {
    void ask(message)
  }

  // ---- saving ----

  /**
   * Checks the application before a save. A colleague may have changed, approved or rejected it, and an earlier save without a response may
   * have approved it.
   */
  protected override async look(): Promise<Since | undefined> {
    const now = await loadApplication(this.application)
    if (!now) return undefined
    const decided = isDecided(now)
    // The product already exists, so the draft is no longer needed.
    if (decided && keyOf(now.checkState) === 'SUCCESS') this.unsaved = false
    if (decided) return undefined
    // Users who may not open the application have only the version from the list, so there is nothing to compare.
    if (now === this.application) return {}
    // The application is still open. This proves that an earlier save without a response has not created the product.
    this.unconfirmed = false
    const asked = askedFor(now)
    const take = () => {
      this.seen = asked
    }
    return { asks: isOvertaken(Object.keys(asked), asked, [this.seen]), take }
  }
  protected override body(): Parameters {
    return { ...super.body(), ...(this.codes.length === 0 && { code: '' }) }
  }
  protected override async accepted(reply: ResponseEnvelope): Promise<void> {
    await super.accepted(reply)
    if (this.left) askedSuppliers.drop(this.application)
  }
}
