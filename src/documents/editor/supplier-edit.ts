import { $http, bySuccess, contentOf, type Parameters, reading, tellFailure } from '@/common/http'
import type { GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import { ask } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { hasQuantity } from '@/rules/amounts'
import { DocumentEditMixin, type MenuEntry } from './document-edit'
import { hasCome } from './source-documents'
import type { Happening } from './voucher-protocol'

/**
 * The editor of a document with one supplier. It starts goods from his prices, asks about those that he does not supply,
 * and can fetch all that he does.
 */
export abstract class SupplierDocumentEdit extends DocumentEditMixin {
  /** What the fetch of all the supplier's goods says without a supplier or a warehouse. */
  abstract readonly fetchHint: string

  /** What prices start from, once chosen on this screen, outlives the reload that follows a save. */
  override async init(happening?: Happening): Promise<boolean> {
    const { supPriceSetting } = this.settingForm
    const loaded = await super.init(happening)
    if (loaded && supPriceSetting) this.settingForm.supPriceSetting = supPriceSetting
    return loaded
  }

  /** The prices that a goods starts from. */
  abstract priced(goods: GoodsLine): Partial<GoodsLine>

  /** A code finds only the supplier's own goods. */
  protected override lookupScope(): Parameters {
    return { ...super.lookupScope(), supplierId: this.form.supplierId }
  }

  protected override async checkGoods({ item, type }: LineOperation): Promise<boolean> {
    return type !== 'add' || Boolean(item.hasSupplierGoods) || ask('该商品不属于当前供应商，确认要添加吗？')
  }

  protected override extras(): Partial<VoucherHeader> {
    return { ...super.extras(), platform: 'XCX' }
  }

  protected override ownMenu(): MenuEntry[] {
    return this.readonly ? [] : [{ text: '获取供应商商品', run: () => this.addTestData() }]
  }

  /** Which of the supplier's goods the fetch of all takes. */
  protected abstract get fetched(): Parameters
  /** A fetched goods as a line without a quantity. */
  protected fetchedLine(goods: GoodsLine): GoodsLine {
    return { ...goods, count: 0, amount: 0 }
  }

  /** Takes all goods of the supplier as lines. */
  async addTestData(): Promise<void> {
    const { supplierId, supplierName = '', warehouseId } = this.form
    if (!supplierId || !warehouseId) {
      toast(this.fetchHint)
      return
    }
    const question = '获取供应商商品会清空单据明细，是否确认获取？'
    if (this.tableData.some(hasQuantity) && !(await ask(question, { danger: true }))) return
    const query = {
      ...this.fetched,
      ...this.pickerScope(),
      orderSupplierId: supplierId,
      supplierId,
      'page.pn': 1,
      'page.size': 10_000,
    }
    const request = () => bySuccess($http.get<{ content?: GoodsLine[] }>('goods/goods/selectGoods', query))
    const reply = await reading('加载中', request)
    const found = contentOf(reply)
    const lines = (found?.content ?? []).map(row => this.fetchedLine(row))
    if (!found) tellFailure(reply, '查询失败')
    else if (hasCome(lines, supplierName)) await this.apply({ header: this.withoutSources(), lines })
  }
}
