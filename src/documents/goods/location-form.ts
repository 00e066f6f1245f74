import {
  $http,
  getContent,
  isSuccess,
  judgeBySuccessField,
  loadWithSpinner,
  type PagedContent,
  showFailure,
} from '@/common/http'
import { ReactiveObject } from '@/common/reactive-object'
import type { FieldPrefix, GoodsLine, LocationWarehouse } from '@/common/voucher'
import { toast, toastFailure } from '@/platform/overlay'
import { equalsIgnoringCase } from '@/rules/best-match'
import { getLocationFieldName } from '@/rules/locations'

interface StorageLocation {
  id: string
  name: string
  no: string
}

export interface LocationEntry {
  readonly warehouse: LocationWarehouse
  text: string
  /** The location that was chosen last. Only valid while `text` is equal to its name. */
  location?: StorageLocation
  /** The rejected text: either no location has this code, or the location belongs to another product. */
  rejectedText?: string
  /** Whether the location was chosen, scanned or typed in this dialog. If not, the line already had it. */
  wasFilledInDialog?: boolean
}

export type LookupResult = 'found' | 'notFound' | 'requestFailed'

function findLineLocation(line: GoodsLine, prefix: FieldPrefix): StorageLocation | undefined {
  const id = line[getLocationFieldName(prefix, 'locationId')]
  const name = line[getLocationFieldName(prefix, 'locationName')]
  return id && name ? { id, name, no: line[getLocationFieldName(prefix, 'locationNo')] ?? '' } : undefined
}

const hasValidLocation = ({ text, location, rejectedText }: LocationEntry) =>
  text !== '' && text === location?.name && text !== rejectedText

/** Whether a scanned code confirms the entry's location. The barcode on a shelf is the location's number, but the field shows its name. */
const isConfirmedBy = (entry: LocationEntry, code: string) =>
  hasValidLocation(entry) && equalsIgnoringCase(entry.location?.no, code)

/** Whether a scanned code can be for this entry, because the entry is empty, was rejected, or already has this code. */
function canBeForEntry(code: string, entry: LocationEntry): boolean {
  const text = entry.text.trim()
  const isEmptyOrRejected = text === '' || text === entry.rejectedText
  return isEmptyOrRejected || text === code || isConfirmedBy(entry, code)
}

/** The form for the storage locations of one line, with an entry for each warehouse. The user chooses, scans or types each location. */
export class LocationForm extends ReactiveObject {
  readonly entries: LocationEntry[]

  constructor(
    private readonly line: GoodsLine,
    warehouses: readonly LocationWarehouse[],
    rejectedWarehouse?: LocationWarehouse,
  ) {
    super()
    this.entries = warehouses.map((warehouse): LocationEntry => {
      const { fieldPrefix, suggestedFieldPrefix = fieldPrefix } = warehouse
      const location = findLineLocation(line, fieldPrefix) ?? findLineLocation(line, suggestedFieldPrefix)
      const text = location?.name ?? ''
      // the field shows a rejected location, but it doesn't count as chosen
      return warehouse === rejectedWarehouse ? { warehouse, text, rejectedText: text } : { warehouse, text, location }
    })
  }

  get firstEmptyEntry(): LocationEntry | undefined {
    return this.entries.find(({ text }) => text.trim() === '')
  }

  /** Returns the first entry without a valid location. `current` is checked before the others. */
  findIncompleteEntry(current?: LocationEntry): LocationEntry | undefined {
    return [current, ...this.entries].find(entry => entry && !hasValidLocation(entry))
  }

  /** Returns the entry that a scanned code is for: the code fills an empty entry, or confirms the location that the line already has. */
  findEntryForCode(code: string): LocationEntry {
    const matches = this.entries.filter(entry => canBeForEntry(code, entry))
    return (
      // two warehouses can have a location with the same code: the second scan of the code is for the other warehouse
      matches.find(({ wasFilledInDialog }) => !wasFilledInDialog) ??
      matches[0] ??
      // all entries contain other texts, so the code replaces one of them
      this.findIncompleteEntry() ??
      this.entries[0]!
    )
  }

