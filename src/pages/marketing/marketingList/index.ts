import { $http, bySuccess, contentOf, reading, tellFailure } from '@/common/http'
import { type DocumentRow, type Enumerated, keyOf } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import type { ListKind, ListState, RowButton } from '@/documents/list/list-kind'
import { type CardRow, field } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import { ask, open } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { type OrganisationRow, SelectCustomer } from '@/select-model'
import { organisationIn } from '@/select-model/rows'
import { optionField, organisationField } from '@/select-model/search-fields'
import { customers, kinds, type MemberType } from './promotion'
import { SelectSchedule } from './schedule'

const PROMOTIONS = 'marketing/promotionActivity'

const notStarted: ListState = { value: 'NOAUDIT', text: '未启动', tone: 'faint' }
const started: ListState = { value: 'ENABLED', text: '已启动', tone: 'good' }
const ended: ListState = { value: 'TERMINATED', text: '已终止', tone: 'danger' }

const inState =
  ({ value }: ListState) =>
  (row: DocumentRow) =>
    value === keyOf(row.state)

const editorOf = ({ type }: DocumentRow) => kinds.some(({ value }) => value === keyOf(type)) && `${keyOf(type)}/add`

/** Creates a button that opens a promotion in the editor of its kind. */
const opens = (text: string, shown: RowButton['shown'], more?: Readonly<Record<string, string>>): RowButton => ({
  text,
  code: '',
  shown,
  leads: false,
  run(page, row) {
    const editor = editorOf(row)
    if (editor) page.openBeside(editor, row.id, more)
  },
})

const turns = (text: string, shown: RowButton['shown'], address: string, danger = false): RowButton => ({
  text,
  code: '',
  shown,
  danger,
  run: (page, row) =>
    page.confirmAndSend(`是否确认${text}该活动`, {
      danger,
      // a running promotion can be stopped even if a colleague has changed it since the list was loaded
      seen: danger ? undefined : row,
      request: () => $http.get(`${PROMOTIONS}/${address}`, { id: row.id }),
      done: () => toastSuccess(`${text}成功`),
    }),
})

const names = (rows: readonly string[], title: string) => ask(rows.join('\n') || '暂无数据', { title, noCancel: true })

const members: CardRow = {
  label: '参与对象',
  half: true,
  text: row => customers.find(({ value }) => value === keyOf(row.vipType))?.text,
  tell: ({ vipType, vipTypeList }) =>
    keyOf(vipType) === 'K'
      ? () =>
          names(
            ((vipTypeList ?? []) as MemberType[]).map(({ name }) => name),
            '会员类型',
          )
      : undefined,
}

const organisations: CardRow = {
  label: '参与机构',
  half: true,
  text: row => (row.hasAllMerchant === true ? '全部机构' : '部分机构'),
  tell: ({ id, hasAllMerchant }) => (hasAllMerchant === true ? undefined : () => tellOrganisations(id)),
}
/** Loads the organisations that take part, and shows their names. The list's rows don't contain them. */
async function tellOrganisations(id: string): Promise<void> {
  const reply = await reading('加载中', () =>
    bySuccess($http.get<{ formData?: { merchants?: OrganisationRow[] } }>(`${PROMOTIONS}/${id}/update`)),
  )
  const found = contentOf(reply)
  if (!found) return tellFailure(reply, '加载失败')
  const rows = (found.formData?.merchants ?? []).map(organisationIn)
  await names(
    rows.map(({ name, no }) => `${name}(${no})`),
    '参与机构',
  )
}

/** The list of all promotions. Each kind of promotion has its own editor. */
export default class PromotionList extends DocumentListMixin {
  static readonly kind: ListKind = {
    title: '活动',
    heading: '活动管理',
    priceKind: null,
    defUrl: PROMOTIONS,
    fields: [
      { key: 'keyword', placeholder: '请输入活动编号/名称' },
      organisationField('参与机构'),
      optionField('活动类型', [{ text: '全部', value: '' }, ...kinds], { name: 'type' }),
      {
        key: 'scheduleName',
        id: 'scheduleId',
        placeholder: '请选择所属档期',
        icon: 'iconriqi',
        folded: true,
        hasClear: true,
        async pick() {
          const schedule = await open(SelectSchedule, {})
          return schedule && [schedule.id, schedule.name]
        },
      },
      optionField('活动状态', [
        { text: '全部状态', value: '' },
        { text: '未启用', value: notStarted.value },
        { text: '已启用', value: started.value },
        { text: '已终止', value: ended.value },
      ]),
    ],
    values: { stateText: '全部状态' },
    states: [notStarted, started, ended],
    stateHint: null,
    rows: [
      { ...field('活动名称', 'name'), strong: true, whole: true },
      { label: '活动类型', half: true, text: ({ type }) => (type as Enumerated | undefined)?.text },
      members,
      organisations,
      { label: '有效日期', text: ({ startTime, endTime }) => `${startTime ?? ''} \u00a0 至 \u00a0 ${endTime ?? ''}` },
      { ...field('创建人', 'operatorName'), half: true },
      field('创建日期', 'createAt'),
      { ...field('启动日期', 'issueTime'), shown: inState(started) },
      { ...field('终止时间', 'terminateTime'), shown: inState(ended) },
    ],
    foot: null,
    totals: [],
    buttons: [
      turns('启动', inState(notStarted), 'startUsing'),
      turns('终止', inState(started), 'stopUsing', true),
      opens('查看', row => !inState(notStarted)(row), { show: '1' }),
      opens('复制', undefined, { copy: 'true' }),
      opens('编辑', inState(notStarted)),
      opens('修订', inState(started), { edit: 'true' }),
      {
        text: '删除',
        code: '',
        danger: true,
        shown: inState(notStarted),
        run: (page, row) => page.handleDelete(row),
      },
    ],
    // the app has no permission codes for promotions: the server decides what the user can do
    creates: '',
    editors: Object.fromEntries(kinds.map(({ value }) => [`${value}/add`, ''])),
    fetchPage: (pageNumber, pageSize, { timeType: _, ...query }) =>
      requestPage(PROMOTIONS, { pageNumber, pageSize, ...query, sourceType: 'LS', hasPos: true }),
  }

  override addInventory(): void {
    void this.choose()
  }
  private async choose(): Promise<void> {
    const kind = await open(SelectCustomer, { title: '活动类型', valueList: kinds })
    if (kind) this.openBeside(`${kind.value}/add`, '')
  }
}
