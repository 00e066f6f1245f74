import { DateHelper, getToday } from '@/common/date-helper'
import { $http, getContent, loadWithSpinner, showFailure, treatContentAsSuccess } from '@/common/http'
import { hasAccessToAllOrganisations } from '@/common/session'
import type { VoucherHeader } from '@/common/voucher'
import SelectTimes from '@/components/SelectTimes.vue'
import type { DocumentChange } from '@/documents/editor/document-edit'
import { createOptionRow, createTextHeaderRow, type HeaderRow } from '@/documents/editor/header-rows'
import { formatNumberedList, getAllOrganisationsWarning, yesNoOptions } from '@/forms/form-row'
import { ask, openDialog } from '@/platform/dialogs'
import { chooseOption, type OrganisationRow, SelectOrganisations } from '@/select-model'
import { toOrganisationRow } from '@/select-model/rows'
import { definePickerWithCheckboxes } from '@/select-model/tick-picker'
import {
  CHOSEN_MEMBER_TYPES,
  customerGroups,
  getDefaultPromotionDates,
  type MemberType,
  parsePriority,
  WHOLE_DAY,
} from './promotion'
import type { PromotionEditMixin } from './promotion-edit'
import SelectDay from './SelectDay.vue'
import SelectMonth from './SelectMonth.vue'
import { SCHEDULES_PATH, type Schedule, SelectSchedule } from './schedule'

const levels = Array.from({ length: 11 }, (_, level) => ({ text: String(level), value: String(level) }))

const weekdays = ['周一', '周二', '周三', '周四', '周五', '周六', '周日'].map((name, index) => ({
  name,
  value: index + 1,
}))

const SelectWeekdays = definePickerWithCheckboxes(({ chosen }: { chosen: readonly number[] }) => ({
  title: '选择周有效期',
  rows: weekdays,
  fields: [],
  initialDateRange: null,
  allowsMultiple: true,
  getKey: (row: (typeof weekdays)[number]) => row.name,
  chosen: weekdays.filter(({ value }) => chosen.includes(value)),
  getChoiceError: () => undefined,
}))

const SelectMemberTypes = definePickerWithCheckboxes(
  ({ options, chosen }: { options: readonly MemberType[]; chosen: readonly MemberType[] }) => ({
    title: '选择会员类型',
    rows: options,
    fields: [],
    initialDateRange: null,
    allowsMultiple: true,
    getKey: (row: MemberType) => row.id,
    chosen,
    getChoiceError: () => undefined,
  }),
)

/** The data of a schedule that determines the dates and the organisations of its promotions. */
interface LoadedSchedule {
  startTime?: string
  endTime?: string
  /** Whether all organisations take part. Otherwise, `merchants` contains those that do. */
  hasAll?: boolean
  merchants?: readonly Partial<OrganisationRow>[]
}

/** Loads a schedule, and returns its changes to the promotion. The user must confirm changes that remove the chosen organisations. */
async function loadChangesFromSchedule(
  { id, name }: Schedule,
  chosenOrganisations: readonly unknown[],
): Promise<DocumentChange | undefined> {
  const schedule = await loadScheduleOrShowError(id)
  if (!schedule) return undefined

  const header = { scheduleId: id, scheduleName: name, ...getPromotionValuesFromSchedule(schedule) }
  // a schedule for all organisations (`hasAllMerchant`) replaces the chosen ones
  const removesOrganisations = header.hasAllMerchant && chosenOrganisations.length > 0
  const question = removesOrganisations && `${getAllOrganisationsWarning(chosenOrganisations)}，是否继续?`
  return { question, header }
}

async function loadScheduleOrShowError(id: string): Promise<LoadedSchedule | undefined> {
  const path = `${SCHEDULES_PATH}/${id}/update`
  const reply = await loadWithSpinner('加载中', () =>
    treatContentAsSuccess($http.get<{ formData?: LoadedSchedule }>(path)),
  )
  const schedule = getContent(reply)?.formData
  if (!schedule) showFailure(reply, '加载失败')
  return schedule
}

