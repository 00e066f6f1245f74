import { DateHelper, today } from '@/common/date-helper'
import { idKey } from '@/common/ids'
import { toNumber, whole } from '@/common/number-format'
import { worksForAll } from '@/common/session'
import {
  type Action,
  type GoodsLine,
  keyOf,
  type LineOperation,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import type { Change, Check } from '@/documents/editor/document-edit'
import { date, type HeaderRow, oneOf, remark } from '@/documents/editor/header-rows'
import { TermsEdit } from '@/documents/editor/terms-edit'
import { offerSync } from '@/documents/sync/offer-sync'
import { numberedNames, widening, yesOrNo } from '@/forms/form-row'
import { ask, open } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { isMissing, sameFigure } from '@/rules/amounts'
import { plainZeros } from '@/rules/goods-prices'
import { type OrganisationRow, SelectOrganisations } from '@/select-model'
import { organisationIn } from '@/select-model/rows'
import { type Adjusted, former, isByRate, modes } from './adjusted'
import { PricePopup, type PriceRow } from './price-popup'

const [atOnce, later] = modes

const goodsTypes: Record<string, string> = {
  NORMAL: '普',
  WEIGH: '称',
  NUMBER: '计',
  COMBINATION: '组',
  MIXED: '混',
  SPLIT: '拆',
  SPLIT_NORMAL: '拆',
}

/** A price on a line's card, with its caption. */
export type CardPrice = readonly [caption: string, price: Adjusted]

export const memberPrices: readonly CardPrice[] = [
  ['会员价1：', 'vipPrice'],
  ['会员价2：', 'vipPrice2'],
  ['会员价3：', 'vipPrice3'],
]

/** A check that finds lines with a probable mistake, and its message. */
export interface Doubt {
  is: (line: GoodsLine) => boolean
  text: string
  /** Whether a setting can forbid saving such lines. Otherwise the user is only asked about them. */
  barred?: boolean
}
export const freeOfCost: Doubt = {
  is: ({ purchasePrice, goodsType, sellWay }) =>
    toNumber(purchasePrice) === 0 && keyOf(goodsType) !== 'COMBINATION' && keyOf(sellWay) === 'NORMAL',
  text: '进货价为0',
}
export const freeOfCharge: Doubt = { is: ({ price }) => toNumber(price) === 0, text: '零售价为0' }
export const belowCost: Doubt = {
  is: ({ price, purchasePrice }) => toNumber(price) < toNumber(purchasePrice),
  text: '进货价大于零售价',
  barred: true,
}

/** Returns the message with the numbers of the lines that a check has found, such as "第2、5行商品零售价为0". */
function told(lines: readonly GoodsLine[], { is, text }: Doubt): string {
  const numbers = lines.flatMap((line, at) => (is(line) ? at + 1 : []))
  return numbers.length > 0 ? `第${numbers.join('、')}行商品${text}` : ''
}

const slips = [freeOfCost, freeOfCharge, belowCost].map(({ text }) => text).join('|')
/** Matches the warnings that an earlier save has put before the remark. Doesn't match text that the user typed, such as "零售价为0.5元". */
const noted = new RegExp(`^(第[\\d、]+行商品(${slips})(?!\\.\\d|元)[\\s，,。；;、]*)+`)

/** Whether new prices can take effect on this date: it must be today or later. */
const liesAhead = (day?: string) => Boolean(day) && !new DateHelper(day).isBefore(today())

/**
 * Base class of the documents that change prices. They apply to all organisations or to chosen ones, and take effect immediately or from a
 * certain date on. Each subclass lists its prices: for the line popup, for a line's card, and those whose old values a line stores.
 */
export abstract class PriceAdjustment extends TermsEdit {
  /** The header field that tells the server which kind of price the document changes. Empty if there is no such field. */
  protected readonly flag: string = ''
  abstract readonly kept: readonly Adjusted[]
  abstract readonly popupTitle: string
  abstract get popupRows(): readonly PriceRow[]
  /** The prices that a line's card shows. */
  protected abstract get cardRows(): readonly CardPrice[]
  /** The field that has the focus when the popup opens: the first price on the card. */
  get leading(): Adjusted | undefined {
    return this.cardRows[0]?.[1]
  }
  /** Rates that can't exceed 100 %. */
  readonly capped: readonly Adjusted[] = []

  // ---- header ----

  protected get chosen(): readonly OrganisationRow[] {
    return this.form.hasAll ? [] : this.named
  }
  /** The organisations in the header. If the user switches to all organisations, they stay there in case the user switches back. */
  private get named(): readonly OrganisationRow[] {
    return (this.form.merchants ?? []).map(organisationIn)
  }
  /** Label of the header row for the organisations. */
  protected get rangeLabel(): string {
    return '调价机构'
  }
  /**
   * Whether the user can switch between all organisations and chosen ones. In most documents, this is only possible while there are no
   * lines, because lines contain the old prices of the organisations.
   */
  protected get rangeOpen(): boolean {
    return this.tableData.length === 0
  }
  /** Whether this user may choose all organisations. */
  protected get takesAll(): boolean {
    return worksForAll()
  }
  /** Whether the user can choose individual organisations. */
  protected get choiceOpen(): boolean {
    return !this.form.hasAll
  }
  /** Whether the user can change the effective date. */
  protected get dateOpen(): boolean {
    return this.form.effectiveMode !== atOnce.value
  }
  /** The effective date of the loaded document. Empty if its prices take effect immediately. */
  private savedDay?: string
  /** Whether the document was loaded without an effective date, or with one in the past. The user can then still choose one. */
  protected get undated(): boolean {
    return !liesAhead(this.savedDay)
  }
  /** Whether the prices take effect later, but the effective date is missing or in the past. */
  private get lacksDay(): boolean {
    return this.form.effectiveMode === later.value && !liesAhead(this.form.effectiveTime)
  }
  /** Whether the header lists the chosen organisations even while the document applies to all. */
  protected readonly listsChosen: boolean = false

  /** Returns the additional header rows of a subclass. They come after the organisations. */
  protected ownRows(): HeaderRow[] {
    return []
  }
  readonly headerRows: readonly HeaderRow[] = [
    {
      label: this.rangeLabel,
      field: 'hasAll',
      beside: ['orgRange', 'merchants'],
      must: true,
      options: [
        { text: '所有机构', value: true, off: !this.takesAll },
        { text: '部分机构', value: false },
      ],
      enabled: () => this.rangeOpen,
      notes: () => (this.form.hasAll && !this.listsChosen ? [] : numberedNames(this.named)),
      buttons: [
        {
          icon: 'iconcangkumianji',
          label: '选择组织机构',
          shown: () => this.choiceOpen,
          run: () => this.toSelectMore(),
        },
      ],
    },
    ...this.ownRows(),
    oneOf('生效方式', modes, { text: 'effectiveModeText', value: 'effectiveMode', must: true }),
    date('生效日期', 'effectiveTime', {
      must: true,
      value: ({ readonly, form }) => (this.lacksDay && !readonly ? '' : form.effectiveTime),
      enabled: () => this.dateOpen,
    }),
    {
      label: '更新档案',
      field: 'updateGoods',
      must: true,
      value: () => Boolean(this.form.updateGoods),
      options: yesOrNo,
      enabled: () => Boolean(this.settingForm.hasUpdateGoods),
    },
    remark,
  ]

  protected readonly organisations: Check = [
    () => Boolean(this.form.hasAll) || this.chosen.length > 0,
    `请选择${this.rangeLabel}`,
    'hasAll',
  ]
  protected readonly times: readonly Check[] = [
    ['effectiveMode', '请选择生效方式'],
    [() => !this.lacksDay, '请选择生效日期', 'effectiveTime'],
  ]
  readonly nextChecks = [this.organisations, ...this.times]
  readonly saveChecks: readonly Check[] = [...this.times, this.organisations]

  private async toSelectMore(): Promise<void> {
    const missing = this.firstMissing(this.times)
    if (missing) {
      this.refuse(missing)
      return
    }
    const merchants = await open(SelectOrganisations, { formSupplierId: this.form.supplierId, chosen: this.named })
    if (merchants && !this.readonly) await this.apply({ header: { merchants } })
  }

  /** Returns the ids of the organisations that get the prices. All organisations together have the id ''. */
  protected whose({ hasAll, merchants = [] }: VoucherHeader): readonly string[] {
    return hasAll ? [''] : merchants.map(row => idKey(organisationIn(row).id)).sort()
  }
  /** Whether a line has a price or rate that the user hasn't changed. Rates only count if the product's supplier is paid by them. */
  private keepsValue(line: GoodsLine): boolean {
    return (this.lineFields as readonly Adjusted[]).some(field => {
      const isNone = this.capped.includes(field) && !(isByRate(line) && toNumber(line[field]))
      return !isNone && (isMissing(line[field]) || sameFigure(line[field], line[former(field)]))
    })
  }
  /**
   * Asks the user before the document applies to other organisations. Prices that they haven't changed come from the organisation for which
   * the product was looked up, and would then apply to the others, too.
   */
  override async apply(change: Change): Promise<boolean> {
    const { header, lines = this.tableData } = change
    const whose = this.whose({ ...this.form, ...header })
    const isOthers = (line: GoodsLine) => whose.some(one => one !== line.pricedFor) && this.keepsValue(line)
    const asks = String(whose) !== String(this.whose(this.form)) && lines.some(isOthers)
    const doubts = [
      // Otherwise, a single wrong tap could extend the prices from two stores to all of them.
      header?.hasAll && !this.form.hasAll && this.named.length > 0 && widening(this.named),
      asks && '明细中没有改过的价格仍是原机构的价格',
    ].filter(Boolean)
    return super.apply(doubts.length > 0 ? { ask: `${doubts.join('，')}，是否继续?`, ...change } : change)
  }
  protected override picked(item: GoodsLine): LineOperation {
    return super.picked({ ...item, pricedFor: idKey(this.pickerScope().orgId) })
  }
  protected override takeFound(item: GoodsLine | undefined, code: string): Promise<void> {
    return super.takeFound(item && { ...item, pricedFor: idKey(this.lookup(code).orgId) }, code)
  }

  protected override initFormTable(): void {
    const { form, settingForm } = this
    if (!this.selectId) {
      form.updateGoods = Boolean(settingForm.hasUpdateGoodsDef)
      form.effectiveMode = atOnce.value
    }
    form.effectiveModeText = (form.effectiveMode === atOnce.value ? atOnce : later).text
    this.savedDay = form.effectiveMode === later.value ? form.effectiveTime : ''
    // A new document only starts with all organisations if the user may choose them.
    form.hasAll = Number(form.orgRange) === 2 && (this.selectId !== '' || this.takesAll)
    if (this.flag) Object.assign(form, { havePurchasePrice: false, [this.flag]: true })
    // If there are several organisations, it is unknown from which of them a saved price came.
    const [pricedFor, ...others] = this.whose(form)
    const known = others.length === 0 ? { pricedFor } : {}
    this.tableData = this.tableData.map(line => ({ ...plainZeros(line, this.kept), ...known }))
    // Decide this only here: the first save can set `selectId` without loading `options`.
    this.showsMargin = (this.selectId ? this.options : settingForm).goodsShowRate === 'profit'
  }

  protected override extras() {
    const { named } = this
    const orderInfos = named.map(({ id, no }) => ({ id, no }))
    return { merchants: named, orgRange: this.form.hasAll ? 2 : 1, ...(orderInfos.length > 0 && { orderInfos }) }
  }

  // ---- saving ----

  /** The checks for probable mistakes that run before a save. */
  protected get doubts(): readonly Doubt[] {
    return []
  }

  /**
   * Asks the user about lines with a probable mistake, and puts the warnings before the remark. If the settings forbid retail prices below
   * the purchase price, such lines can't be saved.
   */
  protected override async confirmSave({ voucher, details }: VoucherSaveBody, action: Action): Promise<boolean> {
    if (action === 'AUDIT') return true
    const found = this.doubts.map(doubt => ({ doubt, text: told(details, doubt) })).filter(({ text }) => text)
    const low = found.find(({ doubt }) => doubt.barred)
    if (low && this.settingForm.goodsValidPrice) {
      toastFailure(low.text, 3000)
      return false
    }
    const message = found.map(({ text }) => text).join('，')
    if (message && !(await ask(`${message}${this.beforeQuestion}是否继续保存？`))) return false
    const said = voucher.remark?.replace(noted, '')
    voucher.remark = message && said ? `${message}，${said}` : message || said
    return true
  }
  protected readonly beforeQuestion: string = '，'

  /** Whether an approval can send the new prices to the stores' electronic shelf labels and scales. */
  protected readonly syncs: boolean = false
  protected override auditConfirm(): void {
    const { adjustPriceAuditSyncElecBalance, adjustPriceAuditSyncElecGoods } = this.settingForm
    const wanted = adjustPriceAuditSyncElecBalance || adjustPriceAuditSyncElecGoods
    if (this.syncs && wanted) void offerSync(this.selectId, 'start')
  }

  // ---- line popup ----

  control(operation: LineOperation): PricePopup {
    return new PricePopup(this, operation)
  }

  showsMargin = false

  // ---- lines on the screen ----

  protected override wayOf(line: GoodsLine): string {
    const type = goodsTypes[keyOf(line.goodsType)]
    return super.wayOf(line) + (line.goodsId && type ? `(${type})` : '')
  }
  override moreFigures(line: GoodsLine): (readonly [string, string, string])[] {
    return this.cardRows.map(([caption, price]) => this.cardRow(line, caption, price))
  }
  /** Returns the caption, the old price and the new one. Quantity-based prices include the quantity from which they apply. */
  private cardRow(line: GoodsLine, caption: string, price: Adjusted): readonly [string, string, string] {
    const [before, now] = [whole(line[former(price)]), whole(line[price])]
    if (!price.startsWith('ladderPrice')) return [caption, before, now]
    const from = price.replace('Price', 'Count') as 'ladderCount1'
    return [caption, `${before}（${toNumber(line[former(from)])}）`, `${now}（${toNumber(line[from]) || ''}）`]
  }
}
