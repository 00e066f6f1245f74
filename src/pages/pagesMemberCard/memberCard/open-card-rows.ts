import { loadWithMask } from '@/common/http'
import { type FormRow, numberRow, textRow } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import { fetchPayTypes, pickBirthday, pickGender, pickPayType, pickStore } from '../member-card'
import type { NewCardForm } from './open-card'
import { getLimitNotes } from './recharge-rule'

type Row = FormRow<NewCardForm>
const readOnlyRow = (label: string, field: string, options?: Partial<Row>): Row =>
  textRow(label, field, { isEnabled: () => false, ...options })

function getCardRows({ isFrontCreateCard, memberGenNo }: NewCardForm): readonly Row[] {
  const number = { label: '卡号', field: 'sn', must: true }
  if (!isFrontCreateCard) return [{ ...number, hint: '请选择会员卡', openPicker: page => page.pickCard() }]
  return [
    { label: '卡类型', field: 'cardTypeName', must: true, hint: '请选择卡类型', openPicker: page => page.pickType() },
    memberGenNo === 'MANUAL'
      ? {
          ...number,
          type: 'ipt',
          isCode: true,
          hint: '输入会员卡号',
          onLeave: page => page.runFieldCheck(() => page.checkTypedNumber()),
        }
      : { ...number, hint: '点击生成卡号', openPicker: page => page.generateNumber() },
  ]
}

/** Returns the rows of the form for a new card, in three sections: member and card, first recharge, total and payment. */
export function createCardTabs(card: NewCardForm): readonly FormTab<NewCardForm>[] {
  const { sn, cardTypeName } = card.form
  const member: Row[] = [
    {
      label: '开卡门店',
      field: 'merchantName',
      must: true,
      hint: '请选择开卡门店',
      async openPicker(page) {
        const store = await pickStore()
        if (!store) return
        page.set(store)
        await page.updateRule()
      },
    },
    textRow('手机号', 'phone', {
      must: true,
      max: 20,
      isPhone: true,
      setValue: (page, phone) => page.setPhone(String(phone)),
      onLeave: page => page.runFieldCheck(() => page.findMember()),
    }),
    textRow('姓名', 'name', { hint: '请输入会员姓名' }),
    { label: '性别', field: 'gender', hint: '请选择性别', openPicker: ({ form }) => pickGender(form.gender) },
    { label: '生日', field: 'birthday', hint: '请选择生日', openPicker: ({ form }) => pickBirthday(form.birthday) },
    readOnlyRow('证件号', 'idCard', { isShown: ({ form }) => Boolean(form.idCard) }),
    ...getCardRows(card),
  ]
  const recharge: Row[] = [
    numberRow('充值金额', 'amount', {
      decimals: 2,
      onLeave: page => page.runFieldCheck(() => page.checkAmount()),
      buttons: [{ label: '查询赠送', run: page => page.loadRule(false) }],
    }),
    readOnlyRow('赠送金额', 'giftAmount', { hasNum: true }),
    readOnlyRow('赠送积分', 'giftPoint', { hasNum: true, notes: ({ form }) => getLimitNotes(form) }),
    { label: '会员密码', field: 'password', type: 'secret', max: 20 },
    { label: '密码确认', field: 'repass', type: 'secret', max: 20 },
  ]
  const summary: Row[] = [
    readOnlyRow('付费金额', 'typeAmount', { hasNum: true }),
    readOnlyRow('充值金额', 'amount', { hasNum: true }),
    readOnlyRow('办卡押金', 'currentDeposit', { hasNum: true }),
    readOnlyRow('卡有效期', 'endTime', { value: ({ form }) => form.endTime && `${form.startTime} - ${form.endTime}` }),
    readOnlyRow('金额小计', 'total', { value: ({ total }) => total }),
    {
      label: '付款方式',
      field: 'payName',
      must: true,
      hint: '请选择付款方式',
      async openPicker({ form }) {
        const types = await loadWithMask('加载中', fetchPayTypes)
        return types && pickPayType(types, form.payName)
      },
    },
  ]
  const sections = [
    { rows: member },
    { title: '充值信息', rows: recharge },
    { title: sn ? `${sn} (${cardTypeName})` : '---', rows: summary },
  ]
  return [{ text: '', sections }]
}
