import { toRaw } from 'vue'
import { Behaviour } from '@/common/behaviour'
import { amountFormat, countFormat, HIDDEN, priceFormat, toNumber } from '@/common/number-format'
import { hidesPrice, type PriceKind } from '@/common/session'
import { type GoodsLine, keyOf, type LineOperation, type VoucherSettings } from '@/common/voucher'
import { moved, toast } from '@/platform/overlay'
import { keysKnown } from '@/platform/own-keys'
import { parseJson } from '@/platform/storage'
import { isMissing, isSet } from '@/rules/amounts'
import type { Batches } from './batches'

export type LineField = keyof GoodsLine

/** Under either name a line may hold its quantity in the goods' small unit. */
const smallUnitFields = ['adjustCount', 'totalCount'] as const
type SmallUnit = (typeof smallUnitFields)[number]

/** A labelled text on a line's card or in the totals strip. */
export interface Note {
  label: string
  text: string
  /** Stands between the two in place of a colon. */
  icon?: string
  colour?: string
}

/** One figure of the popup. */
export interface PopupField {
  key: LineField
  label: string
  show: (value: unknown) => string
  /** What stands small beside it. */
  note?: string
  /** Begins a row of its own. */
  first?: boolean
  /** Takes the keypad. */
  typed?: boolean
  /** Says how many: once emptied and left, it may count as none. */
  counts?: boolean
  /** Counts whole things. */
  whole?: boolean
  /** Which kind of price it tells: the line's own, another, or none that could be hidden. */
  kind?: PriceKind | 'line' | null
}

type Terms = Partial<Omit<PopupField, 'key' | 'label'>>

export const quantity = (label: string, key: LineField = 'count', terms?: Terms): PopupField => ({
  ...{ key, label, typed: true, show: countFormat, counts: true },
  ...terms,
})

export const price = (label = '单价', key: LineField = 'price', terms?: Terms): PopupField => ({
  ...{ key, label, typed: true, kind: 'line', show: value => priceFormat(value, null) },
  ...terms,
})

export const amount = (label = '金额小计', key: LineField = 'amount', terms?: Terms): PopupField => ({
  ...{ key, label, typed: false, kind: 'line', show: value => amountFormat(value, null) },
  ...terms,
})

/**
 * What a line says besides its figures: a supplier, a batch, a remark. It is chosen, or typed, above the figures; what the
 * user can't change stands beside the goods.
 */
export interface PopupChoice {
  label: string
  text: string
  placeholder?: string
  must?: boolean
  pick?: () => Promise<void>
  /** Takes the text as it is typed. */
  write?: (text: string) => void
  /** It is seldom given, and stands beneath the figures. */
  last?: boolean
}

/** What a popup needs of the screen whose lines it edits. */
export interface LineOwner {
  settingForm: VoucherSettings
  /** The batches that a line is taken from. */
  readonly batches?: Batches
  /** What was agreed on of a goods in the documents that this one is made from. */
  readonly agreement?: { of(goods: GoodsLine): Partial<GoodsLine> | undefined }
  /** Whether its lines can only be read. */
  readonly readonly?: boolean
  /** Takes a finished line; false leaves the popup open with what was typed. */
  confirmEdit(line: GoodsLine, index: number): Promise<boolean>
  /** The kind of a line's price. */
  priceKind(line: GoodsLine): PriceKind | null
}

/**
 * The popup in which a line gets its figures, on the app's own keypad. It works on a copy: the lines change only when
 * their owner has accepted the finished one. It knows no arithmetic: a counted goods is worth what it was.
 */
export abstract class LinePopup<Page extends LineOwner = LineOwner> extends Behaviour {
  /** "设定入库数量" */
  abstract readonly title: string
  /** Whether the line can only be read: nothing is to be agreed to. */
  get onlyReads(): boolean {
    return this.page.readonly ?? false
  }
  /** A function, since settings may open or close a field. */
  protected abstract fields(): PopupField[]
  /** Whether a quantity that was emptied and left counts as none; otherwise the old one comes back. */
  readonly emptyIsNone: boolean = true
  /** The figure that the document is about, where that isn't simply the first one that can be typed. */
  protected readonly leading: LineField | undefined = undefined
  /** The field that holds the quantity in the goods' small unit, where the popup works it out. */
  readonly smallUnit: SmallUnit | undefined = undefined
  /** Whether goods with a shelf life get their production date here. */
  readonly needsDate: boolean = false
  /** Whether that date is the chosen batch's, and not the user's to change. */
  get hasFixedDate(): boolean {
    return false
  }

  goodMsg: GoodsLine
  focusKey: LineField | '' = ''
  /** The next key replaces what the focused field holds. */
  private replaces = false
  /** What the focused field holds again if it is left empty. */
  protected fallback: unknown = ''
  /** The line without what the focused field says, and all that has changed with that. */
  protected held: GoodsLine = {}
  private followed: readonly LineField[] = []
  /** What the user has said here, figure by figure, and what he had said before he came to the focused field. */
  protected said: Readonly<GoodsLine> = {}
  protected saidBefore: Readonly<GoodsLine> = {}
  /** A key came before any figure had the focus: Enter would keep the old one unseen. */
  isLost = false

