import { $http } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { deleteButton, type ListKind } from '@/documents/list/list-kind'
import { field } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import type { Screen } from '@/platform/navigation'
import { toastSuccess } from '@/platform/overlay'
import { designerOf, kindOf } from '@/printing/label-kinds'

const PATH = 'app/print'

/**
 * Creates the list definition for the templates of one kind of label, or of all kinds. The server sends all templates at once. Only the
 * server checks permissions, so the buttons have no permission codes.
 */
const listKind = (type?: string): ListKind => ({
  title: '打印模板',
  heading: kindOf(type).title || '打印模板',
  priceKind: null,
  defUrl: PATH,
  editor: designerOf(type),
  async fetchPage() {
    const reply = await requestPage<DocumentRow>(`${PATH}/queryList`, {})
    if ('failure' in reply) return reply
    return { rows: reply.rows.filter(row => !type || row.type === type), last: true }
  },
  preset: null,
  fields: [],
  states: [],
  // Users can't name a template. If it was created from another template, it has that one's title.
  head: row => row.title || kindOf(row.type).title,
  rows: [
    { label: '模板类型', text: row => kindOf(row.type).purpose },
    {
      label: '是否默认',
      words: ({ hasDef }) => [hasDef ? { text: '是', tone: 'good' } : { text: '否', tone: 'danger' }],
    },
    field('创建时间', 'createAt'),
  ],
  foot: null,
  counter: null,
  totals: [],
  create: '添加打印模板',
  asksDelete: '是否确认删除该模板?',
  buttons: [
    { text: '设为默认', code: '', shown: row => !row.hasDef, run: (page, row) => (page as TemplateList).setDef(row) },
    { text: '编辑', code: '', run: (page, row) => page.addInventory(row.id) },
    { ...deleteButton, code: '', shown: undefined },
  ],
})

export class TemplateList extends DocumentListMixin {
  constructor(screen: Screen) {
    super(screen, listKind(screen.query.type))
  }

  override get mayCreate(): boolean {
    return true
  }

  /** Makes a template the default for its kind of label. */
  async setDef({ id }: DocumentRow): Promise<void> {
    await this.confirmAndSend('是否确认将该模板设为默认?', {
      request: () => $http.post(`${PATH}/${encodeURIComponent(id)}/updateDef`),
      done: () => toastSuccess('设置成功'),
      failed: '设置失败',
    })
  }
}
