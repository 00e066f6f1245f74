import { $http, type Parameters, reading } from '@/common/http'
import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, LineOperation, VoucherHeader, VoucherSaveBody } from '@/common/voucher'
import SupNoEqGoods from '@/documents/goods/SupNoEqGoods.vue'
import { ask, open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { hasQuantity } from '@/rules/amounts'
import { priceBasis, priceByBasis } from '@/rules/price-basis'
import type { MenuEntry } from './document-edit'
import { emptied } from './header-rows'
import { OutgoingEditMixin } from './outgoing-edit'
import type { Happening } from './voucher-protocol'

/** The goods that can be bought. */
export const goodsToBuy: Parameters = {
  noState: 'DISABLED,STOPSALE,STOPBUY',
  returnStock: true,
  returnSupplier: true,
  hasManageStock: true,
}

/**
 * The editor of a document with one supplier: an order, a receipt, a return. It starts goods from the supplier's prices
 * and asks about goods that he does not supply.
 */
export abstract class PurchaseEditMixin extends OutgoingEditMixin {
  /** The setting that allows only the supplier's own goods. */
  abstract readonly lockSetting: string
  /** What the fetch of all the supplier's goods names itself by, and what it says without a supplier or warehouse. */
  abstract readonly source: number
  abstract readonly fetchHint: string
  /** Goods with an open order are asked about before a save. */
  readonly asksNoArrival: boolean = true
  /** A code finds only the supplier's own goods, also where the settings allow others. */
  readonly findsOwnOnly: boolean = false
  override readonly overBatch: string = ''

  override readonly searchForm: Parameters = goodsToBuy

  /** What prices start from, once chosen on this screen, outlives the reload that follows a save. */
  override async init(happening?: Happening): Promise<boolean> {
    const { supPriceSetting } = this.settingForm
    const loaded = await super.init(happening)
    if (loaded && supPriceSetting) this.settingForm.supPriceSetting = supPriceSetting
    return loaded
  }

  get locked(): boolean {
    return Boolean(this.settingForm[this.lockSetting])
  }

  protected override lookupScope(): Parameters {
    const { supplierId } = this.form
    const scope = super.lookupScope()
    if (this.findsOwnOnly) return { ...scope, supplierId }
    return { ...scope, orderSupplierId: supplierId, supplierId: this.locked ? supplierId : '' }
  }

  override pickerOptions(): Record<string, unknown> {
    return { stockValue: 'stockCount', hiddenSupplier: this.locked }
  }

  /** A line's amount is the one that was entered. */
  protected override worth(line: GoodsLine): unknown {
    return line.amount
  }

  /** The prices that a goods starts from. */
  priced(goods: GoodsLine): Partial<GoodsLine> {
    const price = priceByBasis(goods, priceBasis(this.settingForm))
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  protected override async checkGoods({ item, type }: LineOperation): Promise<boolean> {
    if (type !== 'add' || item.hasSupplierGoods) return true
    if (!this.locked) return ask('该商品不属于当前供应商，确认要添加吗？')
    toast(`商品[${item.name}]，不属于当前供应商！`, 3000)
    return false
  }

  /** Once the user has gone on in spite of such goods, this editor doesn't ask again. */
  private supNoEqState = false

  protected override async confirmSave({ details }: VoucherSaveBody, action: Action): Promise<boolean> {
    if (this.supNoEqState) return true
    const { supplierId = '' } = this.form
    const [title, found] =
      action === 'AUDIT'
        ? ['本单存在于供应商不匹配的商品，是否确认审核', details.filter(line => !suppliedBy(line, supplierId))]
        : [
            '下列商品存在未到货记录，您是否确认继续向此供应商订货',
            this.asksNoArrival ? details.filter(line => toNumber(line.noArrival) === 1) : [],
          ]
    if (found.length === 0) return true
    this.supNoEqState = Boolean(await open(SupNoEqGoods, { title, tableData: found }))
    return this.supNoEqState
  }

  protected override extras(): Partial<VoucherHeader> {
    return { ...super.extras(), platform: 'XCX' }
  }

  protected override ownMenu(): MenuEntry[] {
    return this.readonly ? [] : [{ text: '获取供应商商品', run: () => this.addTestData() }]
  }

  /** Which of the supplier's goods the fetch of all takes. */
  protected get fetched(): Parameters {
    return { ...this.searchForm, bigType: '0' }
  }

  /** Takes all goods of the supplier as lines without a quantity. */
  async addTestData(): Promise<void> {
    const { supplierId, warehouseId, merchantId: orgId } = this.form
    if (!supplierId || !warehouseId) {
      toast(this.fetchHint)
      return
    }
    if (this.tableData.some(hasQuantity) && !(await ask('获取供应商商品会清空单据明细，是否确认获取？'))) return
    const query = {
      ...this.fetched,
      ...{ orderSupplierId: supplierId, supplierId, orgId, warehouseId, showType: 1, source: this.source },
      ...{ 'page.pn': 1, 'page.size': 10_000 },
    }
    const reply = await reading('加载中', () => $http.get<{ content?: GoodsLine[] }>('goods/goods/selectGoods', query))
    const rows = reply?.success ? reply.content?.content : undefined
    const lines = rows?.map(row => ({ ...row, ...this.priced(row), count: 0, giftCount: 0 }))
    if (lines) await this.apply({ header: emptied(...this.sourceFields), lines })
    else if (reply) toast(reply.message || '查询失败')
  }
}

const suppliedBy = (line: GoodsLine, supplierId: string): boolean =>
  String(line.supplierIds ?? '')
    .split(',')
    .includes(String(supplierId))