  constructor(
    protected readonly page: Page,
    readonly operation: LineOperation,
  ) {
    super()
    const line = parseJson<GoodsLine>(JSON.stringify(operation.item)) ?? {}
    this.goodMsg = { ...line, count: line.count || 0 }
    if (line.goodsType) this.goodMsg.goodsType = keyOf(line.goodsType)
  }

  /** Fills a new line, or what an old one lacks. Called once, when the popup opens. */
  start(): void {}

  /** Whether the user may not see the line's price. It then goes out as it was. */
  protected get blind(): boolean {
    return hidesPrice(this.page.priceKind(this.goodMsg))
  }

  /** The figures as this user may see them: what is hidden from him takes no keys. */
  get figures(): PopupField[] {
    const hidden = ({ kind = null }: PopupField) => (kind === 'line' ? this.blind : hidesPrice(kind))
    return this.fields().map(field => (hidden(field) ? { ...field, typed: false, show: () => HIDDEN } : field))
  }

  /** Whether the user can type into a figure. */
  protected isOpen(figure: LineField): boolean {
    return this.figures.some(({ key, typed }) => typed && key === figure)
  }

  protected get isNew(): boolean {
    return this.operation.index < 0
  }

  /** The focused field holds a value that the next key replaces. */
  get marked(): boolean {
    return this.replaces && this.focusKey !== '' && isSet(this.goodMsg[this.focusKey])
  }
  private get focused(): PopupField | undefined {
    return this.fields().find(({ key }) => key === this.focusKey)
  }
  /** Whether the focused field takes no decimal point. */
  get whole(): boolean {
    return Boolean(this.focused?.whole)
  }
  /** The keypad's text for the focused field. */
  get typing(): string {
    return (!this.replaces && this.focusKey && (this.goodMsg[this.focusKey] as string)) || ''
  }

  /**
   * The user tapped a figure: the next keys are for it. If it can't be typed into they are for none, and not for the figure that
   * he typed into before.
   */
  bindFocus({ key, typed }: PopupField): void {
    const focusKey = typed ? key : ''
    if (focusKey !== this.focusKey) {
      // a quantity counts as none only where the user goes on with another figure
      if (typed) this.leave()
      else this.restore()
      this.focusKey = focusKey
      this.isLost = false
      this.hold()
    } else if (focusKey && isSet(this.goodMsg[focusKey])) this.markFocused()
  }

  /**
   * The quantity, or what leads in its place, takes the keypad at once: what is typed without a look is meant for it. Where it is
   * closed for this goods, that is for no other figure. And what a second pallet holds doesn't replace the first one's unseen.
   */
  focusFirst(): void {
    if (this.operation.again) return
    const typed = this.figures.filter(field => field.typed)
    const first = this.leading ? typed.find(({ key }) => key === this.leading) : typed[0]
    if (first) this.bindFocus(first)
  }

  /** Writes into the focused field, and works out anew what follows from that, unless it says nothing new. */
  private write(value: unknown, says = true, shown = value): void {
    const { goodMsg: line, focusKey } = this
    if (!focusKey) return
    for (const field of this.followed) Object.assign(line, { [field]: this.held[field] })
    this.held = { ...line }
    this.said = this.saidBefore
    Object.assign(line, { [focusKey]: value })
    if (says) {
      this.say(focusKey)
      this.recompute(focusKey)
    }
    Object.assign(line, { [focusKey]: shown })
    this.followed = (Object.keys(line) as LineField[]).filter(field => line[field] !== this.held[field])
  }

  /** Another field takes the keypad. */
  protected leave(): void {
    if (this.emptyIsNone && this.focused?.counts) this.fallback = 0
    this.restore()
  }

  /** A focused field that was left empty gets its fallback. Nothing follows from one that it held anyway. */
  protected restore(): void {
    const { focusKey } = this
    if (focusKey && !isSet(this.goodMsg[focusKey])) this.fallBack()
  }
  private fallBack(shown?: ''): void {
    // a price that was never given is no 0
    const value = this.fallback || (this.focused?.counts ? 0 : this.fallback)
    this.write(value, (value || 0) !== (this.held[this.focusKey as LineField] || 0), shown ?? value)
  }

  /** Gives what brings the popup's figures back to this moment. A line that is being handed back stays so. */
  remember(): () => void {
    const now = { ...toRaw(this), goodMsg: { ...toRaw(this.goodMsg) } }
    return () => void Object.assign(this, now, { ending: this.ending })
  }

  /** Takes a key of the keypad. */
  async changeValue(text: string): Promise<GoodsLine | undefined> {
    if (text === 'enter') return this.enter()
    if (!this.focusKey) this.isLost = this.figures.some(({ typed }) => typed)
    this.replaces = false
    if (text) this.write(text)
    // the others show what they will be if it is left so
    else this.fallBack('')
    return undefined
  }

