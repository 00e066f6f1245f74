/** Stores the documents of all types. */

import { goodsTypes } from '../company/goods.ts'
import { headOfficeId } from '../company/master.ts'
import { changeStock } from '../company/stock.ts'
import { type User, worksFor } from '../company/users.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { roundTo, toNumber } from '../protocol/numbers.ts'
import { isInDateRange, matchesQuery, paginate } from '../protocol/search.ts'
import { formatDay, formatTime } from '../protocol/time.ts'
import type { DocumentAccess, DocumentType, Step, StoredDocument } from './document-type.ts'
import { createExamples } from './examples.ts'
import { createEmptyExceptions } from './exceptions.ts'
import { addEnumTexts, addNames, calculateTotals, enumerations, sumValues } from './header.ts'

/**
 * Returns the names of the users who have to approve a document, in this order. Only documents of the head office need two approvals. For
 * others, the list is empty, and any user can approve them.
 */
const getApprovers = ({ voucher }: StoredDocument): readonly string[] =>
  voucher.merchantId === headOfficeId ? ['lin', 'wang'] : []

export class Documents implements DocumentAccess {
  readonly #byType = new Map<string, Map<string, StoredDocument>>()
  readonly #byId = new Map<string, StoredDocument>()
  readonly settings = new Map<string, Row>()
  #lastId = 7000

  constructor(
    readonly now: () => Date,
    readonly types: Readonly<Record<string, DocumentType>>,
  ) {}

  /** Returns the documents of a type. Creates the examples on the first call. */
  getDocumentsOfType(type: string): Map<string, StoredDocument> {
    let documents = this.#byType.get(type)
    if (!documents) {
      documents = new Map()
      this.#byType.set(type, documents)
      if (type) this.#addExamples(type)
    }
    return documents
  }

