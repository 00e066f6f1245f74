import { DateHelper, getToday } from '@/common/date-helper'
import { idToString } from '@/common/ids'
import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import { hasAccessToAllOrganisations } from '@/common/session'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  getEnumKey,
  type LineOperation,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import type { DocumentChange } from '@/documents/editor/document-edit'
import type { ColumnTexts } from '@/documents/editor/goods-entry'
import { createDateHeaderRow, createOptionRow, type HeaderRow, remarkRow } from '@/documents/editor/header-rows'
import { TermsEdit } from '@/documents/editor/terms-edit'
import { openPriceSync } from '@/documents/sync/offer-sync'
import { formatNumberedList, getAllOrganisationsWarning, yesNoOptions } from '@/forms/form-row'
import { ask, openDialog } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { isMissing, isSameNumber } from '@/rules/amounts'
import { normaliseMissingPrices } from '@/rules/goods-prices'
import { type OrganisationRow, SelectOrganisations } from '@/select-model'
import { toOrganisationRow } from '@/select-model/rows'
import {
  type AdjustableField,
  ALL_ORGANISATIONS,
  CHOSEN_ORGANISATIONS,
  effectiveModes,
  getOldField,
  hasDeductionRate,
  type PriceKindField,
} from './adjustable-fields'
import { type PriceFieldDefinition, PricePopup } from './price-popup'

const [atOnce, later] = effectiveModes

const productTypeMarks: Record<string, string> = {
  NORMAL: '普',
  WEIGH: '称',
  NUMBER: '计',
  COMBINATION: '组',
  MIXED: '混',
  SPLIT: '拆',
  SPLIT_NORMAL: '拆',
}

/** A price in the list of lines, which shows its caption, its old value and its new value. */
export interface PriceInLineList {
  caption: string
  field: AdjustableField
}

export const memberPrices: readonly PriceInLineList[] = [
  { caption: '会员价1：', field: 'vipPrice' },
  { caption: '会员价2：', field: 'vipPrice2' },
  { caption: '会员价3：', field: 'vipPrice3' },
]

/** A check for lines that probably contain a mistake. */
export interface MistakeCheck {
  matches: (line: GoodsLine) => boolean
  /** The end of the warning, which follows the line numbers. */
  text: string
  /**
   * Whether lines with this mistake can't be saved while the setting `goodsValidPrice` is on. In all other cases, the user only has to
   * confirm the save.
   */
  canPreventSave?: boolean
}
export const missingPurchasePriceCheck: MistakeCheck = {
  matches: ({ purchasePrice, goodsType, sellWay }) =>
    toNumber(purchasePrice) === 0 && getEnumKey(goodsType) !== 'COMBINATION' && getEnumKey(sellWay) === 'NORMAL',
  text: '进货价为0',
}
export const missingRetailPriceCheck: MistakeCheck = {
  matches: ({ price }) => toNumber(price) === 0,
  text: '零售价为0',
}
export const lowRetailPriceCheck: MistakeCheck = {
  matches: ({ price, purchasePrice }) => toNumber(price) < toNumber(purchasePrice),
  text: '进货价大于零售价',
  canPreventSave: true,
}

/** Returns the warning about all lines that a check finds, such as "第2、5行商品零售价为0". Empty if the check finds none. */
function describeLinesWithMistake(lines: readonly GoodsLine[], { matches, text }: MistakeCheck): string {
  const lineNumbers: number[] = []
  for (const [index, line] of lines.entries()) {
    if (matches(line)) lineNumbers.push(index + 1)
  }
  return lineNumbers.length > 0 ? `第${lineNumbers.join('、')}行商品${text}` : ''
}
/** Returns a warning for each check that finds lines. */
const describeMistakes = (lines: readonly GoodsLine[], checks: readonly MistakeCheck[]): string[] =>
  checks.map(check => describeLinesWithMistake(lines, check)).filter(warning => warning !== '')