  /** Works out what depends on a changed field. The field under the finger stays as typed. */
  protected recompute(_changed: LineField): void {}

  /** Whether the user may have the price worked out from the amount that he typed. */
  readonly agrees: boolean = false
  /** The user asks for the figures to agree: he is done with the one that he was typing. */
  agree(): void {
    this.restore()
    this.settle()
    this.hold()
  }

  /** Brings the figures into agreement: before the line is handed back, or when the user asks for it. */
  settle(): void {}

  /** Whether the line may not go without its production date. A batch that has still to be chosen brings its own. */
  get mustDate(): boolean {
    const asked = this.needsDate && Boolean(this.page.settingForm.voucherQualityPeriod)
    return asked && toNumber(this.goodMsg.qualityPeriod) > 0 && !this.page.batches?.lacks(this.goodMsg)
  }

  /** What keeps this popup alone from ending. */
  protected ownRefusal(): string | undefined {
    return undefined
  }
  /** What keeps a popup from ending: a rule for all of them stands here. */
  private refusal(): string | undefined {
    const isUndated = this.mustDate && !this.goodMsg.productTime
    return this.ownRefusal() ?? this.page.batches?.refuse(this.goodMsg) ?? (isUndated ? '请选择生产日期' : undefined)
  }

  /** Small units that came with the line, and that no figure works out, are those of the quantity that it had then. */
  private dropOldUnits(): void {
    const { goodMsg: line, operation, smallUnit } = this
    const isSame = (count: LineField) => toNumber(line[count]) === toNumber(operation.item[count])
    if (isSame('count') && isSame('giftCount')) return
    for (const unit of smallUnitFields) if (unit !== smallUnit) line[unit] = undefined
  }

  private ending = false

  /** Hands the line back once, however often it is confirmed, and without the keys of a code that is coming in. */
  private async enter(): Promise<GoodsLine | undefined> {
    if (this.ending) return undefined
    this.ending = true
    let line: GoodsLine | undefined
    try {
      await keysKnown()
      line = this.isLost ? undefined : await this.finish()
    } finally {
      // what is stored isn't stored again
      this.ending = line !== undefined
    }
    return line
  }

  /** The finished line, once its owner has taken it; nothing while the popup stays open. */
  private async finish(): Promise<GoodsLine | undefined> {
    // the popup is about to go: drawing once more what its figures come to would only hold the line up
    const unseen = toRaw(this)
    unseen.restore()
    const typed = { ...unseen.goodMsg }
    unseen.settle()
    unseen.dropOldUnits()
    const settled = { ...unseen.goodMsg }
    const refusal = unseen.refusal()
    const line = { ...unseen.goodMsg }
    if (refusal) toast(refusal)
    else if (await this.page.confirmEdit(line, this.operation.index)) return line
    // a price that was made to fit this quantity may not fit the next; what the refusal itself has put back stays
    const putBack = Object.fromEntries(
      Object.entries(line).filter(([field, value]) => value !== settled[field as LineField]),
    )
    this.goodMsg = { ...typed, ...putBack }
    this.replaces = true
    if (Object.keys(putBack).length === 0) return undefined
    this.hold()
    // the second half of a double tap would store a figure that nobody has seen yet
    moved()
    return undefined
  }

  /** The user turns from the figures to something else, such as a remark: the next key starts anew. */
  turnAway(): void {
    this.restore()
    this.markFocused()
  }
  protected say(figure: LineField): void {
    this.said = { ...this.said, [figure]: this.goodMsg[figure] }
  }
  /** What a figure says is worked out from others by now. */
  protected unsay(figure: LineField): void {
    const { [figure]: _, ...said } = this.said
    this.said = said
  }
  /** From now on this is how the line was. */
  private hold(): void {
    this.held = { ...this.goodMsg }
    this.followed = []
    this.saidBefore = this.said
    this.markFocused()
  }
  /** The next key replaces what the focused field holds now; left empty, it has that again. */
  private markFocused(): void {
    if (this.focusKey) this.fallback = this.goodMsg[this.focusKey]
    this.replaces = true
  }

  /** Lets the user choose. What a choice brings counts as if it had always stood there. */
  async choose({ pick }: PopupChoice): Promise<void> {
    this.turnAway()
    await pick?.()
    this.hold()
    // the choice may have closed the figure that the keys were for: they are for the first open one then
    if (!this.focusKey || this.isOpen(this.focusKey)) return
    this.focusKey = ''
    this.focusFirst()
  }

  choices(): PopupChoice[] {
    return this.page.batches?.choices(this.goodMsg, () => this.recompute('price')) ?? []
  }

  /** Opening price for a line that has none of its own. A saved price of 0 is one; where nothing is known, its amount tells it. */
  protected startPrice(asked: unknown): void {
    const value = this.page.agreement?.of(this.goodMsg)?.price ?? asked
    if (this.isNew || (isMissing(this.goodMsg.price) && toNumber(value))) this.goodMsg.price = (value as string) || 0
  }
}
