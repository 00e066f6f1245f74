/** One store for the documents of every type: number, save, audit, recall, delete, page, filter. */

import { goodsTypes } from '../company/goods.ts'
import { headOfficeId } from '../company/master.ts'
import type { User } from '../company/users.ts'
import { Refusal, type Row } from '../protocol/http.ts'
import { matches, paged } from '../protocol/search.ts'
import { dayText, timeText } from '../protocol/time.ts'
import type { Books, DocumentType, Stored } from './document-type.ts'
import { examples } from './examples.ts'
import { noExceptions } from './exceptions.ts'
import { enumerations, sum, sums, withNames, withTexts } from './header.ts'

/** The head office has its documents audited by two people, in this order; elsewhere one audit by anybody is enough. */
const auditorsOf = ({ voucher }: Stored): readonly string[] =>
  voucher.merchantId === headOfficeId ? ['lin', 'wang'] : []

const number = (value: unknown) => Number(value) || 0

export class Documents implements Books {
  readonly #byType = new Map<string, Map<string, Stored>>()
  readonly #byId = new Map<string, Stored>()
  readonly settings = new Map<string, Row>()
  #lastId = 7000

  constructor(
    readonly now: () => Date,
    readonly types: Readonly<Record<string, DocumentType>>,
  ) {}

  /** The documents of a type, which begin as its examples. */
  ofType(type: string): Map<string, Stored> {
    let documents = this.#byType.get(type)
    if (!documents) {
      documents = new Map()
      this.#byType.set(type, documents)
      if (type) this.#addExamples(type)
    }
    return documents
  }

