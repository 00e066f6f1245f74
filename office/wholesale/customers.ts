/** Endpoints for wholesale customers and their price plans. */

import {
  addOrganisationNames,
  type Customer,
  customerAreas,
  customers as customerRecords,
  customerStates,
  customerTypes,
  findPricePlan,
  isCustomerOf,
  pricePlans,
  settleTypes,
} from '../company/customers.ts'
import { findEmployee } from '../company/master.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { paginate } from '../protocol/search.ts'

const createOptions = (texts: Record<string, string>) => Object.entries(texts).map(([key, text]) => ({ key, text }))
const createOption = (texts: Record<string, string>, key: unknown) => ({ key, text: texts[String(key)] ?? '' })
const findName = (rows: readonly { id: string; name: string }[], id: unknown) => rows.find(row => row.id === id)?.name

/** Converts a customer to the format of the replies, without the password. */
function toReplyCustomer({ password: _, ...customer }: Customer): Row {
  const plan = findPricePlan(customer as Customer)
  return {
    ...customer,
    state: createOption(customerStates, customer.state),
    balanceMode: createOption(settleTypes, customer.balanceMode),
    typeName: findName(customerTypes, customer.typeId),
    employeeName: findEmployee(customer.employeeId)?.name,
    planName: plan?.name,
  }
}

/** Converts a customer to a row of a list. It also contains the price plan. */
function toListRow(customer: Customer): Row {
  const plan = findPricePlan(customer)
  return {
    ...toReplyCustomer(customer),
    planType: plan?.type,
    planAppoint: plan?.appoint,
    pointType: plan?.pointType,
    planDiscount: customer.discount,
    planLadder: plan?.ladder && JSON.stringify(plan.ladder),
  }
}

/** The condition for each search field. */
const filters: Record<string, (one: Customer, wanted: string) => boolean> = {
  keyword: ({ no, name, linker, phone }, word) => [no, name, linker, phone].some(text => String(text).includes(word)),
  typeId: ({ typeId }, wanted) => typeId === wanted,
  employeeId: ({ employeeId }, wanted) => employeeId === wanted,
  settleType: ({ balanceMode }, wanted) => balanceMode === wanted,
  state: ({ state }, wanted) => wanted.split(',').includes(state),
  orgId: isCustomerOf,
}

const isBetween = (value: unknown, min: number, max: number) => Number(value ?? 0) >= min && Number(value ?? 0) <= max

/**
 * Validates a customer that the app has sent, and converts it to a record. If the app hasn't sent a field, the record doesn't contain it,
 * even if it had a value before.
 */
function validateCustomer(sentCustomer: Row, id?: string): Customer {
  const { name, typeId, planId, balanceMode, settlePeriod, orgRange, organizationRelations } = sentCustomer
  if (!name) throw new RequestError('请输入客户名称')
  if (customerRecords().allRecords.some(one => one.name === name && one.id !== id))
    throw new RequestError(`客户【${name}】已存在`)
  if (!customerTypes.some(one => one.id === typeId)) throw new RequestError('客户类别不存在')
  if (!pricePlans.some(one => one.id === planId)) throw new RequestError('价格方案不存在')
  if (balanceMode === 'DATE' && !isBetween(settlePeriod, 1, 28)) throw new RequestError('结算日期必须为1-28')
  if (balanceMode === 'OTHER' && !isBetween(settlePeriod, 0, 30)) throw new RequestError('结算周期必须为0-30')
  const relations = ((organizationRelations as Row[] | undefined) ?? []).map(addOrganisationNames)
  if (Number(orgRange) !== 2 && (relations.length === 0 || relations.some(one => !one.merchantId)))
    throw new RequestError('机构不存在')
  const record: Row = { ...sentCustomer, settlePeriod: Number(settlePeriod) || 0, organizationRelations: relations }
  return record as Customer
}

const routes: Routes = {
  'GET wholesale/customers': ({ call: { params } }) => {
    const activeFilters = Object.entries(filters).filter(([field]) => params[field])
    const found = customerRecords().allRecords.filter(one =>
      activeFilters.every(([field, fits]) => fits(one, String(params[field]))),
    )
    return paginate(found.map(toListRow), params)
  },
  'GET wholesale/customers/queryTypes': () => customerTypes,
  'GET wholesale/customers/optionsData': () => ({ optionData: { settleTypes: createOptions(settleTypes) } }),

  /**
   * Returns the form for a new customer. With the setting {voucherType: "customers", settings: {customerAutoNo: false}}, users have to type
   * the customer's number.
   */
  'GET wholesale/customers/create': ({ desk }) => ({
    ...createForm(),
    ...getNumberSettings(desk.documents.settings.get('customers')),
  }),
  'GET wholesale/customers/:id/update': (_, id) => ({
    ...createForm(customerRecords().getById(id)),
    ...getNumberSettings(),
  }),
  'POST wholesale/customers/create': ({ call: { params }, desk }) => {
    const record = validateCustomer(params)
    const { id } = customerRecords().addRecord({ ...record, discount: 100, allAmount: 0, useId: 1, hasChain: 2 })
    const newCustomer = customerRecords().getById(id)
    customerRecords().replaceRecord({
      ...newCustomer,
      no: newCustomer.no || `K${id}`,
      createAt: desk.now().toISOString().slice(0, 10),
    })
    return new SuccessReply('新增成功', { id })
  },
  'PUT wholesale/customers/:id/update': ({ call: { params } }, id) => {
    const previousCustomer = customerRecords().getById(id)
    const { no, discount, allAmount, useId, hasChain, createAt, password } = previousCustomer
    const unchangedFields = { no, discount, allAmount, useId, hasChain, createAt }
    customerRecords().replaceRecord({
      ...validateCustomer(params, id),
      ...unchangedFields,
      password: params.password ?? password,
      id,
    })
    return new SuccessReply('修改成功')
  },
  'DELETE wholesale/customers/:id': (_, id) => {
    if (customerRecords().getById(id).hasChain === 1) throw new RequestError('客户已有业务往来，不能删除')
    customerRecords().deleteById(id)
    return null
  },

  'GET wholesale/customers/fetchCustomerPlan': ({ call: { params } }) => {
    const customer = customerRecords().getById(params.customerId)
    const plan = findPricePlan(customer)
    return {
      customer: {
        ...{ id: customer.id, discount: customer.discount, employeeId: customer.employeeId },
        employeeName: findEmployee(customer.employeeId)?.name,
      },
      plan: plan && {
        ...plan,
        type: { key: plan.type, text: plan.name },
        appoint: { key: plan.appoint, text: plan.name },
        pointType: { key: plan.pointType, text: '' },
        ladder: plan.ladder && JSON.stringify(plan.ladder),
      },
    }
  },
}

const getNumberSettings = (settings?: Row) => ({ settings: { customerAutoNo: true, ...settings } })
const createForm = (customer?: Customer) => ({
  formData: customer
    ? toReplyCustomer(customer)
    : {
        state: createOption(customerStates, 'NORMAL'),
        balanceMode: createOption(settleTypes, 'CASH'),
        settlePeriod: 0,
      },
  optionData: {
    ...{ state: createOptions(customerStates), settleTypes: createOptions(settleTypes), areaList: customerAreas },
    ...{ typeList: customerTypes, planList: pricePlans.map(({ id, name }) => ({ id, name })) },
  },
})

export const customers: ServerPart = { routes }
