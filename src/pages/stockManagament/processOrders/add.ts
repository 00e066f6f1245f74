import { reading } from '@/common/http'
import { idKey, isId, sameId } from '@/common/ids'
import { countFormat, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation, Place, VoucherHeader } from '@/common/voucher'
import { type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { batchOut, date, emptied, type HeaderRow, handler, remark, untilNumbered } from '@/documents/editor/header-rows'
import { organisation, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import type { Happening } from '@/documents/editor/voucher-protocol'
import { Batches } from '@/documents/goods/batches'
import { readWarehouse } from '@/documents/goods/warehouses'
import { open } from '@/platform/dialogs'
import { stockInUnits } from '@/rules/amounts'
import { hasMovingLocations } from '@/rules/locations'
import { SelectGoods, SelectStockLocation } from '@/select-model'
import { workedOut } from '../stock-edit'
import { MaterialLine } from './controlGood'

const locationFields: readonly (keyof VoucherHeader)[] = ['locationId', 'locationName', 'locationNo']
/** The header fields for the warehouse of the finished product and its location there. Another warehouse clears the location. */
const placeFields = [...warehouseFields, ...locationFields]

const finishedGoods: HeaderRow = {
  label: '成品商品',
  field: 'goodsName',
  must: true,
  after: 'warehouseId',
  async pick(page) {
    const searchForm = { ...page.pickerScope(), ...page.searchForm, bigType: '0' }
    const row = await open(SelectGoods, { merchantId: page.form.merchantId, searchForm })
    if (!row) return undefined
    const { goodsId, goodsItemId, no: goodsNo, name: goodsName, code: goodsCode, spec: goodsSpec, unit } = row
    // the location belongs to the old product
    const left = sameId(goodsId, page.form.goodsId) ? {} : emptied(...locationFields)
    return { header: { ...left, goodsId, goodsItemId, goodsNo, goodsName, goodsCode, goodsSpec, unit } }
  },
}

const location: HeaderRow = {
  label: '库位',
  field: 'locationName',
  must: true,
  shown: ({ form }) => Boolean(form.goodsId && form.warehouseId) && hasMovingLocations(form.locationManage),
  async pick({ form: { warehouseId, goodsId } }) {
    const row = await open(SelectStockLocation, { warehouseId, goodsId })
    return row && { header: { locationId: row.id, locationName: row.name, locationNo: row.no } }
  },
}

/** The editor for processing: a product is made from materials, each of which can come from another warehouse. */
export default class GoodsProcess extends DocumentEditMixin {
  override readonly searches = 'ordered'
  override readonly zeroTitle = '扣除'
  override readonly numbers = workedOut
  override readonly batches = new Batches(this, {
    limit: { popup: '扣除数量不能大于批次库存数量', save: '扣除数量不能大于批次库存量', perishable: true },
  })
  override readonly titleList = ['商品/仓库', '扣除数量', '库存数量'] as const
  override readonly searchForm = {
    goodsType: 'NORMAL,WEIGH,NUMBER',
    noState: 'DISABLED,STOPSALE',
    hasManageStock: true,
    returnStock: true,
  }

  readonly headerRows = [
    ...untilNumbered([
      organisation('组织机构', { clears: placeFields }),
      warehouse('成品仓库', { fields: placeFields }),
      batchOut,
      finishedGoods,
      { label: '成品数量', field: 'goodsCount', type: 'num', must: true },
      handler(),
    ]),
    location,
    date('加工日期'),
    remark,
  ]

  readonly nextChecks: readonly Check[] = [
    ['merchantId', '请选择初始机构'],
    ['warehouseId', '请选择初始仓库'],
    ['goodsId', '请选择成品商品', 'goodsName'],
    [() => toNumber(this.form.goodsCount) > 0, '请输入成品数量', 'goodsCount'],
    ['purchaseId', '请选择经手人'],
  ]
  readonly saveChecks = []

  override readonly pickerType = ''

  /** Searches all warehouses of the document's organisation, because a material can be in any of them. */
  protected override lookupScope() {
    return { 'page.size': 10, hasStock: true, orgId: this.form.merchantId }
  }

  /** How the materials' warehouses manage locations and batches, by warehouse id. The lines only contain the warehouse's id and name. */
  readonly places = new Map<string, Place>()

  /** Returns the warehouse that a material is taken from. The warehouse in the header is the one for the finished product. */
  override placeOf(line?: GoodsLine): Place {
    return this.places.get(idKey(line?.warehouseId)) ?? this.form
  }

  /** Loads the missing entries of `warehouses` for these lines. Returns false if that fails; the user has then been told why. */
  private async readPlaces(lines: readonly GoodsLine[]): Promise<boolean> {
    const { merchantId, warehouseId: own } = this.form
    for (const { warehouseId, warehouseName } of lines) {
      if (!isId(warehouseId) || sameId(warehouseId, own) || this.places.has(idKey(warehouseId))) continue
      const place = await reading('加载中', () => readWarehouse({ merchantId, warehouseId, warehouseName }))
      if (!place) return false
      this.places.set(idKey(warehouseId), place)
    }
    return true
  }

  override async init(happening?: Happening) {
    const loaded = await super.init(happening)
    if (loaded) await this.readPlaces(this.tableData)
    return loaded
  }

  override takeUp(...kept: Parameters<DocumentEditMixin['takeUp']>) {
    super.takeUp(...kept)
    void this.readPlaces(this.tableData)
  }

  override async toControl(operation: LineOperation) {
    if (await this.readPlaces([operation.item])) await super.toControl(operation)
  }

  /** Adds the missing warehouse to a found product: such a product is in the warehouse of the finished product. */
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    const { warehouseId, warehouseName } = this.form
    return isId(item.warehouseId) ? item : { ...item, warehouseId, warehouseName }
  }

  override get noteLines() {
    return this.tableData.reduce((most, line) => Math.max(most, this.lineNotes(line).length), 0)
  }

  override lineFigures({ warehouseName = '', count, ratio, stockCount }: GoodsLine) {
    return [warehouseName, countFormat(count), stockInUnits(stockCount, ratio)] as const
  }

  override lineUnit() {
    return ''
  }

  /** Shows the unit after the specification. Beside the quantity, it would leave too little room for a long number. */
  override lineIds({ goodsSpec, unit, ...line }: GoodsLine) {
    return super.lineIds({ ...line, goodsSpec: [goodsSpec, unit].filter(Boolean).join('/') })
  }

  override readonly totalLabels = ['数量'] as const

  control(operation: LineOperation) {
    return new MaterialLine(this, operation)
  }
}
