import { $http, getContent, judgeBySuccessField, loadWithSpinner } from '@/common/http'
import { formatExactPrice } from '@/common/number-format'
import type { PriceKind } from '@/common/session'
import type { DocumentRow } from '@/common/voucher'
import { DocumentListMixin } from '@/documents/list/document-list'
import { editButton, type ListKind, type RowButton } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import type { Screen } from '@/platform/navigation'
import { toast } from '@/platform/overlay'
import type { RecordReply } from '@/records/record-edit'
import { formatBarcodes } from '@/rules/barcodes'
import type { GoodsRecord } from '../goods-record'
import { fetchPackagesOrGrades, getPackEditorAddress, type PackKind, packages } from './packs'

const MAX_PACKS = 5

const createPriceRow = (label: string, key: string, kind: PriceKind | null = null): DocumentCardRow => ({
  label,
  isHalfWidth: true,
  text: row => formatExactPrice(row[key], kind),
})
const createHalfWidthRow = (label: string, key: string): DocumentCardRow => ({
  ...createTextCardRow(label, key),
  isHalfWidth: true,
})

const numberAndBarcodeRow: DocumentCardRow = {
  label: '',
  text: ({ no, code }) => `${no}（${formatBarcodes(code)}）`,
  showsWholeText: true,
}
const salePriceRows: readonly DocumentCardRow[] = [
  createPriceRow('零售价', 'price'),
  createPriceRow('最低售价', 'lowestPrice'),
  createPriceRow('会员价1', 'vipPrice'),
  createPriceRow('会员价2', 'vipPrice2'),
  createPriceRow('会员价3', 'vipPrice3'),
  ...[1, 2, 3].map(level => createPriceRow(`批发价${level}`, `wholesalePrice${level}`, 'WHOLESALE_PRICE')),
]
const packageRows: readonly DocumentCardRow[] = [
  numberAndBarcodeRow,
  createTextCardRow('规格', 'goodsSpec'),
  createHalfWidthRow('单位', 'unit'),
  createHalfWidthRow('小单位数量', 'ratio'),
  createPriceRow('进货价', 'purchasePrice', 'PURCHASE_PRICE'),
  ...salePriceRows,
  ...[1, 2, 3].map(level => createPriceRow(`配送价${level}`, `deliveryPrice${level}`, 'DELIVERY_PRICE')),
]
const gradeRows: readonly DocumentCardRow[] = [numberAndBarcodeRow, ...salePriceRows]

/** Creates the buttons of a row. Only packages can also be separated from the base product (解绑), or become the default (设为默认). */
function createRowButtons(packKind: PackKind): RowButton[] {
  const { permission } = packKind
  // `editButton` is only shown for unapproved documents, but packages and grades can always be edited
  const edit: RowButton = { ...editButton, permission, isShown: () => true }
  const remove: RowButton = {
    text: '删除',
    permission,
    isDestructive: true,
    run: (page, row) => page.handleDelete(row),
  }
  if (packKind !== packages) return [edit, remove]

  const separate: RowButton = { text: '解绑', permission, run: (page, row) => (page as PackList).unbundling(row) }
  const makeDefault: RowButton = {
    text: '设为默认',
    permission,
    isShown: row => !row.defPack,
    run: (page, row) => (page as PackList).setDef(row),
  }
  return [edit, separate, makeDefault, remove]
}

/** Defines the list of a base product's packages or grades. */
const createPackageOrGradeListKind = (packKind: PackKind, baseProductId: string): ListKind => ({
  title: packKind.title,
  screenTitle: packKind.heading,
  priceKind: null,
  permissionPrefix: 'lsGoods:',
  editorPath: getPackEditorAddress(packKind, baseProductId),
  fetchPage: () => fetchPackagesOrGrades(packKind, baseProductId),
  deleteRow: row => $http.postJSON('goods/goods/logicDelGoods', { goods: [row] }),
  initialDatePreset: null,
  fields: [],
  states: [],
  getCardTitle: row => String(row.name ?? ''),
  rows: packKind === packages ? packageRows : gradeRows,
  footerRow: null,
  countLabel: null,
  totals: [],
  createButtonText: `新增${packKind.title}`,
  deleteQuestion: '删除后将导致所有门店不能再使用此商品,请慎重选择,您确认删除吗?',
  buttons: createRowButtons(packKind),
})

/** The list of a product's packages or grades. */
export class PackList extends DocumentListMixin {
  /** The base product, whose packages or grades are listed. */
  goods: GoodsRecord | undefined
  private readonly baseProductId: string

  constructor(
    screen: Screen,
    private readonly packKind: PackKind,
  ) {
    super(screen, createPackageOrGradeListKind(packKind, screen.query.id ?? ''))
    this.baseProductId = screen.query.id ?? ''
    void this.initData()
  }

  private async initData(): Promise<void> {
    if (!this.baseProductId || this.goods) return
    const address = `goods/goods/${encodeURIComponent(this.baseProductId)}/update`
    const reply = await loadWithSpinner('加载中', () =>
      judgeBySuccessField($http.get<RecordReply<GoodsRecord>>(address)),
    )
    this.goods = getContent(reply)?.formData
  }

  override async search(): Promise<void> {
    void this.initData()
    await super.search()
  }

  override get canCreate(): boolean {
    return this.hasPermission(this.packKind.permission)
  }

  override addInventory(id = ''): void {
    if (!id && this.list.rows.length >= MAX_PACKS) toast(`大包装商品最多${MAX_PACKS}个`)
    else super.addInventory(id)
  }

  /** Separates a package from its base product. The package becomes an ordinary product. */
  async unbundling({ id: goodsId }: DocumentRow): Promise<void> {
    await this.confirmAndSend('是否解除绑定此大包装?', {
      request: () => $http.post('goods/goods/unBindPackGoods', { goodsId, bigType: this.packKind.bigType }),
    })
  }

  async setDef({ id }: DocumentRow): Promise<void> {
    await this.confirmAndSend('是否确认设为默认', { request: () => $http.post('goods/setDefPack', { id }) })
  }
}
