import fc from 'fast-check'
import { onTestFinished } from 'vitest'
import { type Component, createApp, ssrContextKey, watch } from 'vue'
import { $http, type PagedContent } from '@/common/http'
import { APPROVED, type GoodsLine, type LocationWarehouse } from '@/common/voucher'
import SelectTimes from '@/components/SelectTimes.vue'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import SelectExpense from '@/documents/editor/SelectExpense.vue'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { LocationForm } from '@/documents/goods/location-form'
import WarehouseLocation from '@/documents/goods/WarehouseLocation.vue'
import AuditOrder from '@/forms/AuditOrder.vue'
import type { FormRow } from '@/forms/form-row'
import SelectDay from '@/pages/marketing/marketingList/SelectDay.vue'
import SelectMonth from '@/pages/marketing/marketingList/SelectMonth.vue'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import type { RecordEdit } from '@/records/record-edit'
import { isEntered } from '@/rules/amounts'
import { type Option, SelectCategory, SelectClientele, SelectCustomer } from '@/select-model'
import { typeIntoField } from './desk'

// biome-ignore lint/suspicious/noExplicitAny: each dialog has other props, and each picker other rows
type Props = Record<string, any>

/** Returns what the user enters in a row of a form, by the type of the row. */
const valuesByRowType: Record<NonNullable<FormRow<never>['type']>, (user: SimulatedUser) => unknown> = {
  ipt: user => user.createCode(),
  // equal prices are always valid, but a retail price below the purchase price isn't
  num: () => '8',
  tel: user => user.pick(['13800000002', '13800000003']),
  secret: () => '654321',
  time: user => user.pick(['2099-01-02', '2099-02-03']),
  colour: user => user.pick(['#ff0000', '#00ff00']),
  file: () => [{ name: '收据.jpg', url: '/1.jpg' }],
}

/** The user's answers to dialogs that aren't lists to choose from. All other dialogs are confirmed. */
const answers = new Map<Component, (user: SimulatedUser, props: Props) => unknown>([
  [ControlGood, (user, { popup }) => user.fillInLine(popup)],
  [WarehouseLocation, (user, { line, warehouses }) => user.enterLocations(line, warehouses)],
  [SelectCustomer, (user, { valueList }) => user.pick(valueList as Option[])],
  [SelectClientele, user => user.chooseCustomer()],
  [SelectCategory, () => ({ id: '111112', no: '111112', name: '坚果' })],
  [SelectExpense, (_, { costDetails }) => ({ costList: addAmounts(costDetails), costShareWay: 1 })],
  [SelectDay, () => ({ start: '2099-01-02', end: '2099-02-03' })],
  [SelectMonth, () => [1, 15]],
  [SelectTimes, () => ({ start: '08:00:00', end: '20:30:00' })],
  [AuditLogs, () => ({ state: APPROVED })],
  // shows the progress of a server task, which continues without the dialog
  [AuditOrder, () => undefined],
])
const addAmounts = (costs: readonly object[]) => costs.map(cost => ({ ...cost, amount: '5.5' }))

/**
 * A user who fills in forms with random values, and answers all dialogs at once. The random values are the same for each user. So two users
 * do exactly the same, as long as the app does, too.
 */
export class SimulatedUser {
  /** The questions and messages that the user has seen. */
  readonly seenTexts: string[] = []
  private readonly randomNumbers = fc.sample(fc.nat(), { seed: 1, numRuns: 2000 })
  private readonly stopWatchers = [
    watch(
      () => dialogs.at(-1),
      (top, previousTop) => {
        // after the top dialog has closed, the one below is being answered already
        const isNew = top && (!previousTop || top.id > previousTop.id)
        if (isNew) void this.answer(top)
      },
      { flush: 'sync' },
    ),
    watch(
      () => overlay.toastCount,
      () => this.seenTexts.push(overlay.toast),
      { flush: 'sync' },
    ),
  ]