  #addExamples(type: string): void {
    for (const { voucher, details, logs } of createExamples(this.types[type] ?? {}, this)) {
      this.addDocument(type, voucher, details).logs.push(...logs)
    }
  }

  getDocument(id: unknown, type: unknown): StoredDocument {
    if (type) this.getDocumentsOfType(String(type))
    const found = this.#byId.get(String(id))
    if (!found || (type && found.type !== type)) throw new RequestError('单据不存在或已被删除')
    return found
  }

  getAvailableDocument(id: unknown): StoredDocument {
    const stored = this.getDocument(id, undefined)
    const sourceRules = this.types[stored.type]?.sourceRules
    if (sourceRules && !sourceRules.isAvailable(stored.voucher))
      throw new RequestError(sourceRules.getErrorMessage(stored.voucher.no))
    return stored
  }

  /**
   * Updates the source documents from which this one was created. "dropped" undoes the changes, because this document was deleted or may
   * now have other sources.
   */
  #updateSources({ type, voucher }: StoredDocument, event: 'saved' | 'approved' | 'dropped'): void {
    for (const id of parseDocumentIds(voucher[this.types[type]?.sourceField ?? ''])) {
      const source = this.#byId.get(id)
      if (!source) continue
      const { getSavedFields, getApprovedFields } = this.types[source.type]?.sourceRules ?? {}
      const changedFields = { ...getSavedFields?.(voucher), ...(event === 'approved' && getApprovedFields?.(voucher)) }
      for (const [field, value] of Object.entries(changedFields)) {
        if (event !== 'dropped') source.voucher[field] = value
        else if (source.voucher[field] === value) source.voucher[field] = ''
      }
    }
  }

  /** Returns the documents that contain a product and are waiting for approval. */
  findUnapprovedDocumentsWith(goodsId: string): StoredDocument[] {
    return [...this.#byId.values()].filter(
      ({ voucher, details }) =>
        (voucher.state === 'NOAUDIT' || voucher.state === 'REVIEW') && details.some(line => line.goodsId === goodsId),
    )
  }

  addDocument(type: string, voucher: Row, details: Row[]): StoredDocument {
    const documents = this.getDocumentsOfType(type)
    const id = String(++this.#lastId)
    const day = String(voucher.operatorTime ?? formatDay(this.now()))
      .slice(0, 10)
      .replace(/-/g, '')
    const stored: StoredDocument = { id, type, voucher: {}, details: [], logs: [] }
    this.#writeDocument(
      stored,
      { ...voucher, id, no: voucher.no || `${this.#getNumberPrefix(type)}${day}${id.padStart(7, '0')}` },
      details,
    )
    documents.set(id, stored)
    this.#byId.set(id, stored)
    return stored
  }

  saveDocument(type: string, voucher: Row, details: Row[], user: User): StoredDocument {
    const stored = voucher.id
      ? this.#changeDocument(this.getDocument(voucher.id, type), voucher, details)
      : this.addDocument(type, { ...voucher, state: 'NOAUDIT', operatorName: user.employeeName }, details)
    this.#updateSources(stored, 'saved')
    return stored
  }

  #changeDocument(stored: StoredDocument, voucher: Row, details: Row[]): StoredDocument {
    const { id, no, state, operatorName, operatorTime, handleState } = stored.voucher
    if (state !== 'NOAUDIT' && state !== 'REJECT' && !this.types[stored.type]?.isStillEditable?.(stored.voucher))
      throw new RequestError(`单据${enumerations.state![String(state)]}，不能修改`)
    this.#updateSources(stored, 'dropped')
    const unchangedFields = { id, no, state, operatorName, operatorTime, ...(handleState ? { handleState } : {}) }
    this.#writeDocument(stored, { ...voucher, ...unchangedFields }, details)
    return stored
  }

  approveOrReject(stored: StoredDocument, user: User, status: unknown, refuseReason: unknown): void {
    const { voucher, logs } = stored
    if (voucher.state !== 'NOAUDIT' && voucher.state !== 'REVIEW') {
      throw new RequestError(`单据${enumerations.state![String(voucher.state)]}，不能审核`)
    }
    const rejected = String(status) === '2'
    if (getApprovers(stored).length > 0) {
      if (getNextApprover(stored) !== user.username) throw new RequestError('当前审核步骤不由您处理')
      if (!rejected && String(status) !== '1') throw new RequestError('请选择审核结果')
    }
    const isLast = user.username === (getApprovers(stored).at(-1) ?? user.username)
    if (isLast && !rejected) {
      const type = this.types[stored.type]
      for (const id of parseDocumentIds(voucher[type?.sourceField ?? ''])) this.getAvailableDocument(id)
      type?.beforeApproval?.(stored, this)
    }
    const time = formatTime(this.now())
    const entry = { operatorName: user.employeeName, updateAt: time, auditResult: rejected ? 2 : 1 }
    logs.push({ ...entry, refuseReason: String(refuseReason ?? '') })
    if (rejected) voucher.state = 'REJECT'
    else if (getNextApprover(stored)) voucher.state = 'REVIEW'
    else {
      const checked = { state: 'AUDIT', checkName: user.employeeName, checkTime: time }
      Object.assign(voucher, checked, this.types[stored.type]?.getApprovalFields?.(voucher))
      this.#updateSources(stored, 'approved')
      this.#updateStock(stored)
    }
  }

  /** Changes the stock after the last approval or, if `step` is given, after that step. */
  #updateStock({ type, voucher, details }: StoredDocument, step?: string): void {
    const { stock = {}, steps } = this.types[type] ?? {}
    for (const [warehouse, move] of Object.entries(stock)) {
      const requiredStep = move === 'accepted' && steps?.confirm ? 'confirm' : undefined
      if (step === requiredStep) changeStock(details, voucher[warehouse], move)
    }
  }

  #getStep({ type, voucher }: StoredDocument, name: string): Step {
    const step = this.types[type]?.steps?.[name]
    if (!step) throw new RequestError('单据没有这一步')
    if (voucher.state !== 'AUDIT') throw new RequestError(`单据${enumerations.state![String(voucher.state)]}`)
    if (!step.fromStates.includes(String(voucher[step.field]))) throw new RequestError(step.errorMessage)
    return step
  }

  /** Completes a step that follows the approval, such as the acceptance of a delivery. */
  completeStep(stored: StoredDocument, name: string, user: User): StoredDocument {
    const step = this.#getStep(stored, name)
    const state = typeof step.toState === 'string' ? step.toState : step.toState(stored)
    stored.voucher = {
      ...stored.voucher,
      [step.field]: state,
      ...step.getStepFields?.(user.employeeName, formatTime(this.now())),
    }
    this.#updateStock(stored, name)
    return stored
  }

  /** Saves the values that a user has entered for the next step of an approved document: accepted quantities and costs. */
  saveStepValues(
    stored: StoredDocument,
    name: string,
    enteredValues: { voucher: Row; details: readonly Row[] },
  ): StoredDocument {
    this.#getStep(stored, name)
    const { purchaseId, purchaseName, deliverer, costDetails, costShareWay, attachs } = enteredValues.voucher
    // the sender may have corrected the sent quantity, so replace it in the stock
    for (const [warehouse, move] of Object.entries(this.types[stored.type]?.stock ?? {})) {
      if (move !== 'out') continue
      changeStock(stored.details, stored.voucher[warehouse], 'in')
      changeStock(enteredValues.details, stored.voucher[warehouse], 'out')
    }
    stored.details = [...enteredValues.details]
    const total = (getValue: (line: Row) => number) => sumValues(enteredValues.details.map(getValue))
    stored.voucher = {
      ...{ ...stored.voucher, purchaseId, purchaseName, deliverer, costDetails, costShareWay, attachs },
      confirmCount: total(line => toNumber(line.confirmCount)),
      confirmAmount: roundTo(total(line => toNumber(line.confirmCount) * toNumber(line.price))),
      ...this.#getTotals(stored),
    }
    return stored
  }

  recallDocument(stored: StoredDocument): void {
    if (stored.voucher.state !== 'REJECT') throw new RequestError('只有被驳回的单据可以召回')
    stored.voucher.state = 'NOAUDIT'
  }

  deleteDocument(stored: StoredDocument): void {
    if (stored.voucher.state !== 'NOAUDIT') throw new RequestError('只能删除未审核的单据')
    this.#updateSources(stored, 'dropped')
    this.getDocumentsOfType(stored.type).delete(stored.id)
    this.#byId.delete(stored.id)
  }

  /** Returns a header in the format of the replies. */
  toReplyHeader = ({ type, voucher }: Pick<StoredDocument, 'type' | 'voucher'>): Row => {
    const { texts, hiddenFields = [] } = this.types[type] ?? {}
    return addEnumTexts({ ...voucher, ...Object.fromEntries(hiddenFields.map(field => [field, null])) }, texts)
  }

  /**
   * Returns one page of a list. Some lists only show one side of a transfer, such as the sender's. They contain the documents in which an
   * organisation of the user is on this side.
   */
  getPage(sentQuery: Row, user?: User): Row {
    const { type: side, ...others } = normaliseQuery(sentQuery)
    const type = String(others.voucherType ?? '')
    const sideField = this.types[type]?.sideFields?.[String(side)]
    const query = sideField ? others : { ...others, type: side ?? '' }
    const isOwn = (row: Row) => !sideField || !user || worksFor(user, row[sideField])
    const sourceRules = this.types[type]?.sourceRules
    const isStillAvailable = (row: Row) =>
      !sourceRules || !(others.hasNoDelivery || others.hasNoUse) || sourceRules.isAvailable(row)
    const rows = [...this.getDocumentsOfType(type).values()]
      .map(one => one.voucher)
      .filter(row => isOwn(row) && isStillAvailable(row))
    const time = query.timeType === 'check' ? 'checkTime' : 'operatorTime'
    const knownFields = new Set(rows.flatMap(row => Object.keys(row)))
    const found = rows
      .filter(row => isInDateRange(row[time], query) && matchesQuery(row, query, knownFields))
      .sort((a, b) => String(b.operatorTime).localeCompare(String(a.operatorTime)) || toNumber(b.id) - toNumber(a.id))
    const page = paginate(found, query)
    return { ...page, content: page.content.map(row => addEnumTexts(row, this.types[type]?.texts)) }
  }

  /** Returns the data that an editor loads: a stored document, or the initial values of a new one. */
  getEditorContent(type: string, stored: StoredDocument | undefined, user: User): Row {
    const {
      settings,
      getInitialHeader,
      getCurrentLineFields,
      options = {},
      getDocumentOptions,
    } = this.types[type] ?? {}
    const now = this.now()
    const newHeader = {
      no: '',
      state: 'NOAUDIT',
      orderTime: formatDay(now),
      remark: '',
      attachs: [],
      ...getInitialHeader?.(now),
    }
    const nextApprover = stored && getNextApprover(stored)
    return {
      orderPrefix: this.#getNumberPrefix(type),
      voucher: this.toReplyHeader(stored ?? { type, voucher: newHeader }),
      details:
        stored?.details.map(line =>
          getCurrentLineFields ? { ...line, ...getCurrentLineFields(line, stored.voucher) } : line,
        ) ?? [],
      settings: { orderDelGoodsTip: 'false', ...settings, ...this.settings.get(type) },
      optionData: { ...options, ...(stored && getDocumentOptions?.(stored.voucher, this)) },
      exceptionDetails: createEmptyExceptions(),
      isMultiAudit: stored !== undefined && getApprovers(stored).length > 0,
      isNextAudit: Boolean(nextApprover) && nextApprover === user.username,
      nextAuditStep: { roleInfos: [], userInfos: nextApprover ? [{ name: nextApprover }] : [] },
      auditLogs: stored?.logs ?? [],
      ...(stored?.taskId ? { asyncTaskId: stored.taskId, taskId: stored.taskId } : {}),
    }
  }

  #getNumberPrefix = (type: string) => this.types[type]?.prefix ?? 'DJ'

  #writeDocument(stored: StoredDocument, voucher: Row, details: Row[]): void {
    const { toStoredHeader, sourceWarehouseField } = this.types[stored.type] ?? {}
    const header = addNames(toStoredHeader?.(voucher) ?? voucher, sourceWarehouseField)
    // line ids overlap with product ids on purpose, so that tests notice when the app confuses them
    stored.details = details.map((line, i) =>
      line.details ? line : { ...line, id: String(1021 + i), goodsType: getGoodsType(line) },
    )
    stored.voucher = {
      operatorTime: formatTime(this.now()),
      ...header,
      ...this.#getTotals(stored),
    }
  }

  /** Calculates the totals of a document from its lines. */
  #getTotals = ({ type, details }: StoredDocument): Row => ({
    ...calculateTotals(details),
    ...this.types[type]?.getOwnTotals?.(details),
  })
}

