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

/** The form of a goods that an application asks for: it begins with what the application says, and decides on it. */
export class ApplicationGoods extends GoodsEdit {
  private readonly application: Application
  /** What it asked for when the user saw it last. */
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

  /** Who goes on with unsaved work has before him what the application says by now, and the supplier made for it. */
  protected override async load(): Promise<ResponseEnvelope<RecordReply<GoodsRecord>>> {
    const { application } = this
    const now = this.resumes ? await loadApplication(application) : undefined
    // who may not open it goes on with it as it was listed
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
    // a type that is chosen by mistake leads back to the one that was asked for
    this.oldGoods.goodsType = form.goodsType
    this.given.add(barcodeField(0))
    // the switch of its stock is locked: it must stand right from the beginning
    if (sellWay) Object.assign(form, this.goodsTypeChange({ sellWay }))
  }

  // ---- what differs from a goods that nobody has asked for ----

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

  /** Where only weighed goods and their like have a number of the user's, it is typed for that type alone. */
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
  /** They have thirteen digits, whatever the rule names. */
  override checkValiData(code: string): boolean {
    return checkEAN13(code)
  }
  override async codeValiData(at: number): Promise<void> {
    this.tests = Promise.all([this.tests, this.testCode(at)])
    await this.tests
  }
  /** A barcode that another goods has is taken out again; one with a wrong last digit can be mended. */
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

  /** Somebody else may have changed the application meanwhile, or decided on it, as may a save that had no answer. */
  protected override async look(): Promise<Since | undefined> {
    const now = await loadApplication(this.application)
    if (!now) return undefined
    const decided = isDecided(now)
    // its goods exists: there is nothing left to keep
    if (decided && keyOf(now.checkState) === 'SUCCESS') this.unsaved = false
    if (decided) return undefined
    // who may not open it knows only how it was listed
    if (now === this.application) return {}
    // it alone says whether a save without an answer has arrived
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
