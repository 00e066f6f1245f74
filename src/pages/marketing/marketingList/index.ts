import { $http, getContent, judgeBySuccessField, loadWithSpinner, showFailure } from '@/common/http'
import { type DocumentRow, type EnumValue, getEnumKey } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import type { ListKind, ListState, RowButton } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import { ask, openDialog } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { chooseOption, type OrganisationRow } from '@/select-model'
import { toOrganisationRow } from '@/select-model/rows'
import { createOptionField, createOrganisationField } from '@/select-model/search-fields'
import { CHOSEN_MEMBER_TYPES, customerGroups, type MemberType, promotionKinds } from './promotion'
import { SelectSchedule } from './schedule'

const PROMOTIONS_PATH = 'marketing/promotionActivity'

/** The app has no permission codes for promotions: the server decides what the user may do. */
const ALWAYS_ALLOWED = ''

const notStartedState: ListState = { value: 'NOAUDIT', text: '未启动', tone: 'faint' }
const startedState: ListState = { value: 'ENABLED', text: '已启动', tone: 'good' }
const endedState: ListState = { value: 'TERMINATED', text: '已终止', tone: 'danger' }

const hasState =
  ({ value }: ListState) =>
  (row: DocumentRow) =>
    value === getEnumKey(row.state)

/** Returns the path of the editor for a promotion, or undefined if the app doesn't know this kind of promotion. */
function findEditorPath({ type }: DocumentRow): string | undefined {
  const kind = promotionKinds.find(({ value }) => value === getEnumKey(type))
  return kind && `${kind.value}/add`
}

/** Creates a button that opens a promotion in the editor for its kind. `query` sets the editor's mode, for example `{ copy: 'true' }`. */
const createOpenButton = (
  text: string,
  isShown: RowButton['isShown'],
  query?: Readonly<Record<string, string>>,
): RowButton => ({
  text,
  permission: ALWAYS_ALLOWED,
  isShown,
  // never highlight this button as the next step
  isNextStep: false,
  run(page, row) {
    const editor = findEditorPath(row)
    if (editor) page.openScreen(editor, row.id, query)
  },
})

/** Creates a button that starts or stops a promotion. `requestName` is the last part of the request's path. */
const createStateButton = (
  text: string,
  isShown: RowButton['isShown'],
  requestName: string,
  { isDestructive = false, ignoresColleagueChanges = false } = {},
): RowButton => ({
  text,
  permission: ALWAYS_ALLOWED,
  isShown,
  isDestructive,
  run: (page, row) =>
    page.confirmAndSend(`是否确认${text}该活动`, {
      isDestructive,
      // with `seenRow`, nothing is sent if a colleague has changed the promotion
      seenRow: ignoresColleagueChanges ? undefined : row,
      request: () => $http.get(`${PROMOTIONS_PATH}/${requestName}`, { id: row.id }),
      onSuccess: () => toastSuccess(`${text}成功`),
    }),
})

const showNameList = (names: readonly string[], title: string) =>
  ask(names.join('\n') || '暂无数据', { title, noCancel: true })

const customersRow: DocumentCardRow = {
  label: '参与对象',
  isHalfWidth: true,
  text: row => customerGroups.find(({ value }) => value === getEnumKey(row.vipType))?.text,
  getDetailsAction({ vipType, vipTypeList }) {
    if (getEnumKey(vipType) !== CHOSEN_MEMBER_TYPES) return undefined
    return () => {
      const memberTypes = (vipTypeList ?? []) as MemberType[]
      const names = memberTypes.map(({ name }) => name)
      return showNameList(names, '会员类型')
    }
  },
}