const checkTexts = [missingPurchasePriceCheck, missingRetailPriceCheck, lowRetailPriceCheck]
  .map(({ text }) => text)
  .join('|')
/** Matches the warnings that an earlier save has put before the remark, but not similar text that the user typed, such as "零售价为0.5元". */
const savedWarningsPattern = new RegExp(`^(第[\\d、]+行商品(${checkTexts})(?!\\.\\d|元)[\\s，,。；;、]*)+`)

/** Whether the line has no new value in this field, so that the old one stays. */
const isUnchanged = (line: GoodsLine, field: AdjustableField): boolean =>
  isMissing(line[field]) || isSameNumber(line[field], line[getOldField(field)])

const isTodayOrLater = (day?: string) => Boolean(day) && !new DateHelper(day).isBefore(getToday())

/** Puts the warnings before the remark that the user has typed. Removes the warnings of an earlier save. */
function addWarningsToRemark(remark: string | undefined, warnings: string): string | undefined {
  const typedRemark = remark?.replace(savedWarningsPattern, '')
  if (warnings && typedRemark) return `${warnings}，${typedRemark}`
  return warnings || typedRemark
}

/**
 * Base class for documents that change prices, either for all organisations or for chosen ones. The new prices take effect immediately or
 * on a later date. Each subclass defines which prices the line popup and the list of lines show, and which old values a line stores.
 */
export abstract class PriceAdjustment extends TermsEdit {
  /** The header field for the only kind of price that the document changes, if there is one. */
  protected readonly priceKindField: PriceKindField | undefined
  abstract readonly fieldsWithOldValue: readonly AdjustableField[]
  abstract readonly popupTitle: string
  abstract get popupFields(): readonly PriceFieldDefinition[]
  protected abstract get pricesInLineList(): readonly PriceInLineList[]
  /** The field that has the focus when the popup opens. By default, this is the first price in the list of lines. */
  get initiallyFocusedField(): AdjustableField | undefined {
    return this.pricesInLineList[0]?.field
  }
  /** The deduction rates that the popup limits to 100%. */
  readonly cappedRates: readonly AdjustableField[] = []

  // ---- header ----

  protected get chosenOrganisations(): readonly OrganisationRow[] {
    return this.form.hasAll ? [] : this.headerOrganisations
  }
  /**
   * The organisations that the user has chosen. They stay in the header while "all organisations" is selected, in case the user switches
   * back.
   */
  private get headerOrganisations(): readonly OrganisationRow[] {
    return (this.form.merchants ?? []).map(toOrganisationRow)
  }
  protected get organisationLabel(): string {
    return '调价机构'
  }
  /**
   * Whether the user can switch between all organisations and chosen ones. In most documents, this is only possible before there are lines,
   * because lines contain the old prices of the organisations.
   */
  protected get isOrganisationRangeEditable(): boolean {
    return this.tableData.length === 0
  }
  protected get canChooseAllOrganisations(): boolean {
    return hasAccessToAllOrganisations()
  }
  protected get canChooseOrganisations(): boolean {
    return !this.form.hasAll
  }
  protected get isEffectiveDateEditable(): boolean {
    return this.form.effectiveMode !== atOnce.value
  }
  /** The effective date with which the document was loaded. Empty if its prices take effect immediately. */
  private loadedEffectiveDate?: string
  /**
   * Whether the document was loaded without an effective date, or with one in the past. Some documents don't let the user change a date
   * that was still valid.
   */
  protected get wasEffectiveDateUnusable(): boolean {
    return !isTodayOrLater(this.loadedEffectiveDate)
  }
  /** Whether the prices take effect later, but the effective date is missing or in the past. */
  private get lacksValidDate(): boolean {
    return this.form.effectiveMode === later.value && !isTodayOrLater(this.form.effectiveTime)
  }
  /** Whether the header lists the chosen organisations even while the document applies to all. */
  protected readonly alwaysListsOrganisations: boolean = false

