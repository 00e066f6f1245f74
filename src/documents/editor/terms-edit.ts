import type { Parameters } from '@/common/http'
import { toNumber } from '@/common/number-format'
import { type GoodsLine, keyOf, type LineOperation } from '@/common/voucher'
import { toast } from '@/platform/overlay'
import type { OrganisationRow } from '@/select-model'
import { DocumentEditMixin } from './document-edit'

declare module '@/common/voucher' {
  interface VoucherHeader {
    merchants?: readonly OrganisationRow[]
  }
}

/**
 * The editor of a document that sets new prices or other terms for products, in all organisations or in chosen ones. A product normally
 * has one line, which shows the current and the new values.
 */
export abstract class TermsEdit extends DocumentEditMixin {
  /** The fields that the line popup can change. A line's other prices are master data: the document doesn't change them. */
  abstract override readonly lineFields: readonly (keyof GoodsLine)[]
  override readonly titleList: readonly [string, string, string] = ['商品信息', '原价', '现价']
  override readonly hasLongFigures = true

  /** The organisations that the document applies to. Empty if it applies to all. */
  protected abstract get chosen(): readonly OrganisationRow[]

  // ---- products ----

  /** A product's price doesn't depend on its location in the warehouse. */
  override readonly hasLocations = false
  override readonly searchForm: Parameters = {}
  override readonly pickerType: string = 'GOODS_ADJUST'
  override pickerScope(): Parameters {
    return { noState: 'DISABLED', orgId: this.chosen[0]?.merchantId }
  }
  protected override lookup(code: string): Parameters {
    const orgId = this.chosen.length === 1 ? this.chosen[0]?.merchantId : undefined
    return { code, type: this.voucherType, orgId }
  }
  override get searchable(): boolean {
    return !this.readonly && this.chosen.length > 0
  }

  /** The word for a line in the message that the document already has it. */
  protected get repeatWord(): string {
    return '商品'
  }
  /**
   * A product that is already in the document can't be picked again, because it would get two prices. After a scan, the user may add it
   * again if they confirm.
   */
  protected override async mayRepeat(goods: GoodsLine, scanned = false): Promise<boolean> {
    if (scanned || !this.isReport(goods)) return super.mayRepeat(goods)
    toast(`${goods.name},当前${this.repeatWord}已存在`)
    return false
  }

  /** Opens the popup even if the document is read-only, because the list has no space for all values of a line. */
  override async operateGoods(operation: LineOperation): Promise<void> {
    if (this.readonly && !this.task) await this.toControl(operation)
    else await super.operateGoods(operation)
  }
  override async confirmEdit(line: GoodsLine, index: number): Promise<boolean> {
    return this.readonly || super.confirmEdit(line, index)
  }

  // ---- lines on the screen ----

  /** Returns how the supplier is paid, as a mark after the unit: 联 for joint ventures and leases, 购 for purchases. */
  protected wayOf({ goodsId, sellWay }: GoodsLine): string {
    if (!goodsId) return ''
    return ['JOINT_VENTURE', 'LEASE'].includes(keyOf(sellWay)) ? '(联)' : '(购)'
  }
  override lineIds(line: GoodsLine): string[] {
    const { unit = '' } = line
    const ratio = toNumber(line.ratio)
    return [...super.lineIds(line), `${ratio ? `(${ratio})` : ''}${unit}${this.wayOf(line)}`]
  }
  override lineFigures() {
    return ['', '', ''] as const
  }
  override get rowHeight(): number {
    // A line without values still needs space for its delete button.
    return 110 + 38 * Math.max(this.moreFigures({}).length, 1)
  }
  override readonly totalLabels = [] as const
}