const organisationsRow: DocumentCardRow = {
  label: '参与机构',
  isHalfWidth: true,
  text: row => (row.hasAllMerchant === true ? '全部机构' : '部分机构'),
  getDetailsAction: ({ id, hasAllMerchant }) =>
    hasAllMerchant === true ? undefined : () => showParticipatingOrganisations(id),
}
/** Shows the names of the organisations that take part in a promotion. Loads them first, because the list's rows don't contain them. */
async function showParticipatingOrganisations(id: string): Promise<void> {
  const reply = await loadWithSpinner('加载中', () =>
    judgeBySuccessField($http.get<{ formData?: { merchants?: OrganisationRow[] } }>(`${PROMOTIONS_PATH}/${id}/update`)),
  )
  const promotion = getContent(reply)
  if (!promotion) return showFailure(reply, '加载失败')

  const organisations = (promotion.formData?.merchants ?? []).map(toOrganisationRow)
  const names = organisations.map(({ name, no }) => `${name}(${no})`)
  await showNameList(names, '参与机构')
}

/** The list of all promotions. Each kind of promotion has its own editor. */
export default class PromotionList extends DocumentListMixin {
  static readonly kind: ListKind = {
    title: '活动',
    screenTitle: '活动管理',
    priceKind: null,
    defUrl: PROMOTIONS_PATH,
    fields: [
      { textKey: 'keyword', placeholder: '请输入活动编号/名称' },
      createOrganisationField('参与机构'),
      createOptionField('活动类型', [{ text: '全部', value: '' }, ...promotionKinds], { keyPrefix: 'type' }),
      {
        textKey: 'scheduleName',
        idKey: 'scheduleId',
        placeholder: '请选择所属档期',
        icon: 'iconriqi',
        isHiddenWhenCollapsed: true,
        hasClear: true,
        async openPicker() {
          const schedule = await openDialog(SelectSchedule, {})
          return schedule && { id: schedule.id, text: schedule.name }
        },
      },
      createOptionField('活动状态', [
        { text: '全部状态', value: '' },
        { text: '未启用', value: notStartedState.value },
        { text: '已启用', value: startedState.value },
        { text: '已终止', value: endedState.value },
      ]),
    ],
    initialValues: { stateText: '全部状态' },
    states: [notStartedState, startedState, endedState],
    hasStateField: false,
    rows: [
      { ...createTextCardRow('活动名称', 'name'), isBold: true, showsWholeText: true },
      { label: '活动类型', isHalfWidth: true, text: ({ type }) => (type as EnumValue | undefined)?.text },
      customersRow,
      organisationsRow,
      { label: '有效日期', text: ({ startTime, endTime }) => `${startTime ?? ''} \u00a0 至 \u00a0 ${endTime ?? ''}` },
      { ...createTextCardRow('创建人', 'operatorName'), isHalfWidth: true },
      createTextCardRow('创建日期', 'createAt'),
      { ...createTextCardRow('启动日期', 'issueTime'), isShown: hasState(startedState) },
      { ...createTextCardRow('终止时间', 'terminateTime'), isShown: hasState(endedState) },
    ],
    footerRow: null,
    totals: [],
    buttons: [
      createStateButton('启动', hasState(notStartedState), 'startUsing'),
      createStateButton('终止', hasState(startedState), 'stopUsing', {
        isDestructive: true,
        ignoresColleagueChanges: true,
      }),
      createOpenButton('查看', row => !hasState(notStartedState)(row), { show: '1' }),
      createOpenButton('复制', undefined, { copy: 'true' }),
      createOpenButton('编辑', hasState(notStartedState)),
      createOpenButton('修订', hasState(startedState), { edit: 'true' }),
      {
        text: '删除',
        permission: ALWAYS_ALLOWED,
        isDestructive: true,
        isShown: hasState(notStartedState),
        run: (page, row) => page.handleDelete(row),
      },
    ],
    createPermission: ALWAYS_ALLOWED,
    draftEditors: Object.fromEntries(promotionKinds.map(({ value }) => [`${value}/add`, ALWAYS_ALLOWED])),
    fetchPage: (pageNumber, pageSize, { timeType: _, ...query }) =>
      requestPage(PROMOTIONS_PATH, { pageNumber, pageSize, ...query, sourceType: 'LS', hasPos: true }),
  }

  override addInventory(): void {
    void this.openNewPromotion()
  }
  private async openNewPromotion(): Promise<void> {
    const kind = await chooseOption({ title: '活动类型', valueList: promotionKinds })
    if (kind) this.openScreen(`${kind.value}/add`, '')
  }
}
