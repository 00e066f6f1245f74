import { $http, getContent, loadWithMask, successByFlag } from '@/common/http'
import { formatExactPrice } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { editButton, type ListKind, type RowButton } from '@/documents/list/list-kind'
import { type CardRow, textRow } from '@/lists/card-rows'
import type { Screen } from '@/platform/navigation'
import { toast } from '@/platform/overlay'
import type { RecordReply } from '@/records/record-edit'
import { formatBarcodes } from '@/rules/barcodes'
import type { GoodsRecord } from '../goods-record'
import { fetchPacks, getEditorAddress, type PackKind, packages } from './packs'

const MAX_PACKS = 5

const price = (label: string, key: string, kind: PriceKind | null = null): CardRow => ({
  label,
  half: true,
  text: row => formatExactPrice(row[key], kind),
})
const half = (label: string, key: string): CardRow => ({ ...textRow(label, key), half: true })

const identity: CardRow = { label: '', text: ({ no, code }) => `${no}（${formatBarcodes(code)}）`, whole: true }
const salePrices: readonly CardRow[] = [
  price('零售价', 'price'),
  price('最低售价', 'lowestPrice'),
  price('会员价1', 'vipPrice'),
  price('会员价2', 'vipPrice2'),
  price('会员价3', 'vipPrice3'),
  ...[1, 2, 3].map(level => price(`批发价${level}`, `wholesalePrice${level}`, 'WHOLESALE_PRICE')),
]
const packageRows: readonly CardRow[] = [
  identity,
  textRow('规格', 'goodsSpec'),
  half('单位', 'unit'),
  half('小单位数量', 'ratio'),
  price('进货价', 'purchasePrice', 'PURCHASE_PRICE'),
  ...salePrices,
  ...[1, 2, 3].map(level => price(`配送价${level}`, `deliveryPrice${level}`, 'DELIVERY_PRICE')),
]

function createButtons({ permission: code, bigType }: PackKind): RowButton[] {
  const edit: RowButton = { ...editButton, code, isShown: undefined }
  const remove: RowButton = { text: '删除', code, danger: true, run: (page, row) => page.handleDelete(row) }
  if (bigType !== packages.bigType) return [edit, remove]
  return [
    edit,
    { text: '解绑', code, run: (page, row) => (page as PackList).unbundling(row) },
    { text: '设为默认', code, isShown: row => !row.defPack, run: (page, row) => (page as PackList).setDef(row) },
    remove,
  ]
}

const createListKind = (pack: PackKind, baseProductId: string): ListKind => ({
  title: pack.title,
  heading: pack.heading,
  priceKind: null,
  permissions: 'lsGoods:',
  editor: getEditorAddress(pack, baseProductId),
  fetchPage: () => fetchPacks(pack, baseProductId),
  remove: row => $http.postJSON('goods/goods/logicDelGoods', { goods: [row] }),
  preset: null,
  fields: [],
  states: [],
  getCardTitle: row => String(row.name ?? ''),
  rows: pack === packages ? packageRows : [identity, ...salePrices],
  footerRow: null,
  countLabel: null,
  totals: [],
  create: `新增${pack.title}`,
  deleteQuestion: '删除后将导致所有门店不能再使用此商品,请慎重选择,您确认删除吗?',
  buttons: createButtons(pack),
})

/** The list of a product's packages or price levels. */
export class PackList extends DocumentListMixin {
  /** The base product, whose packages or price levels are listed. */
  goods: GoodsRecord | undefined
  private readonly smallId: string

  constructor(
    screen: Screen,
    private readonly pack: PackKind,
  ) {
    super(screen, createListKind(pack, screen.query.id ?? ''))
    this.smallId = screen.query.id ?? ''
    void this.initData()
  }

  private async initData(): Promise<void> {
    if (!this.smallId || this.goods) return
    const address = `goods/goods/${encodeURIComponent(this.smallId)}/update`
    const reply = await loadWithMask('加载中', () => successByFlag($http.get<RecordReply<GoodsRecord>>(address)))
    this.goods = getContent(reply)?.formData
  }

  override async search(): Promise<void> {
    void this.initData()
    await super.search()
  }

  override get canCreate(): boolean {
    return this.hasPermission(this.pack.permission)
  }

  override addInventory(id = ''): void {
    if (!id && this.list.rows.length >= MAX_PACKS) toast(`大包装商品最多${MAX_PACKS}个`)
    else super.addInventory(id)
  }

  async unbundling({ id: goodsId }: DocumentRow): Promise<void> {
    await this.confirmAndSend('是否解除绑定此大包装?', {
      request: () => $http.post('goods/goods/unBindPackGoods', { goodsId, bigType: this.pack.bigType }),
    })
  }

  async setDef({ id }: DocumentRow): Promise<void> {
    await this.confirmAndSend('是否确认设为默认', { request: () => $http.post('goods/setDefPack', { id }) })
  }
}