/** Returns the dates and the organisations that a schedule sets in its promotions. */
function getPromotionValuesFromSchedule({ startTime, endTime, hasAll, merchants = [] }: LoadedSchedule): VoucherHeader {
  // promotions in a schedule never have an unlimited period (`hasLongTime`)
  const values: VoucherHeader = { hasLongTime: false, hasAllMerchant: Boolean(hasAll) }
  if (!hasAll) values.merchants = merchants.map(toOrganisationRow)
  if (startTime) {
    values.startTime = new DateHelper(startTime).format()
    values.endTime = endTime ? new DateHelper(endTime).format() : ''
  }
  return values
}

const getOpenEndedPromotionDates = () => ({
  startTime: getToday(),
  endTime: new DateHelper().add(99, 'years').format(),
})

/** Creates the header rows for when, where and for whom a promotion applies. Most of them are read-only once the promotion has started. */
export function createPromotionHeaderRows(page: PromotionEditMixin): HeaderRow[] {
  return [
    createTextHeaderRow('活动名称', 'name', { must: true, ...lockOnceStarted(page) }),
    createPriorityRow(page),
    ...createPeriodRows(page),
    ...createCustomerRows(page),
    createOrganisationsRow(page),
  ]
}

/** Returns the properties that make a row read-only once the promotion has started. */
const lockOnceStarted = ({ isRevision }: PromotionEditMixin) => ({
  isEnabled: () => !isRevision,
  // hide the placeholder of a read-only row, because it asks the user to choose something
  ...(isRevision && { placeholder: '' }),
})

/** Creates the row for the promotion's priority, from 0 to 10. */
const createPriorityRow = (page: PromotionEditMixin): HeaderRow => ({
  label: '优先级别',
  field: 'level',
  ...lockOnceStarted(page),
  async openPicker({ form }) {
    const chosen = String(form.level)
    const level = await chooseOption({ title: '优先级别', valueList: levels, chosen })
    return level && { header: { level: parsePriority(level.value), levelText: level.text } }
  },
})

/** Creates the rows for the dates, weekdays and times of day at which the promotion applies. */
function createPeriodRows(page: PromotionEditMixin): HeaderRow[] {
  const { form, isRevision, chosenOrganisations } = page
  const { days = [], weeks = [], times = WHOLE_DAY, scheduleId } = form
  const canChangeDates = () => !isRevision && !scheduleId
  return [
    {
      label: '活动档期',
      field: 'scheduleName',
      ...lockOnceStarted(page),
      async openPicker() {
        const schedule = await openDialog(SelectSchedule, {})
        return schedule && loadChangesFromSchedule(schedule, chosenOrganisations)
      },
    },
    {
      label: '活动日期',
      field: 'startTime',
      otherChangedFields: ['endTime'],
      must: true,
      placeholder: '请选择活动日期',
      getValue: () => form.startTime && `${form.startTime} 至 ${form.endTime ?? ''}`,
      isEnabled: () => canChangeDates() && !form.hasLongTime,
      async openPicker() {
        const range = await openDialog(SelectDay, { start: form.startTime, end: form.endTime })
        return range && { header: { startTime: range.start, endTime: range.end } }
      },
    },
    {
      label: '长期有效',
      field: 'hasLongTime',
      getValue: () => Boolean(form.hasLongTime),
      options: yesNoOptions,
      isEnabled: canChangeDates,
      setValue(_, hasLongTime) {
        const dates = hasLongTime ? getOpenEndedPromotionDates() : getDefaultPromotionDates()
        return page.apply({ header: { hasLongTime: Boolean(hasLongTime), ...dates } })
      },
    },
    {
      label: '月有效日',
      field: 'days',
      getValue: () => (days.length > 0 ? `${days.length}个月有效日` : ''),
      ...lockOnceStarted(page),
      async openPicker() {
        const chosen = await openDialog(SelectMonth, { chosen: days })
        return chosen && { header: { days: chosen } }
      },
    },
    {
      label: '周有效日',
      field: 'weeks',
      getValue: () => weeks.map(day => weekdays[day - 1]?.name).join(' '),
      ...lockOnceStarted(page),
      async openPicker() {
        const rows = await openDialog(SelectWeekdays, { chosen: weeks })
        return rows && { header: { weeks: rows.map(({ value }) => value).sort((a, b) => a - b) } }
      },
    },
    {
      label: '有效时段',
      field: 'times',
      placeholder: '请选择有效时段',
      getValue: () => times.join(' 至 '),
      ...lockOnceStarted(page),
      async openPicker() {
        const [start, end] = times
        const range = await openDialog(SelectTimes, { title: '选择有效时段', start, end, hasSeconds: true })
        return range && { header: { times: [range.start, range.end] } }
      },
    },
  ]
}