  /** Returns additional header rows, which are shown after the organisations. */
  protected getExtraHeaderRows(): HeaderRow[] {
    return []
  }
  readonly headerRows: readonly HeaderRow[] = [
    {
      label: this.organisationLabel,
      field: 'hasAll',
      otherChangedFields: ['orgRange', 'merchants'],
      must: true,
      options: [
        { text: '所有机构', value: true, isDisabled: !this.canChooseAllOrganisations },
        { text: '部分机构', value: false },
      ],
      isEnabled: () => this.isOrganisationRangeEditable,
      getNotes: () => {
        const areListed = !this.form.hasAll || this.alwaysListsOrganisations
        return areListed ? formatNumberedList(this.headerOrganisations) : []
      },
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
    createOptionRow('生效方式', effectiveModes, {
      textField: 'effectiveModeText',
      valueField: 'effectiveMode',
      must: true,
    }),
    createDateHeaderRow('生效日期', 'effectiveTime', {
      must: true,
      getValue: ({ readonly, form }) => (this.lacksValidDate && !readonly ? '' : form.effectiveTime),
      isEnabled: () => this.isEffectiveDateEditable,
    }),
    {
      label: '更新档案',
      field: 'updateGoods',
      must: true,
      getValue: () => Boolean(this.form.updateGoods),
      options: yesNoOptions,
      isEnabled: () => Boolean(this.settingForm.hasUpdateGoods),
    },
    remarkRow,
  ]

  protected readonly organisationCheck: Check = {
    isValid: () => Boolean(this.form.hasAll) || this.chosenOrganisations.length > 0,
    message: `请选择${this.organisationLabel}`,
    field: 'hasAll',
  }
  protected readonly effectiveDateChecks: readonly Check[] = [
    requireField('effectiveMode', '请选择生效方式'),
    { isValid: () => !this.lacksValidDate, message: '请选择生效日期', field: 'effectiveTime' },
  ]
  readonly headerChecks = [this.organisationCheck, ...this.effectiveDateChecks]
  readonly saveChecks: readonly Check[] = [...this.effectiveDateChecks, this.organisationCheck]

  /** Lets the user choose the organisations, once the document has an effective date. */
  private async toSelectMore(): Promise<void> {
    const failedCheck = this.findFailedCheck(this.effectiveDateChecks)
    if (failedCheck) {
      this.showFailedCheck(failedCheck)
      return
    }

    const merchants = await openDialog(SelectOrganisations, {
      formSupplierId: this.form.supplierId,
      chosen: this.headerOrganisations,
    })
    // the document may have become read-only in the meantime
    if (merchants && !this.readonly) await this.apply({ header: { merchants } })
  }

  /** Returns the ids of the organisations to which the document applies, or [''] if it applies to all. */
  protected getOrganisationIds({ hasAll, merchants = [] }: VoucherHeader): readonly string[] {
    return hasAll ? [''] : merchants.map(row => idToString(toOrganisationRow(row).id)).sort()
  }
  /** Carries out a change. Asks first if it could apply prices to the wrong organisations. */
  override async apply(change: DocumentChange): Promise<boolean> {
    const warnings = this.getOrganisationWarnings(change)
    if (warnings.length === 0) return super.apply(change)
    // If `change` has a question of its own, that question replaces this one.
    return super.apply({ question: `${warnings.join('，')}，是否继续?`, ...change })
  }
  private getOrganisationWarnings(change: DocumentChange): string[] {
    const warnings: string[] = []
    // Without this warning, a single wrong tap could apply prices for a few stores to all stores.
    const switchesToAll = change.header?.hasAll && !this.form.hasAll
    if (switchesToAll && this.headerOrganisations.length > 0) {
      warnings.push(getAllOrganisationsWarning(this.headerOrganisations))
    }
    if (this.keepsPricesOfOtherOrganisation(change)) warnings.push('未修改的价格仍为原机构的价格')
    return warnings
  }
  /** Whether the organisations change, but lines keep prices that were looked up for another organisation (`pricedFor`). */
  private keepsPricesOfOtherOrganisation({ header, lines = this.tableData }: DocumentChange): boolean {
    const currentIds = this.getOrganisationIds(this.form)
    const newIds = this.getOrganisationIds({ ...this.form, ...header })
    if (newIds.join() === currentIds.join()) return false

    // a price is looked up for one organisation (or '' for all), so it may be wrong as soon as the document applies to any other
    const isPricedForOther = ({ pricedFor }: GoodsLine) => newIds.some(id => id !== pricedFor)
    return lines.some(line => isPricedForOther(line) && this.hasLookedUpPriceOrRate(line))
  }
  /** Whether the line still has a price or deduction rate that was looked up, because the user hasn't changed it. */
  private hasLookedUpPriceOrRate(line: GoodsLine): boolean {
    const fields = this.editableLineFields as readonly AdjustableField[]
    return fields.some(field => this.hasPriceOrRate(line, field) && isUnchanged(line, field))
  }
  /** Whether this price or deduction rate exists for the product. All products have prices, but only some have deduction rates. */
  private hasPriceOrRate(line: GoodsLine, field: AdjustableField): boolean {
    const isRate = this.cappedRates.includes(field)
    return !isRate || (hasDeductionRate(line) && toNumber(line[field]) !== 0)
  }
  protected override createOperationForChosenProduct(item: GoodsLine): LineOperation {
    return super.createOperationForChosenProduct({
      ...item,
      pricedFor: idToString(this.getProductPickerFilters().orgId),
    })
  }
  protected override openFoundProduct(item: GoodsLine | undefined, code: string): Promise<void> {
    return super.openFoundProduct(
      item && { ...item, pricedFor: idToString(this.getProductLookupQuery(code).orgId) },
      code,
    )
  }

  protected override initFormTable(): void {
    const isNew = !this.selectId
    this.completeHeader(isNew)
    this.tableData = this.completeLines(this.tableData, this.getOrganisationIds(this.form))

    const { goodsShowRate } = isNew ? this.settingForm : this.options
    this.showsMargin = goodsShowRate === 'profit'
  }
  /** Sets the header fields that the server doesn't send, and the defaults of a new document. */
  private completeHeader(isNew: boolean): void {
    const { form, settingForm } = this
    if (isNew) {
      form.updateGoods = Boolean(settingForm.hasUpdateGoodsDef)
      form.effectiveMode = atOnce.value
    }
    form.effectiveModeText = form.effectiveMode === atOnce.value ? atOnce.text : later.text
    this.loadedEffectiveDate = form.effectiveMode === later.value ? form.effectiveTime : ''

    // don't preselect "all organisations" in a new document if the user may not choose it
    const canBeForAll = !isNew || this.canChooseAllOrganisations
    form.hasAll = canBeForAll && Number(form.orgRange) === ALL_ORGANISATIONS
    this.selectKindOfPriceIfOnlyOne()
  }
  /** If the document can only change one kind of price, says so in the header. */
  private selectKindOfPriceIfOnlyOne(): void {
    const { form, priceKindField } = this
    if (!priceKindField) return
    form.havePurchasePrice = false
    form[priceKindField] = true
  }
  /** Returns the lines with the organisation for which their old prices were looked up (`pricedFor`), if there is only one. */
  private completeLines(lines: readonly GoodsLine[], organisationIds: readonly string[]): readonly GoodsLine[] {
    const normalisedLines = lines.map(line => normaliseMissingPrices(line, this.fieldsWithOldValue))
    const [pricedFor, ...otherIds] = organisationIds
    const isOrganisationKnown = otherIds.length === 0
    return isOrganisationKnown ? normalisedLines.map(line => ({ ...line, pricedFor })) : normalisedLines
  }

  protected override getExtraHeaderFields() {
    const { headerOrganisations } = this
    // the server also expects the organisations in `orderInfos`, despite its name
    const orderInfos = headerOrganisations.map(({ id, no }) => ({ id, no }))
    return {
      merchants: headerOrganisations,
      orgRange: this.form.hasAll ? ALL_ORGANISATIONS : CHOSEN_ORGANISATIONS,
      ...(orderInfos.length > 0 && { orderInfos }),
    }
  }

  // ---- saving ----

  /** The checks for probable mistakes, which run before a save. */
  protected get mistakeChecks(): readonly MistakeCheck[] {
    return []
  }

  /** Refuses to save lines with a forbidden mistake. For other probable mistakes, asks first, and adds the warnings to the remark. */
  protected override async confirmSaveOrApproval(
    { voucher, details }: VoucherSaveBody,
    action: DocumentAction,
  ): Promise<boolean> {
    if (action === APPROVE) return true

    const error = this.findForbiddenMistake(details)
    if (error) {
      toastFailure(error, 3000)
      return false
    }

    const warnings = describeMistakes(details, this.mistakeChecks).join('，')
    if (warnings) {
      const isConfirmed = await ask(`${warnings}${this.questionSeparator}是否继续保存？`)
      if (!isConfirmed) return false
    }
    voucher.remark = addWarningsToRemark(voucher.remark, warnings)
    return true
  }
  /** Returns the warning about a mistake with which the settings don't allow a save, if there is one. */
  private findForbiddenMistake(lines: readonly GoodsLine[]): string | undefined {
    if (!this.settingForm.goodsValidPrice) return undefined
    const checks = this.mistakeChecks.filter(({ canPreventSave }) => canPreventSave)
    return describeMistakes(lines, checks)[0]
  }
  /** Separates the warnings from the question whether to save: a comma, or a line break in some documents. */
  protected readonly questionSeparator: string = '，'

  /** Whether an approval can send the new prices to the stores' electronic shelf labels and scales. The settings decide whether it does. */
  protected readonly updatesDevicesOnApproval: boolean = false
  protected override auditConfirm(): void {
    const { adjustPriceAuditSyncElecBalance, adjustPriceAuditSyncElecGoods } = this.settingForm
    const isUpdateEnabled = adjustPriceAuditSyncElecBalance || adjustPriceAuditSyncElecGoods
    if (this.updatesDevicesOnApproval && isUpdateEnabled) void openPriceSync(this.selectId, 'startAtOnce')
  }

  // ---- line popup ----

  /**
   * Whether the popup shows the margin next to each price, not the markup. This can't be a getter: after the first save, the document is no
   * longer new, but `options` isn't loaded yet.
   */
  showsMargin = false

  control(operation: LineOperation): PricePopup {
    return new PricePopup(this, operation)
  }

  // ---- lines on the screen ----

  protected override getContractTypeText(line: GoodsLine): string {
    const type = productTypeMarks[getEnumKey(line.goodsType)]
    return super.getContractTypeText(line) + (line.goodsId && type ? `(${type})` : '')
  }
  override getExtraColumnTexts(line: GoodsLine): ColumnTexts[] {
    return this.pricesInLineList.map(price => this.formatPriceRow(line, price))
  }
  /** Returns the caption, the old price and the new price. For a quantity tier, the minimum quantity follows in brackets. */
  private formatPriceRow(line: GoodsLine, { caption, field }: PriceInLineList): ColumnTexts {
    const oldPrice = formatTwoToFourDecimals(line[getOldField(field)])
    const newPrice = formatTwoToFourDecimals(line[field])
    const dependsOnQuantity = field.startsWith('ladderPrice')
    if (!dependsOnQuantity) return { left: caption, middle: oldPrice, right: newPrice }

    // `ladderPrice2` applies from the quantity `ladderCount2`
    const quantityField = field.replace('Price', 'Count') as AdjustableField
    const oldQuantity = toNumber(line[getOldField(quantityField)])
    // without a new quantity, the brackets stay empty
    const newQuantity = toNumber(line[quantityField]) || ''
    return { left: caption, middle: `${oldPrice}（${oldQuantity}）`, right: `${newPrice}（${newQuantity}）` }
  }
}
