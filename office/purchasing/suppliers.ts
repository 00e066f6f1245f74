/** Endpoints for creating suppliers. New suppliers then appear in all pickers. */

import { getCatalogue, type Supplier } from '../company/catalogue.ts'
import { balanceModes, getAllSuppliers, supplierStates, supplierTypes } from '../company/master.ts'
import { findOption } from '../company/records.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'

const areas = ['城北', '城南', '外省', '旧区'].map((name, i) => ({
  ...{ id: String(601 + i), name },
  state: supplierStates[i === 3 ? 1 : 0]!,
}))

const template = {
  ...{ no: '', name: '', type: supplierTypes[0], state: supplierStates[0], balanceMode: balanceModes[0] },
  ...{ settlePeriod: 0, deliveryPeriod: 3, purchasePrice: 'NEW_PURCHASE_PRICE', storeInPrice: 'NEW_PURCHASE_PRICE' },
  storeOutPrice: 'STOCK_COST',
}

const isBetween = (value: unknown, min: number, max: number) => Number(value) >= min && Number(value) <= max

function checkSupplier(supplier: Row): void {
  const { name, areaId, balanceMode, settlePeriod } = supplier
  if (!name) throw new RequestError('请输入供应商名称')
  if (getAllSuppliers().some(one => one.name === name)) throw new RequestError(`供应商【${name}】已存在`)
  if (areas.find(({ id }) => id === areaId)?.state.key !== 'NORMAL')
    throw new RequestError(areaId ? '区域不存在或已停用' : '请选择区域')
  if (balanceMode === 'DATE' && !isBetween(settlePeriod, 1, 28)) throw new RequestError('结算日期必须为1-28')
  if (balanceMode === 'OTHER' && !isBetween(settlePeriod, 1, 1000)) throw new RequestError('结算周期必须为1-1000天')
  const rates = ['pointVal', 'specialPointVal', 'vipPointVal', 'wholesalePointVal1']
  if (rates.some(rate => !isBetween(supplier[rate] ?? 0, 0, 100))) throw new RequestError('扣率必须为0-100')
}

const routes: Routes = {
  /**
   * Returns the form for a new supplier. With the setting {voucherType: "suppliers", settings: {autoSupplierNo: false}}, users have to type
   * the supplier's number.
   */
  'GET base/suppliers/create': ({ desk }) => ({
    formData: template,
    optionData: {
      ...{ types: supplierTypes, settleTypes: balanceModes, areaList: areas, states: supplierStates },
      ...{ autoSupplierNo: true, ...desk.documents.settings.get('suppliers') },
    },
  }),
  'POST base/suppliers/create': ({ call: { params }, desk }) => {
    checkSupplier(params)
    const isTyped = desk.documents.settings.get('suppliers')?.autoSupplierNo === false
    const id = getCatalogue().createId()
    const no = isTyped ? String(params.no ?? '') : `G${id}`
    if (no.length < 3 || no.length > 8) throw new RequestError('请输入3-8位的供应商编号')
    if (getAllSuppliers().some(one => one.no === no)) throw new RequestError(`供应商编号【${no}】已存在`)
    getCatalogue().suppliers.addEntry({
      ...{ storeInPrice: '', storeOutPrice: '', linker: '', phone: '' },
      ...params,
      ...{ id, no, settlePeriod: Number(params.settlePeriod) || 0 },
      type: findOption(supplierTypes, params.type),
      state: findOption(supplierStates, params.state),
      balanceMode: findOption(balanceModes, params.balanceMode),
    } as Supplier)
    return new SuccessReply('保存成功', { id })
  },
}

export const suppliers: ServerPart = { routes }