/** Creates the rows for the customers who get the promotion, such as all members or members of certain types. */
function createCustomerRows(page: PromotionEditMixin): HeaderRow[] {
  const { form } = page
  const { vipTypeList = [] } = form
  return [
    createOptionRow('参与对象', customerGroups, {
      textField: 'vipTypeText',
      valueField: 'vipType',
      ...lockOnceStarted(page),
    }),
    {
      label: '会员类型',
      field: 'vipTypeList',
      must: true,
      getValue: () => (vipTypeList.length > 0 ? `已选择${vipTypeList.length}个会员类型` : ''),
      isShown: () => form.vipType === CHOSEN_MEMBER_TYPES,
      openPicker: () => pickMemberTypes(page, vipTypeList),
    },
  ]
}

async function pickMemberTypes(
  { options }: PromotionEditMixin,
  chosen: readonly MemberType[],
): Promise<DocumentChange | undefined> {
  const allTypes = (options.vipTypeList ?? []) as MemberType[]
  const memberTypes = await openDialog(SelectMemberTypes, { options: allTypes, chosen })
  return memberTypes && { header: { vipTypeList: memberTypes.map(({ id, no, name }) => ({ id, no, name })) } }
}

/** Creates the row for the organisations that take part: all of them, or chosen ones. */
function createOrganisationsRow(page: PromotionEditMixin): HeaderRow {
  const { form, isRevision, chosenOrganisations } = page
  // a schedule determines the organisations of its promotions, but a revision can change them
  const isSetBySchedule = Boolean(form.scheduleId) && !isRevision

  return {
    label: '参与机构',
    field: 'hasAllMerchant',
    otherChangedFields: ['merchants'],
    must: true,
    getValue: () => Boolean(form.hasAllMerchant),
    options: createAllOrSomeOptions(page),
    isEnabled: () => !isSetBySchedule,
    openPicker: () => chooseOrganisationsAfterSecondTap(page),
    getNotes: () => formatNumberedList(chosenOrganisations),
    removeNote: (_, index) => askAndRemoveOrganisation(page, chosenOrganisations, index),
    buttons: [createOrganisationPickerButton(page)],
  }
}

/** Creates the options "all organisations" and "some organisations". In a revision, the user can't switch between them. */
function createAllOrSomeOptions({ isRevision, chosenOrganisations }: PromotionEditMixin) {
  // the user must first remove the chosen organisations
  const canChooseAll = !isRevision && chosenOrganisations.length === 0 && hasAccessToAllOrganisations()
  return [
    { text: '所有机构', value: true, isDisabled: !canChooseAll },
    { text: '部分机构', value: false, isDisabled: isRevision },
  ]
}

function createOrganisationPickerButton(page: PromotionEditMixin) {
  const { form } = page
  return {
    icon: 'iconcangkumianji',
    label: '选择组织机构',
    isShown: () => !form.hasAllMerchant && !form.scheduleId,
    run: () => chooseOrganisations(page),
  }
}

/** Runs when the user taps the option that is already chosen. A second tap on "some organisations" lets them choose these again. */
async function chooseOrganisationsAfterSecondTap(page: PromotionEditMixin): Promise<undefined> {
  if (!page.form.hasAllMerchant) await chooseOrganisations(page)
}

async function chooseOrganisations(page: PromotionEditMixin): Promise<void> {
  const { chosenOrganisations: chosen } = page
  const organisations = await openDialog(SelectOrganisations, { chosen, emptyMessage: '请选择参与机构' })
  if (!organisations || page.readonly) return
  await page.apply({ header: { merchants: organisations.map(toOrganisationRow) } })
}

async function askAndRemoveOrganisation(
  page: PromotionEditMixin,
  chosen: readonly OrganisationRow[],
  index: number,
): Promise<void> {
  const isConfirmed = await ask('是否确认删除该组织机构?', { isDestructive: true })
  if (!isConfirmed) return
  const merchants = chosen.filter((_, otherIndex) => otherIndex !== index)
  await page.apply({ header: { merchants } })
}
