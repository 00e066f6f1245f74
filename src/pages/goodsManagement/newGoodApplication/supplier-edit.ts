import { $http, judgeBySuccessField, type RequestData, type ResponseEnvelope } from '@/common/http'
import { getEnumKey } from '@/common/voucher'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import { type FormTab, RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import type { Option } from '@/select-model'
import { type GoodsApplication, loadProductApplication, warnIfProductApplicationProcessed } from './applications'
import { createSupplierTabs } from './supplier-rows'
import {
  askToUseExistingSupplier,
  type ChosenSupplier,
  findSuppliersWithNameOrShowError,
  getOptionText,
  isPaidBySalesShare,
  priceBases,
  requestedSuppliers,
  type SupplierArea,
  type SupplierRecord,
  toChosenSupplier,
} from './suppliers'

const paymentPeriodsInDays: Record<string, string> = { CASH: '0', WEEK: '7', MONTH: '30' }

/**
 * The form for creating a supplier that was requested in a product application. When the form closes, the callback receives the created
 * supplier, or nothing if the user hasn't saved.
 */
export class SupplierEdit extends RecordEdit<SupplierRecord> {
  protected readonly recordsPath = 'base/suppliers'
  options: {
    types?: Option[]
    settleTypes?: Option[]
    areaList?: SupplierArea[]
    states?: Option[]
    autoSupplierNo?: unknown
  } = {}

  constructor(
    private readonly application: GoodsApplication,
    private readonly onClose: (supplier?: ChosenSupplier) => void,
  ) {
    super({ query: {}, onLeave: new Set() })
  }

  get tabs(): readonly FormTab<SupplierEdit>[] {
    return createSupplierTabs(this)
  }

  /** Fills in the form with the server's defaults, the store's request, and what the user has typed before the app was closed. */
  protected fillForm({ formData, optionData }: RecordReply<SupplierRecord>): void {
    // besides the options of the form's rows, `optionData` contains the setting `autoSupplierNo`
    this.options = parseSettings(optionData)
    this.form = this.createFormFromRequest({ ...formData })

    const { typed: typedValues } = requestedSuppliers.getStoredSupplier(this.application)
    // unlike `this.setFields`, this doesn't store the values on the phone again
    if (typedValues) super.setFields(typedValues)
  }
  /** Returns the server's defaults for a new supplier, combined with what the store has requested. */
  private createFormFromRequest(defaults: SupplierRecord): SupplierRecord {
    const { application } = this
    const form = flattenEnums(defaults) as SupplierRecord
    Object.assign(form, {
      spell: '',
      state: 'NORMAL',
      name: application.supplierName,
      type: getEnumKey(application.supplierType) || form.type,
      linker: application.supplierLinker,
      phone: application.supplierPhone,
      address: application.supplierAddress,
    })
    this.addOptionTexts(form)
    return form
  }
  /** For each chosen option, such as the supplier's type, adds the text that the form shows. */
  private addOptionTexts(form: SupplierRecord): void {
    // despite their names, these fields say which price applies, such as that of the last purchase
    for (const field of ['purchasePrice', 'storeInPrice', 'storeOutPrice']) {
      form[`${field}Text`] = getOptionText(priceBases, form[field])
    }
    const { types, settleTypes, states } = this.options
    form.balanceModeName = getOptionText(settleTypes, form.balanceMode)
    form.typeText = getOptionText(types, form.type)
    form.stateText = getOptionText(states, form.state)
  }

  /** Also stores the values on the phone, so that the user can continue with them even if the app is closed. */
  override setFields(fields: Partial<SupplierRecord>): void {
    super.setFields(fields)
    const { typed } = requestedSuppliers.getStoredSupplier(this.application)
    requestedSuppliers.updateStoredSupplier(this.application, { typed: { ...typed, ...fields } })
  }

  // ---- choices ----

  /**
   * Returns the fields that change with the supplier's type. Suppliers who get a share of the sales can't be paid immediately, so they are
   * paid weekly instead.
   */
  changeType({ key, text }: Option): Partial<SupplierRecord> {
    const mustPayWeekly = isPaidBySalesShare(key) && this.form.balanceMode === 'CASH'
    if (!mustPayWeekly) return { type: key, typeText: text }
    const balanceModeName = getOptionText(this.options.settleTypes, 'WEEK')
    return { type: key, typeText: text, balanceMode: 'WEEK', balanceModeName, settlePeriod: 7 }
  }
  changeBalanceMode({ key = '', text }: Option): Partial<SupplierRecord> {
    return { balanceMode: key, balanceModeName: text, settlePeriod: paymentPeriodsInDays[key] ?? '1' }
  }

  // ---- saving ----

  protected override findFormError(): ValidationError | undefined {
    const { name, type, balanceMode, areaId } = this.form
    if (!name) return { message: '请输入供应商名称', field: 'name' }
    if (!type) return { message: '请选择供应商类型', field: 'typeText' }
    if (!balanceMode) return { message: '请选择结算方式', field: 'balanceModeName' }
    if (!areaId) return { message: '请选择区域', field: 'areaName' }
    return undefined
  }

  /** Loads the product application again, because a colleague may have approved or rejected it. The supplier isn't needed then. */
  protected override async ensureReadyToSave(): Promise<boolean> {
    const loaded = await loadProductApplication(this.application)
    if (!loaded) return false
    return !warnIfProductApplicationProcessed(loaded.application)
  }

  /** Creates the supplier, unless an earlier save without a clear response has already done so. */
  protected override async confirmSave(): Promise<void> {
    const name = this.form.name ?? ''
    if (this.isCreationUnconfirmed) {
      const lastSentName = requestedSuppliers.getStoredSupplier(this.application).name ?? name
      const suppliers = await findSuppliersWithNameOrShowError(lastSentName)
      if (!suppliers) return

      const [existingSupplier] = suppliers
      // if the user has changed the name since, they may want another supplier
      const isNameUnchanged = name === lastSentName
      if (existingSupplier && (isNameUnchanged || (await askToUseExistingSupplier(lastSentName)))) {
        this.closeWithSupplier(toChosenSupplier(existingSupplier))
        return
      }
      this.isCreationUnconfirmed = false
    }

    // if this save gets no clear response, the next one looks for a supplier with this name
    requestedSuppliers.updateStoredSupplier(this.application, { name })
    await super.confirmSave()
  }

  protected override sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    return judgeBySuccessField($http.post(this.requestPath, body))
  }

  protected override async finishSuccessfulSave({ message, content }: ResponseEnvelope): Promise<void> {
    const { id } = (content ?? {}) as { id?: string }
    const supplier = await this.findCreatedSupplier(id)
    this.isCreationUnconfirmed = !supplier
    if (!supplier) return
    toastSuccess(message)
    this.closeWithSupplier(supplier)
  }
  /** Returns the supplier that the server has created. If the response contained no id, looks up the supplier by its exact name. */
  private async findCreatedSupplier(id: string | undefined): Promise<ChosenSupplier | undefined> {
    const { name = '', type = '', typeText = '' } = this.form
    if (id) return { supplierId: id, supplierName: name, supplierType: { key: type, text: typeText } }

    const suppliersWithName = await findSuppliersWithNameOrShowError(name)
    const createdSupplier = suppliersWithName?.[0]
    return createdSupplier && toChosenSupplier(createdSupplier)
  }

  private closeWithSupplier(supplier: ChosenSupplier): void {
    const { supplierId, supplierName = '' } = supplier
    requestedSuppliers.updateStoredSupplier(this.application, { id: supplierId, name: supplierName, typed: undefined })
    this.onClose(supplier)
  }

  protected override closeAndKeepDraft(): void {
    this.onClose()
  }
  protected override closeAndDeleteDraft(): void {
    requestedSuppliers.updateStoredSupplier(this.application, { typed: undefined })
    this.onClose()
  }
}
