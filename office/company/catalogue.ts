/** What a desk has made of the goods, categories and suppliers that all desks begin with. */

import type { Row } from '../protocol/http.ts'
import { kept } from '../protocol/kept.ts'

export interface Enumerated {
  key: string
  text: string
}

export interface Category {
  id: string
  no: string
  name: string
  parentId: string
  parentIds: string
  /** 0 at the top. */
  level: number
  hasChildren: boolean
}

export interface Goods extends Row {
  id: string
  goodsId: string
  goodsItemId: string
  no: string
  code: string
  name: string
  categoryId: string
  state: Enumerated
  goodsType: Enumerated
  sellWay: Enumerated
  /** "1" a price level of another goods; "0" any other. Documents that ask for "0" take packages too. */
  bigType: string
  /** The goods that a big package or a price level belongs to. */
  smallGoodsId: string
  ratio: number
  hasManageStock?: boolean
  supplierIds: readonly string[]
  purchasePrice: number
  stockCost: number
}

export interface Supplier {
  id: string
  no: string
  name: string
  type: Enumerated
  state: Enumerated
  balanceMode: Enumerated
  settlePeriod: number
  storeInPrice: string
  storeOutPrice: string
  /** What orders start from, and how many days he takes for them. */
  purchasePrice: string
  deliveryPeriod: number
  linker: string
  phone: string
}

/** What differs from a shared list on one desk. As long as nothing does, nothing is kept. */
export class Changes<T extends { id: string }> {
  readonly #made = new Map<string, T>()
  readonly #changed = new Map<string, T>()
  readonly #deleted = new Map<string, T>()

  add(one: T): void {
    this.#made.set(one.id, one)
  }
  change(one: T): void {
    const known = this.#made.has(one.id) ? this.#made : this.#changed
    known.set(one.id, one)
  }
  delete(one: T): void {
    this.#deleted.set(one.id, one)
  }

  get made(): T[] {
    return [...this.#made.values()]
  }
  get deleted(): readonly T[] {
    return [...this.#deleted.values()]
  }
  isMade = (id: unknown): boolean => this.#made.has(String(id))
  isDeleted = (id: unknown): boolean => this.#deleted.has(String(id))
  /** What was made or changed here, even if it was deleted since: documents still hold it. */
  get = (id: unknown): T | undefined => this.#made.get(String(id)) ?? this.#changed.get(String(id))

  /** The list as it is on this desk: what was made here comes first. */
  over(shared: readonly T[]): readonly T[] {
    if (this.#made.size + this.#changed.size + this.#deleted.size === 0) return shared
    const all = [...this.made.reverse(), ...shared.map(one => this.#changed.get(one.id) ?? one)]
    return all.filter(one => !this.#deleted.has(one.id))
  }
}

export class Catalogue {
  readonly goods = new Changes<Goods>()
  readonly categories = new Changes<Category>()
  readonly suppliers = new Changes<Supplier>()
  /** All that was saved of a goods, by its id; see records.ts. */
  readonly records = new Map<string, Row>()
  /** What documents have made of a goods' prices since, by its id. */
  readonly prices = new Map<string, Row>()
  #lastId = 90_000

  newId = (): string => String(++this.#lastId)
}

export const current = kept(() => new Catalogue())
