/** Applications: requests of stores to add a new product. */

import {
  appendCheckDigit,
  findCategory,
  getCurrentGoods,
  goodsTypes,
  hasBarcode,
  initialGoods,
} from '../company/goods.ts'
import { findOrganisation, findSupplier, organisations, suppliers, supplierTypes } from '../company/master.ts'
import { findOption } from '../company/records.ts'
import type { User } from '../company/users.ts'
import type { Desk, RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { Records } from '../protocol/records.ts'
import { paginate } from '../protocol/search.ts'
import { addDays, formatTime } from '../protocol/time.ts'

export interface Application extends Row {
  id: string
  checkState: 'NO' | 'SUCCESS' | 'FAIL'
}

const texts = { NO: '未处理', SUCCESS: '已通过', FAIL: '已驳回' }
const checkStates = Object.entries(texts).map(([key, text]) => ({ key, text }))
const types = Object.values(goodsTypes)

const exampleNames = '海苔肉松卷 冻干草莓 气泡柠檬水 低糖酸奶块 黑芝麻丸 手工米线 竹纤维抹布 香茅洗手液'.split(' ')

/**
 * Creates example applications from today and from earlier days, in every state. Every other one contains a supplier that doesn't exist
 * yet.
 */
const createExampleApplications = (now: Date): Application[] =>
  exampleNames.map((name, i): Application => {
    const { categoryId, categoryName } = initialGoods[i * 7]!
    const supplier = i % 2 ? undefined : suppliers[i]
    const org = organisations[i % 3]!
    const checkState = i === 5 ? 'SUCCESS' : i === 4 ? 'FAIL' : 'NO'
    const createAt = formatTime(i < 6 ? now : addDays(now, -i))
    return {
      ...{ id: String(6001 + i), name, goodsType: 'NORMAL', goodsSpec: '200g', unit: '袋', qualityPeriod: 180 },
      // another product already has the barcode of the last application
      code: i === exampleNames.length - 1 ? initialGoods[0]!.code : appendCheckDigit(`6958${10000000 + i}`),
      ...{ categoryId, categoryName, purchasePrice: 4 + i, price: 6.5 + i, img: '' },
      ...{ addSupplierType: supplier ? 0 : 1, supplierId: supplier?.id ?? '', pointVal: 0 },
      ...{ supplierName: supplier?.name ?? `新农${name}厂`, supplierType: supplier?.type.key ?? 'NORMAL' },
      ...{ supplierLinker: '赵敏', supplierPhone: `1390000${1000 + i}`, supplierAddress: '杭州市临平区兴业路6号' },
      ...{ orgId: org.id, orgName: org.name, operatorName: '林晓燕', createAt, checkState, rejectReason: '' },
      ...(checkState !== 'NO' && { checkName: '王建国', checkTime: createAt }),
      ...(checkState === 'FAIL' && { rejectReason: '已有同类商品' }),
    }
  })

const applicationRecords = defineDeskState(now => new Records('新品申请', createExampleApplications(now)))

/** Finds an application. Throws if it was already accepted or rejected, for example by another user. */
export function getOpenApplication(id: unknown): Application {
  const found = applicationRecords().getById(id)
  if (found.checkState !== 'NO') throw new RequestError(`新品申请【${found.name}】${texts[found.checkState]}`)
  return found
}

function saveDecision(
  desk: Desk,
  id: unknown,
  { employeeName: checkName }: User,
  decision: Partial<Application>,
): void {
  const found = getOpenApplication(id)
  applicationRecords().replaceRecord({ ...found, checkName, checkTime: formatTime(desk.now()), ...decision })
}
export const acceptApplication = (desk: Desk, id: unknown, user: User, goodsId: string): void =>
  saveDecision(desk, id, user, { checkState: 'SUCCESS', goodsId })

const toReplyApplication = (application: Application): Row => ({
  ...application,
  goodsType: findOption(types, application.goodsType),
  supplierType: findOption(supplierTypes, application.supplierType),
  checkState: findOption(checkStates, application.checkState),
})

const createEditorContent = (formData: Row) => ({
  optionData: { goodsTypes: types, supplierType: supplierTypes },
  formData,
})

function saveApplication({ call, desk, user }: RequestContext, previousApplication?: Application): SuccessReply {
  const sentFields = call.body as Row
  const { code, name, goodsSpec, unit, categoryId, supplierId, supplierName, addSupplierType = 0 } = sentFields
  const needed = { 条码: code, 名称: name, 规格: goodsSpec, 单位: unit }
  const missing = Object.entries(needed).find(([, value]) => !value)
  if (missing) throw new RequestError(`请输入${missing[0]}`)
  if (categoryId && !findCategory(categoryId)) throw new RequestError('商品类别不存在或已被删除')
  if (Number(addSupplierType) ? !supplierName : !findSupplier(supplierId)) throw new RequestError('请选择供应商')
  const goodsWithCode = getCurrentGoods().find(one => hasBarcode(one, String(code)))
  if (goodsWithCode) throw new RequestError(`条码【${code}】已被商品【${goodsWithCode.name}】使用`)
  const otherApplications = applicationRecords().allRecords.filter(
    one => one.id !== previousApplication?.id && one.checkState === 'NO',
  )
  if (otherApplications.some(one => one.code === code)) throw new RequestError(`条码【${code}】已有新品申请`)
  const { operatorName, createAt, orgId, orgName } = previousApplication ?? {
    ...{ operatorName: user.employeeName, createAt: formatTime(desk.now()) },
    ...{ orgId: user.orgId, orgName: findOrganisation(user.orgId)?.name },
  }
  const application = {
    ...{ ...sentFields, addSupplierType: Number(addSupplierType), operatorName, createAt, orgId, orgName },
    // saving a rejected application submits it again
    ...{ checkState: 'NO' as const, rejectReason: '', checkName: '', checkTime: '' },
  }
  if (previousApplication) applicationRecords().replaceRecord({ ...application, id: previousApplication.id })
  else applicationRecords().addRecord(application)
  return new SuccessReply('保存成功')
}

function getChangeableApplication(id: unknown): Application {
  const found = applicationRecords().getById(id)
  if (found.checkState === 'SUCCESS') throw new RequestError('新品申请已通过，不能修改或删除')
  return found
}

const routes: Routes = {
  'GET goods/applyGoods': ({ call: { params } }) => {
    const { keyword = '', orgId, goodsType, state } = params
    const from = String(params['search.create_at_gte'] ?? '')
    const to = String(params['search.create_at_lte'] ?? '9')
    const found = applicationRecords().allRecords.filter(
      one =>
        `${one.code} ${one.name}`.includes(String(keyword)) &&
        (!orgId || one.orgId === orgId) &&
        (!goodsType || one.goodsType === goodsType) &&
        (!state || one.checkState === state) &&
        String(one.createAt) >= from &&
        String(one.createAt) <= to,
    )
    found.sort((a, b) => String(b.createAt).localeCompare(String(a.createAt)))
    return paginate(found.map(toReplyApplication), params)
  },
  'GET goods/applyGoods/optionData': () => ({ checkStates, goodsTypes: types }),
  'GET goods/applyGoods/create': () => createEditorContent({}),
  'GET goods/applyGoods/:id/update': (_, id) =>
    createEditorContent(toReplyApplication(applicationRecords().getById(id))),
  'POST goods/applyGoods/create': context => saveApplication(context),
  'PUT goods/applyGoods/:id/update': (context, id) => saveApplication(context, getChangeableApplication(id)),
  'GET goods/applyGoods/reject': ({ call: { params }, desk, user }) => {
    const { ids, rejectReason } = params
    if (!rejectReason) throw new RequestError('请输入驳回原因')
    for (const id of String(ids).split(',')) saveDecision(desk, id, user, { checkState: 'FAIL', rejectReason })
    return null
  },
  'DELETE goods/applyGoods/:id': (_, id) => {
    applicationRecords().deleteById(getChangeableApplication(id).id)
    return null
  },
}

export const applications: ServerPart = { routes }
