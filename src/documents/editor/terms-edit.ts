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
 * A document that says what goods shall cost, in all organisations or in chosen ones. Each goods stands in it once, and a
 * line's card tells what holds now and what shall.
 */
export abstract class TermsEdit extends DocumentEditMixin {
  /** What its popup takes. What else a line says of a goods' prices is the goods' own. */
  abstract override readonly lineFields: readonly (keyof GoodsLine)[]
  override readonly titleList: readonly [string, string, string] = ['商品信息', '原价', '现价']
  override readonly hasLongFigures = true

  /** The organisations that it is for, where it isn't for all. */
  protected abstract get chosen(): readonly OrganisationRow[]

  // ---- goods ----

  /** What goods cost holds wherever they lie. */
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

  /** What a line is called where it stands there already. */
  protected get repeatWord(): string {
    return '商品'
  }
  /** The catalogue gives each goods once. A scanned one comes again only if the user says so: it would cost two prices. */
  protected override async mayRepeat(goods: GoodsLine, scanned = false): Promise<boolean> {
    if (scanned || !this.isReport(goods)) return super.mayRepeat(goods)
    toast(`${goods.name},当前${this.repeatWord}已存在`)
    return false
  }

  /** Who can't change a line can read all that it says: its card has room for a part. */
  override async operateGoods(operation: LineOperation): Promise<void> {
    if (this.readonly && !this.task) await this.toControl(operation)
    else await super.operateGoods(operation)
  }
  override async confirmEdit(line: GoodsLine, index: number): Promise<boolean> {
    return this.readonly || super.confirmEdit(line, index)
  }

  // ---- lines on the screen ----

  /** What stands beside a goods' unit: how its supplier is paid. */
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
    // a card without figures still has room for its delete button
    return 110 + 38 * Math.max(this.moreFigures({}).length, 1)
  }
  override readonly totalLabels = [] as const
}