  constructor() {
    // also needed if the test fails before it calls this method
    onTestFinished(() => this.leave())
  }
  /** Stops answering dialogs, so that another user can do so. */
  leave(): void {
    for (const stop of this.stopWatchers) stop()
  }

  pick<Choice>(choices: readonly Choice[]): Choice {
    return choices[this.randomNumbers.pop()! % choices.length]!
  }

  /** Returns a new text that is valid in most fields: as a name, a number or a barcode. */
  createCode(): string {
    return String(this.randomNumbers.pop()! + 10 ** 10).slice(-8)
  }

  // ---- dialogs ----

  private async answer({ component, props, close }: Dialog): Promise<void> {
    if (component === QuestionDialog) this.seenTexts.push(String(props.text))
    const getAnswer = answers.get(component)
    close(await (getAnswer ? getAnswer(this, props) : this.chooseFromList(component, props)))
  }

  /** Chooses one of the first rows of a picker, or closes the picker if it has none. Confirms any other dialog. */
  private async chooseFromList(component: Component, props: Props): Promise<unknown> {
    const picker = createPicker(component, props)
    if (!picker) return true

    const hasCheckboxes = 'toggleTick' in picker
    if (hasCheckboxes) await picker.list.reload()
    while (picker.list.status === 'loading') await new Promise(resolve => setTimeout(resolve))

    const isDisabled = (row: unknown) => (picker.options ?? picker).isDisabled?.(row)
    const rows = picker.list.rows.filter((row: unknown) => !isDisabled(row)).slice(0, 4)
    if (rows.length === 0) return undefined

    const choice = hasCheckboxes ? [this.pick(rows)] : this.pick(rows)
    const isAccepted = (await props.submitChoice?.(choice)) ?? true
    return isAccepted ? choice : undefined
  }

  async chooseCustomer(): Promise<unknown> {
    const { content } = await $http.get<PagedContent<object>>('wholesale/customers', { pageNum: 1, pageSize: 4 })
    return this.pick(content?.content ?? [])
  }

  /** Types the quantities and some of the prices of a line, makes all its choices, and presses Enter. */
  async fillInLine(popup: LinePopup): Promise<void> {
    popup.setInitialValues()
    if (popup.isProductionDateRequired) popup.goodMsg.productTime = '2026-12-01'
    for (const choice of popup.getLineTexts()) {
      choice.setText?.(this.pick(['赠品', '12']))
      if (choice.openPicker) await popup.openPicker(choice)
    }
    for (const { key, isEditable, isQuantity } of popup.visibleFields) {
      // otherwise, the line keeps its initial price
      const shouldType = isEditable && (isQuantity || this.pick([true, false]))
      if (shouldType) await typeIntoField(popup, key, this.pick(['1', '2', '3', '4', '5', '6', '7', '8']))
    }
    await popup.changeValue('enter')
  }

  async enterLocations(line: GoodsLine, warehouses: readonly LocationWarehouse[]): Promise<GoodsLine | undefined> {
    const form = new LocationForm(line, warehouses)
    for (const entry of form.entries) {
      // two products can't have the same location
      const no = this.createCode()
      form.setLocation(entry, { id: no, no, name: `库位${no}` })
    }
    return form.addLocationsToLine()
  }

  // ---- forms ----

  /** Fills in all rows of a record's form. */
  async fillInRecord(page: RecordEdit<object>): Promise<void> {
    const getRow = (index: number) => page.rows[index] as FormRow<RecordEdit<object>> | undefined
    // a value can add rows to the form, or remove some
    for (let index = 0, row = getRow(0); row; row = getRow(++index)) {
      await this.fillInRow(page, row, value => page.enterValue(row as never, value))
    }
  }

