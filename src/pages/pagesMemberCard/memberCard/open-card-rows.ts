import { loadWithSpinner } from '@/common/http'
import { createNumberRow, createTextRow, type FormRow } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import { chooseBirthday, chooseGender, choosePayType, chooseStore, fetchPayTypes } from '../member-card'
import type { NewCardForm } from './open-card'
import { getAmountLimitNotes } from './recharge-rule'

type Row = FormRow<NewCardForm>
const createReadOnlyRow = (label: string, field: string, options?: Partial<Row>): Row =>
  createTextRow(label, field, { isEnabled: () => false, ...options })

const cardTypeRow: Row = {
  label: '卡类型',
  field: 'cardTypeName',
  must: true,
  placeholder: '请选择卡类型',
  async openPicker(page) {
    await page.chooseCardType()
  },
}
const cardNumber = { label: '卡号', field: 'sn', must: true }
const stockCardRow: Row = {
  ...cardNumber,
  placeholder: '请选择会员卡',
  async openPicker(page) {
    await page.chooseCardFromStock()
  },
}
const typedNumberRow: Row = {
  ...cardNumber,
  type: 'ipt',
  isCode: true,
  placeholder: '输入会员卡号',
  onLeave: page => page.runFieldCheck(() => page.applyTypedCardNumber()),
}
const generatedNumberRow: Row = {
  ...cardNumber,
  placeholder: '点击生成卡号',
  async openPicker(page) {
    await page.generateCardNumber()
  },
}
/** Returns the rows for the card's type and number. A card from stock already has both, so the user only chooses the card. */
function getMemberCardRows({ isFrontCreateCard, memberGenNo: numberSource }: NewCardForm): readonly Row[] {
  const isCardFromStock = !isFrontCreateCard
  if (isCardFromStock) return [stockCardRow]
  return [cardTypeRow, numberSource === 'MANUAL' ? typedNumberRow : generatedNumberRow]
}

/** Returns the rows of the form for a new card, in three sections: (1) member and card, (2) first recharge, (3) total and payment. */
export function createNewCardTabs(card: NewCardForm): readonly FormTab<NewCardForm>[] {
  const { sn, cardTypeName } = card.form
  const member: Row[] = [
    {
      label: '开卡门店',
      field: 'merchantName',
      must: true,
      placeholder: '请选择开卡门店',
      async openPicker(page) {
        const store = await chooseStore()
        if (!store) return
        page.setFields(store)
        await page.loadRuleIfCardIsChosen()
      },
    },
    createTextRow('手机号', 'phone', {
      must: true,
      maxLength: 20,
      isPhone: true,
      setValue: (page, phone) => page.setPhone(String(phone)),
      onLeave: page => page.runFieldCheck(() => page.lookUpMemberByPhone()),
    }),
    createTextRow('姓名', 'name', { placeholder: '请输入会员姓名' }),
    { label: '性别', field: 'gender', placeholder: '请选择性别', openPicker: ({ form }) => chooseGender(form.gender) },
    {
      label: '生日',
      field: 'birthday',
      placeholder: '请选择生日',
      openPicker: ({ form }) => chooseBirthday(form.birthday),
    },
    createReadOnlyRow('证件号', 'idCard', { isShown: ({ form }) => Boolean(form.idCard) }),
    ...getMemberCardRows(card),
  ]
  const recharge: Row[] = [
    createNumberRow('充值金额', 'amount', {
      decimals: 2,
      onLeave: page => page.runFieldCheck(() => page.resetInvalidAmountAndReloadRule()),
      buttons: [{ label: '查询赠送', run: page => page.loadRechargeRule() }],
    }),
    createReadOnlyRow('赠送金额', 'giftAmount', { hasNum: true }),
    createReadOnlyRow('赠送积分', 'giftPoint', { hasNum: true, getNotes: ({ form }) => getAmountLimitNotes(form) }),
    { label: '会员密码', field: 'password', type: 'secret', maxLength: 20 },
    { label: '密码确认', field: 'repass', type: 'secret', maxLength: 20 },
  ]
  const summary: Row[] = [
    createReadOnlyRow('付费金额', 'typeAmount', { hasNum: true }),
    createReadOnlyRow('充值金额', 'amount', { hasNum: true }),
    createReadOnlyRow('办卡押金', 'currentDeposit', { hasNum: true }),
    createReadOnlyRow('卡有效期', 'endTime', {
      getValue: ({ form }) => form.endTime && `${form.startTime} - ${form.endTime}`,
    }),
    createReadOnlyRow('金额小计', 'total', { getValue: ({ totalToPay: total }) => total }),
    {
      label: '付款方式',
      field: 'payName',
      must: true,
      placeholder: '请选择付款方式',
      async openPicker({ form }) {
        const types = await loadWithSpinner('加载中', fetchPayTypes)
        return types && choosePayType(types, form.payName)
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
