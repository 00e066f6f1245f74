import { $http, type RequestData, type ResponseEnvelope, successByFlag } from '@/common/http'
import { getEnumKey } from '@/common/voucher'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import { type FormTab, RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import type { Option } from '@/select-model'
import { type Application, isAlreadyHandled, loadApplication } from './applications'
import { supplierTabs } from './supplier-rows'
import {
  type Area,
  type ChosenSupplier,
  confirmExistingSupplier,
  findSuppliersByName,
  getOptionText,
  isPaidByShare,
  priceBases,
  requestedSuppliers,
  type SupplierForm,
  toChosenSupplier,
} from './suppliers'

const paymentPeriods: Record<string, string> = { CASH: '0', WEEK: '7', MONTH: '30' }

/**
 * The form for creating the supplier that an application for a new product asks for. When the form closes, the callback receives the
 * created supplier, or nothing if the user hasn't saved.
 */
export class SupplierEdit extends RecordEdit<SupplierForm> {
  protected readonly path = 'base/suppliers'
  options: {
    types?: Option[]
    settleTypes?: Option[]
    areaList?: Area[]
    states?: Option[]
    autoSupplierNo?: unknown
  } = {}

  constructor(
    private readonly application: Application,
    private readonly end: (supplier?: ChosenSupplier) => void,
  ) {
    super({ query: {}, onLeave: new Set() })
  }

  get tabs(): readonly FormTab<SupplierEdit>[] {
    return supplierTabs(this)
  }

  protected fillForm({ formData, optionData }: RecordReply<SupplierForm>): void {
    const { supplierName, supplierType, supplierLinker, supplierPhone, supplierAddress } = this.application
    this.options = parseSettings(optionData)
    const form: SupplierForm = flattenEnums({ ...formData }) as SupplierForm
    Object.assign(form, { spell: '', state: 'NORMAL', name: supplierName, type: getEnumKey(supplierType) || form.type })
    Object.assign(form, { linker: supplierLinker, phone: supplierPhone, address: supplierAddress })
    for (const field of ['purchasePrice', 'storeInPrice', 'storeOutPrice']) {
      form[`${field}Text`] = getOptionText(priceBases, form[field])
    }
    const { types, settleTypes, states } = this.options
    form.balanceModeName = getOptionText(settleTypes, form.balanceMode)
    form.typeText = getOptionText(types, form.type)
    form.stateText = getOptionText(states, form.state)
    this.form = form
    const { typed } = requestedSuppliers.get(this.application)
    if (typed) super.set(typed)
  }

  /** Also stores the values on the phone, so that the user can continue with them even if the app is closed. */
  override set(fields: Partial<SupplierForm>): void {
    super.set(fields)
    const { typed } = requestedSuppliers.get(this.application)
    requestedSuppliers.update(this.application, { typed: { ...typed, ...fields } })
  }

  // ---- choices ----

  /**
   * Returns the fields that change with the supplier's type. Suppliers who get a share of the sales can't be paid immediately, so they are
   * paid weekly instead.
   */
  changeType({ key, text }: Option): Partial<SupplierForm> {
    const mustPayWeekly = isPaidByShare(key) && this.form.balanceMode === 'CASH'
    const weeklyPayment = {
      balanceMode: 'WEEK',
      balanceModeName: getOptionText(this.options.settleTypes, 'WEEK'),
      settlePeriod: 7,
    }
    return { type: key, typeText: text, ...(mustPayWeekly && weeklyPayment) }
  }
  changeBalanceMode({ key = '', text }: Option): Partial<SupplierForm> {
    return { balanceMode: key, balanceModeName: text, settlePeriod: paymentPeriods[key] ?? '1' }
  }

  // ---- saving ----

  protected override findError(): ValidationError | undefined {
    const { name, type, balanceMode, areaId } = this.form
    if (!name) return ['请输入供应商名称', 'name']
    if (!type) return ['请选择供应商类型', 'typeText']
    if (!balanceMode) return ['请选择结算方式', 'balanceModeName']
    if (!areaId) return ['请选择区域', 'areaName']
    return undefined
  }

  protected override async confirmBeforeSave(): Promise<boolean> {
    const now = await loadApplication(this.application)
    return now !== undefined && !isAlreadyHandled(now)
  }

  /**
   * Saves the supplier. If an earlier save had no response, first looks for the supplier that it may have created, and uses this supplier
   * instead of creating a second one. If the user has changed the name since then, asks first.
   */
  protected override async confirmSave(): Promise<void> {
    const name = this.form.name ?? ''
    if (this.unconfirmed) {
      const sentName = requestedSuppliers.get(this.application).name ?? name
      const rows = await findSuppliersByName(sentName)
      if (!rows) return
      const [created] = rows
      if (created && (sentName === name || (await confirmExistingSupplier(sentName)))) {
        this.finish(toChosenSupplier(created))
        return
      }
      this.unconfirmed = false
    }
    requestedSuppliers.update(this.application, { name })
    await super.confirmSave()
  }

  protected override send(body: RequestData): Promise<ResponseEnvelope> {
    return successByFlag($http.post(this.address, body))
  }

  protected override async handleSaved({ message, content }: ResponseEnvelope): Promise<void> {
    const { name = '', type: key = '', typeText: text = '' } = this.form
    const { id } = (content ?? {}) as { id?: string }
    const [found] = id ? [] : ((await findSuppliersByName(name)) ?? [])
    this.unconfirmed = !id && !found
    if (this.unconfirmed) return
    toastSuccess(message)
    this.finish(found ? toChosenSupplier(found) : { supplierId: id, supplierName: name, supplierType: { key, text } })
  }

  private finish(supplier: ChosenSupplier): void {
    const { supplierId: id, supplierName: name = '' } = supplier
    requestedSuppliers.update(this.application, { id, name, typed: undefined })
    this.end(supplier)
  }

  protected override closeAndKeepDraft(): void {
    this.end()
  }
  protected override leave(): void {
    requestedSuppliers.update(this.application, { typed: undefined })
    this.end()
  }
}
