/** Stores the documents of all types. */

import { goodsTypes } from '../company/goods.ts'
import { headOfficeId } from '../company/master.ts'
import { moveStock } from '../company/stock.ts'
import { type User, worksFor } from '../company/users.ts'
import { number, round } from '../protocol/figures.ts'
import { Refusal, type Row } from '../protocol/http.ts'
import { inDays, matches, paged } from '../protocol/search.ts'
import { dayText, timeText } from '../protocol/time.ts'
import type { Books, DocumentType, Step, Stored } from './document-type.ts'
import { examples } from './examples.ts'
import { noExceptions } from './exceptions.ts'
import { enumerations, sum, sums, withNames, withTexts } from './header.ts'

/**
 * Returns the users who have to approve a document, in this order. Only the head office needs two approvals; elsewhere, any one user can
 * approve.
 */
const auditorsOf = ({ voucher }: Stored): readonly string[] =>
  voucher.merchantId === headOfficeId ? ['lin', 'wang'] : []

export class Documents implements Books {
  readonly #byType = new Map<string, Map<string, Stored>>()
  readonly #byId = new Map<string, Stored>()
  readonly settings = new Map<string, Row>()
  #lastId = 7000

  constructor(
    readonly now: () => Date,
    readonly types: Readonly<Record<string, DocumentType>>,
  ) {}

  /** Returns the documents of a type. The first call creates the examples. */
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

  open(id: unknown): Stored {
    const stored = this.find(id, undefined)
    const taken = this.types[stored.type]?.taken
    if (taken && !taken.isOpen(stored.voucher)) throw new Refusal(taken.refusal(stored.voucher.no))
    return stored
  }

