import { loadWithSpinner } from '@/common/http'
import { idToString, isIdSet, isSameId } from '@/common/ids'
import { countFormat, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation, VoucherHeader, WarehouseFields } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  batchSelectionMethodRow,
  createDateHeaderRow,
  createEmployeeRow,
  createEmptyFields,
  disablePickersAfterFirstSave,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow, warehouseFields } from '@/documents/editor/organisation-rows'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { Batches } from '@/documents/goods/batches'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { openDialog } from '@/platform/dialogs'
import { formatStock } from '@/rules/amounts'
import { usesDynamicLocations } from '@/rules/locations'
import { SelectGoods, SelectStockLocation } from '@/select-model'
import { stockNumericFields } from '../stock-edit'
import { MaterialPopup } from './controlGood'

const locationFields: readonly (keyof VoucherHeader)[] = ['locationId', 'locationName', 'locationNo']
/**
 * The header fields for the warehouse of the finished product, and for the product's location in it. Choosing another warehouse clears the
 * location.
 */
const warehouseAndLocationFields = [...warehouseFields, ...locationFields]

/** Returns the header fields for the finished product that the user has chosen. */
const createProductFields = (product: GoodsLine): Partial<VoucherHeader> => ({
  goodsId: product.goodsId,
  goodsItemId: product.goodsItemId,
  goodsNo: product.no,
  goodsName: product.name,
  goodsCode: product.code,
  goodsSpec: product.spec,
  unit: product.unit,
})

const finishedProductRow: HeaderRow = {
  label: '成品商品',
  field: 'goodsName',
  must: true,
  dependsOn: 'warehouseId',
  /** Lets the user choose the product that is made from the materials. */
  async openPicker(page) {
    const searchForm = { ...page.getProductPickerFilters(), ...page.searchForm, bigType: '0' }
    const product = await openDialog(SelectGoods, { merchantId: page.form.merchantId, searchForm })
    if (!product) return undefined

    const header = createProductFields(product)
    const isSameProduct = isSameId(product.goodsId, page.form.goodsId)
    if (isSameProduct) return { header }
    // the location belongs to the previous product, so clear it
    return { header: { ...createEmptyFields(...locationFields), ...header } }
  },
}

const locationRow: HeaderRow = {
  label: '库位',
  field: 'locationName',
  must: true,
  isShown: ({ form }) => Boolean(form.goodsId && form.warehouseId) && usesDynamicLocations(form.locationManage),
  async openPicker({ form }) {
    const row = await openDialog(SelectStockLocation, { warehouseId: form.warehouseId, goodsId: form.goodsId })
    return row && { header: { locationId: row.id, locationName: row.name, locationNo: row.no } }
  },
}

/** The editor for processing, in which a product is made from materials. The materials can come from different warehouses. */
export default class ProductProcessing extends DocumentEditMixin {
  override readonly hasKeypadSearch = 'ordered'
  override readonly quantityWord = '扣除'
  override readonly numericFields = stockNumericFields
  override readonly batches = new Batches(this, {
    stockLimit: {
      popupError: '扣除数量不能大于批次库存数量',
      saveError: '扣除数量不能大于批次库存量',
      isOnlyForPerishable: true,
    },
  })
  override readonly titleList = ['商品/仓库', '扣除数量', '库存数量'] as const
  override readonly searchForm = {
    goodsType: 'NORMAL,WEIGH,NUMBER',
    noState: 'DISABLED,STOPSALE',
    hasManageStock: true,
    returnStock: true,
  }

  readonly headerRows = [
    ...disablePickersAfterFirstSave([
      createOrganisationRow('组织机构', { fieldsToClear: warehouseAndLocationFields }),
      createWarehouseRow('成品仓库', { fields: warehouseAndLocationFields }),
      batchSelectionMethodRow,
      finishedProductRow,
      { label: '成品数量', field: 'goodsCount', type: 'num', must: true },
      createEmployeeRow(),
    ]),
    locationRow,
    createDateHeaderRow('加工日期'),
    remarkRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择初始机构'),
    requireField('warehouseId', '请选择初始仓库'),
    requireField('goodsId', '请选择成品商品'),
    { isValid: () => toNumber(this.form.goodsCount) > 0, message: '请输入成品数量', field: 'goodsCount' },
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks = []

  override readonly pickerDocumentType = ''

  /** Limits the lookup to the document's organisation, but not to one warehouse, because a material can be in any of them. */
  protected override getProductLookupFilters() {
    return { 'page.size': 10, hasStock: true, orgId: this.form.merchantId }
  }

  // ---- warehouses of the materials ----

  /**
   * The warehouses of the materials, by id. They tell whether a line needs a location and a batch. The line itself only contains the id and
   * name of its warehouse.
   */
  readonly materialWarehouses = new Map<string, WarehouseFields>()

  /** Returns the warehouse that a material is taken from. The warehouse in the header is the one for the finished product. */
  override getWarehouse(line?: GoodsLine): WarehouseFields {
    return this.materialWarehouses.get(idToString(line?.warehouseId)) ?? this.form
  }

  /** Loads the warehouses of the lines that aren't known yet. Returns false if that fails, or if the user cancels the wait. */
  private async loadMaterialWarehouses(lines: readonly GoodsLine[]): Promise<boolean> {
    const { merchantId, warehouseId: headerWarehouseId } = this.form
    for (const { warehouseId, warehouseName } of lines) {
      // a line without a warehouse uses the one in the header
      const isHeaderWarehouse = !isIdSet(warehouseId) || isSameId(warehouseId, headerWarehouseId)
      const isLoaded = this.materialWarehouses.has(idToString(warehouseId))
      if (isHeaderWarehouse || isLoaded) continue

      const source = { merchantId, warehouseId, warehouseName }
      const warehouse = await loadWithSpinner('加载中', () => loadWarehouse(source))
      if (!warehouse) return false
      this.materialWarehouses.set(idToString(warehouseId), warehouse)
    }
    return true
  }

  override async init(event?: EditorEvent) {
    const loaded = await super.init(event)
    if (loaded) await this.loadMaterialWarehouses(this.tableData)
    return loaded
  }

  override restoreDraft(...draft: Parameters<DocumentEditMixin['restoreDraft']>) {
    super.restoreDraft(...draft)
    void this.loadMaterialWarehouses(this.tableData)
  }

  override async toControl(operation: LineOperation) {
    if (await this.loadMaterialWarehouses([operation.item])) await super.toControl(operation)
  }

  // ---- lines ----

  /** Fills in the default warehouse for the material of a new line: the one in the header, which is for the finished product. */
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    const { warehouseId, warehouseName } = this.form
    return isIdSet(item.warehouseId) ? item : { ...item, warehouseId, warehouseName }
  }

  override get noteRowsPerLine() {
    let maximum = 0
    for (const line of this.tableData) maximum = Math.max(maximum, this.getLineNotes(line).length)
    return maximum
  }

  override getColumnTexts({ warehouseName = '', count, ratio, stockCount }: GoodsLine) {
    return { left: warehouseName, middle: countFormat(count), right: formatStock(stockCount, ratio) }
  }

  override getUnitText() {
    return ''
  }

  /** Shows the unit after the size (规格). Beside the quantity, it would leave too little room for a long number. */
  override getProductDetails(line: GoodsLine) {
    const sizeAndUnit = [line.goodsSpec, line.unit].filter(Boolean).join('/')
    return super.getProductDetails({ ...line, goodsSpec: sizeAndUnit })
  }

  override readonly totalLabels = ['数量'] as const

  control(operation: LineOperation) {
    return new MaterialPopup(this, operation)
  }
}
