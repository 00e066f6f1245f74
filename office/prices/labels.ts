/**
 * Label templates, which users design in the app. Documents for price tags are printed with other templates, which the app can't change;
 * see tags.ts.
 */

import { type RequestContext, type Routes, type ServerPart, withSuccessStatus } from '../desk/desk.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { formatTime } from '../protocol/time.ts'

export interface LabelTemplate extends Row {
  id: string
  type?: string
  hasDef: boolean
}

const paper = { paperWidth: '74', paperHeight: '42', paperGap: 2, paperColumnCount: 1, dpi: 203 }
const createElement = (type: string, title: string, otherFields: Row = {}) => ({
  ...{ type, title, value: title, hasJoin: true, dwh: '1:1', fontSize: 3, rotation: 0, scaleX: 1, scaleY: 1 },
  ...{ x: 0, y: 0, isCode: false },
  ...otherFields,
})
const barcode = { isCode: true, dwh: '1:2', angle: 0, codeType: 'CODE_128', bcHeight: 15 }

/** Creates the templates that exist at first. There is none for sorting. */
const createExampleLabels = (now: Date): LabelTemplate[] =>
  [
    {
      title: '临期折扣',
      type: 'DISCOUNT_CODE',
      hasDef: true,
      details: [
        createElement('name', '名称'),
        createElement('discountRate', '折扣率', { x: 180, y: 30, scaleX: 2, scaleY: 2 }),
      ],
    },
    {
      title: '货架价签',
      type: 'PRICETAG_CODE',
      hasDef: true,
      details: [
        createElement('name', '名称'),
        createElement('price', '零售价', { x: 150, y: 30 }),
        createElement('code', '条码', { ...barcode, y: 40 }),
      ],
    },
    { title: '只有品名', type: 'PRICETAG_CODE', hasDef: false, details: [createElement('name', '名称')] },
  ].map(({ details, ...template }, at) => ({
    ...template,
    id: `label-${at + 1}`,
    paperTemp: JSON.stringify(paper),
    details: JSON.stringify(details),
    createAt: formatTime(now),
  }))

const templates = defineDeskState(createExampleLabels)

function getTemplate(id: string): LabelTemplate {
  const found = templates().find(template => template.id === id)
  if (!found) throw new RequestError('打印模板不存在')
  return found
}

/** Throws if the user has no permission to change anything, because there is no special permission for templates. */
function requireChangePermission({ user }: RequestContext): void {
  if (!user.permissions.some(code => code.endsWith(':update'))) throw new RequestError('您没有权限修改打印模板')
}

function createTemplateFields({ call }: RequestContext): Row {
  const { title = '', type, paperTemp, details } = call.params
  if (!Array.isArray(details) || details.length === 0) throw new RequestError('打印模板没有内容')
  return { title, type, paperTemp: JSON.stringify(paperTemp), details: JSON.stringify(details) }
}

const routes: Routes = {
  'GET app/print/queryList': () =>
    templates().map(({ id, title, type, hasDef, createAt }) => ({ id, title, type, hasDef, createAt })),
  ...withSuccessStatus(200, {
    'GET app/print/getDefaultTemplate': ({ call: { params } }) =>
      templates().find(({ type, hasDef }) => hasDef && type === params.type) ?? null,
  }),
  'GET app/print/:id/update': (_, id) => ({ formData: getTemplate(id) }),
  'POST app/print/create': context => {
    requireChangePermission(context)
    const { desk } = context
    const id = desk.createId('label-new-')
    templates().push({ ...createTemplateFields(context), id, hasDef: false, createAt: formatTime(desk.now()) })
    return null
  },
  'POST app/print/:id/update': (context, id) => {
    requireChangePermission(context)
    Object.assign(getTemplate(id), createTemplateFields(context))
    return null
  },
  /** Makes a template the default for its type of label. */
  'POST app/print/:id/updateDef': (context, id) => {
    requireChangePermission(context)
    const chosen = getTemplate(id)
    for (const template of templates()) {
      if (template.type === chosen.type) template.hasDef = template === chosen
    }
    return null
  },
  'DELETE app/print/:id': (context, id) => {
    requireChangePermission(context)
    templates().splice(templates().indexOf(getTemplate(id)), 1)
    return null
  },
}

export const labels: ServerPart = { routes }