  /**
   * Removes a code that a scanner has typed into the focused entry. Usually, the code is for this entry, which stays empty until the code
   * has been looked up. But if the code confirms the location of another entry, the focused one gets its own location back.
   */
  removeScannedCode(focusedEntry: LocationEntry, code: string): void {
    const otherEntries = this.entries.filter(entry => entry !== focusedEntry)
    // locations that were entered in this dialog need no confirmation
    const isForOtherEntry = otherEntries.some(entry => !entry.wasFilledInDialog && isConfirmedBy(entry, code))
    focusedEntry.text = isForOtherEntry ? (focusedEntry.location?.name ?? '') : ''
  }

  setLocation(entry: LocationEntry, { id, name, no }: StorageLocation): void {
    entry.text = name || no
    entry.location = { id, name: entry.text, no }
    entry.wasFilledInDialog = true
    entry.rejectedText = undefined
  }

  /** Looks up the location with exactly this number or name, and puts it into the entry. */
  async findAndSetLocation(entry: LocationEntry, code: string): Promise<LookupResult> {
    const seenIds = new Set<string>()

    // The server also returns partial matches, in any order. So load page after page until one contains the location, or nothing new.
    for (let page = 1; ; page++) {
      const reply = await this.requestLocations(entry.warehouse, code, page)
      if (!isSuccess(reply)) {
        showFailure(reply, '查询失败')
        return 'requestFailed'
      }

      const rows = getContent(reply)?.content ?? []
      const location = rows.find(({ no, name }) => equalsIgnoringCase(no, code) || equalsIgnoringCase(name, code))
      if (location) {
        this.setLocation(entry, location)
        return 'found'
      }

      const hasNewRows = rows.some(({ id }) => !seenIds.has(id))
      if (!hasNewRows) {
        entry.rejectedText = code
        toastFailure(`未查询到库位：${code}`)
        return 'notFound'
      }
      for (const { id } of rows) seenIds.add(id)
    }
  }

  /** Requests one page of the locations that match a code. */
  private requestLocations({ warehouseId }: LocationWarehouse, code: string, page: number) {
    const address = 'base/warehouseStorageSpaces/getGoodsStorageSpaces'
    const { goodsId } = this.line
    const query = { code, keyword: code, 'page.size': 100, warehouseId, goodsId, 'page.pn': page }
    return loadWithSpinner('加载中', () =>
      judgeBySuccessField($http.get<PagedContent<StorageLocation>>(address, query)),
    )
  }

  /** Looks up the text of an entry, unless the entry already has a valid location. Returns whether it has one now. */
  async findAndSetMissingLocation(entry: LocationEntry): Promise<boolean> {
    if (hasValidLocation(entry)) return true
    const result = await this.findAndSetLocation(entry, entry.text.trim())
    return result === 'found'
  }

  /** Looks up the typed locations. Returns the line with all its locations, or undefined if one is missing or unknown. */
  async addLocationsToLine(): Promise<GoodsLine | undefined> {
    const { firstEmptyEntry } = this
    if (firstEmptyEntry) {
      toast(`请选择${firstEmptyEntry.warehouse.label || '库位'}`)
      return undefined
    }

    const newLine: GoodsLine = { ...this.line }
    for (const entry of this.entries) {
      const isLocationKnown = await this.findAndSetMissingLocation(entry)
      if (!isLocationKnown) return undefined

      const { location, warehouse } = entry
      newLine[getLocationFieldName(warehouse.fieldPrefix, 'locationId')] = location?.id
      newLine[getLocationFieldName(warehouse.fieldPrefix, 'locationName')] = location?.name
      newLine[getLocationFieldName(warehouse.fieldPrefix, 'locationNo')] = location?.no
    }
    return newLine
  }
}
