import { Behaviour, shallow } from '@/common/behaviour'
import { $http, isDone, isRefused, sending, tellFailure } from '@/common/http'
import { sameId } from '@/common/ids'
import { money, toNumber, whole } from '@/common/number-format'
import type { VoucherSettings } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { CodeQueue } from '@/documents/goods/code-queue'
import { confirmLocation } from '@/documents/goods/confirm-location'
import type { LineOwner } from '@/documents/goods/line-popup'
import { type Card, containing, type Face, type Figure, type Head, linesOf, tintOf } from '@/documents/tasks/task'
import { open } from '@/platform/dialogs'
import { miss } from '@/platform/missed-codes'
import { toast, toastFailure } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { unknown } from '@/platform/scans'
import { withoutBatch } from '@/rules/batches'
import { bestMatch, isNamed } from '@/rules/best-match'
import { hasMovingLocations } from '@/rules/locations'
import { amountWord, isWeighed } from '@/rules/weights'
import { PickPopup } from './pick-popup'
import { hasWeights, keyOfLine, opened, type PickLine, type PickRow, receiverFields, receiverName } from './pick-row'
import type { SortingTask } from './sorting-task'

const inBrackets = (text: unknown) => (text ? `（${text}）` : '')

/** The fields that a pick sends unchanged. */
const sentAsIs = [
  ...(['merchantId', 'customerId', 'warehouseId', 'purchaseUnit'] as const),
  ...(['batchStockCount', 'batchStockCost', 'batchVoucherId', 'batchVoucherNo', 'batchVoucherType'] as const),
  ...(['batchNo', 'batchId', 'productTime', 'locationName', 'locationNo', 'locationId'] as const),
]
const numbers = ['unitCount', 'purchaseRatio', 'grossWeight', 'tareWeight'] as const
const totals = ['totalCount', 'totalGrossWeight', 'totalTareWeight'] as const

const isPicked = (stored: PickLine, line: PickLine): boolean =>
  stored.purchaseUnit === line.purchaseUnit &&
  sameId(stored.batchId, line.batchId) &&
  sameId(stored.locationId, line.locationId) &&
  numbers.every(field => toNumber(stored[field]) === toNumber(line[field]))

/**
 * The lines of a row that the user has opened: one product for several stores, or several products for one store. Each pick is saved at
 * once.
 */
export class PickList extends Behaviour implements Face<PickLine>, LineOwner {
  lines: readonly PickLine[] = shallow([])
  search = ''
  figureLines = 1

  constructor(
    private readonly task: SortingTask,
    public row: PickRow,
  ) {
    super()
    this.take(row)
  }

  private take(row: PickRow): void {
    this.row = row
    this.lines = (row.details ?? []).map(line => opened(line, row))
    // lines of the same kind show the same values, so count those of one line of each kind
    const kinds = new Map(
      this.lines.map(line => [[isWeighed(line), hasWeights(line), line.unit === line.purchaseUnit].join(), line]),
    )
    this.figureLines = Math.max(1, ...[...kinds.values()].map(line => linesOf(this.figures(line))))
  }

  private get byStore(): boolean {
    return this.task.method === 'BRANCH'
  }

  // ---- what the screen shows ----

  get head(): Head {
    const { row } = this
    if (this.byStore) {
      const facts = [
        { label: '联系人', text: row.merchantLinker || '暂无联系人' },
        { label: '电话', text: row.merchantPhone || '--' },
      ]
      return { over: inBrackets(row.merchantNo), name: receiverName(row), facts }
    }
    const facts = [
      { label: '条码', text: row.code || '暂无条码' },
      { label: '单位', text: row.unit ?? '' },
    ]
    return {
      over: `${inBrackets(row.no)}${isWeighed(row) ? '称重商品' : '非称重商品'}`,
      name: row.name ?? '',
      facts,
    }
  }

  get hint(): string {
    return this.byStore ? '请扫描或输入商品条码/编号' : '请输入门店编号/名称'
  }
  get tools() {
    return this.byStore ? [{ icon: 'iconsaoma', label: '摄像头扫码', run: () => this.scan() }] : []
  }
  get rows(): readonly PickLine[] {
    return containing(this.lines, this.search, ...(this.byStore ? (['no', 'code'] as const) : receiverFields))
  }
  readonly totals = []

  private figures(line: PickLine): Figure[] {
    const { unit = '', purchaseUnit = '' } = line
    const own = (label: string, value: unknown): Figure => ({ label, text: `${whole(value)}${unit}` })
    const places = [
      ...(this.batches.has(line) ? [{ label: '批次', text: line.batchNo || '--' }] : []),
      ...(this.sides.length > 0 ? [{ label: '库位', text: line.locationName || '--' }] : []),
    ]
    if (isWeighed(line)) {
      const weights = hasWeights(line)
      return [
        { label: `分拣${amountWord(purchaseUnit)}`, text: `${toNumber(line.unitCount)}${purchaseUnit}` },
        own(`要货${amountWord(unit)}`, line.adviceCount),
        ...(weights ? [own('毛重', line.grossWeight), own('皮重', line.tareWeight)] : []),
        ...(weights ? [own('净重', line.purchaseRatio)] : []),
        ...(weights ? [own('毛重合计', line.totalGrossWeight), own('皮重合计', line.totalTareWeight)] : []),
        own('净重合计', line.totalCount),
        ...places,
      ]
    }
    const ratio = { ...own(`每(${purchaseUnit})含(${unit})的数量`, line.purchaseRatio), wide: true }
    return [
      { label: '分拣数量', text: `${money(line.unitCount)}${purchaseUnit}` },
      own('要货数量', line.adviceCount),
      ...places,
      ...(purchaseUnit === unit ? [] : [{ ...ratio, text: `${ratio.text}/${purchaseUnit}` }]),
      { ...own('本次分拣数量合计', line.totalCount), wide: true },
    ]
  }