  /**
   * Updates the documents from which this one was made. "dropped" undoes the changes, because this document was deleted or may now have
   * other sources.
   */
  #tellSources({ type, voucher }: Stored, event: 'saved' | 'approved' | 'dropped'): void {
    for (const id of idsIn(voucher[this.types[type]?.madeFrom ?? ''])) {
      const source = this.#byId.get(id)
      if (!source) continue
      const { saved, approved } = this.types[source.type]?.taken ?? {}
      const said = { ...saved?.(voucher), ...(event === 'approved' && approved?.(voucher)) }
      for (const [field, value] of Object.entries(said)) {
        if (event !== 'dropped') source.voucher[field] = value
        else if (source.voucher[field] === value) source.voucher[field] = ''
      }
    }
  }

  /** Returns the documents that contain a product and aren't approved yet. */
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
    const stored = voucher.id
      ? this.#change(this.find(voucher.id, type), voucher, details)
      : this.add(type, { ...voucher, state: 'NOAUDIT', operatorName: user.employeeName }, details)
    this.#tellSources(stored, 'saved')
    return stored
  }

  #change(stored: Stored, voucher: Row, details: Row[]): Stored {
    const { id, no, state, operatorName, operatorTime, handleState } = stored.voucher
    if (state !== 'NOAUDIT' && state !== 'REJECT' && !this.types[stored.type]?.worked?.(stored.voucher))
      throw new Refusal(`单据${enumerations.state![String(state)]}，不能修改`)
    this.#tellSources(stored, 'dropped')
    const kept = { id, no, state, operatorName, operatorTime, ...(handleState ? { handleState } : {}) }
    this.#write(stored, { ...voucher, ...kept }, details)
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
    if (isLast && !rejected) {
      const { approve, madeFrom = '' } = this.types[stored.type] ?? {}
      for (const id of idsIn(voucher[madeFrom])) this.open(id)
      approve?.(stored, this)
    }
    const time = timeText(this.now())
    const entry = { operatorName: user.employeeName, updateAt: time, auditResult: rejected ? 2 : 1 }
    logs.push({ ...entry, refuseReason: String(refuseReason ?? '') })
    if (rejected) voucher.state = 'REJECT'
    else if (nextAuditor(stored)) voucher.state = 'REVIEW'
    else {
      const checked = { state: 'AUDIT', checkName: user.employeeName, checkTime: time }
      Object.assign(voucher, checked, this.types[stored.type]?.audited?.(voucher))
      this.#tellSources(stored, 'approved')
      this.#moveGoods(stored)
    }
  }

  /** Changes the stock after the last approval or, if `step` is given, after that step. */
  #moveGoods({ type, voucher, details }: Stored, step?: string): void {
    const { stock = {}, steps } = this.types[type] ?? {}
    for (const [warehouse, move] of Object.entries(stock)) {
      const own = move === 'accepted' && steps?.confirm ? 'confirm' : undefined
      if (step === own) moveStock(details, voucher[warehouse], move)
    }
  }

  #turn({ type, voucher }: Stored, name: string): Step {
    const step = this.types[type]?.steps?.[name]
    if (!step) throw new Refusal('单据没有这一步')
    if (voucher.state !== 'AUDIT') throw new Refusal(`单据${enumerations.state![String(voucher.state)]}`)
    if (!step.from.includes(String(voucher[step.field]))) throw new Refusal(step.refusal)
    return step
  }

  /** Takes an approved document one step further. */
  advance(stored: Stored, name: string, user: User): Stored {
    const { field, to, done } = this.#turn(stored, name)
    const state = typeof to === 'string' ? to : to(stored)
    stored.voucher = { ...stored.voucher, [field]: state, ...done?.(user.employeeName, timeText(this.now())) }
    this.#moveGoods(stored, name)
    return stored
  }

  /** Saves what a user has entered in an approved document before its next step: accepted quantities and costs. */
  enter(stored: Stored, name: string, said: { voucher: Row; details: readonly Row[] }): Stored {
    this.#turn(stored, name)
    const { purchaseId, purchaseName, deliverer, costDetails, costShareWay, attachs } = said.voucher
    // the sender may have corrected the quantity that was sent, so replace it in the stock
    for (const [warehouse, move] of Object.entries(this.types[stored.type]?.stock ?? {})) {
      if (move !== 'out') continue
      moveStock(stored.details, stored.voucher[warehouse], 'in')
      moveStock(said.details, stored.voucher[warehouse], 'out')
    }
    stored.details = [...said.details]
    const total = (worth: (line: Row) => number) => sum(said.details.map(worth))
    stored.voucher = {
      ...{ ...stored.voucher, purchaseId, purchaseName, deliverer, costDetails, costShareWay, attachs },
      confirmCount: total(line => number(line.confirmCount)),
      confirmAmount: round(total(line => number(line.confirmCount) * number(line.price))),
      ...this.#figures(stored),
    }
    return stored
  }

  recall(stored: Stored): void {
    if (stored.voucher.state !== 'REJECT') throw new Refusal('只有被驳回的单据可以召回')
    stored.voucher.state = 'NOAUDIT'
  }

  remove(stored: Stored): void {
    if (stored.voucher.state !== 'NOAUDIT') throw new Refusal('只能删除未审核的单据')
    this.#tellSources(stored, 'dropped')
    this.ofType(stored.type).delete(stored.id)
    this.#byId.delete(stored.id)
  }

  /** Returns a header in the format of the replies. */
  shown = ({ type, voucher }: Pick<Stored, 'type' | 'voucher'>): Row => {
    const { texts, unsaid = [] } = this.types[type] ?? {}
    return withTexts({ ...voucher, ...Object.fromEntries(unsaid.map(field => [field, null])) }, texts)
  }

  /**
   * Returns one page of a list. If the query asks for one side, the page contains only documents with the user's organisations on that
   * side.
   */
  page(asked: Row, user?: User): Row {
    const { type: side, ...others } = plain(asked)
    const type = String(others.voucherType ?? '')
    const sideField = this.types[type]?.sides?.[String(side)]
    const query = sideField ? others : { ...others, type: side ?? '' }
    const isOwn = (row: Row) => !sideField || !user || worksFor(user, row[sideField])
    const taken = this.types[type]?.taken
    const isLeft = (row: Row) => !taken || !(others.hasNoDelivery || others.hasNoUse) || taken.isOpen(row)
    const rows = [...this.ofType(type).values()].map(one => one.voucher).filter(row => isOwn(row) && isLeft(row))
    const time = query.timeType === 'check' ? 'checkTime' : 'operatorTime'
    const known = new Set(rows.flatMap(row => Object.keys(row)))
    const found = rows
      .filter(row => inDays(row[time], query) && matches(row, query, known))
      .sort((a, b) => String(b.operatorTime).localeCompare(String(a.operatorTime)) || number(b.id) - number(a.id))
    const page = paged(found, query)
    return { ...page, content: page.content.map(row => withTexts(row, this.types[type]?.texts)) }
  }

  /** Returns what the editor loads: a stored document, or the initial values of a new one. */
  load(type: string, stored: Stored | undefined, user: User): Row {
    const { settings, header, current, options = {}, ownOptions } = this.types[type] ?? {}
    const now = this.now()
    const fresh = { no: '', state: 'NOAUDIT', orderTime: dayText(now), remark: '', attachs: [], ...header?.(now) }
    const next = stored && nextAuditor(stored)
    return {
      orderPrefix: this.#prefixOf(type),
      voucher: this.shown(stored ?? { type, voucher: fresh }),
      details: stored?.details.map(line => (current ? { ...line, ...current(line, stored.voucher) } : line)) ?? [],
      settings: { orderDelGoodsTip: 'false', ...settings, ...this.settings.get(type) },
      optionData: { ...options, ...(stored && ownOptions?.(stored.voucher, this)) },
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
    const { written, leaves } = this.types[stored.type] ?? {}
    const header = withNames(written?.(voucher) ?? voucher, leaves)
    // line ids overlap with product ids on purpose, so that tests notice when the app mixes them up
    stored.details = details.map((line, i) =>
      line.details ? line : { ...line, id: String(1021 + i), goodsType: goodsTypeOf(line) },
    )
    stored.voucher = {
      operatorTime: timeText(this.now()),
      ...header,
      ...this.#figures(stored),
    }
  }

  /** Calculates the totals in a header from the lines. */
  #figures = ({ type, details }: Stored): Row => ({ ...sums(details), ...this.types[type]?.figures?.(details) })
}