  /** Fills in all rows of a document's header. */
  async fillInHeader(page: DocumentEditMixin): Promise<void> {
    const enterValue = (row: HeaderRow, value: unknown) =>
      row.setValue ? row.setValue(page, value) : page.apply({ header: { [row.field]: value } })
    const isEmpty = ({ getValue, field }: HeaderRow) => !isEntered(getValue ? getValue(page) : page.form[field])

    // a choice can empty other rows, so fill in the important ones again
    for (let attempt = 1; attempt <= 4; attempt++) {
      for (let index = 0; index < page.headerRows.length; index++) {
        const row = page.headerRows[index]!
        const isImportant = row.must || row.loadSourceLines
        const shouldFillIn = attempt === 1 || (isImportant && isEmpty(row))
        if (shouldFillIn) await this.fillInRow(page, row, value => enterValue(row, value))
      }
    }
  }

  private async fillInRow<
    Row extends FormRow<Page>,
    Page extends { form: object; selectDkRow(row: Row): Promise<void> },
  >(page: Page, row: Row, enterValue: (value: unknown) => unknown): Promise<void> {
    const isOtherRowMissing = row.dependsOn && !page.form[row.dependsOn as keyof typeof page.form]
    const canEdit = row.isShown?.(page) !== false && row.isEnabled?.(page) !== false && !isOtherRowMissing
    // drafts don't contain passwords
    if (!canEdit || row.type === 'secret') return

    const options = row.options?.filter(({ isDisabled }) => !isDisabled)
    if (row.type) await enterValue(valuesByRowType[row.type](this))
    if (options) await enterValue(this.pick(options).value)
    await row.onLeave?.(page)
    await page.selectDkRow(row)

    // the button beside options opens a picker, for example for the stores to which new prices apply
    const [button] = (options && row.buttons) ?? []
    if (button && button.isShown?.(page) !== false) await button.run(page)
  }

  // ---- lines of a document ----

  /** Completes the lines that come from other documents, adds products, and deletes the first line. */
  async enterLines(page: DocumentEditMixin): Promise<void> {
    for (const index of page.tableData.keys()) await this.changeLine(page, index)

    await this.scanProducts(page, '100013', '100020')
    const canOpenPicker = page.pickerButtonText || !page.isProductPickerHidden
    if (canOpenPicker && page.tableData.length === 0) await page.selectGoods()

    const [firstLine, ...otherLines] = page.tableData
    if (firstLine && otherLines.length > 0 && page.canDeleteLine(firstLine)) await page.deleteOne(firstLine)
  }

  /** Changes the remark and the first line of a document, and adds a line. */
  async changeDocument(page: DocumentEditMixin): Promise<void> {
    await page.apply({ header: { remark: this.createCode() } })
    await this.changeLine(page, 0)
    await this.scanProducts(page, '6901100000027')
  }

  private async changeLine(page: DocumentEditMixin, index: number): Promise<void> {
    const item = page.tableData[index]
    if (item) await page.operateGoods({ item, type: 'edit', index })
  }

  private async scanProducts(page: DocumentEditMixin, ...codes: string[]): Promise<void> {
    if (page.isScanFieldHidden) return
    // codes are only looked up while the lines are shown
    page.isHeaderShown = false
    for (const code of codes) {
      await page.scanGoods(code)
      // otherwise, the message about the next unknown code would also contain this one, but only on a fast machine
      overlay.unknownCodes = undefined
    }
  }
}

/** Creates the object that contains the rows and options of a picker, without showing the picker. */
function createPicker(component: Component, props: Props): Props | undefined {
  const { setup } = component as { setup?: (props: Props, context: object) => Props | (() => Props) }
  const context = { attrs: props, slots: {}, emit() {}, expose() {} }
  // components expect this context if they are used without a browser
  const app = createApp({}).provide(ssrContextKey, {})
  const state = app.runWithContext(() => setup?.(props, context))
  // `setup` returns either the component's variables, or the function that renders the picker
  return typeof state === 'function' ? state().props?.picker : state?.picker
}