  card(line: PickLine): Card {
    const { merchantNo, customerNo } = line
    return {
      name: this.byStore ? (line.name ?? '') : receiverName(line),
      note: this.byStore ? inBrackets(line.no) : inBrackets(merchantNo) + inBrackets(customerNo),
      figures: this.figures(line),
      tint: tintOf(line.totalCount, line.adviceCount),
    }
  }

  // ---- finding a line ----

  /** Opens a line that the user has tapped or scanned. */
  async operate(line: PickLine, isScanned = false): Promise<void> {
    const { handling, show, form } = this.task
    // the user may not know that the work has to be started or resumed first: show its state
    if (!handling.open && !show) toast(form.handleStateText)
    if (!handling.open || !(await this.settled())) return
    const index = this.indexOf(line)
    const item = this.lines[index]
    if (!item) return
    this.place = {}
    const shown = this.task.tellsBoxes ? item : { ...item, boxedNum: '' }
    const again = isScanned && toNumber(item.unitCount) > 0
    await open(ControlGood, { popup: new PickPopup(this, { item: shown, type: 'edit', index, again }) })
    // if the user closes the popup after a lost response, show whether the pick was saved
    if (this.task.opened === this) await this.settled()
  }

  /** Returns the index of a line. After a reload, `at` is its previous index, which is tried first. */
  private indexOf(line: PickLine, at = this.lines.indexOf(line)): number {
    const there = this.lines[at]
    const key = keyOfLine(line)
    return there && keyOfLine(there) === key ? at : this.lines.findIndex(other => keyOfLine(other) === key)
  }

  private readonly scanned = new CodeQueue(async code => {
    if (this.task.opened !== this || !this.task.handling.open) return false
    const line = this.lines[bestMatch(this.lines, code)]
    if (line) await this.operate(line, this.scanned.isScanned)
    else this.scanned.miss('未查询到商品', code)
    return true
  })

  find(code: string): boolean {
    if (this.byStore) {
      if (!this.task.handling.open) return false
      void this.scanned.add(code)
      return true
    }
    // the lines are stores: a code that matches one of them, or no product at all, becomes the search text
    if (containing(this.lines, code, ...receiverFields).length > 0 || !this.task.named(code)) return false
    // the product of this list is already open
    if (isNamed(this.row, code)) return true
    // report the code of another product, because a search would find no store
    const isScanned = unknown(code)
    miss('未录入', code, '', !isScanned)
    return true
  }

  /** Opens the product whose code the camera reads. If no code matches exactly, searches for it. */
  private async scan(): Promise<void> {
    const code = await scanCode()
    if (code) this.search = this.lines.some(line => isNamed(line, code)) && this.find(code) ? '' : code
  }

  // ---- picking ----

  get settingForm(): VoucherSettings {
    return this.task.settingForm
  }
  get batches() {
    return this.task.batches
  }
  priceKind() {
    return null
  }

  private get sides() {
    const { warehouseId, locationManage } = this.task.form
    return hasMovingLocations(locationManage) ? [{ label: '', title: '' as const, warehouseId, locationManage }] : []
  }

  /** Reloads the lines if a response was lost. Returns false if that fails. */
  private async settled(): Promise<boolean> {
    if (!this.task.uncertain) return true
    const row = await this.task.current(this.row)
    if (row) this.take(row)
    return row !== undefined
  }

  async confirmEdit(entered: PickLine, at: number): Promise<boolean> {
    const again = this.task.uncertain
    // the user may have changed the batch method since choosing a batch: the popup hides the batch then, but the server would use it
    const picked = { ...(this.batches.has(entered) ? entered : withoutBatch(entered)), ...this.place }
    if (!(await this.settled())) return false
    const index = this.indexOf(picked, at)
    const line = this.lines[index]
    if (!line) {
      toastFailure('单据已被他人修改')
      return false
    }
    // the earlier attempt was saved, and only its response was lost: don't send it again
    if (again && isPicked(line, picked)) return true
    const placed = await confirmLocation(this.lines, picked, this.sides, this.byStore ? this.scanned : undefined)
    if (!placed) return false
    const { locationId, locationName, locationNo } = placed
    this.place = { locationId, locationName, locationNo }
    return this.record(placed, index)
  }

  /** The location that the user has chosen for the open line. It stays until the pick is saved, so that another attempt starts with it. */
  private place: Pick<PickLine, 'locationId' | 'locationName' | 'locationNo'> = {}

  private async record(line: PickLine, index: number): Promise<boolean> {
    const figures = Object.fromEntries([...numbers, ...totals].map(field => [field, toNumber(line[field])]))
    const stored: PickLine = { ...line, ...figures }
    const { selectId } = this.task
    const reply = await sending('拣货中', () =>
      $http.postJSON(`voucher/pickVouchers/${encodeURIComponent(selectId)}/pickingGoods`, {
        goodsId: stored.goodsItemId,
        voucherId: selectId,
        ...Object.fromEntries([...numbers, ...sentAsIs].map(field => [field, stored[field]])),
      }),
    )
    if (isDone(reply)) {
      this.lines = this.lines.map((other, at) => (at === index ? stored : other))
      this.figureLines = Math.max(this.figureLines, linesOf(this.figures(stored)))
      return true
    }
    const refused = isRefused(reply)
    if (!refused) this.task.uncertain = true
    tellFailure(reply, refused ? '拣货失败' : '拣货没有收到结果', 3000)
    return false
  }
}
