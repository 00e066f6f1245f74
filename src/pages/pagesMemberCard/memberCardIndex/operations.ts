import { loadWithMask } from '@/common/http'
import { isIdSet, isSameId } from '@/common/ids'
import { money, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import AskReason from '@/forms/AskReason.vue'
import { type FormRow, numberRow, textRow } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import {
  findCards,
  getGenderKey,
  getGenderText,
  type MemberCard,
  pickBirthday,
  pickGender,
  pickPayType,
  pickStore,
} from '../member-card'
import type { CardOperation, DialogValues, Operation } from './card-operation'
import MoreCard from './MoreCard.vue'

type Row = FormRow<CardOperation, DialogValues>

// ---- rows that several operations use ----

const decimalRow = (label: string, field: keyof DialogValues, options?: Partial<Row>): Row =>
  numberRow(label, field, { decimals: 2, ...options })
const text = (label: string, field: keyof DialogValues, hint?: string): Row => textRow(label, field, { max: 20, hint })
const passwordRow = (label: string, field: keyof DialogValues = 'password', hint = '请输入密码'): Row => ({
  label,
  field,
  type: 'secret',
  max: 20,
  hint,
})
const remark: Row = textRow('备注', 'remark')
const storeRow = (label: string, hint = `请选择${label}`): Row => ({
  label,
  field: 'merchantName',
  hint,
  openPicker: () => pickStore(),
})
const payType: Row = {
  label: '付款方式',
  field: 'payName',
  hint: '请选择付款方式',
  async openPicker(page) {
    if (page.payTypes.length > 0 || (await page.loadPayTypes())) return pickPayType(page.payTypes, page.form.payName)
    return undefined
  },
}
const directionRow: Row = {
  label: '充减',
  field: 'increaseOrReduceFlag',
  options: [
    { text: '充', value: true },
    { text: '减', value: false, no: true },
  ],
}

const isReportedLost = ({ state }: MemberCard) => getEnumKey(state) === 'REPORTLOSS'
/** Returns the number to send. The user types a deduction as a positive number, but the server expects a negative one. */
const getSignedNumber = ({ increaseOrReduceFlag }: DialogValues, value: unknown) =>
  increaseOrReduceFlag ? toNumber(value) : -toNumber(value)

const formatBalance = ({ remainingAmount }: MemberCard) => `储值余额：${money(remainingAmount)}`
const points = ({ point }: MemberCard) => `剩余积分：${money(point)}`

// ---- money and validity ----

/**
 * Creates a row for the bonus of a recharge. By default, the server calculates the bonus, and the row is empty and read-only. The user can
 * only edit it after entering a reason. So an amount that was typed for a deduction is never given as a bonus by mistake.
 */
const bonusRow = (label: string, field: 'giftAmount' | 'giftPoint', options?: Partial<Row>) =>
  decimalRow(label, field, {
    isEnabled: ({ form }) => !form.isEditZero,
    value: ({ form }) => (form.isEditZero ? '' : form[field]),
    ...options,
  })

const startZero: Row['buttons'] = [
  {
    label: '改',
    always: true,
    async run(page) {
      const reason = await open(AskReason, { title: '修改原因' })
      if (reason !== undefined) page.set({ remark: reason, isEditZero: false })
    },
  },
]

const recharge: Operation = {
  entry: '充减储值',
  title: '会员充值',
  icon: 'iconfeiyong',
  code: 'recharge',
  fields: () => ({ increaseOrReduceFlag: true, isEditZero: true }),
  keptFields: ['merchantId', 'merchantName'],
  loadBeforeOpening: page => page.loadPayTypes(),
  rows({ increaseOrReduceFlag }) {
    const actionName = increaseOrReduceFlag ? '充值' : '冲减'
    const gifts = increaseOrReduceFlag
      ? [bonusRow('赠送金额', 'giftAmount', { buttons: startZero }), bonusRow('赠送积分', 'giftPoint')]
      : [decimalRow('冲减赠送', 'giftAmount')]
    return [
      directionRow,
      storeRow(`${actionName}门店`, '请选择充值门店'),
      decimalRow(`${actionName}金额`, 'amount', { must: true }),
      ...gifts,
      { ...payType, must: true },
    ]
  },
  check({ amount, payNo }) {
    if (toNumber(amount) <= 0) return ['请输入充值金额,金额必须大于0', 'amount']
    return payNo ? undefined : ['请选择付款方式', 'payName']
  },
  path: 'member/member/recharge',
  getBookedValues: card => [formatBalance(card), points(card)],
  body(form, { id, cardTypeId }) {
    const { increaseOrReduceFlag, isEditZero, merchantId, payNo, remark } = form
    return {
      cardId: id,
      cardTypeId,
      merchantId,
      payNo,
      remark,
      amount: getSignedNumber(form, form.amount),
      giftAmount: increaseOrReduceFlag && isEditZero ? 0 : getSignedNumber(form, form.giftAmount),
      giftPoint: increaseOrReduceFlag ? toNumber(form.giftPoint) : 0,
    }
  },
  getSuccessMessage: ({ increaseOrReduceFlag }) => (increaseOrReduceFlag ? undefined : '冲减成功'),
}

const getAreaId = ({ areaId }: MemberCard) => (isIdSet(areaId) ? areaId : undefined)

/** Finds the card to which the money is transferred. */
async function searchCard(page: CardOperation): Promise<void> {
  const { inSn = '' } = page.form
  const found = await loadWithMask('加载中', () => findCards(inSn))
  if (!found) return
  // The user can also type a phone number. If it belongs to several cards, they choose one, whose number then replaces the phone number.
  const exact = found.find(({ sn }) => sn === inSn)
  const card = exact ?? (found.length > 1 ? await open(MoreCard, { vipArray: found }) : found[0])
  if (!card) {
    if (found.length === 0) toastFailure('未查到此会员')
  } else if (!isSameId(getAreaId(card), getAreaId(page.card))) {
    toastFailure('转入会员卡非本区域会员卡，禁止转账')
  } else {
    page.set({ inSn: card.sn ?? inSn, inCard: card })
    toastSuccess('查询成功')
  }
}

const transfer: Operation = {
  entry: '转账',
  title: '会员转账',
  icon: 'iconkucuntiaobo2',
  code: 'transfer',
  keptFields: ['inSn', 'inCard', 'inAmount'],
  rows: () => [
    passwordRow('会员卡密码'),
    {
      ...text('转入卡号', 'inSn'),
      must: true,
      // Forget the card that was found for the previous number.
      setValue: (page, value) => page.set({ inSn: String(value), inCard: undefined }),
      onEnter: searchCard,
      buttons: [{ icon: 'iconsousuo', label: '查询转入卡号', run: searchCard }],
    },
    textRow('转入会员', 'inCard', {
      isEnabled: () => false,
      value: ({ form: { inCard } }) => [inCard?.memberName, inCard?.phone].filter(Boolean).join('　'),
    }),
    decimalRow('转入金额', 'inAmount'),
    remark,
  ],
  check: ({ inSn }) => (inSn ? undefined : ['请输入转入卡号', 'inSn']),
  path: 'member/member/turnCash',
  getBookedValues: card => [formatBalance(card)],
  body: ({ password, inSn, inAmount, remark }, { id }) => ({
    cardId: id,
    password,
    targetNo: inSn,
    amount: toNumber(inAmount),
    remark,
  }),
}

const periods: Record<string, string> = { YEAR: '年', MONTH: '月' }
const formatRenewal = ({ periodWay, periodNum, payAmount }: MemberCard): string => {
  const way = getEnumKey(periodWay)
  if (way === 'LONG_TERM') return `${payAmount ?? ''}元/长期`
  return periods[way] ? `${payAmount ?? ''}元/${periodNum ?? ''}${periods[way]}` : ''
}

const pay: Operation = {
  entry: '付费',
  title: '会员付费',
  icon: 'iconriqi',
  code: 'payAmount',
  shown: ({ payId }) => isIdSet(payId),
  keptFields: ['payNo', 'payName'],
  loadAfterOpening: page => page.loadPayTypes(),
  rows: () => [
    textRow('续费详情', 'periodWay', { isEnabled: () => false, value: ({ card }) => formatRenewal(card) }),
    decimalRow('续费周期', 'buyNum', { decimals: 0, must: true }),
    payType,
  ],
  check: ({ buyNum }) => (toNumber(buyNum) > 0 ? undefined : ['请输入续费周期,续费周期必须大于0', 'buyNum']),
  // `changePoint` uses the same path. The server distinguishes the two operations by the fields that are sent.
  path: 'member/member/reducePoint',
  getBookedValues: ({ endTime }) => [`有效期：${endTime ?? '--'}`],
  body: ({ buyNum, payNo, payName }, { id }) => ({ cardId: id, buyNum: toNumber(buyNum), payNo, payName }),
}

// ---- points, loss, password, data ----

const changePoint: Operation = {
  entry: '充减积分',
  title: '冲减积分',
  icon: 'iconzhekouquan',
  code: 'integral',
  fields: () => ({ increaseOrReduceFlag: true }),
  keptFields: ['merchantId', 'merchantName'],
  loadAfterOpening: page => page.loadPoints(),
  rows: ({ increaseOrReduceFlag }) => [
    directionRow,
    {
      ...storeRow('操作门店'),
      async openPicker(page) {
        const chosen = await pickStore()
        if (!chosen) return undefined
        page.set(chosen)
        await page.loadPoints()
        return undefined
      },
    },
    decimalRow('充减积分', 'amount', {
      must: true,
      notes: ({ form: { curPoint } }) =>
        increaseOrReduceFlag ? [] : [`此会员在此门店剩余积分为：${curPoint ?? '--'}`],
    }),
    remark,
  ],
  check({ increaseOrReduceFlag, amount, curPoint }) {
    if (!increaseOrReduceFlag && curPoint !== undefined && toNumber(amount) > toNumber(curPoint))
      return ['扣减积分不能大于所选门店剩余积分', 'amount']
    return toNumber(amount) > 0 ? undefined : ['请输入冲减积分,积分必须大于0', 'amount']
  },
  path: 'member/member/reducePoint',
  getBookedValues: card => [points(card)],
  body: (form, { id, cardTypeId }) => ({
    cardId: id,
    cardTypeId,
    type: form.increaseOrReduceFlag ? 0 : 1,
    point: getSignedNumber(form, form.amount),
    remark: form.remark,
  }),
}

const getLossBody: Operation['body'] = ({ password, remark }, { id }) => ({ cardId: id, password, remark })
const loss: Operation = {
  entry: '挂失',
  title: '会员挂失',
  icon: 'iconjinzhi',
  code: 'loss',
  shown: card => !isReportedLost(card),
  rows: () => [passwordRow('会员卡密码'), remark],
  path: 'member/member/reportLoss',
  body: getLossBody,
  getSuccessMessage: () => '',
}
const cancelLoss: Operation = {
  ...loss,
  entry: '解挂',
  title: '会员解挂',
  icon: 'iconwancheng',
  getSuccessMessage: undefined,
  shown: isReportedLost,
  path: 'member/member/solveReportLoss',
}

const rePassWord: Operation = {
  entry: '修改密码',
  title: '修改密码',
  icon: 'iconshouquan',
  code: 'updatePws',
  rows: () => [
    passwordRow('会员卡密码', 'oldPassword'),
    passwordRow('密码', 'newPassword'),
    passwordRow('确认密码', 'confirmPassword', '请输入确认密码'),
  ],
  check({ newPassword = '', confirmPassword = '' }) {
    if (newPassword !== confirmPassword) return ['两次密码输入不一致', 'confirmPassword']
    return newPassword ? undefined : ['请输入密码', 'newPassword']
  },
  path: 'member/member/updatePass',
  body: ({ oldPassword, confirmPassword }, { id }) => ({ cardId: id, oldPwd: oldPassword, password: confirmPassword }),
}

const updateInfo: Operation = {
  entry: '修改资料',
  title: '修改资料',
  icon: 'iconyonghu',
  code: 'updateInfo',
  needsCurrentCard: true,
  fields: ({ phone, memberName, birthday, gender }) => ({
    phone,
    name: memberName,
    birthday,
    gender: getGenderText(gender),
  }),
  rows: () => [
    textRow('手机号', 'phone', { max: 20, isPhone: true }),
    text('姓名', 'name', '请输入会员名称'),
    { label: '性别', field: 'gender', hint: '请选择性别', openPicker: ({ form }) => pickGender(form.gender) },
    { label: '生日', field: 'birthday', hint: '请选择生日', openPicker: ({ form }) => pickBirthday(form.birthday) },
  ],
  path: 'member/member/updateMember',
  json: true,
  body: ({ phone, name, birthday, gender }, { memberId }) => ({
    memberId,
    phone,
    name,
    birthday,
    gender: getGenderKey(gender),
  }),
}

const backCard: Operation = {
  entry: '退卡',
  title: '会员退卡',
  icon: 'icontuihuodanhao',
  code: 'backCard',
  // The user decides how much of the balance to pay back, and the rest is lost. So the balance must be up to date.
  needsCurrentCard: true,
  keptFields: ['remark'],
  rows: () => [
    storeRow('操作门店'),
    passwordRow('会员密码'),
    decimalRow('退还押金', 'deposit'),
    decimalRow('退还余额', 'amount'),
    decimalRow('退还卡费', 'payAmount'),
    remark,
  ],
  check: ({ isOutdated, amount }) =>
    isOutdated && !amount ? ['储值余额有变动，请重新输入退还余额', 'amount'] : undefined,
  path: 'member/member/checkout',
  getBookedValues: card => [formatBalance(card)],
  valuesAfterChange: { amount: '', isOutdated: true },
  // Send the amounts as strings, because requests leave out the number 0. A typed "0" tells the server that nothing is paid back.
  body: ({ merchantId, password, amount, payAmount, deposit, remark }, { id }) => ({
    cardId: id,
    merchantId,
    password,
    amount,
    payAmount,
    deposit,
    remark,
  }),
}

/** The operations on a card, one list for each row of buttons. Operations that aren't available leave no gap in their row. */
export const operations: readonly (readonly Operation[])[] = [
  [recharge, changePoint, transfer, loss, cancelLoss],
  [backCard, rePassWord, updateInfo],
  [pay],
]