/** Converts search parameters such as "search.no_like", which some screens send, to the names of header fields. */
const normaliseQuery = (sentQuery: Row): Row =>
  Object.fromEntries(
    Object.entries(sentQuery).map(([key, value]) => {
      const field = /^search\.(.+)_(like|eq|gte|lte)$/.exec(key)
      if (!field) return [key, value]
      if (field[1] === 'operator_time') return [field[2] === 'gte' ? 'startTime' : 'endTime', value]
      return [field[1]!.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase()), value]
    }),
  )

/**
 * Returns the ids in a header field that refers to other documents. The field contains one id, several ids joined by commas, or a list of
 * ids or rows, which may be a JSON string.
 */
function parseDocumentIds(fieldValue: unknown): string[] {
  if (!fieldValue) return []
  if (Array.isArray(fieldValue)) return fieldValue.map(one => String(one?.id ?? one))
  const text = String(fieldValue)
  return text.startsWith('[') ? parseDocumentIds(JSON.parse(text)) : text.split(',')
}

/**
 * Returns the name of the user who has to approve the document next. Returns undefined if any user can approve it, or if it is already
 * approved or rejected.
 */
function getNextApprover(stored: StoredDocument): string | undefined {
  const { logs, voucher } = stored
  if (voucher.state === 'AUDIT' || voucher.state === 'REJECT') return undefined
  const lastRejection = logs.map(entry => entry.auditResult === 1).lastIndexOf(false)
  return getApprovers(stored)[logs.length - lastRejection - 1]
}

/** Returns a line's product type as key and text, because the app sends back only the key. */
const getGoodsType = ({ goodsType }: Row) => goodsTypes[goodsType as keyof typeof goodsTypes] ?? goodsType
