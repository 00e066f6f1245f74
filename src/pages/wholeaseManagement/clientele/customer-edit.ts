import type { RequestData, ResponseEnvelope } from '@/common/http'
import { isSameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { getUserInfo } from '@/common/session'
import { type EnumValue, getEnumKey } from '@/common/voucher'
import { getAllOrganisationsWarning } from '@/forms/form-row'
import { parseSettings } from '@/forms/reply-fields'
import { ask, openDialog } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import { type NamedRow, type OrganisationRow, SelectOrganisations } from '@/select-model'
import { createCustomerTabs } from './customer-rows'

/**
 * An organisation that sells to the customer. Organisations of a saved customer have the fields `merchantId`, `merchantName` and
 * `merchantNo`. Organisations from a picker have `id`, `name` and `no` instead.
 */
interface SellingOrganisation extends Partial<Pick<OrganisationRow, 'id' | 'no' | 'name' | 'merchantId'>> {
  merchantName?: string
  merchantNo?: string
  linker?: string
  phone?: string
}

/** The fields of a wholesale customer that are used in code. Others, such as `phone`, only appear in the rows of the form. */
export interface CustomerForm {
  id?: string
  no?: string
  name?: string
  typeId?: string
  areaId?: string
  areaName?: string
  planId?: string
  planName?: string
  orgId?: string
  account?: string
  locationLock?: unknown
  state?: string
  balanceMode?: string
  settlePeriod?: Numeric
  payType?: string
  organizationRelations?: readonly SellingOrganisation[]
  /** Which organisations sell to the customer: 1 for those in `organizationRelations`, 2 for all. */
  orgRange?: Numeric
}

export interface CustomerOptions {
  state?: readonly EnumValue[]
  settleTypes?: readonly EnumValue[]
  areaList?: readonly NamedRow[]
  typeList?: readonly NamedRow[]
  planList?: readonly NamedRow[]
}

const createOrganisation = (id: string | undefined, organisation: SellingOrganisation) => ({
  linker: organisation.linker,
  phone: organisation.phone,
  id: id ?? '',
  name: organisation.name ?? organisation.merchantName ?? '',
  no: organisation.no ?? organisation.merchantNo ?? '',
})
type Organisation = ReturnType<typeof createOrganisation>

const convertSavedOrganisation = (organisation: SellingOrganisation): Organisation =>
  createOrganisation(organisation.merchantId ?? organisation.id, organisation)

/** The values of `orgRange`. */
const CHOSEN_ORGANISATIONS = 1
const ALL_ORGANISATIONS = 2

/** The editor for wholesale customers. */
export class CustomerEdit extends RecordEdit<CustomerForm> {
  protected readonly recordsPath = 'wholesale/customers'
  options: CustomerOptions = {}
  /** Whether the server assigns the customer numbers. Otherwise the user has to enter them. */
  autoNo = false
  /** Whether the customer already had an account when the form was loaded. If so, the account's name can't be changed. */
  hasAccount = false
  /** Whether all organisations sell to the customer. Otherwise, only those in `merchants` do. */
  hasAll = true
  merchants: readonly Organisation[] = []

  get tabs() {
    return createCustomerTabs(this)
  }
  override get valuesOutsideForm() {
    const { hasAll, merchants } = this
    return { hasAll, merchants }
  }
  private get orgRange(): number {
    return this.hasAll ? ALL_ORGANISATIONS : CHOSEN_ORGANISATIONS
  }
  /** Leaves out the individually chosen organisations while `hasAll` is true, because the next save removes them anyway. */
  protected override get valuesCheckedForChanges(): object {
    return {
      ...super.valuesCheckedForChanges,
      orgRange: this.orgRange,
      merchants: this.hasAll ? [] : this.merchants.map(({ id }) => id),
    }
  }

  /** Fills the form with the loaded customer. A new customer gets the first price plan and the default organisations. */
  protected fillForm({ formData = {}, optionData = {}, settings }: RecordReply<CustomerForm>) {
    this.options = { ...this.options, ...optionData }
    this.autoNo = Boolean(parseSettings(settings).customerAutoNo)
    this.hasAccount = Boolean(formData.account)

    const area = this.options.areaList?.find(({ id }) => isSameId(id, formData.areaId))
    this.form = {
      ...formData,
      areaName: area?.name ?? formData.areaName,
      state: getEnumKey(formData.state),
      balanceMode: getEnumKey(formData.balanceMode),
    }
    // either all organisations sell to the customer, or only those in `merchants`
    this.hasAll = toNumber(formData.orgRange) === ALL_ORGANISATIONS
    this.merchants = (formData.organizationRelations ?? []).map(convertSavedOrganisation)

    if (this.isNew) {
      this.setDefaultPlan()
      this.setDefaultOrganisations()
    }
  }

  private setDefaultPlan() {
    const [firstPlan] = this.options.planList ?? []
    if (firstPlan && !this.form.planId) {
      Object.assign(this.form, { planId: firstPlan.id, planName: firstPlan.name })
    }
  }

  /** The organisations that a new customer has by default. The user didn't choose them, so they can be removed without asking. */
  private defaultMerchants: readonly Organisation[] = []
  /** Whether `merchants` contains organisations that the user has chosen. */
  private get hasChosenOrganisations(): boolean {
    return this.merchants.some(({ id }) => !this.defaultMerchants.some(merchant => isSameId(merchant.id, id)))
  }
  /** Sets the organisations of a new customer: all if the user works for all, the user's own if there is only one, otherwise none. */
  private setDefaultOrganisations() {
    const { orgRange, orgList } = getUserInfo()
    const own = Array.isArray(orgList) ? (orgList as SellingOrganisation[]) : []
    this.hasAll = Number(orgRange) !== CHOSEN_ORGANISATIONS
    this.merchants = !this.hasAll && own.length === 1 ? own.map(convertSavedOrganisation) : []
    this.defaultMerchants = this.merchants
  }

  /** Switches between all and chosen organisations. Asks before switching to all, because the next save then deletes the chosen ones. */
  async setHasAllOrganisations(hasAll: boolean) {
    const isSwitchingToAll = hasAll && !this.hasAll
    if (isSwitchingToAll && this.hasChosenOrganisations) {
      const isConfirmed = await ask(`${getAllOrganisationsWarning(this.merchants)}，是否继续?`)
      if (!isConfirmed) return
    }

    this.hasAll = hasAll
    this.hasUnsavedChanges = true
  }

  /** Lets the user choose the organisations that sell to the customer. */
  async selectOrganisations() {
    const chosenRows = await openDialog(SelectOrganisations, {
      query: { subOrg: 1 },
      chosen: this.merchants,
      getKey: ({ id }) => id,
    })
    if (!chosenRows) return

    this.merchants = chosenRows.map(row => createOrganisation(row.id, row))
    this.hasUnsavedChanges = true
  }

  protected override findFormError(): ValidationError | undefined {
    const { no, name, typeId, planId, balanceMode, settlePeriod } = this.form
    const { autoNo: isNumberAutomatic, hasAll: isForAllOrganisations, merchants: organisations } = this
    if (!no && !isNumberAutomatic) return { message: '请输入编号', field: 'no' }
    if (!isForAllOrganisations && organisations.length === 0) return { message: '请选择机构', field: 'orgRange' }
    if (!name) return { message: '请输入客户名称', field: 'name' }
    if (!typeId) return { message: '请选择客户类别', field: 'typeName' }
    if (!planId) return { message: '请选择价格方案', field: 'planName' }

    const period = toNumber(settlePeriod)
    if (balanceMode === 'DATE' && (period < 1 || period > 28)) {
      return { message: '结算日期为1~28,请重新输入', field: 'settlePeriod' }
    }
    if (balanceMode === 'OTHER' && (period < 0 || period > 30)) {
      return { message: '结算周期为0~30,请重新输入', field: 'settlePeriod' }
    }
    return undefined
  }

  protected override createRequestBody(): RequestData {
    const organisations = this.hasAll ? [] : this.merchants
    const organizationRelations = organisations.map(({ id, name, linker, phone }) => ({ id, name, linker, phone }))
    return { ...this.form, orgRange: this.orgRange, organizationRelations }
  }

  protected override async finishSuccessfulSave({ message }: ResponseEnvelope) {
    toastSuccess(message || '保存成功')
    this.closeAndDeleteDraft()
  }
}