  #addExamples(type: string): void {
    for (const { voucher, details, logs } of examples(this.types[type] ?? {}, this)) {
      this.add(type, voucher, details).logs.push(...logs)
    }
  }

  find(id: unknown, type: unknown): Stored {
    if (type) this.ofType(String(type))
    const found = this.#byId.get(String(id))
    if (!found || (type && found.type !== type)) throw new Refusal('单据不存在或已被删除')
    return found
  }

  /** Documents that hold a goods and are still to be audited. */
  openWith(goodsId: string): Stored[] {
    return [...this.#byId.values()].filter(
      ({ voucher, details }) =>
        (voucher.state === 'NOAUDIT' || voucher.state === 'REVIEW') && details.some(line => line.goodsId === goodsId),
    )
  }

  add(type: string, voucher: Row, details: Row[]): Stored {
    const documents = this.ofType(type)
    const id = String(++this.#lastId)
    const day = String(voucher.operatorTime ?? dayText(this.now()))
      .slice(0, 10)
      .replace(/-/g, '')
    const stored: Stored = { id, type, voucher: {}, details: [], logs: [] }
    this.#write(
      stored,
      { ...voucher, id, no: voucher.no || `${this.#prefixOf(type)}${day}${id.padStart(7, '0')}` },
      details,
    )
    documents.set(id, stored)
    this.#byId.set(id, stored)
    return stored
  }

  save(type: string, voucher: Row, details: Row[], user: User): Stored {
    if (!voucher.id) {
      return this.add(type, { ...voucher, state: 'NOAUDIT', operatorName: user.employeeName }, details)
    }
    const stored = this.find(voucher.id, type)
    const { id, no, state, operatorName, operatorTime } = stored.voucher
    if (state !== 'NOAUDIT' && state !== 'REJECT')
      throw new Refusal(`单据${enumerations.state![String(state)]}，不能修改`)
    this.#write(stored, { ...voucher, id, no, state, operatorName, operatorTime }, details)
    return stored
  }

  audit(stored: Stored, user: User, status: unknown, refuseReason: unknown): void {
    const { voucher, logs } = stored
    if (voucher.state !== 'NOAUDIT' && voucher.state !== 'REVIEW') {
      throw new Refusal(`单据${enumerations.state![String(voucher.state)]}，不能审核`)
    }
    const rejected = String(status) === '2'
    if (auditorsOf(stored).length > 0) {
      if (nextAuditor(stored) !== user.username) throw new Refusal('当前审核步骤不由您处理')
      if (!rejected && String(status) !== '1') throw new Refusal('请选择审核结果')
    }
    const isLast = user.username === (auditorsOf(stored).at(-1) ?? user.username)
    if (isLast && !rejected) this.types[stored.type]?.approve?.(stored, this)
    const time = timeText(this.now())
    const entry = { operatorName: user.employeeName, updateAt: time, auditResult: rejected ? 2 : 1 }
    logs.push({ ...entry, refuseReason: String(refuseReason ?? '') })
    if (rejected) voucher.state = 'REJECT'
    else if (nextAuditor(stored)) voucher.state = 'REVIEW'
    else {
      const checked = { state: 'AUDIT', checkName: user.employeeName, checkTime: time }
      Object.assign(voucher, checked, this.types[stored.type]?.audited?.(voucher))
    }
  }

  /** A store says what it has taken in of a delivery, and at last that this was all. */
  accept(stored: Stored, said?: { voucher: Row; details: readonly Row[] }): Stored {
    const { voucher } = stored
    if (voucher.state !== 'AUDIT' || voucher.confirmState !== 'NO') throw new Refusal('配送单已验收')
    if (!said) return Object.assign(stored, { voucher: { ...voucher, confirmState: 'FINISH' } })
    const { purchaseId, purchaseName, costDetails, costShareWay, attachs } = said.voucher
    stored.details = [...said.details]
    const total = (worth: (line: Row) => number) => sum(said.details.map(worth))
    stored.voucher = {
      ...{ ...voucher, purchaseId, purchaseName, costDetails, costShareWay, attachs },
      confirmCount: total(line => number(line.confirmCount)),
      confirmAmount: total(line => number(line.confirmCount) * number(line.price)),
    }
    return stored
  }

  recall(stored: Stored): void {
    if (stored.voucher.state !== 'REJECT') throw new Refusal('只有被驳回的单据可以召回')
    stored.voucher.state = 'NOAUDIT'
  }

  remove(stored: Stored): void {
    if (stored.voucher.state !== 'NOAUDIT') throw new Refusal('只能删除未审核的单据')
    this.ofType(stored.type).delete(stored.id)
    this.#byId.delete(stored.id)
  }

  page(asked: Row): Row {
    const query = plain(asked)
    const documents = [...this.ofType(String(query.voucherType ?? '')).values()]
    const rows = documents.map(one => one.voucher)
    const time = query.timeType === 'check' ? 'checkTime' : 'operatorTime'
    const start = String(query.startTime ?? '')
    const end = query.endTime ? `${String(query.endTime).slice(0, 10)} 23:59:59` : '9'
    const known = new Set(rows.flatMap(row => Object.keys(row)))
    const found = rows
      .filter(row => String(row[time] ?? '') >= start && String(row[time] ?? '') <= end && matches(row, query, known))
      .sort((a, b) => String(b.operatorTime).localeCompare(String(a.operatorTime)) || number(b.id) - number(a.id))
    const page = paged(found, query)
    return { ...page, content: page.content.map(withTexts) }
  }

  /** What an editor loads: a saved document, or what a new one begins with. */
  load(type: string, stored: Stored | undefined, user: User): Row {
    const { settings, header, options = {} } = this.types[type] ?? {}
    const now = this.now()
    const fresh = { no: '', state: 'NOAUDIT', orderTime: dayText(now), remark: '', attachs: [], ...header?.(now) }
    const next = stored && nextAuditor(stored)
    return {
      orderPrefix: this.#prefixOf(type),
      voucher: withTexts(stored?.voucher ?? fresh),
      details: stored?.details ?? [],
      settings: { orderDelGoodsTip: 'false', ...settings, ...this.settings.get(type) },
      optionData: options,
      exceptionDetails: noExceptions(),
      isMultiAudit: stored !== undefined && auditorsOf(stored).length > 0,
      isNextAudit: Boolean(next) && next === user.username,
      nextAuditStep: { roleInfos: [], userInfos: next ? [{ name: next }] : [] },
      auditLogs: stored?.logs ?? [],
      ...(stored?.taskId ? { asyncTaskId: stored.taskId, taskId: stored.taskId } : {}),
    }
  }

  #prefixOf = (type: string) => this.types[type]?.prefix ?? 'DJ'

  #write(stored: Stored, voucher: Row, details: Row[]): void {
    // Lines are numbered through the range of the goods' ids: the two must never be taken for each other.
    stored.details = details.map((line, i) =>
      line.details ? line : { ...line, id: String(1021 + i), goodsType: goodsTypeOf(line) },
    )
    stored.voucher = {
      operatorTime: timeText(this.now()),
      ...withNames(voucher),
      ...sums(stored.details),
      ...this.types[stored.type]?.figures?.(stored.details),
    }
  }
}

/** Some screens name what they search as the database does: "search.no_like" is the number. */
const plain = (asked: Row): Row =>
  Object.fromEntries(
    Object.entries(asked).map(([key, value]) => {
      const field = /^search\.(.+)_(like|eq|gte|lte)$/.exec(key)
      if (!field) return [key, value]
      if (field[1] === 'operator_time') return [field[2] === 'gte' ? 'startTime' : 'endTime', value]
      return [field[1]!.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase()), value]
    }),
  )

/** Whose decision is next; nobody once the document is audited or rejected. */
function nextAuditor(stored: Stored): string | undefined {
  const { logs, voucher } = stored
  if (voucher.state === 'AUDIT' || voucher.state === 'REJECT') return undefined
  const lastRejection = logs.map(entry => entry.auditResult === 1).lastIndexOf(false)
  return auditorsOf(stored)[logs.length - lastRejection - 1]
}

/** Lines come back with the plain key. */
const goodsTypeOf = ({ goodsType }: Row) => goodsTypes[goodsType as keyof typeof goodsTypes] ?? goodsType
