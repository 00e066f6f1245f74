import { $http, bySuccess, type Parameters, type ResponseEnvelope } from '@/common/http'
import { keyOf } from '@/common/voucher'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { toastSuccess } from '@/platform/overlay'
import { type FormTab, RecordEdit, type RecordReply, type Refusal } from '@/records/record-edit'
import type { Option } from '@/select-model'
import { type Application, isDecided, loadApplication } from './applications'
import { supplierTabs } from './supplier-rows'
import {
  type Area,
  agreesToExisting,
  askedSuppliers,
  type ChosenSupplier,
  chosen,
  priceBases,
  type SupplierForm,
  sharesSales,
  suppliersNamed,
  textOf,
} from './suppliers'

const periods: Record<string, string> = { CASH: '0', WEEK: '7', MONTH: '30' }

/** The form in which the user creates the supplier that an application asks for. After the save, it passes the supplier to `end`. */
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

  protected take({ formData, optionData }: RecordReply<SupplierForm>): void {
    const { supplierName, supplierType, supplierLinker, supplierPhone, supplierAddress } = this.application
    this.options = parseSettings(optionData)
    const form: SupplierForm = flattenEnums({ ...formData }) as SupplierForm
    Object.assign(form, { spell: '', state: 'NORMAL', name: supplierName, type: keyOf(supplierType) || form.type })
    Object.assign(form, { linker: supplierLinker, phone: supplierPhone, address: supplierAddress })
    for (const field of ['purchasePrice', 'storeInPrice', 'storeOutPrice']) {
      form[`${field}Text`] = textOf(priceBases, form[field])
    }
    const { types, settleTypes, states } = this.options
    form.balanceModeName = textOf(settleTypes, form.balanceMode)
    form.typeText = textOf(types, form.type)
    form.stateText = textOf(states, form.state)
    this.form = form
    const { typed } = askedSuppliers.of(this.application)
    if (typed) super.set(typed)
  }

  /** Also stores the values on the phone, so that the user can continue with them even if the app was closed in between. */
  override set(fields: Partial<SupplierForm>): void {
    super.set(fields)
    const { typed } = askedSuppliers.of(this.application)
    askedSuppliers.keep(this.application, { typed: { ...typed, ...fields } })
  }

  // ---- choices ----

  /**
   * Returns the fields that change with the supplier's type. Suppliers who are paid by a share of the sales can't be paid immediately, so
   * they are paid weekly instead.
   */
  changeType({ key, text }: Option): Partial<SupplierForm> {
    const weekly = sharesSales(key) && this.form.balanceMode === 'CASH'
    const week = { balanceMode: 'WEEK', balanceModeName: textOf(this.options.settleTypes, 'WEEK'), settlePeriod: 7 }
    return { type: key, typeText: text, ...(weekly && week) }
  }
  changeBalanceMode({ key = '', text }: Option): Partial<SupplierForm> {
    return { balanceMode: key, balanceModeName: text, settlePeriod: periods[key] ?? '1' }
  }

  // ---- saving ----

  protected override refusal(): Refusal | undefined {
    const { name, type, balanceMode, areaId } = this.form
    if (!name) return ['请输入供应商名称', 'name']
    if (!type) return ['请选择供应商类型', 'typeText']
    if (!balanceMode) return ['请选择结算方式', 'balanceModeName']
    if (!areaId) return ['请选择区域', 'areaName']
    return undefined
  }

  protected override async agrees(): Promise<boolean> {
    const now = await loadApplication(this.application)
    return now !== undefined && !isDecided(now)
  }

  /**
   * Saves the supplier. If there was no response to an earlier save, this method first checks whether that save created the supplier. If
   * so, it uses that one instead of creating another. If the user has changed the name since, they are asked first.
   */
  protected override async confirmSave(): Promise<void> {
    const name = this.form.name ?? ''
    if (this.unconfirmed) {
      const sent = askedSuppliers.of(this.application).name ?? name
      const rows = await suppliersNamed(sent)
      if (!rows) return
      const [made] = rows
      if (made && (sent === name || (await agreesToExisting(sent)))) {
        this.done(chosen(made))
        return
      }
      this.unconfirmed = false
    }
    askedSuppliers.keep(this.application, { name })
    await super.confirmSave()
  }

  protected override send(body: Parameters): Promise<ResponseEnvelope> {
    return bySuccess($http.post(this.address, body))
  }

  protected override async accepted({ message, content }: ResponseEnvelope): Promise<void> {
    const { name = '', type: key = '', typeText: text = '' } = this.form
    const { id } = (content ?? {}) as { id?: string }
    const [found] = id ? [] : ((await suppliersNamed(name)) ?? [])
    this.unconfirmed = !id && !found
    if (this.unconfirmed) return
    toastSuccess(message)
    this.done(found ? chosen(found) : { supplierId: id, supplierName: name, supplierType: { key, text } })
  }

  private done(supplier: ChosenSupplier): void {
    const { supplierId: id, supplierName: name = '' } = supplier
    askedSuppliers.keep(this.application, { id, name, typed: undefined })
    this.end(supplier)
  }

  protected override putAside(): void {
    this.end()
  }
  protected override leave(): void {
    askedSuppliers.keep(this.application, { typed: undefined })
    this.end()
  }
}
