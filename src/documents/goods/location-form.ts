import { ReactiveObject } from '@/common/behaviour'
import {
  $http,
  getContent,
  isSuccess,
  loadWithMask,
  type PagedContent,
  showFailure,
  successByFlag,
} from '@/common/http'
import type { GoodsLine, LocationSide } from '@/common/voucher'
import { toast, toastFailure } from '@/platform/overlay'
import { equalsIgnoringCase } from '@/rules/best-match'
import { getLocationField } from '@/rules/locations'

interface StorageLocation {
  id: string
  name: string
  no: string
}

export interface LocationEntry {
  readonly side: LocationSide
  text: string
  /** The location that was chosen last. It is only valid while `text` is still its name. */
  location?: StorageLocation
  /** The rejected text: either no location has this code, or the location belongs to another product. */
  refused?: string
  /** Whether the location was chosen in this dialog. Otherwise it was already in the line. */
  isChosen?: boolean
}

function getLineLocation(line: GoodsLine, prefix: LocationSide['title']): StorageLocation | undefined {
  const id = line[getLocationField(prefix, 'locationId')]
  const name = line[getLocationField(prefix, 'locationName')]
  return id && name ? { id, name, no: line[getLocationField(prefix, 'locationNo')] ?? '' } : undefined
}

const hasValidLocation = ({ text, location, refused }: LocationEntry) =>
  text !== '' && text === location?.name && text !== refused

/** The storage locations of one line, with an entry for each warehouse. The user picks a location, or scans or types its code. */
export class LocationForm extends ReactiveObject {
  readonly entries: LocationEntry[]

  constructor(
    private readonly line: GoodsLine,
    sides: readonly LocationSide[],
    refusedSide?: LocationSide,
  ) {
    super()
    this.entries = sides.map(side => {
      const location = getLineLocation(line, side.saveTitle ?? side.title) ?? getLineLocation(line, side.title)
      return { side, text: location?.name ?? '', location, refused: side === refusedSide ? location?.name : undefined }
    })
  }

  /** Returns the first entry without a valid location. `current` is checked before the others. */
  findIncompleteEntry(current?: LocationEntry): LocationEntry | undefined {
    return [current, ...this.entries].find(entry => entry && !hasValidLocation(entry))
  }

  /**
   * Returns the entry that a scanned code is for: one that is empty, was rejected, or already has this code. Entries that were filled in
   * this dialog come last. So a code that is scanned twice fills both entries: each warehouse may have a location with that code.
   */
  findEntryForCode(code: string): LocationEntry {
    const open = this.entries.filter(entry => {
      // the barcode on a shelf is the location's number, but the text field shows its name
      const says = hasValidLocation(entry) && equalsIgnoringCase(entry.location?.no, code)
      return says || ['', code, entry.refused].includes(entry.text.trim())
    })
    return open.find(({ isChosen }) => !isChosen) ?? open[0] ?? this.findIncompleteEntry() ?? this.entries[0]!
  }

  choose(entry: LocationEntry, { id, name, no }: StorageLocation): void {
    entry.text = name || no
    entry.location = { id, name: entry.text, no }
    entry.isChosen = true
    entry.refused = undefined
  }

  /**
   * Looks up the location with exactly this code. The server returns all locations that contain the code, in any order, so this reads
   * page after page until one has the location or contains nothing new. Returns false if there is no such location, and undefined if
   * the request failed.
   */
  async lookUp(entry: LocationEntry, code: string): Promise<boolean | undefined> {
    const address = 'base/warehouseStorageSpaces/getGoodsStorageSpaces'
    const { warehouseId } = entry.side
    const query = { code, keyword: code, 'page.size': 100, warehouseId, goodsId: this.line.goodsId }
    const seen = new Set<string>()
    for (let page = 1; ; page++) {
      const request = () => $http.get<PagedContent<StorageLocation>>(address, { ...query, 'page.pn': page })
      const reply = await loadWithMask('加载中', () => successByFlag(request()))
      const rows = getContent(reply)?.content ?? []
      const found = rows.find(row => equalsIgnoringCase(row.no, code) || equalsIgnoringCase(row.name, code))
      if (found) {
        this.choose(entry, found)
        return true
      }
      if (rows.every(({ id }) => seen.has(id))) {
        if (isSuccess(reply)) entry.refused = code
        if (isSuccess(reply)) toastFailure(`未查询到库位：${code}`)
        else showFailure(reply, '查询失败')
        return isSuccess(reply) ? false : undefined
      }
      for (const { id } of rows) seen.add(id)
    }
  }

  /** Looks up the text of an entry, unless it already has a valid location. */
  async ensureLocation(entry: LocationEntry): Promise<boolean | undefined> {
    return hasValidLocation(entry) || this.lookUp(entry, entry.text.trim())
  }

  /** Returns the line with its locations, or undefined if an entry has no valid location. */
  async submit(): Promise<GoodsLine | undefined> {
    const empty = this.entries.find(entry => entry.text.trim() === '')
    if (empty) {
      toast(`请选择${empty.side.label || '库位'}`)
      return undefined
    }
    const placed: GoodsLine = { ...this.line }
    for (const entry of this.entries) {
      if (!(await this.ensureLocation(entry))) return undefined
      const prefix = entry.side.saveTitle ?? entry.side.title
      placed[getLocationField(prefix, 'locationId')] = entry.location?.id
      placed[getLocationField(prefix, 'locationName')] = entry.location?.name
      placed[getLocationField(prefix, 'locationNo')] = entry.location?.no
    }
    return placed
  }
}