/** Converts search parameters that some screens write like database columns, such as "search.no_like", to the names of header fields. */
const plain = (asked: Row): Row =>
  Object.fromEntries(
    Object.entries(asked).map(([key, value]) => {
      const field = /^search\.(.+)_(like|eq|gte|lte)$/.exec(key)
      if (!field) return [key, value]
      if (field[1] === 'operator_time') return [field[2] === 'gte' ? 'startTime' : 'endTime', value]
      return [field[1]!.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase()), value]
    }),
  )

/**
 * Parses a header field that names other documents. It contains one id, several ids joined by commas, or a list of ids or rows, which may
 * be a JSON text.
 */
function idsIn(named: unknown): string[] {
  if (!named) return []
  if (Array.isArray(named)) return named.map(one => String(one?.id ?? one))
  const text = String(named)
  return text.startsWith('[') ? idsIn(JSON.parse(text)) : text.split(',')
}

/**
 * Returns the user who has to approve the document next. Returns undefined if it is approved or rejected, or if any user can approve it.
 */
function nextAuditor(stored: Stored): string | undefined {
  const { logs, voucher } = stored
  if (voucher.state === 'AUDIT' || voucher.state === 'REJECT') return undefined
  const lastRejection = logs.map(entry => entry.auditResult === 1).lastIndexOf(false)
  return auditorsOf(stored)[logs.length - lastRejection - 1]
}

/** Returns the product type of a line with key and text, because the app sends back only the key. */
const goodsTypeOf = ({ goodsType }: Row) => goodsTypes[goodsType as keyof typeof goodsTypes] ?? goodsType
