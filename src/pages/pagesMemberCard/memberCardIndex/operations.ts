import { loadWithSpinner } from '@/common/http'
import { isIdSet, isSameId } from '@/common/ids'
import { money, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import AskReason from '@/forms/AskReason.vue'
import { createNumberRow, createTextRow, type FormRow } from '@/forms/form-row'
import { openDialog } from '@/platform/dialogs'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { removeDirectionCharacters } from '@/rules/phone-numbers'
import {
  chooseBirthday,
  chooseGender,
  choosePayType,
  chooseStore,
  getGenderKey,
  getGenderText,
  type MemberCard,
  searchMemberCards,
} from '../member-card'
import type { CardOperation, DialogValues, Operation } from './card-operation'
import { chooseCard } from './choose-card'

type Row = FormRow<CardOperation, DialogValues>

// ---- rows that several operations use ----

const createDecimalRow = (label: string, field: keyof DialogValues, options?: Partial<Row>): Row =>
  createNumberRow(label, field, { decimals: 2, ...options })
const createShortTextRow = (label: string, field: keyof DialogValues, placeholder?: string): Row =>
  createTextRow(label, field, { maxLength: 20, placeholder })
const createPasswordRow = (label: string, field: keyof DialogValues = 'password', placeholder = '请输入密码'): Row => ({
  label,
  field,
  type: 'secret',
  maxLength: 20,
  placeholder,
})
const remarkRow: Row = createTextRow('备注', 'remark')
const createStoreRow = (label: string, placeholder = `请选择${label}`): Row => ({
  label,
  field: 'merchantName',
  placeholder,
  openPicker: () => chooseStore(),
})
const payTypeRow: Row = {
  label: '付款方式',
  field: 'payName',
  placeholder: '请选择付款方式',
  async openPicker(page) {
    const isLoaded = page.payTypes.length > 0 || (await page.loadPayTypes())
    return isLoaded ? choosePayType(page.payTypes, page.form.payName) : undefined
  },
}
const directionRow: Row = {
  label: '充减',
  field: 'increaseOrReduceFlag',
  options: [
    { text: '充', value: true },
    { text: '减', value: false, isNo: true },
  ],
}

const isReportedLost = ({ state }: MemberCard) => getEnumKey(state) === 'REPORTLOSS'
/** Returns the number to send. The user types a deduction as a positive number, but the server expects a negative one. */
const negateIfDeduction = ({ increaseOrReduceFlag: isIncrease }: DialogValues, value: unknown) =>
  isIncrease ? toNumber(value) : -toNumber(value)

const formatBalance = ({ remainingAmount }: MemberCard) => `储值余额：${money(remainingAmount)}`
const formatMemberPoints = ({ point }: MemberCard) => `剩余积分：${money(point)}`

// ---- money and validity ----

/**
 * Whether the bonus of a recharge is read-only. The server calculates the bonus, so the user must enter a reason before they can change it.
 */
const isBonusReadOnly = ({ isEditZero }: DialogValues): boolean => Boolean(isEditZero)

/** Creates a row for the bonus of a recharge. While the bonus is read-only, the row is empty, because the server calculates the bonus. */
const createBonusRow = (label: string, field: 'giftAmount' | 'giftPoint', options?: Partial<Row>) =>
  createDecimalRow(label, field, {
    isEnabled: ({ form }) => !isBonusReadOnly(form),
    // the field may contain a number that the user typed before switching from a deduction (减) to a recharge (充)
    getValue: ({ form }) => (isBonusReadOnly(form) ? '' : form[field]),
    ...options,
  })

/** The button 改, which lets the user change the bonus after giving a reason. */
const startZero: Row['buttons'] = [
  {
    label: '改',
    isShownIfDisabled: true,
    async run(page) {
      const reason = await openDialog(AskReason, { title: '修改原因' })
      if (reason !== undefined) page.setFields({ remark: reason, isEditZero: false })
    },
  },
]

const recharge: Operation = {
  buttonLabel: '充减储值',
  title: '会员充值',
  icon: 'iconfeiyong',
  permission: 'recharge',
  getInitialValues: () => ({ increaseOrReduceFlag: true, isEditZero: true }),
  keptFields: ['merchantId', 'merchantName'],
  loadBeforeOpening: page => page.loadPayTypes(),
  getFormRows({ increaseOrReduceFlag: isIncrease }) {
    const actionName = isIncrease ? '充值' : '冲减'
    // the button `startZero` unlocks both bonus fields
    const bonusRows = isIncrease
      ? [createBonusRow('赠送金额', 'giftAmount', { buttons: startZero }), createBonusRow('赠送积分', 'giftPoint')]
      : [createDecimalRow('冲减赠送', 'giftAmount')]
    return [
      directionRow,
      createStoreRow(`${actionName}门店`, '请选择充值门店'),
      createDecimalRow(`${actionName}金额`, 'amount', { must: true }),
      ...bonusRows,
      { ...payTypeRow, must: true },
    ]
  },
  findInputError({ amount, payNo }) {
    if (toNumber(amount) <= 0) return { message: '请输入充值金额,金额必须大于0', field: 'amount' }
    return payNo ? undefined : { message: '请选择付款方式', field: 'payName' }
  },
  path: 'member/member/recharge',
  getBalanceTexts: card => [formatBalance(card), formatMemberPoints(card)],
  createRequestBody(form, { id, cardTypeId }) {
    const { increaseOrReduceFlag: isIncrease, merchantId, payNo, remark } = form
    const amount = toNumber(form.amount)
    const giftAmount = toNumber(form.giftAmount)
    const commonFields = { cardId: id, cardTypeId, merchantId, payNo, remark }
    if (!isIncrease) return { ...commonFields, amount: -amount, giftAmount: -giftAmount, giftPoint: 0 }

    return {
      ...commonFields,
      amount,
      // The server calculates a read-only bonus. `giftAmount` may still contain a number that the user typed for a deduction.
      giftAmount: isBonusReadOnly(form) ? 0 : giftAmount,
      giftPoint: toNumber(form.giftPoint),
    }
  },
  getSuccessMessage: ({ increaseOrReduceFlag }) => (increaseOrReduceFlag ? undefined : '冲减成功'),
}

const getAreaId = ({ areaId }: MemberCard) => (isIdSet(areaId) ? areaId : undefined)

/** Finds the card that receives a transfer (`inCard`). The user has typed its number or the member's phone number (`inSn`). */
async function searchCard(page: CardOperation): Promise<void> {
  const { inSn: searchText = '' } = page.form
  const foundCards = await loadWithSpinner('加载中', () => searchMemberCards(searchText))
  if (!foundCards) return
  if (foundCards.length === 0) {
    toastFailure('未查到此会员')
    return
  }

  const cardWithThisNumber = foundCards.find(({ sn }) => sn === searchText)
  const card = cardWithThisNumber ?? (await chooseCard(foundCards))
  if (!card) return

  const isInSameArea = isSameId(getAreaId(card), getAreaId(page.card))
  if (!isInSameArea) {
    toastFailure('转入会员卡非本区域会员卡，禁止转账')
    return
  }
  // a typed phone number is replaced with the card's number
  page.setFields({ inSn: card.sn ?? searchText, inCard: card })
  toastSuccess('查询成功')
}

const transfer: Operation = {
  buttonLabel: '转账',
  title: '会员转账',
  icon: 'iconkucuntiaobo2',
  permission: 'transfer',
  keptFields: ['inSn', 'inCard', 'inAmount'],
  getFormRows: () => [
    createPasswordRow('会员卡密码'),
    {
      ...createShortTextRow('转入卡号', 'inSn'),
      must: true,
      // Forget the card that was found for the previous number.
      setValue: (page, value) => page.setFields({ inSn: String(value), inCard: undefined }),
      onEnter: searchCard,
      buttons: [{ icon: 'iconsousuo', label: '查询转入卡号', run: searchCard }],
    },
    createTextRow('转入会员', 'inCard', {
      isEnabled: () => false,
      getValue: ({ form }) =>
        [removeDirectionCharacters(form.inCard?.memberName), form.inCard?.phone].filter(Boolean).join('　'),
    }),
    createDecimalRow('转入金额', 'inAmount'),
    remarkRow,
  ],
  findInputError: ({ inSn }) => (inSn ? undefined : { message: '请输入转入卡号', field: 'inSn' }),
  path: 'member/member/turnCash',
  getBalanceTexts: card => [formatBalance(card)],
  createRequestBody: ({ password, inSn, inAmount, remark }, { id }) => ({
    cardId: id,
    password,
    targetNo: inSn,
    amount: toNumber(inAmount),
    remark,
  }),
}

const periodUnits: Record<string, string> = { YEAR: '年', MONTH: '月' }
const formatRenewalPrice = ({ periodWay, periodNum, payAmount }: MemberCard): string => {
  const way = getEnumKey(periodWay)
  const price = `${payAmount ?? ''}元`
  if (way === 'LONG_TERM') return `${price}/长期`
  const unit = periodUnits[way]
  return unit ? `${price}/${periodNum ?? ''}${unit}` : ''
}

const pay: Operation = {
  buttonLabel: '付费',
  title: '会员付费',
  icon: 'iconriqi',
  permission: 'payAmount',
  isShown: ({ payId }) => isIdSet(payId),
  keptFields: ['payNo', 'payName'],
  loadAfterOpening: page => page.loadPayTypes(),
  getFormRows: () => [
    createTextRow('续费详情', 'periodWay', {
      isEnabled: () => false,
      getValue: ({ card }) => formatRenewalPrice(card),
    }),
    createDecimalRow('续费周期', 'buyNum', { decimals: 0, must: true }),
    payTypeRow,
  ],
  findInputError: ({ buyNum }) =>
    toNumber(buyNum) > 0 ? undefined : { message: '请输入续费周期,续费周期必须大于0', field: 'buyNum' },
  // `changePoint` uses the same path. The server distinguishes the two operations by the fields that are sent.
  path: 'member/member/reducePoint',
  getBalanceTexts: ({ endTime }) => [`有效期：${endTime ?? '--'}`],
  createRequestBody: ({ buyNum, payNo, payName }, { id }) => ({ cardId: id, buyNum: toNumber(buyNum), payNo, payName }),
}

// ---- points, loss, password, data ----

const changePoint: Operation = {
  buttonLabel: '充减积分',
  title: '冲减积分',
  icon: 'iconzhekouquan',
  permission: 'integral',
  getInitialValues: () => ({ increaseOrReduceFlag: true }),
  keptFields: ['merchantId', 'merchantName'],
  loadAfterOpening: page => page.loadMemberPointsForStore(),
  getFormRows: ({ increaseOrReduceFlag }) => [
    directionRow,
    {
      ...createStoreRow('操作门店'),
      async openPicker(page) {
        const chosen = await chooseStore()
        if (!chosen) return undefined
        page.setFields(chosen)
        await page.loadMemberPointsForStore()
        return undefined
      },
    },
    createDecimalRow('充减积分', 'amount', {
      must: true,
      getNotes: ({ form }) => (increaseOrReduceFlag ? [] : [`此会员在此门店剩余积分为：${form.curPoint ?? '--'}`]),
    }),
    remarkRow,
  ],
  findInputError({ increaseOrReduceFlag, amount, curPoint }) {
    const isDeduction = !increaseOrReduceFlag
    const arePointsKnown = curPoint !== undefined
    if (isDeduction && arePointsKnown && toNumber(amount) > toNumber(curPoint))
      return { message: '扣减积分不能大于所选门店剩余积分', field: 'amount' }
    return toNumber(amount) > 0 ? undefined : { message: '请输入冲减积分,积分必须大于0', field: 'amount' }
  },
  path: 'member/member/reducePoint',
  getBalanceTexts: card => [formatMemberPoints(card)],
  createRequestBody: (form, { id, cardTypeId }) => ({
    cardId: id,
    cardTypeId,
    type: form.increaseOrReduceFlag ? 0 : 1,
    point: negateIfDeduction(form, form.amount),
    remark: form.remark,
  }),
}

const getLossBody: Operation['createRequestBody'] = ({ password, remark }, { id }) => ({ cardId: id, password, remark })
const loss: Operation = {
  buttonLabel: '挂失',
  title: '会员挂失',
  icon: 'iconjinzhi',
  permission: 'loss',
  isShown: card => !isReportedLost(card),
  getFormRows: () => [createPasswordRow('会员卡密码'), remarkRow],
  path: 'member/member/reportLoss',
  createRequestBody: getLossBody,
  getSuccessMessage: () => '',
}
const cancelLoss: Operation = {
  ...loss,
  buttonLabel: '解挂',
  title: '会员解挂',
  icon: 'iconwancheng',
  getSuccessMessage: undefined,
  isShown: isReportedLost,
  path: 'member/member/solveReportLoss',
}

const rePassWord: Operation = {
  buttonLabel: '修改密码',
  title: '修改密码',
  icon: 'iconshouquan',
  permission: 'updatePws',
  getFormRows: () => [
    createPasswordRow('会员卡密码', 'oldPassword'),
    createPasswordRow('密码', 'newPassword'),
    createPasswordRow('确认密码', 'confirmPassword', '请输入确认密码'),
  ],
  findInputError({ newPassword = '', confirmPassword = '' }) {
    if (newPassword !== confirmPassword) return { message: '两次密码输入不一致', field: 'confirmPassword' }
    return newPassword ? undefined : { message: '请输入密码', field: 'newPassword' }
  },
  path: 'member/member/updatePass',
  createRequestBody: ({ oldPassword, confirmPassword }, { id }) => ({
    cardId: id,
    oldPwd: oldPassword,
    password: confirmPassword,
  }),
}

const updateInfo: Operation = {
  buttonLabel: '修改资料',
  title: '修改资料',
  icon: 'iconyonghu',
  permission: 'updateInfo',
  needsCurrentCard: true,
  getInitialValues: ({ phone, memberName, birthday, gender }) => ({
    phone,
    name: memberName,
    birthday,
    gender: getGenderText(gender),
  }),
  getFormRows: () => [
    createTextRow('手机号', 'phone', { maxLength: 20, isPhone: true }),
    createShortTextRow('姓名', 'name', '请输入会员名称'),
    { label: '性别', field: 'gender', placeholder: '请选择性别', openPicker: ({ form }) => chooseGender(form.gender) },
    {
      label: '生日',
      field: 'birthday',
      placeholder: '请选择生日',
      openPicker: ({ form }) => chooseBirthday(form.birthday),
    },
  ],
  path: 'member/member/updateMember',
  isSentAsJson: true,
  createRequestBody: ({ phone, name, birthday, gender }, { memberId }) => ({
    memberId,
    phone,
    name,
    birthday,
    gender: getGenderKey(gender),
  }),
}

const backCard: Operation = {
  buttonLabel: '退卡',
  title: '会员退卡',
  icon: 'icontuihuodanhao',
  permission: 'backCard',
  // The user decides how much of the balance to pay back, and the rest is lost. So the balance must be up to date.
  needsCurrentCard: true,
  keptFields: ['remark'],
  getFormRows: () => [
    createStoreRow('操作门店'),
    createPasswordRow('会员密码'),
    createDecimalRow('退还押金', 'deposit'),
    createDecimalRow('退还余额', 'amount'),
    createDecimalRow('退还卡费', 'payAmount'),
    remarkRow,
  ],
  findInputError: ({ isOutdated, amount }) =>
    isOutdated && !amount ? { message: '储值余额有变动，请重新输入退还余额', field: 'amount' } : undefined,
  path: 'member/member/checkout',
  getBalanceTexts: card => [formatBalance(card)],
  valuesAfterChange: { amount: '', isOutdated: true },
  // Send the amounts as strings, because `$http` removes the number 0 from requests. A typed "0" means that nothing is paid back.
  createRequestBody: ({ merchantId, password, amount, payAmount, deposit, remark }, { id }) => ({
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
