import type { RequestData } from '@/common/http'
import { toNumber } from '@/common/number-format'
import { type GoodsLine, getEnumKey, type LineOperation } from '@/common/voucher'
import { toast } from '@/platform/overlay'
import type { OrganisationRow } from '@/select-model'
import { DocumentEditMixin } from './document-edit'

declare module '@/common/voucher' {
  interface VoucherHeader {
    merchants?: readonly OrganisationRow[]
  }
}

/**
 * Base class for documents that set new prices or other terms, such as discounts. The terms apply to all organisations or to chosen ones. A
 * product normally has only one line, which shows the current and the new values.
 */
export abstract class TermsEdit extends DocumentEditMixin {
  /** The fields that the user can change in the line popup. A line's other prices only show the product's current data. */
  abstract override readonly editableLineFields: readonly (keyof GoodsLine)[]
  override readonly titleList: readonly [string, string, string] = ['商品信息', '原价', '现价']
  override readonly hasWideColumns = true

  /** The organisations to which the new terms apply. Empty if they apply to all. */
  protected abstract get chosenOrganisations(): readonly OrganisationRow[]

  // ---- products ----

  /** Lines need no location, because a product has the same price wherever it is stored. */
  override readonly hasLocations = false
  override readonly searchForm: RequestData = {}
  override readonly pickerDocumentType: string = 'GOODS_ADJUST'
  override getProductPickerFilters(): RequestData {
    return { noState: 'DISABLED', orgId: this.chosenOrganisations[0]?.merchantId }
  }
  protected override getProductLookupQuery(code: string): RequestData {
    const orgId = this.chosenOrganisations.length === 1 ? this.chosenOrganisations[0]?.merchantId : undefined
    return { code, type: this.voucherType, orgId }
  }
  override get canShowSearchButton(): boolean {
    return !this.readonly && this.chosenOrganisations.length > 0
  }

  /** The word for a line in the message 当前商品已存在 (this product is already in the document). */
  protected get nounForDuplicateLine(): string {
    return '商品'
  }
  /** Rejects a product from the picker that is already in the document, so that it doesn't get two prices. After a scan, asks instead. */
  protected override async confirmAddingProductAgain(goods: GoodsLine, { isScanned = false } = {}): Promise<boolean> {
    const isAlreadyInDocument = this.isReport(goods)
    if (!isAlreadyInDocument) return true
    if (isScanned) return super.confirmAddingProductAgain(goods)

    toast(`${goods.name},当前${this.nounForDuplicateLine}已存在`)
    return false
  }

  /** Opens the line popup even if the document is read-only, because the list has no space for all values of a line. */
  override async operateGoods(operation: LineOperation): Promise<void> {
    if (this.readonly && !this.serverTask) await this.toControl(operation)
    else await super.operateGoods(operation)
  }
  override async confirmEdit(line: GoodsLine, index: number): Promise<boolean> {
    return this.readonly || super.confirmEdit(line, index)
  }

  // ---- lines on the screen ----

  /**
   * Returns the text after the unit. It shows the kind of contract with the supplier: 联 for joint ventures and leases, 购 for all others.
   */
  protected getContractTypeText({ goodsId, sellWay }: GoodsLine): string {
    if (!goodsId) return ''
    return ['JOINT_VENTURE', 'LEASE'].includes(getEnumKey(sellWay)) ? '(联)' : '(购)'
  }
  override getProductDetails(line: GoodsLine): string[] {
    const { unit = '' } = line
    const ratio = toNumber(line.ratio)
    const packageSize = ratio ? `(${ratio})` : ''
    return [...super.getProductDetails(line), packageSize + unit + this.getContractTypeText(line)]
  }
  /** Returns no texts, because `getExtraColumnTexts` returns the old and the new values. */
  override getColumnTexts() {
    return {}
  }
  override get rowHeight(): number {
    // A line without values still needs space for its delete button.
    return 110 + 38 * Math.max(this.extraRowsPerLine, 1)
  }
  override readonly totalLabels = [] as const
}
