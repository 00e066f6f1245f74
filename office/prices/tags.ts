/** Price tags: the templates for printing them, and the documents that list their products. */

import { findGoods } from '../company/goods.ts'
import { getCurrentPrices } from '../company/records.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { paginate } from '../protocol/search.ts'

const createElement = (code: string, ptop: number, otherFields: Row = {}) => ({
  isCode: false,
  code,
  pleft: 10,
  ptop,
  ...otherFields,
})
const barcode = { isCode: true, codeType: 'CODE_128', codeHeight: 50 }

const templates = [
  {
    id: '1',
    name: '货架价签 60×40',
    details: [createElement('name', 10), createElement('price', 50), createElement('code', 100, barcode)],
  },
  { id: '2', name: '会员价签 60×40', details: [createElement('name', 10), createElement('vipPrice', 50)] },
].map(template => ({ ...template, img: '', pagewidth: 60, pageheight: 40 }))

const routes: Routes = {
  'GET devices/codePriceTemplates': ({ call: { params } }) =>
    paginate(
      templates.map(({ id, name, img }) => ({ id, name, img })),
      params,
    ),
  'GET devices/codePriceTemplates/:id/update': (_, id) => {
    const found = templates.find(template => template.id === id)
    if (!found) throw new RequestError('打印模板不存在')
    const { pagewidth, pageheight, details } = found
    return { formData: { config: JSON.stringify({ pagewidth, pageheight, details }) } }
  },
}

const createTagDocumentType = (prefix: string, numberFields: Row): DocumentType => ({
  prefix,
  getExampleHeader: () => ({ title: '周末促销价签', flag: 'ORDINARY', priceType: '1', paperSize: 'A4' }),
  getExampleLineFields: line => ({ ...getCurrentPrices(findGoods(line.goodsId)!), ...numberFields }),
})

const types: Record<string, DocumentType> = {
  SL_PRICE_TAG_VOUCHER: createTagDocumentType('JQ', { barCount: 1 }),
  SL_POP_PRICE_VOUCHER: createTagDocumentType('POP', { specialPrice: 9.9, limitCount: 5, vipLimitCount: 10 }),
}

export const priceTags: ServerPart = { types, routes }
