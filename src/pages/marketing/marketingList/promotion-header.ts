import { DateHelper, today } from '@/common/date-helper'
import { $http, byContent, contentOf, type Parameters, reading, tellFailure } from '@/common/http'
import { worksForAll } from '@/common/session'
import type { VoucherHeader } from '@/common/voucher'
import SelectTimes from '@/components/SelectTimes.vue'
import type { Change } from '@/documents/editor/document-edit'
import { type HeaderRow, oneOf, text } from '@/documents/editor/header-rows'
import { numberedNames, widening, yesOrNo } from '@/forms/form-row'
import { ask, open } from '@/platform/dialogs'
import { type OrganisationRow, SelectCustomer, SelectOrganisations } from '@/select-model'
import { organisationIn } from '@/select-model/rows'
import { defineTickPicker } from '@/select-model/tick-picker'
import { customers, type MemberType, usualDays, WHOLE_DAY } from './promotion'
import type { PromotionEditMixin } from './promotion-edit'
import SelectDay from './SelectDay.vue'
import SelectMonth from './SelectMonth.vue'
import { SCHEDULES, type Schedule, SelectSchedule } from './schedule'

const levels = Array.from({ length: 11 }, (_, level) => ({ text: String(level), value: String(level) }))

const weekdays = ['周一', '周二', '周三', '周四', '周五', '周六', '周日'].map((name, at) => ({ name, value: at + 1 }))

const SelectOrange = defineTickPicker(({ chosen }: { chosen: readonly number[] }) => ({
  title: '选择周有效期',
  rows: weekdays,
  fields: [],
  preset: null,
  many: true,
  same: (row: (typeof weekdays)[number]) => row.name,
  chosen: weekdays.filter(({ value }) => chosen.includes(value)),
  check: () => undefined,
}))

const SelectVip = defineTickPicker(
  ({ options, chosen }: { options: readonly MemberType[]; chosen: readonly MemberType[] }) => ({
    title: '选择会员类型',
    rows: options,
    fields: [],
    preset: null,
    many: true,
    same: (row: MemberType) => row.id,
    chosen,
    check: () => undefined,
  }),
)

/** Loads a schedule, and returns the change that puts the promotion into it: the schedule sets the dates and organisations. */
async function takeSchedule({ id, name }: Schedule, chosen: readonly unknown[]): Promise<Change | undefined> {
  const reply = await reading('加载中', () =>
    byContent($http.get<{ formData?: Parameters }>(`${SCHEDULES}/${id}/update`)),
  )
  const found = contentOf(reply)?.formData
  if (!found) {
    tellFailure(reply, '加载失败')
    return undefined
  }
  const merchants = (found.merchants ?? []) as Partial<OrganisationRow>[]
  const day = (time: unknown) => (time ? new DateHelper(String(time)).format() : '')
  return {
    ask: Boolean(found.hasAll) && chosen.length > 0 && `${widening(chosen)}，是否继续?`,
    header: {
      scheduleId: id,
      scheduleName: name,
      hasLongTime: false,
      hasAllMerchant: Boolean(found.hasAll),
      ...(!found.hasAll && { merchants: merchants.map(organisationIn) }),
      ...(found.startTime ? { startTime: day(found.startTime), endTime: day(found.endTime) } : {}),
    },
  }
}

/** Returns the dates of a promotion without an end. It formally ends after 99 years. */
const longDays = () => ({ startTime: today(), endTime: new DateHelper().add(99, 'years').format() })

