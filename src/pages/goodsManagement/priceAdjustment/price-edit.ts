import { DateHelper, today } from '@/common/date-helper'
import { idToString } from '@/common/ids'
import { formatExact, toNumber } from '@/common/number-format'
import { worksForAllOrganisations } from '@/common/session'
import {
  type Action,
  type GoodsLine,
  getEnumKey,
  type LineOperation,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import type { Check, DocumentChange } from '@/documents/editor/document-edit'
import { date, type HeaderRow, optionRow, remark } from '@/documents/editor/header-rows'
import { TermsEdit } from '@/documents/editor/terms-edit'
import { offerSync } from '@/documents/sync/offer-sync'
import { getAllOrganisationsWarning, numberedNames, yesNoOptions } from '@/forms/form-row'
import { ask, open } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { isMissing, isSameNumber } from '@/rules/amounts'
import { normaliseMissingPrices } from '@/rules/goods-prices'
import { type OrganisationRow, SelectOrganisations } from '@/select-model'
import { toOrganisationRow } from '@/select-model/rows'
import { type AdjustableField, effectiveModes, getOldField, isPaidByRate } from './adjusted'
import { PricePopup, type PriceRow } from './price-popup'

const [atOnce, later] = effectiveModes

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
export type CardPrice = readonly [caption: string, price: AdjustableField]

export const memberPrices: readonly CardPrice[] = [
  ['会员价1：', 'vipPrice'],
  ['会员价2：', 'vipPrice2'],
  ['会员价3：', 'vipPrice3'],
]

/** A check that finds lines with a probable mistake, and its message. */
export interface LineCheck {
  matches: (line: GoodsLine) => boolean
  text: string
  /** Whether a setting can forbid saving such lines. Otherwise the user is only asked about them. */
  canPreventSave?: boolean
}
export const noPurchasePrice: LineCheck = {
  matches: ({ purchasePrice, goodsType, sellWay }) =>
    toNumber(purchasePrice) === 0 && getEnumKey(goodsType) !== 'COMBINATION' && getEnumKey(sellWay) === 'NORMAL',
  text: '进货价为0',
}
export const noRetailPrice: LineCheck = { matches: ({ price }) => toNumber(price) === 0, text: '零售价为0' }
export const retailBelowPurchasePrice: LineCheck = {
  matches: ({ price, purchasePrice }) => toNumber(price) < toNumber(purchasePrice),
  text: '进货价大于零售价',
  canPreventSave: true,
}

/** Returns the message with the numbers of the lines that a check has found, such as "第2、5行商品零售价为0". */
function getCheckMessage(lines: readonly GoodsLine[], { matches, text }: LineCheck): string {
  const numbers = lines.flatMap((line, at) => (matches(line) ? at + 1 : []))
  return numbers.length > 0 ? `第${numbers.join('、')}行商品${text}` : ''
}

const checkTexts = [noPurchasePrice, noRetailPrice, retailBelowPurchasePrice].map(({ text }) => text).join('|')
/** Matches the warnings that an earlier save has put before the remark. Doesn't match text that the user typed, such as "零售价为0.5元". */
const savedWarnings = new RegExp(`^(第[\\d、]+行商品(${checkTexts})(?!\\.\\d|元)[\\s，,。；;、]*)+`)

/** Whether new prices can take effect on this date: it must be today or later. */
const isTodayOrLater = (day?: string) => Boolean(day) && !new DateHelper(day).isBefore(today())

/**
 * Base class of the documents that change prices. They apply to all organisations or to chosen ones, and take effect immediately or from a
 * certain date on. Each subclass lists its prices: for the line popup, for a line's card, and those whose old values a line stores.
 */
export abstract class PriceAdjustment extends TermsEdit {
  /** The header field that tells the server which kind of price the document changes. Empty if there is no such field. */
  protected readonly flag: string = ''
  abstract readonly rememberedFields: readonly AdjustableField[]
  abstract readonly popupTitle: string
  abstract get popupRows(): readonly PriceRow[]
  /** The prices that a line's card shows. */
  protected abstract get cardPrices(): readonly CardPrice[]
  /** The field that has the focus when the popup opens: the first price on the card. */
  get initialField(): AdjustableField | undefined {
    return this.cardPrices[0]?.[1]
  }
  /** Rates that can't exceed 100 %. */
  readonly cappedRates: readonly AdjustableField[] = []

  // ---- header ----

  protected get chosenOrganisations(): readonly OrganisationRow[] {
    return this.form.hasAll ? [] : this.headerOrganisations
  }
  /** The organisations in the header. If the user switches to all organisations, they stay there in case the user switches back. */
  private get headerOrganisations(): readonly OrganisationRow[] {
    return (this.form.merchants ?? []).map(toOrganisationRow)
  }
  /** Label of the header row for the organisations. */
  protected get organisationLabel(): string {
    return '调价机构'
  }
  /**
   * Whether the user can switch between all organisations and chosen ones. In most documents, this is only possible while there are no
   * lines, because lines contain the old prices of the organisations.
   */
  protected get canSwitchToAll(): boolean {
    return this.tableData.length === 0
  }
  /** Whether this user may choose all organisations. */
  protected get canChooseAll(): boolean {
    return worksForAllOrganisations()
  }
  /** Whether the user can choose individual organisations. */
  protected get canChooseOrganisations(): boolean {
    return !this.form.hasAll
  }
  /** Whether the user can change the effective date. */
  protected get isDateEditable(): boolean {
    return this.form.effectiveMode !== atOnce.value
  }
  /** The effective date of the loaded document. Empty if its prices take effect immediately. */
  private savedDate?: string
  /** Whether the document was loaded without an effective date, or with one in the past. The user can then still choose one. */
  protected get lacksSavedDate(): boolean {
    return !isTodayOrLater(this.savedDate)
  }
  /** Whether the prices take effect later, but the effective date is missing or in the past. */
  private get lacksDate(): boolean {
    return this.form.effectiveMode === later.value && !isTodayOrLater(this.form.effectiveTime)
  }
  /** Whether the header lists the chosen organisations even while the document applies to all. */
  protected readonly alwaysListsOrganisations: boolean = false

  /** Returns the additional header rows of a subclass. They come after the organisations. */
  protected getExtraHeaderRows(): HeaderRow[] {
    return []
  }
  readonly headerRows: readonly HeaderRow[] = [
    {
      label: this.organisationLabel,
      field: 'hasAll',
      beside: ['orgRange', 'merchants'],
      must: true,
      options: [
        { text: '所有机构', value: true, isDisabled: !this.canChooseAll },
        { text: '部分机构', value: false },
      ],
      isEnabled: () => this.canSwitchToAll,
      notes: () => (this.form.hasAll && !this.alwaysListsOrganisations ? [] : numberedNames(this.headerOrganisations)),
      buttons: [
        {
          icon: 'iconcangkumianji',
          label: '选择组织机构',
          isShown: () => this.canChooseOrganisations,
          run: () => this.toSelectMore(),
        },
      ],
    },
    ...this.getExtraHeaderRows(),
    optionRow('生效方式', effectiveModes, { text: 'effectiveModeText', value: 'effectiveMode', must: true }),
    date('生效日期', 'effectiveTime', {
      must: true,
      value: ({ readonly, form }) => (this.lacksDate && !readonly ? '' : form.effectiveTime),
      isEnabled: () => this.isDateEditable,
    }),
    {
      label: '更新档案',
      field: 'updateGoods',
      must: true,
      value: () => Boolean(this.form.updateGoods),
      options: yesNoOptions,
      isEnabled: () => Boolean(this.settingForm.hasUpdateGoods),
    },
    remark,
  ]

  protected readonly organisationCheck: Check = [
    () => Boolean(this.form.hasAll) || this.chosenOrganisations.length > 0,
    `请选择${this.organisationLabel}`,
    'hasAll',
  ]
  protected readonly times: readonly Check[] = [
    ['effectiveMode', '请选择生效方式'],
    [() => !this.lacksDate, '请选择生效日期', 'effectiveTime'],
  ]
  readonly nextChecks = [this.organisationCheck, ...this.times]
  readonly saveChecks: readonly Check[] = [...this.times, this.organisationCheck]

  private async toSelectMore(): Promise<void> {
    const missing = this.findFailedCheck(this.times)
    if (missing) {
      this.showFailedCheck(missing)
      return
    }
    const merchants = await open(SelectOrganisations, {
      formSupplierId: this.form.supplierId,
      chosen: this.headerOrganisations,
    })
    if (merchants && !this.readonly) await this.apply({ header: { merchants } })
  }

  /** Returns the ids of the organisations that get the prices. All organisations together have the id ''. */
  protected getOrganisationIds({ hasAll, merchants = [] }: VoucherHeader): readonly string[] {
    return hasAll ? [''] : merchants.map(row => idToString(toOrganisationRow(row).id)).sort()
  }
  /** Whether a line has a price or rate that the user hasn't changed. Rates only count if the product's supplier is paid by them. */
  private hasUnchangedValue(line: GoodsLine): boolean {
    return (this.lineFields as readonly AdjustableField[]).some(field => {
      const isNone = this.cappedRates.includes(field) && !(isPaidByRate(line) && toNumber(line[field]))
      return !isNone && (isMissing(line[field]) || isSameNumber(line[field], line[getOldField(field)]))
    })
  }
  /**
   * Asks the user before the document applies to other organisations. Prices that they haven't changed come from the organisation for which
   * the product was looked up, and would then apply to the others, too.
   */
  override async apply(change: DocumentChange): Promise<boolean> {
    const { header, lines = this.tableData } = change
    const whose = this.getOrganisationIds({ ...this.form, ...header })
    const isOthers = (line: GoodsLine) => whose.some(one => one !== line.pricedFor) && this.hasUnchangedValue(line)
    const asks = String(whose) !== String(this.getOrganisationIds(this.form)) && lines.some(isOthers)
    const doubts = [
      // Otherwise, a single wrong tap could extend the prices from two stores to all of them.
      header?.hasAll &&
        !this.form.hasAll &&
        this.headerOrganisations.length > 0 &&
        getAllOrganisationsWarning(this.headerOrganisations),
      asks && '明细中没有改过的价格仍是原机构的价格',
    ].filter(Boolean)
    return super.apply(doubts.length > 0 ? { ask: `${doubts.join('，')}，是否继续?`, ...change } : change)
  }
  protected override createPickerOperation(item: GoodsLine): LineOperation {
    return super.createPickerOperation({ ...item, pricedFor: idToString(this.getPickerScope().orgId) })
  }
  protected override openFoundProduct(item: GoodsLine | undefined, code: string): Promise<void> {
    return super.openFoundProduct(item && { ...item, pricedFor: idToString(this.getLookupQuery(code).orgId) }, code)
  }

  protected override initFormTable(): void {
    const { form, settingForm } = this
    if (!this.selectId) {
      form.updateGoods = Boolean(settingForm.hasUpdateGoodsDef)
      form.effectiveMode = atOnce.value
    }
    form.effectiveModeText = (form.effectiveMode === atOnce.value ? atOnce : later).text
    this.savedDate = form.effectiveMode === later.value ? form.effectiveTime : ''
    // A new document only starts with all organisations if the user may choose them.
    form.hasAll = Number(form.orgRange) === 2 && (this.selectId !== '' || this.canChooseAll)
    if (this.flag) Object.assign(form, { havePurchasePrice: false, [this.flag]: true })
    // If there are several organisations, it is unknown from which of them a saved price came.
    const [pricedFor, ...others] = this.getOrganisationIds(form)
    const known = others.length === 0 ? { pricedFor } : {}
    this.tableData = this.tableData.map(line => ({ ...normaliseMissingPrices(line, this.rememberedFields), ...known }))
    // Decide this only here: the first save can set `selectId` without loading `options`.
    this.showsMargin = (this.selectId ? this.options : settingForm).goodsShowRate === 'profit'
  }

  protected override getExtraFields() {
    const { headerOrganisations } = this
    const orderInfos = headerOrganisations.map(({ id, no }) => ({ id, no }))
    return {
      merchants: headerOrganisations,
      orgRange: this.form.hasAll ? 2 : 1,
      ...(orderInfos.length > 0 && { orderInfos }),
    }
  }

  // ---- saving ----

  /** The checks for probable mistakes that run before a save. */
  protected get lineChecks(): readonly LineCheck[] {
    return []
  }

  /**
   * Asks the user about lines with a probable mistake, and puts the warnings before the remark. If the settings forbid retail prices below
   * the purchase price, such lines can't be saved.
   */
  protected override async confirmSave({ voucher, details }: VoucherSaveBody, action: Action): Promise<boolean> {
    if (action === 'AUDIT') return true
    const found = this.lineChecks
      .map(doubt => ({ doubt, text: getCheckMessage(details, doubt) }))
      .filter(({ text }) => text)
    const low = found.find(({ doubt }) => doubt.canPreventSave)
    if (low && this.settingForm.goodsValidPrice) {
      toastFailure(low.text, 3000)
      return false
    }
    const message = found.map(({ text }) => text).join('，')
    if (message && !(await ask(`${message}${this.questionSeparator}是否继续保存？`))) return false
    const said = voucher.remark?.replace(savedWarnings, '')
    voucher.remark = message && said ? `${message}，${said}` : message || said
    return true
  }
  protected readonly questionSeparator: string = '，'

  /** Whether an approval can send the new prices to the stores' electronic shelf labels and scales. */
  protected readonly canUpdateDevices: boolean = false
  protected override auditConfirm(): void {
    const { adjustPriceAuditSyncElecBalance, adjustPriceAuditSyncElecGoods } = this.settingForm
    const wanted = adjustPriceAuditSyncElecBalance || adjustPriceAuditSyncElecGoods
    if (this.canUpdateDevices && wanted) void offerSync(this.selectId, 'start')
  }

  // ---- line popup ----

  control(operation: LineOperation): PricePopup {
    return new PricePopup(this, operation)
  }

  showsMargin = false

  // ---- lines on the screen ----

  protected override getPaymentMark(line: GoodsLine): string {
    const type = goodsTypes[getEnumKey(line.goodsType)]
    return super.getPaymentMark(line) + (line.goodsId && type ? `(${type})` : '')
  }
  override getExtraLineValues(line: GoodsLine): (readonly [string, string, string])[] {
    return this.cardPrices.map(([caption, price]) => this.cardRow(line, caption, price))
  }
  /** Returns the caption, the old price and the new one. Quantity-based prices include the quantity from which they apply. */
  private cardRow(line: GoodsLine, caption: string, price: AdjustableField): readonly [string, string, string] {
    const [before, now] = [formatExact(line[getOldField(price)]), formatExact(line[price])]
    if (!price.startsWith('ladderPrice')) return [caption, before, now]
    const from = price.replace('Price', 'Count') as 'ladderCount1'
    return [caption, `${before}（${toNumber(line[getOldField(from)])}）`, `${now}（${toNumber(line[from]) || ''}）`]
  }
}
