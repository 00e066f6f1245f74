import { treatContentAsSuccess } from '@/common/http'
import { ReactiveObject } from '@/common/reactive-object'
import { PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import { toast } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import type { MemberCard } from '../member-card'

/** An event in the history of a card, as the server sends it. */
interface CardHistoryRecord {
  type?: string
  /** The server's name for the event. */
  remark?: string
  merchantName?: string
  vipNo?: string
  vipType?: string
  cardName?: string
  vipPhone?: string
  operatorName?: string
  /** The values of the event, as JSON. Their names depend on the type. */
  content?: string
}

type LabelledField = readonly [label: string, field: string]
type LabelledValue = readonly [label: string, value: unknown]

const cardFields: readonly LabelledField[] = [
  ['卡号', 'vipNo'],
  ['卡类型', 'vipType'],
]
const lossFields: readonly LabelledField[] = [
  ...cardFields,
  ['余额', 'balanceAmount'],
  ['积分', 'balancePoints'],
  ['有效期', 'periodOfValidity'],
]

const senderFields: readonly LabelledField[] = [
  ['转账卡号', 'cardNoA'],
  ['转账卡类型', 'cardTypeA'],
  ['转账会员姓名', 'vipNameA'],
  ['转账会员手机号', 'vipPhoneA'],
  ['转账卡号转账前余额', 'beforeBalanceAmountA'],
  ['转账卡号转账后余额', 'afterBalanceAmountA'],
]
const receiverFields: readonly LabelledField[] = [
  ['转账金额', 'balanceAmount'],
  ['接受转账卡号', 'cardNoB'],
  ['接受转账卡类型', 'cardTypeB'],
  ['接受转账会员姓名', 'vipNameB'],
  ['接受转账会员手机号', 'vipPhoneB'],
  ['接受转账卡号转账前余额', 'beforeBalanceAmountB'],
  ['接受转账卡号转账后余额', 'afterBalanceAmountB'],
]

/** The values to show for each type of event, in one or two columns. */
const columnsByType: Record<string, readonly (readonly LabelledField[])[]> = {
  openCard: [
    [
      ['开卡卡号', 'vipNo'],
      ['开卡类型', 'vipType'],
      ['开卡人', 'name'],
      ['开卡手机号', 'phone'],
      ['开卡押金金额', 'depositAmount'],
    ],
  ],
  returnCard: [
    [
      ['退卡类型', 'cardType'],
      ['退卡人', 'name'],
      ['退卡手机号', 'phone'],
      ['退还押金', 'depositAmount'],
      ['退还余额', 'amount'],
    ],
  ],
  recharge: [
    [
      ...cardFields,
      ['充值金额', 'rechargeAmount'],
      ['赠送金额', 'giftAmount'],
      ['充值合计', 'totalAmount'],
      ['支付方式', 'payType'],
      ['充值前金额', 'beforeAmount'],
      ['充值后金额', 'afterAmount'],
    ],
  ],
  returnRecharge: [
    [
      ...cardFields,
      ['退还充值金额', 'returnAmount'],
      ['退还赠送金额', 'returnGiftAmount'],
      ['支付方式', 'payType'],
      ['充值前金额', 'beforeAmount'],
      ['充值后金额', 'afterAmount'],
    ],
  ],
  payFee: [
    [
      ...cardFields,
      ['付费金额', 'payAmount'],
      ['支付方式', 'payType'],
      ['付费前有效期至', 'povBeforePay'],
      ['付费后有效期至', 'povAfterPay'],
    ],
  ],
  returnFee: [
    [
      ...cardFields,
      ['退还付费金额', 'returnPayAmount'],
      ['支付方式', 'payType'],
      ['退还付费前有效期至', 'povBeforePay'],
      ['退还付费后有效期至', 'povAfterPay'],
    ],
  ],
  consumption: [[...cardFields, ['消费金额', 'consumptionAmount'], ['消费单号', 'consumptionBillNo']]],
  returnGoods: [[...cardFields, ['退货金额', 'returnAmount'], ['退货单号', 'returnBillNo']]],
  cardTypeChange: [
    [
      ['卡号', 'vipNo'],
      ['变更类型', 'changeType'],
      ['变更前卡类型', 'beforeCardType'],
      ['变更后卡类型', 'afterCardType'],
      ['变更前有效期至', 'povBeforePay'],
      ['变更后有效期至', 'povAfterPay'],
    ],
  ],
  pointsChange: [
    [
      ...cardFields,
      ['变动前积分', 'pointsBeforeChange'],
      ['变动后积分', 'pointsAfterChange'],
      ['积分变动原因备注', 'changeMemo'],
    ],
  ],
  transferAccount: [senderFields, receiverFields],
  reportLoss: [lossFields],
  cancelLossReporting: [lossFields],
}

const commonFields: readonly LabelledField[] = [
  ['会员名称', 'cardName'],
  ['会员手机号', 'vipPhone'],
  ['操作人', 'operatorName'],
]

/** The server's response with one page of the history. `totalPage` is the number of pages. */
interface HistoryContent {
  totalPage?: number
  content?: CardHistoryRecord[]
}

/** Returns the events of a page, and their total number. If the last page isn't full, this total is too high. */
function getHistoryPage({ totalPage = 0, content = [] }: HistoryContent, pageNumber: number, pageSize: number) {
  // after the last page, the server may send it again
  const isAfterLastPage = totalPage > 0 && pageNumber > totalPage
  return { content: isAfterLastPage ? [] : content, total: totalPage * pageSize }
}

interface DisplayedEvent {
  /** Identifies the event in the list, such as "1/0" for the first event of page 1. Events have no id. */
  key: string
  heading: string
  columns: readonly (readonly LabelledValue[])[]
  commonValues: readonly LabelledValue[]
}

/** Converts an event for display. If the event's `content` isn't valid JSON, the values that it should contain stay empty. */
function createDisplayedEvent(record: CardHistoryRecord, key: string): DisplayedEvent {
  const { type = '', vipNo, vipType, remark = '', merchantName = '' } = record
  // Many types of events also show the card's number and type, which aren't in `content`.
  const eventValues = { ...parseJson<Record<string, unknown>>(record.content), vipNo, vipType }
  const columns = columnsByType[type] ?? []
  return {
    key,
    heading: `${remark}\u00a0\u00a0[${merchantName}]`,
    columns: columns.map(fields => readFields(fields, eventValues)),
    commonValues: readFields(commonFields, record),
  }
}

const readFields = (fields: readonly LabelledField[], source: object): readonly LabelledValue[] =>
  fields.map(([label, field]) => [label, (source as Record<string, unknown>)[field]])

/** The history of a card between two dates. */
export class CardHistory extends ReactiveObject {
  startTime = ''
  endTime = ''
  /**
   * The events that have been loaded so far. Their positions serve as keys, because events have no id, and two can be equal. For example,
   * if a member pays in 100, spends it and pays in 100 again, both payments have the same balances.
   */
  readonly list = new PagedList<DisplayedEvent>(
    (page, size) => this.fetchPageAndReportEnd(page, size),
    10,
    undefined,
    ({ key }) => key,
  )

  constructor(private readonly card: MemberCard) {
    super()
  }

  get isDateRangeIncomplete(): boolean {
    return !this.startTime || !this.endTime
  }

  async changeDateAndReload(dateField: 'startTime' | 'endTime', day: string): Promise<void> {
    this[dateField] = day
    this.list.rows = []
    if (!this.isDateRangeIncomplete) await this.list.reload()
  }

  /** Fetches a page of the card's history. If there are no more events, the user sees a message. */
  private async fetchPageAndReportEnd(pageNumber: number, pageSize: number): Promise<PageReply<DisplayedEvent>> {
    const { startTime, endTime } = this
    const query = { vipNo: this.card.sn, startTime, endTime, pageNumber, pageSize }
    const reply = await requestPage('member/member/queryVipDetails', query, {
      successRule: treatContentAsSuccess,
      getPage: (history: HistoryContent) => getHistoryPage(history, pageNumber, pageSize),
    })
    if ('errorMessage' in reply) return reply
    if (reply.rows.length === 0) toast('数据已全部加载完毕')

    const events = reply.rows.map((record, index) => {
      const key = `${pageNumber}/${index}`
      return createDisplayedEvent(record, key)
    })
    return { ...reply, rows: events }
  }
}
