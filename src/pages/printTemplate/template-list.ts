import { $http } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { deleteButton, type ListKind } from '@/documents/list/list-kind'
import { createTextCardRow } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import type { Screen } from '@/platform/navigation'
import { toastSuccess } from '@/platform/overlay'
import { getLabelDesignerPath, getLabelKind } from '@/printing/label-kinds'

const PATH = 'app/print'

/** The buttons of a template. They have no permission codes, because only the server checks permissions. */
const buttons: ListKind['buttons'] = [
  {
    text: '设为默认',
    permission: '',
    isShown: row => !row.hasDef,
    run: (page, row) => (page as TemplateList).setDef(row),
  },
  // with an id, `addInventory` opens an existing template
  { text: '编辑', permission: '', run: (page, row) => page.addInventory(row.id) },
  { ...deleteButton, permission: '', isShown: undefined },
]

/** Creates the list definition for the templates of one kind of label, or of all kinds. The server sends all templates at once. */
const createTemplateListDefinition = (type?: string): ListKind => ({
  title: '打印模板',
  screenTitle: getLabelKind(type).title || '打印模板',
  priceKind: null,
  defUrl: PATH,
  editorPath: getLabelDesignerPath(type),
  async fetchPage() {
    const reply = await requestPage<DocumentRow>(`${PATH}/queryList`, {})
    if ('errorMessage' in reply) return reply
    return { rows: reply.rows.filter(row => !type || row.type === type), isLast: true }
  },
  // templates may have no title, because users can't enter one
  getCardTitle: row => row.title || getLabelKind(row.type).title,
  rows: [
    { label: '模板类型', text: row => getLabelKind(row.type).purpose },
    {
      label: '是否默认',
      getStatusLabels: ({ hasDef }) => [hasDef ? { text: '是', tone: 'good' } : { text: '否', tone: 'danger' }],
    },
    createTextCardRow('创建时间', 'createAt'),
  ],
  createButtonText: '添加打印模板',
  deleteQuestion: '是否确认删除该模板?',
  buttons,

  // leave out what other lists show by default, such as the search by date
  initialDatePreset: null,
  fields: [],
  states: [],
  footerRow: null,
  countLabel: null,
  totals: [],
})

export class TemplateList extends DocumentListMixin {
  constructor(screen: Screen) {
    super(screen, createTemplateListDefinition(screen.query.type))
  }

  override get canCreate(): boolean {
    return true
  }

  /** Makes a template the default for its kind of label. */
  async setDef({ id }: DocumentRow): Promise<void> {
    await this.confirmAndSend('是否确认将该模板设为默认?', {
      request: () => $http.post(`${PATH}/${encodeURIComponent(id)}/updateDef`),
      onSuccess: () => toastSuccess('设置成功'),
      failureMessage: '设置失败',
    })
  }
}
