import { Behaviour } from '@/common/behaviour'
import { $http, bySuccess, contentOf, isDone, type PagedContent, reading, tellFailure } from '@/common/http'
import type { GoodsLine, LocationSide } from '@/common/voucher'
import { toast, toastFailure } from '@/platform/overlay'
import { isText } from '@/rules/best-match'
import { locationField } from '@/rules/locations'

interface StorageLocation {
  id: string
  name: string
  no: string
}

export interface LocationEntry {
  readonly side: LocationSide
  text: string
  /** The location that was chosen last; it counts as long as the text still names it. */
  location?: StorageLocation
  /** The text that can't be taken: no location bears it, or other goods lie there. */
  refused?: string
  /** Whether it was named here, and didn't just stand there. */
  isChosen?: boolean
}

function locationOf(line: GoodsLine, prefix: LocationSide['title']): StorageLocation | undefined {
  const id = line[locationField(prefix, 'locationId')]
  const name = line[locationField(prefix, 'locationName')]
  return id && name ? { id, name, no: line[locationField(prefix, 'locationNo')] ?? '' } : undefined
}

const named = ({ text, location, refused }: LocationEntry) => text !== '' && text === location?.name && text !== refused

/** The storage locations of one goods line, each chosen from a list or named by a scanned or typed code. */
export class LocationForm extends Behaviour {
  readonly entries: LocationEntry[]

  constructor(
    private readonly line: GoodsLine,
    sides: readonly LocationSide[],
    refusedSide?: LocationSide,
  ) {
    super()
    this.entries = sides.map(side => {
      const location = locationOf(line, side.saveTitle ?? side.title) ?? locationOf(line, side.title)
      return { side, text: location?.name ?? '', location, refused: side === refusedSide ? location?.name : undefined }
    })
  }

  /** The side that still lacks its location, `current` before the others. */
  lacking(current?: LocationEntry): LocationEntry | undefined {
    return [current, ...this.entries].find(entry => entry && !named(entry))
  }

  /**
   * The side that a scanned code is for: one that is empty, was refused, or says this code already. Once that was chosen here, the same
   * code is for the other side: two warehouses may each have a location of that name.
   */
  sideOf(code: string): LocationEntry {
    const open = this.entries.filter(entry => {
      // a label bears its location's number, and the field its name
      const says = named(entry) && isText(entry.location?.no, code)
      return says || ['', code, entry.refused].includes(entry.text.trim())
    })
    return open.find(({ isChosen }) => !isChosen) ?? open[0] ?? this.lacking() ?? this.entries[0]!
  }

  choose(entry: LocationEntry, { id, name, no }: StorageLocation): void {
    entry.text = name || no
    entry.location = { id, name: entry.text, no }
    entry.isChosen = true
    entry.refused = undefined
  }

  /**
   * Finds the location that bears a code. The server searches for all that contain it, in whatever order: its pages are read
   * until one holds it, or none brings anything new. False when no location bears the code, nothing when that couldn't be learned.
   */
  async lookUp(entry: LocationEntry, code: string): Promise<boolean | undefined> {
    const address = 'base/warehouseStorageSpaces/getGoodsStorageSpaces'
    const { warehouseId } = entry.side
    const query = { code, keyword: code, 'page.size': 100, warehouseId, goodsId: this.line.goodsId }
    const seen = new Set<string>()
    for (let page = 1; ; page++) {
      const request = () => $http.get<PagedContent<StorageLocation>>(address, { ...query, 'page.pn': page })
      const reply = await reading('加载中', () => bySuccess(request()))
      const rows = contentOf(reply)?.content ?? []
      const found = rows.find(row => isText(row.no, code) || isText(row.name, code))
      if (found) {
        this.choose(entry, found)
        return true
      }
      if (rows.every(({ id }) => seen.has(id))) {
        if (isDone(reply)) entry.refused = code
        if (isDone(reply)) toastFailure(`未查询到库位：${code}`)
        else tellFailure(reply, '查询失败')
        return isDone(reply) ? false : undefined
      }
      for (const { id } of rows) seen.add(id)
    }
  }

  /** A text that was typed names a location only once it has been looked up. */
  async settle(entry: LocationEntry): Promise<boolean | undefined> {
    return named(entry) || this.lookUp(entry, entry.text.trim())
  }

  /** The line with its locations, once every side names one. */
  async submit(): Promise<GoodsLine | undefined> {
    const empty = this.entries.find(entry => entry.text.trim() === '')
    if (empty) {
      toast(`请选择${empty.side.label || '库位'}`)
      return undefined
    }
    const placed: GoodsLine = { ...this.line }
    for (const entry of this.entries) {
      if (!(await this.settle(entry))) return undefined
      const prefix = entry.side.saveTitle ?? entry.side.title
      placed[locationField(prefix, 'locationId')] = entry.location?.id
      placed[locationField(prefix, 'locationName')] = entry.location?.name
      placed[locationField(prefix, 'locationNo')] = entry.location?.no
    }
    return placed
  }
}