/** Creates the header rows for when, where and for whom the promotion applies. Most of them are read-only once it has started. */
export function headerOf(page: PromotionEditMixin): HeaderRow[] {
  const { form, revises, chosen } = page
  const { days = [], weeks = [], times = WHOLE_DAY, vipTypeList = [], scheduleId } = form
  // a read-only row has no placeholder that asks the user to tap it
  const untilStarted = { enabled: () => !revises, ...(revises && { hint: '' }) }
  const untilPlanned = { enabled: () => !revises && !scheduleId }
  const change = (header: VoucherHeader) => page.apply({ header })
  async function chooseOrganisations(): Promise<undefined> {
    const merchants = await open(SelectOrganisations, { chosen, missing: '请选择参与机构' })
    if (merchants && !page.readonly) await change({ merchants: merchants.map(organisationIn) })
  }
  return [
    text('活动名称', 'name', { must: true, ...untilStarted }),
    {
      label: '优先级别',
      field: 'level',
      ...untilStarted,
      async pick() {
        const level = await open(SelectCustomer, { title: '优先级别', valueList: levels, chosen: String(form.level) })
        return level && { header: { level: Number(level.value) || '0', levelText: level.text } }
      },
    },
    {
      label: '活动档期',
      field: 'scheduleName',
      ...untilStarted,
      async pick() {
        const schedule = await open(SelectSchedule, {})
        return schedule && takeSchedule(schedule, form.hasAllMerchant ? [] : chosen)
      },
    },
    {
      label: '活动日期',
      field: 'startTime',
      beside: ['endTime'],
      must: true,
      hint: '请选择活动日期',
      value: () => form.startTime && `${form.startTime} 至 ${form.endTime ?? ''}`,
      enabled: () => untilPlanned.enabled() && !form.hasLongTime,
      async pick() {
        const range = await open(SelectDay, { start: form.startTime, end: form.endTime })
        return range && { header: { startTime: range.start, endTime: range.end } }
      },
    },
    {
      label: '长期有效',
      field: 'hasLongTime',
      value: () => Boolean(form.hasLongTime),
      options: yesOrNo,
      ...untilPlanned,
      write: (_, hasLongTime) =>
        change({ hasLongTime: Boolean(hasLongTime), ...(hasLongTime ? longDays() : usualDays()) }),
    },
    {
      label: '月有效日',
      field: 'days',
      value: () => (days.length > 0 ? `${days.length}个月有效日` : ''),
      ...untilStarted,
      async pick() {
        const chosen = await open(SelectMonth, { chosen: days })
        return chosen && { header: { days: chosen } }
      },
    },
    {
      label: '周有效日',
      field: 'weeks',
      value: () => weeks.map(day => weekdays[day - 1]?.name).join(' '),
      ...untilStarted,
      async pick() {
        const rows = await open(SelectOrange, { chosen: weeks })
        return rows && { header: { weeks: rows.map(({ value }) => value).sort((a, b) => a - b) } }
      },
    },
    {
      label: '有效时段',
      field: 'times',
      hint: '请选择有效时段',
      value: () => times.join(' 至 '),
      ...untilStarted,
      async pick() {
        const [start, end] = times
        const range = await open(SelectTimes, { title: '选择有效时段', start, end, seconds: true })
        return range && { header: { times: [range.start, range.end] } }
      },
    },
    oneOf('参与对象', customers, { text: 'vipTypeText', value: 'vipType', ...untilStarted }),
    {
      label: '会员类型',
      field: 'vipTypeList',
      must: true,
      value: () => (vipTypeList.length > 0 ? `已选择${vipTypeList.length}个会员类型` : ''),
      shown: () => form.vipType === 'K',
      async pick() {
        const options = (page.options.vipTypeList ?? []) as MemberType[]
        const rows = await open(SelectVip, { options, chosen: vipTypeList })
        return rows && { header: { vipTypeList: rows.map(({ id, no, name }) => ({ id, no, name })) } }
      },
    },
    {
      label: '参与机构',
      field: 'hasAllMerchant',
      beside: ['merchants'],
      must: true,
      value: () => Boolean(form.hasAllMerchant),
      // the user must first remove the chosen organisations before the promotion can be for all of them
      options: [
        { text: '所有机构', value: true, off: revises || chosen.length > 0 || !worksForAll() },
        { text: '部分机构', value: false, off: revises },
      ],
      enabled: () => revises || !scheduleId,
      pick: async () => (form.hasAllMerchant ? undefined : chooseOrganisations()),
      notes: () => numberedNames(chosen),
      async dropNote(_, at) {
        if (await ask('是否确认删除该组织机构?', { danger: true }))
          await change({ merchants: chosen.filter(one => one !== chosen[at]) })
      },
      buttons: [
        {
          icon: 'iconcangkumianji',
          label: '选择组织机构',
          shown: () => !form.hasAllMerchant && !scheduleId,
          run: chooseOrganisations,
        },
      ],
    },
  ]
}
